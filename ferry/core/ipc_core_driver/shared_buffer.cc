#include "ferry/core/ipc_core_driver/shared_buffer.h"

namespace ferry::core {
namespace {

struct SharedBufferBody {
  uint32_t size = sizeof(SharedBufferBody);
  uint32_t region_size;
  SharedBufferAccess access;
  uint32_t padding = 0;
  uint64_t guid_low, guid_high;
};
static_assert(sizeof(SharedBufferBody) == 32);

}  // namespace

base::scoped_refptr<SharedBuffer> SharedBuffer::Create(Region region) {
  return region.IsValid() ? new SharedBuffer(std::move(region)) : nullptr;
}

base::scoped_refptr<SharedBuffer> SharedBuffer::Wrap(PlatformHandle handle,
                                                     SharedBufferAccess access, uint64_t size,
                                                     const SharedBufferGuid& guid) {
  const auto token = base::UnguessableToken::Deserialize(guid.high, guid.low);
  if (!token || access > SharedBufferAccess::kUnsafe) return nullptr;
  return Create(Region::Take(handle.TakeFD(), static_cast<Region::Mode>(access), size, *token));
}

base::scoped_refptr<SharedBuffer> SharedBuffer::Deserialize(std::span<const uint8_t> body,
                                                            PlatformHandle handle) {
  const auto header = ReadHeader<SharedBufferBody>(body);
  if (!header) return nullptr;
  return Wrap(std::move(handle), header->access, header->region_size,
              {header->guid_high, header->guid_low});
}

SharedBufferGuid SharedBuffer::guid() const {
  return {region_.guid().GetHighForSerialization(), region_.guid().GetLowForSerialization()};
}

FerryResult SharedBuffer::Duplicate(bool read_only, base::scoped_refptr<SharedBuffer>* duplicate) {
  if (region_.mode() == Region::Mode::kWritable &&
      !(read_only ? region_.ConvertToReadOnly() : region_.ConvertToUnsafe())) {
    return FerryResult::kResourceExhausted;
  }
  if (region_.mode() != (read_only ? Region::Mode::kReadOnly : Region::Mode::kUnsafe))
    return FerryResult::kFailedPrecondition;
  *duplicate = Create(region_.Duplicate());
  return *duplicate ? FerryResult::kOk : FerryResult::kResourceExhausted;
}

base::SharedMemoryMapping SharedBuffer::MapUnsafe() const {
  return region_.mode() == Region::Mode::kUnsafe ? region_.Map() : base::SharedMemoryMapping();
}

size_t SharedBuffer::GetSerializedSize() const { return sizeof(SharedBufferBody); }

PlatformHandle SharedBuffer::Serialize(std::span<uint8_t> body) {
  WriteRecord(SharedBufferBody{.region_size = static_cast<uint32_t>(region_.size()),
                               .access = access(),
                               .guid_low = guid().low,
                               .guid_high = guid().high},
              body);
  return PlatformHandle(region_.TakeDescriptor());
}

}  // namespace ferry::core
