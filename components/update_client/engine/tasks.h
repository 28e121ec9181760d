#ifndef COMPONENTS_UPDATE_CLIENT_ENGINE_TASKS_H_
#define COMPONENTS_UPDATE_CLIENT_ENGINE_TASKS_H_

#include <string>
#include <string_view>
#include <vector>

#include "base/functional/callback.h"
#include "base/functional/callback_helpers.h"
#include "base/memory/ref_counted.h"
#include "components/update_client/engine/update_engine.h"

namespace update_client {

// Runs one operation of the `UpdateClient`, such as an update or a ping. A task can wait in a
// queue, and can be cancelled.
class Task : public base::RefCountedThreadSafe<Task> {
 public:
  // This callback is posted when the task has ended, at most once.
  using Callback = base::OnceCallback<void(base::scoped_refptr<Task>, UpdateClientError)>;

  // Starts the task. Called once, possibly after `Cancel`.
  virtual void Run() = 0;
  // May be called at any time.
  virtual void Cancel() = 0;
  virtual std::string_view GetName() const = 0;
  const std::vector<std::string>& GetIds() const { return ids_; }

 protected:
  friend class base::RefCountedThreadSafe<Task>;

  Task(base::scoped_refptr<UpdateEngine> engine, std::vector<std::string> ids, Callback done);
  virtual ~Task();

  UpdateEngine& engine() const { return *engine_; }
  bool is_complete() const { return !done_; }
  // Posts the task's callback. Only the first call has an effect.
  void TaskComplete(UpdateClientError error);

 private:
  const base::scoped_refptr<UpdateEngine> engine_;
  const std::vector<std::string> ids_;
  Callback done_;
};

// An update or an installation. If it is cancelled before `Run`, it reports the cancellation only
// when `Run` is called.
class TaskUpdate final : public Task {
 public:
  TaskUpdate(base::scoped_refptr<UpdateEngine> engine, UpdateRequest request,
             ZnxDataCallback data_callback, ZnxStateChangeCallback state_callback, Callback done);

  void Run() override;
  void Cancel() override;
  std::string_view GetName() const override { return "update"; }

 private:
  void OnEngineDone(UpdateClientError error);

  UpdateRequest request_;
  ZnxDataCallback data_callback_;
  ZnxStateChangeCallback state_callback_;
  bool is_canceled_ = false;
  base::RepeatingClosure cancel_closure_ = base::DoNothing();
};

// An update check. If it is cancelled before `Run`, it reports that immediately. After `Run` it
// can't be cancelled.
class TaskCheckForUpdate final : public Task {
 public:
  TaskCheckForUpdate(base::scoped_refptr<UpdateEngine> engine, UpdateRequest request,
                     ZnxDataCallback data_callback, ZnxStateChangeCallback state_callback,
                     Callback done);

  void Run() override;
  void Cancel() override;
  std::string_view GetName() const override { return "update check"; }

 private:
  UpdateRequest request_;
  ZnxDataCallback data_callback_;
  ZnxStateChangeCallback state_callback_;
  bool has_started_ = false;
};

// A ping. If it is cancelled, it reports that immediately, but the ping is still sent.
class TaskSendPing final : public Task {
 public:
  TaskSendPing(base::scoped_refptr<UpdateEngine> engine, const ZnxComponent& record,
               PingParams params, Callback done);

  void Run() override;
  void Cancel() override;
  std::string_view GetName() const override { return "send ping"; }

 private:
  const ZnxComponent record_;
  const PingParams params_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_TASKS_H_
