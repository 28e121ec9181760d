#ifndef FERRY_PUBLIC_MESSAGE_MESSAGE_BUFFER_H_
#define FERRY_PUBLIC_MESSAGE_MESSAGE_BUFFER_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <vector>

#include "ferry/public/system/handle.h"

namespace ferry {

// The bytes of a message object, which it doesn't own. Those of a message that is being written
// grow, and may move when they do: keep offsets, not addresses.
class MessageBuffer {
 public:
  MessageBuffer() = default;

  // Over a message that was received. It can't grow.
  explicit MessageBuffer(std::span<uint8_t> bytes)
      : data_(bytes.data()), capacity_(bytes.size()), cursor_(bytes.size()) {}

  // Over the new `message`, which gets room for `expected_size` bytes at once.
  MessageBuffer(FerryMessageHandle message, uint64_t expected_size);

  // All that was received or allocated.
  std::span<uint8_t> bytes() const { return {data_, cursor_}; }

  // Adds `size` zeroes, rounded up to a multiple of 8, and answers their offset. A message that
  // can't grow, or would reach 4 GiB, ends the process.
  size_t Allocate(uint64_t size);

  // Gives the handles to the message object and empties `handles`, or does nothing and fails.
  [[nodiscard]] bool AttachHandles(std::vector<ScopedHandle>* handles);

  // Makes what is allocated the final size.
  void Seal();

 private:
  // Lengthens the message object's payload to `size`.
  void Append(size_t size, uint32_t flags);

  FerryMessageHandle message_ = nullptr;
  // How long the message object believes its payload to be.
  size_t committed_size_ = 0;
  uint8_t* data_ = nullptr;
  size_t capacity_ = 0;
  size_t cursor_ = 0;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_MESSAGE_BUFFER_H_
