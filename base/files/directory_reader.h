#ifndef BASE_FILES_DIRECTORY_READER_H_
#define BASE_FILES_DIRECTORY_READER_H_

#include <dirent.h>

#include <memory>

namespace base {

// Lists the names in one directory, which is opened relative to the file descriptor of another
// directory. Use this class if other users could replace a part of the directory's path by a
// symbolic link at any moment. Otherwise use `FileEnumerator`. The destructor leaves errno
// unchanged.
class DirectoryReader {
 public:
  // Opens the directory `name` in the directory with the file descriptor `parent`, which may be
  // AT_FDCWD. If `name` is a symbolic link, fails unless `follows_link` is true.
  DirectoryReader(int parent, const char* name, bool follows_link);

  // Returns false, with the reason in errno, if the directory couldn't be opened.
  bool IsValid() const { return stream_ != nullptr; }
  // The file descriptor of the directory. It leads to the same directory even after that has been
  // renamed.
  int fd() const { return dirfd(stream_.get()); }

  // Returns the next name, which stays valid until the next call. Leaves out "." and "..". Returns
  // null at the end of the directory, and also after an error. errno is 0 at the end, and otherwise
  // has the reason for the error.
  const char* Next();

 private:
  struct Close {
    void operator()(DIR* stream) const;
  };
  std::unique_ptr<DIR, Close> stream_;
};

// Deletes the file or directory `name` in the directory with the file descriptor `parent`. Works
// like `DeletePathRecursively`.
bool DeleteRecursivelyAt(int parent, const char* name);

}  // namespace base

#endif  // BASE_FILES_DIRECTORY_READER_H_
