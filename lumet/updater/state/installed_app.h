#ifndef LUMET_UPDATER_STATE_INSTALLED_APP_H_
#define LUMET_UPDATER_STATE_INSTALLED_APP_H_

#include <string>

#include "base/files/file_path.h"
#include "base/values/version.h"
#include "lumet/updater/service/records.h"
#include "lumet/updater/state/persisted_data.h"

// What is asked about a registered application where it lies. All of it blocks. One whose disk
// isn't mounted is out of reach: it is neither gone, nor can it be updated.
namespace updater {

// Whether an application in this place can be updated. Not if its file system doesn't answer, nor
// by root if a user could lead it elsewhere.
bool IsWithinReach(const base::FilePath& existence_checker_path);

// Such as a disk image from which the application was only tried.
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
