#ifndef BASE_FILES_FILE_UTIL_H_
#define BASE_FILES_FILE_UTIL_H_

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/core/scoped_fd.h"
#include "base/files/file.h"
#include "base/files/file_path.h"

// Functions on paths. All of them work on the calling thread and may block. They follow symbolic
// links, unless they rename something or their comment says otherwise.
namespace base {

// Queries. They return false or std::nullopt if the path can't be accessed.

bool PathExists(const FilePath& path);
bool DirectoryExists(const FilePath& path);
bool PathIsWritable(const FilePath& path);
// Returns whether `path` is a symbolic link.
bool IsLink(const FilePath& path);
// Returns true if the directory is empty, contains only broken links, or can't be read.
bool IsDirectoryEmpty(const FilePath& directory);
bool GetFileInfo(const FilePath& path, File::Info* info);
std::optional<int64_t> GetFileSize(const FilePath& path);

// Get and set the permission bits, such as 0755. The set-user-id, set-group-id and sticky bits stay
// as they are.
bool GetPosixFilePermissions(const FilePath& path, int* mode);
bool SetPosixFilePermissions(const FilePath& path, int mode);

bool GetCurrentDirectory(FilePath* path);
// Resolves symbolic links, "." and "..". Returns the empty path if nothing exists at `path`.
FilePath MakeAbsoluteFilePath(const FilePath& path);
// Makes the path absolute by changing its text alone: symbolic links stay, and ".." removes the
// component before it.
std::optional<FilePath> MakeAbsoluteFilePathLexically(const FilePath& path);

// Deletion. These functions return true if nothing is left at the path, also if nothing was there
// before. They delete a symbolic link itself, not what it points to.

// Deletes a file, a symbolic link or an empty directory.
bool DeleteFile(const FilePath& path);
// Deletes a file, a symbolic link, or a directory with everything in it, even if the owner has made
// directories read-only. Needs a file descriptor for each level, and fails at a directory that lies
// more than 2048 levels deep. Also fails at a mount point inside the directory, and then deletes
// nothing on the mounted file system. After a failure, a part of the content may be gone.
bool DeletePathRecursively(const FilePath& path);

// Moving and copying.

// Renames `from` to `to`, and replaces the file that is there. After a failure, sets `*error`,
// unless `error` is null.
bool ReplaceFile(const FilePath& from, const FilePath& to, File::Error* error);

// Moves a file, or a directory with everything in it, also to another file system. A file may
// replace a file, and a directory may replace an empty directory. Fails if a component of `from` or
// `to` is "..".
//
// On another file system, a copy is made under a temporary name first, with all links, times, modes
// and, if this process may set them, owners. So there is never half a tree at `to`. If something
// can't be copied, the function fails and `from` stays as it was. If everything has been copied, it
// returns true, even if `from` can't be deleted.
bool Move(const FilePath& from, const FilePath& to);

// Starts a new log file if the old one is full. Several processes may append to the file at the
// same time.
//
// If the file is larger than `max_size`, it is renamed to "<path>.old", which replaces the previous
// file of that name. The next process that opens `path` creates a new file. Processes that have the
// full file open go on writing to it.
//
// If several processes call this function at the same time, normally only one of them renames the
// file. Otherwise the second one would rename the new file to "<path>.old", and the full file would
// be lost.
//
// Returns true if the file was renamed, or if it wasn't full. Otherwise errno has the reason.
bool RotateFile(const FilePath& path, int64_t max_size);

// Copies the content of a file. If `to` doesn't exist yet, it also gets the permissions of `from`,
// as far as the umask allows. Fails if a component of `from` or `to` is "..".
bool CopyFile(const FilePath& from, const FilePath& to);
// Copies everything from the current position of `from` to the current position of `to`.
bool CopyFileContents(File& from, File& to);

// Copies the regular files in a directory. If `recursive` is true, also copies its subdirectories.
// Skips symbolic links, and overwrites existing files. If `recursive` is true and the directory
// `to` exists, the copy becomes a subdirectory of `to` with the name of `from`. Fails if `to` lies
// inside `from`, and if something in `from` can't be read. After a failure, what has been copied
// stays.
bool CopyDirectory(const FilePath& from, const FilePath& to, bool recursive);
// Copies like `CopyDirectory`. But if `open_exclusive` is true, fails at the first file or
// directory that already exists.
bool DoCopyDirectory(const FilePath& from, const FilePath& to, bool recursive, bool open_exclusive);

// Creation.

// Create the directory and its missing parents with mode 0700. After a failure, the reason is in
// errno and in `*error`, which may be null.
bool CreateDirectoryAndGetError(const FilePath& path, File::Error* error);
bool CreateDirectory(const FilePath& path);
// Creates the directory and its missing parents with mode 0755, whatever the umask is. After a
// failure, the reason is in errno.
bool CreateReadableDirectory(const FilePath& path);
bool CreateSymbolicLink(const FilePath& target, const FilePath& link);

// Create a file that only this user can access, and set `*path` to its path. The caller has to
// delete the file. Its name is like ".org.example.Xb31aZ", where "org.example" is `BaseBundleID()`.
ScopedFD CreateAndOpenFdForTemporaryFileInDir(const FilePath& directory, FilePath* path);
File CreateAndOpenTemporaryFileInDir(const FilePath& directory, FilePath* path);
bool CreateTemporaryFileInDir(const FilePath& directory, FilePath* path);
// Creates a temporary file like `CreateTemporaryFileInDir`, in the directory that `GetTempDir`
// returns.
bool CreateTemporaryFile(FilePath* path);
// Returns a name such as "org.example.identifier", where "org.example" is `BaseBundleID()`. If
// `hidden`, the name begins with a dot.
std::string FormatTemporaryFileName(std::string_view identifier, bool hidden);

// Creates a directory that only this user can access, in the directory that `GetTempDir` returns.
// Its name is like "org.example.prefix.Xb31aZ", where "org.example" is `BaseBundleID()`.
bool CreateNewTempDirectory(std::string_view prefix, FilePath* new_directory);
// Creates a directory that only this user can access, in `parent`. Its name is like "prefixXb31aZ".
bool CreateTemporaryDirInDir(const FilePath& parent, std::string_view prefix,
                             FilePath* new_directory);

// The content of files.

// Reads a whole file. After a failure, `*contents` holds the part that could be read. If `contents`
// is null, only returns whether the file can be read. Fails if a component of `path` is "..".
bool ReadFileToString(const FilePath& path, std::string* contents);
// Reads a whole file like `ReadFileToString`, but fails if it is longer than `max_size`.
// `*contents` then holds the first `max_size` bytes.
bool ReadFileToStringWithMaxSize(const FilePath& path, std::string* contents, size_t max_size);
// Reads a file like `ReadFileToStringWithMaxSize`, but is safe for a path that an untrusted user
// controls. If there is no regular file at `path`, fails without opening what is there: opening a
// named pipe would block until another process writes to it, and a device may do something when it
// is opened.
bool ReadRegularFileToString(const FilePath& path, std::string* contents, size_t max_size);
// Reads the rest of an open file into `text`, which must be empty. Fails if the rest is longer than
// `max_size`. `text` then holds the first `max_size` bytes.
bool ReadToEnd(File& file, size_t max_size, std::string& text);

// Reads exactly `size` bytes. Returns false if the file ends before that, or after an error.
bool ReadFromFD(int fd, char* buffer, size_t size);

// Create a file, or replace the content of an existing one. After a failure, the file may hold a
// part of `data`.
bool WriteFile(const FilePath& path, std::span<const uint8_t> data);
bool WriteFile(const FilePath& path, std::string_view data);

// Calls `fopen`. Child processes don't inherit the file. Returns null on failure.
FILE* OpenFile(const FilePath& path, const char* mode);

bool SetNonBlocking(int fd);

}  // namespace base

#endif  // BASE_FILES_FILE_UTIL_H_
