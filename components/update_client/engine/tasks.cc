#include "components/update_client/engine/tasks.h"

#include <utility>

#include "base/diagnostics/logging.h"
#include "components/update_client/model/post.h"

namespace update_client {

Task::Task(base::scoped_refptr<UpdateEngine> engine, std::vector<std::string> ids, Callback done)
    : engine_(std::move(engine)), ids_(std::move(ids)), done_(std::move(done)) {}

Task::~Task() = default;

void Task::TaskComplete(UpdateClientError error) {
  VLOG(2) << "TaskComplete";
  if (done_) Post(base::BindOnce(std::move(done_), base::scoped_refptr<Task>(this), error));
}

TaskUpdate::TaskUpdate(base::scoped_refptr<UpdateEngine> engine, UpdateRequest request,
                       ZnxDataCallback data_callback, ZnxStateChangeCallback state_callback,
                       Callback done)
    : Task(std::move(engine), request.ids, std::move(done)),
      request_(std::move(request)),
      data_callback_(std::move(data_callback)),
      state_callback_(std::move(state_callback)) {}

void TaskUpdate::Run() {
  // The callbacks are moved out of this task, so that they are destroyed when the request ends. The
  // task itself can exist much longer: the caller gets a closure that cancels it, and this closure
  // keeps the task alive.
  ZnxDataCallback data_callback = std::move(data_callback_);
  ZnxStateChangeCallback state_callback = std::move(state_callback_);
  if (request_.ids.empty()) return TaskComplete(UpdateClientError::kInvalidArgument);
  if (is_canceled_) return TaskComplete(UpdateClientError::kUpdateCanceled);
  cancel_closure_ =
      engine().Update(std::move(request_), std::move(data_callback), std::move(state_callback),
                      base::BindOnce(&TaskUpdate::OnEngineDone, this));
  // `Update` has called the data callback, which may have cancelled this task before
  // `cancel_closure_` was set.
  if (is_canceled_) cancel_closure_.Run();
}

void TaskUpdate::Cancel() {
  is_canceled_ = true;
  cancel_closure_.Run();
}

void TaskUpdate::OnEngineDone(UpdateClientError error) {
  // Drops the closure, because it keeps the state callback of the request alive. That callback
  // often owns an object that owns this task, so there would be a reference cycle.
  cancel_closure_ = base::DoNothing();
  TaskComplete(error);
}

TaskCheckForUpdate::TaskCheckForUpdate(base::scoped_refptr<UpdateEngine> engine,
                                       UpdateRequest request, ZnxDataCallback data_callback,
                                       ZnxStateChangeCallback state_callback, Callback done)
    : Task(std::move(engine), request.ids, std::move(done)),
      request_(std::move(request)),
      data_callback_(std::move(data_callback)),
      state_callback_(std::move(state_callback)) {}

void TaskCheckForUpdate::Run() {
  if (is_complete()) return;
  has_started_ = true;
  engine().Update(std::move(request_), std::move(data_callback_), std::move(state_callback_),
                  base::BindOnce(&TaskCheckForUpdate::TaskComplete, this));
}

void TaskCheckForUpdate::Cancel() {
  if (!has_started_) TaskComplete(UpdateClientError::kUpdateCanceled);
}

TaskSendPing::TaskSendPing(base::scoped_refptr<UpdateEngine> engine, const ZnxComponent& record,
                           PingParams params, Callback done)
    : Task(std::move(engine), {record.app_id}, std::move(done)),
      record_(record),
      params_(std::move(params)) {}

void TaskSendPing::Run() {
  if (record_.app_id.empty()) return TaskComplete(UpdateClientError::kInvalidArgument);
  engine().SendPing(record_, params_, base::BindOnce(&TaskSendPing::TaskComplete, this));
}

void TaskSendPing::Cancel() { TaskComplete(UpdateClientError::kUpdateCanceled); }

}  // namespace update_client
