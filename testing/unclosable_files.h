#ifndef TESTING_UNCLOSABLE_FILES_H_
#define TESTING_UNCLOSABLE_FILES_H_

#include <string>
#include <thread>

#include "base/core/scoped_fd.h"

namespace testing {

// A hostile user's file system: any name in it is a file that everybody can open, and that only the
// thread that has opened it can close. Others wait for ever, and no signal ends that. If the user
// has written to the file and not closed that descriptor, they also wait when all they do is to
// drop a message with another one in it.
//
// When this object goes, all who wait are released. Until then, whoever uses such files can't end.
class UnclosableFiles {
 public:
  UnclosableFiles();
  UnclosableFiles(const UnclosableFiles&) = delete;
  UnclosableFiles& operator=(const UnclosableFiles&) = delete;
  ~UnclosableFiles();

  // False for users who may not mount.
  bool are_mounted() const { return are_mounted_; }
  std::string path() const { return directory_ + "/file"; }

 private:
  void Serve();

  std::string directory_;
  base::ScopedFD requests_;
  bool are_mounted_ = false;
  std::thread server_;
};

}  // namespace testing

#endif  // TESTING_UNCLOSABLE_FILES_H_
