/*
 * Makes a change to an application wait until this process holds the application's lock, and lets
 * the installers of one engine update share that lock. `Take` queues a change, and `TryAll` runs
 * again and again, asking `Try` about each waiting change until there is a lock or an error. For
 * the engine, `ForEngine` returns a callback that posts back to the sequence it was made on, where
 * `TakeForEngine` queues the change and `OnLockForEngine` passes the answer on. `in_engine_` keeps
 * that answer until `OnItemChanged` sees the update end.
 */
#include "lumet/updater/configurator/app_locks.h"

#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/task/thread_pool.h"
#include "base/threading/thread_restrictions.h"
#include "lumet/updater/state/installed_app.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

using update_client::ComponentStatus;
using update_client::ServiceError;

// The pause between two attempts to take a lock. `AppLocks` has to poll: nothing notifies it when
// the installers of a killed background process have exited and their locks have become free.
constexpr base::TimeDelta kPause = base::Milliseconds(100);

// Returns `lock`, or an error if the application has been deleted, or if its disk can't be reached
// any more. Blocks.
AppLocks::LockOrError KeepLockIfAppIsThere(const std::string& app_id, const base::FilePath& place,
                                           AppLocks::LockOrError lock) {
  // No result from `LookForApp` is treated like a deleted application: the lock isn't passed on,
  // and the caller gets kCancelled. With an empty path there is nothing to look for.
  const std::optional<AppSight> app = place.empty() ? AppSight() : LookForApp(place);
  if (app && !app->is_gone) return lock;
  LOG(WARNING) << "Not installing " << app_id << ": it has been deleted or can't be reached";
  return Categorize(ServiceError::kCancelled);
}

}  // namespace

AppLocks::AppLocks(UpdaterScope scope, base::scoped_refptr<PersistedData> data,
                   base::TimeDelta patience)
    : scope_(scope), data_(std::move(data)), patience_(patience) {}

AppLocks::~AppLocks() = default;

void AppLocks::Take(Change change, Callback callback) {
  waiting_.push_back({std::move(change), base::TimeTicks::Now() + patience_, std::move(callback)});
  ScheduleTry(base::TimeDelta());
}

// The registered version is read when the callback is made, not when an installer asks for the
// lock. `Try` and `OnLockForEngine` compare it with the version they find under the lock, and so
// notice what another installer did in between. The callback itself only posts, so `AppLocks` is
// used on its own sequence.
Installer::TakeLockCallback AppLocks::ForEngine(const std::string& app_id, bool heeds_cancel,
                                                bool needs_app) {
  const auto post = [runner = base::SequencedTaskRunner::GetCurrentDefault(),
                     locks = weak_factory_.GetWeakPtr(),
                     registered = data_->GetProductVersion(app_id), heeds_cancel, needs_app](
                        AppInstallInfo app, base::OnceCallback<void(Installer::AppOrError)> go_on) {
    Change change = {.app_id = app.app_id, .registered = registered, .heeds_cancel = heeds_cancel};
    runner->PostTask(FROM_HERE, base::BindOnce(&AppLocks::TakeForEngine, locks, std::move(change),
                                               needs_app, std::move(app), std::move(go_on)));
  };
  return base::BindRepeating(post);
}

void AppLocks::TakeForEngine(Change change, bool needs_app, AppInstallInfo app,
                             base::OnceCallback<void(Installer::AppOrError)> go_on) {
  // Creates an entry if there is none. If `next` is invalid, `Try` doesn't compare versions.
  const auto& [next, lock] = in_engine_[change.app_id];
  const base::Version registered = change.registered;
  // An earlier request during the same update has already been answered, perhaps with an error.
  // That answer is used again, and nothing is queued.
  if (lock) return OnLockForEngine(registered, std::move(app), std::move(go_on), *lock);
  change.next = next;
  Callback on_lock = base::BindOnce(&AppLocks::OnLockForEngine, weak_factory_.GetWeakPtr(),
                                    registered, std::move(app), std::move(go_on));
  // An application with the version 0.0.0.0 hasn't been installed yet, so nothing has to be there.
  if (needs_app && registered > base::Version(kNullVersion)) {
    on_lock = base::BindOnce(&AppLocks::LookForLockedApp, weak_factory_.GetWeakPtr(), change.app_id,
                             std::move(on_lock));
  }
  Take(std::move(change), std::move(on_lock));
}

// Looks for the application on the thread pool, since its disk can take seconds to respond, or may
// never do so.
void AppLocks::LookForLockedApp(const std::string& app_id, Callback callback, LockOrError lock) {
  if (!lock.has_value()) return std::move(callback).Run(std::move(lock));
  // The task owns the lock while it looks, so the lock stays held meanwhile. The reply comes back
  // to this sequence.
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, {base::MayBlock()},
      base::BindOnce(&KeepLockIfAppIsThere, app_id, data_->GetExistenceCheckerPath(app_id),
                     std::move(lock)),
      std::move(callback));
}

void AppLocks::OnLockForEngine(const base::Version& registered, AppInstallInfo app,
                               base::OnceCallback<void(Installer::AppOrError)> go_on,
                               LockOrError lock) {
  // May be called only once, since it moves `go_on` away.
  const auto answer = [&](Installer::AppOrError result) {
    base::ThreadPool::PostTask(FROM_HERE, update_client::kInstallerTaskTraits,
                               base::BindOnce(std::move(go_on), std::move(result)));
  };
  // Keeps a share of the lock beyond the life of `app`, so that it stays held between two
  // installers of one update.
  in_engine_[app.app_id].lock = lock;
  if (!lock.has_value()) return answer(lock.error());
  app.lock = lock.value();
  const base::Version version = data_->GetProductVersion(app.app_id);
  // Another installer may have finished during the wait. If 1.0 was registered and 2.0 is there
  // now, an update to 3.0 goes on, but with 2.0 in `app.version`.
  if (version != registered) app.version = version;
  app.existence_checker_path = data_->GetExistenceCheckerPath(app.app_id);
  answer(std::move(app));
}

void AppLocks::OnItemChanged(const update_client::ZnxUpdateItem& item) {
  // Has to arrive before the installer asks for the lock. Otherwise `TakeForEngine` has no next
  // version to hand to `Try`.
  if (item.state == ComponentStatus::kUpdating) in_engine_[item.id].next = item.next_version;
  if (item.state == ComponentStatus::kUpdated || item.state == ComponentStatus::kUpToDate ||
      item.state == ComponentStatus::kUpdateError) {
    in_engine_.erase(item.id);
  }
}

// Only sets a mark. The callback gets its error from the next `TryAll`, not from within this call.
void AppLocks::Cancel(const std::string& app_id) {
  for (Waiting& waiting : waiting_) {
    if (waiting.change.heeds_cancel && update_client::IsSameAppId(waiting.change.app_id, app_id))
      waiting.is_cancelled = true;
  }
}

// Doesn't refuse everything: at the next try, a change whose lock is free can still get it, and
// only one that would have to wait longer is cancelled.
void AppLocks::StopWaiting() { has_stopped_waiting_ = true; }

void AppLocks::ScheduleTry(base::TimeDelta pause) {
  next_try_.Start(FROM_HERE, pause, base::BindOnce(&AppLocks::TryAll, base::Unretained(this)));
}

// Runs the callbacks after the loop, since they may change `waiting_` (by calling `Take`) or
// destroy this object.
void AppLocks::TryAll() {
  std::vector<base::OnceClosure> answers;
  for (auto next = waiting_.begin(); next != waiting_.end();) {
    std::optional<LockOrError> lock = Try(*next);
    if (!lock) {
      ++next;
      continue;
    }
    // The callback moves into the closure before `erase` destroys the element that held it.
    answers.push_back(base::BindOnce(std::move(next->callback), std::move(*lock)));
    next = waiting_.erase(next);
  }
  // Comes before the answers, because one of them may destroy this object.
  if (!waiting_.empty()) ScheduleTry(kPause);
  for (base::OnceClosure& answer : answers) std::move(answer).Run();
}

// Returns std::nullopt if the change has to go on waiting, and otherwise the lock or the error
// that ends the wait.
std::optional<AppLocks::LockOrError> AppLocks::Try(Waiting& waiting) const {
  const Change& change = waiting.change;
  const auto refuse = [&](const char* why, const update_client::CategorizedError& error) {
    LOG(WARNING) << "Not installing " << change.app_id << ": " << why;
    return error;
  };
  // Checked before the lock is tried, so a cancelled change doesn't go ahead even if the lock is
  // free.
  if (waiting.is_cancelled) return refuse("cancelled", Categorize(ServiceError::kCancelled));
  const base::ScopedAllowBlocking allow_blocking;
  const std::shared_ptr<const AppLock> lock = AppLock::TryTake(scope_, change.app_id);
  if (!lock) {
    if (has_stopped_waiting_)
      return refuse("this background process has to exit", Categorize(ServiceError::kCancelled));
    // Checked only after a failed attempt. So a free lock is granted even past the deadline, and a
    // `patience_` of zero still allows one attempt.
    if (base::TimeTicks::Now() >= waiting.deadline) {
      return refuse("another installer of this application doesn't end",
                    MakeInstallFailure(kInstallerTimedOut).error);
    }
    if (!std::exchange(waiting.has_been_logged, true))
      VLOG(1) << change.app_id << " has to wait for another installer of it.";
    return std::nullopt;
  }
  // Read only under the lock, since the version may have changed during the wait. With 1.0
  // registered and 3.0 as `next`, finding 4.0 is refused, because the update would be a step back;
  // finding 2.0 or 3.0 isn't.
  const base::Version version = data_->GetProductVersion(change.app_id);
  if (version != change.registered && change.next.IsValid() && version > change.next)
    return refuse("a newer version came meanwhile", Categorize(ServiceError::kCancelled));
  return lock;
}

}  // namespace updater
