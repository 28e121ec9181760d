#ifndef BASE_SHARED_MEMORY_TYPED_REGIONS_H_
#define BASE_SHARED_MEMORY_TYPED_REGIONS_H_

#include <stdint.h>

#include <utility>

#include "base/core/check.h"
#include "base/shared_memory/shared_memory.h"

namespace base {

using WritableSharedMemoryMapping = SharedMemoryMapping;

// A `PlatformSharedMemoryRegion` whose mode is a part of its type, so that functions can require a
// certain mode.
template <PlatformSharedMemoryRegion::Mode kMode>
class TypedSharedMemoryRegion {
 public:
  // Makes an invalid region. A region is also invalid after it was moved from.
  TypedSharedMemoryRegion() = default;
  // Terminates the process if `region` is valid but has another mode.
  explicit TypedSharedMemoryRegion(PlatformSharedMemoryRegion region) : region_(std::move(region)) {
    CHECK(!region_.IsValid() || region_.mode() == kMode);
  }

  static TypedSharedMemoryRegion Create(uint64_t size) {
    return TypedSharedMemoryRegion(kIsUnsafe ? PlatformSharedMemoryRegion::CreateUnsafe(size)
                                             : PlatformSharedMemoryRegion::CreateWritable(size));
  }

  bool IsValid() const { return region_.IsValid(); }
  uint64_t size() const { return region_.size(); }
  const UnguessableToken& guid() const { return region_.guid(); }

  TypedSharedMemoryRegion Duplicate() const {
    static_assert(kIsUnsafe, "A writable region has one writer.");
    return TypedSharedMemoryRegion(region_.Duplicate());
  }

  WritableSharedMemoryMapping Map() const { return region_.Map(); }
  WritableSharedMemoryMapping MapAt(uint64_t offset, uint64_t size,
                                    SharedMemoryMapper* mapper = nullptr) const {
    return region_.MapAt(offset, size, mapper);
  }

  // Returns the untyped region, which can be sent to another process.
  friend PlatformSharedMemoryRegion TakePlatformSharedMemoryRegion(TypedSharedMemoryRegion typed) {
    return std::move(typed.region_);
  }

 private:
  static constexpr bool kIsUnsafe = kMode == PlatformSharedMemoryRegion::Mode::kUnsafe;

  PlatformSharedMemoryRegion region_;
};

using WritableSharedMemoryRegion =
    TypedSharedMemoryRegion<PlatformSharedMemoryRegion::Mode::kWritable>;
using UnsafeSharedMemoryRegion = TypedSharedMemoryRegion<PlatformSharedMemoryRegion::Mode::kUnsafe>;

}  // namespace base

#endif  // BASE_SHARED_MEMORY_TYPED_REGIONS_H_
