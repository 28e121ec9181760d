#ifndef LUMET_UPDATER_BUNDLE_STAGED_BUNDLE_H_
#define LUMET_UPDATER_BUNDLE_STAGED_BUNDLE_H_

#include <optional>
#include <string>

#include "base/files/file.h"
#include "base/files/file_path.h"
#include "lumet/updater/bundle/tree_entry.h"

namespace updater {

// Replaces a bundle so that its path leads to the whole old or the whole new one at every moment,
// also when the process is killed or the power fails:
//
//   StagedBundle bundle;
//   return bundle.CopyFrom(source, destination, world_readable) && bundle.PutInPlace();
//
// Some file systems can't exchange two names. There the old bundle first makes room, and for that
// moment the path leads nowhere; if the process is killed just then, `FinishInterruptedReplacement`
// or the next `CopyFrom` beside it puts the old one back, or the new one where the old one can't be
// moved.
//
// The copy waits in a private directory beside the destination. Everything is done by descriptors,
// and the way there is that of `WalkTo`, so the destination's parent may belong to another user.
// Where not only root can move the old bundle, the new one belongs to the same user. If that was
// root, or there was none, it belongs to the parent's owner. All of it blocks.
class StagedBundle {
 public:
  StagedBundle() = default;
  StagedBundle(const StagedBundle&) = delete;
  StagedBundle& operator=(const StagedBundle&) = delete;
  // Deletes the private directory: with the old bundle, or with the copy that wasn't put in place.
  // What is mounted in the old bundle is left untouched. The directory then stays, and the log says
  // where.
  ~StagedBundle();

  // Copies the directory `source` as `CopyDir` does. The parent of `destination` must exist; what
  // killed processes left there more than a day ago is deleted. Called once.
  bool CopyFrom(const base::FilePath& source, const base::FilePath& destination,
                bool world_readable);

  // Leads this process to the copy, for last changes between the two steps.
  base::FilePath path() const;

  // Has the copy take the place of the directory at the destination, or of nothing. Fails, and the
  // old bundle stays, where the destination is a link or a file. Fails as well if the disk doesn't
  // take the change: then a loss of power may bring the old bundle back.
  bool PutInPlace();

  // Why one of these two has failed, as an errno value; 0 if neither has.
  int failure() const { return failure_; }

 private:
  bool Replace(const TreeEntry& old);
  bool GiveToUser(const TreeEntry* old) const;
  bool ReplaceInSteps(const TreeEntry& old);
  bool MoveCopy(unsigned flags);

  base::File parent_;
  base::FilePath destination_;
  std::string name_;
  bool is_fixed_ = false;  // Only root can move what is there.
  base::File staging_;
  std::string staging_name_;
  bool is_copied_ = false;
  int failure_ = 0;
};

// Has a whole bundle at `path` again, if a process was killed while it was to be replaced, and
// deletes what killed processes left beside it more than a day ago. True if the place can be
// reached. Blocks: `RunWithTimeout` can call it.
std::optional<bool> FinishInterruptedReplacement(const base::FilePath& path);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_STAGED_BUNDLE_H_
