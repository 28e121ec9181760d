#ifndef FERRY_PUBLIC_MESSAGE_VALIDATION_CONTEXT_H_
#define FERRY_PUBLIC_MESSAGE_VALIDATION_CONTEXT_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <string_view>

namespace ferry {

class Message;

enum class ValidationError {
  kNone,
  kMisalignedObject,
  kIllegalMemoryRange,
  kUnexpectedStructHeader,
  kUnexpectedArrayHeader,
  kIllegalHandle,
  kUnexpectedInvalidHandle,
  kIllegalPointer,
  kUnexpectedNullPointer,
  kIllegalInterfaceId,
  kUnexpectedInvalidInterfaceId,
  kMessageHeaderInvalidFlags,
  kMessageHeaderMissingRequestId,
  kMessageHeaderUnknownMethod,
  kDifferentSizedArraysInMap,
  kUnknownUnionTag,
  kUnknownEnumValue,
  kDeserializationFailed,
  kMaxRecursionDepth,
};

// "VALIDATION_ERROR_NONE" and so on.
const char* ValidationErrorToString(ValidationError error);

// One pass of checks over a message from a peer. It knows which bytes and handles nothing has
// claimed yet. Claims only move forward, so objects can neither overlap nor be reached twice, and
// the work is linear in the size of the message.
class ValidationContext {
 public:
  enum class ValidatorType { kUnspecified, kRequest, kResponse };
  static constexpr int kMaxRecursionDepth = 200;

  // Counts one level of pointers for a scope.
  class [[nodiscard]] ScopedDepth {
   public:
    explicit ScopedDepth(ValidationContext& context) : context_(context) { ++context_.depth_; }
    ~ScopedDepth() { --context_.depth_; }

   private:
    ValidationContext& context_;
  };

  // Failures are reported against `message`, if there is one. `description` says in reports who
  // checks, and outlives the context.
  ValidationContext(std::span<const uint8_t> data, size_t handle_count, Message* message,
                    std::string_view description, ValidatorType type = ValidatorType::kUnspecified);
  // Over the payload and the handles of a message whose header is valid.
  ValidationContext(Message* message, std::string_view description,
                    ValidatorType type = ValidatorType::kUnspecified);
  ValidationContext(const ValidationContext&) = delete;
  ValidationContext& operator=(const ValidationContext&) = delete;

  // Whether all these bytes lie in the unclaimed range.
  bool IsValidRange(const uint8_t* position, uint64_t size) const {
    const auto begin = reinterpret_cast<uintptr_t>(position);
    return begin >= data_begin_ && begin <= data_end_ && size <= data_end_ - begin;
  }

  // These fail without a report.
  [[nodiscard]] bool ClaimMemory(const uint8_t* position, uint64_t size);
  [[nodiscard]] bool ClaimHandle(uint32_t index);

  bool ExceedsMaxDepth() const { return depth_ > kMaxRecursionDepth; }

  Message* message() const { return message_; }
  std::string_view description() const { return description_; }
  ValidatorType type() const { return type_; }

 private:
  Message* const message_;
  const std::string_view description_;
  const ValidatorType type_;
  uintptr_t data_begin_;
  const uintptr_t data_end_;
  size_t handle_begin_ = 0;
  const size_t handle_end_;
  int depth_ = 0;
};

// Logs the error, unless there is a flood of them, and tells the IPC core of the bad message. All
// reports answer false, which is what the check that makes them returns.
bool ReportValidationError(ValidationContext& context, ValidationError error,
                           std::string_view text = {});

// For a field that is null or has no handle. The first field is 1.
bool ReportFieldError(ValidationContext& context, ValidationError error, int field_index);

struct ArrayValidationInfo {
  const char* reason;
  size_t size;
  size_t index_or_expected_size;
};
bool ReportArrayIndexError(ValidationContext& context, ValidationError error,
                           const ArrayValidationInfo& info);
bool ReportArraySizeError(ValidationContext& context, ValidationError error,
                          const ArrayValidationInfo& info);

// For a valid message whose values make no sense.
bool ReportMessageDeserializationError(Message* message, ValidationError error,
                                       const char* interface_name, uint32_t method_ordinal,
                                       bool is_response);

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_VALIDATION_CONTEXT_H_
