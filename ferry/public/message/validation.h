#ifndef FERRY_PUBLIC_MESSAGE_VALIDATION_H_
#define FERRY_PUBLIC_MESSAGE_VALIDATION_H_

#include <stdint.h>

#include <optional>
#include <span>
#include <string>

#include "ferry/public/message/message_receiver.h"
#include "ferry/public/message/validation_context.h"

// Functions that check the parts of a message from a peer. If something is wrong, they report it
// and return false.
//
// An accepted object is also claimed: no other object of the message may overlap it. `object` may
// point anywhere, even outside the message. `field` must point into an object that was claimed.
namespace ferry {

// Checks a struct of any size and version.
[[nodiscard]] bool ValidateBareStructHeaderAndClaimMemory(const uint8_t* object,
                                                          ValidationContext& context);

struct StructVersionSize {
  uint32_t version = 0;
  uint32_t num_bytes = 0;
};

// Checks a struct whose size depends on its version. `sizes` has an entry for each version that has
// added fields, beginning with version 0. The struct must have the size that belongs to its
// version. If its version is newer than the last entry, the struct may also be larger.
[[nodiscard]] bool ValidateVersionedStructHeaderAndClaimMemory(
    const uint8_t* object, std::span<const StructVersionSize> sizes, ValidationContext& context);

// Checks a struct of which only version 0 is known.
[[nodiscard]] bool ValidateStructHeaderAndClaimMemory(const uint8_t* object, uint32_t expected_size,
                                                      ValidationContext& context);

// Checks an array with elements of `element_bits` bits each. If `fixed_count` is given, the array
// must have that many elements.
[[nodiscard]] bool ValidateArrayHeaderAndClaimMemory(const uint8_t* object, uint32_t element_bits,
                                                     std::optional<uint32_t> fixed_count,
                                                     ValidationContext& context);

// Checks a union to which a pointer leads.
[[nodiscard]] bool ValidateUnionHeaderAndClaimMemory(const uint8_t* object,
                                                     ValidationContext& context);

// Checks whether the pointer can be followed, without looking at the object behind it. Fails if the
// pointer is nested too deeply.
[[nodiscard]] bool ValidatePointer(const uint8_t* field, ValidationContext& context);

// Checks the index of a handle. Accepts `kEncodedInvalidHandle`.
[[nodiscard]] bool ValidateAndClaimHandle(const uint8_t* field, ValidationContext& context);

[[nodiscard]] bool ValidateMessageIsRequestWithoutResponse(const Message& message,
                                                           ValidationContext& context);
[[nodiscard]] bool ValidateMessageIsRequestExpectingResponse(const Message& message,
                                                             ValidationContext& context);
[[nodiscard]] bool ValidateMessageIsResponse(const Message& message, ValidationContext& context);

// Accepts messages whose header is valid, and null messages. Until a received message was accepted,
// only its `bytes` function may be called.
class MessageHeaderValidator final : public MessageReceiver {
 public:
  explicit MessageHeaderValidator(std::string description) : description_(std::move(description)) {}

  bool Accept(Message* message) override;

 private:
  const std::string description_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_VALIDATION_H_
