#ifndef LUMET_UPDATER_STATE_INSTALLED_APP_H_
#define LUMET_UPDATER_STATE_INSTALLED_APP_H_

#include <string>

#include "base/files/file_path.h"
#include "base/values/version.h"

// What an installed application says about itself, in the property lists that its registration
// names. That goes before what was registered: somebody may have installed another version by hand.
namespace updater {

// Whether an application in this place can be updated. Not if its file system doesn't answer, nor
// by root if a user could lead him elsewhere. All these block.
bool IsWithinReach(const base::FilePath& existence_checker_path);

struct PropertyLocation {
  base::FilePath path;  // Empty for none.
  std::string key;
};

// The text, or the valid version, that stands there; `fallback` if there is none.
std::string LookupString(const PropertyLocation& location, std::string fallback);
base::Version LookupVersion(const PropertyLocation& location, base::Version fallback);

}  // namespace updater

#endif  // LUMET_UPDATER_STATE_INSTALLED_APP_H_
