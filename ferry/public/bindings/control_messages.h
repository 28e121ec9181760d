#ifndef FERRY_PUBLIC_BINDINGS_CONTROL_MESSAGES_H_
#define FERRY_PUBLIC_BINDINGS_CONTROL_MESSAGES_H_

#include <stdint.h>

#include <memory>
#include <vector>

#include "base/functional/callback.h"
#include "ferry/public/message/message_receiver.h"

// Control messages. For example, one end of a pipe can ask the other end for the version of its
// interface. Every endpoint answers these messages by itself, whatever its interface is.
namespace ferry {

class InterfaceEndpointClient;

// Validates the control messages that an endpoint receives, and answers them.
class ControlMessageHandler final : public MessageReceiverWithResponderStatus {
 public:
  ControlMessageHandler(InterfaceEndpointClient* owner, uint32_t interface_version)
      : owner_(owner), interface_version_(interface_version) {}

  bool Accept(Message* message) override;
  bool AcceptWithResponder(Message* message,
                           std::unique_ptr<MessageReceiverWithStatus> responder) override;

 private:
  InterfaceEndpointClient* const owner_;
  const uint32_t interface_version_;
};

// Sends control messages.
class ControlMessageProxy {
 public:
  explicit ControlMessageProxy(InterfaceEndpointClient* owner) : owner_(owner) {}

  // Tells the peer that a request was handled. May only be called if the peer has asked to be told
  // when this end is idle.
  void SendMessageAck();
  // Tells the peer that this end is idle. May only be called if the peer has asked to be told.
  void NotifyIdle();

  // Runs `done` in a later task, as soon as the peer has handled all messages that were sent
  // before, or the connection is lost. If the proxy is destroyed first, `done` never runs.
  void FlushAsyncForTesting(base::OnceClosure done);
  // Runs tasks until the peer has handled all messages that were sent before, the connection is
  // lost, or the proxy is destroyed.
  void FlushForTesting();

  // Must be called when the connection is lost. Runs the callbacks of `FlushAsyncForTesting` that
  // haven't run yet. These callbacks may destroy the proxy.
  void OnConnectionError();

 private:
  void OnFlushed();

  InterfaceEndpointClient* const owner_;
  bool encountered_error_ = false;
  // The callbacks of `FlushAsyncForTesting` that haven't run yet, oldest first.
  std::vector<base::OnceClosure> pending_flushes_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_CONTROL_MESSAGES_H_
