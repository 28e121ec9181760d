#ifndef FERRY_CORE_CHANNEL_CHANNEL_MESSAGE_H_
#define FERRY_CORE_CHANNEL_CHANNEL_MESSAGE_H_

#include <stddef.h>
#include <stdint.h>

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "ferry/platform/platform_handle.h"

namespace ferry::core {

// What a frame begins with. The handles travel beside it.
struct FrameHeader {
  // A header without `created_at`, which a reader accepts too.
  static constexpr size_t kMinSize = 8;

  // The payload follows after so many bytes.
  uint16_t header_size = sizeof(FrameHeader);
  uint16_t handle_count = 0;
  // Header and payload.
  uint32_t total_size = 0;
  // `TimeTicks`, in microseconds.
  int64_t created_at = 0;
};
static_assert(sizeof(FrameHeader) == 16);

// One outgoing frame with its handles. A small one takes no memory from the heap.
class ChannelMessage {
 public:
  ChannelMessage(std::span<const uint8_t> payload, std::vector<PlatformHandle> handles);

  std::span<const uint8_t> bytes() const {
    return {heap_bytes_ ? heap_bytes_.get() : inline_bytes_.data(), size_};
  }
  std::span<platform::MachHandle> handles() { return handles_; }

 private:
  size_t size_;
  std::array<uint8_t, 232> inline_bytes_;
  std::unique_ptr<uint8_t[]> heap_bytes_;
  std::vector<platform::MachHandle> handles_;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_CHANNEL_CHANNEL_MESSAGE_H_
