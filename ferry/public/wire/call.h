#ifndef FERRY_PUBLIC_WIRE_CALL_H_
#define FERRY_PUBLIC_WIRE_CALL_H_

#include <stdint.h>

#include <memory>
#include <span>
#include <string_view>

#include "ferry/public/message/message.h"
#include "ferry/public/message/message_receiver.h"
#include "ferry/public/wire/codec.h"

// Calls and replies as messages, for any interface: the work behind interface.h.
namespace ferry {

// The two highest ordinals belong to no interface. Every endpoint answers them itself.
inline constexpr uint32_t kControlRunName = 0xFFFFFFFF;
inline constexpr uint32_t kControlRunOrClosePipeName = 0xFFFFFFFE;
inline bool IsControlMessage(const Message& message) {
  return message.name() >= kControlRunOrClosePipeName;
}

// FNV-1a, which is simple enough for the compiler to work out.
constexpr uint32_t HashMethodName(std::string_view name) {
  uint32_t hash = 0x811C9DC5;
  for (const char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * 0x01000193;
  return hash;
}

struct MethodInfo {
  uint32_t ordinal;
  const char* name;
  // Those of a request that makes full use of the declaration.
  uint32_t flags;
  wire::RecordLayout params;
  // Only with `kFlagExpectsResponse`.
  wire::RecordLayout reply;
  // Stands for the method in traces, beside the name of its interface.
  uint32_t ipc_hash = HashMethodName(name);
};

struct InterfaceInfo {
  // Null when there is no such method.
  const MethodInfo* Find(uint32_t ordinal) const;
  bool HasMethodWith(uint32_t flag) const;

  const char* name;
  uint32_t version;
  std::span<const MethodInfo> methods;
};

// Whether `message` is a request, or a reply, of a method of the interface, and sound in all its
// parts. Reports what is wrong. Control messages pass: their handlers check them. So does a
// message without bytes.
bool ValidateRequestGeneric(Message* message, const InterfaceInfo& interface);
bool ValidateResponseGeneric(Message* message, const InterfaceInfo& interface);

// The same for one method. A message of another one fails without a report.
bool ValidateRequest(const MethodInfo& method, ValidationContext& context);
bool ValidateResponse(const MethodInfo& method, ValidationContext& context);

// A message whose payload is these values, sized before it is written.
Message MakeMessage(uint32_t name, uint32_t flags, const wire::RecordLayout& layout,
                    wire::FieldValues values);

// The reverse, for a validated message. Reports values that are refused.
bool ReadPayload(Message& message, const wire::RecordLayout& layout, wire::FieldValues values);

// What is kept of a request in order to answer it. To destroy it unanswered breaks the pipe.
class ResponderContext {
 public:
  ResponderContext(const Message& request, std::unique_ptr<MessageReceiverWithStatus> responder);
  ResponderContext(ResponderContext&&) noexcept;
  ~ResponderContext();

  // Once.
  void Reply(const wire::RecordLayout& layout, wire::FieldValues values);

 private:
  const uint32_t name_;
  const uint64_t request_id_;
  const uint32_t trace_nonce_;
  const bool is_sync_;
  std::unique_ptr<MessageReceiverWithStatus> responder_;
};

// Reads a validated request and hands it to the object that implements its method.
using MethodHandler = bool (*)(void* object, Message& request,
                               std::unique_ptr<MessageReceiverWithStatus> responder);

// Serves the validated requests of an interface with an object. The object may destroy the stub.
class Stub final : public MessageReceiverWithResponderStatus {
 public:
  // There is one handler for each of the interface's methods.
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
