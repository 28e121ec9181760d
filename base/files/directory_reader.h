#ifndef BASE_FILES_DIRECTORY_READER_H_
#define BASE_FILES_DIRECTORY_READER_H_

#include <dirent.h>

#include <memory>

namespace base {

// The names in one directory, for code that works by descriptors because others may change the
// paths. All other code uses FileEnumerator. errno survives the closing.
class DirectoryReader {
 public:
  // Opens the directory `name` below the directory that the descriptor `parent` stands for, which
  // may be AT_FDCWD. Unless `follows_link`, a symbolic link is no directory.
  DirectoryReader(int parent, const char* name, bool follows_link);

  // False, with the reason in errno, when the directory could not be opened.
  bool IsValid() const { return stream_ != nullptr; }
  // Stands for the directory, so that its entries are found even if it is renamed or replaced.
  int fd() const { return dirfd(stream_.get()); }

  // The next name, "." and ".." left out; valid until the next call. Null at the end, with errno 0,
  // and after a failure.
  const char* Next();

 private:
  struct Close {
    void operator()(DIR* stream) const;
  };
  std::unique_ptr<DIR, Close> stream_;
};

// `DeletePathRecursively` for the entry `name` of the directory that `parent` stands for.
bool DeleteRecursivelyAt(int parent, const char* name);

}  // namespace base

#endif  // BASE_FILES_DIRECTORY_READER_H_
