#ifndef FERRY_PUBLIC_MESSAGE_MESSAGE_RECEIVER_H_
#define FERRY_PUBLIC_MESSAGE_MESSAGE_RECEIVER_H_

#include <memory>

#include "base/functional/callback.h"

// What messages are handed to. The message stays the caller's, but may be emptied.
namespace ferry {

class Message;

class MessageReceiver {
 public:
  virtual ~MessageReceiver() = default;

  // Whether it wants messages as bytes even where they could stay objects. Ours always are bytes.
  virtual bool PrefersSerializedMessages() { return false; }

  // False refuses the message.
  virtual bool Accept(Message* message) = 0;
};

// Sends requests.
class MessageReceiverWithResponder : public MessageReceiver {
 public:
  // `responder` gets the reply, or is destroyed once it is certain that none will come.
  virtual bool AcceptWithResponder(Message* message,
                                   std::unique_ptr<MessageReceiver> responder) = 0;
};

// Takes the reply to one request, and knows whether the caller is still there.
class MessageReceiverWithStatus : public MessageReceiver {
 public:
  virtual bool IsConnected() = 0;
  // The same from any sequence. `callback` runs on the endpoint's.
  virtual void IsConnectedAsync(base::OnceCallback<void(bool)> callback) = 0;
};

// Serves requests.
class MessageReceiverWithResponderStatus : public MessageReceiver {
 public:
  // To destroy `responder` without a reply breaks the pipe.
  virtual bool AcceptWithResponder(Message* message,
                                   std::unique_ptr<MessageReceiverWithStatus> responder) = 0;
};

// Sees the valid messages of an endpoint around their dispatch, which may nest.
class MessageFilter {
 public:
  virtual ~MessageFilter() = default;

  // False refuses the message; there is no second call then.
  virtual bool WillDispatch(Message* message) = 0;
  virtual void DidDispatchOrReject(Message* message, bool accepted) = 0;
  // Comes in its place when the dispatch has destroyed the endpoint, and perhaps its owner.
  virtual void DidLoseEndpoint() {}
};

// Accepts everything: the validator of messages that need no checking.
class PassThroughFilter final : public MessageReceiver {
 public:
  bool Accept(Message* message) override;
};

// Hands the message over and says so in the trace.
void SendFerryMessage(MessageReceiver& receiver, Message& message);
void SendFerryMessageWithResponder(MessageReceiverWithResponder& receiver, Message& message,
                                   std::unique_ptr<MessageReceiver> responder);

// Marks the message that the sequence is dispatching, for a scope. Scopes nest.
class [[nodiscard]] MessageDispatchContext {
 public:
  explicit MessageDispatchContext(Message* message);
  ~MessageDispatchContext();
  MessageDispatchContext(const MessageDispatchContext&) = delete;
  MessageDispatchContext& operator=(const MessageDispatchContext&) = delete;

  // The innermost one, or null.
  static MessageDispatchContext* current();

  Message* message() const { return message_; }

 private:
  Message* const message_;
  MessageDispatchContext* const outer_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_MESSAGE_RECEIVER_H_
