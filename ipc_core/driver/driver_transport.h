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

// A message as the driver delivers it. Whoever gets this owns the handles.
struct RawMessage {
  std::span<const uint8_t> data;
  std::span<const DriverHandle> handles;
};

// One end of a driver's transport. It is an API object so that the driver can name it in its
// calls. May be used on any thread.
class DriverTransport final : public APIObject {
 public:
  static constexpr ObjectKind kKind = ObjectKind::kTransport;

  // The most that a driver has to carry in one message. This leaves it room for a header.
  static constexpr size_t kMaxMessageBytes = (256 << 20) - 64;
  static constexpr size_t kMaxMessageHandles = 1024;

  explicit DriverTransport(DriverObject transport);

  // Two joined transports, for the nodes at the far ends of `a` and `b`. Both are empty if the
  // driver can't make them.
  static std::pair<DriverObject, DriverObject> CreatePair(const DriverTransport& a,
                                                          const DriverTransport& b);

  const DriverObject& driver_object() const { return transport_; }
  const IpcCoreDriver& driver() const { return *transport_.driver(); }

  // Gives away a transport that was never activated and that nobody else uses.
  DriverObject TakeDriverObject() { return std::move(transport_); }

  // Lets messages and errors flow to `listener`, which is kept until the driver has confirmed the
  // deactivation. Works once, and not after `Deactivate`. The last thing that the listener gets is
  // an error, also if the driver refuses the activation.
  [[nodiscard]] Result Activate(base::scoped_refptr<NodeMessageListener> listener);

  // Hands an active transport on. Called within a delivery, it holds from the next one.
  void ReplaceListener(base::scoped_refptr<NodeMessageListener> listener);

  // May be called at any time, and again; only the first call's flags count, which are the
  // driver's. Deliveries that are under way still arrive.
  Result Deactivate(uint32_t flags = 0);

  // Uses the message's driver objects up. `kFailedPrecondition` if they can't be packed,
  // `kResourceExhausted` if the message is too large.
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
