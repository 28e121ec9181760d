#ifndef LUMET_UPDATER_BUNDLE_STAGED_BUNDLE_H_
#define LUMET_UPDATER_BUNDLE_STAGED_BUNDLE_H_

#include <optional>
#include <string>

#include "base/files/file.h"
#include "base/files/file_path.h"
#include "lumet/updater/bundle/tree_entry.h"

namespace updater {

// Replaces a bundle, which is a directory such as "A.app", by a copy of another one:
//
//   StagedBundle bundle;
//   return bundle.CopyFrom(source, destination, world_readable) && bundle.PutInPlace();
//
// At every moment, the whole old or the whole new bundle is at the destination, even if the process
// is killed or the power fails. There is one exception: some file systems can't exchange two
// directories. There, the bundle is missing or incomplete for a short time. If the process is
// killed just then, `FinishInterruptedReplacement`, or the next `CopyFrom` to the same folder, puts
// the old or the new bundle there.
//
// The copy is made in a private directory beside the destination (staging_directory.h). The parent
// directory of the destination may belong to another user: this class opens it with `WalkTo`, and
// uses only file descriptors from then on.
//
// If root replaces a bundle that another user can move, the new bundle belongs to the owner of the
// old one. If there was no bundle, or if it was root's, the new one belongs to the owner of the
// parent directory.
//
// All functions block.
class StagedBundle {
 public:
  StagedBundle() = default;
  StagedBundle(const StagedBundle&) = delete;
  StagedBundle& operator=(const StagedBundle&) = delete;
  // Deletes the private directory that `CopyFrom` has created. It contains the old bundle if
  // `PutInPlace` has succeeded, and the unused copy otherwise. If something is mounted in the old
  // bundle, the private directory stays, and its path is logged.
  ~StagedBundle();

  // Copies the directory `source`, as `CopyDir` does, into a new private directory beside
  // `destination`. `PutInPlace` then moves the copy to `destination`. The parent directory of
  // `destination` must exist. Also deletes the private directories that killed processes have left
  // in this parent directory more than a day ago. Must be called only once.
  bool CopyFrom(const base::FilePath& source, const base::FilePath& destination,
                bool world_readable);

  // Returns the path of the copy in the private directory. The caller can change the copy there
  // until it calls `PutInPlace`.
  base::FilePath path() const;

  // Moves the copy to the destination, in the place of the old bundle if there is one. Returns
  // false, and leaves everything as it was, if the destination is a link or a file. Also returns
  // false if the change can't be written to the disk. Then a loss of power may bring the old bundle
  // back.
  bool PutInPlace();

  // Returns the errno value of the failure if `CopyFrom` or `PutInPlace` has failed. Returns 0
  // otherwise.
  int failure() const { return failure_; }

 private:
  bool Replace(const TreeEntry& old);
  bool GiveToUser(const TreeEntry* old) const;
  bool ReplaceInSteps(const TreeEntry& old);
  bool MoveCopy(unsigned flags);

  base::File parent_;
  base::FilePath destination_;
  std::string name_;
  bool is_fixed_ = false;  // Whether only root can move or replace what is in the parent directory.
  base::File staging_;
  std::string staging_name_;
  bool is_copied_ = false;
  int failure_ = 0;
};

// If a process was killed while it replaced the bundle at `path`, makes sure that the whole old or
// the whole new bundle is there. Also deletes the staging directories that killed processes have
// left beside the bundle more than a day ago. Blocks.
//
// Returns std::nullopt if the parent directory can't be opened, and otherwise true. The result is a
// std::optional, so that `RunWithTimeout` can call this function.
std::optional<bool> FinishInterruptedReplacement(const base::FilePath& path);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_STAGED_BUNDLE_H_
