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

// One open file. The destructor closes it. An object may be used by one sequence at a time, and
// only where blocking is allowed. Calls that a signal interrupts are repeated.
//
// Reads, writes and seeks return -1 or std::nullopt on failure. The reason is then in errno, which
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

  // How `Initialize` opens a file. One of the first five flags is required. It says what happens if
  // the file exists, and if it doesn't. If several are given, FLAG_OPEN_TRUNCATED wins over
  // FLAG_CREATE_ALWAYS, and both win over FLAG_CREATE.
  enum Flags : uint32_t {
    FLAG_OPEN = 1 << 0,            // Fails if there is no file.
    FLAG_CREATE = 1 << 1,          // Fails if there is a file or a symbolic link.
    FLAG_OPEN_ALWAYS = 1 << 2,     // Opens the file, or creates it if there is none.
    FLAG_CREATE_ALWAYS = 1 << 3,   // Creates the file, or empties an existing one.
    FLAG_OPEN_TRUNCATED = 1 << 4,  // Empties an existing file, otherwise fails.
    FLAG_READ = 1 << 5,
    FLAG_WRITE = 1 << 6,
    FLAG_APPEND = 1 << 7,            // Writes always go to the end of the file.
    FLAG_ASYNC = 1 << 10,            // Has no effect, but is remembered.
    FLAG_DELETE_ON_CLOSE = 1 << 13,  // Deletes the name at once, the content on closing.
    FLAG_WRITE_ATTRIBUTES = 1 << 14,
    FLAG_TERMINAL_DEVICE = 1 << 16,
    FLAG_NO_FOLLOW = 1 << 22,  // Fails if the path is a symbolic link.
  };

  enum Whence { FROM_BEGIN = SEEK_SET, FROM_CURRENT = SEEK_CUR, FROM_END = SEEK_END };

  struct Info {
    int64_t size = 0;
    bool is_directory = false;
    bool is_symbolic_link = false;
    Time last_modified;
    Time last_accessed;
    // The time at which the file was created. Some file systems don't record this time. Then this
    // is the time at which the file's attributes last changed.
    Time creation_time;

    // `stat` has no creation time, so `creation_time` becomes the time at which the file's
    // attributes last changed.
    static Info FromStat(const struct stat& stat);
    // Reads the attributes of the file `name` in the directory with the file descriptor `parent`.
    // If `name` is empty, reads those of `parent` itself. Returns whether that worked.
    bool Read(int parent, const char* name);
  };

  // Creates an object without a file, whose error is FILE_ERROR_FAILED.
  File() = default;
  // Creates an object without a file, whose error is `error`.
  explicit File(Error error) : error_(error) {}
  File(const FilePath& path, uint32_t flags) { Initialize(path, flags); }
  // Take ownership of a file descriptor.
  explicit File(ScopedFD fd, bool async = false)
      : fd_(std::move(fd)), error_(FILE_OK), async_(async) {}
  explicit File(PlatformFile fd) : File(ScopedFD(fd)) {}

  // `other` holds no file afterwards.
  File(File&& other) noexcept = default;
  File& operator=(File&& other) noexcept;

  // Opens or creates the file at `path`, and closes the file that the object held before. New files
  // get mode 0600. Afterwards `IsValid`, `error_details` and `created` tell the result. Fails if a
  // component of the path is "..".
  //
  // `flags` must say how to open the file and what for, as in `FLAG_OPEN | FLAG_READ`. Otherwise
  // the process ends.
  void Initialize(const FilePath& path, uint32_t flags);

  bool IsValid() const { return fd_.is_valid(); }
  // The result of the last `Initialize`.
  Error error_details() const { return error_; }
  // Returns whether `Initialize` created the file, or emptied it because of FLAG_CREATE_ALWAYS. If
  // several processes open a new file with FLAG_OPEN_ALWAYS at the same time, this is true in only
  // one of them.
  bool created() const { return created_; }
  bool async() const { return async_; }

  PlatformFile GetPlatformFile() const { return fd_.get(); }
  // Releases the descriptor. The caller has to close it.
  [[nodiscard]] PlatformFile TakePlatformFile() { return fd_.release(); }
  void Close();

  // Returns the new position.
  int64_t Seek(Whence whence, int64_t offset);

  // Return the number of bytes that were read or written. It is smaller than `size` only at the end
  // of the file, or if an error occurred after some bytes.
  int ReadAtCurrentPos(char* data, int size);
  int Write(int64_t offset, const char* data, int size);
  int WriteAtCurrentPos(const char* data, int size);

  // Read or write a span, which must have fewer than 2^31 bytes. Return the number of bytes that
  // were read or written.
  std::optional<size_t> ReadAtCurrentPos(std::span<uint8_t> data);
  std::optional<size_t> WriteAtCurrentPos(std::span<const uint8_t> data);
  // Return whether the whole span was read or written.
  bool ReadAtCurrentPosAndCheck(std::span<uint8_t> data);
  bool WriteAndCheck(int64_t offset, std::span<const uint8_t> data);
  bool WriteAtCurrentPosAndCheck(std::span<const uint8_t> data);

  // Returns the size in bytes, or -1.
  int64_t GetLength() const;
  // Truncates the file, or extends it with zero bytes.
  bool SetLength(int64_t length);
  bool GetInfo(Info* info) const;
  bool SetTimes(Time last_accessed, Time last_modified);
  // Waits until the content is on the disk (fsync). Also returns true if the file system can't
  // flush this kind of file. For example, some file systems can't flush directories.
  bool Flush();

  // Call the system functions of the same names, which return 0, or -1 with the reason in errno.
  // Only `Lstat` doesn't follow a symbolic link.
  static int Stat(const FilePath& path, struct stat* info);
  static int Lstat(const FilePath& path, struct stat* info);
  static int Fstat(int fd, struct stat* info);

  static Error OSErrorToFileError(int error_number);
  // Translates the current errno.
  static Error GetLastFileError();
  // Returns the name of the enumerator, such as "FILE_ERROR_NOT_FOUND". Ends the process if `error`
  // isn't one of the values above.
  static std::string_view ErrorToString(Error error);

 private:
  ScopedFD fd_;
  // The path of the file, which is only set while file operations are being traced.
  FilePath path_;
  Error error_ = FILE_ERROR_FAILED;
  bool created_ = false;
  bool async_ = false;
};

}  // namespace base

#endif  // BASE_FILES_FILE_H_
