#ifndef FERRY_PLATFORM_PLATFORM_HANDLE_H_
#define FERRY_PLATFORM_PLATFORM_HANDLE_H_

#include <utility>
#include <variant>

#include "ferry/api/types.h"
#include "platform/ports/message_port.h"

namespace ferry {

// Owns a send right, a receive right, a descriptor or nothing, which is also what is left after a
// move.
class PlatformHandle {
 public:
  PlatformHandle() = default;
  // From an owner of any of the three kinds.
  explicit PlatformHandle(platform::MachHandle handle) : handle_(std::move(handle)) {}

  // Takes over what the record names. Empty for a short record and for an unknown type.
  static PlatformHandle FromFerryPlatformHandle(const PlatformHandleRecord& record);
  // Gives it up to the record.
  void ToFerryPlatformHandle(PlatformHandleRecord* record);

  PlatformHandleType type() const;
  bool is_valid() const { return type() != PlatformHandleType::kInvalid; }
  void reset() { handle_ = base::ScopedFD(); }

  // These leave a handle of another kind where it is, and answer with an empty owner.
  base::ScopedFD TakeFD() { return Take<base::ScopedFD>(); }
  base::ScopedMachSendRight TakeMachSendRight() { return Take<base::ScopedMachSendRight>(); }
  base::ScopedMachReceiveRight TakeMachReceiveRight() {
    return Take<base::ScopedMachReceiveRight>();
  }

  platform::MachHandle TakeMachHandle() { return std::move(handle_); }

 private:
  template <typename Owner>
  Owner Take() {
    Owner* owner = std::get_if<Owner>(&handle_);
    return owner ? std::move(*owner) : Owner();
  }

  platform::MachHandle handle_;
};

}  // namespace ferry

#endif  // FERRY_PLATFORM_PLATFORM_HANDLE_H_
