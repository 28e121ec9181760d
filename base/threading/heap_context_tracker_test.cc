/*
 * Checks when a thread's tracker takes up names and task contexts, and how its stack behaves at
 * both limits.
 */
#include "base/threading/heap_context_tracker.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/threading/platform_thread.h"

namespace base {
namespace {

TEST(HeapContextTrackerTest, FollowsItsThreadOnlyWhileCaptureIsOn) {
  std::thread([] {
    const HeapContextTracker& tracker = *HeapContextTracker::ForCurrentThread();
    PlatformThread::SetName("unseen");
    const ScopedHeapTaskContext unseen("unseen");
    EXPECT_EQ(tracker.thread_name(), nullptr);

    HeapContextTracker::SetCaptureMode(1);
    PlatformThread::SetName("seen");
    EXPECT_STREQ(tracker.thread_name(), "seen");
    {
      const ScopedHeapTaskContext task("task");
      EXPECT_STREQ(tracker.task_contexts()[1], "task");
      // The scope chose its tracker when it was constructed, so it still removes its context
      // although capture is off by then. Otherwise "task" would stay on the stack.
      HeapContextTracker::SetCaptureMode(0);
    }
    EXPECT_EQ(tracker.task_contexts().size(), 1u);
  }).join();
}

TEST(HeapContextTrackerTest, HoldsSixteenContextsAndKeepsTheFirst) {
  HeapContextTracker& tracker = *HeapContextTracker::ForCurrentThread();
  // Together with "UntrackedTask", 15 contexts make 16, so the next one is too many.
  for (int i = 0; i < 15; ++i) tracker.PushTaskContext("task");
  EXPECT_DEATH(tracker.PushTaskContext("one too many"), "");
  for (int i = 0; i < 17; ++i) tracker.PopTaskContext();
  ASSERT_EQ(tracker.task_contexts().size(), 1u);
  EXPECT_STREQ(tracker.task_contexts()[0], "UntrackedTask");
}

}  // namespace
}  // namespace base
