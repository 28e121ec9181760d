#ifndef LUMET_UPDATER_BUNDLE_LOOK_H_
#define LUMET_UPDATER_BUNDLE_LOOK_H_

#include <errno.h>

#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

#include "base/files/file_path.h"

namespace updater {

// The part of `LookAt` that is the same for all answers: `look` returns an error, or 0.
int RunLook(const base::FilePath& path, std::function<int()> look);

// Has `look` find something out about the place of an application, or about somebody's home:
//
//   const std::optional<uid_t> owner = LookAt(path, [](const base::FilePath& path) {
//     const std::optional<TreeEntry> entry = WalkTo(path);
//     return entry ? std::optional(entry->owner) : std::nullopt;
//   });
//
// It answers an optional value: nothing, with the reason in errno, if it failed.
//
// The file system there may belong to a server that is gone, or to a user who never answers. So
// `look` runs on a thread of its own, for which nobody waits longer than five seconds, and less the
// more places there are already that don't answer. Such a place is then passed over at once, until
// it does answer. Then there is nothing, with ETIMEDOUT in errno, and what was known before should
// go on to count. Each kind of failure at a place is logged here, once in the life of this process.
//
// The thread has no other descriptors and may outlive everything but the process. So `look` owns
// what it uses, posts no tasks and logs nothing; see base/core/descriptor_table.h. When the process
// ends, it ends as well, unless the system has it wait for a user's program. Then that process
// can't go, but no other one joins it: they wait for its look before they take theirs.
//
// Blocks, but may be called on any thread.
template <typename Look>
auto LookAt(const base::FilePath& path, Look look) {
  using Answer = std::invoke_result_t<Look&, const base::FilePath&>;
  const auto answer = std::make_shared<Answer>();
  errno = RunLook(path, [answer, path, look = std::move(look)] {
    *answer = look(path);
    return *answer ? 0 : errno;
  });
  return errno == 0 ? std::move(*answer) : Answer();
}

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_LOOK_H_
