#ifndef LUMET_UPDATER_STATE_INSTALLED_APP_H_
#define LUMET_UPDATER_STATE_INSTALLED_APP_H_

#include <optional>
#include <string>

#include "base/files/file_path.h"
#include "base/values/version.h"
#include "lumet/updater/service/records.h"
#include "lumet/updater/state/persisted_data.h"

// Functions that look at a registered application where it is installed. They all block.
namespace updater {

struct AppSight {
  bool is_gone = false;
  // Whether root owns the application. If the application's path is a symbolic link, the owner of
  // the link counts. False if this process isn't allowed to look at the application.
  bool is_roots = false;
};

// Finds out whether an application still exists, and who owns it. Returns std::nullopt if this is
// impossible at the moment: the application's disk isn't mounted, doesn't respond or has errors, or
// a folder on the path is a symbolic link with which another user could mislead root. In this case,
// the caller must neither update the application nor treat it as uninstalled.
std::optional<AppSight> LookForApp(const base::FilePath& existence_checker_path);

// Returns whether the application is on a read-only file system, such as a disk image from which a
// user has started it without installing it. If the path can't be opened, logs that and returns
// false: the application may have been registered with a mistyped path.
bool IsOnReadOnlyFileSystem(const base::FilePath& existence_checker_path);

// Returns whether the application that `request` wants to register is already registered with
// another path, and still exists there. Also returns true if the registered application has no
// path, or can't be reached at the moment.
bool IsRegisteredElsewhere(const PersistedData& data, const RegistrationRequest& request);

// A value in one of the application's own property lists, such as its version. It takes precedence
// over the registered value, since a user may have installed another version by hand.
struct PropertyLocation {
  base::FilePath path;  // Empty if the application has no such property list.
  std::string key;
};

// These functions return the string or the valid version at `location`, or `fallback` if there is
// none.
std::string LookupString(const PropertyLocation& location, std::string fallback);
base::Version LookupVersion(const PropertyLocation& location, base::Version fallback);

}  // namespace updater

#endif  // LUMET_UPDATER_STATE_INSTALLED_APP_H_
