#ifndef BASE_POWER_MONITOR_POWER_MONITOR_H_
#define BASE_POWER_MONITOR_POWER_MONITOR_H_

#include "base/observer_list/observer_list_thread_safe.h"

namespace base {

class PowerSuspendObserver {
 public:
  virtual void OnSuspend() = 0;
  virtual void OnResume() = 0;

 protected:
  virtual ~PowerSuspendObserver() = default;
};

// The list of observers that want to know when the machine goes to sleep and wakes up. Nothing in
// this project reports these events to the list, so the observers are never called. Thread-safe.
class PowerMonitor {
 public:
  static PowerMonitor& GetInstance();

  // Observers are called on the sequence on which they were added, and must be removed on the same
  // sequence. `AddPowerSuspendObserver` returns whether the list had observers before.
  bool AddPowerSuspendObserver(PowerSuspendObserver* observer);
  void RemovePowerSuspendObserver(PowerSuspendObserver* observer);

 private:
  PowerMonitor() = default;

  const scoped_refptr<ObserverListThreadSafe<PowerSuspendObserver>> suspend_observers_ =
      MakeRefCounted<ObserverListThreadSafe<PowerSuspendObserver>>();
};

// The observer that a thread's task loop adds to the `PowerMonitor`. `IsProcessInPowerSuspendState`
// always returns false, since the `PowerMonitor` never reports that the machine goes to sleep.
class ThreadPowerObserver : public PowerSuspendObserver {
 public:
  ThreadPowerObserver() = default;
  ~ThreadPowerObserver() override;
  ThreadPowerObserver(const ThreadPowerObserver&) = delete;
  ThreadPowerObserver& operator=(const ThreadPowerObserver&) = delete;

  // Must be called once the thread has a default task runner. A later call on another thread moves
  // the observer there.
  void BindToCurrentThread();

  bool IsProcessInPowerSuspendState() const { return false; }

 private:
  void OnSuspend() override {}
  void OnResume() override {}
};

}  // namespace base

#endif  // BASE_POWER_MONITOR_POWER_MONITOR_H_
