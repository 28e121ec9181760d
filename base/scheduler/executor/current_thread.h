#ifndef BASE_SCHEDULER_EXECUTOR_CURRENT_THREAD_H_
#define BASE_SCHEDULER_EXECUTOR_CURRENT_THREAD_H_

#include "base/message_loop/io_watcher.h"
#include "base/message_loop/message_pump.h"
#include "base/scheduler/sequence_manager/sequence_manager.h"

namespace base {

// Gives access to the sequence manager that runs the calling thread's tasks.
struct CurrentThread {
  // Returns null on threads without a run loop of their own, such as those of the thread pool.
  static sequence_manager::SequenceManager* Get() {
    return sequence_manager::SequenceManager::GetCurrent();
  }
  static bool HasPumpOfType(MessagePumpType type) {
    return Get() && Get()->settings().message_pump_type == type;
  }
};

struct CurrentUIThread {
  static bool IsSet() { return CurrentThread::HasPumpOfType(MessagePumpType::kUI); }
};

// Watches file descriptors and message ports on the calling thread:
//
//   CurrentIOThread::Get()->WatchMachReceivePort(port_, &watch_, this);
struct CurrentIOThread {
  static bool IsSet() { return CurrentThread::HasPumpOfType(MessagePumpType::kIO); }

  // Returns null unless the thread's message pump is of type kIO.
  static IOWatcher* Get() {
    const auto* current = CurrentThread::Get();
    return current ? current->GetMessagePump()->GetIOWatcher() : nullptr;
  }
};

}  // namespace base

#endif  // BASE_SCHEDULER_EXECUTOR_CURRENT_THREAD_H_
