#ifndef TESTING_SILENT_DISK_H_
#define TESTING_SILENT_DISK_H_

#include <sys/types.h>

#include <string>
#include <thread>

#include "base/core/scoped_fd.h"
#include "base/files/file_path.h"

namespace testing {

// Mounts a file system on a directory that doesn't answer, until the object goes. Whoever waits for
// it then gets an error. It says that everything in it is root's, whoever's program serves it.
class SilentDisk {
 public:
  enum class Requests {
    kIgnored,  // A signal that kills ends the waiting, as with the disk of a server that is gone.
    kTaken,    // Nothing ends it. So does a user's program that means harm.
    // Any name is a file that everybody can open, but that only the thread which has opened it can
    // close. Nothing ends the waiting of others. If somebody has written to the file, they wait
    // even when they drop a message in which it came.
    kAllButClosing,
  };

  SilentDisk(const base::FilePath& directory, Requests requests, uid_t user = 65534);
  SilentDisk(const SilentDisk&) = delete;
  SilentDisk& operator=(const SilentDisk&) = delete;
  ~SilentDisk();

  // False for users who may not mount, and under the address sanitizer: its search for leaks, at a
  // process's end, waits for all threads.
  bool is_mounted() const { return is_mounted_; }

 private:
  const std::string path_;
  const base::ScopedFD requests_;
  const bool is_mounted_;
  std::thread taker_;
};

}  // namespace testing

#endif  // TESTING_SILENT_DISK_H_
