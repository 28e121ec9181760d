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
  // These two modes serve only the primary interface. Everything happens on the router's sequence,
  // without a lock.
  kSingleInterface = 0,
  kSingleInterfaceWithSyncMethods = 1,
  // Messages can bring endpoints of further interfaces, and the clients of endpoints can live on
  // other sequences.
  kMultiInterface = 2,
};

// Lets several endpoints share one message pipe. Each message contains the id of an endpoint, and
// goes to the client of that endpoint.
//
// The router dispatches the messages in the order in which they arrive. A message waits in a queue
// if no client is attached yet, or if the client lives on another sequence. Only synchronous
// messages can overtake others, since a blocked sequence may be waiting for them.
//
// Every error closes the pipe. Each client is notified of that after it has got all its messages.
// During a call, a client may do anything, even release the last reference to the router.
//
// Must be used on its own sequence, except for the functions that `AssociatedGroupController`
// allows on every sequence.
class MultiplexRouter final : public AssociatedGroupController,
                              private MessageReceiver,
                              private PipeControlMessageHandlerDelegate {
 public:
  // The routers at the two ends of a pipe must have different values of `set_namespace_bit`, so
  // that they never choose the same id for an endpoint. `interface_name` is the name of the primary
  // interface. It must be a string literal, or null. Nothing is read from the pipe until
  // `StartReceiving` is called.
  static base::scoped_refptr<MultiplexRouter> Create(
      ScopedMessagePipeHandle pipe, RouterMode mode, bool set_namespace_bit,
      base::scoped_refptr<base::SequencedTaskRunner> task_runner, const char* interface_name);
  void StartReceiving();
  // Calls `Create` and `StartReceiving`. Messages wait until their client is attached.
  static base::scoped_refptr<MultiplexRouter> CreateAndStartReceiving(
      ScopedMessagePipeHandle pipe, RouterMode mode, bool set_namespace_bit,
      base::scoped_refptr<base::SequencedTaskRunner> task_runner, const char* interface_name);

  // From now on, each message that arrives gets a weak reference to `group`.
  void SetConnectionGroup(ConnectionGroup::Ref group);

  // Closes the pipe. Clients that are still attached are notified in later tasks.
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

  // Says which messages the router may pass to their clients directly. For all others it posts a
  // task.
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

  // The caller of these functions must not hold `lock_`, because they acquire it.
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

  // The caller of the functions below must hold `lock_`. They release it while they call clients
  // and other objects.
  bool AdmitInterfaceIds(const Message& message);
  bool MayTryNow(Message& message);
  void Enqueue(Message message);
  void ProcessTasks(DispatchPermission permission, base::SequencedTaskRunner* current_runner);
  void MaybePostToProcessTasks(base::SequencedTaskRunner* runner);
  // Returns false if the message has to wait in the queue.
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
  // These two functions record that one end of the pipe has closed the endpoint. They delete the
  // endpoint if the other end has closed it as well.
  void MarkClosed(RouterEndpoint& endpoint);
  void MarkPeerClosed(RouterEndpoint& endpoint);

  const RouterMode mode_;
  const bool set_namespace_bit_;
  Connector connector_;
  PipeControlMessageHandler control_handler_{this};
  PipeControlMessageProxy control_proxy_{&connector_};
  // These members exist only while `WaitForFlushToComplete` has paused the dispatch.
  ScopedMessagePipeHandle flush_pipe_;
  std::optional<SimpleWatcher> flush_watcher_;
  std::optional<SyncHandleWatcher> flush_sync_watcher_;
  std::optional<SimpleWatcher> peer_watcher_;

  // Guards all members below. Exists only in the mode kMultiInterface.
  std::optional<base::Lock> lock_;
  std::map<InterfaceId, base::scoped_refptr<RouterEndpoint>> endpoints_;
  base::CircularDeque<std::unique_ptr<RouterTask>> tasks_;
  // For each interface id, the tasks in `tasks_` that hold a synchronous message. No queue in this
  // map is empty.
  std::map<InterfaceId, base::CircularDeque<RouterTask*>> sync_tasks_;
  std::optional<ExclusiveSyncWait> exclusive_sync_wait_;
  // The task runner to which `RunPostedTasks` was posted. Null if the function isn't pending.
  base::scoped_refptr<base::SequencedTaskRunner> posted_to_;
  bool processing_tasks_ = false;
  bool encountered_error_ = false;
  bool paused_ = false;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_DISPATCH_MULTIPLEX_ROUTER_H_
