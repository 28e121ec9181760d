#ifndef FERRY_PUBLIC_MESSAGE_MESSAGE_BUFFER_H_
#define FERRY_PUBLIC_MESSAGE_MESSAGE_BUFFER_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <vector>

#include "ferry/public/system/handle.h"

namespace ferry {

// The bytes of a message. While the message is being written, bytes are added, and all bytes may
// move in memory. So keep offsets, not addresses. Doesn't own the message.
class MessageBuffer {
 public:
  MessageBuffer() = default;

  // Gives access to the bytes of a received message. No bytes can be added to them.
  explicit MessageBuffer(std::span<uint8_t> bytes)
      : data_(bytes.data()), capacity_(bytes.size()), cursor_(bytes.size()) {}

  // Creates the buffer of a new message, and reserves memory for `expected_size` bytes.
  MessageBuffer(FerryMessageHandle message, uint64_t expected_size);

  // All bytes that were received, or allocated so far.
  std::span<uint8_t> bytes() const { return {data_, cursor_}; }

  // Adds `size` zero bytes, rounded up to a multiple of 8, and returns their offset. Ends the
  // process if the message was received, or would reach 4 GiB.
  size_t Allocate(uint64_t size);

  // Moves `*handles` into the message. If that fails, returns false and leaves `*handles`
  // unchanged.
  [[nodiscard]] bool AttachHandles(std::vector<ScopedHandle>* handles);

  // Finishes the message. No bytes can be added afterwards.
  void Seal();

 private:
  // Calls `FerryAppendMessageData`, so that the message has `size` bytes afterwards.
  void Append(size_t size, uint32_t flags);

  FerryMessageHandle message_ = nullptr;
  // The number of bytes that `Append` has added to `message_`. More bytes can already be in use, up
  // to `capacity_`. `Append` adds them later.
  size_t committed_size_ = 0;
  uint8_t* data_ = nullptr;
  size_t capacity_ = 0;
  size_t cursor_ = 0;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_MESSAGE_BUFFER_H_
