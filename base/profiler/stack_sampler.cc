/*
 * Has a thread's stack copied while the thread is stopped, finds the frames in the copy once it
 * runs again, and hands them to the profile builder. What needs preparation is made before the
 * stop and travels in a `Sample`. The sampling thread unwinds the sample itself until the reply to
 * the first pool task has arrived. From then on a sequenced runner does it and the frames come
 * back as a reply, so samples unwound there are delivered in order. `Stop` relies on the same
 * order.
 */
#include "base/profiler/stack_sampler.h"

#include <algorithm>
#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/task/thread_pool.h"

namespace base {
namespace {

constexpr size_t kUsualMaxFrames = 128;

// The copier calls this back while the thread is stopped. That thread may hold any lock, the
// heap's included, so code that runs in `OnStackCopy` must not wait for one. The metadata provider
// is therefore made in the constructor, before the stop.
class CaptureWhileStopped final : public StackCopier::Delegate {
 public:
  CaptureWhileStopped(const UnwinderSnapshot& unwinders, ProfileBuilder& builder,
                      PlatformThreadId thread_id)
      : unwinders_(unwinders),
        builder_(builder),
        metadata_(GetProfilerMetadataRecorder(), thread_id) {}

  void OnStackCopy() override {
    for (const auto& [unwinder, state] : unwinders_) unwinder->OnStackCapture(state.get());
    builder_.RecordMetadata(metadata_);
  }

 private:
  const UnwinderSnapshot& unwinders_;
  ProfileBuilder& builder_;
  const MetadataRecorder::MetadataProvider metadata_;
};

}  // namespace

// The module cache is read through the member, since the parameter has been moved from by then.
// This needs `profile_builder_` to be declared before `module_cache_`.
StackUnwindData::StackUnwindData(std::unique_ptr<ProfileBuilder> profile_builder)
    : profile_builder_(std::move(profile_builder)),
      module_cache_(profile_builder_->GetModuleCache()) {}

void StackUnwindData::Initialize(std::vector<std::unique_ptr<Unwinder>> unwinders) {
  unwinders_ = std::move(unwinders);
  // `WalkStack` takes the first unwinder that is able, so {low, high} must become {high, low}.
  std::ranges::reverse(unwinders_);
  for (const auto& unwinder : unwinders_) unwinder->Initialize(module_cache_);
}

// Runs before the thread is stopped, so the states can be allocated here. The snapshot only points
// to the unwinders and must not outlive this object.
UnwinderSnapshot StackUnwindData::CreateUnwinderSnapshot() const {
  UnwinderSnapshot snapshot;
  for (const auto& unwinder : unwinders_)
    snapshot.push_back({unwinder.get(), unwinder->CreateUnwinderStateCapture()});
  return snapshot;
}

struct StackSampler::Sample {
  // Owns the unwinders. Must be declared before `unwinders`, so that it is destroyed later: the
  // states in `unwinders` must be destroyed before the unwinders.
  scoped_refptr<StackUnwindData> unwind_data;
  UnwinderSnapshot unwinders;
  TimeTicks timestamp = TimeTicks();
  // The context and `stack_top` refer to the caller's buffer until `CloneStack` makes them refer
  // to `own_stack`.
  RegisterContext context = {};
  uintptr_t stack_top = 0;
  // A separate copy of the stack. Null if the sampling thread unwinds the stack itself.
  std::unique_ptr<StackBuffer> own_stack;
};

std::unique_ptr<StackSampler> StackSampler::Create(const SamplingProfilerThreadToken& thread,
                                                   scoped_refptr<StackUnwindData> unwind_data,
                                                   UnwindersFactory core_unwinders_factory,
                                                   RepeatingClosure record_sample_callback,
                                                   StackSamplerTestDelegate* test_delegate) {
  return std::make_unique<StackSampler>(
      std::make_unique<StackCopierSuspend>(std::make_unique<SuspendableThreadDelegateMac>(thread)),
      std::move(unwind_data), std::move(core_unwinders_factory), std::move(record_sample_callback),
      test_delegate);
}

StackSampler::StackSampler(std::unique_ptr<StackCopier> copier,
                           scoped_refptr<StackUnwindData> unwind_data,
                           UnwindersFactory core_unwinders_factory,
                           RepeatingClosure record_sample_callback,
                           StackSamplerTestDelegate* test_delegate)
    : copier_(std::move(copier)),
      core_unwinders_factory_(std::move(core_unwinders_factory)),
      record_sample_callback_(std::move(record_sample_callback)),
      test_delegate_(test_delegate),
      unwind_data_(std::move(unwind_data)) {
  CHECK(core_unwinders_factory_);
}

std::unique_ptr<StackBuffer> StackSampler::CreateStackBuffer() {
  return std::make_unique<StackBuffer>(GetStackBufferSize());
}

void StackSampler::Initialize() {
  unwind_data_->Initialize(std::move(core_unwinders_factory_).Run());
  unwinding_runner_ = ThreadPool::CreateSequencedTaskRunner({});
  // The reply runs on the sampling thread, so the flag it sets needs no lock. The weak pointer
  // cancels it if the sampler is gone by then.
  unwinding_runner_->PostTaskAndReply(
      FROM_HERE, DoNothing(),
      BindOnce(&StackSampler::OnUnwindingRunnerReady, weak_factory_.GetWeakPtr()));
}

void StackSampler::RecordStackFrames(StackBuffer* stack_buffer, PlatformThreadId thread_id,
                                     OnceClosure done) {
  CHECK(done);
  if (record_sample_callback_) record_sample_callback_.Run();
  std::unique_ptr<Sample> sample(new Sample{unwind_data_, unwind_data_->CreateUnwinderSnapshot()});
  const bool copied = CopyStack(stack_buffer, thread_id, *sample);
  // Read now, because the sample is given away below. The copier may have left the time unset, for
  // instance when the copy failed.
  const TimeTicks timestamp = sample->timestamp.is_null() ? TimeTicks::Now() : sample->timestamp;
  if (!copied) {
    // `done` may destroy the sampler. Without this, the local sample would keep the unwind data
    // alive beyond that.
    sample = nullptr;
    return Deliver(timestamp, std::move(done), {});
  }

  for (const auto& [unwinder, state] : sample->unwinders) unwinder->UpdateModules(state.get());
  if (test_delegate_) test_delegate_->OnPreStackWalk();
  if (!is_unwinding_runner_ready_) {
    std::vector<Frame> frames = Unwind(std::move(sample));
    return Deliver(timestamp, std::move(done), std::move(frames));
  }
  // The caller may reuse its buffer as soon as this function returns, while the pool may still be
  // reading the stack.
  sample->own_stack = CloneStack(*stack_buffer, &sample->stack_top, &sample->context);
  unwinding_runner_->PostTaskAndReplyWithResult(
      FROM_HERE, BindOnce(&StackSampler::Unwind, std::move(sample)),
      BindOnce(&StackSampler::Deliver, weak_factory_.GetWeakPtr(), timestamp, std::move(done)));
}

bool StackSampler::CopyStack(StackBuffer* stack_buffer, PlatformThreadId thread_id,
                             Sample& sample) {
  CaptureWhileStopped capture(sample.unwinders, profile_builder(), thread_id);
  return copier_->CopyStack(stack_buffer, &sample.stack_top, &sample.timestamp, &sample.context,
                            &capture);
}

// Static, and owns its sample, so it needs no sampler. In the pool it may run while the sampling
// thread prepares the next sample with the same unwinders.
std::vector<Frame> StackSampler::Unwind(std::unique_ptr<Sample> sample) {
  return WalkStack(sample->unwind_data->module_cache(), &sample->context, sample->stack_top,
                   sample->unwinders);
}

std::vector<Frame> StackSampler::WalkStack(ModuleCache* module_cache, RegisterContext* context,
                                           uintptr_t stack_top, const UnwinderSnapshot& unwinders) {
  std::vector<Frame> frames;
  frames.reserve(kUsualMaxFrames);
  const uintptr_t innermost = context->instruction_pointer();
  // This frame needs no unwinder, so a stack that was copied gives at least one frame, and a
  // failed copy gives none.
  frames.push_back({innermost, module_cache->GetModuleForAddress(innermost)});
  while (true) {
    const auto able = std::ranges::find_if(unwinders, [&](const UnwinderCapture& capture) {
      return capture.unwinder->CanUnwindFrom(frames.back());
    });
    if (able == unwinders.end()) return frames;
    const size_t known = frames.size();
    const UnwindResult result =
        able->unwinder->TryUnwind(able->state.get(), context, stack_top, &frames);
    // Goes on only if the unwinder gave up at a new frame. With 1 frame known and 3 afterwards,
    // the next round starts from the third. If none was added, the same unwinder would be chosen
    // for the same frame for ever.
    if (result != UnwindResult::kUnrecognizedFrame || frames.size() <= known) return frames;
  }
}

void StackSampler::Deliver(TimeTicks timestamp, OnceClosure done, std::vector<Frame> frames) {
  profile_builder().OnSampleCompleted(std::move(frames), timestamp);
  // Must come last, since `done` may destroy the sampler.
  std::move(done).Run();
}

void StackSampler::Stop(OnceClosure done) {
  CHECK(done);
  // No sample has been given to the runner yet, so there is nothing to wait for.
  if (!is_unwinding_runner_ready_) return std::move(done).Run();
  // `done` must also run if the thread pool shuts down. There are two cases: If the pool has
  // accepted the task and drops it, it destroys the reply, whose `ScopedClosureRunner` then runs
  // `done`. If the pool doesn't accept the task, the reply isn't destroyed, so `done` must be run
  // here.
  const auto run_at_last = std::make_shared<ScopedClosureRunner>(std::move(done));
  // The empty task queues behind the samples already posted, so its reply comes after theirs. The
  // reply does nothing itself: `done` runs when the reply is destroyed and releases the last
  // reference.
  if (!unwinding_runner_->PostTaskAndReply(FROM_HERE, DoNothing(),
                                           DoNothingWithBoundArgs(run_at_last)))
    run_at_last->RunAndReset();
}

}  // namespace base
