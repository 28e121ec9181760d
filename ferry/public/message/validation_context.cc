/*
 * Keeps track of how much of a message has been claimed, and turns failed checks into reports.
 * Claims move two marks forward, one for bytes and one for handles, and neither ever moves back.
 * The specialized report functions only build a text or a context, then pass it to
 * `ReportValidationError`, which logs the error, notifies the message if there is one, and returns
 * false.
 */
#include "ferry/public/message/validation_context.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "base/core/lock.h"
#include "base/diagnostics/crash_key.h"
#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/stringprintf.h"
#include "ferry/public/message/message.h"

namespace ferry {
namespace {

// Indexed by the value of `ValidationError`, so both lists must keep the same order. A new
// enumerator needs its name at the same position here.
constexpr const char* kErrorNames[] = {
    "VALIDATION_ERROR_NONE",
    "VALIDATION_ERROR_MISALIGNED_OBJECT",
    "VALIDATION_ERROR_ILLEGAL_MEMORY_RANGE",
    "VALIDATION_ERROR_UNEXPECTED_STRUCT_HEADER",
    "VALIDATION_ERROR_UNEXPECTED_ARRAY_HEADER",
    "VALIDATION_ERROR_ILLEGAL_HANDLE",
    "VALIDATION_ERROR_UNEXPECTED_INVALID_HANDLE",
    "VALIDATION_ERROR_ILLEGAL_POINTER",
    "VALIDATION_ERROR_UNEXPECTED_NULL_POINTER",
    "VALIDATION_ERROR_ILLEGAL_INTERFACE_ID",
    "VALIDATION_ERROR_UNEXPECTED_INVALID_INTERFACE_ID",
    "VALIDATION_ERROR_MESSAGE_HEADER_INVALID_FLAGS",
    "VALIDATION_ERROR_MESSAGE_HEADER_MISSING_REQUEST_ID",
    "VALIDATION_ERROR_MESSAGE_HEADER_UNKNOWN_METHOD",
    "VALIDATION_ERROR_DIFFERENT_SIZED_ARRAYS_IN_MAP",
    "VALIDATION_ERROR_UNKNOWN_UNION_TAG",
    "VALIDATION_ERROR_UNKNOWN_ENUM_VALUE",
    "VALIDATION_ERROR_DESERIALIZATION_FAILED",
    "VALIDATION_ERROR_MAX_RECURSION_DEPTH",
};

// Crash keys aren't thread-safe.
constinit base::Lock g_crash_key_lock;

void SetHeaderCrashKey(std::string_view value) {
  // The key is allocated once, on the first call, and shared by all later reports.
  static base::CrashKeyString* const key =
      base::AllocateCrashKeyString("ferry-message-header-bytes", base::CrashKeySize::k64);
  const base::AutoLock lock(g_crash_key_lock);
  base::SetCrashKeyString(key, value);
}

std::string DescribeHeader(const Message* message) {
  constexpr size_t kShortestHeader = 24;
  if (!message) return "<null>";
  const std::span<const uint8_t> bytes = message->bytes();
  // Hex takes two characters per byte, so a complete header gives 48. At most 23 bytes follow the
  // prefix of 12 characters, which makes 58. Both fit into a key of 64.
  if (bytes.size() < kShortestHeader) return "<incomplete>" + base::HexEncode(bytes);
  return base::HexEncode(bytes.first(kShortestHeader));
}

}  // namespace

const char* ValidationErrorToString(ValidationError error) {
  const auto index = static_cast<size_t>(error);
  return index < std::size(kErrorNames) ? kErrorNames[index] : "Unknown error";
}

// Members are initialized in the order of their declaration, so `data_begin_` must stay declared
// before `data_end_`, which is computed from it.
ValidationContext::ValidationContext(std::span<const uint8_t> data, size_t handle_count,
                                     Message* message, std::string_view description,
                                     ValidatorType type)
    : message_(message),
      description_(description),
      type_(type),
      data_begin_(reinterpret_cast<uintptr_t>(data.data())),
      data_end_(data_begin_ + data.size()),
      handle_end_(handle_count) {}

ValidationContext::ValidationContext(Message* message, std::string_view description,
                                     ValidatorType type)
    : ValidationContext({message->payload(), message->payload_num_bytes()}, message->handle_count(),
                        message, description, type) {}

// Everything before the new mark is given up, gaps included. If the data begins at address 1000, a
// claim of 24 bytes at 1008 moves the mark to 1032, and neither 1000 nor 1024 can be claimed
// afterwards. The sum can't pass `data_end_`, because `IsValidRange` has compared the size with
// the bytes that remain.
bool ValidationContext::ClaimMemory(const uint8_t* position, uint64_t size) {
  if (!IsValidRange(position, size)) return false;
  data_begin_ = reinterpret_cast<uintptr_t>(position) + size;
  return true;
}

bool ValidationContext::ClaimHandle(uint32_t index) {
  if (index < handle_begin_ || index >= handle_end_) return false;
  // Widening the index first keeps the largest `uint32_t` from wrapping to 0 where `size_t` has 64
  // bits. Skipped handles can't be claimed later: after index 2, the next must be at least 3.
  handle_begin_ = size_t{index} + 1;
  return true;
}

bool ReportValidationError(ValidationContext& context, ValidationError error,
                           std::string_view text) {
  // The header bytes are set before the message is notified, so that a crash during the
  // notification carries them. They are cleared again below, or a later, unrelated crash would
  // show them.
  SetHeaderCrashKey(DescribeHeader(context.message()));
  std::string fault = ValidationErrorToString(error);
  // A null field 5, for example, gives "VALIDATION_ERROR_UNEXPECTED_NULL_POINTER (null field 5)".
  if (!text.empty()) fault.append(" (").append(text).append(")");
  LOG_IF(ERROR, base::IsWithinLogLimit()) << "Invalid message: " << fault;
  // Without a message there is nobody to notify, and the log is the only trace of the error.
  if (Message* message = context.message()) {
    std::string description(context.description());
    if (context.type() == ValidationContext::ValidatorType::kResponse) description += " response";
    message->NotifyBadMessage("Validation failed for " + description + " [" + fault + "]");
  }
  SetHeaderCrashKey({});
  return false;
}

bool ReportFieldError(ValidationContext& context, ValidationError error, int field_index) {
  const char* const what = error == ValidationError::kUnexpectedNullPointer ? "null" : "invalid";
  return ReportValidationError(context, error,
                               base::StringPrintf("%s field %d", what, field_index));
}

bool ReportArrayIndexError(ValidationContext& context, ValidationError error,
                           const ArrayValidationInfo& info) {
  return ReportValidationError(context, error,
                               base::StringPrintf("%s: array size - %zu; index - %zu", info.reason,
                                                  info.size, info.index_or_expected_size));
}

bool ReportArraySizeError(ValidationContext& context, ValidationError error,
                          const ArrayValidationInfo& info) {
  return ReportValidationError(
      context, error,
      base::StringPrintf("%s: array size - %zu; expected size - %zu", info.reason, info.size,
                         info.index_or_expected_size));
}

bool ReportMessageDeserializationError(Message* message, ValidationError error,
                                       const char* interface_name, uint32_t method_ordinal,
                                       bool is_response) {
  // The context keeps only a view of this string, so the string must be declared first and live
  // until the report is done.
  const std::string description = base::StringPrintf(
      "%s.%d %s", interface_name, static_cast<int>(method_ordinal), is_response ? " response" : "");
  // No bytes or handles are needed, since nothing gets claimed. The type stays unspecified,
  // because the description already says whether this is a response.
  ValidationContext context({}, 0, message, description);
  return ReportValidationError(context, error);
}

}  // namespace ferry
