#ifndef FERRY_PUBLIC_SYSTEM_MESSAGE_PIPE_H_
#define FERRY_PUBLIC_SYSTEM_MESSAGE_PIPE_H_

#include <stdint.h>

#include <span>
#include <vector>

#include "ferry/public/system/handle.h"

namespace ferry {

// Creates a message pipe and owns its two ends. What is written to one end is read from the other
// one, even after an end was sent to another process.
struct MessagePipe {
  MessagePipe();

  ScopedMessagePipeHandle handle0, handle1;
};

// Returns a new, empty message.
ScopedMessageHandle CreateMessage();

// Writes a message that consists of `bytes` and `handles`. Closes the handles if that fails.
// Returns the same results as `FerryWriteMessage`.
FerryResult WriteMessageRaw(FerryHandle pipe, std::span<const uint8_t> bytes,
                            std::vector<ScopedHandle> handles = {});
// Reads the next message. If `handles` is null, closes the handles in the message. Returns the same
// results as `FerryReadMessage`.
FerryResult ReadMessageRaw(FerryHandle pipe, std::vector<uint8_t>* bytes,
                           std::vector<ScopedHandle>* handles = nullptr);

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_MESSAGE_PIPE_H_
