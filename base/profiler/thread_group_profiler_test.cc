/*
 * Tests the profiler on one thread with simulated time. The fixture acts as the profiler's client
 * and supplies a scheduler and sampling profilers that only write to a shared log: "wait " when
 * the next collection is scheduled, the number of samples when a profile starts, and "stop " when
 * it is destroyed. A profile completes only when a test runs its entry in `completions_`. `After`
 * advances the clock and empties the log, so an expectation covers just what was logged since the
 * previous call.
 */
#include "base/profiler/thread_group_profiler.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/functional/bind.h"
#include "base/task/fake_task_runner.h"

namespace base {
namespace {

// In these tests, a collection takes 30 seconds, and the next one begins 100 seconds after its end.
class ThreadGroupProfilerTest : public ::testing::Test, public ThreadGroupProfilerClient {
 protected:
  struct Runner : FakeTaskRunner {
    bool PostDelayedTask(const Location& from_here, OnceClosure task, TimeDelta delay) override {
      const bool posted = FakeTaskRunner::PostDelayedTask(from_here, std::move(task), delay);
      // `OnWorkerThreadExiting` blocks until its task has run, which would take forever on a
      // single thread. So the task runs inside the post. The flag is cleared first, so that posts
      // made by this task don't run tasks again.
      if (std::exchange(runs_next_at_once, false)) RunTasks();
      return posted;
    }
    bool runs_next_at_once = false;
  };
  struct Scheduler : PeriodicSamplingScheduler {
    explicit Scheduler(std::string& log)
        : PeriodicSamplingScheduler(Seconds(1), 1, TimeTicks()), log(log) {}
    TimeDelta GetTimeToNextCollection() override {
      log += "wait ";
      return Seconds(100);
    }
    std::string& log;
  };
  struct Profiler : SamplingProfiler {
    Profiler(std::string& log, int samples) : log(log), samples(samples) {}
    ~Profiler() override { log += "stop "; }
    void Start() override { log += std::to_string(samples) + " "; }
    std::string& log;
    const int samples;
  };

  ThreadGroupProfilerTest() {
    clock_ = runner_.get();
    g_time_ticks_now_function = [] { return clock_->NowTicks(); };
    ThreadGroupProfiler::SetClient(this);
    for (const auto worker : {kA, kB}) profiler_.OnWorkerThreadStarted(worker);
    EXPECT_EQ(After(Seconds(0)), "wait ");
  }
  ~ThreadGroupProfilerTest() override {
    // The runner ends first, because `Shutdown` requires a task runner that has stopped.
    runner_->End();
    profiler_.Shutdown();
    ThreadGroupProfiler::SetClient(nullptr);
    g_time_ticks_now_function = real_clock_;
  }

  // 300 samples, one every 100 ms, make the 30 seconds of a collection.
  SamplingParams GetSamplingParams() override { return {{}, 300, Milliseconds(100)}; }
  std::unique_ptr<ProfileBuilder> CreateProfileBuilder(OnceClosure on_completed) override {
    completions_.push_back(std::move(on_completed));
    return nullptr;
  }
  UnwindersFactory GetUnwindersFactory() override { return {}; }
  bool IsProfilerEnabledForCurrentProcess() override { return true; }

  std::unique_ptr<SamplingProfiler> MakeProfiler(const SamplingProfilerThreadToken&,
                                                 const SamplingParams& params,
                                                 std::unique_ptr<ProfileBuilder>,
                                                 UnwindersFactory) {
    return std::make_unique<Profiler>(log_, params.samples_per_profile);
  }
  // Moves the clock on by `time`, and returns what the profiler has logged meanwhile.
  std::string After(TimeDelta time) {
    runner_->RunTasks(time);
    return std::exchange(log_, "");
  }

  static constexpr const char *kA = "a", *kB = "b";
  static inline const TickClock* clock_;
  const TimeTicksNowFunction real_clock_ = g_time_ticks_now_function;
  const scoped_refptr<Runner> runner_ = MakeRefCounted<Runner>();
  std::string log_;
  std::vector<OnceClosure> completions_;
  // Declared last, so that it is destroyed before the log that its scheduler refers to.
  ThreadGroupProfiler profiler_{
      runner_, 0, std::make_unique<Scheduler>(log_),
      BindRepeating(&ThreadGroupProfilerTest::MakeProfiler, Unretained(this))};
};

TEST_F(ThreadGroupProfilerTest, BusyWorkersAreSampledForWhatIsLeft) {
  profiler_.OnWorkerThreadActive(kA);
  EXPECT_EQ(After(Seconds(110)), "300 ");
  // A already has a profile and gets no second one. B becomes busy at 110 s of a collection that
  // ends at 130 s, so 20 s are left, or 200 samples.
  profiler_.OnWorkerThreadActive(kA);
  profiler_.OnWorkerThreadActive(kB);
  EXPECT_EQ(After(Seconds(50)), "200 ");
  std::move(completions_[0]).Run();
  EXPECT_EQ(After(Seconds(0)), "stop ");
  // At 160 s the collection is still open, because it also waits for its last profile.
  std::move(completions_[1]).Run();
  EXPECT_EQ(After(Seconds(0)), "stop wait ");
  profiler_.OnWorkerThreadIdle(kA);
  EXPECT_EQ(After(Seconds(100)), "300 ");
}

TEST_F(ThreadGroupProfilerTest, WithoutProfilesACollectionEndsOnTime) {
  EXPECT_EQ(After(Seconds(129.5)), "");
  profiler_.OnWorkerThreadActive(kA);
  EXPECT_EQ(After(Seconds(0.25)), "") << "too late for a profile";
  EXPECT_EQ(After(Seconds(0.25)), "wait ");
}

TEST_F(ThreadGroupProfilerTest, ALateProfileKeepsTheCollectionOpen) {
  EXPECT_EQ(After(Seconds(129)), "");
  // Exactly one second is left, which is still enough for a profile of 10 samples.
  profiler_.OnWorkerThreadActive(kA);
  EXPECT_EQ(After(Seconds(50)), "10 ");
}

TEST_F(ThreadGroupProfilerTest, AWorkerThatEndsDoesNotEndTheCollection) {
  profiler_.OnWorkerThreadActive(kA);
  EXPECT_EQ(After(Seconds(110)), "300 ");
  runner_->runs_next_at_once = true;
  profiler_.OnWorkerThreadExiting(kA);
  // The profile is already gone, so its late completion must not end the collection at 110 s. That
  // still happens at 130 s.
  std::move(completions_[0]).Run();
  EXPECT_EQ(After(Seconds(19)), "stop ");
  EXPECT_EQ(After(Seconds(1)), "wait ");
  EXPECT_EQ(After(Seconds(100)), "");
}

TEST(PeriodicSamplingSchedulerTest, EachPeriodHasOneWholeCollection) {
  struct Scheduler : PeriodicSamplingScheduler {
    using PeriodicSamplingScheduler::PeriodicSamplingScheduler;
    double RandDouble() const override { return 0.5; }
    TimeTicks Now() const override { return now; }
    TimeTicks now;
  } scheduler(Seconds(30), 0.02, TimeTicks());
  // A period takes 30 s / 0.02 = 1500 s, so the collection can begin within the first 1470 s. Half
  // of that is 735 s.
  EXPECT_EQ(scheduler.GetTimeToNextCollection(), Seconds(735));
  scheduler.now += Seconds(765);
  EXPECT_EQ(scheduler.GetTimeToNextCollection(), Seconds(1500 - 765 + 735));
  scheduler.now += Days(1);
  // After a gap of many periods, the next period begins at the current time.
  EXPECT_EQ(scheduler.GetTimeToNextCollection(), Seconds(735));
}

}  // namespace
}  // namespace base
