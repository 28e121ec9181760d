#ifndef IPC_CORE_DRIVER_DRIVER_TRANSPORT_H_
#define IPC_CORE_DRIVER_DRIVER_TRANSPORT_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <utility>

#include "base/core/lock.h"
#include "base/memory/ref_counted.h"
#include "ipc_core/driver/driver_object.h"
#include "ipc_core/objects/api_object.h"

namespace ipc_core {

class NodeMessage;
class NodeMessageListener;

// A message as the driver delivers it. The function that receives a `RawMessage` takes ownership of
// the handles.
struct RawMessage {
  std::span<const uint8_t> data;
  std::span<const DriverHandle> handles;
};

// One end of a transport. When the driver calls the core, it names the transport by a handle to
// this object, so this class is an `APIObject`. May be used on any thread.
class DriverTransport final : public APIObject {
 public:
  static constexpr ObjectKind kKind = ObjectKind::kTransport;

  // The size of the largest message that a driver must be able to carry. The 64 bytes are left for
  // a header that the driver may add.
  static constexpr size_t kMaxMessageBytes = (256 << 20) - 64;
  static constexpr size_t kMaxMessageHandles = 1024;

  explicit DriverTransport(DriverObject transport);

  // Creates two transports that are connected to each other. The first is meant for the node at the
  // other end of `a`, and the second for the node at the other end of `b`. Both are empty if the
  // driver can't create them.
  static std::pair<DriverObject, DriverObject> CreatePair(const DriverTransport& a,
                                                          const DriverTransport& b);

  const DriverObject& driver_object() const { return transport_; }
  const IpcCoreDriver& driver() const { return *transport_.driver(); }

  // Gives up ownership of the driver's transport. It must never have been activated, and nothing
  // else may be using it.
  DriverObject TakeDriverObject() { return std::move(transport_); }

  // Starts to deliver messages and errors to `listener`. Works only once, and not after
  // `Deactivate`. The transport keeps a reference to `listener` until the driver has confirmed the
  // deactivation or has refused the activation. In both cases, the last call that `listener` gets
  // is `OnTransportError`.
  [[nodiscard]] Result Activate(base::scoped_refptr<NodeMessageListener> listener);

  // Replaces the listener of an active transport. If this is called while a message is being
  // delivered, the new listener gets the next message.
  void ReplaceListener(base::scoped_refptr<NodeMessageListener> listener);

  // Deactivates the transport. `flags` are those of `IpcCoreDriver::DeactivateTransport`. May be
  // called at any time and several times, but only the first call has an effect. Messages that are
  // already being delivered still reach the listener.
  Result Deactivate(uint32_t flags = 0);

  // Sends `message` and consumes its driver objects. Returns `kFailedPrecondition` if the driver
  // objects can't be serialized, and `kResourceExhausted` if the message is too large.
  Result Transmit(NodeMessage& message);

  // APIObject:
  Result Close() override;

 private:
  enum class State { kInactive, kActivating, kActive, kDeactivated };

  ~DriverTransport() override;

  static Result OnActivity(Handle self, const void* data, size_t num_bytes,
                           const DriverHandle* handles, size_t num_handles, uint32_t flags,
                           const TransportActivityOptions* options);

  base::scoped_refptr<NodeMessageListener> GetListener();
  void OnDeactivated();

  DriverObject transport_;

  base::Lock lock_;
  State state_ = State::kInactive;
  base::scoped_refptr<NodeMessageListener> listener_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_DRIVER_DRIVER_TRANSPORT_H_
