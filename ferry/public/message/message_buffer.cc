/*
 * Grows a message's memory in steps. `Allocate` hands out space up to `capacity_` by moving
 * `cursor_`, and calls `Append` when that runs out. `Seal` commits the rest and detaches the
 * message. Each append can move the bytes, so `data_` and `capacity_` are refreshed after it.
 */
#include "ferry/public/message/message_buffer.h"

#include <string.h>

#include <utility>

#include "base/core/check.h"
#include "ferry/public/message/encoding.h"

namespace ferry {
namespace {

constexpr uint64_t kMaxSize = UINT32_MAX & ~uint32_t{7};

}  // namespace

MessageBuffer::MessageBuffer(FerryMessageHandle message, uint64_t expected_size)
    : message_(message) {
  CHECK(expected_size <= kMaxSize);
  FerryReserveMessageCapacity(message_, AlignToObject(expected_size), nullptr);
}

size_t MessageBuffer::Allocate(uint64_t size) {
  // Compares before rounding, so a huge size can't wrap. `kMaxSize` and `cursor_` are multiples of
  // 8, so the rounded size still fits.
  CHECK(message_ && size <= kMaxSize - cursor_);
  const size_t end = cursor_ + AlignToObject(size);
  if (end > capacity_) Append(end, 0);
  // Clears the padding too: 1 byte at offset 56 clears 56 to 63.
  if (end > cursor_) memset(data_ + cursor_, 0, end - cursor_);
  return std::exchange(cursor_, end);
}

bool MessageBuffer::AttachHandles(std::vector<ScopedHandle>* handles) {
  if (!message_) return false;
  std::vector<FerryHandle> values;
  for (const ScopedHandle& handle : *handles) values.push_back(handle.get());
  void* data;
  uint32_t capacity;
  if (FerryAppendMessageData(message_, 0, values.data(), values.size(), nullptr, &data,
                             &capacity) != FerryResult::kOk) {
    return false;
  }
  data_ = static_cast<uint8_t*>(data);
  capacity_ = capacity;
  // The message owns these handles now. Without the release, `clear` would close them.
  for (ScopedHandle& handle : *handles) static_cast<void>(handle.release());
  handles->clear();
  return true;
}

void MessageBuffer::Seal() {
  if (!message_) return;
  Append(cursor_, kAppendCommitSize);
  message_ = nullptr;
}

void MessageBuffer::Append(size_t size, uint32_t flags) {
  const Options options = {.flags = flags};
  void* data;
  uint32_t capacity;
  CHECK(FerryAppendMessageData(message_, size - committed_size_, nullptr, 0, &options, &data,
                               &capacity) == FerryResult::kOk);
  committed_size_ = size;
  data_ = static_cast<uint8_t*>(data);
  capacity_ = capacity;
}

}  // namespace ferry
