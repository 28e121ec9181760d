#ifndef IPC_CORE_DRIVER_DRIVER_OBJECT_H_
#define IPC_CORE_DRIVER_DRIVER_OBJECT_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <utility>

#include "ipc_core/ipc_core.h"

namespace ipc_core {

class DriverTransport;

// Owns a handle of the driver. The destructor closes the handle, unless it was released or
// serialized.
class DriverObject {
 public:
  struct SerializedDimensions {
    size_t num_bytes = 0;
    size_t num_handles = 0;
  };

  DriverObject() = default;
  // If `handle` is `kInvalidDriverHandle`, the object is empty.
  DriverObject(const IpcCoreDriver& driver, DriverHandle handle)
      : driver_(&driver), handle_(handle) {}
  DriverObject(DriverObject&& other) noexcept : driver_(other.driver_), handle_(other.release()) {}
  DriverObject& operator=(DriverObject&& other) noexcept;
  ~DriverObject() { reset(); }

  // Recreates an object from the `data` and `handles` that `Serialize` has written on the other
  // node. Consumes `handles`. Returns an empty object on failure.
  static DriverObject Deserialize(const DriverTransport& transport, std::span<const uint8_t> data,
                                  std::span<const DriverHandle> handles);

  bool is_valid() const { return handle_ != kInvalidDriverHandle; }
  const IpcCoreDriver* driver() const { return driver_; }
  DriverHandle handle() const { return handle_; }

  void reset();
  [[nodiscard]] DriverHandle release() { return std::exchange(handle_, kInvalidDriverHandle); }

  // `IsSerializable` returns true if there is any kind of transport over which the object can be
  // sent. `CanTransmitOn` returns true if the object can be sent over `transport`. Both return
  // false for an empty object.
  bool IsSerializable() const;
  bool CanTransmitOn(const DriverTransport& transport) const;

  // Returns the sizes of the buffers that `Serialize` needs. The object must not be empty.
  SerializedDimensions GetSerializedDimensions(const DriverTransport& transport) const;

  // Turns the driver's object into `data` and `handles`, from which `Deserialize` can recreate it,
  // and makes this `DriverObject` empty. Returns false and changes nothing if the object can't be
  // serialized.
  [[nodiscard]] bool Serialize(const DriverTransport& transport, std::span<uint8_t> data,
                               std::span<DriverHandle> handles);

 private:
  Result SerializeWithoutRoom(DriverHandle transport) const;

  const IpcCoreDriver* driver_ = nullptr;
  DriverHandle handle_ = kInvalidDriverHandle;
};

// Closes all `handles` that are valid.
void CloseDriverHandles(const IpcCoreDriver& driver, std::span<const DriverHandle> handles);

}  // namespace ipc_core

#endif  // IPC_CORE_DRIVER_DRIVER_OBJECT_H_
