/*
 * Checks the raw bytes of a message before other code reads them as structs, arrays, unions,
 * pointers and handles. The object checks share one order: alignment and room for a header, then
 * the values in that header, then a claim on the context. The claim moves a mark in the context
 * forward, so the order of calls decides which objects are accepted.
 * `MessageHeaderValidator::Accept` applies these checks to the message's own header.
 */
#include "ferry/public/message/validation.h"

#include "base/core/check.h"
#include "ferry/public/message/message.h"

namespace ferry {
namespace {

using enum ValidationError;

constexpr uint32_t kResponseFlags = kFlagExpectsResponse | kFlagIsResponse;

// Makes the object header readable, but claims nothing yet, because the full size of a struct or
// array is known only after its header was loaded.
bool ValidateObjectStart(const uint8_t* object, ValidationContext& context) {
  if (reinterpret_cast<uintptr_t>(object) % 8 != 0)
    return ReportValidationError(context, kMisalignedObject);
  return context.IsValidRange(object, kObjectHeaderSize) ||
         ReportValidationError(context, kIllegalMemoryRange);
}

// `ClaimMemory` reports nothing when it fails, so this adds the report.
bool Claim(const uint8_t* object, uint32_t size, ValidationContext& context) {
  return context.ClaimMemory(object, size) || ReportValidationError(context, kIllegalMemoryRange);
}

// Picks the last entry that isn't newer than the header. With sizes {0, 16} and {2, 24}, version 1
// must have exactly 16 bytes, and version 3 at least 24. The loop needs an entry for version 0 to
// stop at.
bool HasSizeOfItsVersion(StructHeader header, std::span<const StructVersionSize> sizes) {
  if (header.version > sizes.back().version) return header.num_bytes >= sizes.back().num_bytes;
  size_t index = sizes.size() - 1;
  while (sizes[index].version > header.version) --index;
  return header.num_bytes == sizes[index].num_bytes;
}

// Compares both response flags at once, so a message that has the expected flag and also the other
// one fails. Other flags are ignored.
bool ValidateResponseFlags(const Message& message, uint32_t expected, ValidationContext& context) {
  return (message.flags() & kResponseFlags) == expected ||
         ReportValidationError(context, kMessageHeaderInvalidFlags);
}

bool ValidateHeaderFlags(const Message& message, ValidationContext& context) {
  const uint32_t flags = message.flags() & kResponseFlags;
  if (message.version() == 0 && flags != 0)
    return ReportValidationError(context, kMessageHeaderMissingRequestId);
  return flags != kResponseFlags || ReportValidationError(context, kMessageHeaderInvalidFlags);
}

bool ValidatePayloadPointer(const uint8_t* field, ValidationContext& context) {
  constexpr int kPayloadFieldIndex = 5;
  // `ValidatePointer` accepts a distance of 0, which stands for null, so a pointer that must be
  // present needs this test of its own.
  if (Load<uint64_t>(field) == 0)
    return ReportFieldError(context, kUnexpectedNullPointer, kPayloadFieldIndex);
  // Claim the first byte of the payload (see `ValidationContext`). This makes sure that the
  // interface ids, which are claimed next, lie behind that byte.
  return ValidatePointer(field, context) && context.ClaimMemory(FollowPointer(field), 1);
}

bool ValidateInterfaceIds(const uint8_t* field, ValidationContext& context) {
  if (!ValidatePointer(field, context)) return false;
  const uint8_t* const array = FollowPointer(field);
  // The list of interface ids is optional.
  if (!array) return true;
  if (!ValidateArrayHeaderAndClaimMemory(array, 32, std::nullopt, context)) return false;
  // The ids are read only after the array was claimed, since its element count comes from the
  // peer.
  for (const InterfaceId id : context.message()->payload_interface_ids()) {
    if (id == kPrimaryInterfaceId || id == kInvalidInterfaceId)
      return ReportValidationError(context, kIllegalInterfaceId);
  }
  return true;
}

}  // namespace

bool ValidateBareStructHeaderAndClaimMemory(const uint8_t* object, ValidationContext& context) {
  if (!ValidateObjectStart(object, context)) return false;
  const uint32_t size = Load<StructHeader>(object).num_bytes;
  // A smaller size would claim less than the header that was just read.
  if (size < kObjectHeaderSize) return ReportValidationError(context, kUnexpectedStructHeader);
  return Claim(object, size, context);
}

bool ValidateVersionedStructHeaderAndClaimMemory(const uint8_t* object,
                                                 std::span<const StructVersionSize> sizes,
                                                 ValidationContext& context) {
  // The table comes from the caller and not from the peer, so a bad one is a programming error and
  // ends the process.
  CHECK(!sizes.empty() && sizes.front().version == 0);
  if (!ValidateBareStructHeaderAndClaimMemory(object, context)) return false;
  return HasSizeOfItsVersion(Load<StructHeader>(object), sizes) ||
         ReportValidationError(context, kUnexpectedStructHeader);
}

bool ValidateStructHeaderAndClaimMemory(const uint8_t* object, uint32_t expected_size,
                                        ValidationContext& context) {
  const StructVersionSize sizes[] = {{0, expected_size}};
  return ValidateVersionedStructHeaderAndClaimMemory(object, sizes, context);
}

bool ValidateArrayHeaderAndClaimMemory(const uint8_t* object, uint32_t element_bits,
                                       std::optional<uint32_t> fixed_count,
                                       ValidationContext& context) {
  if (!ValidateObjectStart(object, context)) return false;
  const auto [size, count] = Load<ArrayHeader>(object);
  // The size may exceed what the elements need, but not fall below it. Bits are rounded up to
  // bytes: 10 elements of 1 bit need (10 + 7) / 8 = 2 bytes. The product needs 64 bits, because
  // 2^30 elements of 32 bits would give 0 in 32-bit arithmetic.
  if (size < kObjectHeaderSize + (uint64_t{count} * element_bits + 7) / 8)
    return ReportValidationError(context, kUnexpectedArrayHeader);
  if (fixed_count && count != *fixed_count) {
    return ReportArraySizeError(
        context, kUnexpectedArrayHeader,
        {"fixed-size array has wrong number of elements", count, *fixed_count});
  }
  return Claim(object, size, context);
}

bool ValidateUnionHeaderAndClaimMemory(const uint8_t* object, ValidationContext& context) {
  // The size of a union is constant, so it can be claimed before its header is read.
  if (!ValidateObjectStart(object, context) || !Claim(object, kUnionSize, context)) return false;
  return Load<UnionHeader>(object).size == kUnionSize ||
         ReportValidationError(context, kIllegalMemoryRange);
}

bool ValidatePointer(const uint8_t* field, ValidationContext& context) {
  if (context.ExceedsMaxDepth()) return ReportValidationError(context, kMaxRecursionDepth);
  const auto distance = Load<uint64_t>(field);
  // The distance counts from the field itself. The second comparison keeps the sum of address and
  // distance from wrapping around. Whether the target lies in the message is left to the check of
  // the object there.
  return (distance <= UINT32_MAX && distance <= UINTPTR_MAX - reinterpret_cast<uintptr_t>(field)) ||
         ReportValidationError(context, kIllegalPointer);
}

bool ValidateAndClaimHandle(const uint8_t* field, ValidationContext& context) {
  const auto index = Load<uint32_t>(field);
  // The invalid handle is accepted without a claim, so it may occur in several fields.
  return index == kEncodedInvalidHandle || context.ClaimHandle(index) ||
         ReportValidationError(context, kIllegalHandle);
}

bool ValidateMessageIsRequestWithoutResponse(const Message& message, ValidationContext& context) {
  return ValidateResponseFlags(message, 0, context);
}

bool ValidateMessageIsRequestExpectingResponse(const Message& message, ValidationContext& context) {
  return ValidateResponseFlags(message, kFlagExpectsResponse, context);
}

bool ValidateMessageIsResponse(const Message& message, ValidationContext& context) {
  return ValidateResponseFlags(message, kFlagIsResponse, context);
}

bool MessageHeaderValidator::Accept(Message* message) {
  static constexpr StructVersionSize kSizes[] = {{0, 24}, {1, 32}, {2, 48}, {3, 56}};
  if (!message->is_serialized()) return true;
  const uint8_t* const header = message->bytes().data();
  // The context covers the whole message, header included. Its handle count is 0 because no
  // handles are claimed here.
  ValidationContext context(message->bytes(), 0, message, description_);
  if (!ValidateVersionedStructHeaderAndClaimMemory(header, kSizes, context)) return false;
  if (!ValidateHeaderFlags(*message, context)) return false;
  // `kSizes` has matched the header's size to its version by now. The two pointers checked below
  // are read only from version 2 on.
  if (message->version() < 2) return true;
  return ValidatePayloadPointer(header + offsetof(MessageHeader, payload), context) &&
         ValidateInterfaceIds(header + offsetof(MessageHeader, payload_interface_ids), context);
}

}  // namespace ferry
