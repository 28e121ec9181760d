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

// Returns the name that the log shows for the error, such as "VALIDATION_ERROR_NONE".
const char* ValidationErrorToString(ValidationError error);

// The state of the validation of one message from a peer. When an object or a handle is found
// valid, it is claimed. Objects must be claimed in the order in which they lie in the message. So
// objects can't overlap, no object can be reached twice, and the time for the validation is linear
// in the size of the message.
class ValidationContext {
 public:
  enum class ValidatorType { kUnspecified, kRequest, kResponse };
  static constexpr int kMaxRecursionDepth = 200;

  // Counts one more level of nested pointers as long as this object exists.
  class [[nodiscard]] ScopedDepth {
   public:
    explicit ScopedDepth(ValidationContext& context) : context_(context) { ++context_.depth_; }
    ~ScopedDepth() { --context_.depth_; }

   private:
    ValidationContext& context_;
  };

  // Prepares the validation of the bytes in `data` and of `handle_count` handles. Errors are
  // reported to the IPC core if `message` isn't null. `description` says in these reports what was
  // being validated. It must outlive the context.
  ValidationContext(std::span<const uint8_t> data, size_t handle_count, Message* message,
                    std::string_view description, ValidatorType type = ValidatorType::kUnspecified);
  // Prepares the validation of the payload and the handles of `message`, whose header must be
  // valid.
  ValidationContext(Message* message, std::string_view description,
                    ValidatorType type = ValidatorType::kUnspecified);
  ValidationContext(const ValidationContext&) = delete;
  ValidationContext& operator=(const ValidationContext&) = delete;

  // Returns whether the `size` bytes at `position` belong to the message and lie behind everything
  // that was claimed.
  bool IsValidRange(const uint8_t* position, uint64_t size) const {
    const auto begin = reinterpret_cast<uintptr_t>(position);
    return begin >= data_begin_ && begin <= data_end_ && size <= data_end_ - begin;
  }

  // Claims the `size` bytes at `position` for one object of the message, so that no other object
  // can use them. If `IsValidRange` is false for these bytes, returns false and reports nothing.
  [[nodiscard]] bool ClaimMemory(const uint8_t* position, uint64_t size);
  // Claims the handle with this index. If there is no such handle, or if this handle or a later one
  // was claimed before, returns false and reports nothing.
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

// Logs the error, unless too many errors were logged already, and tells the IPC core that the
// message is invalid. This and the other functions that report errors return false, so that a check
// can return their result.
bool ReportValidationError(ValidationContext& context, ValidationError error,
                           std::string_view text = {});

// Reports a field that is null, or that lacks its handle. The index of the first field is 1.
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

// Reports that the format of a message is valid, but that a value in it can't be converted to its
// C++ type.
bool ReportMessageDeserializationError(Message* message, ValidationError error,
                                       const char* interface_name, uint32_t method_ordinal,
                                       bool is_response);

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_VALIDATION_CONTEXT_H_
