/*
 * Records events of this process and parses the result with the generated protobuf classes, so the
 * tests see the trace as its consumers do. A test starts a `TraceRecording`, emits events directly
 * or by running tasks, and hands the recording to `Read`, which ends it. The helpers then select
 * packets by name, resolve the interned ids of each writer and check that slices nest on each
 * thread. They depend on the order of the packets, since a definition must come before its use and
 * the begin of a slice before its end.
 */
#include "base/trace_event/trace_recording.h"

#include <errno.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <set>
#include <thread>

#include "base/core/trace_event.h"
#include "base/diagnostics/logging.h"
#include "base/profiler/module_cache.h"
#include "base/scheduler/testing/task_environment.h"
#include "base/task/task_annotator.h"
#include "base/task/thread_pool.h"
#include "platform/trace/trace.pb.h"
#include "testing/eventually.h"

namespace base::trace_event {
namespace {

using platform::trace::Event;
using platform::trace::InternedData;
using platform::trace::Packet;
using platform::trace::Trace;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

// Ends the recording, so it is of use only once per recording: a further `Stop` returns an empty
// string.
Trace Read(TraceRecording& recording) {
  Trace trace;
  EXPECT_TRUE(trace.ParseFromString(recording.Stop()));
  return trace;
}

// Keeps the order of the packets. An event without a name yields an empty string.
std::vector<std::string> Names(const Trace& trace) {
  std::vector<std::string> names;
  for (const Packet& packet : trace.packets()) names.push_back(packet.event().name());
  return names;
}

std::vector<Packet> Named(const Trace& trace, std::string_view name) {
  std::vector<Packet> packets;
  for (const Packet& packet : trace.packets())
    if (packet.event().name() == name) packets.push_back(packet);
  return packets;
}

// Some events say where their task was posted. Returns the lines of these places. Also checks that
// every writer defines each source location only once, and before it is used.
std::vector<int> PostedFromLines(const Trace& trace) {
  // Ids count from 1 separately for each writer, so each writer has a list of its own, in which id
  // n is at index n - 1.
  std::map<uint64_t, std::vector<int>> lines_by_writer;
  std::set<std::tuple<uint64_t, std::string, int>> defined;
  std::vector<int> lines;
  for (const Packet& packet : trace.packets()) {
    std::vector<int>& known = lines_by_writer[packet.writer_id()];
    for (const auto& place : packet.interned_data().source_locations()) {
      known.push_back(place.line_number());
      // The place is already in the list, so the first one must have id 1, the second id 2, and so
      // on without gaps.
      EXPECT_EQ(place.id(), known.size());
      EXPECT_TRUE(defined.emplace(packet.writer_id(), place.file_name(), known.back()).second);
    }
    // The packet's own definitions were added above, so it may use an id that it defines itself.
    // An id without a definition so far makes `at` throw, which fails the test.
    if (packet.event().has_posted_from_id())
      lines.push_back(known.at(packet.event().posted_from_id() - 1));
  }
  return lines;
}

// Keeps a stack of open slices per thread. The end of a slice is matched by category with the
// slice begun last. The assertions return only from this helper, so the calling test continues
// after a failure.
void ExpectSlicesToNest(const Trace& trace) {
  std::map<uint64_t, std::vector<std::string>> open_by_thread;
  for (const Packet& packet : trace.packets()) {
    std::vector<std::string>& open = open_by_thread[packet.thread_id()];
    if (packet.event().phase() == Event::SLICE_BEGIN) open.push_back(packet.event().category());
    if (packet.event().phase() != Event::SLICE_END) continue;
    ASSERT_FALSE(open.empty());
    ASSERT_EQ(open.back(), packet.event().category());
    open.pop_back();
  }
  // A slice that is still open at the end is an error as well, so a test must let all its slices
  // finish before it stops the recording.
  for (const auto& [thread, open] : open_by_thread) EXPECT_THAT(open, ElementsAre());
}

TEST(TraceRecordingTest, HasTheNamedCategoriesAndTheirGroups) {
  // Fails the test when it is called. Passing it to an event proves that an event outside the
  // recording isn't even described, not just that it is missing from the trace.
  const auto never = [](TraceEventContext&) { ADD_FAILURE(); };
  TraceInstantEvent("test", "before", never);
  TraceRecording recording({"test", "idl.flow", "unknown"});
  TraceInstantEvent("test", "named");
  // One recorded member is enough for a group: "idl.flow" is in the list, though "toplevel.flow"
  // isn't.
  TraceInstantEvent("toplevel.flow,idl.flow", "group");
  TraceInstantEvent("toplevel.flow", "other member", never);
  // Neither "toplevel" nor "idl" is in the list. A match by prefix would wrongly take "idl" for
  // "idl.flow".
  TraceInstantEvent("toplevel,idl", "similar group", never);
  EXPECT_THAT(Names(Read(recording)), ElementsAre("named", "group"));
  TraceInstantEvent("test", "after", never);
}

TEST(TraceRecordingTest, KeepsArgumentsOfEveryKind) {
  const Location here = FROM_HERE;
  const std::string long_text(20000, 'x');
  const char* const no_text = nullptr;
  TraceRecording recording({"test"});
  // The innermost function below sets `errno` to `ERANGE`. The check after the event proves that
  // tracing gives the caller its old value back.
  errno = EDOM;
  TraceInstantEvent("test", "all", "bool", true, "unsigned", UINT64_MAX, TraceFlowStart{&here},
                    "signed", -7, "double", 0.25, "none", no_text, "text", long_text, "time",
                    Seconds(2), "place", here, TraceFlowEnd{TraceFlowId::Global(9)},
                    [](TraceEventContext&) {
                      TraceInstantEvent("test", "nested");
                      errno = ERANGE;
                    });
  EXPECT_EQ(errno, EDOM);

  const Trace trace = Read(recording);
  ASSERT_THAT(Names(trace), ElementsAre("all"));
  // The dropped one is "nested", which was emitted while the packet of "all" was still open.
  EXPECT_EQ(trace.dropped_packets(), 1u);
  const Event& event = trace.packets(0).event();
  EXPECT_EQ(event.phase(), Event::INSTANT);
  // The id of a flow made from a pointer is combined with the process's mask by XOR, while a
  // global id such as 9 below is written as it is.
  EXPECT_THAT(event.started_flows(),
              ElementsAre(reinterpret_cast<uintptr_t>(&here) ^ TraceIdMask()));
  EXPECT_THAT(event.ended_flows(), ElementsAre(9));
  // Eight arguments are passed, but "none" has a null text and is left out. So "text" follows
  // "double" directly, at index 4.
  ASSERT_EQ(event.arguments_size(), 7);
  EXPECT_TRUE(event.arguments(0).bool_value());
  EXPECT_EQ(event.arguments(1).unsigned_value(), UINT64_MAX);
  EXPECT_EQ(event.arguments(2).signed_value(), -7);
  EXPECT_EQ(event.arguments(3).double_value(), 0.25);
  EXPECT_EQ(event.arguments(4).name(), "text");
  EXPECT_TRUE(event.arguments(4).text() == long_text);
  // Times are written in microseconds, so two seconds are 2,000,000.
  EXPECT_EQ(event.arguments(5).signed_value(), 2'000'000);
  // A location becomes a dictionary, with the file name as its second entry and the line number as
  // its third.
  ASSERT_EQ(event.arguments(6).entries_size(), 3);
  EXPECT_EQ(event.arguments(6).entries(1).text(), here.file_name());
  EXPECT_EQ(event.arguments(6).entries(2).signed_value(), here.line_number());
}

TEST(TraceRecordingTest, AFullTraceCountsWhatItDrops) {
  TraceRecording recording({"test"}, /*max_bytes=*/500);
  TraceInstantEvent("test", "fits");
  // The text alone takes up the 500 bytes, so this event can't fit whatever its other fields need.
  TraceInstantEvent("test", "too long", "text", std::string(500, 'x'));
  // An id that was defined in a dropped packet has no definition in the trace. Dropping all later
  // packets ensures that none of them refers to such an id.
  TraceInstantEvent("test", "would fit, but might use ids of the one before");
  const Trace trace = Read(recording);
  EXPECT_THAT(Names(trace), ElementsAre("fits"));
  EXPECT_EQ(trace.dropped_packets(), 2u);
}

TEST(TraceRecordingTest, AnEventInsideAnotherIsDroppedAndCounted) {
  TraceRecording recording({"test"});
  TraceInstantEvent("test", "outer",
                    [](TraceEventContext&) { TraceInstantEvent("test", "inner"); });
  // Shows that the thread can write again once the outer event is finished.
  TraceInstantEvent("test", "next");
  const Trace trace = Read(recording);
  EXPECT_THAT(Names(trace), ElementsAre("outer", "next"));
  EXPECT_EQ(trace.dropped_packets(), 1u);
}

TEST(TraceRecordingTest, ATraceHasNoEventsAndNoIdsOfTheOneBefore) {
  const Location here = FROM_HERE;
  std::optional<TraceRecording> recording(std::in_place, std::vector<std::string_view>{"test"});
  TraceInstantEvent("test", "late", [&](TraceEventContext& event) {
    event.SetPostedFrom(here);
    // Destroys the first recording and starts the second while the packet of "late" is still open.
    // That packet belongs to the first trace and must not turn up in the second.
    recording.emplace(std::vector<std::string_view>{"test"});
  });
  // Uses the same location as "late". If the thread still took it for defined, this trace would
  // hold an id without a definition, and `PostedFromLines` would fail.
  TraceInstantEvent("test", "own", [&](TraceEventContext& event) { event.SetPostedFrom(here); });
  const Trace trace = Read(*recording);
  EXPECT_THAT(Names(trace), ElementsAre("own"));
  EXPECT_THAT(PostedFromLines(trace), ElementsAre(here.line_number()));
}

TEST(TraceRecordingTest, ALogTextIsWrittenOnce) {
  TraceRecording recording({"log"});
  // All three messages come from the same line, so they share one source location, while the two
  // different texts need two bodies.
  for (const char* text : {"one", "two", "one"}) LOG(INFO) << text;
  const Trace trace = Read(recording);
  std::vector<uint64_t> ids;
  InternedData interned;
  for (const Packet& packet : trace.packets()) {
    ids.push_back(packet.event().log_message().body_id());
    interned.MergeFrom(packet.interned_data());
  }
  EXPECT_THAT(ids, ElementsAre(1, 2, 1));
  ASSERT_EQ(interned.log_message_bodies_size(), 2);
  // Compares only a part, since the logged text may hold more than the message itself.
  EXPECT_THAT(interned.log_message_bodies(1).text(), HasSubstr("two"));
  ASSERT_EQ(interned.source_locations_size(), 1);
  EXPECT_THAT(interned.source_locations(0).file_name(), HasSubstr("trace_recording_test.cc"));
  EXPECT_FALSE(interned.source_locations(0).has_function_name());
}

TEST(TraceRecordingTest, CodeAddressesOfAModuleShareItsMapping) {
  const auto first = reinterpret_cast<uintptr_t>(&Read);
  const auto second = reinterpret_cast<uintptr_t>(&Names);
  TraceRecording recording({"test"});
  // No module contains address 8, so it gets no id, and the unset field reads as 0 below. `first`
  // comes twice to show that its id 1 is used again.
  for (const uintptr_t address : {uintptr_t{8}, first, second, first}) {
    TraceInstantEvent("test", "call", [&](TraceEventContext& event) {
      // Field 4 is what the check below reads as `method_location_id`.
      TrackEventSubRecord(event, TraceSubRecordNumber::kFerryEvent).AddCodeAddress(4, address);
    });
  }
  const Trace trace = Read(recording);
  std::vector<uint64_t> ids;
  InternedData interned;
  for (const Packet& packet : trace.packets()) {
    ids.push_back(packet.event().ferry_event().method_location_id());
    interned.MergeFrom(packet.interned_data());
  }
  EXPECT_THAT(ids, ElementsAre(0, 1, 2, 1));

  ModuleCache cache;
  const ModuleCache::Module* const program = cache.GetModuleForAddress(first);
  ASSERT_EQ(interned.unsymbolized_source_locations_size(), 2);
  EXPECT_EQ(interned.unsymbolized_source_locations(1).mapping_id(), 1u);
  // The trace holds the distance from the start of the module, not the address itself, which can
  // differ from run to run.
  EXPECT_EQ(interned.unsymbolized_source_locations(1).offset(), second - program->GetBaseAddress());
  ASSERT_EQ(interned.mappings_size(), 1);
  EXPECT_EQ(interned.mappings(0).build_id_id(), 1u);
  EXPECT_EQ(interned.mappings(0).path_id(), 1u);
  ASSERT_EQ(interned.build_ids_size(), 1);
  EXPECT_EQ(interned.build_ids(0).text(), program->GetId());
  ASSERT_EQ(interned.mapping_paths_size(), 1);
  // The test depends on the name of its own executable here.
  EXPECT_EQ(interned.mapping_paths(0).text(), "base_trace_event_test");
}

TEST(TraceRecordingTest, StartsAndStopsWhileThreadsWrite) {
  std::atomic<bool> done = false;
  std::atomic<int> written = 0;
  const Location here = FROM_HERE;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (; !done; std::this_thread::yield()) {
        TraceInstantEvent("test", "tick", [&](TraceEventContext& event) {
          event.SetPostedFrom(here);
          ++written;
        });
      }
    });
  }
  for (int round = 0; round < 50; ++round) {
    TraceRecording recording({"test"}, /*max_bytes=*/100'000);
    // Reset after the start, so that the count is about this recording. An event begun before it
    // can still add to the count, but at most one per thread, so at least 16 of the 20 are newer.
    written = 0;
    ASSERT_TRUE(testing::Eventually([&] { return written >= 20; }));
    // `PostedFromLines` also checks the definitions. Each thread must therefore define `here` anew
    // in each round, even if it did so in the round before.
    EXPECT_THAT(PostedFromLines(Read(recording)), Contains(here.line_number()));
  }
  // Must come before the joins, because the threads run until they see it.
  done = true;
  for (std::thread& thread : threads) thread.join();
}

TEST(TraceRecordingTest, FlowsJoinThePostOfATaskAndItsRun) {
  TraceRecording recording({"base", "toplevel", "toplevel.flow", "wakeup.flow", "scheduler"});
  // The three locations are on lines of their own, because the checks below tell them apart by
  // line number.
  const Location here = FROM_HERE;
  const Location delayed = FROM_HERE;
  const Location pooled = FROM_HERE;
  {
    // The environment ends before the recording is read, so that its slices are closed and the end
    // of its worker threads is recorded too.
    const TaskEnvironment environment;
    const auto& runner = SingleThreadTaskRunner::GetCurrentDefault();
    TestFuture<> last;
    runner->PostTask(here, BindOnce([] {}));
    runner->PostTask(here, BindOnce([] {}));
    // Runs after the two tasks above, so when `last.Wait` returns, all three tasks of this thread
    // have run.
    runner->PostDelayedTask(delayed, last.GetCallback(), Milliseconds(2));
    ThreadPool::PostTask(pooled, {}, BindOnce([] {}));
    last.Wait();
  }
  const Trace trace = Read(recording);
  ExpectSlicesToNest(trace);

  const std::vector<int> lines = PostedFromLines(trace);
  EXPECT_EQ(std::ranges::count(lines, here.line_number()), 2);
  EXPECT_THAT(lines, Contains(delayed.line_number()));
  EXPECT_THAT(lines, Contains(pooled.line_number()));

  std::set<uint64_t> posted;
  for (const Packet& packet : trace.packets()) {
    const Event& event = packet.event();
    if (event.name().ends_with("PostTask")) {
      // Insertion fails for an id that is still waiting for its run, so two pending tasks can't
      // share a flow.
      EXPECT_TRUE(posted.insert(event.started_flows(0)).second);
    } else if (event.name().ends_with("RunTask")) {
      ASSERT_EQ(event.ended_flows_size(), 1);
      // `erase` returns 1 only if a post with this id came earlier in the trace and no other run
      // has used it up.
      EXPECT_EQ(posted.erase(event.ended_flows(0)), 1u) << event.name();
    }
  }

  std::vector<Event> runs;
  // Worker threads and other threads may run tasks as well, so only the runs on the test's own
  // thread are counted: two of `here` and the delayed one.
  for (const Packet& packet : Named(trace, "ThreadControllerImpl::RunTask"))
    if (packet.thread_id() == PlatformThread::CurrentId()) runs.push_back(packet.event());
  ASSERT_EQ(runs.size(), 3u);
  EXPECT_EQ(runs[0].sequence_manager_task().priority(), 5);
  EXPECT_EQ(runs[0].sequence_manager_task().queue_name(), 1u);
  // The delay of 2 ms in microseconds.
  EXPECT_EQ(runs[2].arguments(0).signed_value(), 2000);
  EXPECT_EQ(Named(trace, "WorkerThread born").size(), Named(trace, "WorkerThread dead").size());
  EXPECT_THAT(Names(trace), Contains("WorkerThread::WakeUp"));
}

TEST(TraceRecordingTest, ASequenceManagerShowsItsLifeAndItsQueues) {
  // Both rounds do the same work and differ only in the category for verbose snapshots. The last
  // check expects "posted_from" in the snapshot only with that category.
  for (const bool verbose : {false, true}) {
    TraceRecording recording(
        {"toplevel", "disabled-by-default-sequence_manager",
         "disabled-by-default-sequence_manager.debug",
         verbose ? "disabled-by-default-sequence_manager.verbose_snapshots" : ""});
    {
      // Lives only in this block, so that the deletion of its sequence manager is still recorded.
      const SingleThreadTaskExecutor executor;
      const auto queue = sequence_manager::SequenceManager::GetCurrent()->CreateTaskQueue(
          {.name = sequence_manager::QueueName::kTest});
      queue->SetTaskExecutionTraceLogger(BindRepeating(
          [](TraceEventContext& event, const PendingTask&) { event.Add("logged", true); }));
      TestFuture<> last;
      queue->task_runner()->PostTask(FROM_HERE, BindOnce([] {}));
      queue->task_runner()->PostTask(FROM_HERE, last.GetCallback());
      last.Wait();
    }
    const Trace trace = Read(recording);
    ExpectSlicesToNest(trace);
    // Both tasks are posted before `Wait` runs them, so the second event shows 2 tasks, and the
    // last one shows 0 after the queue has drained.
    EXPECT_EQ(Named(trace, "TEST_TQ").at(1).event().arguments(0).signed_value(), 2);
    EXPECT_EQ(Named(trace, "TEST_TQ").back().event().arguments(0).signed_value(), 0);
    EXPECT_EQ(Named(trace, "ThreadControllerImpl::RunTask").at(0).event().arguments(0).name(),
              "logged");

    // Has to be a copy, since the vector returned by `Named` is gone after this statement.
    const Event snapshot = Named(trace, "SequenceManager:select_task_snapshot").at(0).event();
    // The three events must carry the same object id, which ties a snapshot to the life of its
    // sequence manager.
    EXPECT_EQ(snapshot.object_id(),
              Named(trace, "SequenceManager:created").at(0).event().object_id());
    EXPECT_EQ(snapshot.object_id(),
              Named(trace, "SequenceManager:deleted").at(0).event().object_id());
    const std::string& json = snapshot.arguments(0).json();
    EXPECT_THAT(json, HasSubstr(R"("selected_queue":"TEST_TQ")"));
    EXPECT_THAT(json, HasSubstr(R"("work_queue_name":"immediate")"));
    EXPECT_EQ(json.find("posted_from") != json.npos, verbose);
  }
}

TEST(TraceRecordingTest, ATaskIsLongFromFourMilliseconds) {
  struct Clock : TickClock {
    TimeTicks NowTicks() const override { return now; }
    TimeTicks now;
  } clock;
  const PendingTask task(FROM_HERE, {});
  TraceRecording recording({"scheduler.long_tasks"});
  // One microsecond below the limit leaves no events, and exactly 4 ms counts as long.
  for (const int microseconds : {3999, 4000}) {
    const LongTaskTracker tracker(&clock, task);
    TaskAnnotator::OnIPCReceived({"Notes", "Add"});
    // Advances the clock before `tracker` is destroyed at the end of the round. The first task
    // lasts from 0 to 3999 and the second from 3999 to 7999, which are the two times checked
    // below.
    clock.now += Microseconds(microseconds);
  }
  const Trace trace = Read(recording);
  // The slice of the long task has a begin and an end, and the end has no name.
  ASSERT_THAT(Names(trace), ElementsAre("LongTaskTracker", ""));
  EXPECT_EQ(trace.packets(0).time_us(), 3999);
  EXPECT_EQ(trace.packets(1).time_us(), 7999);
  EXPECT_EQ(trace.packets(0).event().arguments(1).text(), "Add");
  EXPECT_THAT(PostedFromLines(trace), ElementsAre(task.posted_from.line_number()));
}

}  // namespace
}  // namespace base::trace_event
