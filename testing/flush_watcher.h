#ifndef TESTING_FLUSH_WATCHER_H_
#define TESTING_FLUSH_WATCHER_H_

#include <errno.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <string>

// Lets a test observe which files are flushed to the disk, and make flushes fail. This header
// replaces `fsync` and similar functions of the C library, so only one source file of a test
// program may include it.
namespace testing {

// While the object exists, `on_flush` is called before each flush. If it returns false, the flush
// fails. `path` is the current path of the file that was passed to `fsync`, `fdatasync` or
// `syncfs`. For `sync`, `path` is empty.
class FlushWatcher {
 public:
  explicit FlushWatcher(std::function<bool(const std::string& path)> on_flush)
      : on_flush_(std::move(on_flush)) {
    current_ = this;
  }
  FlushWatcher(const FlushWatcher&) = delete;
  FlushWatcher& operator=(const FlushWatcher&) = delete;
  ~FlushWatcher() { current_ = nullptr; }

  static int Flush(long system_call, int fd) {
    std::error_code error;
    const std::string link = "/proc/thread-self/fd/" + std::to_string(fd);
    if (!current_ || current_->on_flush_(std::filesystem::read_symlink(link, error)))
      return static_cast<int>(syscall(system_call, fd));
    errno = EIO;
    return -1;
  }

 private:
  static inline FlushWatcher* current_ = nullptr;
  const std::function<bool(const std::string& path)> on_flush_;
};

}  // namespace testing

extern "C" int fsync(int fd) { return testing::FlushWatcher::Flush(SYS_fsync, fd); }
extern "C" int fdatasync(int fd) { return testing::FlushWatcher::Flush(SYS_fdatasync, fd); }
extern "C" int syncfs(int fd) noexcept { return testing::FlushWatcher::Flush(SYS_syncfs, fd); }
extern "C" void sync() noexcept { testing::FlushWatcher::Flush(SYS_sync, -1); }

#endif  // TESTING_FLUSH_WATCHER_H_
