#ifndef BASE_MESSAGE_LOOP_MESSAGE_PUMP_EPOLL_H_
#define BASE_MESSAGE_LOOP_MESSAGE_PUMP_EPOLL_H_

#include <stdint.h>

#include <unordered_map>

#include "base/core/scoped_fd.h"
#include "base/memory/weak_ptr.h"
#include "base/message_loop/io_watcher.h"
#include "base/message_loop/message_pump.h"

struct epoll_event;

namespace base {

// Runs tasks, and tells watchers when their descriptors and ports are ready.
class MessagePumpEpoll : public MessagePump, public IOWatcher {
 public:
  // Needs three descriptors; when there are none left, the process ends.
  MessagePumpEpoll();

  void Run(Delegate* delegate) override;
  void Quit() override { keep_running_ = false; }
  void ScheduleWork() override;
  void ScheduleDelayedWork(const Delegate::NextWorkInfo& next_work_info) override {
    delayed_work_changed_ = true;
  }
  IOWatcher* GetIOWatcher() override { return this; }

  bool WatchFileDescriptor(int fd, bool persistent, FdWatchMode mode, FdWatchController* controller,
                           FdWatcher* watcher) override;

 private:
  // The watches of one descriptor, 0 for none. The system hands them back with each event, so that
  // an event that is older than a watch never reaches it.
  struct WatchIds {
    uint32_t read = 0;
    uint32_t write = 0;
    bool empty() const { return read == 0 && write == 0; }
  };
  enum class Wait { kNever, kUntilReady };

  // Returns whether any watcher was told.
  bool ProcessEvents(Delegate* delegate, Wait wait);
  bool ProcessEvent(Delegate* delegate, const epoll_event& event);
  bool Notify(Delegate* delegate, uint32_t watch_id, void (FdWatcher::*on_ready)(int));

  bool StopWatching(FdWatchController* controller) override;
  uint32_t AddWatch(FdWatchController* controller);
  // Makes the system watch `fd` for exactly these watches.
  bool Register(int fd, WatchIds ids);

  void SetTimer(TimeTicks time);

  const ScopedFD epoll_;
  const ScopedFD wake_up_;
  const ScopedFD timer_;

  bool keep_running_ = true;
  // Since `DoWork` told when the next work is due.
  bool delayed_work_changed_ = false;
  TimeTicks timer_time_ = TimeTicks::Max();

  std::unordered_map<int, WatchIds> descriptors_;
  std::unordered_map<uint32_t, FdWatchController*> watches_;
  uint32_t last_watch_id_ = 0;

  WeakPtrFactory<IOWatcher> weak_factory_{this};
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_MESSAGE_PUMP_EPOLL_H_
