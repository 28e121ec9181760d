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

// An `Install` or `RunInstaller` call that hasn't completed. Each of these calls goes through the
// following steps:
//
//   WaitUntilAppIsFree   waits until the installation can begin
//   OnWaitEnded          gives up if the wait has failed or the call was cancelled
//   Run                  installs the application and reports the progress
//   OnInstalled          updates the application's record if necessary, and completes the call
//
// Each step either gives the observer its result or starts exactly one next step, which keeps a
// reference to this object. So every call completes exactly once.
class RunningInstall : public base::RefCounted<RunningInstall> {
 public:
  const std::string& app_id() const { return app_id_; }
  base::WeakPtr<RunningInstall> GetWeakPtr() const { return weak_factory_.GetWeakPtr(); }

  // Returns the observer to use in place of `caller`. For an `Install` call, this observer writes
  // the installation to the event history, and passes everything on to `caller`.
  virtual Observer Record(Observer caller) { return caller; }

  // Starts the installation. Before that, `UpdateServiceImplImpl::Prepare` must have corrected the
  // registrations and fetched the policies.
  void Start(Observer observer);

  // Cancels the installation if possible, also before `Start`. The observer still gets a result.
  // This function can't reach an installer that waits for the application lock, so also call
  // `AppLocks::Cancel`.
  virtual void Cancel() {}

  // Must be called when the application has been installed, or when another call has registered it.
  // The registration is then kept even if this installation fails.
  virtual void OnRegistered() {}

 protected:
  friend class base::RefCounted<RunningInstall>;

  RunningInstall(base::scoped_refptr<Configurator> config,
                 base::scoped_refptr<update_client::UpdateClient> update_client,
                 std::string app_id);
  virtual ~RunningInstall();

  virtual void WaitUntilAppIsFree() = 0;

  // Returns whether policies allow the installation. If they don't, completes the call with an
  // error. If they do, also removes the application's record if the application was deleted.
  bool IsAllowed();
  void ReportProgress(int percent);
  void Complete(UpdateService_Result result) { std::move(observer_.on_result).Run(result); }

  PersistedData& persisted_data() const { return *config_->UpdaterPersistedData(); }

  const base::scoped_refptr<Configurator> config_;
  const base::scoped_refptr<update_client::UpdateClient> update_client_;
  const std::string app_id_;
  Observer observer_;

 private:
  void ForgetDeletedApp();

  base::WeakPtrFactory<RunningInstall> weak_factory_{this};
};

// Returns the object for an `Install` call. It waits until the update client has finished any other
// work on the application. Then it registers the application, and lets the update client install
// it. If the installation fails, the object undoes the registration before the observer gets the
// result.
base::scoped_refptr<RunningInstall> MakeOnlineInstall(
    base::scoped_refptr<Configurator> config,
    base::scoped_refptr<update_client::UpdateClient> update_client,
    RegistrationRequest registration, ComponentOptions options);

// The parameters of `UpdateService::RunInstaller`.
struct OfflineInstaller {
  std::string app_id;
  base::FilePath path;
  std::string arguments;
  std::string install_data;
  std::string install_settings;
  std::string language;
};

// Returns the object for a `RunInstaller` call. It runs the installer on the thread pool as soon as
// it has the application lock. Then it stores the result, and reports it to the observer. Once the
// call has the lock, it can't be cancelled any more.
base::scoped_refptr<RunningInstall> MakeOfflineInstall(
    base::scoped_refptr<Configurator> config,
    base::scoped_refptr<update_client::UpdateClient> update_client, OfflineInstaller installer);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_INSTALLS_H_
