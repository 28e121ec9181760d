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

// The beginning of a frame, which is one message of a channel. The payload follows the header. The
// handles of a frame aren't part of its bytes, but of the port message that contains the frame.
struct FrameHeader {
  // The size of a header without `created_at`. Readers accept such headers too.
  static constexpr size_t kMinSize = 8;

  // The payload begins after this many bytes.
  uint16_t header_size = sizeof(FrameHeader);
  uint16_t handle_count = 0;
  // The size of the header and the payload together.
  uint32_t total_size = 0;
  // When the frame was created: `TimeTicks` in microseconds.
  int64_t created_at = 0;
};
static_assert(sizeof(FrameHeader) == 16);

// An outgoing frame and its handles. Small frames are stored in the object itself, without memory
// from the heap.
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
