#ifndef FERRY_PUBLIC_DISPATCH_PIPE_CONTROL_H_
#define FERRY_PUBLIC_DISPATCH_PIPE_CONTROL_H_

#include <optional>
#include <string>
#include <utility>

#include "ferry/public/message/interface_endpoint.h"
#include "ferry/public/message/message.h"
#include "ferry/public/message/message_receiver.h"

// What the routers at the two ends of a pipe tell each other about the pipe itself.
namespace ferry {

class PipeControlMessageHandlerDelegate {
 public:
  // False breaks the pipe.
  virtual bool OnPeerAssociatedEndpointClosed(InterfaceId id,
                                              const std::optional<DisconnectReason>& reason) = 0;
  // The peer asks that nothing more be dispatched until the other end of `flush_pipe` is closed.
  // The request holds only as long as the peer is there itself. But a sequence that is blocked in a
  // synchronous call doesn't notice that the peer has gone while that other end stays open.
  virtual bool WaitForFlushToComplete(ScopedMessagePipeHandle flush_pipe) = 0;

 protected:
  ~PipeControlMessageHandlerDelegate() = default;
};

// Validates such messages and hands their command to the delegate.
class PipeControlMessageHandler final : public MessageReceiver {
 public:
  explicit PipeControlMessageHandler(PipeControlMessageHandlerDelegate* delegate)
      : delegate_(delegate) {}

  static bool IsPipeControlMessage(const Message& message) {
    return message.interface_id() == kInvalidInterfaceId;
  }

  // The endpoint whose closure the message announces; nothing for any other message, also for a bad
  // one. Leaves the message as it is.
  static std::optional<InterfaceId> PeerClosedIdOf(Message& message);

  // Names the handler in reports of bad messages.
  void SetDescription(std::string description) { description_ = std::move(description); }

  bool Accept(Message* message) override;

 private:
  PipeControlMessageHandlerDelegate* const delegate_;
  std::string description_;
};

// Sends them. A broken pipe just loses them.
class PipeControlMessageProxy {
 public:
  explicit PipeControlMessageProxy(MessageReceiver* pipe) : pipe_(pipe) {}

  void NotifyPeerEndpointClosed(InterfaceId id, const std::optional<DisconnectReason>& reason);

 private:
  MessageReceiver* const pipe_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_DISPATCH_PIPE_CONTROL_H_
