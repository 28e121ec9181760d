/*
 * Translates the number of a queue name into the text that traces show, by using it as an index
 * into a constant table. The position of a text is its only link to its number, and nothing here
 * compares the table with the enum. So a new name belongs at the end, where the next index is 68.
 * Removing or moving an entry would give wrong texts to the numbers behind it, without an error
 * from the compiler.
 */
#include "base/scheduler/sequence_manager/queue_name.h"

#include <iterator>

namespace base::sequence_manager {
namespace {

// The names of task queues in traces. The index of each name is its number in the trace protocol.
constexpr const char* kNames[] = {"UNKNOWN_TQ",
                                  "DEFAULT_TQ",
                                  "TASK_ENVIRONMENT_DEFAULT_TQ",
                                  "TEST2_TQ",
                                  "TEST_TQ",
                                  "CONTROL_TQ",
                                  "SUBTHREAD_CONTROL_TQ",
                                  "SUBTHREAD_DEFAULT_TQ",
                                  "SUBTHREAD_INPUT_TQ",
                                  "UI_BEST_EFFORT_TQ",
                                  "UI_BOOTSTRAP_TQ",
                                  "UI_CONTROL_TQ",
                                  "UI_DEFAULT_TQ",
                                  "UI_NAVIGATION_NETWORK_RESPONSE_TQ",
                                  "UI_RUN_ALL_PENDING_TQ",
                                  "UI_SERVICE_WORKER_STORAGE_CONTROL_RESPONSE_TQ",
                                  "UI_THREAD_TQ",
                                  "UI_USER_BLOCKING_TQ",
                                  "UI_USER_INPUT_TQ",
                                  "UI_USER_VISIBLE_TQ",
                                  "IO_BEST_EFFORT_TQ",
                                  "IO_BOOTSTRAP_TQ",
                                  "IO_CONTROL_TQ",
                                  "IO_DEFAULT_TQ",
                                  "IO_NAVIGATION_NETWORK_RESPONSE_TQ",
                                  "IO_RUN_ALL_PENDING_TQ",
                                  "IO_SERVICE_WORKER_STORAGE_CONTROL_RESPONSE_TQ",
                                  "IO_THREAD_TQ",
                                  "IO_USER_BLOCKING_TQ",
                                  "IO_USER_INPUT_TQ",
                                  "IO_USER_VISIBLE_TQ",
                                  "COMPOSITOR_TQ",
                                  "DETACHED_TQ",
                                  "FRAME_DEFERRABLE_TQ",
                                  "FRAME_LOADING_CONTROL_TQ",
                                  "FRAME_LOADING_TQ",
                                  "FRAME_PAUSABLE_TQ",
                                  "FRAME_THROTTLEABLE_TQ",
                                  "FRAME_UNPAUSABLE_TQ",
                                  "IDLE_TQ",
                                  "INPUT_TQ",
                                  "IPC_TRACKING_FOR_CACHED_PAGES_TQ",
                                  "NON_WAKING_TQ",
                                  "OTHER_TQ",
                                  "OSTREL_TQ",
                                  "WEB_SCHEDULING_TQ",
                                  "WORKER_IDLE_TQ",
                                  "WORKER_PAUSABLE_TQ",
                                  "WORKER_THREAD_INTERNAL_TQ",
                                  "WORKER_THROTTLEABLE_TQ",
                                  "WORKER_UNPAUSABLE_TQ",
                                  "WORKER_WEB_SCHEDULING_TQ",
                                  "UI_USER_BLOCKING_DEFERRABLE_TQ",
                                  "IO_USER_BLOCKING_DEFERRABLE_TQ",
                                  "UI_BEFORE_UNLOAD_BROWSER_RESPONSE_TQ",
                                  "IO_BEFORE_UNLOAD_BROWSER_RESPONSE_TQ",
                                  "OSTREL_USER_VISIBLE_TQ",
                                  "OSTREL_BEST_EFFORT_TQ",
                                  "NETWORK_SERVICE_THREAD_HIGH_TQ",
                                  "NETWORK_SERVICE_THREAD_DEFAULT_TQ",
                                  "UI_STARTUP_TQ",
                                  "IO_STARTUP_TQ",
                                  "NETWORK_SERVICE_THREAD_THROTTLED_TQ",
                                  "NETWORK_SERVICE_THREAD_IDLE_TQ",
                                  "NETWORK_SERVICE_THREAD_LOWEST_TQ",
                                  "NETWORK_SERVICE_THREAD_LOW_TQ",
                                  "NETWORK_SERVICE_THREAD_MEDIUM_TQ",
                                  "NETWORK_SERVICE_THREAD_HIGHEST_TQ"};

}  // namespace

// Returns a pointer to a string literal, never null. The text lives as long as the process, so
// callers may keep the pointer and must not free it. The table is constant, so calls from several
// threads don't disturb each other.
const char* QueueNameToString(QueueName name) {
  // As an unsigned number, the value needs only one comparison: -1 would become 4294967295 and
  // fail the same check as a number that is too large.
  const auto number = static_cast<uint32_t>(name);
  // The table has 68 entries, so 5 gives "CONTROL_TQ", 67 gives the last name, and 68 would lie
  // past the end and gets the fallback. Number 0 is a regular entry, "UNKNOWN_TQ". The two texts
  // thus keep apart a queue whose name is unknown and a number that the table doesn't have.
  return number < std::size(kNames) ? kNames[number] : "PBZERO_UNKNOWN_ENUM_VALUE";
}

}  // namespace base::sequence_manager
