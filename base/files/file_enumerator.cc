/*
 * Walks a directory, or a tree of them, one directory at a time. `Next` hands out buffered entries
 * and, when they run out, has `ReadDirectory` refill the buffer from a stack of pending
 * directories. `AddEntry` filters by type and pushes the subdirectories to be entered later. A
 * failure to read doesn't end the walk.
 */
#include "base/files/file_enumerator.h"

#include <errno.h>
#include <fcntl.h>
#include <fnmatch.h>

#include "base/core/check.h"
#include "base/core/scoped_blocking_call.h"
#include "base/files/directory_reader.h"

namespace base {

FileEnumerator::FileEnumerator(const FilePath& root, bool recursive, int file_type,
                               std::string pattern)
    : recursive_(recursive),
      file_type_(file_type & NAMES_ONLY ? file_type | FILES | DIRECTORIES : file_type),
      pattern_(std::move(pattern)),
      pending_directories_({root}) {
  struct stat info;
  // A link that leads back to the root is then listed, but not entered again.
  if (recursive && !(file_type & SHOW_SYM_LINKS) && stat(root.value().c_str(), &info) == 0)
    visited_directories_.emplace(info.st_dev, info.st_ino);
}

FilePath FileEnumerator::Next() {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  // This is a loop because a directory may add no entries while others are still pending.
  while (returned_ == entries_.size()) {
    entries_.clear();
    returned_ = 0;
    if (pending_directories_.empty()) return FilePath();
    ReadDirectory();
  }
  return directory_.Append(entries_[returned_++].GetName());
}

FileEnumerator::FileInfo FileEnumerator::GetInfo() const {
  CHECK(returned_ > 0);
  return entries_[returned_ - 1];
}

void FileEnumerator::ReadDirectory() {
  directory_ = pending_directories_.back().StripTrailingSeparators();
  pending_directories_.pop_back();
  DirectoryReader names(AT_FDCWD, directory_.value().c_str(), /*follows_link=*/true);
  if (!names.IsValid()) return NoteFailure();
  while (const char* name = names.Next()) {
    if (pattern_.empty() || fnmatch(pattern_.c_str(), name, FNM_NOESCAPE) == 0)
      AddEntry(names.fd(), name);
  }
  if (errno != 0) NoteFailure();
  // The root is read first, so the pattern has done its work.
  pattern_.clear();
}

void FileEnumerator::AddEntry(int directory, const char* name) {
  struct stat info = {};
  if (!(file_type_ & NAMES_ONLY)) {
    const int flags = file_type_ & SHOW_SYM_LINKS ? AT_SYMLINK_NOFOLLOW : 0;
    if (fstatat(directory, name, &info, flags) != 0) return NoteFailure();
    const bool is_directory = S_ISDIR(info.st_mode);
    // This comes before the check of the type, so that subdirectories are entered even if only
    // files are listed.
    if (is_directory && recursive_ &&
        (file_type_ & SHOW_SYM_LINKS ||
         visited_directories_.emplace(info.st_dev, info.st_ino).second))
      pending_directories_.push_back(directory_.Append(name));
    if (!(file_type_ & (is_directory ? DIRECTORIES : FILES))) return;
  }
  entries_.emplace_back(FilePath(name), info);
}

void FileEnumerator::NoteFailure() {
  // A link whose target doesn't exist also gives ENOENT, and so doesn't count as missed.
  if (errno != ENOENT && errno != ENOTDIR) missed_something_ = true;
}

}  // namespace base
