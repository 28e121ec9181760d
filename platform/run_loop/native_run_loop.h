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

// The loop that every thread has on macOS: it sleeps until one of its sources is signalled or one
// of its timers is due, calls their handlers, and tells its observers what it is doing.
//
// Sources, timers and observers belong to the loop of the thread that makes them, and go on that
// thread. Their handlers may make and destroy any of them, and may run the loop again. Only
// `WakeUp` and `Source::Signal` are for other threads.
class NativeRunLoop {
 public:
  enum class Activity { kEntry, kBeforeSources, kBeforeWaiting, kAfterWaiting, kExit };

  class Source;
  class Timer;
  class Observer;

  // Made on first use. Lives as long as the thread does or anybody refers to it.
  static const std::shared_ptr<NativeRunLoop>& Current();

  // Runs until a source has been handled, or until `deadline`; timers alone don't end it. Observers
  // hear of waiting unless the deadline has passed, also when there turns out to be no need to.
  void RunOnce(base::TimeTicks deadline = base::TimeTicks::Max());

  // Makes a sleeping loop look at its sources again.
  void WakeUp() { wake_up_.Raise(); }

 private:
  // The order, and then the age.
  using Place = std::pair<int, uint64_t>;
  template <typename T>
  using Members = std::map<Place, T*>;

  // Keeps an object among the members of the current thread's loop.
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
  // Whether there was one.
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
  // Those of lower order are handled first.
  Source(int order, base::RepeatingClosure handler)
      : handler_(std::move(handler)), membership_(&NativeRunLoop::sources_, this, order) {}

  // Signals count as one until the handler starts. Another thread wakes the loop afterwards.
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

  // It fires once for each call. The maximum, which it has at first, means never.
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
