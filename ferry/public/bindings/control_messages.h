#ifndef FERRY_PUBLIC_BINDINGS_CONTROL_MESSAGES_H_
#define FERRY_PUBLIC_BINDINGS_CONTROL_MESSAGES_H_

#include <stdint.h>

#include <memory>
#include <vector>

#include "base/functional/callback.h"
#include "ferry/public/message/message_receiver.h"

// The messages that every endpoint understands besides the methods of its interface.
namespace ferry {

class InterfaceEndpointClient;

// Validates and answers them.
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

// Sends them.
class ControlMessageProxy {
 public:
  explicit ControlMessageProxy(InterfaceEndpointClient* owner) : owner_(owner) {}

  // For a peer that has asked to be told when this end is idle.
  void SendMessageAck();
  void NotifyIdle();

  // Runs `done`, later, when the peer has dispatched all that was sent before or the connection is
  // broken. Never when the proxy is destroyed first.
  void FlushAsyncForTesting(base::OnceClosure done);
  // Runs tasks until then, or until the proxy is destroyed.
  void FlushForTesting();

  // May destroy the proxy.
  void OnConnectionError();

 private:
  void OnFlushed();

  InterfaceEndpointClient* const owner_;
  bool encountered_error_ = false;
  // Oldest first.
  std::vector<base::OnceClosure> pending_flushes_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_CONTROL_MESSAGES_H_
