/*
 * Checks the order of a sample's steps, and which thread unwinds it, by letting fakes of the
 * copier, unwinder, builder and test delegate append words to one shared log. The test thread
 * plays the sampling thread. One sample is taken before the pool is ready, one afterwards, and one
 * whose copy fails.
 */
#include "base/profiler/stack_sampler.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "base/scheduler/testing/task_environment.h"

namespace base {
namespace {

// The steps of a sample, in the order in which they happen.
std::string g_log;

// Stops no real thread, so the steps between "stop" and "go" may allocate memory for the log. It
// leaves the timestamp unset, and the sampler must then supply one.
struct Copier : StackCopier {
  explicit Copier(const bool& can_copy) : can_copy(can_copy) {}
  bool CopyStack(StackBuffer* buffer, uintptr_t* stack_top, TimeTicks*, RegisterContext*,
                 Delegate* delegate) override {
    if (!can_copy) return false;
    g_log += "stop ";
    delegate->OnStackCopy();
    g_log += "go ";
    *stack_top = buffer->address() + sizeof(uintptr_t);
    return true;
  }
  // A reference, so that the test can make copies fail after the sampler has taken ownership of
  // the copier.
  const bool& can_copy;
};

struct OneCaller : Unwinder {
  std::unique_ptr<UnwinderStateCapture> CreateUnwinderStateCapture() override {
    g_log += "prepare ";
    return nullptr;
  }
  void OnStackCapture(UnwinderStateCapture*) override { g_log += "capture "; }
  void UpdateModules(UnwinderStateCapture*) override { g_log += "modules "; }
  bool CanUnwindFrom(const Frame&) const override { return true; }
  UnwindResult TryUnwind(UnwinderStateCapture*, RegisterContext*, uintptr_t,
                         std::vector<Frame>* frames) override {
    g_log += std::this_thread::get_id() == sampling_thread ? "unwind " : "unwind-elsewhere ";
    // With the frame that `WalkStack` adds first, this makes the 2 frames in the log.
    frames->push_back({1});
    return UnwindResult::kCompleted;
  }
  // The unwinder is created in `StackSampler::Initialize`, so this is the thread that takes the
  // samples.
  const std::thread::id sampling_thread = std::this_thread::get_id();
};

struct Builder : ProfileBuilder {
  ModuleCache* GetModuleCache() override { return &modules; }
  void RecordMetadata(const MetadataRecorder::MetadataProvider&) override { g_log += "metadata "; }
  void OnSampleCompleted(std::vector<Frame> frames, TimeTicks timestamp) override {
    EXPECT_FALSE(timestamp.is_null());
    g_log += std::to_string(frames.size()) + " frames ";
  }
  void OnProfileCompleted(TimeDelta, TimeDelta) override {}
  ModuleCache modules;
};

struct TestDelegate : StackSamplerTestDelegate {
  void OnPreStackWalk() override { g_log += "test "; }
};

TEST(StackSamplerTest, StopsTheThreadOnlyForTheCopy) {
  const TaskEnvironment environment;
  TestDelegate delegate;
  StackBuffer buffer(64);
  bool can_copy = true;
  StackSampler sampler(std::make_unique<Copier>(can_copy),
                       MakeRefCounted<StackUnwindData>(std::make_unique<Builder>()), BindOnce([] {
                         std::vector<std::unique_ptr<Unwinder>> unwinders;
                         unwinders.push_back(std::make_unique<OneCaller>());
                         return unwinders;
                       }),
                       BindRepeating([] { g_log = "begin "; }), &delegate);
  sampler.Initialize();
  // The log has no lock. While the pool may write to it, this thread only waits for `done`, and
  // reads it afterwards.
  const auto sample = [&] {
    TestFuture<> done;
    sampler.RecordStackFrames(&buffer, 1, done.GetCallback());
    done.Wait();
    return g_log;
  };
  EXPECT_EQ(sample(), "begin prepare stop capture metadata go modules test unwind 2 frames ");
  // Lets the reply to the sampler's first pool task arrive, so that the next sample is unwound in
  // the pool.
  TaskEnvironment::Flush();
  EXPECT_EQ(sample(),
            "begin prepare stop capture metadata go modules test unwind-elsewhere 2 frames ");
  can_copy = false;
  // A failed copy skips the modules, the test delegate and the unwinding, but the builder still
  // receives an empty sample.
  EXPECT_EQ(sample(), "begin prepare 0 frames ");
}

}  // namespace
}  // namespace base
