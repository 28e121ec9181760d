#ifndef BASE_FILES_FILE_H_
#define BASE_FILES_FILE_H_

#include <stdint.h>
#include <sys/stat.h>

#include <optional>
#include <span>
#include <string_view>

#include "base/core/scoped_fd.h"
#include "base/files/file_path.h"
#include "base/time/time.h"

namespace base {

using PlatformFile = int;

// One open file, closed when the object goes. Used by one sequence at a time, and only where
// blocking is allowed. Every call that a signal interrupts is repeated.
//
// Reads, writes and seeks report failure as -1 or nothing and leave the reason in errno, which
// `GetLastFileError` translates.
class File {
 public:
  enum Error : int32_t {
    FILE_OK = 0,
    FILE_ERROR_FAILED = -1,
    FILE_ERROR_IN_USE = -2,
    FILE_ERROR_EXISTS = -3,
    FILE_ERROR_NOT_FOUND = -4,
    FILE_ERROR_ACCESS_DENIED = -5,
    FILE_ERROR_TOO_MANY_OPENED = -6,
    FILE_ERROR_NO_MEMORY = -7,
    FILE_ERROR_NO_SPACE = -8,
    FILE_ERROR_NOT_A_DIRECTORY = -9,
    FILE_ERROR_INVALID_OPERATION = -10,
    FILE_ERROR_SECURITY = -11,
    FILE_ERROR_ABORT = -12,
    FILE_ERROR_NOT_A_FILE = -13,
    FILE_ERROR_NOT_EMPTY = -14,
    FILE_ERROR_INVALID_URL = -15,
    FILE_ERROR_IO = -16,
  };

  // How to open. Exactly one of the first five says what becomes of a file that exists or does
  // not; where several are given, truncation wins over creation and both win over opening.
  enum Flags : uint32_t {
    FLAG_OPEN = 1 << 0,            // An existing file only.
    FLAG_CREATE = 1 << 1,          // A new file only; a link in its place counts as existing.
    FLAG_OPEN_ALWAYS = 1 << 2,     // The existing file or a new one, but not through a broken link.
    FLAG_CREATE_ALWAYS = 1 << 3,   // An empty file, whatever was there.
    FLAG_OPEN_TRUNCATED = 1 << 4,  // An existing file, emptied.
    FLAG_READ = 1 << 5,
    FLAG_WRITE = 1 << 6,
    FLAG_APPEND = 1 << 7,            // Writes go to the end, also those that name an offset.
    FLAG_ASYNC = 1 << 10,            // Only remembered.
    FLAG_DELETE_ON_CLOSE = 1 << 13,  // The name goes at once, the content when the file is closed.
    FLAG_WRITE_ATTRIBUTES = 1 << 14,
    FLAG_TERMINAL_DEVICE = 1 << 16,
    FLAG_NO_FOLLOW = 1 << 22,  // Fails when the path is a symbolic link.
  };

  enum Whence { FROM_BEGIN = SEEK_SET, FROM_CURRENT = SEEK_CUR, FROM_END = SEEK_END };

  struct Info {
    int64_t size = 0;
    bool is_directory = false;
    bool is_symbolic_link = false;
    Time last_modified;
    Time last_accessed;
    // Where the file system does not record it: when the file's attributes last changed.
    Time creation_time;

    // That record never has the creation time.
    static Info FromStat(const struct stat& stat);
    // Looks at `name` below the directory that the descriptor `parent` stands for, or at the
    // descriptor's own file when `name` is empty.
    bool Read(int parent, const char* name);
  };

  // No file; the error is FILE_ERROR_FAILED.
  File() = default;
  // No file because of `error`.
  explicit File(Error error) : error_(error) {}
  // See `Initialize`.
  File(const FilePath& path, uint32_t flags) { Initialize(path, flags); }
  // Both take an open file over.
  explicit File(ScopedFD fd, bool async = false)
      : fd_(std::move(fd)), error_(FILE_OK), async_(async) {}
  explicit File(PlatformFile fd) : File(ScopedFD(fd)) {}

  // The source keeps no file.
  File(File&& other) noexcept = default;
  File& operator=(File&& other) noexcept;

  // Opens or creates `path`, in place of the file held before. New files get mode 0600. The
  // outcome is in `IsValid`, `error_details` and `created`. A path with ".." in it is refused.
  // Flags that ask for no way of opening or for no access end the process.
  void Initialize(const FilePath& path, uint32_t flags);

  bool IsValid() const { return fd_.is_valid(); }
  // The outcome of the last `Initialize`.
  Error error_details() const { return error_; }
  // Whether `Initialize` made the file. Of several processes that open it at the same time with
  // FLAG_OPEN_ALWAYS, one gets true.
  bool created() const { return created_; }
  bool async() const { return async_; }

  PlatformFile GetPlatformFile() const { return fd_.get(); }
  // Gives the descriptor away.
  [[nodiscard]] PlatformFile TakePlatformFile() { return fd_.release(); }
  void Close();

  // The new position.
  int64_t Seek(Whence whence, int64_t offset);

  // How many bytes were transferred: fewer than asked for only at the end of the file or after a
  // failure that followed some success.
  int ReadAtCurrentPos(char* data, int size);
  int Write(int64_t offset, const char* data, int size);
  int WriteAtCurrentPos(const char* data, int size);

  // The same for bytes, of which there are fewer than 2^31.
  std::optional<size_t> ReadAtCurrentPos(std::span<uint8_t> data);
  std::optional<size_t> WriteAtCurrentPos(std::span<const uint8_t> data);
  // Whether everything was transferred.
  bool ReadAtCurrentPosAndCheck(std::span<uint8_t> data);
  bool WriteAndCheck(int64_t offset, std::span<const uint8_t> data);
  bool WriteAtCurrentPosAndCheck(std::span<const uint8_t> data);

  // The size in bytes, or -1.
  int64_t GetLength() const;
  // Cuts the file off or lengthens it with zeroes.
  bool SetLength(int64_t length);
  bool GetInfo(Info* info) const;
  bool SetTimes(Time last_accessed, Time last_modified);
  // Returns once the content has reached the disk. True also where the file system has no such
  // operation, as some have none for directories: there is nothing more to be done.
  bool Flush();

  // The system calls of the same names, on paths and descriptors: 0, or -1 with errno set. `Lstat`
  // looks at a link itself.
  static int Stat(const FilePath& path, struct stat* info);
  static int Lstat(const FilePath& path, struct stat* info);
  static int Fstat(int fd, struct stat* info);

  static Error OSErrorToFileError(int error_number);
  // What errno says now.
  static Error GetLastFileError();
  // "FILE_ERROR_NOT_FOUND" and so on. Any number that is no error ends the process.
  static std::string_view ErrorToString(Error error);

 private:
  ScopedFD fd_;
  // Kept only while file operations are traced.
  FilePath path_;
  Error error_ = FILE_ERROR_FAILED;
  bool created_ = false;
  bool async_ = false;
};

}  // namespace base

#endif  // BASE_FILES_FILE_H_
