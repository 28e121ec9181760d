#include <errno.h>
#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

#include "base/core/scoped_blocking_call.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/files/scoped_temp_dir.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

// The C library replaces these characters by random ones.
constexpr std::string_view kRandomPart = "XXXXXX";

bool CreateDirectoryLike(const FilePath& pattern, FilePath* new_directory) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  std::string path = pattern.value();
  if (!mkdtemp(path.data())) return false;
  *new_directory = FilePath(path);
  return true;
}

}  // namespace

std::string FormatTemporaryFileName(std::string_view identifier, bool hidden) {
  return StrCat({hidden ? "." : "", BaseBundleID(), ".", identifier});
}

ScopedFD CreateAndOpenFdForTemporaryFileInDir(const FilePath& directory, FilePath* path) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  std::string name = directory.Append(FormatTemporaryFileName(kRandomPart, true)).value();
  ScopedFD fd(TEMP_FAILURE_RETRY(mkostemp(name.data(), O_CLOEXEC)));
  if (fd.is_valid()) *path = FilePath(name);
  return fd;
}

File CreateAndOpenTemporaryFileInDir(const FilePath& directory, FilePath* path) {
  ScopedFD fd = CreateAndOpenFdForTemporaryFileInDir(directory, path);
  return fd.is_valid() ? File(std::move(fd)) : File(File::GetLastFileError());
}

bool CreateTemporaryFileInDir(const FilePath& directory, FilePath* path) {
  return CreateAndOpenFdForTemporaryFileInDir(directory, path).is_valid();
}

bool CreateTemporaryFile(FilePath* path) {
  FilePath directory;
  return GetTempDir(&directory) && CreateTemporaryFileInDir(directory, path);
}

bool CreateNewTempDirectory(std::string_view prefix, FilePath* new_directory) {
  FilePath parent;
  if (!GetTempDir(&parent)) return false;
  const std::string identifier = StrCat({prefix, prefix.empty() ? "" : ".", kRandomPart});
  return CreateDirectoryLike(parent.Append(FormatTemporaryFileName(identifier, false)),
                             new_directory);
}

bool CreateTemporaryDirInDir(const FilePath& parent, std::string_view prefix,
                             FilePath* new_directory) {
  return CreateDirectoryLike(parent.Append(StrCat({prefix, kRandomPart})), new_directory);
}

ScopedTempDir::~ScopedTempDir() {
  if (IsValid()) DeletePathRecursively(path_);
}

bool ScopedTempDir::CreateUniqueTempDir(std::string_view prefix) {
  return !IsValid() && CreateNewTempDirectory(prefix, &path_);
}

bool ScopedTempDir::CreateUniqueTempDirUnderPath(const FilePath& parent, std::string_view prefix) {
  return !IsValid() && CreateDirectory(parent) && CreateTemporaryDirInDir(parent, prefix, &path_);
}

}  // namespace base
