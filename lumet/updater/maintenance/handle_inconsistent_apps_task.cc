/*
 * Imports the legacy updater's registrations, then compares the recorded version of each
 * registered application with its version file. The persisted data is used on the calling sequence
 * only: a snapshot of the records goes to the thread pool, where the files are read, and the
 * records that differ come back. `SendOverinstallPings` and `OnPingSent` then call each other in
 * turn, handing on `done` and a shrinking vector, until that vector is empty and `done` runs.
 * Because applications can change during these waits, each record is compared with the persisted
 * data again just before it is used.
 */
#include "lumet/updater/maintenance/handle_inconsistent_apps_task.h"

#include <string>
#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/task/thread_pool.h"
#include "base/threading/thread_restrictions.h"
#include "components/update_client/update_client.h"
#include "lumet/updater/configurator/ping.h"
#include "lumet/updater/configurator/ping_configurator.h"
#include "lumet/updater/maintenance/remove_uninstalled_apps_task.h"
#include "lumet/updater/state/installed_app.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

// A snapshot of what was registered when the task began. `installed_version` stays invalid until
// `KeepOverinstalled` has looked it up.
struct OverinstallRecord {
  std::string app_id;
  base::Version recorded_version;
  PropertyLocation version_location;
  base::Version installed_version = {};
};

// The legacy updater's tickets are never deleted. Without the check for `GetUninstallPingReason`,
// an application that has been uninstalled would therefore be registered again at each call.
void RegisterIfUnknown(PersistedData* persisted_data, const RegistrationRequest& ticket) {
  // A known application keeps its record, even if the ticket names another version. The look at
  // the file system comes last, so it is skipped for invalid and known IDs.
  if (!IsValidAppId(ticket.app_id) || persisted_data->IsRegistered(ticket.app_id) ||
      GetUninstallPingReason(persisted_data->scope(), ticket.existence_checker_path)) {
    return;
  }
  VLOG(1) << "Registering app from legacy updater: " << ticket.app_id;
  persisted_data->RegisterApp(ticket);
}

void FindUnregisteredApps(PersistedData& persisted_data, const LegacyMigration& migrate) {
  const base::ScopedAllowBlocking allow_blocking;
  // A plain pointer is enough, because `migrate` uses the callback only before it returns. Its
  // result is ignored: even if the tickets can't be read, the versions are still compared.
  migrate.Run(persisted_data.scope(), base::BindRepeating(&RegisterIfUnknown, &persisted_data));
}

std::vector<OverinstallRecord> KeepOverinstalled(std::vector<OverinstallRecord> apps) {
  std::vector<OverinstallRecord> overinstalled;
  for (OverinstallRecord& app : apps) {
    // The invalid default marks a failed lookup. The recorded version then stays as it is.
    app.installed_version = LookupVersion(app.version_location, base::Version());
    if (!app.installed_version.IsValid()) {
      VLOG(2) << "Failed to lookup version for " << app.app_id
              << ". Not sending an overinstall ping.";
    } else if (app.installed_version != app.recorded_version) {
      // Downgrades count too: if 2.0 is recorded and the file says 1.0, 1.0 is taken over.
      VLOG(1) << "App " << app.app_id
              << " has a different version than what is installed. Expected: "
              << app.recorded_version << ", actually installed: " << app.installed_version
              << ". An install ping will be sent.";
      overinstalled.push_back(std::move(app));
    }
  }
  return overinstalled;
}

void SendOverinstallPings(base::scoped_refptr<Configurator> config, base::OnceClosure done,
                          std::vector<OverinstallRecord> apps);

void OnPingSent(base::scoped_refptr<Configurator> config, base::OnceClosure done,
                std::vector<OverinstallRecord> apps, update_client::UpdateClientError error) {
  // A failed ping isn't repeated, since the new version is already recorded and the next call
  // finds no difference. The remaining applications still get their turn.
  if (error != update_client::UpdateClientError::kNone)
    VLOG(1) << "Failed to send overinstall ping: " << update_client::ToCode(error);
  SendOverinstallPings(std::move(config), std::move(done), std::move(apps));
}

// Sends the pings one after another, beginning with the last application.
void SendOverinstallPings(base::scoped_refptr<Configurator> config, base::OnceClosure done,
                          std::vector<OverinstallRecord> apps) {
  PersistedData& persisted_data = *config->UpdaterPersistedData();
  // While the version files were read, another call may have updated or removed an application.
  const auto is_out_of_date = [&](const OverinstallRecord& app) {
    return !persisted_data.IsRegistered(app.app_id) ||
           persisted_data.GetProductVersion(app.app_id) != app.recorded_version;
  };
  while (!apps.empty() && is_out_of_date(apps.back())) apps.pop_back();
  if (apps.empty()) return std::move(done).Run();

  // Moved out of the vector, not referenced, because `pop_back` destroys the element and `apps`
  // itself moves into the callback below.
  const OverinstallRecord app = std::move(apps.back());
  apps.pop_back();
  persisted_data.SetProductVersion(app.app_id, app.installed_version);
  update_client::CreateUpdateClient(CreatePingConfigurator(config->constants(), config->scope()))
      ->SendPing(MakeBareComponent(app.app_id, app.installed_version),
                 {.event_type = kEventInstall, .event_result = kEventSucceeded},
                 base::BindOnce(&OnPingSent, config, std::move(done), std::move(apps)));
}

void PingOverinstalledApps(base::scoped_refptr<Configurator> config, base::OnceClosure done) {
  const PersistedData& persisted_data = *config->UpdaterPersistedData();
  std::vector<OverinstallRecord> apps;
  for (const std::string& id : persisted_data.GetAppIds()) {
    apps.push_back(
        {id,
         persisted_data.GetProductVersion(id),
         {persisted_data.GetProductVersionPath(id), persisted_data.GetProductVersionKey(id)}});
  }
  // The pool gets only copies, so the persisted data can change freely in the meantime.
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, {base::MayBlock()}, base::BindOnce(&KeepOverinstalled, std::move(apps)),
      base::BindOnce(&SendOverinstallPings, std::move(config), std::move(done)));
}

}  // namespace

void HandleInconsistentAppsTask(base::scoped_refptr<Configurator> config,
                                const LegacyMigration& migrate_legacy_updaters,
                                base::OnceClosure done) {
  // Must come before the snapshot of the records, so that the versions of newly imported
  // applications are compared in the same run.
  FindUnregisteredApps(*config->UpdaterPersistedData(), migrate_legacy_updaters);
  PingOverinstalledApps(std::move(config), std::move(done));
}

}  // namespace updater
