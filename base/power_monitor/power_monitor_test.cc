/*
 * Checks, by what adding returns, that an observer bound twice leaves nothing behind once it is
 * destroyed.
 */
#include "base/power_monitor/power_monitor.h"

#include <gtest/gtest.h>

#include <optional>

#include "base/task/fake_task_runner.h"

namespace base {
namespace {

TEST(PowerMonitorTest, KeepsEachThreadsObserverOnce) {
  const auto runner = MakeRefCounted<FakeTaskRunner>();
  const SequencedTaskRunner::CurrentDefaultHandle current_default(runner);
  std::optional<ThreadPowerObserver> observer(std::in_place);
  observer.emplace();  // Destroys an observer that was never bound.
  observer->BindToCurrentThread();
  observer->BindToCurrentThread();
  EXPECT_FALSE(observer->IsProcessInPowerSuspendState());

  ThreadPowerObserver other;
  // True because `observer` is still in the list.
  EXPECT_TRUE(PowerMonitor::GetInstance().AddPowerSuspendObserver(&other));
  observer.reset();
  PowerMonitor::GetInstance().RemovePowerSuspendObserver(&other);
  // False means that the list was empty. An entry left over from the repeated binding would make
  // this true.
  EXPECT_FALSE(PowerMonitor::GetInstance().AddPowerSuspendObserver(&other));
}

}  // namespace
}  // namespace base
