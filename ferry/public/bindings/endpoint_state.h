#ifndef FERRY_PUBLIC_BINDINGS_ENDPOINT_STATE_H_
#define FERRY_PUBLIC_BINDINGS_ENDPOINT_STATE_H_

#include <stdint.h>

#include <memory>
#include <string_view>

#include "base/task/sequenced_task_runner.h"
#include "ferry/public/bindings/disconnect_handler.h"
#include "ferry/public/wire/call.h"

// The parts of `Remote` and `Receiver` that don't depend on the interface. remote.h and receiver.h
// explain how they behave.
namespace ferry {

class InterfaceEndpointClient;
class MultiplexRouter;

// Owns a message pipe, and what is needed to send and receive messages over it. An endpoint without
// a pipe isn't open.
class PrimaryEndpoint {
 public:
  PrimaryEndpoint();
  // For a receiver, `stub` handles the incoming calls. The connection is added to `group`, unless
  // `group` is null. For a remote, `stub` is null.
  PrimaryEndpoint(ScopedMessagePipeHandle pipe, const InterfaceInfo& interface,
                  std::unique_ptr<Stub> stub, ConnectionGroup::Ref group,
                  base::scoped_refptr<base::SequencedTaskRunner> task_runner);
  PrimaryEndpoint(PrimaryEndpoint&& other) noexcept;
  PrimaryEndpoint& operator=(PrimaryEndpoint&& other) noexcept;
  ~PrimaryEndpoint();

  bool is_open() const { return client_ != nullptr; }
  bool encountered_error() const;

  // The next four functions end the process if the endpoint isn't open.
  MessageReceiverWithResponder& sender();
  void SetDisconnectHandler(DisconnectHandler handler);
  void SetFilter(std::unique_ptr<MessageFilter> filter);
  void FlushForTesting();

  // Sends the reason to the peer, if the endpoint is open. After that, the endpoint can only be
  // destroyed or replaced.
  void SendCloseReason(uint32_t custom_reason, std::string_view description);

 private:
  std::unique_ptr<Stub> stub_;
  base::scoped_refptr<MultiplexRouter> router_;
  std::unique_ptr<InterfaceEndpointClient> client_;
};

// The state of a `Remote`. The endpoint is opened when it is used for the first time. So a remote
// can be bound on one sequence and then used on another, if it gets the other sequence's task
// runner when it is bound.
class RemoteState {
 public:
  RemoteState();
  RemoteState(ScopedMessagePipeHandle pipe, uint32_t version, const InterfaceInfo& interface,
              base::scoped_refptr<base::SequencedTaskRunner> task_runner);
  RemoteState(RemoteState&& other) noexcept;
  RemoteState& operator=(RemoteState&& other) noexcept;
  ~RemoteState();

  bool is_bound() const { return pipe_ || endpoint_.is_open(); }
  bool is_connected() const { return is_bound() && !endpoint_.encountered_error(); }
  uint32_t version() const { return version_; }

  // Opens the endpoint if that hasn't happened yet. The remote must be bound.
  PrimaryEndpoint& endpoint();

 private:
  PrimaryEndpoint endpoint_;
  // Valid until the endpoint is opened.
  ScopedMessagePipeHandle pipe_;
  const InterfaceInfo* interface_ = nullptr;
  base::scoped_refptr<base::SequencedTaskRunner> task_runner_;
  uint32_t version_ = 0;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_ENDPOINT_STATE_H_
