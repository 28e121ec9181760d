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

// A message pump that runs tasks, and calls watchers when their file descriptors or message ports
// are ready.
class MessagePumpEpoll : public MessagePump, public IOWatcher {
 public:
  // Needs three file descriptors. If the process has too few left, the constructor ends the
  // process.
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
  // For one file descriptor, the id of the watch for reading and the id of the watch for writing. 0
  // means that there is no such watch. The kernel returns these ids with each event. Each watch
  // gets a new id, so an old event can't reach a watch that was started later.
  struct WatchIds {
    uint32_t read = 0;
    uint32_t write = 0;
    bool empty() const { return read == 0 && write == 0; }
  };
  enum class Wait { kNever, kUntilReady };

  // Calls the watchers of all descriptors that are ready. Returns whether any watcher was called.
  bool ProcessEvents(Delegate* delegate, Wait wait);
  bool ProcessEvent(Delegate* delegate, const epoll_event& event);
  bool Notify(Delegate* delegate, uint32_t watch_id, void (FdWatcher::*on_ready)(int));

  bool StopWatching(FdWatchController* controller) override;
  uint32_t AddWatch(FdWatchController* controller);
  // Makes the kernel watch `fd` for the watches in `ids`, and for nothing else. Returns false if
  // that fails.
  bool Register(int fd, WatchIds ids);

  void SetTimer(TimeTicks time);

  const ScopedFD epoll_;
  const ScopedFD wake_up_;
  const ScopedFD timer_;

  bool keep_running_ = true;
  // Whether the time of the next delayed work has changed since `DoWork` returned it.
  bool delayed_work_changed_ = false;
  TimeTicks timer_time_ = TimeTicks::Max();

  std::unordered_map<int, WatchIds> descriptors_;
  std::unordered_map<uint32_t, FdWatchController*> watches_;
  uint32_t last_watch_id_ = 0;

  WeakPtrFactory<IOWatcher> weak_factory_{this};
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_MESSAGE_PUMP_EPOLL_H_
