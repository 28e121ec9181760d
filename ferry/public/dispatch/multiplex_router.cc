#include "ferry/public/dispatch/multiplex_router.h"

#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/core/check.h"
#include "base/functional/bind.h"
#include "ferry/public/dispatch/optional_lock.h"

namespace ferry {
namespace {

bool IsSyncReply(const Message& message) {
  return message.has_flag(kFlagIsSync) && message.has_flag(kFlagIsResponse);
}

}  // namespace

// What the router knows about the endpoint of one interface id. The router's lock guards the
// members.
class MultiplexRouter::RouterEndpoint final : public base::RefCountedThreadSafe<RouterEndpoint>,
                                              public InterfaceEndpointController {
 public:
  RouterEndpoint(MultiplexRouter* router, InterfaceId id) : id(id), router_(router) {}

  bool SendMessage(Message* message) override {
    message->set_interface_id(id);
    return router_->connector_.Accept(message);
  }

  void AllowWokenUpBySyncWatchOnSameThread() override {
    EnsureSyncWatcher().SetCanWakeUpDuringAnySyncWait(true);
  }

  bool SyncWatch(const bool* should_stop) override {
    return EnsureSyncWatcher().SyncWatch(should_stop);
  }

  bool SyncWatchExclusive(uint64_t request_id) override {
    return router_->WaitExclusivelyForReply(id, request_id);
  }

  void RegisterExternalSyncWaiter(uint64_t request_id) override {
    const MayAutoLock lock(router_->lock_);
    external_sync_waiters.insert(request_id);
  }

  // Signals `sync_watcher` if a synchronous wait of this endpoint has something to do: a
  // synchronous message is queued, or the peer is gone. Otherwise resets it.
  void UpdateSyncEvent() {
    if (!sync_watcher) return;
    if (!router_->paused_ && (peer_closed || router_->sync_tasks_.contains(id))) {
      sync_watcher->SignalEvent();
    } else {
      sync_watcher->ResetEvent();
    }
  }

  const InterfaceId id;
  bool closed = false;
  bool peer_closed = false;
  bool handle_created = false;
  std::optional<DisconnectReason> disconnect_reason;
  std::set<uint64_t> external_sync_waiters;
  // The next three members are null while no client is attached. The watcher is created and
  // destroyed on the client's sequence.
  AttachedEndpointClient* client = nullptr;
  base::scoped_refptr<base::SequencedTaskRunner> task_runner;
  std::unique_ptr<SequenceLocalSyncEventWatcher> sync_watcher;

 private:
  friend class base::RefCountedThreadSafe<RouterEndpoint>;
  ~RouterEndpoint() = default;

  SequenceLocalSyncEventWatcher& EnsureSyncWatcher() {
    const MayAutoLock lock(router_->lock_);
    if (!sync_watcher) {
      sync_watcher = std::make_unique<SequenceLocalSyncEventWatcher>(
          base::BindRepeating(&RouterEndpoint::OnSyncEvent, base::Unretained(this)));
    }
    UpdateSyncEvent();
    return *sync_watcher;
  }

  void OnSyncEvent();

  MultiplexRouter* const router_;
};

// An entry of the queue. It holds either a message that must be dispatched, or an endpoint whose
// client must be told that the peer is gone. If a synchronous wait has already taken the message,
// the entry holds nothing.
struct MultiplexRouter::RouterTask {
  explicit RouterTask(Message message) : message(std::move(message)) {}
  explicit RouterTask(RouterEndpoint* endpoint) : endpoint_to_notify(endpoint) {}

  Message message;
  base::scoped_refptr<RouterEndpoint> endpoint_to_notify;
};

void MultiplexRouter::RouterEndpoint::OnSyncEvent() {
  const base::scoped_refptr<MultiplexRouter> router(router_);
  const base::scoped_refptr<RouterEndpoint> self(this);
  const MayAutoLock lock(router->lock_);
  if (router->paused_) return;

  RouterTask* const task = router->TakeFirstSyncTask(id);
  if (!task) {
    // If the peer is gone, no message can arrive any more. Destroying the watcher makes its
    // `SyncWatch` return false.
    if (peer_closed) sync_watcher.reset();
    return;
  }
  // Update the event before the message is dispatched. The code that handles the message may itself
  // wait for one of the messages that are still queued.
  UpdateSyncEvent();
  Message message = std::move(task->message);
  router->DispatchIncomingMessage(message, DispatchPermission::kDirectCallsForSyncOnly, nullptr);
}

base::scoped_refptr<MultiplexRouter> MultiplexRouter::Create(
    ScopedMessagePipeHandle pipe, RouterMode mode, bool set_namespace_bit,
    base::scoped_refptr<base::SequencedTaskRunner> task_runner, const char* interface_name) {
  return new MultiplexRouter(std::move(pipe), mode, set_namespace_bit, std::move(task_runner),
                             interface_name);
}

base::scoped_refptr<MultiplexRouter> MultiplexRouter::CreateAndStartReceiving(
    ScopedMessagePipeHandle pipe, RouterMode mode, bool set_namespace_bit,
    base::scoped_refptr<base::SequencedTaskRunner> task_runner, const char* interface_name) {
  auto router =
      Create(std::move(pipe), mode, set_namespace_bit, std::move(task_runner), interface_name);
  router->StartReceiving();
  return router;
}

MultiplexRouter::MultiplexRouter(ScopedMessagePipeHandle pipe, RouterMode mode,
                                 bool set_namespace_bit,
                                 base::scoped_refptr<base::SequencedTaskRunner> task_runner,
                                 const char* interface_name)
    : AssociatedGroupController(std::move(task_runner)),
      mode_(mode),
      set_namespace_bit_(set_namespace_bit),
      connector_(std::move(pipe),
                 mode == RouterMode::kMultiInterface
                     ? Connector::ConnectorConfig::kMultiSequenceSend
                     : Connector::ConnectorConfig::kSingleSequenceSend,
                 interface_name) {
  if (mode == RouterMode::kMultiInterface) lock_.emplace();
  if (interface_name)
    control_handler_.SetDescription(std::string(interface_name) +
                                    " [primary] PipeControlMessageHandler");
  connector_.set_incoming_receiver(this);
}

MultiplexRouter::~MultiplexRouter() = default;

void MultiplexRouter::StartReceiving() {
  connector_.set_connection_error_handler(
      base::BindOnce(&MultiplexRouter::OnPipeError, base::Unretained(this), /*force_async=*/false));
  connector_.StartReceiving(task_runner(), mode_ != RouterMode::kSingleInterface);
}

void MultiplexRouter::SetConnectionGroup(ConnectionGroup::Ref group) {
  connector_.SetConnectionGroup(std::move(group));
}

void MultiplexRouter::CloseMessagePipe() {
  StopWaitingForFlush();
  connector_.CloseMessagePipe();
  {
    const MayAutoLock lock(lock_);
    paused_ = false;
  }
  OnPipeError(/*force_async=*/true);
}

bool MultiplexRouter::PrefersSerializedMessages() {
  const MayAutoLock lock(lock_);
  return connector_.PrefersSerializedMessages();
}

// ---- Endpoints ----

InterfaceId MultiplexRouter::AssociateInterface(ScopedInterfaceEndpointHandle& handle_to_send) {
  CHECK(!handle_to_send.IsPendingAssociation());
  return kInvalidInterfaceId;
}

ScopedInterfaceEndpointHandle MultiplexRouter::CreateLocalEndpointHandle(InterfaceId id) {
  if (id == kInvalidInterfaceId) return {};
  const MayAutoLock lock(lock_);
  RouterEndpoint& endpoint = FindOrAddEndpoint(id);
  if (endpoint.handle_created || endpoint.closed) return {};
  endpoint.handle_created = true;
  return CreateScopedHandle(id);
}

void MultiplexRouter::CloseEndpointHandle(InterfaceId id,
                                          const std::optional<DisconnectReason>& reason) {
  if (id == kInvalidInterfaceId) return;
  const MayAutoLock lock(lock_);
  MarkClosed(*endpoints_.at(id));
  // If the primary endpoint is closed, the pipe is closed as well, and the peer notices that
  // without a message. Then a message is only needed to tell the peer the reason, if there is one.
  if (id != kPrimaryInterfaceId || reason) {
    const MayAutoUnlock unlock(lock_);
    control_proxy_.NotifyPeerEndpointClosed(id, reason);
  }
  ProcessTasks(DispatchPermission::kNoDirectCalls, nullptr);
}

void MultiplexRouter::NotifyLocalEndpointOfPeerClosure(InterfaceId id) {
  if (!task_runner()->RunsTasksInCurrentSequence()) {
    task_runner()->PostTask(
        FROM_HERE, base::BindOnce(&MultiplexRouter::NotifyLocalEndpointOfPeerClosure, this, id));
    return;
  }
  OnPeerAssociatedEndpointClosed(id, std::nullopt);
  const MayAutoLock lock(lock_);
  ProcessTasks(DispatchPermission::kNoDirectCalls, nullptr);
}

InterfaceEndpointController* MultiplexRouter::AttachEndpointClient(
    const ScopedInterfaceEndpointHandle& handle, AttachedEndpointClient* client,
    base::scoped_refptr<base::SequencedTaskRunner> task_runner) {
  const MayAutoLock lock(lock_);
  RouterEndpoint& endpoint = *endpoints_.at(handle.GetId());
  endpoint.client = client;
  endpoint.task_runner = std::move(task_runner);
  if (endpoint.peer_closed) QueueErrorNotification(endpoint);
  ProcessTasks(DispatchPermission::kNoDirectCalls, nullptr);
  return &endpoint;
}

void MultiplexRouter::DetachEndpointClient(const ScopedInterfaceEndpointHandle& handle) {
  const MayAutoLock lock(lock_);
  RouterEndpoint& endpoint = *endpoints_.at(handle.GetId());
  endpoint.client = nullptr;
  endpoint.task_runner.reset();
  endpoint.sync_watcher.reset();
}

bool MultiplexRouter::OnPeerAssociatedEndpointClosed(
    InterfaceId id, const std::optional<DisconnectReason>& reason) {
  const MayAutoLock lock(lock_);
  RouterEndpoint* const endpoint = FindEndpoint(id);
  if (!endpoint) return true;
  if (reason) endpoint->disconnect_reason = reason;
  if (!endpoint->peer_closed) {
    if (endpoint->client) QueueErrorNotification(*endpoint);
    MarkPeerClosed(*endpoint);
  }
  return true;
}

MultiplexRouter::RouterEndpoint* MultiplexRouter::FindEndpoint(InterfaceId id) {
  const auto found = endpoints_.find(id);
  return found != endpoints_.end() ? found->second.get() : nullptr;
}

MultiplexRouter::RouterEndpoint& MultiplexRouter::FindOrAddEndpoint(InterfaceId id) {
  base::scoped_refptr<RouterEndpoint>& endpoint = endpoints_[id];
  if (!endpoint) {
    endpoint = base::MakeRefCounted<RouterEndpoint>(this, id);
    endpoint->peer_closed = encountered_error_;
  }
  return *endpoint;
}

void MultiplexRouter::QueueErrorNotification(RouterEndpoint& endpoint) {
  tasks_.push_back(std::make_unique<RouterTask>(&endpoint));
}

void MultiplexRouter::MarkClosed(RouterEndpoint& endpoint) {
  endpoint.closed = true;
  if (endpoint.peer_closed) endpoints_.erase(InterfaceId{endpoint.id});
}

void MultiplexRouter::MarkPeerClosed(RouterEndpoint& endpoint) {
  endpoint.peer_closed = true;
  endpoint.UpdateSyncEvent();
  if (endpoint.closed) endpoints_.erase(InterfaceId{endpoint.id});
}

// ---- Dispatching messages ----

bool MultiplexRouter::Accept(Message* message) {
  const base::scoped_refptr<MultiplexRouter> self(this);
  const MayAutoLock lock(lock_);
  // Look for the receiver before `AdmitInterfaceIds` adds endpoints. Otherwise a message could be
  // addressed to an endpoint that it brings itself. The message would wait for the client of that
  // endpoint, but the client can't exist before the message is dispatched.
  const bool has_receiver = PipeControlMessageHandler::IsPipeControlMessage(*message) ||
                            FindEndpoint(message->interface_id());
  if (!AdmitInterfaceIds(*message)) return false;
  if (!has_receiver) {
    CloseEndpointsOfUndeliveredMessage(std::move(*message));
    return true;
  }

  const DispatchPermission permission = CurrentPermission();
  if (!MayTryNow(*message) || !DispatchIncomingMessage(*message, permission, task_runner().get())) {
    Enqueue(std::move(*message));
  } else if (!tasks_.empty() && !exclusive_sync_wait_) {
    ProcessTasks(permission, task_runner().get());
  }
  return true;
}

bool MultiplexRouter::AdmitInterfaceIds(const Message& message) {
  for (const InterfaceId id : message.payload_interface_ids()) {
    // Each new id in a message adds an endpoint to `endpoints_`, which stays there until both ends
    // of the pipe have closed it. So a malicious peer could use up the memory. A pipe with only one
    // interface needs no such ids.
    if (mode_ != RouterMode::kMultiInterface) return false;
    if (static_cast<bool>(id & kInterfaceIdNamespaceBit) == set_namespace_bit_) return false;
    const RouterEndpoint& endpoint = FindOrAddEndpoint(id);
    if (endpoint.closed || endpoint.handle_created) return false;
  }
  return true;
}

bool MultiplexRouter::MayTryNow(Message& message) {
  if (!exclusive_sync_wait_ && tasks_.empty()) return true;

  // If the message says that the peer has closed an endpoint, record that at once, even if other
  // messages are waiting. The endpoint's client is still notified only after these messages.
  if (const auto closed_id = PipeControlMessageHandler::PeerClosedIdOf(message)) {
    if (exclusive_sync_wait_ && exclusive_sync_wait_->interface_id == *closed_id)
      exclusive_sync_wait_->finished = true;
    return true;
  }
  if (!IsSyncReply(message)) return false;
  if (exclusive_sync_wait_) {
    return exclusive_sync_wait_->finished =
               exclusive_sync_wait_->interface_id == message.interface_id() &&
               exclusive_sync_wait_->request_id == message.request_id();
  }
  RouterEndpoint* const endpoint = FindEndpoint(message.interface_id());
  return endpoint && endpoint->external_sync_waiters.erase(message.request_id());
}

void MultiplexRouter::Enqueue(Message message) {
  const bool is_sync = message.has_flag(kFlagIsSync);
  const InterfaceId id = message.interface_id();
  tasks_.push_back(std::make_unique<RouterTask>(std::move(message)));
  if (!is_sync) return;
  sync_tasks_[id].push_back(tasks_.back().get());
  if (RouterEndpoint* const endpoint = FindEndpoint(id)) endpoint->UpdateSyncEvent();
}

MultiplexRouter::RouterTask* MultiplexRouter::TakeFirstSyncTask(InterfaceId id) {
  const auto queue = sync_tasks_.find(id);
  if (queue == sync_tasks_.end()) return nullptr;
  RouterTask* const task = queue->second.pop_front();
  if (queue->second.empty()) sync_tasks_.erase(queue);
  return task;
}

void MultiplexRouter::ProcessTasks(DispatchPermission permission,
                                   base::SequencedTaskRunner* current_runner) {
  if (posted_to_ || processing_tasks_) return;
  processing_tasks_ = true;
  while (!tasks_.empty() && !paused_) {
    std::unique_ptr<RouterTask> task = tasks_.pop_front();
    Message& message = task->message;
    const bool is_sync = !message.IsNull() && message.has_flag(kFlagIsSync);
    if (is_sync) TakeFirstSyncTask(message.interface_id());

    const bool processed =
        task->endpoint_to_notify
            ? DispatchErrorNotification(*task->endpoint_to_notify, permission, current_runner)
            : DispatchIncomingMessage(message, permission, current_runner);
    if (!processed) {
      if (is_sync) sync_tasks_[message.interface_id()].push_front(task.get());
      tasks_.push_front(std::move(task));
      break;
    }
  }
  processing_tasks_ = false;
}

void MultiplexRouter::MaybePostToProcessTasks(base::SequencedTaskRunner* runner) {
  if (posted_to_) return;
  posted_to_ = runner;
  runner->PostTask(FROM_HERE, base::BindOnce(&MultiplexRouter::RunPostedTasks, this));
}

void MultiplexRouter::RunPostedTasks() {
  const MayAutoLock lock(lock_);
  const auto runner = std::move(posted_to_);
  ProcessTasks(DispatchPermission::kDirectCalls, runner.get());
}

bool MultiplexRouter::DispatchIncomingMessage(Message& message, DispatchPermission permission,
                                              base::SequencedTaskRunner* current_runner) {
  // If the message is null, a synchronous wait has already taken it out of the queue.
  if (message.IsNull()) return true;
  if (PipeControlMessageHandler::IsPipeControlMessage(message)) {
    Deliver(message, nullptr);
    return true;
  }

  RouterEndpoint* const endpoint = FindEndpoint(message.interface_id());
  if (!endpoint || endpoint->closed) {
    CloseEndpointsOfUndeliveredMessage(std::move(message));
    return true;
  }
  if (!endpoint->client) return false;

  bool may_call;
  if (message.has_flag(kFlagIsSync)) {
    // Without this check, a peer could call any method while this sequence waits for the reply to a
    // synchronous call. Only methods that are declared as synchronous may be called during that
    // time.
    if (!message.has_flag(kFlagIsResponse) && !endpoint->client->IsSyncMethod(message.name())) {
      RaiseError();
      CloseEndpointsOfUndeliveredMessage(std::move(message));
      return true;
    }
    may_call = permission != DispatchPermission::kNoDirectCalls &&
               endpoint->task_runner->RunsTasksInCurrentSequence();
  } else {
    may_call =
        permission == DispatchPermission::kDirectCalls && endpoint->task_runner == current_runner;
  }

  if (may_call) {
    Deliver(message, endpoint->client);
  } else {
    MaybePostToProcessTasks(endpoint->task_runner.get());
  }
  return may_call;
}

// Passes the message to `client`. If `client` is null, passes it to the handler of pipe control
// messages.
void MultiplexRouter::Deliver(Message& queued, AttachedEndpointClient* client) {
  const MayAutoUnlock unlock(lock_);
  Message message = std::move(queued);
  const bool accepted =
      message.DeserializeAssociatedEndpointHandles(*this) &&
      (client ? client->HandleIncomingMessage(&message) : control_handler_.Accept(&message));
  if (!accepted) RaiseError();
}

void MultiplexRouter::CloseEndpointsOfUndeliveredMessage(Message message) {
  for (const InterfaceId id : message.payload_interface_ids()) {
    RouterEndpoint* const endpoint = FindEndpoint(id);
    if (!endpoint || endpoint->closed || endpoint->handle_created) {
      RaiseError();
      continue;
    }
    MarkClosed(*endpoint);
    const MayAutoUnlock unlock(lock_);
    control_proxy_.NotifyPeerEndpointClosed(id, std::nullopt);
  }
}

MultiplexRouter::DispatchPermission MultiplexRouter::CurrentPermission() const {
  return connector_.during_sync_handle_watcher_callback()
             ? DispatchPermission::kDirectCallsForSyncOnly
             : DispatchPermission::kDirectCalls;
}

// ---- Errors ----

void MultiplexRouter::RaiseError() {
  if (task_runner()->RunsTasksInCurrentSequence()) {
    connector_.RaiseError();
  } else {
    task_runner()->PostTask(FROM_HERE, base::BindOnce(&MultiplexRouter::RaiseError, this));
  }
}

void MultiplexRouter::OnPipeError(bool force_async) {
  const base::scoped_refptr<MultiplexRouter> self(this);
  const MayAutoLock lock(lock_);
  encountered_error_ = true;

  std::vector<base::scoped_refptr<RouterEndpoint>> endpoints;
  for (const auto& [id, endpoint] : endpoints_) endpoints.push_back(endpoint);
  for (const auto& endpoint : endpoints) {
    if (endpoint->client) {
      for (const uint64_t request_id : std::exchange(endpoint->external_sync_waiters, {}))
        endpoint->client->ForgetAsyncRequest(request_id);
      QueueErrorNotification(*endpoint);
    }
    MarkPeerClosed(*endpoint);
  }
  ProcessTasks(force_async || exclusive_sync_wait_ ? DispatchPermission::kNoDirectCalls
                                                   : CurrentPermission(),
               task_runner().get());
}

bool MultiplexRouter::DispatchErrorNotification(RouterEndpoint& endpoint,
                                                DispatchPermission permission,
                                                base::SequencedTaskRunner* current_runner) {
  AttachedEndpointClient* const client = endpoint.client;
  if (!client) return true;
  if (permission != DispatchPermission::kDirectCalls || endpoint.task_runner != current_runner) {
    MaybePostToProcessTasks(endpoint.task_runner.get());
    return false;
  }
  const std::optional<DisconnectReason> reason = endpoint.disconnect_reason;
  const MayAutoUnlock unlock(lock_);
  client->NotifyError(reason);
  return true;
}

// ---- Waiting and pausing ----

bool MultiplexRouter::WaitExclusivelyForReply(InterfaceId id, uint64_t request_id) {
  const base::scoped_refptr<MultiplexRouter> self(this);
  bool finished;
  {
    const MayAutoLock lock(lock_);
    exclusive_sync_wait_ = {id, request_id};
    while (!exclusive_sync_wait_->finished) {
      const RouterEndpoint* const endpoint = FindEndpoint(id);
      if (!endpoint || endpoint->peer_closed) break;
      const MayAutoUnlock unlock(lock_);
      if (!connector_.WaitForIncomingMessage()) break;
    }
    finished = std::exchange(exclusive_sync_wait_, std::nullopt)->finished;
  }
  ResumeDispatch();
  return finished;
}

bool MultiplexRouter::WaitForFlushToComplete(ScopedMessagePipeHandle flush_pipe) {
  if (!task_runner()->RunsTasksInCurrentSequence()) return false;
  StopWaitingForFlush();
  const auto on_closed =
      base::BindRepeating(&MultiplexRouter::OnFlushPipeClosed, base::Unretained(this));
  flush_watcher_.emplace(FROM_HERE, SimpleWatcher::ArmingPolicy::kManual, task_runner());
  flush_watcher_->Watch(flush_pipe.get(), kSignalPeerClosed, on_closed);
  // The pause ends when the other end of the flush pipe is closed. But that end may be in a message
  // that can't be read during the pause, and then nothing would ever close it. So the pause must
  // also end when the peer is gone.
  peer_watcher_.emplace(FROM_HERE, SimpleWatcher::ArmingPolicy::kManual, task_runner());
  peer_watcher_->Watch(connector_.pipe(), kSignalPeerClosed, on_closed);
  if (flush_watcher_->Arm() != FerryResult::kOk || peer_watcher_->Arm() != FerryResult::kOk) {
    StopWaitingForFlush();
    return true;
  }

  flush_pipe_ = std::move(flush_pipe);
  // `flush_watcher_` ends the pause in a task. But a sequence that is blocked in a synchronous call
  // runs no tasks. In this case, `flush_sync_watcher_` ends the pause.
  if (mode_ != RouterMode::kSingleInterface) {
    flush_sync_watcher_.emplace(flush_pipe_.get(), kSignalPeerClosed, on_closed);
    flush_sync_watcher_->AllowWokenUpBySyncWatchOnSameThread();
  }
  connector_.PauseIncomingMethodCallProcessing();
  const MayAutoLock lock(lock_);
  paused_ = true;
  for (const auto& [id, endpoint] : endpoints_) endpoint->UpdateSyncEvent();
  return true;
}

void MultiplexRouter::OnFlushPipeClosed(FerryResult) {
  const base::scoped_refptr<MultiplexRouter> self(this);
  StopWaitingForFlush();
  ResumeDispatch();
}

void MultiplexRouter::StopWaitingForFlush() {
  flush_sync_watcher_.reset();
  peer_watcher_.reset();
  flush_watcher_.reset();
  flush_pipe_.reset();
}

void MultiplexRouter::ResumeDispatch() {
  if (flush_pipe_) return;
  connector_.ResumeIncomingMethodCallProcessing();
  const MayAutoLock lock(lock_);
  paused_ = false;
  for (const auto& [id, endpoint] : endpoints_) endpoint->UpdateSyncEvent();
  ProcessTasks(DispatchPermission::kNoDirectCalls, nullptr);
}

}  // namespace ferry
