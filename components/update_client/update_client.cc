/*
 * Turns each request into a task and decides when it starts. `RunTask` posts a task and records it
 * in `tasks_`, while `RunInTurn` puts it into `task_queue_` if another one is running. When a task
 * ends, `OnTaskComplete` passes on the result, forgets the task and starts the next waiting one as
 * soon as nothing runs. No lock guards these containers, so they may be used on the client's
 * sequence only. Changes of items come back from the engine through `NotifyObservers`.
 */
#include "components/update_client/update_client.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/places.h"
#include "base/functional/callback_helpers.h"
#include "base/observer_list/observer_list.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "components/update_client/downloads/url_fetcher_downloader.h"
#include "components/update_client/engine/tasks.h"
#include "components/update_client/engine/update_engine.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/files/retry_file_operation.h"
#include "components/update_client/model/app_id.h"
#include "components/update_client/model/post.h"

namespace update_client {
namespace {

void DeleteStaleDownloads(const std::string& product_id, base::Time since) {
  base::FilePath directory;
  if (!base::GetTempDir(&directory)) return;
  // Converts the point in time to an age: if `since` was three days ago, directories older than 72
  // hours are deleted. The pattern limits this to the product's own downloads.
  DeleteDirectoriesOlderThan(directory, base::StrCat({product_id, kDownloadDirectoryInfix, "*"}),
                             base::Time::Now() - since);
}

class UpdateClientImpl final : public UpdateClient {
 public:
  explicit UpdateClientImpl(base::scoped_refptr<Configurator> config) : config_(std::move(config)) {
    // The engine is created here and not in the initializer list, because `weak_factory_` is
    // declared last and doesn't exist before the body runs. The weak pointer avoids a reference
    // cycle, since the client owns the engine.
    engine_ = base::MakeRefCounted<UpdateEngine>(
        config_,
        base::BindRepeating(&UpdateClientImpl::NotifyObservers, weak_factory_.GetWeakPtr()));
  }

  void AddObserver(Observer* observer) override { observers_.AddObserver(observer); }
  void RemoveObserver(Observer* observer) override { observers_.RemoveObserver(observer); }

  base::RepeatingClosure Install(const std::string& id, ZnxDataCallback data_callback,
                                 ZnxStateChangeCallback state_callback, bool is_foreground,
                                 Callback done) override {
    // A waiting request counts too, so an application in a queued `Update` can't be installed at
    // the same time.
    if (IsUpdating(id)) {
      Post(base::BindOnce(std::move(done), UpdateClientError::kUpdateInProgress));
      return base::DoNothing();
    }
    const base::scoped_refptr<Task> task = base::MakeRefCounted<TaskUpdate>(
        engine_, UpdateRequest{.ids = {id}, .is_foreground = is_foreground, .is_install = true},
        std::move(data_callback), std::move(state_callback), Completion(std::move(done)));
    RunTask(task);
    return base::BindRepeating(&Task::Cancel, task);
  }

  void CheckForUpdate(const std::string& id, ZnxDataCallback data_callback,
                      ZnxStateChangeCallback state_callback, bool is_foreground,
                      UpdateServerType server_type, Callback done) override {
    RunInTurn(base::MakeRefCounted<TaskCheckForUpdate>(
        engine_,
        UpdateRequest{.ids = {id},
                      .is_foreground = is_foreground,
                      .is_update_check_only = true,
                      .server_type = server_type},
        std::move(data_callback), std::move(state_callback), Completion(std::move(done))));
  }

  void Update(const std::vector<std::string>& ids, ZnxDataCallback data_callback,
              ZnxStateChangeCallback state_callback, bool is_foreground,
              UpdateServerType server_type, Callback done) override {
    RunInTurn(base::MakeRefCounted<TaskUpdate>(
        engine_,
        UpdateRequest{.ids = ids, .is_foreground = is_foreground, .server_type = server_type},
        std::move(data_callback), std::move(state_callback), Completion(std::move(done))));
  }

  void SendPing(const ZnxComponent& component, PingParams params, Callback done) override {
    VLOG(2) << "SendPing";
    // Doesn't wait its turn, but is recorded in `tasks_` like the others. So a later `Update`
    // waits for the ping to end, and `CleanupStaleDownloads` deletes nothing until then.
    RunTask(base::MakeRefCounted<TaskSendPing>(engine_, component, std::move(params),
                                               Completion(std::move(done))));
  }

  bool GetUpdateState(const std::string& id, ZnxUpdateItem* item) const override {
    std::optional<ZnxUpdateItem> found = engine_->GetUpdateState(id);
    if (found) *item = std::move(*found);
    return found.has_value();
  }

  bool IsUpdating(const std::string& id) const override {
    const auto has_id = [&](const base::scoped_refptr<Task>& task) {
      return std::ranges::any_of(task->GetIds(),
                                 [&](const std::string& other) { return IsSameAppId(id, other); });
    };
    return std::ranges::any_of(tasks_, has_id) || std::ranges::any_of(task_queue_, has_id);
  }

  void Stop() override {
    is_stopped_ = true;
    // The queue is emptied before the first task is cancelled, so `OnTaskComplete` finds nothing
    // left to start.
    for (const base::scoped_refptr<Task>& task : std::exchange(task_queue_, {})) task->Cancel();
    for (const base::scoped_refptr<Task>& task : tasks_) task->Cancel();
  }

  void CleanupStaleDownloads(base::Time since, base::OnceClosure done) override {
    if (!tasks_.empty() || !task_queue_.empty()) {
      VLOG(2) << "CleanupStaleDownloads: skipping cleanup, tasks_: " << tasks_.size()
              << ", task_queue_: " << task_queue_.size();
      return Post(std::move(done));
    }
    base::ThreadPool::PostTaskAndReply(
        FROM_HERE, kFileTaskTraits,
        base::BindOnce(&DeleteStaleDownloads, config_->ProductId(), since), std::move(done));
  }

 private:
  // Each task keeps the client alive until its completion callback has run. So if `tasks_` isn't
  // empty here, a completion callback was destroyed without having run.
  ~UpdateClientImpl() override {
    CHECK(task_queue_.empty());
    if (tasks_.empty()) return;
    VLOG(2) << "~UpdateClientImpl: found tasks running";
    for (const base::scoped_refptr<Task>& task : tasks_)
      VLOG(2) << "task: " << task->GetName() << ", id: " << base::JoinString(task->GetIds(), ",");
  }

  // The callback holds a reference to the client, which holds the task, which holds the callback.
  // This cycle keeps the client alive, and ends when the callback has run and `OnTaskComplete` has
  // erased the task.
  Task::Callback Completion(Callback done) {
    return base::BindOnce(&UpdateClientImpl::OnTaskComplete, this, std::move(done));
  }

  void RunInTurn(base::scoped_refptr<Task> task) {
    // Looking at `tasks_` is enough, because tasks wait only while another one is running. If A
    // runs and B waits, C is queued behind B and can't overtake it.
    if (!tasks_.empty()) {
      if (!is_stopped_) return task_queue_.push_back(std::move(task));
      // After `Stop`, no waiting task is ever started. So this task is cancelled and run
      // immediately: it only reports `kUpdateCanceled`.
      task->Cancel();
    }
    RunTask(std::move(task));
  }

  void RunTask(base::scoped_refptr<Task> task) {
    VLOG(2) << "RunTask";
    // This must come before the next line, which moves `task` away and would leave a null pointer
    // to bind.
    Post(base::BindOnce(&Task::Run, task));
    tasks_.push_back(std::move(task));
  }

  void OnTaskComplete(Callback done, base::scoped_refptr<Task> task, UpdateClientError error) {
    // `done` is only posted here, so it runs after the task has been erased. It may therefore call
    // `Install` for the same application without getting `kUpdateInProgress`.
    Post(base::BindOnce(std::move(done), error));
    std::erase(tasks_, task);
    VLOG(2) << "OnTaskComplete: tasks_.empty(): " << tasks_.empty()
            << ", task_queue_.empty(): " << task_queue_.empty() << ", error: " << ToCode(error);
    // Installations and pings can run side by side, so the last of them to end starts the queue.
    // One waiting task is started, and the others wait for that one in turn.
    if (!tasks_.empty() || task_queue_.empty()) return;
    RunTask(std::move(task_queue_.front()));
    task_queue_.pop_front();
  }

  void NotifyObservers(const ZnxUpdateItem& item) {
    observers_.Notify(&Observer::OnItemChanged, item);
  }

  const base::scoped_refptr<Configurator> config_;
  base::scoped_refptr<UpdateEngine> engine_;
  std::vector<base::scoped_refptr<Task>> tasks_;  // Tasks that have started and aren't complete.
  std::deque<base::scoped_refptr<Task>> task_queue_;  // Stays empty after `Stop`.
  bool is_stopped_ = false;
  base::ObserverList<Observer> observers_;
  // Must stay the last member: it is destroyed first, which invalidates the engine's pointer
  // before `observers_` is gone.
  base::WeakPtrFactory<UpdateClientImpl> weak_factory_{this};
};

}  // namespace

base::scoped_refptr<UpdateClient> CreateUpdateClient(base::scoped_refptr<Configurator> config) {
  return base::MakeRefCounted<UpdateClientImpl>(std::move(config));
}

}  // namespace update_client
