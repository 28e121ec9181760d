#ifndef PLATFORM_RUN_LOOP_NATIVE_RUN_LOOP_H_
#define PLATFORM_RUN_LOOP_NATIVE_RUN_LOOP_H_

#include <stdint.h>

#include <atomic>
#include <map>
#include <memory>
#include <utility>

#include "base/core/time_ticks.h"
#include "base/functional/callback.h"
#include "base/synchronization/wake_up_flag.h"

namespace platform {

// Stands in for the run loop that every thread has on macOS. The loop sleeps until one of its
// sources is signalled or one of its timers is due. It calls their handlers, and tells its
// observers what it is doing.
//
// Sources, timers and observers belong to the loop of the thread that creates them, and must be
// destroyed on this thread. Handlers may create and destroy sources, timers and observers, and may
// run the loop again. Other threads may only call `WakeUp` and `Source::Signal`.
class NativeRunLoop {
 public:
  enum class Activity { kEntry, kBeforeSources, kBeforeWaiting, kAfterWaiting, kExit };

  class Source;
  class Timer;
  class Observer;

  // Returns the loop of the current thread, which is created on first use. The loop lives until the
  // thread has ended and nothing refers to the loop any more.
  static const std::shared_ptr<NativeRunLoop>& Current();

  // Runs until the handler of a source has been called, or until `deadline`. A timer that fires
  // doesn't end the run.
  //
  // Before the loop sleeps, it reports `kBeforeWaiting` to its observers. They also get this report
  // if the loop won't sleep, because a timer is already due.
  void RunOnce(base::TimeTicks deadline = base::TimeTicks::Max());

  // If the loop sleeps, wakes it up to check its sources again.
  void WakeUp() { wake_up_.Raise(); }

 private:
  // The position of a source, timer or observer among all objects of its kind. The first number is
  // its `order`. The second number is higher for objects that were created later.
  using Place = std::pair<int, uint64_t>;
  template <typename T>
  using Members = std::map<Place, T*>;

  // Adds a source, timer or observer to the loop of the current thread. The destructor removes it.
  template <typename T>
  class Membership {
   public:
    Membership(Members<T> NativeRunLoop::*members, T* member, int order = 0)
        : members_((*loop_).*members),
          entry_(members_.emplace(Place(order, loop_->next_age_++), member).first) {}
    Membership(const Membership&) = delete;
    Membership& operator=(const Membership&) = delete;
    ~Membership() { members_.erase(entry_); }

   private:
    const std::shared_ptr<NativeRunLoop> loop_ = Current();
    Members<T>& members_;
    const typename Members<T>::iterator entry_;
  };

  void Notify(Activity activity);
  // Returns whether any source was signalled.
  bool HandleSignalledSources();
  void Sleep(base::TimeTicks deadline);
  void FireDueTimers();

  Members<Source> sources_;
  Members<Timer> timers_;
  Members<Observer> observers_;
  uint64_t next_age_ = 0;
  base::WakeUpFlag wake_up_;
};

class NativeRunLoop::Source {
 public:
  // If several sources are signalled, the one with the lowest `order` is handled first.
  Source(int order, base::RepeatingClosure handler)
      : handler_(std::move(handler)), membership_(&NativeRunLoop::sources_, this, order) {}

  // Makes the loop call the handler. If the source is signalled several times before the handler
  // starts, the handler is called only once. This function doesn't wake up a sleeping loop: other
  // threads must call `WakeUp` afterwards.
  void Signal() { is_signalled_.exchange(true); }

 private:
  friend class NativeRunLoop;

  const base::RepeatingClosure handler_;
  std::atomic<bool> is_signalled_ = false;
  const Membership<Source> membership_;
};

class NativeRunLoop::Timer {
 public:
  explicit Timer(base::RepeatingClosure handler)
      : handler_(std::move(handler)), membership_(&NativeRunLoop::timers_, this) {}

  // Makes the timer fire once at this time. `TimeTicks::Max()`, which is also the initial value,
  // means never.
  void SetFireTime(base::TimeTicks time) { fire_time_ = time; }

 private:
  friend class NativeRunLoop;

  const base::RepeatingClosure handler_;
  base::TimeTicks fire_time_ = base::TimeTicks::Max();
  const Membership<Timer> membership_;
};

class NativeRunLoop::Observer {
 public:
  explicit Observer(base::RepeatingCallback<void(Activity)> handler)
      : handler_(std::move(handler)), membership_(&NativeRunLoop::observers_, this) {}

 private:
  friend class NativeRunLoop;

  const base::RepeatingCallback<void(Activity)> handler_;
  const Membership<Observer> membership_;
};

}  // namespace platform

#endif  // PLATFORM_RUN_LOOP_NATIVE_RUN_LOOP_H_
