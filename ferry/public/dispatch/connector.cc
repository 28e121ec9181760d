/*
 * Moves messages between a pipe and a `MessageReceiver`. A watcher reports that the pipe is
 * readable; then one message is read, checked and handed to the receiver, and either a task is
 * posted for the next one or the watcher is armed again. A second watcher serves synchronous
 * waits, when no tasks run, and there a loop handles the queued messages. Read failures and
 * refused messages meet in `HandleError`. The receiver may destroy the connector, so code that
 * uses members after a dispatch first checks a weak pointer.
 */
#include "ferry/public/dispatch/connector.h"

#include <string>
#include <utility>

#include "base/core/check.h"
#include "base/core/trace_event.h"
#include "base/functional/bind.h"
#include "base/message_loop/run_loop.h"
#include "base/scheduler/executor/current_thread.h"
#include "base/task/task_annotator.h"
#include "ferry/public/dispatch/optional_lock.h"
#include "ferry/public/message/message.h"
#include "ferry/public/system/message_pipe.h"
#include "ferry/public/watchers/wait.h"

namespace ferry {

// While a message is being dispatched, `handle_watcher_` isn't armed, so no further message is
// read. But the code that handles the message may run a nested loop and wait there for the next
// message. So this class arms the watcher when a nested loop begins.
class Connector::ActiveDispatchTracker final : public base::RunLoop::NestingObserver {
 public:
  explicit ActiveDispatchTracker(const base::WeakPtr<Connector>& connector)
      : connector_(connector) {
    if (has_loop_) base::RunLoop::AddNestingObserverOnCurrentThread(this);
  }
  ~ActiveDispatchTracker() override {
    if (has_loop_) base::RunLoop::RemoveNestingObserverOnCurrentThread(this);
  }

 private:
  void OnBeginNestedRunLoop() override {
    // The handler may have closed or destroyed the connector before it started the nested loop,
    // which ends the weak pointer, or paused it, which removes the watcher.
    if (connector_ && connector_->handle_watcher_) connector_->handle_watcher_->ArmOrNotify();
  }
  void OnExitNestedRunLoop() override {}

  // Refers to `self` in `DispatchMessage`, which must outlive the tracker.
  const base::WeakPtr<Connector>& connector_;
  // Decided once, so that the destructor removes the observer exactly if the constructor added it.
  const bool has_loop_ = base::CurrentThread::Get() != nullptr;
};

Connector::Connector(ScopedMessagePipeHandle pipe, ConnectorConfig config,
                     const char* interface_name)
    : interface_name_(interface_name ? interface_name : "Generic"),
      header_validator_(std::string(interface_name_) + "MessageHeaderValidator"),
      pipe_(std::move(pipe)) {
  if (config == ConnectorConfig::kMultiSequenceSend) lock_.emplace();
}

Connector::~Connector() = default;

void Connector::StartReceiving(base::scoped_refptr<base::SequencedTaskRunner> task_runner,
                               bool allow_woken_up_by_others) {
  task_runner_ = std::move(task_runner);
  allow_woken_up_by_others_ = allow_woken_up_by_others;
  // The watchers have to be created on the sequence that they serve, so a call from elsewhere
  // posts the start.
  if (task_runner_->RunsTasksInCurrentSequence()) {
    WaitToReadMore();
  } else {
    task_runner_->PostTask(FROM_HERE,
                           base::BindOnce(&Connector::WaitToReadMore, weak_factory_.GetWeakPtr()));
  }
}

bool Connector::Accept(Message* message) {
  if (error_) return false;
  const MayAutoLock lock(lock_);
  if (!pipe_ || drop_writes_) return true;
  const FerryResult result =
      FerryWriteMessage(pipe_.get(), message->TakeFerryMessage().release(), nullptr);
  CHECK(result != FerryResult::kBusy);
  // Later messages are dropped without another write, while reading goes on. `error_` is set only
  // when reading reaches the end.
  drop_writes_ = result == FerryResult::kFailedPrecondition;
  return result == FerryResult::kOk || drop_writes_;
}

void Connector::PauseIncomingMethodCallProcessing() {
  paused_ = true;
  CancelWait();
}

void Connector::ResumeIncomingMethodCallProcessing() {
  // The exchange makes a resume without a pause harmless, and clears the flag before
  // `WaitToReadMore` checks it.
  if (std::exchange(paused_, false)) WaitToReadMore();
}

bool Connector::WaitForIncomingMessage() {
  if (error_) return false;
  ResumeIncomingMethodCallProcessing();
  ScopedMessageHandle message;
  FerryResult result = Wait(pipe_.get(), kSignalReadable);
  if (result == FerryResult::kOk) result = ReadMessage(&message);
  if (result == FerryResult::kOk) return DispatchMessage(std::move(message));
  HandleReadFailure(result);
  return false;
}

void Connector::CloseMessagePipe() {
  CancelWait();
  weak_factory_.InvalidateWeakPtrs();
  // `OnSyncHandleWatcherHandleReady` doesn't lower the count once the weak pointers are invalid,
  // so it is reset here.
  sync_callback_count_ = 0;
  ReplacePipe({});
}

void Connector::RaiseError() {
  HandleError(/*force_pipe_reset=*/true, /*force_async_handler=*/true);
}

void Connector::SetConnectionGroup(ConnectionGroup::Ref group) {
  if (connection_group_) group.SetParentGroup(std::move(connection_group_));
  connection_group_ = std::move(group);
}

void Connector::WaitToReadMore() {
  CHECK(!paused_);
  if (error_) return;
  handle_watcher_ = std::make_unique<SimpleWatcher>(FROM_HERE, SimpleWatcher::ArmingPolicy::kManual,
                                                    task_runner_, interface_name_);
  const FerryResult result = handle_watcher_->Watch(
      pipe_.get(), kSignalReadable,
      base::BindRepeating(&Connector::OnWatcherHandleReady, base::Unretained(this)));
  if (result == FerryResult::kOk) {
    handle_watcher_->ArmOrNotify();
  } else {
    // Reports the failure from a task, so that the error handler doesn't run inside the call that
    // started the wait.
    task_runner_->PostTask(FROM_HERE, base::BindOnce(&Connector::OnWatcherHandleReady,
                                                     weak_factory_.GetWeakPtr(), result));
  }

  if (!allow_woken_up_by_others_) return;
  sync_watcher_ = std::make_unique<SyncHandleWatcher>(
      pipe_.get(), kSignalReadable,
      base::BindRepeating(&Connector::OnSyncHandleWatcherHandleReady, base::Unretained(this)));
  sync_watcher_->AllowWokenUpBySyncWatchOnSameThread();
}

void Connector::CancelWait() {
  handle_watcher_.reset();
  sync_watcher_.reset();
}

void Connector::OnSyncHandleWatcherHandleReady(FerryResult result) {
  const auto self = weak_factory_.GetWeakPtr();
  // A counter rather than a flag, because a handler may itself wait synchronously and so enter
  // this function again.
  ++sync_callback_count_;
  OnWatcherHandleReady(result);
  if (self) --sync_callback_count_;
}

void Connector::OnWatcherHandleReady(FerryResult result) {
  if (result == FerryResult::kOk) {
    ReadAllAvailableMessages();
  } else {
    HandleReadFailure(result);
  }
}

void Connector::ReadAllAvailableMessages() {
  const auto self = weak_factory_.GetWeakPtr();
  while (!paused_ && !error_) {
    ScopedMessageHandle message;
    const FerryResult result = ReadMessage(&message);
    if (result == FerryResult::kShouldWait) {
      if (handle_watcher_) handle_watcher_->ArmOrNotify();
      return;
    }
    if (result != FerryResult::kOk) return HandleReadFailure(result);
    // The order matters: `self` is checked after the dispatch, and before any member is used
    // again.
    if (!DispatchMessage(std::move(message)) || !self) return;
    // During a synchronous wait the sequence runs no tasks. Then this loop has to dispatch all
    // messages.
    if (!during_sync_handle_watcher_callback()) return ScheduleNextMessages();
  }
}

// Keeps the chain going after a dispatch. If "axbc" is queued, the watcher's call passes on "a",
// and then three tasks pass on "x", "b" and "c", each posted by the one before. After "c" nothing
// is queued, so the watcher is armed and can report the next message or the end.
void Connector::ScheduleNextMessages() {
  if (paused_ || !handle_watcher_) return;
  uint64_t limit = 0, queued = 0;
  FerryQueryQuota(pipe_.get(), QuotaType::kQueuedMessages, nullptr, &limit, &queued);
  if (queued == 0) return handle_watcher_->ArmOrNotify();
  // At most one task is posted at a time. With a task for each queued message, a peer could send
  // many messages and so hold up all other tasks of this sequence.
  if (std::exchange(has_dispatch_task_, true)) return;
  task_runner_->PostTask(FROM_HERE,
                         base::BindOnce(&Connector::OnDispatchTask, weak_factory_.GetWeakPtr()));
}

void Connector::OnDispatchTask() {
  // Must be cleared before reading, or `ScheduleNextMessages` would post no further task and the
  // remaining messages would be stuck.
  has_dispatch_task_ = false;
  ReadAllAvailableMessages();
}

FerryResult Connector::ReadMessage(ScopedMessageHandle* message) {
  FerryMessageHandle object = nullptr;
  const FerryResult result = FerryReadMessage(pipe_.get(), nullptr, &object);
  if (result == FerryResult::kOk) message->reset(object);
  return result;
}

bool Connector::DispatchMessage(ScopedMessageHandle object) {
  const auto self = weak_factory_.GetWeakPtr();
  Message message = Message::CreateFromMessageHandle(&object);
  bool accepted = false;
  if (message.IsNull()) {
    const std::string error =
        std::string(interface_name_) + " One or more handle attachments were invalid.";
    // No message could be built, so `object` still supplies the handle for the report. `accepted`
    // stays false, which ends the connection below.
    FerryNotifyBadMessage(object.get(), error.data(), error.size(), nullptr);
  } else if (header_validator_.Accept(&message) && incoming_receiver_) {
    const ActiveDispatchTracker tracker(self);
    const base::ScopedSetIpcHash ipc_scope(interface_name_);
    const base::ScopedTraceSlice slice(
        kDetailTraceCategory, "Connector::DispatchMessage", "interface", interface_name_,
        [&](base::TraceEventContext& event) {
          if (base::TraceCategoryEnabled(kFlowTraceCategory))
            event.StartFlow(base::TraceFlowId::Global(message.GetTraceId()));
        });
    if (connection_group_) message.set_receiver_connection_group(connection_group_);
    accepted = incoming_receiver_->Accept(&message);
  }
  // If the receiver closed or destroyed the connector, `self` is null and a refusal is no longer
  // an error.
  if (!accepted && self) HandleError(/*force_pipe_reset=*/true, /*force_async_handler=*/false);
  return accepted;
}

void Connector::HandleReadFailure(FerryResult result) {
  const bool peer_is_closed = result == FerryResult::kFailedPrecondition;
  // After other failures than a closed peer, this end must be closed as well, so that the peer
  // notices.
  HandleError(/*force_pipe_reset=*/!peer_is_closed, /*force_async_handler=*/false);
}

void Connector::HandleError(bool force_pipe_reset, bool force_async_handler) {
  if (error_ || !pipe_) return;
  // A pause delays the handler in the same way as `RaiseError` does. `error_` stays false for now,
  // or the second call would return early and the handler would be lost.
  const bool async_handler = force_async_handler || paused_;
  CancelWait();
  // The temporary `MessagePipe` closes its `handle1` at the end of this statement. So `pipe_`
  // stays a valid handle, but one whose peer is gone.
  if (force_pipe_reset || async_handler) ReplacePipe(MessagePipe().handle0);

  if (async_handler) {
    // The other end of the new pipe is closed already. So the watcher will call this function again
    // from a later task, which then runs the error handler.
    if (!paused_) WaitToReadMore();
    return;
  }
  // Set before the handler runs, so that calls from inside the handler already fail. Nothing may
  // follow the handler, since it may destroy the connector.
  error_ = true;
  if (connection_error_handler_) std::move(connection_error_handler_).Run();
}

void Connector::ReplacePipe(ScopedMessagePipeHandle pipe) {
  const MayAutoLock lock(lock_);
  // The old pipe ends up in the parameter, which is destroyed after `lock`. So it is closed when
  // the lock is no longer held.
  std::swap(pipe_, pipe);
}

}  // namespace ferry
