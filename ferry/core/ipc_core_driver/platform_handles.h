#ifndef FERRY_CORE_IPC_CORE_DRIVER_PLATFORM_HANDLES_H_
#define FERRY_CORE_IPC_CORE_DRIVER_PLATFORM_HANDLES_H_

#include <utility>
#include <vector>

#include "ferry/core/ipc_core_driver/driver_object.h"

namespace ferry::core {

// A driver object that contains a platform handle. It can't be sent any more once the handle was
// taken out.
template <typename T, DriverObjectType kObjectType>
class PlatformHandleHolder : public DriverObject<T, kObjectType> {
 public:
  explicit PlatformHandleHolder(PlatformHandle handle) : handle_(std::move(handle)) {}

  PlatformHandle TakeHandle() { return std::move(handle_); }

  void Close() override { handle_.reset(); }
  bool IsSerializable() const override { return handle_.is_valid(); }

 protected:
  PlatformHandle handle_;
};

// The driver object in which the core and a transport pass a platform handle to each other.
class TransmissiblePlatformHandle
    : public PlatformHandleHolder<TransmissiblePlatformHandle,
                                  DriverObjectType::kTransmissiblePlatformHandle> {
 public:
  using PlatformHandleHolder::PlatformHandleHolder;

  static ipc_core::DriverHandle Wrap(PlatformHandle handle);
  // Consumes the driver handles and returns their platform handles. Ends the process if a driver
  // handle is of another type.
  static std::vector<PlatformHandle> Unwrap(std::span<const ipc_core::DriverHandle> handles);

  PlatformHandle Serialize(std::span<uint8_t> body) override { return TakeHandle(); }
};

// A platform handle that an application has wrapped with `WrapPlatformHandle`.
class WrappedPlatformHandle
    : public PlatformHandleHolder<WrappedPlatformHandle, DriverObjectType::kWrappedPlatformHandle> {
 public:
  using PlatformHandleHolder::PlatformHandleHolder;

  static base::scoped_refptr<WrappedPlatformHandle> Deserialize(std::span<const uint8_t> body,
                                                                PlatformHandle handle);

  size_t GetSerializedSize() const override;
  PlatformHandle Serialize(std::span<uint8_t> body) override;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_PLATFORM_HANDLES_H_
