#ifndef LUMET_UPDATER_CONFIGURATOR_APP_LOCKS_H_
#define LUMET_UPDATER_CONFIGURATOR_APP_LOCKS_H_

#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/containers/expected.h"
#include "base/core/time_ticks.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/timer/timer.h"
#include "base/values/version.h"
#include "components/update_client/model/app_id.h"
#include "components/update_client/update_client.h"
#include "lumet/updater/installer/installer.h"
#include "lumet/updater/state/persisted_data.h"

namespace updater {

// Takes application locks (`AppLock`) for the installers of this background process. An installer
// has to wait as long as another installer of the same application holds the lock. That can be an
// installer of this process, or one that a killed background process has left running.
//
// An installer holds the lock until its result has been registered. So the next installer knows
// which version is installed, and doesn't replace it by an older one.
//
// In two cases, an installer gets an error instead of the lock. The log says why:
//
// - The installer has waited for longer than `patience`. Then the error is `kInstallerTimedOut`.
// - The installer was cancelled, a newer version has been installed meanwhile, the application that
//   it should update has been deleted or can't be reached any more, or `StopWaiting` was called.
//   Then the error is `ServiceError::kCancelled`.
//
// Use this object on the sequence of the prefs. Add it as an observer to each update client that
// installs applications.
class AppLocks final : public update_client::UpdateClient::Observer {
 public:
  using LockOrError =
      base::Expected<std::shared_ptr<const AppLock>, update_client::CategorizedError>;
  using Callback = base::OnceCallback<void(LockOrError)>;

  struct Change {
    std::string app_id;
    // The version that was registered when the update server offered the new version.
    base::Version registered;
    base::Version next;         // The new version. Invalid if it isn't known.
    bool heeds_cancel = false;  // Whether `Cancel` reaches this installer.
  };

  AppLocks(UpdaterScope scope, base::scoped_refptr<PersistedData> data,
           base::TimeDelta patience = kInstallerTimeout);
  ~AppLocks() override;

  // Calls `callback` with the lock or an error, but never before this function has returned. The
  // application is unlocked when the last reference to the lock is gone.
  void Take(Change change, Callback callback);

  // Returns the function with which an installer of the update client takes the lock. Call
  // `ForEngine` before the update check. Otherwise the installer wouldn't notice if another
  // installer registers a newer version after the check. The application is unlocked when the
  // update client has registered the result.
  //
  // `Change` explains `heeds_cancel`. `needs_app` is true for an update. The installer then gets an
  // error if the application has been deleted or can't be reached any more. Otherwise the update
  // would bring a deleted application back.
  Installer::TakeLockCallback ForEngine(const std::string& app_id, bool heeds_cancel,
                                        bool needs_app);

  // Cancels the installers of this application that are waiting for the lock, if their
  // `heeds_cancel` is true.
  void Cancel(const std::string& app_id);

  // From now on, every installer that would have to wait for a lock gets an error instead. This
  // background process calls `StopWaiting` when it should exit because another process needs the
  // prefs.
  void StopWaiting();
  bool has_stopped_waiting() const { return has_stopped_waiting_; }

 private:
  struct Waiting {
    Change change;
    base::TimeTicks deadline;
    Callback callback;
    bool is_cancelled = false;
    bool has_been_logged = false;
  };
  struct InEngine {
    base::Version next;
    // The result of the first installer's attempt to take the lock. One update can run several
    // installers: it can consist of several packages, and if one package fails, the update client
    // may try an alternative package. The later installers use this result, too.
    std::optional<LockOrError> lock;
  };

  void OnItemChanged(const update_client::ZnxUpdateItem& item) override;

  void TakeForEngine(Change change, bool needs_app, AppInstallInfo app,
                     base::OnceCallback<void(Installer::AppOrError)> go_on);
  void LookForLockedApp(const std::string& app_id, Callback callback, LockOrError lock);
  void OnLockForEngine(const base::Version& registered, AppInstallInfo app,
                       base::OnceCallback<void(Installer::AppOrError)> go_on, LockOrError lock);

  void ScheduleTry(base::TimeDelta pause);
  void TryAll();
  std::optional<LockOrError> Try(Waiting& waiting) const;

  const UpdaterScope scope_;
  const base::scoped_refptr<PersistedData> data_;
  const base::TimeDelta patience_;
  std::list<Waiting> waiting_;  // In the order in which they have to be served.
  std::map<std::string, InEngine, update_client::AppIdLess> in_engine_;
  bool has_stopped_waiting_ = false;
  base::OneShotTimer next_try_;
  base::WeakPtrFactory<AppLocks> weak_factory_{this};
};

}  // namespace updater

#endif  // LUMET_UPDATER_CONFIGURATOR_APP_LOCKS_H_
