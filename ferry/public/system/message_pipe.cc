/*
 * Builds pipes and messages with the C API and converts messages from and to byte vectors and
 * owned handles. Writing copies the bytes into a new message and passes the handles to it; reading
 * copies the bytes out and takes the handles back. Failures to create a pipe or message end the
 * process, while results of the pipe itself go to the caller.
 */
#include "ferry/public/system/message_pipe.h"

#include <algorithm>

#include "base/core/check.h"

namespace ferry {

MessagePipe::MessagePipe() {
  FerryHandle end0, end1;
  CHECK(FerryCreateMessagePipe(nullptr, &end0, &end1) == FerryResult::kOk);
  handle0.reset(end0);
  handle1.reset(end1);
}

ScopedMessageHandle CreateMessage() {
  FerryMessageHandle message;
  CHECK(FerryCreateMessage(nullptr, &message) == FerryResult::kOk);
  return ScopedMessageHandle(message);
}

FerryResult WriteMessageRaw(FerryHandle pipe, std::span<const uint8_t> bytes,
                            std::vector<ScopedHandle> handles) {
  // Must come before the handles are released: on this early return, `handles` still owns them and
  // closes them.
  if (bytes.size() > UINT32_MAX) return FerryResult::kOutOfRange;
  std::vector<FerryHandle> values;
  for (ScopedHandle& handle : handles) values.push_back(handle.release());
  ScopedMessageHandle message = CreateMessage();
  constexpr Options kCommit = {.flags = kAppendCommitSize};
  void* buffer;
  CHECK(FerryAppendMessageData(message.get(), bytes.size(), values.data(), values.size(), &kCommit,
                               &buffer, nullptr) == FerryResult::kOk);
  // The size is already committed, but the buffer can be filled until the message is written.
  std::ranges::copy(bytes, static_cast<uint8_t*>(buffer));
  // `FerryWriteMessage` takes the message over even if it fails, so ownership is given up
  // beforehand.
  return FerryWriteMessage(pipe, message.release(), nullptr);
}

FerryResult ReadMessageRaw(FerryHandle pipe, std::vector<uint8_t>* bytes,
                           std::vector<ScopedHandle>* handles) {
  FerryMessageHandle read;
  FerryResult result = FerryReadMessage(pipe, nullptr, &read);
  if (result != FerryResult::kOk) return result;
  const ScopedMessageHandle message(read);
  // A message that was written in this process may still consist of a context.
  // `FerrySerializeMessage` turns the context into bytes and handles.
  FerrySerializeMessage(read, nullptr);

  void* buffer;
  uint32_t size, handle_count = 0;
  std::vector<FerryHandle> values;
  // Asks without room for handles. A message without handles succeeds at once. One with two
  // handles gives kResourceExhausted and sets `handle_count` to 2, and the second call fetches
  // them.
  result = FerryGetMessageData(read, nullptr, &buffer, &size, nullptr, &handle_count);
  if (result == FerryResult::kResourceExhausted) {
    values.resize(handle_count);
    result = FerryGetMessageData(read, nullptr, &buffer, &size, values.data(), &handle_count);
  }
  if (result != FerryResult::kOk) return result;
  bytes->assign(static_cast<uint8_t*>(buffer), static_cast<uint8_t*>(buffer) + size);
  // Owns the handles at once, so that they are closed on return if the caller passed no vector.
  std::vector<ScopedHandle> owners(values.begin(), values.end());
  if (handles) *handles = std::move(owners);
  return result;
}

}  // namespace ferry
