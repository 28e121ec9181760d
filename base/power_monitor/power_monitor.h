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

// Knows who wants to be told when the machine goes to sleep and wakes up. Our programs give it no
// source of such news, so nobody is ever called. May be used on any thread.
class PowerMonitor {
 public:
  static PowerMonitor& GetInstance();

  // As in `ObserverListThreadSafe`.
  bool AddPowerSuspendObserver(PowerSuspendObserver* observer);
  void RemovePowerSuspendObserver(PowerSuspendObserver* observer);

 private:
  PowerMonitor() = default;

  const scoped_refptr<ObserverListThreadSafe<PowerSuspendObserver>> suspend_observers_ =
      MakeRefCounted<ObserverListThreadSafe<PowerSuspendObserver>>();
};

// Tells the loop of one thread whether the machine is going to sleep.
class ThreadPowerObserver : public PowerSuspendObserver {
 public:
  ThreadPowerObserver() = default;
  ~ThreadPowerObserver() override;
  ThreadPowerObserver(const ThreadPowerObserver&) = delete;
  ThreadPowerObserver& operator=(const ThreadPowerObserver&) = delete;

  // Called once the thread has a default runner. May be called again, on another thread.
  void BindToCurrentThread();

  bool IsProcessInPowerSuspendState() const { return false; }

 private:
  void OnSuspend() override {}
  void OnResume() override {}
};

}  // namespace base

#endif  // BASE_POWER_MONITOR_POWER_MONITOR_H_
