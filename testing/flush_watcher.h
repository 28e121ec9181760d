#ifndef TESTING_FLUSH_WATCHER_H_
#define TESTING_FLUSH_WATCHER_H_

#include <errno.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <string>

// Shows a test what is flushed to the disk, and lets it make that fail. It takes the place of the C
// library's functions, so only one source of a test program includes it.
namespace testing {

// While it lives, `on_flush` gets the path that each flushed file has at that moment, and says
// whether the flush succeeds. A whole file system is flushed by one of its files, and all of them
// by an empty path.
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
