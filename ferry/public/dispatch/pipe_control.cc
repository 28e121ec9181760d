#include "ferry/public/dispatch/pipe_control.h"

#include <variant>

#include "ferry/public/wire/interface.h"

namespace ferry {
namespace {

struct PeerEndpointClosedEvent {
  InterfaceId id = 0;
  std::optional<DisconnectReason> disconnect_reason;
};

struct PauseUntilFlushed {
  ScopedMessagePipeHandle flush_pipe;
};

// With this message, the peer asks to be told when all its earlier messages were dispatched. This
// side tells the peer by closing `flusher_pipe`.
struct FlushRequest {
  ScopedMessagePipeHandle flusher_pipe;
};

using PipeControlInput = std::variant<PeerEndpointClosedEvent, PauseUntilFlushed, FlushRequest>;

}  // namespace

template <>
struct Record<DisconnectReason>
    : Fields<&DisconnectReason::custom_reason, &DisconnectReason::description> {};
template <>
struct Record<PeerEndpointClosedEvent>
    : Fields<&PeerEndpointClosedEvent::id, &PeerEndpointClosedEvent::disconnect_reason> {};
template <>
struct Record<PauseUntilFlushed> : Fields<&PauseUntilFlushed::flush_pipe> {};
template <>
struct Record<FlushRequest> : Fields<&FlushRequest::flusher_pipe> {};
template <>
constexpr const char* kUnionName<PipeControlInput> = "RunOrClosePipeInput";

namespace {

constexpr uint32_t kPipeControlMessageName = 0xFFFFFFFE;
using RunOrClosePipe = Method<kPipeControlMessageName, "RunOrClosePipe", void(PipeControlInput)>;

}  // namespace

std::optional<InterfaceId> PipeControlMessageHandler::PeerClosedIdOf(Message& message) {
  if (!IsPipeControlMessage(message) || message.name() != kPipeControlMessageName) return {};
  // This context has neither handles nor a message. Without handles, `PauseUntilFlushed` and
  // `FlushRequest` are invalid, so only a `PeerEndpointClosedEvent` can pass. Without a message,
  // the context logs errors, but doesn't report them to the IPC core. `Accept` reports them later,
  // if the message is really invalid.
  ValidationContext context({message.payload(), message.payload_num_bytes()}, 0, nullptr, "");
  PipeControlInput input;
  if (!wire::ValidateRecord(RunOrClosePipe::kInfo.params, message.payload(), context) ||
      !wire::ReadRecord(RunOrClosePipe::kInfo.params, message.payload(), message, {&input})) {
    return {};
  }
  return std::get<PeerEndpointClosedEvent>(input).id;
}

bool PipeControlMessageHandler::Accept(Message* message) {
  if (message->name() != kPipeControlMessageName) return false;
  ValidationContext context(message, description_);
  PipeControlInput input;
  if (!ValidateRequest(RunOrClosePipe::kInfo, context) ||
      !ReadPayload(*message, RunOrClosePipe::kInfo.params, {&input})) {
    return false;
  }
  if (const auto* closed = std::get_if<PeerEndpointClosedEvent>(&input))
    return delegate_->OnPeerAssociatedEndpointClosed(closed->id, closed->disconnect_reason);
  if (auto* pause = std::get_if<PauseUntilFlushed>(&input))
    return delegate_->WaitForFlushToComplete(std::move(pause->flush_pipe));
  return true;
}

void PipeControlMessageProxy::NotifyPeerEndpointClosed(
    InterfaceId id, const std::optional<DisconnectReason>& reason) {
  Message message = RunOrClosePipe::MakeRequest(PeerEndpointClosedEvent{id, reason});
  message.set_interface_id(kInvalidInterfaceId);
  message.set_interface_name("PipeControlMessageProxy");
  pipe_->Accept(&message);
}

}  // namespace ferry
