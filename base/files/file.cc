/*
 * Wraps a POSIX file descriptor. `Initialize` translates the flags into one mode for open and
 * stores the descriptor only once the file is open; reads, writes and the like then use that
 * descriptor. Transfers end up in `TransferAll`, which joins partial ones, and the span overloads
 * convert their arguments and results for the pointer overloads. An `Operation` on the stack marks
 * system calls as blocking and traces them for as long as it lives.
 */
#include "base/files/file.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <limits>

#include "base/core/scoped_blocking_call.h"
#include "base/core/trace_event.h"

namespace base {
namespace {

constexpr char kTraceCategory[] = "disabled-by-default-file";

// A scope around an operation on the file system. Tells the thread pool that this thread may block,
// and adds the operation to the trace.
class Operation {
 public:
  Operation(const Location& from_here, const char* name, const FilePath& path, int64_t size = 0)
      : blocking_call_(from_here, BlockingType::kMayBlock),
        slice_(kTraceCategory, name, "path", path.value(), "size", size) {}

 private:
  const ScopedBlockingCall blocking_call_;
  const ScopedTraceSlice slice_;
};

int AccessMode(uint32_t flags) {
  const bool writes = flags & (File::FLAG_WRITE | File::FLAG_APPEND);
  // FLAG_APPEND counts as writing even without FLAG_WRITE: alone it gives O_WRONLY, and with
  // FLAG_READ it gives O_RDWR.
  if (writes) return flags & File::FLAG_READ ? O_RDWR : O_WRONLY;
  // FLAG_WRITE_ATTRIBUTES or FLAG_OPEN_ALWAYS without an access flag is accepted, and opens the
  // file for reading only.
  CHECK(flags & (File::FLAG_READ | File::FLAG_WRITE_ATTRIBUTES | File::FLAG_OPEN_ALWAYS));
  return O_RDONLY;
}

int CreationMode(uint32_t flags) {
  if (flags & File::FLAG_OPEN_TRUNCATED) return O_TRUNC;
  if (flags & File::FLAG_CREATE_ALWAYS) return O_CREAT | O_TRUNC;
  if (flags & File::FLAG_CREATE) return O_CREAT | O_EXCL;
  CHECK(flags & (File::FLAG_OPEN | File::FLAG_OPEN_ALWAYS));
  // FLAG_OPEN_ALWAYS adds nothing here, because the first attempt in `OpenOrCreate` must not
  // create a file.
  return 0;
}

int OpenMode(uint32_t flags) {
  int mode = O_CLOEXEC | AccessMode(flags) | CreationMode(flags);
  if (flags & File::FLAG_APPEND) mode |= O_APPEND;
  // The terminal must not become the controlling terminal of the process, and opening it must not
  // wait for a connection. O_NONBLOCK stays set, so a later read without input fails with EAGAIN
  // instead of waiting.
  if (flags & File::FLAG_TERMINAL_DEVICE) mode |= O_NOCTTY | O_NONBLOCK;
  if (flags & File::FLAG_NO_FOLLOW) mode |= O_NOFOLLOW;
  return mode;
}

int Open(const FilePath& path, int mode) {
  return TEMP_FAILURE_RETRY(open(path.value().c_str(), mode, 0600));
}

// Opens the file at `path`, or creates it and sets `*created`.
//
// First tries to open an existing file, then to create a new one. Both can fail if another process
// creates or deletes the file in between, so the function tries again. It gives up after some
// rounds, because both always fail if `path` is a symbolic link to a file that doesn't exist.
int OpenOrCreate(const FilePath& path, int mode, bool* created) {
  constexpr int kRounds = 8;
  int fd = -1;
  for (int round = 0; fd < 0 && round < kRounds; ++round) {
    fd = Open(path, mode);
    if (fd >= 0 || errno != ENOENT) break;
    // O_EXCL guarantees that a success here means a new file. Without it, `*created` could also
    // become true for a file that another process has just made.
    fd = Open(path, mode | O_CREAT | O_EXCL);
    *created = fd >= 0;
    if (fd < 0 && errno != EEXIST) break;
  }
  // For a symbolic link without a target, each round gets ENOENT and then EEXIST. After 8 rounds
  // the result is -1 with EEXIST, which `Initialize` reports as FILE_ERROR_EXISTS.
  return fd;
}

// Calls `transfer(done, rest)`, which reads or writes up to `rest` bytes after the first `done`,
// until all `size` bytes are done or a call makes no progress.
template <typename Transfer>
int TransferAll(int size, Transfer transfer) {
  if (size < 0) return -1;
  int done = 0;
  ssize_t last = 0;
  while (done < size) {
    last = TEMP_FAILURE_RETRY(transfer(done, size - done));
    if (last <= 0) break;
    done += static_cast<int>(last);
  }
  // Bytes that were transferred take precedence over a later error. With `size` 10, calls that
  // return 6 and then -1 give 6. The result is -1 only if the first call fails, and 0 at the end
  // of the file or if `size` is 0.
  return done > 0 ? done : static_cast<int>(last);
}

int SizeOf(std::span<const uint8_t> data) {
  CHECK(data.size() <= static_cast<size_t>(std::numeric_limits<int>::max()));
  return static_cast<int>(data.size());
}

std::optional<size_t> CountOrNothing(int result) {
  // Keeps 0 apart from a failure, so that callers can recognize the end of the file.
  if (result < 0) return std::nullopt;
  return static_cast<size_t>(result);
}

const char* AsChars(std::span<const uint8_t> data) {
  return reinterpret_cast<const char*>(data.data());
}

}  // namespace

File& File::operator=(File&& other) noexcept {
  // Closes the old file while `path_` still names it, so that the trace shows the right path. The
  // assignment to `fd_` would close it too, but without an `Operation`.
  Close();
  fd_ = std::move(other.fd_);
  path_ = other.path_;
  // `other` keeps its own error, which may still be FILE_OK. Only `IsValid` shows that it no
  // longer holds a file.
  error_ = other.error_;
  created_ = other.created_;
  async_ = other.async_;
  return *this;
}

void File::Initialize(const FilePath& path, uint32_t flags) {
  Close();
  created_ = false;
  if (path.ReferencesParent()) {
    // Sets errno as well, for callers that use `GetLastFileError` instead of `error_details`.
    errno = EACCES;
    error_ = FILE_ERROR_ACCESS_DENIED;
    return;
  }
  if (TraceCategoryEnabled(kTraceCategory)) path_ = path;
  const Operation operation(FROM_HERE, "File::Initialize", path_);

  const int mode = OpenMode(flags);
  ScopedFD fd(flags & FLAG_OPEN_ALWAYS ? OpenOrCreate(path, mode, &created_) : Open(path, mode));
  if (!fd.is_valid()) {
    // Has to come right after the attempt to open, before another call can change errno.
    error_ = GetLastFileError();
    return;
  }
  if (flags & (FLAG_CREATE | FLAG_CREATE_ALWAYS)) created_ = true;
  if (flags & FLAG_DELETE_ON_CLOSE) unlink(path.value().c_str());
  async_ = flags & FLAG_ASYNC;
  error_ = FILE_OK;
  fd_ = std::move(fd);
}

void File::Close() {
  // `Initialize` and the move assignment call this even if no file is open.
  if (!IsValid()) return;
  const Operation operation(FROM_HERE, "File::Close", path_);
  fd_.reset();
}

int64_t File::Seek(Whence whence, int64_t offset) {
  const Operation operation(FROM_HERE, "File::Seek", path_, offset);
  // The enumerators of `Whence` equal the SEEK constants, so no translation is needed. In a file
  // of 100 bytes, FROM_END with -10 leads to position 90.
  return lseek(fd_.get(), offset, whence);
}

int File::ReadAtCurrentPos(char* data, int size) {
  const Operation operation(FROM_HERE, "File::ReadAtCurrentPos", path_, size);
  return TransferAll(size, [&](int done, int rest) { return read(fd_.get(), data + done, rest); });
}

int File::Write(int64_t offset, const char* data, int size) {
  const int status = fcntl(fd_.get(), F_GETFL);
  // Linux ignores the offset of pwrite if the descriptor has O_APPEND, so this appends openly. The
  // descriptor itself is asked, because it may have been passed to the constructor without any
  // flags. A failed fcntl returns -1, in which the O_APPEND bit is set too, hence the check of the
  // sign.
  if (status >= 0 && (status & O_APPEND)) return WriteAtCurrentPos(data, size);
  // Keeps `offset + done` from overflowing. `done` is at most `size - 1`, so with `size` 4 the
  // highest offset allowed is the maximum minus 3.
  if (size > 0 && offset > std::numeric_limits<int64_t>::max() - (size - 1)) return -1;
  const Operation operation(FROM_HERE, "File::Write", path_, size);
  return TransferAll(size, [&](int done, int rest) {
    // pwrite leaves the current position unchanged, unlike the append case above.
    return pwrite(fd_.get(), data + done, rest, offset + done);
  });
}

int File::WriteAtCurrentPos(const char* data, int size) {
  const Operation operation(FROM_HERE, "File::WriteAtCurrentPos", path_, size);
  return TransferAll(size, [&](int done, int rest) { return write(fd_.get(), data + done, rest); });
}

std::optional<size_t> File::ReadAtCurrentPos(std::span<uint8_t> data) {
  return CountOrNothing(ReadAtCurrentPos(reinterpret_cast<char*>(data.data()), SizeOf(data)));
}

std::optional<size_t> File::WriteAtCurrentPos(std::span<const uint8_t> data) {
  return CountOrNothing(WriteAtCurrentPos(AsChars(data), SizeOf(data)));
}

bool File::ReadAtCurrentPosAndCheck(std::span<uint8_t> data) {
  // An empty optional equals no number, so a failure gives false even for an empty span.
  return ReadAtCurrentPos(data) == data.size();
}

bool File::WriteAndCheck(int64_t offset, std::span<const uint8_t> data) {
  const int size = SizeOf(data);
  return Write(offset, AsChars(data), size) == size;
}

bool File::WriteAtCurrentPosAndCheck(std::span<const uint8_t> data) {
  return WriteAtCurrentPos(data) == data.size();
}

int64_t File::GetLength() const {
  // Has only a trace slice, because `GetInfo` announces the blocking call itself.
  const ScopedTraceSlice slice(kTraceCategory, "File::GetLength", "path", path_.value(), "size", 0);
  Info info;
  return GetInfo(&info) ? info.size : -1;
}

bool File::SetLength(int64_t length) {
  const Operation operation(FROM_HERE, "File::SetLength", path_, length);
  // Doesn't move the current position. After the file has shrunk, a write at the old position
  // leaves a gap that reads as zeros.
  return TEMP_FAILURE_RETRY(ftruncate(fd_.get(), length)) == 0;
}

bool File::GetInfo(Info* info) const {
  const Operation operation(FROM_HERE, "File::GetInfo", path_);
  return info->Read(fd_.get(), "");
}

bool File::SetTimes(Time last_accessed, Time last_modified) {
  const Operation operation(FROM_HERE, "File::SetTimes", path_);
  // futimes expects the access time first. A timeval counts microseconds, so finer parts of the
  // times are lost.
  const timeval times[] = {last_accessed.ToTimeVal(), last_modified.ToTimeVal()};
  return futimes(fd_.get(), times) == 0;
}

bool File::Flush() {
  const Operation operation(FROM_HERE, "File::Flush", path_);
  return TEMP_FAILURE_RETRY(fsync(fd_.get())) == 0 || errno == EINVAL;
}

File::Info File::Info::FromStat(const struct stat& stat) {
  const auto to_time = [](const timespec& time) {
    return Time::FromFileTime(time.tv_sec, time.tv_nsec);
  };
  return {.size = stat.st_size,
          .is_directory = S_ISDIR(stat.st_mode),
          .is_symbolic_link = S_ISLNK(stat.st_mode),
          .last_modified = to_time(stat.st_mtim),
          .last_accessed = to_time(stat.st_atim),
          .creation_time = to_time(stat.st_ctim)};
}

bool File::Info::Read(int parent, const char* name) {
  struct statx stat;
  // Follows `name` if it is a symbolic link, so the result describes the target. On failure the
  // object keeps its old values.
  if (statx(parent, name, AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &stat) != 0) return false;
  const auto to_time = [](const statx_timestamp& time) {
    return Time::FromFileTime(time.tv_sec, time.tv_nsec);
  };
  // Asking for the birth time doesn't guarantee it: the returned mask says whether the file system
  // supplied one.
  const bool knows_birth = stat.stx_mask & STATX_BTIME;
  *this = {.size = static_cast<int64_t>(stat.stx_size),
           .is_directory = S_ISDIR(stat.stx_mode),
           .is_symbolic_link = S_ISLNK(stat.stx_mode),
           .last_modified = to_time(stat.stx_mtime),
           .last_accessed = to_time(stat.stx_atime),
           .creation_time = to_time(knows_birth ? stat.stx_btime : stat.stx_ctime)};
  return true;
}

int File::Stat(const FilePath& path, struct stat* info) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return stat(path.value().c_str(), info);
}

int File::Lstat(const FilePath& path, struct stat* info) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return lstat(path.value().c_str(), info);
}

int File::Fstat(int fd, struct stat* info) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return fstat(fd, info);
}

File::Error File::OSErrorToFileError(int error_number) {
  switch (error_number) {
    case EACCES:
    case EISDIR:
    case EROFS:
    case EPERM:
      return FILE_ERROR_ACCESS_DENIED;
    case EBUSY:
    case ETXTBSY:
      return FILE_ERROR_IN_USE;
    case EEXIST:
      return FILE_ERROR_EXISTS;
    case EMFILE:
    case ENFILE:
      return FILE_ERROR_TOO_MANY_OPENED;
    case ENOENT:
      return FILE_ERROR_NOT_FOUND;
    case ENOMEM:
      return FILE_ERROR_NO_MEMORY;
    case ENOSPC:
      return FILE_ERROR_NO_SPACE;
    case ENOTDIR:
      return FILE_ERROR_NOT_A_DIRECTORY;
    case EIO:
      return FILE_ERROR_IO;
    default:
      // Also reached for 0, which therefore doesn't become FILE_OK, and for ELOOP, the error when
      // FLAG_NO_FOLLOW meets a symbolic link.
      return FILE_ERROR_FAILED;
  }
}

File::Error File::GetLastFileError() { return OSErrorToFileError(errno); }

std::string_view File::ErrorToString(Error error) {
  constexpr std::string_view kNames[] = {
      "FILE_OK",
      "FILE_ERROR_FAILED",
      "FILE_ERROR_IN_USE",
      "FILE_ERROR_EXISTS",
      "FILE_ERROR_NOT_FOUND",
      "FILE_ERROR_ACCESS_DENIED",
      "FILE_ERROR_TOO_MANY_OPENED",
      "FILE_ERROR_NO_MEMORY",
      "FILE_ERROR_NO_SPACE",
      "FILE_ERROR_NOT_A_DIRECTORY",
      "FILE_ERROR_INVALID_OPERATION",
      "FILE_ERROR_SECURITY",
      "FILE_ERROR_ABORT",
      "FILE_ERROR_NOT_A_FILE",
      "FILE_ERROR_NOT_EMPTY",
      "FILE_ERROR_INVALID_URL",
      "FILE_ERROR_IO",
  };
  CHECK(error <= FILE_OK && error >= FILE_ERROR_IO);
  // The names must stand in the order of the enumerators, since the negated value is the index:
  // FILE_ERROR_NOT_FOUND is -4 and selects `kNames[4]`. A new last error also needs a new lower
  // bound in the check.
  return kNames[-error];
}

}  // namespace base
