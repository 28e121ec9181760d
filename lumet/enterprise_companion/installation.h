#ifndef LUMET_ENTERPRISE_COMPANION_INSTALLATION_H_
#define LUMET_ENTERPRISE_COMPANION_INSTALLATION_H_

#include <optional>

#include "base/files/file_path.h"

// The enterprise companion is a separate program, which this project doesn't contain. It enrolls
// the machine with an organization's cloud, fetches the organization's policies, checks their
// signature, and stores them for the updater.
namespace enterprise_companion {

// Returns the path of the enterprise companion's program. Returns std::nullopt if it isn't
// installed, or if another user than root could have changed it. Blocks.
std::optional<base::FilePath> FindExistingInstall();

}  // namespace enterprise_companion

#endif  // LUMET_ENTERPRISE_COMPANION_INSTALLATION_H_
