#ifndef FERRY_PUBLIC_MESSAGE_MESSAGE_RECEIVER_H_
#define FERRY_PUBLIC_MESSAGE_MESSAGE_RECEIVER_H_

#include <memory>

#include "base/functional/callback.h"

// The interfaces through which messages are passed on. The caller keeps the `Message` object, but
// the receiver may take its contents.
namespace ferry {

class Message;

class MessageReceiver {
 public:
  virtual ~MessageReceiver() = default;

  // Returns whether this receiver wants messages as bytes, even if the sender is in the same
  // process. The result has no effect, since messages always consist of bytes.
  virtual bool PrefersSerializedMessages() { return false; }

  // Returns false if the receiver refuses the message.
  virtual bool Accept(Message* message) = 0;
};

// Sends requests that expect a reply.
class MessageReceiverWithResponder : public MessageReceiver {
 public:
  // Passes the reply to `responder` when it arrives. Destroys `responder` once it is certain that
  // no reply will arrive.
  virtual bool AcceptWithResponder(Message* message,
                                   std::unique_ptr<MessageReceiver> responder) = 0;
};

// Sends the reply to one request, and can tell whether the caller is still connected.
class MessageReceiverWithStatus : public MessageReceiver {
 public:
  virtual bool IsConnected() = 0;
  // Passes the result of `IsConnected` to `callback`, on the endpoint's sequence. May be called on
  // any sequence.
  virtual void IsConnectedAsync(base::OnceCallback<void(bool)> callback) = 0;
};

// Handles requests that expect a reply.
class MessageReceiverWithResponderStatus : public MessageReceiver {
 public:
  // The reply has to be passed to `responder`. If `responder` is destroyed without a reply, the
  // pipe is closed.
  virtual bool AcceptWithResponder(Message* message,
                                   std::unique_ptr<MessageReceiverWithStatus> responder) = 0;
};

// Is called before and after an endpoint dispatches a valid message. Dispatches can be nested.
class MessageFilter {
 public:
  virtual ~MessageFilter() = default;

  // Returns false to refuse the message. `DidDispatchOrReject` isn't called then.
  virtual bool WillDispatch(Message* message) = 0;
  virtual void DidDispatchOrReject(Message* message, bool accepted) = 0;
  // Is called instead of `DidDispatchOrReject` if the dispatch has destroyed the endpoint. The
  // endpoint's owner may be destroyed as well.
  virtual void DidLoseEndpoint() {}
};

// A validator that accepts every message.
class PassThroughFilter final : public MessageReceiver {
 public:
  bool Accept(Message* message) override;
};

// These functions pass `message` to `receiver` and record that in the trace.
void SendFerryMessage(MessageReceiver& receiver, Message& message);
void SendFerryMessageWithResponder(MessageReceiverWithResponder& receiver, Message& message,
                                   std::unique_ptr<MessageReceiver> responder);

// While this object exists, `current` tells which message the current sequence is dispatching.
// These objects can be nested.
class [[nodiscard]] MessageDispatchContext {
 public:
  explicit MessageDispatchContext(Message* message);
  ~MessageDispatchContext();
  MessageDispatchContext(const MessageDispatchContext&) = delete;
  MessageDispatchContext& operator=(const MessageDispatchContext&) = delete;

  // Returns the innermost context of the current sequence, or null.
  static MessageDispatchContext* current();

  Message* message() const { return message_; }

 private:
  Message* const message_;
  MessageDispatchContext* const outer_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_MESSAGE_RECEIVER_H_
