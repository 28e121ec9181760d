#ifndef FERRY_PUBLIC_SYSTEM_MESSAGE_PIPE_H_
#define FERRY_PUBLIC_SYSTEM_MESSAGE_PIPE_H_

#include <stdint.h>

#include <span>
#include <vector>

#include "ferry/public/system/handle.h"

namespace ferry {

// The two ends of a new pipe. What is written to one is read from the other, wherever they are
// sent.
struct MessagePipe {
  MessagePipe();

  ScopedMessagePipeHandle handle0, handle1;
};

// A new, empty message.
ScopedMessageHandle CreateMessage();

// `FerryWriteMessage` and `FerryReadMessage` for plain bytes and handles. Handles that could not be
// written are closed. `handles` may be null for reading: those that arrive are closed then.
FerryResult WriteMessageRaw(FerryHandle pipe, std::span<const uint8_t> bytes,
                            std::vector<ScopedHandle> handles = {});
FerryResult ReadMessageRaw(FerryHandle pipe, std::vector<uint8_t>* bytes,
                           std::vector<ScopedHandle>* handles = nullptr);

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_MESSAGE_PIPE_H_
