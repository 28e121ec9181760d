#ifndef BASE_FILES_FILE_ENUMERATOR_H_
#define BASE_FILES_FILE_ENUMERATOR_H_

#include <sys/stat.h>

#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/files/file_path.h"
#include "base/time/time.h"

namespace base {

// Lists what is in a directory, or in a whole tree of directories:
//
//   FileEnumerator entries(cache, /*recursive=*/false, FileEnumerator::FILES, "*.old");
//   for (FilePath path = entries.Next(); !path.empty(); path = entries.Next()) ...
//
// The root itself is never listed. The entries of one directory come together and in no particular
// order, before what is in its subdirectories. Unreadable directories, and entries that are gone
// by the time they are looked at, are skipped. Blocks. Used by one sequence at a time.
class FileEnumerator {
 public:
  enum FileType : int {
    FILES = 1,  // Everything that is no directory.
    DIRECTORIES = 2,
    // Everything, without looking at the entries: `GetInfo` knows only names, and there is no
    // recursion.
    NAMES_ONLY = 8,
    // Links are listed as files and never followed. Otherwise they count as what they point to, and
    // each directory is entered only once, however many links lead there.
    SHOW_SYM_LINKS = 16,
  };

  class FileInfo {
   public:
    FileInfo(FilePath name, const struct stat& stat) : name_(std::move(name)), stat_(stat) {}

    const FilePath& GetName() const { return name_; }
    // All zero with NAMES_ONLY.
    const struct stat& stat() const { return stat_; }
    bool IsDirectory() const { return S_ISDIR(stat_.st_mode); }
    // In whole seconds.
    Time GetLastModifiedTime() const { return Time::FromFileTime(stat_.st_mtim.tv_sec, 0); }

   private:
    FilePath name_;
    struct stat stat_;
  };

  // `file_type` is a sum of `FileType`s. A shell pattern selects among the names directly in the
  // root; below a subdirectory that matches, everything is listed.
  FileEnumerator(const FilePath& root, bool recursive, int file_type, std::string pattern = {});

  // The next entry's whole path, or the empty path at the end.
  FilePath Next();
  // About the entry that `Next` returned last. If there is none, the process ends.
  FileInfo GetInfo() const;

  // Whether something that exists has been skipped so far, since it couldn't be read.
  bool missed_something() const { return missed_something_; }

  // Calls `function` with every path that is left.
  template <typename Function>
  void ForEach(Function function) {
    for (FilePath path = Next(); !path.empty(); path = Next()) function(path);
  }

 private:
  using DirectoryId = std::pair<dev_t, ino_t>;

  void ReadDirectory();
  void AddEntry(int directory, const char* name);
  void NoteFailure();

  const bool recursive_;
  const int file_type_;
  std::string pattern_;
  std::vector<FilePath> pending_directories_;
  std::set<DirectoryId> visited_directories_;
  bool missed_something_ = false;

  // The directory that was read last, and how many of its entries were returned.
  FilePath directory_;
  std::vector<FileInfo> entries_;
  size_t returned_ = 0;
};

}  // namespace base

#endif  // BASE_FILES_FILE_ENUMERATOR_H_
