#ifndef FERRY_PUBLIC_BINDINGS_ENDPOINT_STATE_H_
#define FERRY_PUBLIC_BINDINGS_ENDPOINT_STATE_H_

#include <stdint.h>

#include <memory>
#include <string_view>

#include "base/task/sequenced_task_runner.h"
#include "ferry/public/bindings/disconnect_handler.h"
#include "ferry/public/wire/call.h"

// All that `Remote` and `Receiver` do without knowing their interface. Their headers explain it.
namespace ferry {

class InterfaceEndpointClient;
class MultiplexRouter;

// A pipe with its router and the client of its primary endpoint, or nothing.
class PrimaryEndpoint {
 public:
  PrimaryEndpoint();
  // Serves with `stub` and joins `group`, if any, or without a stub makes calls.
  PrimaryEndpoint(ScopedMessagePipeHandle pipe, const InterfaceInfo& interface,
                  std::unique_ptr<Stub> stub, ConnectionGroup::Ref group,
                  base::scoped_refptr<base::SequencedTaskRunner> task_runner);
  PrimaryEndpoint(PrimaryEndpoint&& other) noexcept;
  PrimaryEndpoint& operator=(PrimaryEndpoint&& other) noexcept;
  ~PrimaryEndpoint();

  bool is_open() const { return client_ != nullptr; }
  bool encountered_error() const;

  // These need an open one.
  MessageReceiverWithResponder& sender();
  void SetDisconnectHandler(DisconnectHandler handler);
  void SetFilter(std::unique_ptr<MessageFilter> filter);
  void FlushForTesting();

  // Sends the reason, if the endpoint is open. It must be closed next.
  void SendCloseReason(uint32_t custom_reason, std::string_view description);

 private:
  std::unique_ptr<Stub> stub_;
  base::scoped_refptr<MultiplexRouter> router_;
  std::unique_ptr<InterfaceEndpointClient> client_;
};

// The endpoint opens when it is first used, so a remote can be bound on one sequence for another.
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

  // For a bound one.
  PrimaryEndpoint& endpoint();

 private:
  PrimaryEndpoint endpoint_;
  // Until the endpoint opens.
  ScopedMessagePipeHandle pipe_;
  const InterfaceInfo* interface_ = nullptr;
  base::scoped_refptr<base::SequencedTaskRunner> task_runner_;
  uint32_t version_ = 0;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_ENDPOINT_STATE_H_
