#include "base/scheduler/executor/thread.h"

#include <utility>

#include "base/core/check.h"
#include "base/functional/bind.h"
#include "base/threading/thread_restrictions.h"

namespace base {

Thread::~Thread() { StopAndWait(); }

bool Thread::StartWithOptions(Options options) {
  CHECK(handle_.is_null() && !can_be_stopped_);
  WaitForDetachedThread();
  if (options.message_pump_factory) options.message_pump_type = MessagePumpType::kCustom;
  message_pump_factory_ = std::move(options.message_pump_factory);
  if (!message_pump_factory_)
    message_pump_factory_ = BindOnce(&MessagePump::Create, options.message_pump_type);
  executor_ = std::make_unique<SingleThreadTaskExecutor>(
      SingleThreadTaskExecutor::Unbound{options.sequence_manager_settings.value_or(
          SingleThreadTaskExecutor::Settings{.message_pump_type = options.message_pump_type})});
  task_runner_ = executor_->task_runner();
  started_.Reset();
  can_be_stopped_ = true;
  id_ = 0;
  is_detached_ = !options.joinable;
  if (options.joinable
          ? PlatformThread::CreateWithType(options.stack_size, this, &handle_, options.thread_type)
          : PlatformThread::CreateNonJoinableWithType(options.stack_size, this,
                                                      options.thread_type))
    return true;
  is_detached_ = false;
  can_be_stopped_ = false;
  executor_ = nullptr;
  return false;
}

void Thread::ThreadMain() {
  PlatformThread::SetName(name_);
  id_ = PlatformThread::CurrentId();
  id_.notify_all();
  executor_->BindToCurrentThread(std::move(message_pump_factory_).Run());
  Init();
  started_.Signal();
  {
    RunLoop run_loop;
    run_loop_ = &run_loop;
    Run(&run_loop);
    CleanUp();
    run_loop_ = nullptr;
  }
  executor_ = nullptr;
  if (is_detached_) detached_thread_ended_.Raise();
}

void Thread::WaitForDetachedThread() {
  if (is_detached_) detached_thread_ended_.TimedWait(TimeDelta::Max());
  is_detached_ = false;
}

PlatformThreadId Thread::GetThreadId() {
  if (is_detached_ || !handle_.is_null()) id_.wait(0);
  return id_;
}

bool Thread::WaitUntilThreadStarted() {
  if (handle_.is_null() && !is_detached_) return false;
  const ScopedAllowBaseSyncPrimitivesOutsideBlockingScope allow_wait;
  started_.Wait();
  return true;
}

void Thread::StopSoon() {
  if (!can_be_stopped_.exchange(false)) return;
  const auto quit = [](Thread* thread) { thread->run_loop_->QuitWhenIdle(); };
  task_runner_->PostTask(FROM_HERE, BindOnce(quit, Unretained(this)));
}

void Thread::Stop() {
  StopSoon();
  if (!handle_.is_null()) PlatformThread::Join(std::exchange(handle_, PlatformThreadHandle()));
}

void Thread::StopAndWait() {
  Stop();
  WaitForDetachedThread();
}

}  // namespace base
