/*
 * Connects method tables with message payloads in both directions. Outgoing calls and replies pass
 * through MakeMessage, which sizes and fills a message. Incoming ones are first checked against
 * the method that their ordinal names. Then Stub picks the handler of a request, which gets its
 * parameters through ReadPayload and may answer through ResponderContext. Validation has to come
 * first, because reading follows the payload's pointers without checking them again.
 */
#include "ferry/public/wire/call.h"

#include <algorithm>
#include <utility>

#include "ferry/public/message/validation.h"

namespace ferry {

using ValidatorType = ValidationContext::ValidatorType;

// The result points into `methods`, and Stub::AcceptWithResponder depends on that to compute an
// index.
const MethodInfo* InterfaceInfo::Find(uint32_t ordinal) const {
  // The ordinals of most interfaces are 0, 1, 2 and so on. Then no search is necessary.
  if (ordinal < methods.size() && methods[ordinal].ordinal == ordinal) return &methods[ordinal];
  // With the ordinals 5 and 9, Find(9) gets here because 9 isn't below the size 2, and finds index
  // 1.
  const auto found = std::ranges::find(methods, ordinal, &MethodInfo::ordinal);
  return found != methods.end() ? &*found : nullptr;
}

bool InterfaceInfo::HasMethodWith(uint32_t flag) const {
  return std::ranges::any_of(methods,
                             [flag](const MethodInfo& method) { return method.flags & flag; });
}

bool ValidateRequestGeneric(Message* message, const InterfaceInfo& interface) {
  if (!message->is_serialized() || IsControlMessage(*message)) return true;
  ValidationContext context(message, interface.name, ValidatorType::kRequest);
  const MethodInfo* const method = interface.Find(message->name());
  if (!method) return ReportValidationError(context, ValidationError::kMessageHeaderUnknownMethod);
  return ValidateRequest(*method, context);
}

bool ValidateResponseGeneric(Message* message, const InterfaceInfo& interface) {
  if (!message->is_serialized() || IsControlMessage(*message)) return true;
  ValidationContext context(message, interface.name, ValidatorType::kResponse);
  if (!ValidateMessageIsResponse(*message, context)) return false;
  const MethodInfo* const method = interface.Find(message->name());
  // A method without a reply has an empty `reply` layout with no versions, so it must not reach
  // ValidateRecord.
  if (!method || !(method->flags & kFlagExpectsResponse))
    return ReportValidationError(context, ValidationError::kMessageHeaderUnknownMethod);
  return wire::ValidateRecord(method->reply, message->payload(), context);
}

bool ValidateRequest(const MethodInfo& method, ValidationContext& context) {
  const Message& message = *context.message();
  const bool has_right_flags = method.flags & kFlagExpectsResponse
                                   ? ValidateMessageIsRequestExpectingResponse(message, context)
                                   : ValidateMessageIsRequestWithoutResponse(message, context);
  return has_right_flags && message.name() == method.ordinal &&
         wire::ValidateRecord(method.params, message.payload(), context);
}

bool ValidateResponse(const MethodInfo& method, ValidationContext& context) {
  const Message& message = *context.message();
  return ValidateMessageIsResponse(message, context) && message.name() == method.ordinal &&
         wire::ValidateRecord(method.reply, message.payload(), context);
}

Message MakeMessage(uint32_t name, uint32_t flags, const wire::RecordLayout& layout,
                    wire::FieldValues values) {
  // Measures before writing, because WriteRecord may move handles out of the values.
  Message message(name, flags, wire::MeasureRecord(layout, values));
  wire::WriteRecord(layout, values, message);
  return message;
}

// On failure, the values before the bad one have already been overwritten, so the caller must not
// use any of them.
bool ReadPayload(Message& message, const wire::RecordLayout& layout, wire::FieldValues values) {
  return wire::ReadRecord(layout, message.payload(), message, values) ||
         ReportMessageDeserializationError(&message, ValidationError::kDeserializationFailed,
                                           message.interface_name(), message.name(),
                                           message.has_flag(kFlagIsResponse));
}

// Copies what the reply needs, so the request doesn't have to outlive this object.
ResponderContext::ResponderContext(const Message& request,
                                   std::unique_ptr<MessageReceiverWithStatus> responder)
    : name_(request.name()),
      request_id_(request.request_id()),
      trace_nonce_(request.trace_nonce()),
      is_sync_(request.has_flag(kFlagIsSync)),
      responder_(std::move(responder)) {}

// The const members are copied and only `responder_` moves, so the source is left with a null
// responder.
ResponderContext::ResponderContext(ResponderContext&&) noexcept = default;
ResponderContext::~ResponderContext() = default;

void ResponderContext::Reply(const wire::RecordLayout& layout, wire::FieldValues values) {
  Message reply =
      MakeMessage(name_, kFlagIsResponse | (is_sync_ ? kFlagIsSync : 0), layout, values);
  reply.set_request_id(request_id_);
  reply.set_trace_nonce(trace_nonce_);
  SendFerryMessage(*responder_, reply);
  // From here on `responder_` is null, so a second Reply would dereference null.
  responder_.reset();
}

bool Stub::Accept(Message* message) { return AcceptWithResponder(message, nullptr); }

bool Stub::AcceptWithResponder(Message* message,
                               std::unique_ptr<MessageReceiverWithStatus> responder) {
  const MethodInfo* const method = interface_.Find(message->name());
  // A responder must be there exactly if the method sends a reply. So Accept, which passes null,
  // refuses such methods.
  if (!method || static_cast<bool>(method->flags & kFlagExpectsResponse) != (responder != nullptr))
    return false;
  // `handlers_` runs parallel to `methods`, so the distance from the first method is the handler's
  // index. The handler may destroy this stub, so no member may be used after the call.
  return handlers_[method - interface_.methods.data()](object_, *message, std::move(responder));
}

}  // namespace ferry
