#include "ferry/core/ipc_core_driver/platform_handles.h"

namespace ferry::core {
namespace {

struct WrappedHandleBody {
  enum class Kind : uint32_t { kRight = 0, kDescriptor = 1 };

  uint32_t size = sizeof(WrappedHandleBody);
  Kind kind;
};

bool IsDescriptor(const PlatformHandle& handle) {
  return handle.type() == PlatformHandleType::kFileDescriptor;
}

}  // namespace

ipc_core::DriverHandle TransmissiblePlatformHandle::Wrap(PlatformHandle handle) {
  return ToDriverHandle(base::MakeRefCounted<TransmissiblePlatformHandle>(std::move(handle)));
}

std::vector<PlatformHandle> TransmissiblePlatformHandle::Unwrap(
    std::span<const ipc_core::DriverHandle> handles) {
  std::vector<PlatformHandle> unwrapped;
  unwrapped.reserve(handles.size());
  for (const ipc_core::DriverHandle handle : handles) {
    const auto object = base::scoped_refptr<TransmissiblePlatformHandle>::Adopt(FromHandle(handle));
    CHECK(object);
    unwrapped.push_back(object->TakeHandle());
  }
  return unwrapped;
}

base::scoped_refptr<WrappedPlatformHandle> WrappedPlatformHandle::Deserialize(
    std::span<const uint8_t> body, PlatformHandle handle) {
  using Kind = WrappedHandleBody::Kind;
  const auto header = ReadHeader<WrappedHandleBody>(body);
  if (!header || header->kind > Kind::kDescriptor) return nullptr;
  if (header->kind == Kind::kDescriptor && !IsDescriptor(handle)) return nullptr;
  return base::MakeRefCounted<WrappedPlatformHandle>(std::move(handle));
}

size_t WrappedPlatformHandle::GetSerializedSize() const { return sizeof(WrappedHandleBody); }

PlatformHandle WrappedPlatformHandle::Serialize(std::span<uint8_t> body) {
  using Kind = WrappedHandleBody::Kind;
  WriteRecord(WrappedHandleBody{.kind = IsDescriptor(handle_) ? Kind::kDescriptor : Kind::kRight},
              body);
  return TakeHandle();
}

}  // namespace ferry::core
