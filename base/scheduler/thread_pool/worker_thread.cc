#include "base/scheduler/thread_pool/worker_thread.h"

#include <algorithm>
#include <utility>

#include "base/allocator/shim/allocation_dispatch.h"
#include "base/core/trace_event.h"
#include "base/scheduler/thread_pool/keep_frame.h"

namespace base {

WorkerThread::WorkerThread(Kind kind, ThreadType type, TaskTracker& tracker)
    : kind_(kind), type_(type), tracker_(tracker) {}

bool WorkerThread::Start() {
  const AutoLock hold(handle_lock_);
  if (told_to_end_) return true;
  return PlatformThread::CreateWithType(
      0, this, &handle_, tracker_.HasShutdownStarted() ? ThreadType::kDefault : type_);
}

void WorkerThread::WakeUp() {
  TraceInstantEvent("wakeup.flow", "WorkerThread::WakeUp", TraceFlowStart{this});
  wake_up_.Raise();
}

void WorkerThread::TellToEnd() {
  told_to_end_ = true;
  WakeUp();
}

void WorkerThread::Join() {
  TellToEnd();
  PlatformThreadHandle handle;
  {
    const AutoLock hold(handle_lock_);
    std::swap(handle, handle_);
  }
  if (!handle.is_null()) PlatformThread::Join(handle);
}

void WorkerThread::UpdateThreadType() {
  PlatformThread::SetCurrentThreadType(tracker_.HasShutdownStarted() ? ThreadType::kDefault
                                                                     : type_);
}

void WorkerThread::ThreadMain() {
  const bool is_background = type_ == ThreadType::kBackground;
  switch (kind_) {
    case Kind::kPooled:
      return is_background ? RunBackgroundPooledWorker() : RunPooledWorker();
    case Kind::kShared:
      return is_background ? RunBackgroundSharedWorker() : RunSharedWorker();
    case Kind::kDedicated:
      return is_background ? RunBackgroundDedicatedWorker() : RunDedicatedWorker();
  }
}

void WorkerThread::RunPooledWorker() {
  RunWorker();
  KeepFrame(1);
}

void WorkerThread::RunSharedWorker() {
  RunWorker();
  KeepFrame(2);
}

void WorkerThread::RunDedicatedWorker() {
  RunWorker();
  KeepFrame(3);
}

void WorkerThread::RunBackgroundPooledWorker() {
  RunWorker();
  KeepFrame(4);
}

void WorkerThread::RunBackgroundSharedWorker() {
  RunWorker();
  KeepFrame(5);
}

void WorkerThread::RunBackgroundDedicatedWorker() {
  RunWorker();
  KeepFrame(6);
}

void WorkerThread::RunWorker() {
  TraceInstantEvent("base", "WorkerThread born");
  TraceSliceBegin("base", "WorkerThread active");
  OnMainEntry();
  while (!ShouldEnd()) {
    TraceSliceEnd("base");
    Sleep();
    TraceSliceBegin("base", "WorkerThread active", TraceFlowEnd{this});
    if (ShouldEnd()) break;
    UpdateThreadType();
    PooledTask task = GetWork();
    if (!task && !ShouldEnd()) OnUnnecessaryWakeUp();
    while (task) {
      task = SwapTask(tracker_.RunTask(std::move(task)));
      UpdateThreadType();
    }
  }
  OnMainExit();
  TraceSliceEnd("base");
  TraceInstantEvent("base", "WorkerThread dead");
}

void WorkerThread::Sleep() {
  static const TimeTicks first_sleep = TimeTicks::Now();
  const TimeDelta timeout = GetSleepTimeout();
  const TimeDelta before_purge = SleepBeforePurge(TimeTicks::Now(), first_sleep);
  if (wake_up_.TimedWait(std::min(timeout, before_purge))) return;
  partition_arena::ReturnUnusedMemory();
  if (before_purge < timeout) wake_up_.TimedWait(timeout - before_purge);
}

TimeDelta SleepBeforePurge(TimeTicks now, TimeTicks first_sleep_of_process) {
  const TimeDelta keep = now <= first_sleep_of_process + Minutes(1) ? Minutes(1) : Seconds(1);
  const int64_t microseconds = (now + keep).since_origin().InMicroseconds();
  const int64_t after_last_second = microseconds % 1'000'000;
  const TimeDelta to_whole_second =
      after_last_second ? Microseconds(1'000'000 - after_last_second) : TimeDelta();
  return keep + to_whole_second;
}

}  // namespace base
