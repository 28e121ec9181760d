#include "lumet/updater/bundle/replace_with_link.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include <string>

#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/file.h"
#include "base/files/file_util.h"

namespace updater {
namespace {

// Returns the name with which a link is created before it is renamed to `path`. The name depends
// only on `path`, so the next call can delete what a killed process has left.
std::string TemporaryName(const base::FilePath& path) {
  return "." + path.BaseName().value() + ".spare";
}

}  // namespace

bool ReplaceWithLink(const base::FilePath& path, const base::FilePath& target) {
  base::File directory(open(path.DirName().value().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  const int parent = directory.GetPlatformFile();
  const std::string name = path.BaseName().value();
  const std::string temporary = TemporaryName(path);
  const auto rename_temporary = [&](unsigned flags) {
    return renameat2(parent, temporary.c_str(), parent, name.c_str(), flags) == 0;
  };

  // The kernel doesn't rename a link over a directory. It can exchange the link and the directory,
  // but not on all file systems.
  const auto replace_directory = [&] {
    return rename_temporary(RENAME_EXCHANGE) ||
           ((errno == EINVAL || errno == EXDEV) &&
            base::DeleteRecursivelyAt(parent, name.c_str()) && rename_temporary(0));
  };

  const bool replaced =
      directory.IsValid() && base::DeleteRecursivelyAt(parent, temporary.c_str()) &&
      symlinkat(target.value().c_str(), parent, temporary.c_str()) == 0 &&
      (rename_temporary(0) || (errno == EISDIR && replace_directory())) && directory.Flush();
  PLOG_IF(ERROR, !replaced) << "Cannot link " << path << " to " << target;
  if (directory.IsValid()) base::DeleteRecursivelyAt(parent, temporary.c_str());
  return replaced;
}

void RemoveLink(const base::FilePath& path) {
  const bool removed = (!base::IsLink(path) || base::DeleteFile(path)) &&
                       base::DeletePathRecursively(path.DirName().Append(TemporaryName(path)));
  PLOG_IF(ERROR, !removed) << "Cannot delete " << path;
}

}  // namespace updater
