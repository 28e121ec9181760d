#include <optional>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/callback_helpers.h"
#include "base/task/thread_pool.h"
#include "components/update_client/stores/znx_cache.h"
#include "lumet/updater/history/events.h"
#include "lumet/updater/maintenance/check_for_updates_task.h"
#include "lumet/updater/service_impl/post_reply.h"
#include "lumet/updater/service_impl/services.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/installed_versions.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

constexpr char kVersionBeforeUpdate[] = "0.1";
constexpr char kVersionWithoutUpdate[] = "0.2";

// Returns whether this version's launcher can be started on this machine. Without a working
// launcher, this version must not become active: nothing could start its background process.
bool DoPlatformSpecificQualificationChecks(UpdaterScope scope) {
  const std::optional<base::FilePath> launcher = GetLauncherPath(scope);
  if (!launcher) {
    VLOG(1) << "No app bundle path.";
    return false;
  }
  const int exit_code = TestLauncher(*launcher);
  if (exit_code != 0) VLOG(1) << "Launcher test run exited " << exit_code;
  return exit_code == 0;
}

class UpdateServiceInternalImplQualifying final : public UpdateServiceInternal {
 public:
  UpdateServiceInternalImplQualifying(base::scoped_refptr<Configurator> config,
                                      base::scoped_refptr<LocalPrefs> local_prefs,
                                      LegacyMigration migrate, base::OnceClosure on_failed)
      : config_(std::move(config)),
        local_prefs_(std::move(local_prefs)),
        service_(MakeUpdateService(config_, std::move(migrate))),
        on_failed_(std::move(on_failed)) {}

  void Hello(base::OnceClosure callback) override {
    VLOG(1) << "Hello (Qualifying)";
    std::move(callback).Run();
  }

  void Run(base::OnceClosure callback) override {
    VLOG(1) << "Run (Qualifying)";
    if (std::exchange(has_started_, true)) return std::move(callback).Run();
    done_ = std::move(callback);
    const QualifyStartEvent start;
    WriteAsync(start);
    end_event_.event_id = start.event_id;
    base::ThreadPool::PostTaskAndReplyWithResult(
        FROM_HERE, {base::MayBlock(), base::WithBaseSyncPrimitives()},
        base::BindOnce(&DoPlatformSpecificQualificationChecks, config_->scope()),
        base::BindOnce(&Self::RegisterQualificationApp, this));
  }

 private:
  using Self = UpdateServiceInternalImplQualifying;

  void RegisterQualificationApp(bool passed_platform_checks) {
    if (!passed_platform_checks) {
      VLOG(1) << "Platfom-specific qualification checks failed.";
      return QualificationDone(false);
    }
    RegistrationRequest request;
    request.app_id = kQualificationAppId;
    request.version =
        config_->NextCheckDelay().is_zero() ? kVersionWithoutUpdate : kVersionBeforeUpdate;
    service_->RegisterApp(request, base::BindOnce(&Self::UpdateQualificationApp, this));
  }

  void UpdateQualificationApp(int registration_result) {
    if (registration_result != kRegistrationSuccess) {
      VLOG(1) << "Registration failed: " << registration_result;
      return QualificationDone(false);
    }
    CheckForUpdatesTask(
        *config_, "Update(kQualificationAppId)",
        base::BindOnce(&UpdateService::Update, service_, std::string(kQualificationAppId),
                       std::string(), UpdateService_Priority::kBackground,
                       UpdateService_PolicySameVersionUpdate::kNotAllowed, std::string(),
                       UpdateService::StateChangeCallback(base::DoNothing())),
        base::BindOnce(&Self::JudgeByVersion, this));
  }

  void JudgeByVersion() {
    const base::Version version =
        config_->UpdaterPersistedData()->GetProductVersion(kQualificationAppId);
    VLOG(2) << "qualification_app_version: " << version;
    QualificationDone(version > base::Version(kVersionBeforeUpdate));
  }

  void QualificationDone(bool qualified) {
    VLOG(1) << "Qualification complete, qualified = " << qualified;
    end_event_.qualified = qualified;
    WriteAsync(end_event_);
    local_prefs_->SetQualified(qualified);
    local_prefs_->GetPrefService()->CommitPendingWrite();
    if (qualified) {
      config_->PackageCache()->RemoveAll(kQualificationAppId, std::move(done_));
      return;
    }
    std::move(on_failed_).Run();
    PostReply(FROM_HERE, std::move(done_));
  }

  const base::scoped_refptr<Configurator> config_;
  const base::scoped_refptr<LocalPrefs> local_prefs_;
  const base::scoped_refptr<UpdateService> service_;
  base::OnceClosure on_failed_;
  bool has_started_ = false;
  base::OnceClosure done_;
  QualifyEndEvent end_event_;
};

}  // namespace

base::scoped_refptr<UpdateServiceInternal> MakeQualifyingInternalService(
    base::scoped_refptr<Configurator> config, base::scoped_refptr<LocalPrefs> local_prefs,
    LegacyMigration migrate_legacy_updaters, base::OnceClosure on_failed) {
  return base::MakeRefCounted<UpdateServiceInternalImplQualifying>(
      std::move(config), std::move(local_prefs), std::move(migrate_legacy_updaters),
      std::move(on_failed));
}

}  // namespace updater
