#ifndef FERRY_PLATFORM_PLATFORM_HANDLE_H_
#define FERRY_PLATFORM_PLATFORM_HANDLE_H_

#include <utility>
#include <variant>

#include "ferry/api/types.h"
#include "platform/ports/message_port.h"

namespace ferry {

// Owns a file descriptor or a right to a port, or is empty. A handle is empty after it was moved.
class PlatformHandle {
 public:
  PlatformHandle() = default;
  // `handle` can be a `ScopedFD`, a `ScopedMachSendRight` or a `ScopedMachReceiveRight`.
  explicit PlatformHandle(platform::MachHandle handle) : handle_(std::move(handle)) {}

  // Takes ownership of the descriptor in `record`. Returns an empty handle if the record is too
  // short or has an unknown type.
  static PlatformHandle FromFerryPlatformHandle(const PlatformHandleRecord& record);
  // Moves the descriptor to `record`, whose owner then has to close it.
  void ToFerryPlatformHandle(PlatformHandleRecord* record);

  PlatformHandleType type() const;
  bool is_valid() const { return type() != PlatformHandleType::kInvalid; }
  void reset() { handle_ = base::ScopedFD(); }

  // Each of these functions moves the handle out if it is of the kind that the function returns.
  // Otherwise, the function returns an empty owner and doesn't change the handle.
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
