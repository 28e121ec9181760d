/*
 * Looks for the enterprise companion in one fixed place, and accepts it only if it opens as a
 * root-owned file.
 */
#include "lumet/enterprise_companion/installation.h"

#include "base/diagnostics/logging.h"
#include "base/files/places.h"
#include "base/files/root_owned_file.h"

namespace enterprise_companion {

std::optional<base::FilePath> FindExistingInstall() {
  const base::FilePath path = base::GetLocalDirectory(base::StandardDirectory::kApplicationSupport)
                                  .Append("Tarvel/EnterpriseCompanion/EnterpriseCompanion");
  const base::File executable = base::OpenRootOwnedFile(path);
  if (executable.IsValid()) return path;
  // A missing file just means that nothing is installed, so only other failures are logged.
  LOG_IF(ERROR, executable.error_details() != base::File::FILE_ERROR_NOT_FOUND)
      << "Ignoring " << path << ": " << base::File::ErrorToString(executable.error_details());
  return std::nullopt;
}

}  // namespace enterprise_companion
