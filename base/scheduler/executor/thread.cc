/*
 * Starts, runs and stops a thread around a delegate that owns its task queue. The owner creates
 * the delegate before the thread, so tasks can be posted early; the new thread binds the delegate,
 * runs the loop and finally destroys the delegate. `id_` tells waiting threads whether the start
 * has succeeded, and stopping is itself a posted task.
 */
#include "base/scheduler/executor/thread.h"

#include <utility>

#include "base/core/check.h"
#include "base/functional/bind.h"
#include "base/threading/thread_restrictions.h"

namespace base {
namespace {

class SequenceManagerThreadDelegate final : public ThreadDelegate {
 public:
  using PumpFactory = OnceCallback<std::unique_ptr<MessagePump>()>;
  using Settings = SingleThreadTaskExecutor::Settings;

  // Makes the delegate for a thread that has these `options`. Moves the pump factory out of
  // `options`.
  static std::unique_ptr<ThreadDelegate> Create(Thread::Options& options) {
    PumpFactory factory = std::move(options.message_pump_factory);
    const MessagePumpType type = factory ? MessagePumpType::kCustom : options.message_pump_type;
    if (!factory) factory = BindOnce(&MessagePump::Create, type);
    return std::make_unique<SequenceManagerThreadDelegate>(
        options.sequence_manager_settings.value_or(Settings{.message_pump_type = type}),
        std::move(factory));
  }

  SequenceManagerThreadDelegate(const Settings& settings, PumpFactory pump_factory)
      : executor_(SingleThreadTaskExecutor::Unbound{settings}),
        pump_factory_(std::move(pump_factory)) {}

  // ThreadDelegate:
  scoped_refptr<SingleThreadTaskRunner> GetDefaultTaskRunner() override {
    return executor_.task_runner();
  }
  void BindToCurrentThread() override {
    executor_.BindToCurrentThread(std::move(pump_factory_).Run());
  }

 private:
  SingleThreadTaskExecutor executor_;
  PumpFactory pump_factory_;
};

}  // namespace

Thread::~Thread() { StopAndWait(); }

bool Thread::StartWithOptions(Options options) {
  CHECK(handle_.is_null() && !can_be_stopped_);
  // A detached thread from an earlier start may still be using the members that are overwritten
  // below.
  WaitForDetachedThread();
  const bool has_own_delegate = delegate_ != nullptr;
  if (!has_own_delegate) delegate_ = SequenceManagerThreadDelegate::Create(options);
  task_runner_ = delegate_->GetDefaultTaskRunner();
  started_.Reset();
  // These members are set before the thread is created, because it may use them at once. For
  // example, `Init` may already call `StopSoon`.
  can_be_stopped_ = true;
  id_ = kIsStarting;
  is_detached_ = !options.joinable;
  if (options.joinable
          ? PlatformThread::CreateWithType(options.stack_size, this, &handle_, options.thread_type)
          : PlatformThread::CreateNonJoinableWithType(options.stack_size, this,
                                                      options.thread_type))
    return true;
  // Wakes callers of `GetThreadId`, which then return 0 instead of waiting for a thread that will
  // never run.
  id_ = 0;
  id_.notify_all();
  is_detached_ = false;
  can_be_stopped_ = false;
  if (!has_own_delegate) delegate_ = nullptr;
  return false;
}

void Thread::ThreadMain() {
  PlatformThread::SetName(name_);
  id_ = PlatformThread::CurrentId();
  id_.notify_all();
  delegate_->BindToCurrentThread();
  Init();
  started_.Signal();
  {
    RunLoop run_loop;
    run_loop_ = &run_loop;
    Run(&run_loop);
    CleanUp();
    run_loop_ = nullptr;
  }
  // The loop is gone by now, and the delegate must be destroyed on this thread.
  delegate_ = nullptr;
  // This must stay the last access to the object, since the owner may destroy it right afterwards.
  if (is_detached_) detached_thread_ended_.Raise();
}

void Thread::WaitForDetachedThread() {
  if (is_detached_) detached_thread_ended_.TimedWait(TimeDelta::Max());
  is_detached_ = false;
}

PlatformThreadId Thread::GetThreadId() {
  PlatformThreadId id;
  while ((id = id_) == kIsStarting) id_.wait(kIsStarting);
  return id;
}

bool Thread::WaitUntilThreadStarted() {
  // Waiting for the id first matters: if the start fails, `started_` is never signaled.
  if (GetThreadId() == 0) return false;
  const ScopedAllowBaseSyncPrimitivesOutsideBlockingScope allow_wait;
  started_.Wait();
  return true;
}

void Thread::StopSoon() {
  // Only the first call after a start gets true here, so at most one quit task is posted.
  if (!can_be_stopped_.exchange(false)) return;
  // `run_loop_` may not be set yet when `StopSoon` is called, but it is when the loop runs this
  // task.
  const auto quit = [](Thread* thread) { thread->run_loop_->QuitWhenIdle(); };
  task_runner_->PostTask(FROM_HERE, BindOnce(quit, Unretained(this)));
}

void Thread::Stop() {
  StopSoon();
  // The handle is null for a detached thread, which is therefore not joined. Clearing it allows
  // another start.
  if (!handle_.is_null()) PlatformThread::Join(std::exchange(handle_, PlatformThreadHandle()));
}

void Thread::StopAndWait() {
  Stop();
  WaitForDetachedThread();
}

}  // namespace base
