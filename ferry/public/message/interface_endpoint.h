#ifndef FERRY_PUBLIC_MESSAGE_INTERFACE_ENDPOINT_H_
#define FERRY_PUBLIC_MESSAGE_INTERFACE_ENDPOINT_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/task/sequenced_task_runner.h"

// One message pipe can carry the messages of several interfaces. Each of these interfaces has one
// endpoint at either end of the pipe. Endpoints that share a pipe are called associated.
//
// At each end of the pipe an `AssociatedGroupController` manages the endpoints, and each endpoint
// has a client, which sends and receives its messages. This header declares what controllers and
// clients can ask of each other.
namespace ferry {

class AssociatedGroupController;
class Message;

using InterfaceId = uint32_t;
// The id of the interface for which the pipe was made.
inline constexpr InterfaceId kPrimaryInterfaceId = 0;
// No interface has this id. Messages with this id concern the pipe itself.
inline constexpr InterfaceId kInvalidInterfaceId = 0xFFFFFFFF;
// Both ends of a pipe can assign ids to further interfaces. The end with the remote sets this bit
// in its ids, and the end with the receiver doesn't. So both ends never assign the same id.
inline constexpr InterfaceId kInterfaceIdNamespaceBit = 0x80000000;

// The reason that a peer can give when it closes its endpoint.
struct DisconnectReason {
  uint32_t custom_reason = 0;
  std::string description;
};

// Owns one endpoint or none. Closes the endpoint when destroyed. Not thread-safe.
class ScopedInterfaceEndpointHandle {
 public:
  ScopedInterfaceEndpointHandle();
  ScopedInterfaceEndpointHandle(ScopedInterfaceEndpointHandle&& other) noexcept;
  ~ScopedInterfaceEndpointHandle();

  bool IsValid() const { return static_cast<bool>(controller_); }
  InterfaceId GetId() const { return IsValid() ? id_ : kInvalidInterfaceId; }
  AssociatedGroupController* GetGroupController() const { return controller_.get(); }

  // Every handle is associated with its controller from the beginning. So `IsPendingAssociation`
  // returns false, and `SetAssociationEventHandler` never runs its handler.
  bool IsPendingAssociation() const { return false; }
  void SetAssociationEventHandler(base::OnceClosure handler) {}

  // Closes the endpoint and sends the reason to the peer.
  void ResetWithReason(uint32_t custom_reason, std::string_view description);

 private:
  friend class AssociatedGroupController;
  ScopedInterfaceEndpointHandle(InterfaceId id, AssociatedGroupController* controller);

  void Close(const std::optional<DisconnectReason>& reason);

  InterfaceId id_ = kInvalidInterfaceId;
  base::scoped_refptr<AssociatedGroupController> controller_;
};

// Receives the messages of an endpoint. Unless a comment says otherwise, the controller calls these
// functions on the sequence that was passed to `AttachEndpointClient`, and holds no lock meanwhile.
class AttachedEndpointClient {
 public:
  // Returns false to reject the message. The controller then closes the pipe.
  virtual bool HandleIncomingMessage(Message* message) = 0;

  // Is called when the peer has closed its endpoint or the whole pipe. Can be called more than
  // once.
  virtual void NotifyError(const std::optional<DisconnectReason>& reason) = 0;

  // Returns whether the method with this ordinal can be called synchronously. Is called on any
  // sequence, while the controller holds its lock.
  virtual bool IsSyncMethod(uint32_t ordinal) const = 0;
  // Is called when no reply to the request `request_id` can arrive any more. This can happen on any
  // sequence, while the controller holds its lock.
  virtual void ForgetAsyncRequest(uint64_t request_id) = 0;

 protected:
  ~AttachedEndpointClient() = default;
};

// What the client of an endpoint can do with the endpoint. Must be used on the client's sequence,
// and not after the client was detached.
class InterfaceEndpointController {
 public:
  // Returns false if the message can't be sent.
  virtual bool SendMessage(Message* message) = 0;

  // From now on, synchronous messages of this endpoint are dispatched during every synchronous wait
  // on this sequence, and not only while this endpoint itself waits.
  virtual void AllowWokenUpBySyncWatchOnSameThread() = 0;

  // Blocks until `*should_stop` is true, and dispatches synchronous messages meanwhile. Returns
  // false if no more messages can arrive, or if the client was detached.
  virtual bool SyncWatch(const bool* should_stop) = 0;

  // Blocks until the reply to the request `request_id` has been dispatched, and dispatches no other
  // message meanwhile. Returns false if the reply can't arrive any more. But if the peer closes the
  // endpoint during the wait, the result can be true without a reply.
  virtual bool SyncWatchExclusive(uint64_t request_id) = 0;

  // Must be called if another sequence waits for the reply to a synchronous request. The controller
  // then dispatches the reply as soon as it arrives, before messages that are still queued.
  virtual void RegisterExternalSyncWaiter(uint64_t request_id) = 0;

 protected:
  ~InterfaceEndpointController() = default;
};

// Manages the endpoints at one end of a pipe. References to it can be taken and released on any
// sequence. It is always destroyed on its own sequence.
class AssociatedGroupController : private base::RefCountedThreadSafeBase {
 public:
  using RefCountedThreadSafeBase::AddRef;
  void Release() const;

  // Returns the id that stands for `handle_to_send` in a message, if the handle doesn't belong to a
  // pipe yet. In this program, every handle belongs to a pipe from the beginning. So the result is
  // always `kInvalidInterfaceId`.
  virtual InterfaceId AssociateInterface(ScopedInterfaceEndpointHandle& handle_to_send) = 0;

  // Returns the handle of the endpoint `id`. Returns an invalid handle if the endpoint is closed,
  // or if its handle was returned before.
  virtual ScopedInterfaceEndpointHandle CreateLocalEndpointHandle(InterfaceId id) = 0;

  // Closes the endpoint `id`. Only the endpoint's handle calls this.
  virtual void CloseEndpointHandle(InterfaceId id,
                                   const std::optional<DisconnectReason>& reason) = 0;

  // Must be called when the peer of the endpoint `id` is known to be gone. May be called on any
  // sequence.
  virtual void NotifyLocalEndpointOfPeerClosure(InterfaceId id) = 0;

  // Passes the endpoint's messages to `client` in tasks of `task_runner` from now on, including
  // messages that have arrived before. The controller owns the returned object.
  virtual InterfaceEndpointController* AttachEndpointClient(
      const ScopedInterfaceEndpointHandle& handle, AttachedEndpointClient* client,
      base::scoped_refptr<base::SequencedTaskRunner> task_runner) = 0;
  // Must be called on the client's sequence before the client is destroyed.
  virtual void DetachEndpointClient(const ScopedInterfaceEndpointHandle& handle) = 0;

  // Closes the pipe because of an error. The clients are told in a later task. May be called on any
  // sequence.
  virtual void RaiseError() = 0;

  // Returns whether the receiver that writes to the pipe prefers serialized messages (see
  // `MessageReceiver`). May be called on any sequence.
  virtual bool PrefersSerializedMessages() = 0;

 protected:
  explicit AssociatedGroupController(base::scoped_refptr<base::SequencedTaskRunner> task_runner);
  virtual ~AssociatedGroupController();

  ScopedInterfaceEndpointHandle CreateScopedHandle(InterfaceId id) { return {id, this}; }
  const base::scoped_refptr<base::SequencedTaskRunner>& task_runner() const { return task_runner_; }

 private:
  const base::scoped_refptr<base::SequencedTaskRunner> task_runner_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_INTERFACE_ENDPOINT_H_
