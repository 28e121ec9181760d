#ifndef FERRY_PUBLIC_BINDINGS_INTERFACE_ENDPOINT_CLIENT_H_
#define FERRY_PUBLIC_BINDINGS_INTERFACE_ENDPOINT_CLIENT_H_

#include <stdint.h>

#include <map>
#include <memory>
#include <optional>
#include <string_view>

#include "base/core/lock.h"
#include "base/memory/weak_ptr.h"
#include "base/threading/sequence_checker.h"
#include "base/timer/timer.h"
#include "ferry/public/bindings/control_messages.h"
#include "ferry/public/bindings/disconnect_handler.h"
#include "ferry/public/message/interface_endpoint.h"
#include "ferry/public/wire/call.h"

namespace ferry {

// Does the work of a remote or a receiver:
// - It numbers requests, and passes each reply to the responder of its request.
// - It validates incoming messages, and passes requests to the stub.
// - It answers control messages.
// - It runs the disconnect handler once when the connection is lost.
//
// Must be created, used and destroyed on the sequence of its task runner. Otherwise it ends the
// process. The stub, the responders and the disconnect handler may destroy the client while it
// calls them.
class InterfaceEndpointClient final : public MessageReceiverWithResponder,
                                      private AttachedEndpointClient {
 public:
  // For a receiver, `stub` handles the requests, and replies are refused. The stub must outlive the
  // client. For a remote, `stub` is null, and requests are refused.
  InterfaceEndpointClient(ScopedInterfaceEndpointHandle handle, const InterfaceInfo& interface,
                          MessageReceiverWithResponderStatus* stub,
                          base::scoped_refptr<base::SequencedTaskRunner> task_runner);
  // Destroys the responders of requests that have no reply yet.
  ~InterfaceEndpointClient() override;

  void SetFilter(std::unique_ptr<MessageFilter> filter) { filter_ = std::move(filter); }

  // Sets the handler that runs when the connection is lost. It runs before the callbacks of
  // unanswered requests are destroyed. Replaces the previous handler.
  void SetConnectionErrorHandler(DisconnectHandler handler);

  // Sets a callback for the case that the peer wants to be told when this end is idle. The callback
  // runs when the peer first asks for that. Its argument is a weak reference to a connection group.
  // This end is busy as long as there are strong references to the group.
  void SetIdleTrackingEnabledCallback(base::OnceCallback<void(ConnectionGroup::Ref)> callback) {
    idle_tracking_enabled_callback_ = std::move(callback);
  }

  // Returns whether the client has been told that the connection is lost.
  bool EncounteredError() const { return encountered_error_; }

  // Returns whether the pipe's router prefers serialized messages (see `MessageReceiver`). Returns
  // false after `PassHandle`.
  bool PrefersSerializedMessages() override;

  // Sends a message. Returns false if it can't be sent.
  bool Accept(Message* message) override;
  // Sends a request, whose reply will be passed to `responder`. Returns false if it can't be sent.
  // If the request has `kFlagIsSync`, blocks until the reply was passed on or can't arrive any
  // more, and returns true in both cases.
  bool AcceptWithResponder(Message* message, std::unique_ptr<MessageReceiver> responder) override;

  // Closes the pipe because of an error.
  void RaiseError();

  // After `PassHandle` or `CloseWithReason`, the client can't be used any more, but only destroyed.
  ScopedInterfaceEndpointHandle PassHandle();
  void CloseWithReason(uint32_t custom_reason, std::string_view description);

  void FlushForTesting() { control_proxy_.FlushForTesting(); }

  // From now on, tells the peer about each request that was handled. Also tells the peer when
  // nothing has kept this end busy for `timeout`.
  void AcceptEnableIdleTracking(base::TimeDelta timeout);

 private:
  class ResponderThunk;

  struct PendingResponse {
    uint32_t request_name;
    std::unique_ptr<MessageReceiver> responder;
  };
  // A synchronous request that has no reply yet. Lives on the stack of the function that waits for
  // the reply.
  struct SyncResponse {
    uint32_t request_name;
    bool received = false;
    Message response;
  };

  // AttachedEndpointClient:
  bool HandleIncomingMessage(Message* message) override;
  void NotifyError(const std::optional<DisconnectReason>& reason) override;
  bool IsSyncMethod(uint32_t ordinal) const override;
  void ForgetAsyncRequest(uint64_t request_id) override;

  void CheckSequence() const;
  void WaitForSyncResponse(uint64_t request_id, uint32_t name, bool exclusive,
                           MessageReceiver& responder);
  bool ValidateAndDispatch(Message* message);
  bool HandleValidatedMessage(Message* message);
  bool HandleRequest(Message* message);
  bool HandleResponse(Message* message);
  bool HandleSyncResponse(Message* message);
  std::optional<PendingResponse> TakePendingResponse(uint64_t request_id);
  void MaybeStartIdleTimer();
  void MaybeSendNotifyIdle();

  const InterfaceInfo& interface_;
  MessageReceiverWithResponderStatus* const stub_;
  const base::scoped_refptr<base::SequencedTaskRunner> task_runner_;
  ScopedInterfaceEndpointHandle handle_;
  // Null after `PassHandle`.
  InterfaceEndpointController* controller_ = nullptr;
  // Shared, because the client may be destroyed while the filter is in use.
  std::shared_ptr<MessageFilter> filter_;
  DisconnectHandler disconnect_handler_;
  bool encountered_error_ = false;

  uint64_t next_request_id_ = 1;
  // Guards `pending_responses_`, since `ForgetAsyncRequest` may be called on any sequence.
  base::Lock pending_responses_lock_;
  std::map<uint64_t, PendingResponse> pending_responses_;
  std::map<uint64_t, SyncResponse*> sync_responses_;

  base::OnceCallback<void(ConnectionGroup::Ref)> idle_tracking_enabled_callback_;
  // A weak reference to the group that tells whether this end is idle. It is null until the peer
  // asks to be told.
  ConnectionGroup::Ref idle_tracking_group_;
  base::TimeDelta idle_timeout_;
  base::OneShotTimer idle_timer_;

  ControlMessageProxy control_proxy_{this};
  ControlMessageHandler control_handler_;
  base::SequenceCheckerImpl sequence_checker_;
  base::WeakPtrFactory<InterfaceEndpointClient> weak_factory_{this};
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_INTERFACE_ENDPOINT_CLIENT_H_
