#include "base/files/file_util.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <memory>

#include "base/core/scoped_blocking_call.h"
#include "base/files/file_enumerator.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

// Frees text that the C library has allocated.
struct Free {
  void operator()(char* text) const { free(text); }
};
using CString = std::unique_ptr<char, Free>;

FilePath ToPath(const CString& text) { return text ? FilePath(text.get()) : FilePath(); }

constexpr mode_t kPrivate = 0700, kReadable = 0755;

// Creates the directory and its missing parents. After a failure, the reason is in errno.
bool CreateMissingDirectories(const FilePath& path, mode_t mode) {
  // The kernel rejects paths of this length. They could also overflow the stack, since this
  // function calls itself for each parent.
  if (path.value().size() >= PATH_MAX) {
    errno = ENAMETOOLONG;
    return false;
  }
  if (DirectoryExists(path)) return true;
  const FilePath parent = path.DirName();
  if (parent != path && !CreateMissingDirectories(parent, mode)) return false;
  if (mkdir(path.value().c_str(), mode) == 0)
    return mode == kPrivate || chmod(path.value().c_str(), mode) == 0;
  // Another process may have created the directory in the meantime.
  const int error = errno;
  const bool exists = DirectoryExists(path);
  errno = error;
  return exists;
}

}  // namespace

bool PathExists(const FilePath& path) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return access(path.value().c_str(), F_OK) == 0;
}

bool DirectoryExists(const FilePath& path) {
  struct stat info;
  return File::Stat(path, &info) == 0 && S_ISDIR(info.st_mode);
}

bool PathIsWritable(const FilePath& path) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return access(path.value().c_str(), W_OK) == 0;
}

bool IsLink(const FilePath& path) {
  struct stat info;
  return File::Lstat(path, &info) == 0 && S_ISLNK(info.st_mode);
}

bool IsDirectoryEmpty(const FilePath& directory) {
  FileEnumerator entries(directory, /*recursive=*/false,
                         FileEnumerator::FILES | FileEnumerator::DIRECTORIES);
  return entries.Next().empty();
}

bool GetFileInfo(const FilePath& path, File::Info* info) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return !path.empty() && info->Read(AT_FDCWD, path.value().c_str());
}

std::optional<int64_t> GetFileSize(const FilePath& path) {
  File::Info info;
  if (!GetFileInfo(path, &info)) return std::nullopt;
  return info.size;
}

bool GetPosixFilePermissions(const FilePath& path, int* mode) {
  struct stat info;
  if (File::Stat(path, &info) != 0) return false;
  *mode = info.st_mode & 0777;
  return true;
}

bool SetPosixFilePermissions(const FilePath& path, int mode) {
  struct stat info;
  if (File::Stat(path, &info) != 0) return false;
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return chmod(path.value().c_str(), (info.st_mode & 07000) | (mode & 0777)) == 0;
}

bool GetCurrentDirectory(FilePath* path) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  const FilePath current = ToPath(CString(getcwd(nullptr, 0)));
  if (!current.empty()) *path = current;
  return !current.empty();
}

FilePath MakeAbsoluteFilePath(const FilePath& path) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return ToPath(CString(realpath(path.value().c_str(), nullptr)));
}

std::optional<FilePath> MakeAbsoluteFilePathLexically(const FilePath& path) {
  FilePath result;
  if (path.empty() || (!path.IsAbsolute() && !GetCurrentDirectory(&result))) return std::nullopt;
  for (const std::string& component : path.SplitComponents()) {
    if (component == ".") continue;
    result = component == ".." ? result.DirName() : result.Append(component);
  }
  return result;
}

bool CreateDirectoryAndGetError(const FilePath& path, File::Error* error) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  if (CreateMissingDirectories(path, kPrivate)) return true;
  if (error) *error = File::GetLastFileError();
  return false;
}

bool CreateDirectory(const FilePath& path) { return CreateDirectoryAndGetError(path, nullptr); }

bool CreateReadableDirectory(const FilePath& path) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return CreateMissingDirectories(path, kReadable);
}

bool CreateSymbolicLink(const FilePath& target, const FilePath& link) {
  return symlink(target.value().c_str(), link.value().c_str()) == 0;
}

bool ReadFileToString(const FilePath& path, std::string* contents) {
  return ReadFileToStringWithMaxSize(path, contents, std::string::npos);
}

bool ReadToEnd(File& file, size_t max_size, std::string& text) {
  constexpr size_t kSmallFile = 4095, kLargeFile = 1 << 30, kNextChunk = 1 << 16;
  const int64_t length = file.GetLength();
  const size_t hint = length > 0 ? static_cast<size_t>(length) : kSmallFile;
  // Reads one byte more than `max_size` allows, to notice a file that is too long.
  size_t chunk = std::min({hint, max_size, kLargeFile}) + 1;
  while (true) {
    const size_t before = text.size();
    text.resize(before + chunk);
    const int count = file.ReadAtCurrentPos(text.data() + before, static_cast<int>(chunk));
    text.resize(before + std::max(count, 0));
    if (text.size() > max_size) {
      text.resize(max_size);
      return false;
    }
    if (count <= 0) return count == 0;
    chunk = kNextChunk;
  }
}

bool ReadFileToStringWithMaxSize(const FilePath& path, std::string* contents, size_t max_size) {
  std::string text;
  File file(path, File::FLAG_OPEN | File::FLAG_READ);
  const bool complete = file.IsValid() && ReadToEnd(file, max_size, text);
  if (contents) *contents = std::move(text);
  return complete;
}

bool ReadRegularFileToString(const FilePath& path, std::string* contents, size_t max_size) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  contents->clear();
  if (path.ReferencesParent()) return false;
  const ScopedFD found(open(path.value().c_str(), O_PATH | O_CLOEXEC));
  struct stat info;
  if (!found.is_valid() || fstat(found.get(), &info) != 0 || !S_ISREG(info.st_mode)) return false;
  // This path leads to the file that was checked, even if `path` names another file by now. With
  // O_NONBLOCK, the file's owner can't block the call by a lease (F_SETLEASE).
  const std::string same_file = "/proc/thread-self/fd/" + std::to_string(found.get());
  File file(ScopedFD(open(same_file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)));
  return file.IsValid() && ReadToEnd(file, max_size, *contents);
}

bool ReadFromFD(int fd, char* buffer, size_t size) {
  for (size_t done = 0; done < size;) {
    const ssize_t count = TEMP_FAILURE_RETRY(read(fd, buffer + done, size - done));
    if (count <= 0) return false;
    done += static_cast<size_t>(count);
  }
  return true;
}

bool WriteFile(const FilePath& path, std::span<const uint8_t> data) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  constexpr int kMode = O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC;
  ScopedFD fd(TEMP_FAILURE_RETRY(open(path.value().c_str(), kMode, 0666)));
  if (!fd.is_valid()) return false;
  const bool is_written = WriteAll(fd.get(), data);
  // Some file systems report a full disk only when the file is closed.
  return close(fd.release()) == 0 && is_written;
}

bool WriteFile(const FilePath& path, std::string_view data) {
  return WriteFile(path, AsByteSpan(data));
}

FILE* OpenFile(const FilePath& path, const char* mode) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return fopen(path.value().c_str(), (std::string(mode) + "e").c_str());
}

bool SetNonBlocking(int fd) {
  const int flags = fcntl(fd, F_GETFL);
  return flags >= 0 && fcntl(fd, F_SETFL, flags | O_NONBLOCK) == 0;
}

}  // namespace base
