#ifndef TESTING_SILENT_DISK_H_
#define TESTING_SILENT_DISK_H_

#include <sys/types.h>

#include <string>
#include <thread>

#include "base/core/scoped_fd.h"
#include "base/files/file_path.h"

namespace testing {

// Mounts a file system that doesn't respond: a process that accesses it blocks. The destructor
// unmounts it, and then the waiting processes get an error. All files in it seem to belong to root,
// whichever user's program serves them.
class SilentDisk {
 public:
  enum class Requests {
    kIgnored,  // A waiting process can be killed, as with a network disk whose server is gone.
    kTaken,    // A waiting process can't even be killed. A malicious user's program can cause this.
    // Every name is that of a file which everybody can open. Only the thread that has opened a file
    // can close it. Another process that has received the file's descriptor blocks when it closes
    // the file, and can't be killed. If the file has been written to, a process blocks even when it
    // discards a message that contains the descriptor.
    kAllButClosing,
  };

  SilentDisk(const base::FilePath& directory, Requests requests, uid_t user = 65534);
  SilentDisk(const SilentDisk&) = delete;
  SilentDisk& operator=(const SilentDisk&) = delete;
  ~SilentDisk();

  // Returns false if this process may not mount file systems, and in builds with the address
  // sanitizer. When a process exits, that sanitizer searches for leaks and waits for all threads,
  // also for those that hang.
  bool is_mounted() const { return is_mounted_; }

 private:
  const std::string path_;
  const base::ScopedFD requests_;
  const bool is_mounted_;
  std::thread taker_;
};

}  // namespace testing

#endif  // TESTING_SILENT_DISK_H_
