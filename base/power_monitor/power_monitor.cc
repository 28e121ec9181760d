/*
 * Forwards observers to one process-wide, thread-safe list, which a thread's observer joins when
 * it is bound and leaves when it is destroyed.
 */
#include "base/power_monitor/power_monitor.h"

namespace base {

PowerMonitor& PowerMonitor::GetInstance() {
  // Never deleted, so observers destroyed late during process exit can still remove themselves.
  static auto& instance = *new PowerMonitor;
  return instance;
}

bool PowerMonitor::AddPowerSuspendObserver(PowerSuspendObserver* observer) {
  return suspend_observers_->AddObserver(observer);
}

void PowerMonitor::RemovePowerSuspendObserver(PowerSuspendObserver* observer) {
  suspend_observers_->RemoveObserver(observer);
}

ThreadPowerObserver::~ThreadPowerObserver() {
  PowerMonitor::GetInstance().RemovePowerSuspendObserver(this);
}

void ThreadPowerObserver::BindToCurrentThread() {
  PowerMonitor::GetInstance().AddPowerSuspendObserver(this);
}

}  // namespace base
