#ifndef FERRY_PUBLIC_DISPATCH_MULTIPLEX_ROUTER_H_
#define FERRY_PUBLIC_DISPATCH_MULTIPLEX_ROUTER_H_

#include <stdint.h>

#include <map>
#include <memory>
#include <optional>

#include "base/containers/circular_deque.h"
#include "base/core/lock.h"
#include "ferry/public/dispatch/connector.h"
#include "ferry/public/dispatch/pipe_control.h"
#include "ferry/public/message/interface_endpoint.h"

namespace ferry {

enum class RouterMode : int32_t {
  // These two serve only the primary interface, all on the router's sequence and without a lock.
  kSingleInterface = 0,
  kSingleInterfaceWithSyncMethods = 1,
  // Messages may bring further endpoints, and clients may live on other sequences.
  kMultiInterface = 2,
};

// Shares one message pipe among endpoints. Each message goes to the client of the endpoint that it
// names, in the order of the pipe: at once where that is possible, else through a queue that waits
// for the client to attach or for a task on its sequence. Only synchronous messages overtake, to
// reach a sequence that is blocked.
//
// Whatever goes wrong breaks the pipe, and every client is then told, after the messages that had
// arrived. Clients may do anything while they are called, also drop the last reference.
//
// Used on its own sequence, but for what `AssociatedGroupController` allows.
class MultiplexRouter final : public AssociatedGroupController,
                              private MessageReceiver,
                              private PipeControlMessageHandlerDelegate {
 public:
  // The routers at the two ends of a pipe differ in `set_namespace_bit`. `interface_name`, that of
  // the primary interface, is a constant text or null. Nothing is read before `StartReceiving`.
  static base::scoped_refptr<MultiplexRouter> Create(
      ScopedMessagePipeHandle pipe, RouterMode mode, bool set_namespace_bit,
      base::scoped_refptr<base::SequencedTaskRunner> task_runner, const char* interface_name);
  void StartReceiving();
  // Both at once. Messages wait for their clients.
  static base::scoped_refptr<MultiplexRouter> CreateAndStartReceiving(
      ScopedMessagePipeHandle pipe, RouterMode mode, bool set_namespace_bit,
      base::scoped_refptr<base::SequencedTaskRunner> task_runner, const char* interface_name);

  // Later messages carry this group.
  void SetConnectionGroup(ConnectionGroup::Ref group);

  // Clients that are still attached are told in later tasks.
  void CloseMessagePipe();

  // AssociatedGroupController:
  InterfaceId AssociateInterface(ScopedInterfaceEndpointHandle& handle_to_send) override;
  ScopedInterfaceEndpointHandle CreateLocalEndpointHandle(InterfaceId id) override;
  void CloseEndpointHandle(InterfaceId id, const std::optional<DisconnectReason>& reason) override;
  void NotifyLocalEndpointOfPeerClosure(InterfaceId id) override;
  InterfaceEndpointController* AttachEndpointClient(
      const ScopedInterfaceEndpointHandle& handle, AttachedEndpointClient* client,
      base::scoped_refptr<base::SequencedTaskRunner> task_runner) override;
  void DetachEndpointClient(const ScopedInterfaceEndpointHandle& handle) override;
  void RaiseError() override;
  bool PrefersSerializedMessages() override;

 private:
  class RouterEndpoint;
  struct RouterTask;

  // Whom the router may call right now.
  enum class DispatchPermission { kNoDirectCalls, kDirectCallsForSyncOnly, kDirectCalls };

  struct ExclusiveSyncWait {
    InterfaceId interface_id;
    uint64_t request_id;
    bool finished = false;
  };

  MultiplexRouter(ScopedMessagePipeHandle pipe, RouterMode mode, bool set_namespace_bit,
                  base::scoped_refptr<base::SequencedTaskRunner> task_runner,
                  const char* interface_name);
  ~MultiplexRouter() override;

  // These take the lock themselves.
  bool Accept(Message* message) override;
  bool OnPeerAssociatedEndpointClosed(InterfaceId id,
                                      const std::optional<DisconnectReason>& reason) override;
  bool WaitForFlushToComplete(ScopedMessagePipeHandle flush_pipe) override;
  void OnFlushPipeClosed(FerryResult);
  void StopWaitingForFlush();
  void ResumeDispatch();
  void RunPostedTasks();
  void OnPipeError(bool force_async);
  bool WaitExclusivelyForReply(InterfaceId id, uint64_t request_id);

  // These are called with the lock held, and let go of it while they call out.
  bool AdmitInterfaceIds(const Message& message);
  bool MayTryNow(Message& message);
  void Enqueue(Message message);
  void ProcessTasks(DispatchPermission permission, base::SequencedTaskRunner* current_runner);
  void MaybePostToProcessTasks(base::SequencedTaskRunner* runner);
  // False when the task has to wait.
  bool DispatchIncomingMessage(Message& message, DispatchPermission permission,
                               base::SequencedTaskRunner* current_runner);
  bool DispatchErrorNotification(RouterEndpoint& endpoint, DispatchPermission permission,
                                 base::SequencedTaskRunner* current_runner);
  void Deliver(Message& queued, AttachedEndpointClient* client);
  void CloseEndpointsOfUndeliveredMessage(Message message);
  RouterTask* TakeFirstSyncTask(InterfaceId id);
  DispatchPermission CurrentPermission() const;

  RouterEndpoint* FindEndpoint(InterfaceId id);
  RouterEndpoint& FindOrAddEndpoint(InterfaceId id);
  void QueueErrorNotification(RouterEndpoint& endpoint);
  // Both forget the endpoint once it is closed at both ends.
  void MarkClosed(RouterEndpoint& endpoint);
  void MarkPeerClosed(RouterEndpoint& endpoint);

  const RouterMode mode_;
  const bool set_namespace_bit_;
  Connector connector_;
  PipeControlMessageHandler control_handler_{this};
  PipeControlMessageProxy control_proxy_{&connector_};
  // While a flush is awaited.
  ScopedMessagePipeHandle flush_pipe_;
  std::optional<SimpleWatcher> flush_watcher_;
  std::optional<SyncHandleWatcher> flush_sync_watcher_;
  std::optional<SimpleWatcher> peer_watcher_;

  // Guards all that follows.
  std::optional<base::Lock> lock_;
  std::map<InterfaceId, base::scoped_refptr<RouterEndpoint>> endpoints_;
  base::CircularDeque<std::unique_ptr<RouterTask>> tasks_;
  // Those of `tasks_` that hold synchronous messages. No queue is empty.
  std::map<InterfaceId, base::CircularDeque<RouterTask*>> sync_tasks_;
  std::optional<ExclusiveSyncWait> exclusive_sync_wait_;
  // Where `RunPostedTasks` is pending, if anywhere.
  base::scoped_refptr<base::SequencedTaskRunner> posted_to_;
  bool processing_tasks_ = false;
  bool encountered_error_ = false;
  bool paused_ = false;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_DISPATCH_MULTIPLEX_ROUTER_H_
