#ifndef FERRY_PUBLIC_DISPATCH_PIPE_CONTROL_H_
#define FERRY_PUBLIC_DISPATCH_PIPE_CONTROL_H_

#include <optional>
#include <string>
#include <utility>

#include "ferry/public/message/interface_endpoint.h"
#include "ferry/public/message/message.h"
#include "ferry/public/message/message_receiver.h"

// Pipe control messages. The routers at the two ends of a message pipe send them to each other.
// They concern the pipe itself, not an interface.
namespace ferry {

class PipeControlMessageHandlerDelegate {
 public:
  // Is called when the peer has closed its endpoint `id`. Returns false to close the pipe.
  virtual bool OnPeerAssociatedEndpointClosed(InterfaceId id,
                                              const std::optional<DisconnectReason>& reason) = 0;
  // Is called when the peer asks for a pause: no message may be dispatched until the other end of
  // `flush_pipe` is closed. Returns false to close the pipe.
  //
  // The pause also ends when the peer is gone. But a sequence that is blocked in a synchronous call
  // doesn't notice this. It continues only when the other end of `flush_pipe` is closed.
  virtual bool WaitForFlushToComplete(ScopedMessagePipeHandle flush_pipe) = 0;

 protected:
  ~PipeControlMessageHandlerDelegate() = default;
};

// Validates pipe control messages and calls the delegate.
class PipeControlMessageHandler final : public MessageReceiver {
 public:
  explicit PipeControlMessageHandler(PipeControlMessageHandlerDelegate* delegate)
      : delegate_(delegate) {}

  static bool IsPipeControlMessage(const Message& message) {
    return message.interface_id() == kInvalidInterfaceId;
  }

  // If `message` says that the peer has closed an endpoint, returns the id of that endpoint.
  // Returns std::nullopt for every other message, and for an invalid one. Doesn't change the
  // message.
  static std::optional<InterfaceId> PeerClosedIdOf(Message& message);

  // Sets the name that this handler has in reports of invalid messages.
  void SetDescription(std::string description) { description_ = std::move(description); }

  bool Accept(Message* message) override;

 private:
  PipeControlMessageHandlerDelegate* const delegate_;
  std::string description_;
};

// Sends pipe control messages. If the pipe is closed, they are lost.
class PipeControlMessageProxy {
 public:
  explicit PipeControlMessageProxy(MessageReceiver* pipe) : pipe_(pipe) {}

  void NotifyPeerEndpointClosed(InterfaceId id, const std::optional<DisconnectReason>& reason);

 private:
  MessageReceiver* const pipe_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_DISPATCH_PIPE_CONTROL_H_
