#ifndef LUMET_UPDATER_SERVICE_IMPL_INSTALLS_H_
#define LUMET_UPDATER_SERVICE_IMPL_INSTALLS_H_

#include <string>

#include "base/files/file_path.h"
#include "base/memory/ref_counted.h"
#include "base/memory/weak_ptr.h"
#include "components/update_client/update_client.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service_impl/components.h"
#include "lumet/updater/service_impl/observer.h"

namespace updater {

// An `Install` or a `RunInstaller` that hasn't completed. Both go through the same steps:
//
//   WaitUntilAppIsFree   until nobody else is at work on the application
//   OnWaitEnded          which may have come in vain
//   Run                  installs it, and reports how far that is
//   OnInstalled          keeps the outcome in the application's record
//
// Each step either gives the observer its result or brings exactly one next step, which keeps the
// install. So every one completes once.
class RunningInstall : public base::RefCounted<RunningInstall> {
 public:
  const std::string& app_id() const { return app_id_; }
  base::WeakPtr<RunningInstall> GetWeakPtr() const { return weak_factory_.GetWeakPtr(); }

  // Has the history tell of it, if it belongs there, before `caller` hears the result.
  virtual Observer Record(Observer caller) { return caller; }

  // Called once registrations and policies are up to date.
  void Start(Observer observer);

  // Asks it to stop, also before it has started. It still completes. An installer that waits for
  // its turn hears of it through `AppLocks::Cancel`.
  virtual void Cancel() {}

  // Somebody else has written the application's record, which therefore stays whatever happens.
  virtual void OnRegistered() {}

 protected:
  friend class base::RefCounted<RunningInstall>;

  RunningInstall(base::scoped_refptr<Configurator> config,
                 base::scoped_refptr<update_client::UpdateClient> update_client,
                 std::string app_id);
  virtual ~RunningInstall();

  virtual void WaitUntilAppIsFree() = 0;

  // Whether policy allows the install. If not, it has completed.
  bool IsAllowed();
  void ReportProgress(int percent);
  void Complete(UpdateService_Result result) { std::move(observer_.on_result).Run(result); }

  PersistedData& persisted_data() const { return *config_->UpdaterPersistedData(); }

  const base::scoped_refptr<Configurator> config_;
  const base::scoped_refptr<update_client::UpdateClient> update_client_;
  const std::string app_id_;
  Observer observer_;

 private:
  base::WeakPtrFactory<RunningInstall> weak_factory_{this};
};

// Registers the application and has the engine install it from the update server. It waits while
// the engine is at work on the application for somebody else. Unless it succeeds, a record that it
// has written is taken back before the observer hears of the failure.
base::scoped_refptr<RunningInstall> MakeOnlineInstall(
    base::scoped_refptr<Configurator> config,
    base::scoped_refptr<update_client::UpdateClient> update_client,
    RegistrationRequest registration, ComponentOptions options);

// The arguments of `UpdateService::RunInstaller`.
struct OfflineInstaller {
  std::string app_id;
  base::FilePath path;
  std::string arguments;
  std::string install_data;
  std::string install_settings;
  std::string language;
};

// Runs the installer on the thread pool when it is the application's turn, and keeps and reports
// the outcome as if the engine had. It heeds a cancel only while it waits for that turn.
base::scoped_refptr<RunningInstall> MakeOfflineInstall(
    base::scoped_refptr<Configurator> config,
    base::scoped_refptr<update_client::UpdateClient> update_client, OfflineInstaller installer);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_INSTALLS_H_
