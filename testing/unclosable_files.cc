/*
 * Implements a FUSE file system in which every name is an openable file, but only a thread that
 * has opened a file gets an answer when it closes one. The constructor creates a directory, mounts
 * the file system there and starts a thread, in which `Connection` reads requests and answers them
 * selectively. The destructor goes the other way: it unmounts, joins the thread and then removes
 * the directory.
 */
#include "testing/unclosable_files.h"

#include <errno.h>
#include <fcntl.h>
#include <linux/fuse.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <set>
#include <vector>

#include "base/core/check.h"

namespace testing {
namespace {

constexpr uint64_t kFile = 2;
constexpr uint64_t kForEver = 1'000'000;

fuse_attr AttributesOf(uint64_t node) {
  // Owner and group stay 0, so everything seems to belong to root, while the mode lets everybody
  // read and write.
  return {.ino = node, .mode = node == kFile ? S_IFREG | 0666u : S_IFDIR | 0777u, .nlink = 1};
}

class Connection {
 public:
  explicit Connection(int requests) : requests_(requests) {}

  // Until the file system is unmounted.
  void Serve() {
    std::vector<char> buffer(1 << 17);
    ssize_t size;
    // `errno` is only consulted after a failed `read`. ENODEV means that the file system is gone;
    // after other errors, such as EINTR or a withdrawn request, the loop reads again.
    while ((size = read(requests_, buffer.data(), buffer.size())) > 0 || errno != ENODEV)
      if (size > 0) Answer(buffer.data());
  }

 private:
  void Answer(const char* request) {
    fuse_in_header header;
    memcpy(&header, request, sizeof(header));
    switch (header.opcode) {
      case FUSE_INIT:
        // The write-back cache lets `write` succeed before this thread sees the data. The kernel
        // sends the data later, and then waits for an answer that `Answer` doesn't give.
        return Send(header, fuse_init_out{.major = FUSE_KERNEL_VERSION,
                                          .minor = FUSE_KERNEL_MINOR_VERSION,
                                          .flags = FUSE_WRITEBACK_CACHE,
                                          .max_write = 4096});
      case FUSE_LOOKUP:
        return Send(header, fuse_entry_out{.nodeid = kFile,
                                           .entry_valid = kForEver,
                                           .attr_valid = kForEver,
                                           .attr = AttributesOf(kFile)});
      case FUSE_GETATTR:
        return Send(header,
                    fuse_attr_out{.attr_valid = kForEver, .attr = AttributesOf(header.nodeid)});
      case FUSE_OPEN:
        openers_.insert(header.pid);
        return Send(header, fuse_open_out{});
      case FUSE_FLUSH:
        // Every close of a descriptor causes a flush. Without an answer, a thread that received
        // the descriptor from elsewhere remains in its `close`.
        if (openers_.contains(header.pid)) Send(header, 0);
        return;
      case FUSE_WRITE:
      case FUSE_FORGET:
      case FUSE_BATCH_FORGET:
        return;
      default:
        return Send(header, 0, -ENOSYS);
    }
  }

  template <typename T>
  void Send(const fuse_in_header& to, T body, int error = 0) {
    // An `int` as the body stands for no body at all: `Send(header, 0)` sends just the 16 bytes of
    // the header, with `len` 16.
    constexpr size_t kSize = std::is_same_v<T, int> ? 0 : sizeof(body);
    fuse_out_header header = {.len = sizeof(header) + kSize, .error = error, .unique = to.unique};
    const iovec parts[] = {{&header, sizeof(header)}, {&body, kSize}};
    (void)!writev(requests_, parts, 2);
  }

  const int requests_;
  std::set<uint32_t> openers_;
};

}  // namespace

UnclosableFiles::UnclosableFiles()
    : directory_(std::filesystem::temp_directory_path() / "unclosable.XXXXXX"),
      requests_(open("/dev/fuse", O_RDWR | O_CLOEXEC)) {
  // `mkdtemp` replaces the X characters in `directory_` itself, so this must come before the name
  // is used for the mount.
  CHECK(mkdtemp(directory_.data()) && chmod(directory_.c_str(), 0755) == 0);
  const std::string options = "fd=" + std::to_string(requests_.get()) +
                              ",rootmode=40777,user_id=65534,group_id=65534,allow_other";
  are_mounted_ = requests_.is_valid() && mount("unclosable", directory_.c_str(), "fuse",
                                               MS_NOSUID | MS_NODEV, options.c_str()) == 0;
  // The mount call doesn't wait for the answer to FUSE_INIT, so the thread can start after it.
  if (are_mounted_) server_ = std::thread([this] { Connection(requests_.get()).Serve(); });
}

UnclosableFiles::~UnclosableFiles() {
  if (are_mounted_) umount2(directory_.c_str(), MNT_FORCE | MNT_DETACH);
  // The thread uses `requests_`, which is closed only when the members are destroyed, after this
  // join.
  if (server_.joinable()) server_.join();
  // Works only after the unmounting, since a mount point can't be removed.
  rmdir(directory_.c_str());
}

}  // namespace testing
