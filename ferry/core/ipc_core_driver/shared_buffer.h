#ifndef FERRY_CORE_IPC_CORE_DRIVER_SHARED_BUFFER_H_
#define FERRY_CORE_IPC_CORE_DRIVER_SHARED_BUFFER_H_

#include <utility>

#include "base/shared_memory/shared_memory.h"
#include "ferry/core/ipc_core_driver/driver_object.h"

namespace ferry::core {

// A region of shared memory. Functions that change the region may only be called by one thread at a
// time.
class SharedBuffer : public DriverObject<SharedBuffer, DriverObjectType::kSharedBuffer> {
 public:
  using Region = base::PlatformSharedMemoryRegion;

  // `Create`, `Wrap` and `Deserialize` return null if the region is invalid.
  static base::scoped_refptr<SharedBuffer> Create(Region region);
  // `Wrap` and `Deserialize` check their arguments, which come from an application or a peer.
  static base::scoped_refptr<SharedBuffer> Wrap(PlatformHandle handle, SharedBufferAccess access,
                                                uint64_t size, const SharedBufferGuid& guid);
  static base::scoped_refptr<SharedBuffer> Deserialize(std::span<const uint8_t> body,
                                                       PlatformHandle handle);

  Region& region() { return region_; }
  SharedBufferAccess access() const { return static_cast<SharedBufferAccess>(region_.mode()); }
  SharedBufferGuid guid() const;

  // Creates a duplicate. If `read_only` is true, the region becomes read-only. Otherwise, it
  // becomes `kUnsafe`, which means that several processes can write to it. Returns
  // kFailedPrecondition if the region already is of the other kind, and kResourceExhausted if the
  // kernel refuses.
  FerryResult Duplicate(bool read_only, base::scoped_refptr<SharedBuffer>* duplicate);

  // Maps the region if its access is `kUnsafe`. For all other regions, returns an invalid mapping:
  // a peer could have sent read-only memory, and this process would crash when it writes there.
  base::SharedMemoryMapping MapUnsafe() const;

  void Close() override { region_ = Region(); }
  bool IsSerializable() const override { return region_.IsValid(); }
  size_t GetSerializedSize() const override;
  PlatformHandle Serialize(std::span<uint8_t> body) override;

 private:
  explicit SharedBuffer(Region region) : region_(std::move(region)) {}

  Region region_;
};

// Keeps a region mapped until the core closes this object.
class SharedBufferMapping
    : public DriverObject<SharedBufferMapping, DriverObjectType::kSharedBufferMapping> {
 public:
  explicit SharedBufferMapping(base::SharedMemoryMapping mapping) : mapping_(std::move(mapping)) {}

 private:
  const base::SharedMemoryMapping mapping_;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_SHARED_BUFFER_H_
