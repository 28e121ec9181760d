#ifndef IPC_CORE_DRIVER_DRIVER_OBJECT_H_
#define IPC_CORE_DRIVER_DRIVER_OBJECT_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <utility>

#include "ipc_core/ipc_core.h"

namespace ipc_core {

class DriverTransport;

// Owns one handle of a driver, and closes it unless it is released or serialized.
class DriverObject {
 public:
  struct SerializedDimensions {
    size_t num_bytes = 0;
    size_t num_handles = 0;
  };

  DriverObject() = default;
  // `kInvalidDriverHandle` gives an empty object.
  DriverObject(const IpcCoreDriver& driver, DriverHandle handle)
      : driver_(&driver), handle_(handle) {}
  DriverObject(DriverObject&& other) noexcept : driver_(other.driver_), handle_(other.release()) {}
  DriverObject& operator=(DriverObject&& other) noexcept;
  ~DriverObject() { reset(); }

  // Rebuilds what `Serialize` made on the other node, and consumes `handles`. Empty on failure.
  static DriverObject Deserialize(const DriverTransport& transport, std::span<const uint8_t> data,
                                  std::span<const DriverHandle> handles);

  bool is_valid() const { return handle_ != kInvalidDriverHandle; }
  const IpcCoreDriver* driver() const { return driver_; }
  DriverHandle handle() const { return handle_; }

  void reset();
  [[nodiscard]] DriverHandle release() { return std::exchange(handle_, kInvalidDriverHandle); }

  // Whether any transport, and whether this one, can carry it. Both are false if it is empty.
  bool IsSerializable() const;
  bool CanTransmitOn(const DriverTransport& transport) const;

  // The room that `Serialize` needs. The object must not be empty.
  SerializedDimensions GetSerializedDimensions(const DriverTransport& transport) const;

  // On success the object lives on in `data` and `handles`, and this one is empty.
  [[nodiscard]] bool Serialize(const DriverTransport& transport, std::span<uint8_t> data,
                               std::span<DriverHandle> handles);

 private:
  Result SerializeWithoutRoom(DriverHandle transport) const;

  const IpcCoreDriver* driver_ = nullptr;
  DriverHandle handle_ = kInvalidDriverHandle;
};

// Skips those that are invalid.
void CloseDriverHandles(const IpcCoreDriver& driver, std::span<const DriverHandle> handles);

}  // namespace ipc_core

#endif  // IPC_CORE_DRIVER_DRIVER_OBJECT_H_
