#include "base/synchronization/waitable_event.h"

#include <errno.h>
#include <stdint.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <vector>

#include "base/core/scoped_blocking_call.h"
#include "base/core/time_point.h"
#include "base/core/trace_event.h"
#include "base/diagnostics/check_error.h"
#include "base/synchronization/wait_until_readable.h"

namespace base {
namespace {

constexpr char kFlowCategory[] = "wakeup.flow,toplevel.flow";

TimeDelta Now() { return ReadSystemClock(CLOCK_MONOTONIC); }

}  // namespace

WaitableEvent::WaitableEvent(ResetPolicy reset_policy, InitialState initial_state)
    : reset_policy_(reset_policy), fd_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  PCHECK(fd_.is_valid());
  if (initial_state == InitialState::kSignaled) Signal();
}

WaitableEvent::~WaitableEvent() {
  if (TraceCategoryEnabled(kFlowCategory) && !only_used_while_idle_ && IsSignaled())
    TraceInstantEvent(kFlowCategory, "~WaitableEvent while Signaled", TraceFlowEnd{this});
}

void WaitableEvent::Signal() {
  if (!only_used_while_idle_)
    TraceInstantEvent(kFlowCategory, "WaitableEvent::Signal", TraceFlowStart{this});
  const int fd = fd_.get();
  // This must be an exchange, not a plain store. With exchanges, a thread that is woken sees what
  // other threads have written before any earlier signal, and not only before the last one.
  maybe_signaled_.exchange(true, std::memory_order_release);
  // As soon as the kernel has written the signal, another thread may destroy the event. This is
  // correct, but the thread sanitizer would report a data race if the code called eventfd_write().
  // It doesn't check direct system calls.
  const eventfd_t signals = 1;
  PCHECK(syscall(SYS_write, fd, &signals, sizeof(signals)) > 0 || errno == EAGAIN);
}

void WaitableEvent::Reset() {
  maybe_signaled_.exchange(false, std::memory_order_acq_rel);
  eventfd_t signals;
  PCHECK(eventfd_read(fd_.get(), &signals) == 0 || errno == EAGAIN);
}

bool WaitableEvent::IsSignaled() {
  if (reset_policy_ == ResetPolicy::kManual) {
    pollfd fd = {fd_.get(), POLLIN, 0};
    const bool signaled = WaitUntilReadable({&fd, 1}, TimeDelta());
    // The value of the flag doesn't matter here. Loading it makes sure that this thread sees what
    // was written before the signal.
    if (signaled) maybe_signaled_.load(std::memory_order_acquire);
    return signaled;
  }
  eventfd_t signals;
  if (eventfd_read(fd_.get(), &signals) != 0) {
    PCHECK(errno == EAGAIN);
    return false;
  }
  maybe_signaled_.exchange(false, std::memory_order_acq_rel);
  return true;
}

bool WaitableEvent::TimedWait(TimeDelta timeout, const Location& from_here) {
  if (!timeout.is_positive()) return IsSignaled();
  const TimeDelta deadline = Now() + timeout;
  if (only_used_while_idle_) return WaitUntil(deadline);

  if (maybe_signaled_.load(std::memory_order_relaxed) && IsSignaled()) return true;
  const ScopedBlockingCallWithBaseSyncPrimitives blocking(from_here, BlockingType::kWillBlock);
  const bool signaled = WaitUntil(deadline);
  if (signaled)
    TraceInstantEvent(kFlowCategory, "WaitableEvent::Wait Complete", TraceFlowEnd{this});
  return signaled;
}

bool WaitableEvent::WaitUntil(TimeDelta deadline) {
  pollfd fd = {fd_.get(), POLLIN, 0};
  while (WaitUntilReadable({&fd, 1}, deadline)) {
    // Another thread may already have taken the signal. Then wait for the next one.
    if (IsSignaled()) return true;
  }
  return false;
}

size_t WaitableEvent::WaitMany(std::span<WaitableEvent* const> events) {
  for (size_t i = 0; i < events.size(); ++i)
    if (events[i]->IsSignaled()) return i;

  const ScopedBlockingCallWithBaseSyncPrimitives blocking(FROM_HERE, BlockingType::kWillBlock);
  std::vector<pollfd> fds;
  for (const WaitableEvent* event : events) fds.push_back({event->fd_.get(), POLLIN, 0});
  while (true) {
    WaitUntilReadable(fds, TimeDelta::Max());
    for (size_t i = 0; i < events.size(); ++i) {
      if (fds[i].revents == 0 || !events[i]->IsSignaled()) continue;
      if (!events[i]->only_used_while_idle_)
        TraceInstantEvent(kFlowCategory, "WaitableEvent::WaitMany Complete",
                          TraceFlowEnd{events[i]});
      return i;
    }
  }
}

}  // namespace base
