#ifndef FERRY_CORE_IPC_CORE_DRIVER_PLATFORM_HANDLES_H_
#define FERRY_CORE_IPC_CORE_DRIVER_PLATFORM_HANDLES_H_

#include <utility>
#include <vector>

#include "ferry/core/ipc_core_driver/driver_object.h"

namespace ferry::core {

// A platform handle as a driver object. An empty one can't be sent.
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

// How every platform handle passes between the core and a transport.
class TransmissiblePlatformHandle
    : public PlatformHandleHolder<TransmissiblePlatformHandle,
                                  DriverObjectType::kTransmissiblePlatformHandle> {
 public:
  using PlatformHandleHolder::PlatformHandleHolder;

  static ipc_core::DriverHandle Wrap(PlatformHandle handle);
  // Consumes the driver handles, which must be of this type.
  static std::vector<PlatformHandle> Unwrap(std::span<const ipc_core::DriverHandle> handles);

  PlatformHandle Serialize(std::span<uint8_t> body) override { return TakeHandle(); }
};

// One that an application has wrapped.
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
