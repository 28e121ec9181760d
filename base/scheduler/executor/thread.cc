#include "base/scheduler/executor/thread.h"

#include <utility>

#include "base/core/check.h"
#include "base/functional/bind.h"
#include "base/threading/thread_restrictions.h"

namespace base {

bool Thread::StartWithOptions(Options options) {
  CHECK(handle_.is_null());
  message_pump_factory_ = std::move(options.message_pump_factory);
  if (!message_pump_factory_)
    message_pump_factory_ = BindOnce(&MessagePump::Create, options.message_pump_type);
  executor_ = std::make_unique<SingleThreadTaskExecutor>(SingleThreadTaskExecutor::Unbound());
  task_runner_ = executor_->task_runner();
  started_.Reset();
  can_be_stopped_ = true;
  if (PlatformThread::CreateWithType(options.stack_size, this, &handle_, options.thread_type))
    return true;
  can_be_stopped_ = false;
  executor_ = nullptr;
  return false;
}

void Thread::ThreadMain() {
  PlatformThread::SetName(name_);
  executor_->BindToCurrentThread(std::move(message_pump_factory_).Run());
  started_.Signal();
  {
    RunLoop run_loop;
    run_loop_ = &run_loop;
    run_loop.Run();
    run_loop_ = nullptr;
  }
  executor_ = nullptr;
}

bool Thread::WaitUntilThreadStarted() {
  if (handle_.is_null()) return false;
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
  if (handle_.is_null()) return;
  StopSoon();
  PlatformThread::Join(std::exchange(handle_, PlatformThreadHandle()));
}

}  // namespace base
