/*
 * Connects one interface endpoint of a router with the code that uses it. Outgoing messages pass
 * through `Accept`; a request also gets an ID, under which its responder waits in
 * `pending_responses_`, or a blocked caller in `sync_responses_`. Incoming messages pass through
 * validation and the optional filter to `HandleValidatedMessage`, which picks the stub, the
 * control handler or the waiting request. Called code may destroy the client, so methods that go
 * on afterwards take a weak pointer first and test it before they touch members. After
 * `NotifyError`, messages are refused in both directions.
 */
#include "ferry/public/bindings/interface_endpoint_client.h"

#include <utility>

#include "base/core/check.h"
#include "base/core/histogram_functions.h"
#include "base/core/trace_event.h"
#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/strings/stringprintf.h"
#include "base/task/scoped_fizzle_block_shutdown_tasks.h"
#include "base/task/task_annotator.h"
#include "ferry/public/system/ferry_event_record.h"
#include "ferry/public/watchers/sync_handle_registry.h"

namespace ferry {
namespace {

void RecordLatency(const Message& message) {
  const base::TimeTicks created = message.creation_time();
  if (created <= base::TimeTicks()) return;
  base::UmaHistogramCustomMicrosecondsTimes("Ferry.EndToEndLatencyUs.Default",
                                            base::TimeTicks::Now() - created, base::Microseconds(1),
                                            base::Seconds(1), 100);
}

}  // namespace

// Sends the reply to one request. May outlive the client. If so, the reply is dropped.
class InterfaceEndpointClient::ResponderThunk final : public MessageReceiverWithStatus {
 public:
  explicit ResponderThunk(InterfaceEndpointClient& client)
      : client_(client.weak_factory_.GetWeakPtr()), task_runner_(client.task_runner_) {}

  // If no reply was sent, closes the pipe. Otherwise the caller would wait for ever.
  ~ResponderThunk() override {
    if (has_replied_) return;
    // The weak pointer may be tested only on the client's sequence. From another one, post the
    // call: it is skipped if the client is gone by then.
    if (!task_runner_->RunsTasksInCurrentSequence()) {
      const base::ScopedFizzleBlockShutdownTasks fizzle;
      task_runner_->PostTask(FROM_HERE,
                             base::BindOnce(&InterfaceEndpointClient::RaiseError, client_));
    } else if (client_) {
      client_->RaiseError();
    }
  }

  void KeepBusy(const ConnectionGroup::Ref& group) { connection_group_ = group; }

  bool PrefersSerializedMessages() override {
    return client_ && client_->PrefersSerializedMessages();
  }

  bool Accept(Message* reply) override {
    has_replied_ = true;
    return client_ && client_->Accept(reply);
  }

  bool IsConnected() override { return IsAlive(client_); }

  void IsConnectedAsync(base::OnceCallback<void(bool)> callback) override {
    // The answer is computed on the client's sequence, and `callback` runs there too, possibly
    // before this function returns.
    base::OnceClosure answer = base::BindOnce(
        [](base::WeakPtr<InterfaceEndpointClient> client, base::OnceCallback<void(bool)> callback) {
          std::move(callback).Run(IsAlive(client));
        },
        client_, std::move(callback));
    if (task_runner_->RunsTasksInCurrentSequence()) {
      std::move(answer).Run();
    } else {
      task_runner_->PostTask(FROM_HERE, std::move(answer));
    }
  }

 private:
  static bool IsAlive(const base::WeakPtr<InterfaceEndpointClient>& client) {
    return client && !client->EncounteredError();
  }

  const base::WeakPtr<InterfaceEndpointClient> client_;
  const base::scoped_refptr<base::SequencedTaskRunner> task_runner_;
  ConnectionGroup::Ref connection_group_;
  bool has_replied_ = false;
};

InterfaceEndpointClient::InterfaceEndpointClient(
    ScopedInterfaceEndpointHandle handle, const InterfaceInfo& interface,
    MessageReceiverWithResponderStatus* stub,
    base::scoped_refptr<base::SequencedTaskRunner> task_runner)
    : interface_(interface),
      stub_(stub),
      task_runner_(std::move(task_runner)),
      handle_(std::move(handle)),
      control_handler_(this, stub ? interface.version : 0) {
  CHECK(handle_.IsValid() && task_runner_->RunsTasksInCurrentSequence());
  idle_timer_.SetTaskRunner(task_runner_);
  controller_ = handle_.GetGroupController()->AttachEndpointClient(handle_, this, task_runner_);
  if (stub_ && interface_.HasMethodWith(kFlagIsSync))
    controller_->AllowWokenUpBySyncWatchOnSameThread();
}

InterfaceEndpointClient::~InterfaceEndpointClient() {
  CheckSequence();
  // Invalidate first: whatever is destroyed from here on, such as a `ResponderThunk` inside a
  // callback, then finds no client to call. Functions of the client that are still on the stack
  // also learn from this that they must not touch it.
  weak_factory_.InvalidateWeakPtrs();
  PassHandle();
}

void InterfaceEndpointClient::CheckSequence() const {
  CHECK(sequence_checker_.CalledOnValidSequence());
}

void InterfaceEndpointClient::SetConnectionErrorHandler(DisconnectHandler handler) {
  CheckSequence();
  disconnect_handler_ = std::move(handler);
}

void InterfaceEndpointClient::RaiseError() {
  CheckSequence();
  if (handle_.IsValid()) handle_.GetGroupController()->RaiseError();
}

ScopedInterfaceEndpointHandle InterfaceEndpointClient::PassHandle() {
  CheckSequence();
  if (std::exchange(controller_, nullptr))
    handle_.GetGroupController()->DetachEndpointClient(handle_);
  return std::move(handle_);
}

void InterfaceEndpointClient::CloseWithReason(uint32_t custom_reason,
                                              std::string_view description) {
  PassHandle().ResetWithReason(custom_reason, description);
}

// ---- Sending ----

bool InterfaceEndpointClient::PrefersSerializedMessages() {
  return handle_.IsValid() && handle_.GetGroupController()->PrefersSerializedMessages();
}

bool InterfaceEndpointClient::Accept(Message* message) {
  CheckSequence();
  if (!controller_) return false;
  message->set_interface_name(interface_.name);
  if (!encountered_error_ && controller_->SendMessage(message)) return true;
  message->NotifyPeerClosureForSerializedHandles(*handle_.GetGroupController());
  // The pipe has refused the message, so the pipe must be closed. Otherwise, the peer would get
  // later messages without noticing that one is missing.
  if (!encountered_error_) RaiseError();
  return false;
}

bool InterfaceEndpointClient::AcceptWithResponder(Message* message,
                                                  std::unique_ptr<MessageReceiver> responder) {
  CheckSequence();
  // 0 is never used as an ID: after 2^64 - 1 the counter wraps to 0, and the next request gets 1.
  if (next_request_id_ == 0) ++next_request_id_;
  const uint64_t request_id = next_request_id_++;
  message->set_request_id(request_id);
  const uint32_t name = message->name(), flags = message->flags();
  if (!Accept(message)) return false;

  if (flags & kFlagIsSync) {
    const bool exclusive =
        (flags & kFlagNoInterrupt) || !SyncCallRestrictions::AreSyncCallInterruptsEnabled();
    WaitForSyncResponse(request_id, name, exclusive, *responder);
  } else {
    // Adding the entry after sending is early enough, because replies are handled on this same
    // sequence.
    const base::AutoLock lock(pending_responses_lock_);
    pending_responses_.emplace(request_id, PendingResponse{name, std::move(responder)});
  }
  return true;
}

// Blocks with a record on its own stack, which `HandleSyncResponse` fills through
// `sync_responses_`. Waits can nest: if request 5 is waiting and a handler that runs meanwhile
// sends synchronous request 6, both records are in the map under their own IDs. If the wait ends
// without a reply, the responder isn't called.
void InterfaceEndpointClient::WaitForSyncResponse(uint64_t request_id, uint32_t name,
                                                  bool exclusive, MessageReceiver& responder) {
  SyncResponse awaited = {name};
  sync_responses_.emplace(request_id, &awaited);
  const auto self = weak_factory_.GetWeakPtr();
  if (exclusive) {
    controller_->SyncWatchExclusive(request_id);
  } else {
    controller_->SyncWatch(&awaited.received);
  }
  // The map is gone with the client, so there is nothing to erase, and a reply that has come is
  // dropped.
  if (!self) return;
  sync_responses_.erase(request_id);
  if (awaited.received && !responder.Accept(&awaited.response) && self) RaiseError();
}

// ---- Receiving ----

bool InterfaceEndpointClient::IsSyncMethod(uint32_t ordinal) const {
  const MethodInfo* const method = stub_ ? interface_.Find(ordinal) : nullptr;
  return method && (method->flags & kFlagIsSync);
}

bool InterfaceEndpointClient::HandleIncomingMessage(Message* message) {
  CheckSequence();
  // Keep what the log line needs in locals. Dispatching may destroy the client, and a synchronous
  // reply is moved out of `message`.
  const uint32_t name = message->name();
  const char* const interface_name = interface_.name;
  message->set_interface_name(interface_name);
  if (ValidateAndDispatch(message)) return true;
  LOG_IF(ERROR, base::IsWithinLogLimit())
      << "Message " << name << " rejected by interface " << interface_name;
  return false;
}

bool InterfaceEndpointClient::ValidateAndDispatch(Message* message) {
  const MessageDispatchContext context(message);
  if (!(stub_ ? ValidateRequestGeneric : ValidateResponseGeneric)(message, interface_))
    return false;
  if (!filter_) return HandleValidatedMessage(message);

  const auto self = weak_factory_.GetWeakPtr();
  // The copy keeps the filter alive if the client is destroyed or gets another filter. Once
  // `WillDispatch` has returned true, the same filter gets exactly one closing call:
  // `DidDispatchOrReject`, or `DidLoseEndpoint` if the client is gone. After false, it gets none.
  const std::shared_ptr<MessageFilter> filter = filter_;
  if (!filter->WillDispatch(message)) return false;
  const bool accepted = self && HandleValidatedMessage(message);
  if (self) {
    filter->DidDispatchOrReject(message, accepted);
  } else {
    filter->DidLoseEndpoint();
  }
  return accepted;
}

bool InterfaceEndpointClient::HandleValidatedMessage(Message* message) {
  const MethodInfo* const method = interface_.Find(message->name());
  // A control message has no `MethodInfo` in the interface, so tracing uses a fixed name and the
  // hash 0 for it.
  const char* const method_name = method ? method->name : "ControlMessage";
  const uint32_t ipc_hash = method ? method->ipc_hash : 0;
  const bool is_response = message->has_flag(kFlagIsResponse);
  const auto details = [&](base::TraceEventContext& event) {
    FerryEventRecord{.interface_name = interface_.name,
                     .ipc_hash = ipc_hash,
                     .method_address = reinterpret_cast<uintptr_t>(method),
                     .payload_size = message->payload_num_bytes(),
                     .data_size = message->bytes().size()}(event);
    if (base::TraceCategoryEnabled(kFlowTraceCategory))
      event.EndFlow(base::TraceFlowId::Global(message->GetTraceId()));
  };
  const base::ScopedTraceSlice slice("toplevel,idl", method_name, details);
  RecordLatency(*message);
  if (!message->has_flag(kFlagIsSync))
    base::TaskAnnotator::OnIPCReceived({interface_.name, method_name, ipc_hash, is_response});

  // `NotifyError` has already taken away the waiting responders, so nothing is dispatched any
  // more.
  if (encountered_error_) return false;
  if (!is_response) return HandleRequest(message);
  return message->has_flag(kFlagIsSync) ? HandleSyncResponse(message) : HandleResponse(message);
}

bool InterfaceEndpointClient::HandleRequest(Message* message) {
  const bool is_control = IsControlMessage(*message);
  const bool expects_response = message->has_flag(kFlagExpectsResponse);
  MessageReceiverWithResponderStatus* const handler = is_control ? &control_handler_ : stub_;
  if (!handler) return false;

  const auto self = weak_factory_.GetWeakPtr();
  bool accepted;
  if (expects_response) {
    auto responder = std::make_unique<ResponderThunk>(*this);
    if (idle_tracking_group_ && !is_control) responder->KeepBusy(idle_tracking_group_);
    accepted = handler->AcceptWithResponder(message, std::move(responder));
  } else {
    accepted = handler->Accept(message);
  }

  // Test `self` before the group, which is a member. A request with a reply starts no timer here,
  // because its responder holds the group until it is destroyed. Control messages are neither
  // acknowledged nor counted as work.
  if (accepted && !is_control && self && idle_tracking_group_) {
    control_proxy_.SendMessageAck();
    if (!expects_response) MaybeStartIdleTimer();
  }
  return accepted;
}

bool InterfaceEndpointClient::HandleResponse(Message* message) {
  // The entry is removed before the checks, so a second reply with the same ID is refused. The
  // local variable also keeps the responder alive if it destroys the client.
  const std::optional<PendingResponse> pending = TakePendingResponse(message->request_id());
  // The reply was validated as a reply of the method whose name it contains. So check that the
  // request has called this method.
  return pending && pending->request_name == message->name() && pending->responder->Accept(message);
}

bool InterfaceEndpointClient::HandleSyncResponse(Message* message) {
  const auto found = sync_responses_.find(message->request_id());
  if (found == sync_responses_.end()) return false;
  SyncResponse& awaited = *found->second;
  if (awaited.received || awaited.request_name != message->name()) return false;
  // Stores the reply without calling the responder. `WaitForSyncResponse` does that once its wait
  // has ended and it sees `received`.
  awaited.response = std::move(*message);
  awaited.received = true;
  return true;
}

// Moves the responder out, so that it is destroyed after the lock is released. Its destructor may
// run the caller's code, which could need the same lock.
std::optional<InterfaceEndpointClient::PendingResponse>
InterfaceEndpointClient::TakePendingResponse(uint64_t request_id) {
  const base::AutoLock lock(pending_responses_lock_);
  auto entry = pending_responses_.extract(request_id);
  if (!entry) return std::nullopt;
  return std::move(entry.mapped());
}

void InterfaceEndpointClient::ForgetAsyncRequest(uint64_t request_id) {
  TakePendingResponse(request_id);
}

void InterfaceEndpointClient::NotifyError(const std::optional<DisconnectReason>& reason) {
  const base::ScopedTraceSlice slice("toplevel", "Closed ferry endpoint",
                                     FerryEventRecord{.interface_name = interface_.name});
  CheckSequence();
  if (std::exchange(encountered_error_, true)) return;

  // Copies the name of the interface to the stack. If the handler crashes, a memory dump shows to
  // which interface it belongs.
  char interface_name[256];
  base::FormatToBuffer(interface_name, sizeof(interface_name), "%s", interface_.name);

  // Declared outside the scope of the lock: the responders are destroyed on return, when the lock
  // is free and the disconnect handler has run.
  std::map<uint64_t, PendingResponse> abandoned;
  {
    const base::AutoLock lock(pending_responses_lock_);
    abandoned.swap(pending_responses_);
  }
  const auto self = weak_factory_.GetWeakPtr();
  control_proxy_.OnConnectionError();
  if (self && disconnect_handler_) {
    const DisconnectReason given = reason.value_or(DisconnectReason());
    std::move(disconnect_handler_).Run(given.custom_reason, given.description);
  }
}

// ---- Idle tracking ----

void InterfaceEndpointClient::AcceptEnableIdleTracking(base::TimeDelta timeout) {
  // A repeated request changes the timeout for the next start of the timer, but the callback is
  // used up, so no second group is made. Without a callback, as for a remote, there is no group
  // and nothing is acknowledged.
  idle_timeout_ = timeout;
  if (!idle_tracking_enabled_callback_) return;
  idle_tracking_group_ =
      ConnectionGroup::Create(base::BindRepeating(&InterfaceEndpointClient::MaybeStartIdleTimer,
                                                  weak_factory_.GetWeakPtr()),
                              task_runner_);
  std::move(idle_tracking_enabled_callback_).Run(idle_tracking_group_.WeakCopy());
}

// Starting a running timer restarts it. With a timeout of 100000 µs and requests without replies
// at 0 and 60000 µs, `Idle` goes out at 160000 µs if nothing else happens.
void InterfaceEndpointClient::MaybeStartIdleTimer() {
  if (!idle_tracking_group_.HasZeroRefs()) return idle_timer_.Stop();
  // The timer is a member and stops when the client is destroyed, so the unretained pointer
  // doesn't outlive its target.
  idle_timer_.Start(
      FROM_HERE, idle_timeout_,
      base::BindOnce(&InterfaceEndpointClient::MaybeSendNotifyIdle, base::Unretained(this)));
}

void InterfaceEndpointClient::MaybeSendNotifyIdle() {
  // Test again: a request that expects a reply takes a reference but doesn't stop the timer, so
  // this end may be busy by now.
  if (idle_tracking_group_.HasZeroRefs()) control_proxy_.NotifyIdle();
}

}  // namespace ferry
