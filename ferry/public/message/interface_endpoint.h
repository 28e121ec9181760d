#ifndef FERRY_PUBLIC_MESSAGE_INTERFACE_ENDPOINT_H_
#define FERRY_PUBLIC_MESSAGE_INTERFACE_ENDPOINT_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/task/sequenced_task_runner.h"

// One pipe can carry several interfaces. Each has an endpoint at either end of the pipe, and a
// controller looks after all endpoints of one end. These are the terms on which a controller and
// those who use its endpoints meet.
namespace ferry {

class AssociatedGroupController;
class Message;

using InterfaceId = uint32_t;
// The interface for which the pipe was made.
inline constexpr InterfaceId kPrimaryInterfaceId = 0;
// No interface. Messages with this id concern the pipe itself.
inline constexpr InterfaceId kInvalidInterfaceId = 0xFFFFFFFF;
// Set in the ids that the remote's end of the pipe hands out, clear in those of the receiver's.
inline constexpr InterfaceId kInterfaceIdNamespaceBit = 0x80000000;

// Why the peer closed its endpoint, if it cared to say.
struct DisconnectReason {
  uint32_t custom_reason = 0;
  std::string description;
};

// Owns one endpoint, or nothing, and closes it when it goes. Used on one sequence at a time.
class ScopedInterfaceEndpointHandle {
 public:
  ScopedInterfaceEndpointHandle();
  ScopedInterfaceEndpointHandle(ScopedInterfaceEndpointHandle&& other) noexcept;
  ~ScopedInterfaceEndpointHandle();

  bool IsValid() const { return static_cast<bool>(controller_); }
  InterfaceId GetId() const { return IsValid() ? id_ : kInvalidInterfaceId; }
  AssociatedGroupController* GetGroupController() const { return controller_.get(); }

  // A handle is made by its controller, so it never waits to be associated with one, and the
  // handler that would be told of that never runs.
  bool IsPendingAssociation() const { return false; }
  void SetAssociationEventHandler(base::OnceClosure handler) {}

  // Closes the endpoint now and tells the peer why.
  void ResetWithReason(uint32_t custom_reason, std::string_view description);

 private:
  friend class AssociatedGroupController;
  ScopedInterfaceEndpointHandle(InterfaceId id, AssociatedGroupController* controller);

  void Close(const std::optional<DisconnectReason>& reason);

  InterfaceId id_ = kInvalidInterfaceId;
  base::scoped_refptr<AssociatedGroupController> controller_;
};

// The client of an endpoint, as the endpoint's controller sees it. Called on the sequence that the
// client named when it attached, with no lock held, unless said otherwise.
class AttachedEndpointClient {
 public:
  // False rejects the message, which breaks the pipe.
  virtual bool HandleIncomingMessage(Message* message) = 0;

  // The peer's endpoint, or the whole pipe, is gone. May come more than once.
  virtual void NotifyError(const std::optional<DisconnectReason>& reason) = 0;

  // These two are called on any sequence and under the controller's lock.
  virtual bool IsSyncMethod(uint32_t ordinal) const = 0;
  virtual void ForgetAsyncRequest(uint64_t request_id) = 0;

 protected:
  ~AttachedEndpointClient() = default;
};

// An endpoint, as its client sees it. Used on the client's sequence until it detaches.
class InterfaceEndpointController {
 public:
  // False when the pipe is broken.
  virtual bool SendMessage(Message* message) = 0;

  // From now on, whoever waits for a synchronous reply on this sequence also dispatches the
  // synchronous messages of this endpoint.
  virtual void AllowWokenUpBySyncWatchOnSameThread() = 0;

  // Blocks, and dispatches synchronous messages, until `*should_stop` is true. False when no more
  // of them can come, or the client was detached.
  virtual bool SyncWatch(const bool* should_stop) = 0;

  // Blocks until the reply to `request_id` has been dispatched, and dispatches nothing else.
  virtual bool SyncWatchExclusive(uint64_t request_id) = 0;

  // Somebody on another sequence waits for this synchronous reply: it overtakes queued messages.
  virtual void RegisterExternalSyncWaiter(uint64_t request_id) = 0;

 protected:
  ~InterfaceEndpointController() = default;
};

// Looks after the endpoints of one end of a pipe. References to it are taken and dropped on any
// sequence, but count as dropped only on its own, where it is destroyed.
class AssociatedGroupController : private base::RefCountedThreadSafeBase {
 public:
  using RefCountedThreadSafeBase::AddRef;
  void Release() const;

  // The id under which a handle that is pending association travels in a message. Any other handle
  // is left as it is and gets `kInvalidInterfaceId`.
  virtual InterfaceId AssociateInterface(ScopedInterfaceEndpointHandle& handle_to_send) = 0;

  // The one handle for `id`; an invalid one when it was handed out before or the endpoint is
  // closed.
  virtual ScopedInterfaceEndpointHandle CreateLocalEndpointHandle(InterfaceId id) = 0;

  // Called by a handle that goes.
  virtual void CloseEndpointHandle(InterfaceId id,
                                   const std::optional<DisconnectReason>& reason) = 0;

  // The peer of this endpoint is known to be gone. From any sequence.
  virtual void NotifyLocalEndpointOfPeerClosure(InterfaceId id) = 0;

  // From now on the endpoint's messages, also those that have waited, go to `client` on
  // `task_runner`. The result belongs to the controller.
  virtual InterfaceEndpointController* AttachEndpointClient(
      const ScopedInterfaceEndpointHandle& handle, AttachedEndpointClient* client,
      base::scoped_refptr<base::SequencedTaskRunner> task_runner) = 0;
  // On the client's sequence, before the client goes.
  virtual void DetachEndpointClient(const ScopedInterfaceEndpointHandle& handle) = 0;

  // Breaks the pipe. The clients learn of it in a later task. From any sequence.
  virtual void RaiseError() = 0;

  // What the `MessageReceiver` that writes to the pipe answers. From any sequence.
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
