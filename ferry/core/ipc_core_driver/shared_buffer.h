#ifndef FERRY_CORE_IPC_CORE_DRIVER_SHARED_BUFFER_H_
#define FERRY_CORE_IPC_CORE_DRIVER_SHARED_BUFFER_H_

#include <utility>

#include "base/shared_memory/shared_memory.h"
#include "ferry/core/ipc_core_driver/driver_object.h"

namespace ferry::core {

// A region of shared memory. Whatever changes it is for one thread at a time.
class SharedBuffer : public DriverObject<SharedBuffer, DriverObjectType::kSharedBuffer> {
 public:
  using Region = base::PlatformSharedMemoryRegion;

  // Null for an invalid region, as from all that follow.
  static base::scoped_refptr<SharedBuffer> Create(Region region);
  // From what an application or a peer claims about `handle`.
  static base::scoped_refptr<SharedBuffer> Wrap(PlatformHandle handle, SharedBufferAccess access,
                                                uint64_t size, const SharedBufferGuid& guid);
  static base::scoped_refptr<SharedBuffer> Deserialize(std::span<const uint8_t> body,
                                                       PlatformHandle handle);

  Region& region() { return region_; }
  SharedBufferAccess access() const { return static_cast<SharedBufferAccess>(region_.mode()); }
  SharedBufferGuid guid() const;

  // Makes a writable region read-only or unsafe, for good. kFailedPrecondition if it is the other
  // of the two already, kResourceExhausted if the system refuses.
  FerryResult Duplicate(bool read_only, base::scoped_refptr<SharedBuffer>* duplicate);

  // For memory that both sides write to. Invalid for any other mode: a peer could have us write to
  // read-only pages.
  base::SharedMemoryMapping MapUnsafe() const;

  void Close() override { region_ = Region(); }
  bool IsSerializable() const override { return region_.IsValid(); }
  size_t GetSerializedSize() const override;
  PlatformHandle Serialize(std::span<uint8_t> body) override;

 private:
  explicit SharedBuffer(Region region) : region_(std::move(region)) {}

  Region region_;
};

// Keeps memory mapped for the core.
class SharedBufferMapping
    : public DriverObject<SharedBufferMapping, DriverObjectType::kSharedBufferMapping> {
 public:
  explicit SharedBufferMapping(base::SharedMemoryMapping mapping) : mapping_(std::move(mapping)) {}

 private:
  const base::SharedMemoryMapping mapping_;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_SHARED_BUFFER_H_
