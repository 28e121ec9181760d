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

// An unwinder, and the state that it has captured for one sample. In a snapshot, the unwinder with
// the highest priority comes first.
struct UnwinderCapture {
  raw_ptr<Unwinder> unwinder;
  std::unique_ptr<UnwinderStateCapture> state;
};
using UnwinderSnapshot = std::vector<UnwinderCapture>;

// The objects that are needed to unwind stacks. They outlive the sampler if some of its samples are
// still being unwound.
class StackUnwindData : public RefCountedThreadSafe<StackUnwindData> {
 public:
  explicit StackUnwindData(std::unique_ptr<ProfileBuilder> profile_builder);

  // The unwinder with the highest priority must be the last one in `unwinders`.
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
  // Called when the stack has been copied and its thread is running again.
  virtual void OnPreStackWalk() = 0;
};

// Takes samples of one thread for a profile builder. A sampler can be created on any thread. All
// its functions must then be called on the sampling thread.
//
// Unwinding a stack is slow, so it is done in the thread pool, which must exist. Until the pool has
// run a first task for this sampler, the sampling thread unwinds the stacks itself.
class StackSampler {
 public:
  // `record_sample_callback` is called before each sample. It may be null, and so may
  // `test_delegate`.
  static std::unique_ptr<StackSampler> Create(const SamplingProfilerThreadToken& thread,
                                              scoped_refptr<StackUnwindData> unwind_data,
                                              UnwindersFactory core_unwinders_factory,
                                              RepeatingClosure record_sample_callback,
                                              StackSamplerTestDelegate* test_delegate);
  StackSampler(std::unique_ptr<StackCopier> copier, scoped_refptr<StackUnwindData> unwind_data,
               UnwindersFactory core_unwinders_factory, RepeatingClosure record_sample_callback,
               StackSamplerTestDelegate* test_delegate);

  static std::unique_ptr<StackBuffer> CreateStackBuffer();

  // Must be called once, before the first sample.
  void Initialize();

  // Takes one sample. `stack_buffer` can be used again when this function returns. `done` is called
  // when the builder has received the sample, which may be before this function returns. `done` may
  // destroy the sampler. If the thread pool shuts down and drops the sample, `done` isn't called.
  void RecordStackFrames(StackBuffer* stack_buffer, PlatformThreadId thread_id, OnceClosure done);

  // Calls `done` when no sample is being unwound any more, which may be before this function
  // returns. `done` may destroy the sampler.
  void Stop(OnceClosure done);

  ProfileBuilder& profile_builder() const { return unwind_data_->profile_builder(); }

  // Returns the frame of `context` and all its callers that can be found. If an unwinder doesn't
  // recognise a frame, another one may continue from there.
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
