/*
 * Wraps the driver's shared memory calls in owning objects. Regions from `Allocate` and `Clone`
 * pass through the constructor, which asks the driver for their size, and `Map` uses that size for
 * the span it returns.
 */
#include "ipc_core/driver/driver_memory.h"

#include "base/core/check.h"

namespace ipc_core {

DriverMemory::DriverMemory(DriverObject object) {
  SharedMemoryInfo info;
  // If the query fails, `object` isn't moved, and its destructor closes the handle.
  if (object.is_valid() &&
      object.driver()->GetSharedMemoryInfo(object.handle(), 0, nullptr, &info) == Result::kOk) {
    object_ = std::move(object);
    size_ = info.region_num_bytes;
  }
}

DriverMemory DriverMemory::Allocate(const IpcCoreDriver& driver, size_t size) {
  DriverHandle handle = kInvalidDriverHandle;
  if (driver.AllocateSharedMemory(size, 0, nullptr, &handle) != Result::kOk) return {};
  // The size is the one that the driver reports, which may differ from the requested `size`.
  return DriverMemory(DriverObject(driver, handle));
}

DriverMemory DriverMemory::Clone() const {
  CHECK(is_valid());
  const IpcCoreDriver& driver = *object_.driver();
  DriverHandle handle = kInvalidDriverHandle;
  if (driver.DuplicateSharedMemory(object_.handle(), 0, nullptr, &handle) != Result::kOk) return {};
  return DriverMemory(DriverObject(driver, handle));
}

DriverMemoryMapping DriverMemory::Map() const {
  if (!is_valid()) return {};
  const IpcCoreDriver& driver = *object_.driver();
  void* address = nullptr;
  DriverHandle mapping = kInvalidDriverHandle;
  if (driver.MapSharedMemory(object_.handle(), 0, nullptr, &address, &mapping) != Result::kOk) {
    return {};
  }
  return {DriverObject(driver, mapping), {static_cast<uint8_t*>(address), size_}};
}

}  // namespace ipc_core
