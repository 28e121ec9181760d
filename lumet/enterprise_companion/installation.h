#ifndef LUMET_ENTERPRISE_COMPANION_INSTALLATION_H_
#define LUMET_ENTERPRISE_COMPANION_INSTALLATION_H_

#include <optional>

#include "base/files/file_path.h"

// The enterprise companion is another product. It enrols the machine with the organisation's cloud,
// fetches its policies, checks their signature and stores them for the updater.
namespace enterprise_companion {

// The companion's executable, if it is installed where only root can have put it. Blocks.
std::optional<base::FilePath> FindExistingInstall();

}  // namespace enterprise_companion

#endif  // LUMET_ENTERPRISE_COMPANION_INSTALLATION_H_
