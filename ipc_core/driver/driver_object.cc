/*
 * Manages the lifetime of a driver handle and converts it to and from a form that can be sent over
 * a transport. Questions about serialization are answered by calling the driver's `Serialize`
 * without buffers and looking at its result or at the sizes it reports. A successful `Serialize`
 * with buffers consumes the handle.
 */
#include "ipc_core/driver/driver_object.h"

#include "base/core/check.h"
#include "ipc_core/driver/driver_transport.h"

namespace ipc_core {

// After the swaps, `taken` holds the old handle and closes it. Assigning an object to itself keeps
// its handle.
DriverObject& DriverObject::operator=(DriverObject&& other) noexcept {
  DriverObject taken(std::move(other));
  std::swap(driver_, taken.driver_);
  std::swap(handle_, taken.handle_);
  return *this;
}

DriverObject DriverObject::Deserialize(const DriverTransport& transport,
                                       std::span<const uint8_t> data,
                                       std::span<const DriverHandle> handles) {
  const IpcCoreDriver& driver = transport.driver();
  DriverHandle handle = kInvalidDriverHandle;
  const Result result = driver.Deserialize(data.data(), data.size(), handles.data(), handles.size(),
                                           transport.driver_object().handle(), 0, nullptr, &handle);
  return result == Result::kOk ? DriverObject(driver, handle) : DriverObject();
}

void DriverObject::reset() {
  // `release` empties the object before the driver is called, so the handle can't be closed twice.
  if (is_valid()) driver_->Close(release(), 0, nullptr);
}

bool DriverObject::IsSerializable() const {
  const Result result = SerializeWithoutRoom(kInvalidDriverHandle);
  // Without a transport, either result means that the object can be sent in some way. For a
  // specific transport, `CanTransmitOn` accepts only `kResourceExhausted`, which says that nothing
  // but room was missing.
  return result == Result::kResourceExhausted || result == Result::kAborted;
}

bool DriverObject::CanTransmitOn(const DriverTransport& transport) const {
  return SerializeWithoutRoom(transport.driver_object().handle()) == Result::kResourceExhausted;
}

DriverObject::SerializedDimensions DriverObject::GetSerializedDimensions(
    const DriverTransport& transport) const {
  CHECK(is_valid());
  SerializedDimensions dimensions;
  // The result is ignored, since without buffers the call serves only to fill in the sizes.
  driver_->Serialize(handle_, transport.driver_object().handle(), 0, nullptr, nullptr,
                     &dimensions.num_bytes, nullptr, &dimensions.num_handles);
  return dimensions;
}

bool DriverObject::Serialize(const DriverTransport& transport, std::span<uint8_t> data,
                             std::span<DriverHandle> handles) {
  size_t num_bytes = data.size();
  size_t num_handles = handles.size();
  if (driver_->Serialize(handle_, transport.driver_object().handle(), 0, nullptr, data.data(),
                         &num_bytes, handles.data(), &num_handles) != Result::kOk) {
    return false;
  }
  // The driver has consumed the handle, so it is forgotten here and not closed.
  handle_ = kInvalidDriverHandle;
  return true;
}

Result DriverObject::SerializeWithoutRoom(DriverHandle transport) const {
  if (!is_valid()) return Result::kInvalidArgument;
  return driver_->Serialize(handle_, transport, 0, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void CloseDriverHandles(const IpcCoreDriver& driver, std::span<const DriverHandle> handles) {
  for (const DriverHandle handle : handles) DriverObject(driver, handle).reset();
}

}  // namespace ipc_core
