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

// Functions on paths. All of them work on the calling thread and may block. A symbolic link counts
// as what it points to, unless the text says otherwise.
//
// Those marked "no .." refuse a path that has a component "..", before they look at the disk.
namespace base {

// Questions. A path that can't be looked at answers false or nothing.

bool PathExists(const FilePath& path);
bool DirectoryExists(const FilePath& path);
bool PathIsWritable(const FilePath& path);
// Whether the path itself is a symbolic link.
bool IsLink(const FilePath& path);
// Whether nothing can be found in the directory; true also when it can't be read.
bool IsDirectoryEmpty(const FilePath& directory);
bool GetFileInfo(const FilePath& path, File::Info* info);
std::optional<int64_t> GetFileSize(const FilePath& path);

// The nine permission bits.
bool GetPosixFilePermissions(const FilePath& path, int* mode);
bool SetPosixFilePermissions(const FilePath& path, int mode);

bool GetCurrentDirectory(FilePath* path);
// Without links, "." and "..". Empty when there is no such file.
FilePath MakeAbsoluteFilePath(const FilePath& path);
// The same by text alone: links stay, and ".." takes a component away.
std::optional<FilePath> MakeAbsoluteFilePathLexically(const FilePath& path);

// Deletion. True when the path is gone afterwards, also if it never existed. A link is deleted and
// not what it points to.

// A file, a link or an empty directory.
bool DeleteFile(const FilePath& path);
// The same, and directories with all that is in them, also if their owner has made them read-only.
// What was deleted before a failure is gone.
// Fails at a directory that lies more than 2048 levels deep, and at one inside on which something
// is mounted, which it doesn't enter.
bool DeletePathRecursively(const FilePath& path);

// Moving and copying.

// Renames `from` to `to`, in place of the file that is there. `*error` is set only on failure, and
// may be null.
bool ReplaceFile(const FilePath& from, const FilePath& to, File::Error* error);

// Moves a file or a directory with everything in it, also to another file system (no ".."). A file
// may replace a file, and a directory an empty directory. There is never half a tree at `to`: it
// is copied under another name first, with its links, times, modes and, where that is allowed,
// owners. If anything can't be copied, `from` stays as it was. Otherwise the result is true, even
// if `from` can't be deleted.
bool Move(const FilePath& from, const FilePath& to);

// Makes room for a file to which several processes add lines: if it is larger than `max_size`, it
// is renamed to "<path>.old", in place of the file there, and the next to open `path` begins anew.
// Whoever has it open goes on with the renamed file. When several processes ask at the same time,
// the file is renamed once, so a new one never takes the place of the full one. True if there was
// nothing to do; otherwise errno says why it failed.
bool RotateFile(const FilePath& path, int64_t max_size);

// Copies the content alone (no "..").
bool CopyFile(const FilePath& from, const FilePath& to);
// Copies what `from` has from its current position on to the current position of `to`.
bool CopyFileContents(File& from, File& to);

// Copies the files in a directory, without links, and if `recursive` its subdirectories too. Goes
// into what is there and overwrites files. An existing `to` receives a whole tree as a subdirectory
// of the same name. A directory can't be copied into itself. Fails if anything in it can't be
// read; what was copied stays.
bool CopyDirectory(const FilePath& from, const FilePath& to, bool recursive);
// The same, but if `open_exclusive` it fails at the first file or directory that is there already.
bool DoCopyDirectory(const FilePath& from, const FilePath& to, bool recursive, bool open_exclusive);

// Creation.

// Makes the directory and those above it, for this user alone (mode 0700), where they are missing.
// `error` may be null.
bool CreateDirectoryAndGetError(const FilePath& path, File::Error* error);
bool CreateDirectory(const FilePath& path);
// The same for all users to read (mode 0755), whatever the umask.
bool CreateReadableDirectory(const FilePath& path);
bool CreateSymbolicLink(const FilePath& target, const FilePath& link);

// Temporary files are for this user alone and stay until somebody deletes them. Their names begin
// with a dot and `BaseBundleID()`.
ScopedFD CreateAndOpenFdForTemporaryFileInDir(const FilePath& directory, FilePath* path);
File CreateAndOpenTemporaryFileInDir(const FilePath& directory, FilePath* path);
bool CreateTemporaryFileInDir(const FilePath& directory, FilePath* path);
// In the directory of `GetTempDir`.
bool CreateTemporaryFile(FilePath* path);
// "org.example.identifier", with a dot before it when `hidden`.
std::string FormatTemporaryFileName(std::string_view identifier, bool hidden);

// The same for directories: in that of `GetTempDir`, named "org.example.prefix.Xb31aZ".
bool CreateNewTempDirectory(std::string_view prefix, FilePath* new_directory);
// Named "prefixXb31aZ".
bool CreateTemporaryDirInDir(const FilePath& parent, std::string_view prefix,
                             FilePath* new_directory);

// Content.

// Reads a whole file (no ".."). `*contents` holds what could be read, also after a failure; it may
// be null to ask only whether the file can be read.
bool ReadFileToString(const FilePath& path, std::string* contents);
// Fails when the file is longer than `max_size`, with the first `max_size` bytes in `*contents`.
bool ReadFileToStringWithMaxSize(const FilePath& path, std::string* contents, size_t max_size);
// The same for paths that others control. Fails for everything but a regular file without opening
// it: a named pipe would wait for a writer, and a device may act on being opened.
bool ReadRegularFileToString(const FilePath& path, std::string* contents, size_t max_size);
// Reads what is left of an open file, with such a limit. `text` must be empty.
bool ReadToEnd(File& file, size_t max_size, std::string& text);

// Reads exactly `size` bytes. False when the file ends before.
bool ReadFromFD(int fd, char* buffer, size_t size);

// Writes a new file, or over what is there. After a failure a part may be written.
bool WriteFile(const FilePath& path, std::span<const uint8_t> data);
bool WriteFile(const FilePath& path, std::string_view data);

// fopen for files that children don't inherit. Null on failure.
FILE* OpenFile(const FilePath& path, const char* mode);

bool SetNonBlocking(int fd);

}  // namespace base

#endif  // BASE_FILES_FILE_UTIL_H_
