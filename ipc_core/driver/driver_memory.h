#ifndef IPC_CORE_DRIVER_DRIVER_MEMORY_H_
#define IPC_CORE_DRIVER_DRIVER_MEMORY_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <utility>

#include "ipc_core/driver/driver_object.h"

namespace ipc_core {

// Shared memory that is mapped into this process. It stays mapped until this object is destroyed,
// even if the `DriverMemory` is destroyed earlier.
class DriverMemoryMapping {
 public:
  DriverMemoryMapping() = default;
  DriverMemoryMapping(DriverObject mapping, std::span<uint8_t> bytes)
      : mapping_(std::move(mapping)), bytes_(bytes) {}

  bool is_valid() const { return mapping_.is_valid(); }
  std::span<uint8_t> bytes() const { return is_valid() ? bytes_ : std::span<uint8_t>(); }

 private:
  DriverObject mapping_;
  std::span<uint8_t> bytes_;
};

// A region of shared memory. Functions that fail return an empty object, for which `is_valid` is
// false.
class DriverMemory {
 public:
  DriverMemory() = default;
  // Takes ownership of `object`. If `object` isn't shared memory, closes it. The new `DriverMemory`
  // is then empty.
  explicit DriverMemory(DriverObject object);

  // Allocates a region that is filled with zeros.
  static DriverMemory Allocate(const IpcCoreDriver& driver, size_t size);

  bool is_valid() const { return object_.is_valid(); }
  size_t size() const { return is_valid() ? size_ : 0; }

  DriverObject TakeDriverObject() { return std::move(object_); }

  // Returns another handle to the same region. This object must not be empty.
  DriverMemory Clone() const;
  DriverMemoryMapping Map() const;

 private:
  DriverObject object_;
  size_t size_ = 0;
};

}  // namespace ipc_core

#endif  // IPC_CORE_DRIVER_DRIVER_MEMORY_H_
