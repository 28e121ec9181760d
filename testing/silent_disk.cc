/*
 * Mounts a FUSE file system and leaves some or all of its requests unanswered, so that processes
 * which use it block. The constructor opens the FUSE device, passes the descriptor to `mount`, and
 * starts a thread unless requests are to be ignored. In that thread, `Server` reads the requests
 * and decides which ones get an answer. The destructor has to unmount before it joins the thread,
 * because only the unmounting ends the thread's loop.
 */
#include "testing/silent_disk.h"

#include <errno.h>
#include <fcntl.h>
#include <linux/fuse.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <array>
#include <set>

namespace testing {
namespace {

#ifdef __SANITIZE_ADDRESS__
constexpr bool kMayHang = false;
#else
constexpr bool kMayHang = true;
#endif

// Mounts a FUSE file system, as `fusermount` would do it for a program of `user`.
bool Mount(const std::string& path, int requests, uid_t user) {
  const std::string id = std::to_string(user);
  // `rootmode` is octal and includes the type bits of a directory. `allow_other` admits users
  // other than `user`, whom FUSE would otherwise keep out.
  const std::string options = "fd=" + std::to_string(requests) + ",rootmode=40755,user_id=" + id +
                              ",group_id=" + id + ",allow_other";
  // The order of the conditions matters: `mount` isn't called if hanging is ruled out or the FUSE
  // device couldn't be opened.
  return kMayHang && requests >= 0 &&
         mount("silent", path.c_str(), "fuse", MS_NOSUID | MS_NODEV, options.c_str()) == 0;
}

// Node 1 is the root directory in FUSE. Every name that is looked up leads to this one file.
constexpr uint64_t kFile = 2;
// In seconds, so more than 11 days: the kernel caches names and attributes, and needn't ask for
// them again during a test.
constexpr uint64_t kForEver = 1'000'000;

fuse_attr AttributesOf(uint64_t node) {
  return {.ino = node, .mode = node == kFile ? S_IFREG | 0666u : S_IFDIR | 0755u, .nlink = 1};
}

class Server {
 public:
  Server(int requests, bool has_files) : requests_(requests), has_files_(has_files) {}

  // Reads requests until the file system is unmounted.
  void Run() {
    // Each `read` delivers one whole request, and fails if the buffer is too small for it. 128 KiB
    // is far more than the 4096 bytes of data that a write may carry.
    std::array<char, 1 << 17> buffer;
    ssize_t size;
    // `read` fails with ENOENT if the kernel has withdrawn the request in the meantime.
    while ((size = read(requests_, buffer.data(), buffer.size())) > 0 || errno == ENOENT ||
           errno == EINTR) {
      if (size <= 0) continue;
      fuse_in_header request;
      memcpy(&request, buffer.data(), sizeof(request));
      // The kernel sends other requests only after FUSE_INIT has been answered.
      if (request.opcode == FUSE_INIT) {
        // With the write-back cache, written data first stays in the kernel and `write` succeeds.
        // The data arrives later as FUSE_WRITE, which is never answered, so whoever has to wait
        // for it blocks.
        Answer(request, fuse_init_out{.major = FUSE_KERNEL_VERSION,
                                      .minor = FUSE_KERNEL_MINOR_VERSION,
                                      .flags = FUSE_WRITEBACK_CACHE,
                                      .max_write = 4096});
      } else if (has_files_) {
        ServeFile(request);
      }
    }
  }

 private:
  void ServeFile(const fuse_in_header& request) {
    switch (request.opcode) {
      case FUSE_LOOKUP:
        return Answer(request, fuse_entry_out{.nodeid = kFile,
                                              .entry_valid = kForEver,
                                              .attr_valid = kForEver,
                                              .attr = AttributesOf(kFile)});
      case FUSE_GETATTR:
        return Answer(request,
                      fuse_attr_out{.attr_valid = kForEver, .attr = AttributesOf(request.nodeid)});
      case FUSE_STATFS:
        return Answer(request, fuse_statfs_out{});
      case FUSE_OPEN:
        openers_.insert(request.pid);
        return Answer(request, fuse_open_out{});
      case FUSE_FLUSH:
        // The kernel sends FUSE_FLUSH whenever a descriptor is closed, and the closing thread
        // waits for the answer. Only threads that have opened a file get one.
        if (openers_.contains(request.pid)) AnswerWith(request, 0, nullptr, 0);
        return;
      // The protocol expects no answer to the two FORGET requests. It does expect one to
      // FUSE_WRITE, and withholding it makes the writer's data stay pending.
      case FUSE_WRITE:
      case FUSE_FORGET:
      case FUSE_BATCH_FORGET:
        return;
      default:
        // An error is also an answer, so other operations fail or fall back at once instead of
        // blocking.
        return AnswerWith(request, -ENOSYS, nullptr, 0);
    }
  }

  template <typename Body>
  void Answer(const fuse_in_header& request, Body body) {
    AnswerWith(request, 0, &body, sizeof(body));
  }
  void AnswerWith(const fuse_in_header& request, int error, void* body, size_t size) {
    // The kernel accepts an answer only if `len` equals the number of bytes written, so header and
    // body go out in one `writev`. For FUSE_OPEN that is 16 + 16 = 32 bytes.
    fuse_out_header header = {.len = static_cast<uint32_t>(sizeof(header) + size),
                              .error = error,
                              .unique = request.unique};
    const iovec parts[] = {{&header, sizeof(header)}, {body, size}};
    (void)!writev(requests_, parts, 2);
  }

  const int requests_;
  const bool has_files_;
  // Only the thread in `Run` uses this set, so it needs no lock.
  std::set<uint32_t> openers_;
};

}  // namespace

SilentDisk::SilentDisk(const base::FilePath& directory, Requests requests, uid_t user)
    : path_(directory.value()),
      requests_(open("/dev/fuse", O_RDWR | O_CLOEXEC)),
      is_mounted_(Mount(path_, requests_.get(), user)) {
  if (!is_mounted_ || requests == Requests::kIgnored) return;
  taker_ = std::thread([this, has_files = requests == Requests::kAllButClosing] {
    Server(requests_.get(), has_files).Run();
  });
}

SilentDisk::~SilentDisk() {
  // MNT_FORCE aborts pending requests, which releases blocked processes and makes the `read` in
  // `Run` fail with ENODEV. MNT_DETACH removes the mount even while files in it are open.
  if (is_mounted_) umount2(path_.c_str(), MNT_FORCE | MNT_DETACH);
  if (taker_.joinable()) taker_.join();
}

}  // namespace testing
