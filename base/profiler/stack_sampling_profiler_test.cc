/*
 * Tests the sampling profiler on real threads, and the timing, stack walking and metadata code on
 * their own. The fixture runs a thread that allocates in a loop, and publishes its token. A `Run`
 * samples this thread: the unwinder's frames go to a `Builder`, which sums them up in a `Profile`,
 * and a promise brings the finished `Profile` back to the test. The fixture ends its thread only
 * after the test body has destroyed its `Run` objects, since a sampled thread must outlive its
 * profiler. The last test profiles a whole thread pool through a client that counts started and
 * completed profiles.
 */
#include "base/profiler/stack_sampling_profiler.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <thread>

#include "base/functional/callback_helpers.h"
#include "base/hash/metrics_hashes.h"
#include "base/profiler/thread_group_profiler.h"
#include "base/scheduler/testing/task_environment.h"
#include "base/task/thread_pool.h"
#include "testing/eventually.h"

// A function that the profiles in these tests must show. It is nearly always inside of `malloc` or
// `free`, where it holds the lock of the heap. It is exported, so that `dladdr` can find it.
extern "C" [[gnu::noinline]] void AllocateUntil(const std::atomic<bool>& done) {
  while (!done) {
    // The pointer is volatile so that the compiler can't remove the pair of calls, whose result
    // nobody uses.
    void* volatile memory = malloc(5000);
    free(memory);
  }
}

namespace base {
namespace {

using Item = MetadataRecorder::Item;
using ::testing::Eventually;

// Follows the chain of frame records on the stack. Each record has two words: the caller's frame
// pointer, and above it the return address. The walk changes `context` in place, so the registers
// end up as those of the last caller that was found.
class FramePointerUnwinder : public Unwinder {
 public:
  bool CanUnwindFrom(const Frame&) const override { return true; }
  UnwindResult TryUnwind(UnwinderStateCapture*, RegisterContext* context, uintptr_t stack_top,
                         std::vector<Frame>* frames) override {
    uintptr_t& frame = context->frame_pointer();
    // A record must lie within the part of the stack that isn't unwound yet, be aligned, and have
    // room for its 16 bytes. If `stack_top` is 0x1000, the last possible record is at 0xFF0. The
    // checks matter because code without frame pointers can leave any value in this register.
    while (frame >= context->stack_pointer() && frame <= stack_top - 16 && frame % 8 == 0) {
      const auto* const record = reinterpret_cast<const uintptr_t*>(frame);
      frames->push_back({record[1], module_cache()->GetModuleForAddress(record[1])});
      // Moves the lower bound above this record. So the next record must be at a higher address,
      // and a chain with a loop in it can't keep the walk going forever.
      context->stack_pointer() = frame + 16;
      frame = record[0];
    }
    return UnwindResult::kCompleted;
  }
};

UnwindersFactory FramePointers() {
  return BindOnce([] {
    std::vector<std::unique_ptr<Unwinder>> unwinders;
    unwinders.push_back(std::make_unique<FramePointerUnwinder>());
    return unwinders;
  });
}

// What a `Builder` has seen of one profile. `sample_metadata` is overwritten by each sample, so at
// the end it holds the items of the last one, and only its first `sample_metadata_count` entries
// count. `metadata` grows with each item that is added to the profile as a whole.
struct Profile {
  int samples = 0;
  int samples_in_known_function = 0;
  MetadataRecorder::Items sample_metadata;
  size_t sample_metadata_count = 0;
  std::vector<Item> metadata;
  TimeDelta duration;
  PlatformThreadId sampling_thread = 0;
};

class Builder : public ProfileBuilder {
 public:
  explicit Builder(OnceCallback<void(const Profile&)> on_completed)
      : on_completed_(std::move(on_completed)) {}

  ModuleCache* GetModuleCache() override { return &modules_; }
  void RecordMetadata(const MetadataRecorder::MetadataProvider& provider) override {
    profile_.sample_metadata_count = provider.GetItems(&profile_.sample_metadata);
  }
  void AddProfileMetadata(const Item& item) override { profile_.metadata.push_back(item); }
  void OnSampleCompleted(std::vector<Frame> frames, TimeTicks) override {
    // Running a `OnceCallback` leaves it null, so this detects a sample that arrives after
    // `OnProfileCompleted`.
    EXPECT_TRUE(on_completed_) << "after the profile was complete";
    ++profile_.samples;
    // Adds 0 or 1, so a sample counts once even if several of its frames match.
    profile_.samples_in_known_function += std::ranges::any_of(frames, [](const Frame& frame) {
      Dl_info info;
      // `dladdr` finds the symbol that contains an address. Comparing the start of this symbol
      // accepts each return address inside of `AllocateUntil`, not just its first instruction.
      return frame.module && dladdr(reinterpret_cast<void*>(frame.instruction_pointer), &info) &&
             info.dli_saddr == reinterpret_cast<void*>(&AllocateUntil);
    });
  }
  void OnProfileCompleted(TimeDelta duration, TimeDelta) override {
    profile_.duration = duration;
    // This is the id of the thread that completes the profile, which lets a test see whether two
    // profiles came from the same sampling thread.
    profile_.sampling_thread = PlatformThread::CurrentId();
    std::move(on_completed_).Run(profile_);
  }

 private:
  ModuleCache modules_;
  Profile profile_;
  OnceCallback<void(const Profile&)> on_completed_;
};

class StackSamplingProfilerTest : public ::testing::Test {
 protected:
  // Starts a profiler at once, and passes its finished profile to `Get`. The callback keeps a
  // pointer to this object, so a `Run` must stay where it was created.
  struct Run {
    Run(const SamplingProfilerThreadToken& thread, const SamplingParams& params,
        RepeatingClosure before_sample = {})
        : profiler(thread, params, std::make_unique<Builder>(BindOnce([this](const Profile& made) {
                     profile.set_value(made);
                   })),
                   FramePointers(), std::move(before_sample)) {
      profiler.Start();
    }
    // Blocks until the profile is complete. It can be called only once, since a promise gives out
    // its future only once.
    Profile Get() { return profile.get_future().get(); }

    // Must be declared before `profiler`, so that it is destroyed after it. The profiler's
    // destructor waits for the end of the profile, and the callback then still sets this promise.
    std::promise<Profile> profile;
    StackSamplingProfiler profiler;
  };

  // The thread must be joined here, because it reads `done_`, and because destroying a
  // `std::thread` that is still joinable terminates the program.
  ~StackSamplingProfilerTest() override {
    done_ = true;
    thread_.join();
  }

  // The order of these members matters. The thread starts as soon as `thread_` is initialized, and
  // uses `started_` and `done_`, so both come before it.
  std::optional<TaskEnvironment> environment_{std::in_place};
  std::atomic<bool> done_ = false;
  std::promise<SamplingProfilerThreadToken> started_;
  std::thread thread_{[this] {
    started_.set_value(SamplingProfilerThreadToken::ForCurrentThread());
    AllocateUntil(done_);
  }};
  // Blocks until the new thread has published its token, so each test begins with a thread that
  // can be sampled.
  const SamplingProfilerThreadToken token_ = started_.get_future().get();
};

TEST_F(StackSamplingProfilerTest, FindsTheFunctionThatAllocates) {
  const Item ours = {.name_hash = 1, .thread_id = token_.id, .value = 5};
  // Belongs to another thread id, so it must not appear in the samples of our thread.
  const Item others = {.name_hash = 1, .thread_id = token_.id + 1};
  for (const Item& item : {others, ours}) GetProfilerMetadataRecorder()->Set(item);
  // On a busy machine, the thread may be inside of a heap function for a whole profile, and then
  // this profile doesn't show `AllocateUntil`. So the test tries again.
  Profile profile;
  for (int tries = 0; tries < 20 && profile.samples_in_known_function == 0; ++tries) {
    Run run(token_, {.samples_per_profile = 1000, .sampling_interval = Microseconds(100)});
    // The constructor of `Run` has already started the profiler, so this checks that a second call
    // changes nothing.
    run.profiler.Start();
    profile = run.Get();
  }
  // The recorder is shared by the whole process, so items that stayed in it would show up in the
  // samples of later tests.
  for (const Item& item : {others, ours}) GetProfilerMetadataRecorder()->Remove(item);

  EXPECT_EQ(profile.samples, 1000);
  // Not every sample shows `AllocateUntil`. The functions of the C library have no frame pointers,
  // so the unwinder can miss their caller.
  EXPECT_GT(profile.samples_in_known_function, 0);
  EXPECT_EQ(profile.sample_metadata_count, 1u);
  EXPECT_EQ(profile.sample_metadata[0], ours);
}

TEST_F(StackSamplingProfilerTest, AProfileThatIsStoppedEarlyLastsFromItsStart) {
  const TimeTicks start = TimeTicks::Now();
  Run run(token_, {.initial_delay = Days(1), .sampling_interval = Hours(1)});
  // Both items are added while the profile is still waiting for its first sample. Only the one
  // with the id of the sampled thread may reach the builder.
  StackSamplingProfiler::AddProfileMetadata("others", 1, token_.id + 1);
  StackSamplingProfiler::AddProfileMetadata("ours", 2, token_.id);
  run.profiler.Stop();
  const Profile profile = run.Get();
  EXPECT_EQ(profile.samples, 0);
  // The duration includes one sampling interval on top of the time that has passed. So it is at
  // least an hour, even though no sample was taken.
  EXPECT_GE(profile.duration, Hours(1));
  EXPECT_LE(profile.duration, Hours(1) + (TimeTicks::Now() - start));
  EXPECT_EQ(profile.metadata, (std::vector<Item>{{HashMetricName("ours"), {}, token_.id, 2}}));
}

TEST_F(StackSamplingProfilerTest, StoppingWaitsForSamplesUnlessThePoolHasShutDown) {
  // The round with the shutdown comes last, since the first round needs a pool that still works.
  for (const bool shuts_down : {false, true}) {
    // Declared before `run`, whose callback refers to it until the profiler is destroyed.
    std::atomic<int> taken = 0;
    Run run(token_, {.samples_per_profile = INT32_MAX, .sampling_interval = Microseconds(100)},
            BindRepeating([&] { ++taken; }));
    EXPECT_TRUE(Eventually([&] { return taken >= 30; }));
    if (shuts_down) ThreadPoolInstance::Get()->Shutdown();
    run.profiler.Stop();
    const Profile profile = run.Get();
    // Without a shutdown, each sample that was taken must have reached the builder before the
    // profile was completed. After a shutdown the counts may differ, and the test only requires
    // that the profile is completed at all.
    EXPECT_TRUE(profile.samples == taken || shuts_down);
  }
}

TEST_F(StackSamplingProfilerTest, TheSamplingThreadEndsWhenIdleAndComesBack) {
  const auto sample_once = [&] {
    // The temporary `Run` is destroyed at the end of this statement, so no profiler is left when
    // the lambda returns. The profile itself is a copy.
    const Profile profile = Run(token_, {.samples_per_profile = 1}).Get();
    EXPECT_EQ(profile.samples, 1);
    return profile.sampling_thread;
  };
  const PlatformThreadId first = sample_once();
  EXPECT_EQ(sample_once(), first);

  StackSamplingProfiler::SetIdleShutdownDelayForTesting(TimeDelta());
  {
    // An unfinished profile keeps the sampling thread running.
    Run waiting(token_, {.initial_delay = Days(1)});
    EXPECT_EQ(sample_once(), first);
    // Gives the sampling thread time to end, in case it doesn't take the waiting profile into
    // account.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(sample_once(), first);
  }
  // The sampling thread now ends after each profile. Since the next profile starts at once, it may
  // find the thread still running, about to end, or gone.
  for (int i = 0; i < 50; ++i) sample_once();
  // Linux has such a directory for each running thread of the process, and removes it when the
  // thread ends.
  const std::string last = "/proc/self/task/" + std::to_string(sample_once());
  EXPECT_TRUE(Eventually([&] { return access(last.c_str(), F_OK) != 0; }));
  StackSamplingProfiler::SetIdleShutdownDelayForTesting(Seconds(60));
  EXPECT_NE(sample_once(), first);
}

TEST(NextSampleTimeTest, KeepsToTheGridAndHalfAnIntervalAway) {
  const TimeTicks scheduled = TimeTicks() + Seconds(100);
  // Each pair has the delay of the current sample and the due time of the next, in seconds after
  // `scheduled`. A delay of 5 still gives 10, which is exactly half an interval later. A delay of
  // 6 requires at least 11, so the result is 20. A delay of 27 requires at least 32, which gives
  // 40.
  for (const auto& [late, next] : {std::pair{2, 10}, {5, 10}, {6, 20}, {27, 40}})
    EXPECT_EQ(GetNextSampleTime(scheduled, Seconds(10), scheduled + Seconds(late)),
              scheduled + Seconds(next));
  // With an interval of zero there is no grid, and the next sample is due at once.
  EXPECT_EQ(GetNextSampleTime(scheduled, TimeDelta(), scheduled), scheduled);
}

TEST(WalkStackTest, UnwindersTakeTurnsWhileTheyFindFrames) {
  // An unwinder for frames whose addresses are from `from` to `to`. It finds one caller, at the
  // address `next`, or none if `next` is 0.
  struct Step : Unwinder {
    Step(uintptr_t from, uintptr_t to, uintptr_t next, UnwindResult result)
        : from(from), to(to), next(next), result(result) {}
    bool CanUnwindFrom(const Frame& frame) const override {
      return from <= frame.instruction_pointer && frame.instruction_pointer <= to;
    }
    UnwindResult TryUnwind(UnwinderStateCapture*, RegisterContext*, uintptr_t,
                           std::vector<Frame>* frames) override {
      if (next) frames->push_back({next});
      return result;
    }
    uintptr_t from, to, next;
    UnwindResult result;
  };
  using enum UnwindResult;
  // The walk starts with a frame at address 1. In the third case, the last unwinder has priority
  // and finds 2, then gives up. Only the first unwinder accepts 2, and it finds 3 and completes
  // the walk. In the fourth case, `kAborted` ends the walk after 2, although the first unwinder
  // could go on.
  const struct {
    std::vector<Step> by_rising_priority;
    std::vector<uintptr_t> frames;
  } kCases[] = {
      {{}, {1}},
      {{{1, 9, 0, kUnrecognizedFrame}}, {1}},
      {{{1, 9, 3, kCompleted}, {1, 1, 2, kUnrecognizedFrame}}, {1, 2, 3}},
      {{{1, 9, 3, kCompleted}, {1, 1, 2, kAborted}}, {1, 2}},
  };
  for (const auto& [steps, expected] : kCases) {
    std::vector<std::unique_ptr<Unwinder>> unwinders;
    for (const Step& step : steps) unwinders.push_back(std::make_unique<Step>(step));
    const auto data = MakeRefCounted<StackUnwindData>(std::make_unique<Builder>(DoNothing()));
    data->Initialize(std::move(unwinders));
    // `Step` ignores the registers and the stack, so only the instruction pointer of the first
    // frame matters.
    RegisterContext context = {};
    context.instruction_pointer() = 1;
    std::vector<uintptr_t> found;
    for (const Frame& frame :
         StackSampler::WalkStack(data->module_cache(), &context, 0, data->CreateUnwinderSnapshot()))
      found.push_back(frame.instruction_pointer);
    EXPECT_EQ(found, expected);
  }
}

TEST(MetadataRecorderTest, AFullTableGivesAwayOnlyTheSlotsOfRemovedItems) {
  MetadataRecorder recorder;
  // These are 51 items for a table of 50, so the item with the name 50 finds no slot.
  for (uint64_t name = 0; name <= 50; ++name) recorder.Set({.name_hash = name});
  // This changes an existing item, which works even though the table is full.
  recorder.Set({.name_hash = 0, .value = 7});
  recorder.Remove({.name_hash = 1});
  recorder.Remove({.name_hash = 2});
  // Takes over the slot of the removed item 1. The slot of item 2 stays free, which leaves 49
  // items: 0, 60, and 3 to 49.
  recorder.Set({.name_hash = 60, .key = 1, .value = 8});
  MetadataRecorder::Items items;
  ASSERT_EQ(MetadataRecorder::MetadataProvider(&recorder, 1).GetItems(&items), 49u);
  EXPECT_EQ(items[0], (Item{.name_hash = 0, .value = 7}));
  EXPECT_EQ(items[1], (Item{.name_hash = 60, .key = 1, .value = 8}));
  // Item 49 is at index 48, because the free slot is skipped.
  EXPECT_EQ(items[48], Item{.name_hash = 49});
}

TEST(ProfiledThreadPoolTest, WorkersMayEndDuringACollection) {
  struct Client : ThreadGroupProfilerClient {
    SamplingParams GetSamplingParams() override {
      // At first, returns the parameters of a very short profile, so that the first collection
      // begins soon. Later, returns those of an endless profile, so that the workers end while they
      // are being sampled.
      return {.samples_per_profile = has_started ? INT32_MAX : 1,
              .sampling_interval = Milliseconds(5)};
    }
    std::unique_ptr<ProfileBuilder> CreateProfileBuilder(OnceClosure on_completed) override {
      ++started;
      return std::make_unique<Builder>(BindOnce(
          [this](OnceClosure on_completed, const Profile& profile) {
            // `at` throws if there is no metadata, so this also requires that the item arrives
            // before the profile ends, however early that is.
            EXPECT_EQ(profile.metadata.at(0).name_hash, HashMetricName("ThreadGroupType"));
            EXPECT_EQ(profile.metadata.at(0).value, static_cast<int>(ThreadType::kDefault));
            ++completed;
            std::move(on_completed).Run();
          },
          std::move(on_completed)));
    }
    UnwindersFactory GetUnwindersFactory() override { return FramePointers(); }
    bool IsProfilerEnabledForCurrentProcess() override { return true; }
    // These are atomic because profiles are started and completed on different threads, while the
    // test reads both counts.
    std::atomic<int> started = 0, completed = 0;
    std::atomic<bool> has_started = false;
  } client;
  // Has to come before the pool starts, since the profiler of a thread group stops the program if
  // it needs a client and there is none.
  ThreadGroupProfiler::SetClient(&client);
  ThreadPoolInstance::Create("profiled");
  ThreadPoolInstance::InitParams params(1);
  params.suggested_reclaim_time = Milliseconds(10);
  ThreadPoolInstance::Get()->Start(params);
  client.has_started = true;

  // While these tasks block, the pool starts additional workers. The additional workers end when
  // the tasks have ended.
  WaitableEvent go;
  for (int i = 0; i < 4; ++i) ThreadPool::PostTask(FROM_HERE, {}, BindOnce([&] { go.Wait(); }));
  EXPECT_TRUE(Eventually([&] { return client.started >= 4; }));
  go.Signal();
  // The profiles are now practically endless: `INT32_MAX` samples at 5 ms take about 124 days. So
  // a profile that completes here was cut short because its worker ended.
  EXPECT_TRUE(Eventually([&] { return client.completed > 0; }));
  // The client is removed only after the pool, whose profilers may use it until they are gone.
  ThreadPoolInstance::Set(nullptr);
  ThreadGroupProfiler::SetClient(nullptr);
  // Destroying a profiler waits for its profile, so no profile may be left without an end.
  EXPECT_EQ(client.completed, client.started);
}

}  // namespace
}  // namespace base
