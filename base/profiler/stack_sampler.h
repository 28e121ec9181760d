#ifndef BASE_PROFILER_STACK_SAMPLER_H_
#define BASE_PROFILER_STACK_SAMPLER_H_

#include <memory>
#include <vector>

#include "base/memory/ref_counted.h"
#include "base/memory/weak_ptr.h"
#include "base/profiler/profile_builder.h"
#include "base/profiler/stack_copier.h"
#include "base/task/sequenced_task_runner.h"

namespace base {

// The unwinders by falling priority, each with what it keeps of one sample.
struct UnwinderCapture {
  raw_ptr<Unwinder> unwinder;
  std::unique_ptr<UnwinderStateCapture> state;
};
using UnwinderSnapshot = std::vector<UnwinderCapture>;

// What unwinding needs. Samples under way keep it beyond the end of their sampler.
class StackUnwindData : public RefCountedThreadSafe<StackUnwindData> {
 public:
  explicit StackUnwindData(std::unique_ptr<ProfileBuilder> profile_builder);

  // `unwinders` are in the order of rising priority.
  void Initialize(std::vector<std::unique_ptr<Unwinder>> unwinders);
  UnwinderSnapshot CreateUnwinderSnapshot() const;

  ProfileBuilder& profile_builder() const { return *profile_builder_; }
  ModuleCache* module_cache() const { return module_cache_; }

 private:
  friend class RefCountedThreadSafe<StackUnwindData>;
  ~StackUnwindData() = default;

  const std::unique_ptr<ProfileBuilder> profile_builder_;
  std::vector<std::unique_ptr<Unwinder>> unwinders_;
  const raw_ptr<ModuleCache> module_cache_;
};

class StackSamplerTestDelegate {
 public:
  virtual ~StackSamplerTestDelegate() = default;
  // The stack is copied and its thread runs again.
  virtual void OnPreStackWalk() = 0;
};

// Takes samples of one thread for a profile builder. It is made anywhere and then lives on the
// sampling thread. Unwinding is slow, so it moves to a sequence of the thread pool, which must
// exist, as soon as that has shown that it runs.
class StackSampler {
 public:
  // `record_sample_callback` runs before each sample. It may be null, as may `test_delegate`.
  static std::unique_ptr<StackSampler> Create(const SamplingProfilerThreadToken& thread,
                                              scoped_refptr<StackUnwindData> unwind_data,
                                              UnwindersFactory core_unwinders_factory,
                                              RepeatingClosure record_sample_callback,
                                              StackSamplerTestDelegate* test_delegate);
  StackSampler(std::unique_ptr<StackCopier> copier, scoped_refptr<StackUnwindData> unwind_data,
               UnwindersFactory core_unwinders_factory, RepeatingClosure record_sample_callback,
               StackSamplerTestDelegate* test_delegate);

  static std::unique_ptr<StackBuffer> CreateStackBuffer();

  // Once, before the first sample.
  void Initialize();

  // Takes one sample. `stack_buffer` is free again when this returns. `done` runs when the builder
  // has the sample, perhaps at once, and may destroy the sampler. It doesn't run for a sample that
  // the pool drops because it shuts down.
  void RecordStackFrames(StackBuffer* stack_buffer, PlatformThreadId thread_id, OnceClosure done);

  // `done` runs when no sample is under way any more, perhaps at once, and may destroy the sampler.
  void Stop(OnceClosure done);

  ProfileBuilder& profile_builder() const { return unwind_data_->profile_builder(); }

  // The frame of `context` and all its callers that the unwinders find, taking turns.
  static std::vector<Frame> WalkStack(ModuleCache* module_cache, RegisterContext* context,
                                      uintptr_t stack_top, const UnwinderSnapshot& unwinders);

 private:
  struct Sample;

  bool CopyStack(StackBuffer* stack_buffer, PlatformThreadId thread_id, Sample& sample);
  static std::vector<Frame> Unwind(std::unique_ptr<Sample> sample);
  void Deliver(TimeTicks timestamp, OnceClosure done, std::vector<Frame> frames);
  void OnUnwindingRunnerReady() { is_unwinding_runner_ready_ = true; }

  const std::unique_ptr<StackCopier> copier_;
  UnwindersFactory core_unwinders_factory_;
  const RepeatingClosure record_sample_callback_;
  const raw_ptr<StackSamplerTestDelegate> test_delegate_;
  const scoped_refptr<StackUnwindData> unwind_data_;
  scoped_refptr<SequencedTaskRunner> unwinding_runner_;
  bool is_unwinding_runner_ready_ = false;
  WeakPtrFactory<StackSampler> weak_factory_{this};
};

}  // namespace base

#endif  // BASE_PROFILER_STACK_SAMPLER_H_
