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

// One call of the `UpdateClient`, which can wait for its turn and be cancelled.
class Task : public base::RefCountedThreadSafe<Task> {
 public:
  // Posted, and at most once.
  using Callback = base::OnceCallback<void(base::scoped_refptr<Task>, UpdateClientError)>;

  // Called once, maybe after `Cancel`.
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
  // Only the first call counts.
  void TaskComplete(UpdateClientError error);

 private:
  const base::scoped_refptr<UpdateEngine> engine_;
  const std::vector<std::string> ids_;
  Callback done_;
};

// An update or an install. Cancelled before it runs, it reports that only when it is run.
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

// Cancelled before it runs, it reports that at once. Afterwards it can't be cancelled.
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

// Cancelled, it reports that at once, and the ping is sent all the same.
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
