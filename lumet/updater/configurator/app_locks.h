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

// One application, one change at a time: here the installers of a server wait for an application's
// `AppLock`, those of the engine and offline ones alike, behind each other and behind what a killed
// server has left running.
//
// Whoever changes an application keeps its turn until the outcome is registered. So the next one
// sees what is there, and an older version doesn't get over one that came while it waited, or while
// it was being downloaded.
//
// There is no turn for whoever has waited for `patience` (the error is that of an installer which
// took too long), was cancelled, or comes too late with an old version (ServiceError::kCancelled).
// The log says which.
//
// Belongs to the sequence of the prefs. Observes the clients whose installers ask it.
class AppLocks final : public update_client::UpdateClient::Observer {
 public:
  using LockOrError =
      base::Expected<std::shared_ptr<const AppLock>, update_client::CategorizedError>;
  using Callback = base::OnceCallback<void(LockOrError)>;

  struct Change {
    std::string app_id;
    base::Version registered;  // When the change was decided on.
    base::Version next;        // Invalid if it isn't known what will be installed.
    bool heeds_cancel = false;
  };

  AppLocks(UpdaterScope scope, base::scoped_refptr<PersistedData> data,
           base::TimeDelta patience = kInstallerTimeout);
  ~AppLocks() override;

  // `callback` runs later. The turn is over when all its references are gone.
  void Take(Change change, Callback callback);

  // For an installer that the engine gets now. Its turn is over when the engine has registered the
  // outcome.
  Installer::TakeLockCallback ForEngine(const std::string& app_id, bool heeds_cancel);

  // Has changes of this application wait no longer, if they heed that.
  void Cancel(const std::string& app_id);

  // From now on nobody waits: another process needs the prefs.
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
    // What the first installer got also holds for the next: an update may consist of several
    // packages, and have another way to the same one if the first fails.
    std::optional<LockOrError> lock;
  };

  void OnItemChanged(const update_client::ZnxUpdateItem& item) override;

  void TakeForEngine(Change change, AppInstallInfo app,
                     base::OnceCallback<void(Installer::AppOrError)> go_on);
  void OnLockForEngine(const base::Version& registered, AppInstallInfo app,
                       base::OnceCallback<void(Installer::AppOrError)> go_on, LockOrError lock);

  void ScheduleTry(base::TimeDelta pause);
  void TryAll();
  std::optional<LockOrError> Try(Waiting& waiting) const;

  const UpdaterScope scope_;
  const base::scoped_refptr<PersistedData> data_;
  const base::TimeDelta patience_;
  std::list<Waiting> waiting_;  // In their order.
  std::map<std::string, InEngine, update_client::AppIdLess> in_engine_;
  bool has_stopped_waiting_ = false;
  base::OneShotTimer next_try_;
  base::WeakPtrFactory<AppLocks> weak_factory_{this};
};

}  // namespace updater

#endif  // LUMET_UPDATER_CONFIGURATOR_APP_LOCKS_H_
