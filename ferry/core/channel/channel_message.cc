#include "ferry/core/channel/channel_message.h"

#include <string.h>

#include <algorithm>

#include "base/core/time_ticks.h"

namespace ferry::core {

ChannelMessage::ChannelMessage(std::span<const uint8_t> payload,
                               std::vector<PlatformHandle> handles)
    : size_(sizeof(FrameHeader) + payload.size()) {
  if (size_ > inline_bytes_.size()) heap_bytes_ = std::make_unique_for_overwrite<uint8_t[]>(size_);
  uint8_t* const frame = heap_bytes_ ? heap_bytes_.get() : inline_bytes_.data();
  // If the frame has too many bytes or handles for these fields, it is also too large for a port,
  // and sending it fails.
  const FrameHeader header = {
      .handle_count = static_cast<uint16_t>(handles.size()),
      .total_size = static_cast<uint32_t>(size_),
      .created_at = (base::TimeTicks::Now() - base::TimeTicks()).InMicroseconds()};
  memcpy(frame, &header, sizeof(header));
  std::ranges::copy(payload, frame + sizeof(header));
  handles_.reserve(handles.size());
  for (PlatformHandle& handle : handles) handles_.push_back(handle.TakeMachHandle());
}

}  // namespace ferry::core
