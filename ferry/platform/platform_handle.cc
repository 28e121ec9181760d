/*
 * Converts between handles that own a descriptor or port and plain records that only carry its
 * number. Ownership goes along with the number, so after each conversion just one side has to
 * close it.
 */
#include "ferry/platform/platform_handle.h"

namespace ferry {

PlatformHandle PlatformHandle::FromFerryPlatformHandle(const PlatformHandleRecord& record) {
  // A record that is refused, here or for its kind, leaves its value with the caller.
  if (record.struct_size < sizeof(record)) return PlatformHandle();
  const int descriptor = static_cast<int>(record.value);
  switch (record.type) {
    case PlatformHandleType::kFileDescriptor:
      return PlatformHandle(base::ScopedFD(descriptor));
    case PlatformHandleType::kMachSendRight:
      return PlatformHandle(base::ScopedMachSendRight(descriptor));
    case PlatformHandleType::kMachReceiveRight:
      return PlatformHandle(base::ScopedMachReceiveRight(descriptor));
    default:
      return PlatformHandle();
  }
}

// The type must be read before `release`, which leaves the handle empty and thus `kInvalid`.
void PlatformHandle::ToFerryPlatformHandle(PlatformHandleRecord* record) {
  *record = {.type = type()};
  if (is_valid()) record->value = std::visit([](auto& owner) { return owner.release(); }, handle_);
}

PlatformHandleType PlatformHandle::type() const {
  // Comes first, because an empty handle still holds one of the owner types and would otherwise
  // report that kind.
  if (!std::visit([](const auto& owner) { return owner.is_valid(); }, handle_))
    return PlatformHandleType::kInvalid;
  if (std::holds_alternative<base::ScopedFD>(handle_)) return PlatformHandleType::kFileDescriptor;
  return std::holds_alternative<base::ScopedMachSendRight>(handle_)
             ? PlatformHandleType::kMachSendRight
             : PlatformHandleType::kMachReceiveRight;
}

}  // namespace ferry
