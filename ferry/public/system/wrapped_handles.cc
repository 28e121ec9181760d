/*
 * Converts by way of plain records. Wrapping moves a descriptor into a `PlatformHandleRecord` and
 * passes that to the Ferry API, and unwrapping goes the other way. A shared memory region also
 * takes its size, mode and GUID along, from which the region is rebuilt.
 */
#include "ferry/public/system/wrapped_handles.h"

#include "base/core/check.h"

namespace ferry {

using Region = base::PlatformSharedMemoryRegion;

ScopedHandle WrapPlatformHandle(PlatformHandle handle) {
  if (!handle.is_valid()) return {};
  PlatformHandleRecord record;
  handle.ToFerryPlatformHandle(&record);
  FerryHandle wrapped;
  CHECK(FerryWrapPlatformHandle(&record, nullptr, &wrapped) == FerryResult::kOk);
  return ScopedHandle(wrapped);
}

PlatformHandle UnwrapPlatformHandle(ScopedHandle handle) {
  PlatformHandleRecord record;
  // On failure `handle` still owns the Ferry handle, and its destructor closes it. On success the
  // handle has been used up, so it is released and not closed.
  if (FerryUnwrapPlatformHandle(handle.get(), nullptr, &record) != FerryResult::kOk) return {};
  (void)handle.release();
  return PlatformHandle::FromFerryPlatformHandle(record);
}

ScopedSharedBufferHandle WrapSharedMemoryRegion(Region region) {
  if (!region.IsValid()) return {};
  const SharedBufferGuid guid = {region.guid().GetHighForSerialization(),
                                 region.guid().GetLowForSerialization()};
  PlatformHandleRecord record;
  PlatformHandle(region.TakeDescriptor()).ToFerryPlatformHandle(&record);
  FerryHandle buffer = kInvalidHandle;
  // The mode is cast here and cast back in `UnwrapSharedMemoryRegion`, so the values of the two
  // enums must agree.
  FerryWrapSharedMemoryRegion(&record, 1, region.size(), &guid,
                              static_cast<SharedBufferAccess>(region.mode()), nullptr, &buffer);
  return ScopedSharedBufferHandle(buffer);
}

Region UnwrapSharedMemoryRegion(ScopedSharedBufferHandle buffer) {
  PlatformHandleRecord record;
  uint32_t record_count = 1;
  uint64_t size;
  SharedBufferGuid guid;
  SharedBufferAccess access;
  if (FerryUnwrapSharedMemoryRegion(buffer.get(), nullptr, &record, &record_count, &size, &guid,
                                    &access) != FerryResult::kOk) {
    return {};
  }
  (void)buffer.release();
  return Region::Take(PlatformHandle::FromFerryPlatformHandle(record).TakeFD(),
                      static_cast<Region::Mode>(access), size,
                      *base::UnguessableToken::Deserialize(guid.high, guid.low));
}

}  // namespace ferry
