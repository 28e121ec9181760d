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

// Runs functions that open files on untrusted file systems, and gives up if they take too long. The
// file system of an application or of a home directory may never respond: it may lie on a file
// server that is gone, or a user's program may serve it (FUSE). So each function runs on a thread
// of its own, and the caller waits for that thread only for a limited time:
//
//   const std::optional<uid_t> owner = InspectWithTimeout(path, [](const base::FilePath& path) {
//     const std::optional<TreeEntry> entry = WalkTo(path);
//     return entry ? std::optional(entry->owner) : std::nullopt;
//   });
//
// The function returns a std::optional. If it fails, it returns std::nullopt and sets errno, and
// the caller gets both. If it takes too long, the caller gets std::nullopt, and errno is ETIMEDOUT.
// Then the caller should go on with what it knew before. While the function is still running,
// further calls for the same path usually fail with ETIMEDOUT at once. Each kind of failure at a
// path is logged once an hour.
//
// The function may still run when its caller has long returned. So it must own what it uses, and
// must not post tasks. Its thread has a file descriptor table of its own, and can't use the
// descriptors of other threads.
//
// When the process ends, the thread normally ends as well. But a user's program that serves a file
// system can block the thread so that not even SIGKILL ends it, and then the process can't end
// either. At least such processes don't pile up: before a thread inspects a path or works there, it
// waits until no other process does the same.
//
// The functions below block, but may be called on any thread.
namespace updater {

// Calls `look`, which opens and reads something at `path`. In the first call, `look` has five
// seconds. The more time such calls have taken in this process, the less time the next one has, but
// always at least 200 milliseconds.
template <typename Look>
auto InspectWithTimeout(const base::FilePath& path, Look look);

// Sets the time that the next call of `InspectWithTimeout` has, instead of five seconds.
void SetInspectionTimeoutForTests(base::TimeDelta timeout);

// Calls `work`, which may take as long as `timeout`. First checks, as `InspectWithTimeout` does,
// that the file system responds at all.
template <typename Work>
auto RunWithTimeout(const base::FilePath& path, base::TimeDelta timeout, Work work);

// Implements `InspectWithTimeout` and `RunWithTimeout`. For `InspectWithTimeout`, `timeout` is
// std::nullopt. `work` returns 0 or an errno value. This function returns the result of `work`, or
// ETIMEDOUT if `work` takes too long.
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
