#ifndef FERRY_PUBLIC_MESSAGE_VALIDATION_H_
#define FERRY_PUBLIC_MESSAGE_VALIDATION_H_

#include <stdint.h>

#include <optional>
#include <span>
#include <string>

#include "ferry/public/message/message_receiver.h"
#include "ferry/public/message/validation_context.h"

// The checks from which validators are made. Each answers false once it has reported what is wrong.
// Objects may lie anywhere, also outside the message; fields lie in an object that was claimed.
namespace ferry {

// A struct of any size and version.
[[nodiscard]] bool ValidateBareStructHeaderAndClaimMemory(const uint8_t* object,
                                                          ValidationContext& context);

struct StructVersionSize {
  uint32_t version = 0;
  uint32_t num_bytes = 0;
};

// A struct that has exactly the size of its version, or at least that of the last one listed when
// it is newer still. `sizes` ascends and begins with version 0.
[[nodiscard]] bool ValidateVersionedStructHeaderAndClaimMemory(
    const uint8_t* object, std::span<const StructVersionSize> sizes, ValidationContext& context);

// The same for a struct of which only version 0 is known.
[[nodiscard]] bool ValidateStructHeaderAndClaimMemory(const uint8_t* object, uint32_t expected_size,
                                                      ValidationContext& context);

// An array with room for its elements, of `element_bits` each, and `fixed_count` of them if given.
[[nodiscard]] bool ValidateArrayHeaderAndClaimMemory(const uint8_t* object, uint32_t element_bits,
                                                     std::optional<uint32_t> fixed_count,
                                                     ValidationContext& context);

// A union that lies behind a pointer.
[[nodiscard]] bool ValidateUnionHeaderAndClaimMemory(const uint8_t* object,
                                                     ValidationContext& context);

// Whether the pointer may be followed, at the context's depth. Its object is still to be checked.
[[nodiscard]] bool ValidatePointer(const uint8_t* field, ValidationContext& context);

// An absent handle passes.
[[nodiscard]] bool ValidateAndClaimHandle(const uint8_t* field, ValidationContext& context);

[[nodiscard]] bool ValidateMessageIsRequestWithoutResponse(const Message& message,
                                                           ValidationContext& context);
[[nodiscard]] bool ValidateMessageIsRequestExpectingResponse(const Message& message,
                                                             ValidationContext& context);
[[nodiscard]] bool ValidateMessageIsResponse(const Message& message, ValidationContext& context);

// Accepts the messages whose header is sound. Only then may anything but `Message::bytes` be asked
// of a message that was received. A message without bytes passes.
class MessageHeaderValidator final : public MessageReceiver {
 public:
  explicit MessageHeaderValidator(std::string description) : description_(std::move(description)) {}

  bool Accept(Message* message) override;

 private:
  const std::string description_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_VALIDATION_H_
