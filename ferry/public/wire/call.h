#ifndef FERRY_PUBLIC_WIRE_CALL_H_
#define FERRY_PUBLIC_WIRE_CALL_H_

#include <stdint.h>

#include <memory>
#include <span>
#include <string_view>

#include "ferry/public/message/message.h"
#include "ferry/public/message/message_receiver.h"
#include "ferry/public/wire/codec.h"

// Turns calls and replies into messages, and messages into calls and replies. Works for every
// interface. interface.h is built on this.
namespace ferry {

// The names of control messages: the two highest ordinals, which no method can have. Every endpoint
// answers these messages itself.
inline constexpr uint32_t kControlRunName = 0xFFFFFFFF;
inline constexpr uint32_t kControlRunOrClosePipeName = 0xFFFFFFFE;
inline bool IsControlMessage(const Message& message) {
  return message.name() >= kControlRunOrClosePipeName;
}

// Returns the FNV-1a hash of the name.
constexpr uint32_t HashMethodName(std::string_view name) {
  uint32_t hash = 0x811C9DC5;
  for (const char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * 0x01000193;
  return hash;
}

struct MethodInfo {
  uint32_t ordinal;
  const char* name;
  // The flags of a synchronous request to this method. If the method can't be called synchronously,
  // the flags of an asynchronous request.
  uint32_t flags;
  wire::RecordLayout params;
  // Used only if `flags` has `kFlagExpectsResponse`.
  wire::RecordLayout reply;
  // Identifies the method in traces, together with the name of its interface.
  uint32_t ipc_hash = HashMethodName(name);
};

struct InterfaceInfo {
  // Returns null if the interface has no such method.
  const MethodInfo* Find(uint32_t ordinal) const;
  bool HasMethodWith(uint32_t flag) const;

  const char* name;
  uint32_t version;
  std::span<const MethodInfo> methods;
};

// These functions check whether `message` is a valid request to, or a valid reply from, a method of
// `interface`. They report errors. They accept every control message, since its handler validates
// it. They also accept a null message.
bool ValidateRequestGeneric(Message* message, const InterfaceInfo& interface);
bool ValidateResponseGeneric(Message* message, const InterfaceInfo& interface);

// These functions check whether the message of `context` is a valid request to, or a valid reply
// from, this method. They report errors. If the message is for another method, they return false
// and report nothing.
bool ValidateRequest(const MethodInfo& method, ValidationContext& context);
bool ValidateResponse(const MethodInfo& method, ValidationContext& context);

// Returns a message with these values as its payload. Its memory is allocated only once, because
// the size is computed first.
Message MakeMessage(uint32_t name, uint32_t flags, const wire::RecordLayout& layout,
                    wire::FieldValues values);

// Reads the payload of a validated message into `values`. If a value can't be converted to its C++
// type, reports that and returns false.
bool ReadPayload(Message& message, const wire::RecordLayout& layout, wire::FieldValues values);

// What is needed to reply to a request. If this object is destroyed without a reply, the pipe is
// closed.
class ResponderContext {
 public:
  ResponderContext(const Message& request, std::unique_ptr<MessageReceiverWithStatus> responder);
  ResponderContext(ResponderContext&&) noexcept;
  ~ResponderContext();

  // Sends the reply. Must be called only once.
  void Reply(const wire::RecordLayout& layout, wire::FieldValues values);

 private:
  const uint32_t name_;
  const uint64_t request_id_;
  const uint32_t trace_nonce_;
  const bool is_sync_;
  std::unique_ptr<MessageReceiverWithStatus> responder_;
};

// Reads the parameters of a validated request, and calls the function `On` of `object` that
// implements the method.
using MethodHandler = bool (*)(void* object, Message& request,
                               std::unique_ptr<MessageReceiverWithStatus> responder);

// Passes the validated requests of an interface to the object that implements it. The object may
// destroy the stub.
class Stub final : public MessageReceiverWithResponderStatus {
 public:
  // `handlers` has one entry for each method of `interface`, in the same order.
  Stub(const InterfaceInfo& interface, const MethodHandler* handlers, void* object)
      : interface_(interface), handlers_(handlers), object_(object) {}

  const InterfaceInfo& interface() const { return interface_; }

  bool Accept(Message* message) override;
  bool AcceptWithResponder(Message* message,
                           std::unique_ptr<MessageReceiverWithStatus> responder) override;

 private:
  const InterfaceInfo& interface_;
  const MethodHandler* const handlers_;
  void* const object_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WIRE_CALL_H_
