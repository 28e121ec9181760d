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

// Lists the content of a directory, or of a whole tree of directories:
//
//   FileEnumerator entries(cache, /*recursive=*/false, FileEnumerator::FILES, "*.old");
//   for (FilePath path = entries.Next(); !path.empty(); path = entries.Next()) ...
//
// The directory itself isn't listed. All entries of a directory are listed before the content of
// its subdirectories, in no particular order. Directories that can't be read are skipped, and so
// are entries that have been deleted in the meantime. The calls may block. An object may be used by
// one sequence at a time.
class FileEnumerator {
 public:
  enum FileType : int {
    FILES = 1,  // Everything except directories.
    DIRECTORIES = 2,
    // Lists everything, but reads only the names: `GetInfo` returns no other information, and
    // subdirectories aren't entered.
    NAMES_ONLY = 8,
    // Lists symbolic links as files, and doesn't follow them. Without this flag, a link counts as
    // the file or directory that it points to, and a directory is entered only once, even if
    // several links lead to it.
    SHOW_SYM_LINKS = 16,
  };

  class FileInfo {
   public:
    FileInfo(FilePath name, const struct stat& stat) : name_(std::move(name)), stat_(stat) {}

    const FilePath& GetName() const { return name_; }
    // All fields are zero with NAMES_ONLY.
    const struct stat& stat() const { return stat_; }
    bool IsDirectory() const { return S_ISDIR(stat_.st_mode); }
    // Returns the time in whole seconds.
    Time GetLastModifiedTime() const { return Time::FromFileTime(stat_.st_mtim.tv_sec, 0); }

   private:
    FilePath name_;
    struct stat stat_;
  };

  // `file_type` is a sum of `FileType`s. `pattern` is a shell pattern, such as "*.old", for the
  // names directly in `root`. In a subdirectory whose name matches, everything is listed.
  FileEnumerator(const FilePath& root, bool recursive, int file_type, std::string pattern = {});

  // Returns the path of the next entry, which begins with `root`, or the empty path at the end.
  FilePath Next();
  // Describes the entry that `Next` returned last. Ends the process if there is none.
  FileInfo GetInfo() const;

  // Returns whether something that exists has been skipped because it couldn't be read.
  bool missed_something() const { return missed_something_; }

  // Calls `function` with the path of each remaining entry.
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

  // The directory that was read last, its entries, and how many of them `Next` has returned.
  FilePath directory_;
  std::vector<FileInfo> entries_;
  size_t returned_ = 0;
};

}  // namespace base

#endif  // BASE_FILES_FILE_ENUMERATOR_H_
