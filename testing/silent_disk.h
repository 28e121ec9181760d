#ifndef TESTING_SILENT_DISK_H_
#define TESTING_SILENT_DISK_H_

#include <sys/types.h>

#include <string>
#include <thread>

#include "base/core/scoped_fd.h"
#include "base/files/file_path.h"

namespace testing {

// Mounts a file system that doesn't respond, so a process that accesses it blocks. The destructor
// unmounts the file system, and then the waiting processes get an error. The mount belongs to
// `user`, but all files in it seem to belong to root: the program behind a FUSE file system can
// name any owner.
class SilentDisk {
 public:
  enum class Requests {
    kIgnored,  // A waiting process can be killed, as with a network disk whose server is gone.
    kTaken,    // A waiting process can't even be killed. A malicious user's program can cause this.
    // The file system contains a file under every name, and everybody can open it. But only the
    // thread that has opened a file can close it. If another process receives the file descriptor
    // and closes it, that process blocks and can't be killed. If data was written to the file, a
    // process blocks even when it discards a message that contains the descriptor.
    kAllButClosing,
  };

  SilentDisk(const base::FilePath& directory, Requests requests, uid_t user = 65534);
  SilentDisk(const SilentDisk&) = delete;
  SilentDisk& operator=(const SilentDisk&) = delete;
  ~SilentDisk();

  // Returns false if this process may not mount file systems. Also returns false in builds with the
  // address sanitizer: at the end of a process, this sanitizer searches for leaks, and would wait
  // for threads that hang.
  bool is_mounted() const { return is_mounted_; }

 private:
  const std::string path_;
  const base::ScopedFD requests_;
  const bool is_mounted_;
  std::thread taker_;
};

}  // namespace testing

#endif  // TESTING_SILENT_DISK_H_
