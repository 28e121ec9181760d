#include "lumet/updater/maintenance/check_for_updates_task.h"

#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/system/random.h"
#include "base/task/sequenced_task_runner.h"

namespace updater {
namespace {

// Returns `period`, but sometimes a little more. Otherwise, machines that happen to check for
// updates at the same moment would do so every time.
base::TimeDelta DrawCheckDelay(base::TimeDelta period) {
  return base::RandDouble() < 0.1 ? period * 1.2 : period;
}

bool IsCheckDue(const Configurator& config, const std::string& name) {
  const base::TimeDelta check_delay = DrawCheckDelay(config.NextCheckDelay());
  if (check_delay.is_zero()) {
    VLOG(0) << "Skipping " << name << ": NextCheckDelay is 0.";
    return false;
  }
  // If the last check seems to be in the future, the clock was wrong, so a new check is due. A
  // check is also due if there has never been one, no matter how long the period is.
  const base::Time now = base::Time::Now();
  const base::Time last_checked = config.UpdaterPersistedData()->GetLastChecked();
  if (!last_checked.is_null() && last_checked < now && now - last_checked < check_delay) {
    VLOG(0) << "Skipping " << name << ": last update was " << (now - last_checked).InMinutes()
            << " minutes ago. check_delay == " << check_delay.InMinutes();
    return false;
  }
  return !config.PolicyServiceRef()->AreUpdatesSuppressedNow(now);
}

void OnChecked(const std::string& name, base::OnceClosure done, UpdateService_Result result) {
  VLOG(0) << name << " task complete: " << result;
  std::move(done).Run();
}

}  // namespace

void CheckForUpdatesTask(const Configurator& config, const std::string& name, UpdateChecker checker,
                         base::OnceClosure done) {
  base::SequencedTaskRunner::GetCurrentDefault()->PostTask(
      FROM_HERE,
      IsCheckDue(config, name)
          ? base::BindOnce(std::move(checker), base::BindOnce(&OnChecked, name, std::move(done)))
          : std::move(done));
}

}  // namespace updater
