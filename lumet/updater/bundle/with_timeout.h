#ifndef LUMET_UPDATER_BUNDLE_WITH_TIMEOUT_H_
#define LUMET_UPDATER_BUNDLE_WITH_TIMEOUT_H_

#include <errno.h>

#include <functional>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

#include "base/core/time_delta.h"
#include "base/files/file_path.h"

// The file system of an application or of a home may belong to a server that is gone, or to a user
// who never answers. So whatever is done there is done aside, on a thread for which nobody waits
// for ever:
//
//   const std::optional<uid_t> owner = InspectWithTimeout(path, [](const base::FilePath& path) {
//     const std::optional<TreeEntry> entry = WalkTo(path);
//     return entry ? std::optional(entry->owner) : std::nullopt;
//   });
//
// The function answers an optional value: nothing, with the reason in errno, if it failed. If it
// doesn't answer in time there is nothing either, with ETIMEDOUT in errno, and what was known
// before should go on to count. From then on the place is passed over at once, until it answers.
// Each kind of failure at a place is logged once an hour.
//
// The thread has no descriptors but its own, and may outlive everything but the process. So the
// function owns what it uses and posts no tasks. When the process ends, the thread ends as well,
// unless the system has it wait for a user's program. Then that process can't go, but no other one
// joins it: they wait for its thread before they do the same at that place.
//
// These block, but may be called on any thread.
namespace updater {

// For a look. It has five seconds, and less the longer others have taken in this process: two
// hundred milliseconds at least.
template <typename Look>
auto InspectWithTimeout(const base::FilePath& path, Look look);

// In place of those five seconds. What others have taken so far no longer counts.
void SetInspectionTimeoutForTests(base::TimeDelta timeout);

// For work that may take as long as `timeout`, where a look finds something that answers.
template <typename Work>
auto RunWithTimeout(const base::FilePath& path, base::TimeDelta timeout, Work work);

// What they have in common. `work` answers an error, or 0.
int RunOnOwnThread(const base::FilePath& path, std::optional<base::TimeDelta> timeout,
                   std::function<int()> work);

template <typename Work>
auto GetResultWithTimeout(const base::FilePath& path, std::optional<base::TimeDelta> timeout,
                          Work work) {
  using Answer = std::invoke_result_t<Work&, const base::FilePath&>;
  const auto answer = std::make_shared<Answer>();
  errno = RunOnOwnThread(path, timeout, [answer, path, work = std::move(work)] {
    *answer = work(path);
    return *answer ? 0 : errno;
  });
  return errno == 0 ? std::move(*answer) : Answer();
}

template <typename Look>
auto InspectWithTimeout(const base::FilePath& path, Look look) {
  return GetResultWithTimeout(path, std::nullopt, std::move(look));
}

template <typename Work>
auto RunWithTimeout(const base::FilePath& path, base::TimeDelta timeout, Work work) {
  return GetResultWithTimeout(path, timeout, std::move(work));
}

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_WITH_TIMEOUT_H_
