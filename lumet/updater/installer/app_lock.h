#ifndef LUMET_UPDATER_INSTALLER_APP_LOCK_H_
#define LUMET_UPDATER_INSTALLER_APP_LOCK_H_

#include <memory>
#include <string>
#include <string_view>

#include "base/core/scoped_fd.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// An application lock. An installer holds it while it changes one application, so that two
// installers never change the same application at the same time.
//
// The lock consists of two locked files, which only the user of the background process can open:
//
// 1. The background process doesn't pass on the descriptor of the first file.
// 2. The installer's scripts inherit a descriptor of the second file. So if the background process
//    is killed, the application stays locked until the scripts, and all processes that they have
//    started, have exited.
//
// The second file alone wouldn't be enough: a script of root can start another user's program,
// which inherits the descriptor and could unlock the file.
//
// When this object is destroyed, the application is unlocked in any case, even if the installer has
// left a process running.
//
// Thread-safe. The functions block only while they use local files.
class AppLock {
 public:
  // Locks the application. Returns null if another installer holds the lock.
  //
  // Ignores a lock that was taken more than half an hour ago, not counting the time that the
  // machine slept. Installers have a shorter timeout. So the background process that took such a
  // lock has been killed, and the lock is only held by a process that the installer has left
  // running.
  //
  // If the lock files can't be created, logs the reason and returns a lock that doesn't keep other
  // installers away, since applications must be kept up to date even then.
  static std::unique_ptr<AppLock> TryTake(UpdaterScope scope, std::string_view app_id);

  // Returns whether this process was started by an installer that holds the application's lock.
  // Such a process must not wait for the lock. That would be a deadlock, since the installer waits
  // until the process exits.
  static bool IsInherited(UpdaterScope scope, std::string_view app_id);

  ~AppLock();

  // The installer's scripts inherit `descriptor()` under this number. It is greater than 9, so that
  // shell scripts don't redirect the descriptor by accident: portable scripts only use the numbers
  // 0 to 9.
  static constexpr int kDescriptorInScripts = 63;

  // The descriptor that the installer's scripts inherit, or -1 if the lock files couldn't be
  // created.
  int descriptor() const { return for_scripts_->file_.get(); }

 private:
  AppLock(base::ScopedFD folder, std::string name, base::ScopedFD file);
  static std::unique_ptr<AppLock> TryLock(UpdaterScope scope, std::string_view app_id,
                                          const char* purpose);

  const base::ScopedFD folder_;
  const std::string name_;
  const base::ScopedFD file_;
  std::unique_ptr<const AppLock> for_scripts_;  // Holds the second file.
};

}  // namespace updater

#endif  // LUMET_UPDATER_INSTALLER_APP_LOCK_H_
