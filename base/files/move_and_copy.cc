#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>

#include "base/core/scoped_blocking_call.h"
#include "base/files/directory_reader.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"

namespace base {
namespace {

// Gives the copy the owner, mode and times of the original. If this process may not set the owner,
// the copy gets no set-user-id bit: that bit would let everybody run the program with the rights of
// the new owner.
bool CopyAttributes(const struct stat& original, int copy) {
  const bool keeps_owner = fchown(copy, original.st_uid, original.st_gid) == 0;
  const mode_t mode = original.st_mode & (keeps_owner ? 07777 : 0777);
  const timespec times[] = {original.st_atim, original.st_mtim};
  return fchmod(copy, mode) == 0 && futimens(copy, times) == 0;
}

bool CopyExactly(int from_parent, const char* from, int to_parent, const char* to);

bool CopyFileExactly(int from_parent, const char* from, int to_parent, const char* to) {
  constexpr int kReadMode = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  constexpr int kWriteMode = O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC;
  File source(ScopedFD(TEMP_FAILURE_RETRY(openat(from_parent, from, kReadMode))));
  File copy(ScopedFD(TEMP_FAILURE_RETRY(openat(to_parent, to, kWriteMode, 0600))));
  struct stat info;
  return fstat(source.GetPlatformFile(), &info) == 0 && S_ISREG(info.st_mode) &&
         CopyFileContents(source, copy) && CopyAttributes(info, copy.GetPlatformFile()) &&
         copy.Flush();
}

bool CopyDirectoryExactly(int from_parent, const char* from, int to_parent, const char* to) {
  DirectoryReader source(from_parent, from, /*follows_link=*/false);
  if (!source.IsValid() || mkdirat(to_parent, to, 0700) != 0) return false;
  File copy(ScopedFD(openat(to_parent, to, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)));
  while (const char* name = source.Next()) {
    if (!CopyExactly(source.fd(), name, copy.GetPlatformFile(), name)) return false;
  }
  struct stat info;
  return errno == 0 && fstat(source.fd(), &info) == 0 &&
         CopyAttributes(info, copy.GetPlatformFile()) && copy.Flush();
}

bool CopyLink(int from_parent, const char* from, int to_parent, const char* to) {
  std::array<char, PATH_MAX> target;
  const ssize_t length = readlinkat(from_parent, from, target.data(), target.size() - 1);
  if (length < 0) return false;
  target[length] = '\0';
  return symlinkat(target.data(), to_parent, to) == 0;
}

// Copies a file, a symbolic link, or a directory with everything in it, and flushes the copy to the
// disk, so that the original can be deleted. Fails at everything else, such as a named pipe.
bool CopyExactly(int from_parent, const char* from, int to_parent, const char* to) {
  struct stat info;
  if (fstatat(from_parent, from, &info, AT_SYMLINK_NOFOLLOW) != 0) return false;
  switch (info.st_mode & S_IFMT) {
    case S_IFREG:
      return CopyFileExactly(from_parent, from, to_parent, to);
    case S_IFDIR:
      return CopyDirectoryExactly(from_parent, from, to_parent, to);
    case S_IFLNK:
      return CopyLink(from_parent, from, to_parent, to);
    default:
      return false;
  }
}

bool MoveToOtherFileSystem(const FilePath& from, const FilePath& to) {
  const FilePath parent = to.DirName();
  FilePath staging;
  if (!CreateTemporaryDirInDir(parent, FormatTemporaryFileName("", /*hidden=*/true), &staging))
    return false;
  const FilePath copy = staging.Append("copy");
  const bool is_moved =
      CopyExactly(AT_FDCWD, from.value().c_str(), AT_FDCWD, copy.value().c_str()) &&
      ReplaceFile(copy, to, nullptr);
  DeletePathRecursively(staging);
  // Deletes the original only once the new name is on the disk.
  if (is_moved && File(parent, File::FLAG_OPEN | File::FLAG_READ).Flush())
    DeletePathRecursively(from);
  return is_moved;
}

// Copies `source`, which `info` describes, to the file `to`. Does nothing if both are the same
// file.
bool CopyOpenFile(File& source, const struct stat& info, const FilePath& to, bool exclusive) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  const int flags = O_WRONLY | O_CREAT | O_CLOEXEC | (exclusive ? O_EXCL : 0);
  const mode_t mode = (info.st_mode | 0600) & 0777;
  File copy(ScopedFD(TEMP_FAILURE_RETRY(open(to.value().c_str(), flags, mode))));
  struct stat copy_info;
  if (fstat(copy.GetPlatformFile(), &copy_info) != 0) return false;
  const bool is_same_file = info.st_dev == copy_info.st_dev && info.st_ino == copy_info.st_ino;
  return is_same_file || (copy.SetLength(0) && CopyFileContents(source, copy));
}

// Copies a single file. For a directory, only creates an empty directory at `to`. Ignores symbolic
// links and special files, such as named pipes.
bool CopyItem(const FilePath& from, const FilePath& to, bool exclusive) {
  struct stat info;
  if (lstat(from.value().c_str(), &info) != 0) return false;
  if (S_ISDIR(info.st_mode)) {
    return mkdir(to.value().c_str(), (info.st_mode & 01077) | 0700) == 0 ||
           (errno == EEXIST && !exclusive);
  }
  if (!S_ISREG(info.st_mode)) return true;
  // After the call of `lstat`, another process may have replaced the file by a symbolic link or by
  // a named pipe. These flags make sure that `open` doesn't follow the link, and doesn't block on
  // the pipe.
  constexpr int kReadMode = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  File source(ScopedFD(TEMP_FAILURE_RETRY(open(from.value().c_str(), kReadMode))));
  if (fstat(source.GetPlatformFile(), &info) != 0) return false;
  return !S_ISREG(info.st_mode) || CopyOpenFile(source, info, to, exclusive);
}

}  // namespace

bool ReplaceFile(const FilePath& from, const FilePath& to, File::Error* error) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  if (rename(from.value().c_str(), to.value().c_str()) == 0) return true;
  if (error) *error = File::GetLastFileError();
  return false;
}

bool Move(const FilePath& from, const FilePath& to) {
  if (from.ReferencesParent() || to.ReferencesParent()) return false;
  if (PathExists(to) && (!PathExists(from) || DirectoryExists(from) != DirectoryExists(to)))
    return false;
  if (ReplaceFile(from, to, nullptr)) return true;
  return errno == EXDEV && MoveToOtherFileSystem(from.StripTrailingSeparators(), to);
}

bool CopyFile(const FilePath& from, const FilePath& to) {
  File source(from, File::FLAG_OPEN | File::FLAG_READ);
  struct stat info;
  if (to.ReferencesParent() || fstat(source.GetPlatformFile(), &info) != 0 || S_ISDIR(info.st_mode))
    return false;
  return CopyOpenFile(source, info, to, /*exclusive=*/false);
}

bool CopyFileContents(File& from, File& to) {
  std::array<uint8_t, 32768> buffer;
  while (true) {
    const std::optional<size_t> count = from.ReadAtCurrentPos(buffer);
    if (!count || *count == 0) return count.has_value();
    if (!to.WriteAtCurrentPosAndCheck(std::span(buffer).first(*count))) return false;
  }
}

bool CopyDirectory(const FilePath& from, const FilePath& to, bool recursive) {
  return DoCopyDirectory(from, to, recursive, /*open_exclusive=*/false);
}

bool DoCopyDirectory(const FilePath& from, const FilePath& to, bool recursive,
                     bool open_exclusive) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  const bool to_exists = DirectoryExists(to);
  const FilePath source = MakeAbsoluteFilePath(from);
  const FilePath destination = MakeAbsoluteFilePath(PathExists(to) ? to : to.DirName());
  if (source.empty() || destination.empty() || source == destination ||
      source.IsParent(destination))
    return false;

  // If `from` is a symbolic link, the copy gets the name of the link. If `from` ends with "..", the
  // copy gets the directory's real name, since "to/.." would lie outside of `to`.
  const FilePath name = (from.BaseName().ReferencesParent() ? source : from).BaseName();
  const FilePath copy = recursive && to_exists ? to.Append(name) : to;
  if (!CopyItem(source, copy, open_exclusive)) return false;
  constexpr int kFiles = FileEnumerator::FILES | FileEnumerator::SHOW_SYM_LINKS;
  FileEnumerator items(source, recursive,
                       recursive ? kFiles | FileEnumerator::DIRECTORIES : kFiles);
  for (FilePath item = items.Next(); !item.empty(); item = items.Next()) {
    FilePath item_copy = copy;
    if (!source.AppendRelativePath(item, &item_copy) || !CopyItem(item, item_copy, open_exclusive))
      return false;
  }
  return !items.missed_something();
}

}  // namespace base
