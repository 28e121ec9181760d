#include "ipc_core/driver/driver_transport.h"

#include <vector>

#include "ipc_core/wire/node_message.h"
#include "ipc_core/wire/node_message_listener.h"

namespace ipc_core {

DriverTransport::DriverTransport(DriverObject transport)
    : APIObject(kKind), transport_(std::move(transport)) {}

DriverTransport::~DriverTransport() = default;

std::pair<DriverObject, DriverObject> DriverTransport::CreatePair(const DriverTransport& a,
                                                                  const DriverTransport& b) {
  const IpcCoreDriver& driver = a.driver();
  DriverHandle for_a = kInvalidDriverHandle;
  DriverHandle for_b = kInvalidDriverHandle;
  if (driver.CreateTransports(a.transport_.handle(), b.transport_.handle(), 0, nullptr, &for_a,
                              &for_b) != Result::kOk) {
    return {};
  }
  return {DriverObject(driver, for_a), DriverObject(driver, for_b)};
}

Result DriverTransport::Activate(base::scoped_refptr<NodeMessageListener> listener) {
  {
    base::AutoLock lock(lock_);
    if (state_ != State::kInactive || !transport_.is_valid()) return Result::kFailedPrecondition;
    state_ = State::kActivating;
    listener_ = std::move(listener);
  }
  // This reference is for the driver. `OnDeactivated` releases it.
  AddRef();
  const Result result =
      driver().ActivateTransport(transport_.handle(), handle(), &OnActivity, 0, nullptr);
  if (result != Result::kOk) {
    OnDeactivated();
    return result;
  }
  {
    base::AutoLock lock(lock_);
    if (state_ == State::kActivating) {
      state_ = State::kActive;
      return Result::kOk;
    }
  }
  // Another thread has called `Deactivate` while the driver was activating the transport. At that
  // time, the driver may have been unable to deactivate the transport. So `Deactivate` has only
  // changed `state_`, and the driver is called here.
  driver().DeactivateTransport(transport_.handle(), 0, nullptr);
  return Result::kOk;
}

void DriverTransport::ReplaceListener(base::scoped_refptr<NodeMessageListener> listener) {
  base::AutoLock lock(lock_);
  // If there is no listener any more, the driver has already made its last call, and nothing would
  // ever release the new listener.
  if (listener_) std::swap(listener_, listener);
}

Result DriverTransport::Deactivate(uint32_t flags) {
  if (!transport_.is_valid()) return Result::kFailedPrecondition;
  {
    base::AutoLock lock(lock_);
    if (std::exchange(state_, State::kDeactivated) != State::kActive) return Result::kOk;
  }
  const base::scoped_refptr<DriverTransport> keep_alive(this);
  return driver().DeactivateTransport(transport_.handle(), flags, nullptr);
}

Result DriverTransport::Transmit(NodeMessage& message) {
  std::vector<DriverHandle> handles;
  if (!message.PackDriverObjects(*this, handles)) return Result::kFailedPrecondition;
  const std::span<const uint8_t> bytes = message.bytes();
  if (bytes.size() > kMaxMessageBytes || handles.size() > kMaxMessageHandles) {
    CloseDriverHandles(driver(), handles);
    return Result::kResourceExhausted;
  }
  return driver().Transmit(transport_.handle(), bytes.data(), bytes.size(), handles.data(),
                           handles.size(), 0, nullptr);
}

Result DriverTransport::Close() { return Result::kInvalidArgument; }

Result DriverTransport::OnActivity(Handle self, const void* data, size_t num_bytes,
                                   const DriverHandle* handles, size_t num_handles, uint32_t flags,
                                   const TransportActivityOptions* options) {
  const base::scoped_refptr<DriverTransport> transport = ObjectAs<DriverTransport>(self);
  if (!transport) return Result::kInvalidArgument;
  if (flags & kTransportActivityDeactivated) {
    transport->OnDeactivated();
    return Result::kOk;
  }

  const base::scoped_refptr<NodeMessageListener> listener = transport->GetListener();
  if (flags & kTransportActivityError) {
    if (listener) listener->OnTransportError();
    return Result::kOk;
  }

  const RawMessage raw{{static_cast<const uint8_t*>(data), num_bytes}, {handles, num_handles}};
  DriverObject envelope(transport->driver(), options ? options->envelope : kInvalidDriverHandle);
  if (!listener) {
    CloseDriverHandles(transport->driver(), raw.handles);
    return Result::kInvalidArgument;
  }
  return listener->OnTransportMessage(raw, *transport, std::move(envelope))
             ? Result::kOk
             : Result::kInvalidArgument;
}

base::scoped_refptr<NodeMessageListener> DriverTransport::GetListener() {
  base::AutoLock lock(lock_);
  return listener_;
}

void DriverTransport::OnDeactivated() {
  base::scoped_refptr<NodeMessageListener> listener;
  {
    base::AutoLock lock(lock_);
    state_ = State::kDeactivated;
    std::swap(listener, listener_);
  }
  // The listener may not know yet that the transport has ended, for example if the driver has
  // refused the activation. A listener that has called `Deactivate` itself ignores this error.
  if (listener) listener->OnTransportError();
  listener.reset();
  Release();
}

}  // namespace ipc_core
