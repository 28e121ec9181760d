#ifndef LUMET_UPDATER_STATE_INSTALLED_APP_H_
#define LUMET_UPDATER_STATE_INSTALLED_APP_H_

#include <optional>
#include <string>

#include "base/files/file_path.h"
#include "base/values/version.h"
#include "lumet/updater/service/records.h"
#include "lumet/updater/state/persisted_data.h"

// What is asked about a registered application where it lies. All of it blocks.
namespace updater {

struct AppSight {
  bool is_gone = false;
  bool is_roots = false;  // Or the link is, if it is one. Not where this process may not look.
};

// Nothing if the application is out of reach: its disk isn't mounted, doesn't answer or has errors,
// or a user could lead root elsewhere. Until that has passed it is neither gone, nor can it be
// updated.
std::optional<AppSight> LookForApp(const base::FilePath& existence_checker_path);

// Such as a disk image from which the application was only tried. Not if that can't be found out,
// which is logged: the path may be mistyped.
bool IsOnReadOnlyFileSystem(const base::FilePath& existence_checker_path);

// Whether the application of that id lies in another place than `request` names. One that was
// registered without a place lies somewhere, and so does one that is out of reach.
bool IsRegisteredElsewhere(const PersistedData& data, const RegistrationRequest& request);

// What an application says about itself, in the property lists that its registration names. That
// goes before what was registered: somebody may have installed another version by hand.
struct PropertyLocation {
  base::FilePath path;  // Empty for none.
  std::string key;
};

// The text, or the valid version, that stands there; `fallback` if there is none.
std::string LookupString(const PropertyLocation& location, std::string fallback);
base::Version LookupVersion(const PropertyLocation& location, base::Version fallback);

}  // namespace updater

#endif  // LUMET_UPDATER_STATE_INSTALLED_APP_H_
