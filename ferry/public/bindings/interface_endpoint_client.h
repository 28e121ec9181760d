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

// The engine of one remote or receiver, attached to one endpoint. It numbers requests and brings
// each reply to its responder, validates what arrives, hands requests to the stub, answers control
// messages, and tells its owner once that the connection is gone.
//
// Made, used and destroyed on the sequence of its task runner; anything else ends the process.
// Whatever it calls may destroy it.
class InterfaceEndpointClient final : public MessageReceiverWithResponder,
                                      private AttachedEndpointClient {
 public:
  // With a `stub`, which must outlive the client, it serves the interface and refuses replies;
  // without one it calls the interface and refuses requests.
  InterfaceEndpointClient(ScopedInterfaceEndpointHandle handle, const InterfaceInfo& interface,
                          MessageReceiverWithResponderStatus* stub,
                          base::scoped_refptr<base::SequencedTaskRunner> task_runner);
  // Responders that still wait are destroyed unrun.
  ~InterfaceEndpointClient() override;

  void SetFilter(std::unique_ptr<MessageFilter> filter) { filter_ = std::move(filter); }

  // Runs before the responders that still wait are destroyed. Replaces an earlier one.
  void SetConnectionErrorHandler(DisconnectHandler handler);

  // Runs when the peer first asks to be told of idleness, with the group that measures it.
  void SetIdleTrackingEnabledCallback(base::OnceCallback<void(ConnectionGroup::Ref)> callback) {
    idle_tracking_enabled_callback_ = std::move(callback);
  }

  // Whether the client has been told that the connection is gone.
  bool EncounteredError() const { return encountered_error_; }

  // False once the handle was passed on.
  bool PrefersSerializedMessages() override;

  // Sending; false when the connection is known to be gone. With `kFlagIsSync` the second blocks
  // until the responder has got the reply or none can come, and answers true either way.
  bool Accept(Message* message) override;
  bool AcceptWithResponder(Message* message, std::unique_ptr<MessageReceiver> responder) override;

  // Breaks the pipe.
  void RaiseError();

  // After these two the client is good for nothing but destruction.
  ScopedInterfaceEndpointHandle PassHandle();
  void CloseWithReason(uint32_t custom_reason, std::string_view description);

  void FlushForTesting() { control_proxy_.FlushForTesting(); }

  // From now on the peer is told of each request that was served, and when nothing has kept this
  // end busy for `timeout`.
  void AcceptEnableIdleTracking(base::TimeDelta timeout);

 private:
  class ResponderThunk;

  struct PendingResponse {
    uint32_t request_name;
    std::unique_ptr<MessageReceiver> responder;
  };
  // Lies on the stack of the caller who waits.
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
  // Null once the handle was passed on.
  InterfaceEndpointController* controller_ = nullptr;
  // A dispatch keeps it until its end.
  std::shared_ptr<MessageFilter> filter_;
  DisconnectHandler disconnect_handler_;
  bool encountered_error_ = false;

  uint64_t next_request_id_ = 1;
  // `ForgetAsyncRequest` comes from any sequence.
  base::Lock pending_responses_lock_;
  std::map<uint64_t, PendingResponse> pending_responses_;
  std::map<uint64_t, SyncResponse*> sync_responses_;

  base::OnceCallback<void(ConnectionGroup::Ref)> idle_tracking_enabled_callback_;
  // Weak, and null until the peer asks for idle tracking.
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
