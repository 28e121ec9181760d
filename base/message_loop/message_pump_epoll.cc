#include "base/message_loop/message_pump_epoll.h"

#include <errno.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>

#include <array>
#include <bit>
#include <span>
#include <utility>

#include "base/diagnostics/check_error.h"

namespace base {
namespace {

// `epoll_wait` returns these values for the pump's own two descriptors, and `WatchIds` for watched
// descriptors. The pump can tell them apart: these values consist of two equal halves, but the two
// ids in `WatchIds` are never equal.
//
// With EPOLLET, the kernel reports each wake-up and each expiry of the timer only once, so the pump
// needn't read from its own descriptors.
constexpr uint64_t kWakeUp = 0;
constexpr uint64_t kTimer = ~uint64_t{0};

void AddOwnDescriptor(const ScopedFD& epoll, const ScopedFD& fd, uint64_t data) {
  epoll_event event = {.events = EPOLLIN | EPOLLET, .data = {.u64 = data}};
  PCHECK(epoll_ctl(epoll.get(), EPOLL_CTL_ADD, fd.get(), &event) == 0);
}

bool Includes(FdWatchMode mode, FdWatchMode part) {
  return (static_cast<uint8_t>(mode) & static_cast<uint8_t>(part)) != 0;
}

}  // namespace

MessagePumpEpoll::MessagePumpEpoll()
    : epoll_(epoll_create1(EPOLL_CLOEXEC)),
      wake_up_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      timer_(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK)) {
  PCHECK(epoll_.is_valid() && wake_up_.is_valid() && timer_.is_valid());
  AddOwnDescriptor(epoll_, wake_up_, kWakeUp);
  AddOwnDescriptor(epoll_, timer_, kTimer);
}

void MessagePumpEpoll::Run(Delegate* delegate) {
  const bool outer_keeps_running = std::exchange(keep_running_, true);
  Wait wait = Wait::kNever;
  while (true) {
    const bool told_watchers = ProcessEvents(delegate, wait);
    if (!keep_running_) break;

    const Delegate::NextWorkInfo next_work = delegate->DoWork();
    if (!keep_running_) break;
    wait = Wait::kNever;
    if (next_work.is_immediate()) continue;
    // More descriptors may have become ready. `DoIdleWork` could end the loop before their watchers
    // are called. So check the descriptors once more first.
    if (told_watchers && delegate->MayQuitWhenIdle()) continue;

    delayed_work_changed_ = false;
    delegate->DoIdleWork();
    if (!keep_running_) break;
    if (delayed_work_changed_) continue;

    SetTimer(next_work.delayed_run_time);
    delegate->BeforeWait();
    wait = Wait::kUntilReady;
  }
  keep_running_ = outer_keeps_running;
  // If this loop ran inside the `DoIdleWork` of an outer loop, the tasks of this loop may have
  // posted new delayed tasks. So make the outer loop call `DoWork` again, to learn when the next
  // task is due.
  delayed_work_changed_ = true;
}

void MessagePumpEpoll::ScheduleWork() {
  // This wake-up must not get lost. Until the pump has woken up, the scheduler doesn't call this
  // function again, even if more tasks are posted.
  while (eventfd_write(wake_up_.get(), 1) != 0) PCHECK(errno == EINTR);
}

bool MessagePumpEpoll::ProcessEvents(Delegate* delegate, Wait wait) {
  // This array can't be a member of the pump: a watcher may run a nested loop, which calls this
  // function again. If more than 32 descriptors are ready, the next call gets the remaining ones.
  std::array<epoll_event, 32> events;
  int count;
  do {
    count = epoll_wait(epoll_.get(), events.data(), events.size(), wait == Wait::kNever ? 0 : -1);
  } while (count < 0 && errno == EINTR);
  PCHECK(count >= 0);
  if (count == 0) return false;

  delegate->BeginNativeWorkBeforeDoWork();
  bool told_watchers = false;
  for (const epoll_event& event : std::span(events).first(count))
    told_watchers |= ProcessEvent(delegate, event);
  return told_watchers;
}

bool MessagePumpEpoll::ProcessEvent(Delegate* delegate, const epoll_event& event) {
  const uint64_t data = event.data.u64;
  if (data == kWakeUp) return false;
  if (data == kTimer) {
    timer_time_ = TimeTicks::Max();
    return false;
  }
  const WatchIds ids = std::bit_cast<WatchIds>(data);
  const uint32_t broken = event.events & (EPOLLHUP | EPOLLERR);
  bool told = false;
  if (broken || (event.events & EPOLLIN))
    told |= Notify(delegate, ids.read, &FdWatcher::OnFileReadable);
  if (broken || (event.events & EPOLLOUT))
    told |= Notify(delegate, ids.write, &FdWatcher::OnFileWritable);
  return told;
}

bool MessagePumpEpoll::Notify(Delegate* delegate, uint32_t watch_id,
                              void (FdWatcher::*on_ready)(int)) {
  const auto found = watches_.find(watch_id);
  if (found == watches_.end()) return false;

  // The watcher may destroy the controller, so read everything from the controller first.
  FdWatchController* const controller = found->second;
  FdWatcher& watcher = *controller->watcher_;
  const int fd = controller->fd_;
  if (!controller->persistent_) controller->StopWatchingFileDescriptor();

  delegate->OnBeginWorkItem();
  const int run_depth = delegate->RunDepth();
  (watcher.*on_ready)(fd);
  delegate->OnEndWorkItem(run_depth);
  return true;
}

bool MessagePumpEpoll::WatchFileDescriptor(int fd, bool persistent, FdWatchMode mode,
                                           FdWatchController* controller, FdWatcher* watcher) {
  if (controller->is_watching() && controller->fd_ != fd) return false;
  controller->StopWatchingFileDescriptor();

  const bool read = Includes(mode, FdWatchMode::kRead);
  const bool write = Includes(mode, FdWatchMode::kWrite);
  const auto others = descriptors_.find(fd);
  WatchIds ids = others == descriptors_.end() ? WatchIds() : others->second;
  if ((read && ids.read != 0) || (write && ids.write != 0)) return false;

  controller->io_watcher_ = weak_factory_.GetWeakPtr();
  controller->watcher_ = watcher;
  controller->fd_ = fd;
  controller->persistent_ = persistent;
  if (read) ids.read = AddWatch(controller);
  if (write) ids.write = AddWatch(controller);
  if (Register(fd, ids)) return true;
  controller->StopWatchingFileDescriptor();
  return false;
}

bool MessagePumpEpoll::StopWatching(FdWatchController* controller) {
  WatchIds ids = descriptors_.at(controller->fd_);
  for (uint32_t* id : {&ids.read, &ids.write}) {
    const auto watch = watches_.find(*id);
    if (watch == watches_.end() || watch->second != controller) continue;
    watches_.erase(watch);
    *id = 0;
  }
  return Register(controller->fd_, ids);
}

uint32_t MessagePumpEpoll::AddWatch(FdWatchController* controller) {
  do {
    ++last_watch_id_;
  } while (last_watch_id_ == 0 || !watches_.try_emplace(last_watch_id_, controller).second);
  return last_watch_id_;
}

bool MessagePumpEpoll::Register(int fd, WatchIds ids) {
  const auto [descriptor, is_new] = descriptors_.try_emplace(fd);
  int operation = is_new ? EPOLL_CTL_ADD : EPOLL_CTL_MOD;
  if (ids.empty()) {
    // Removes `fd` from the epoll descriptor. With an empty set of events, the kernel would still
    // report when the peer closes the connection.
    operation = EPOLL_CTL_DEL;
    descriptors_.erase(descriptor);
  } else {
    descriptor->second = ids;
  }
  epoll_event event = {.events = 0, .data = {.u64 = std::bit_cast<uint64_t>(ids)}};
  if (ids.read != 0) event.events |= EPOLLIN;
  if (ids.write != 0) event.events |= EPOLLOUT;
  return epoll_ctl(epoll_.get(), operation, fd, &event) == 0;
}

void MessagePumpEpoll::SetTimer(TimeTicks time) {
  if (time == timer_time_) return;
  timer_time_ = time;
  // If `when` is all zero, the kernel stops the timer. If the time has already passed, the timer
  // fires at once.
  itimerspec when = {};
  if (!time.is_max()) when.it_value = time.since_origin().ToTimeSpec();
  PCHECK(timerfd_settime(timer_.get(), TFD_TIMER_ABSTIME, &when, nullptr) == 0);
}

}  // namespace base
