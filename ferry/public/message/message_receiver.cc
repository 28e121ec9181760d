#include "ferry/public/message/message_receiver.h"

#include <utility>

#include "base/core/trace_event.h"
#include "ferry/public/message/message.h"

namespace ferry {
namespace {

// The innermost context of the current sequence. It can be thread-local, since a context lives on
// the stack of a task, and a task runs on one thread.
constinit thread_local MessageDispatchContext* t_dispatch_context = nullptr;

// Records the sending of a message in the trace. For a synchronous request, also records when the
// reply has arrived.
class [[nodiscard]] ScopedSendTrace {
 public:
  explicit ScopedSendTrace(const Message& message)
      : flow_id_(message.GetTraceId()),
        waits_(message.has_flag(kFlagIsSync) && !message.has_flag(kFlagIsResponse)) {
    base::TraceInstantWithFlow(kFlowTraceCategory, "Send ferry message", flow_id_);
  }
  ~ScopedSendTrace() {
    if (waits_)
      base::TraceInstantWithFlow(kFlowTraceCategory, "Receive ferry sync reply", flow_id_);
  }

 private:
  const uint64_t flow_id_;
  const bool waits_;
};

}  // namespace

bool PassThroughFilter::Accept(Message* message) {
  const base::ScopedTraceSlice slice(kDetailTraceCategory, "PassThroughFilter::Accept");
  return true;
}

void SendFerryMessage(MessageReceiver& receiver, Message& message) {
  const ScopedSendTrace trace(message);
  receiver.Accept(&message);
}

void SendFerryMessageWithResponder(MessageReceiverWithResponder& receiver, Message& message,
                                   std::unique_ptr<MessageReceiver> responder) {
  const ScopedSendTrace trace(message);
  receiver.AcceptWithResponder(&message, std::move(responder));
}

MessageDispatchContext::MessageDispatchContext(Message* message)
    : message_(message), outer_(std::exchange(t_dispatch_context, this)) {}

MessageDispatchContext::~MessageDispatchContext() { t_dispatch_context = outer_; }

MessageDispatchContext* MessageDispatchContext::current() { return t_dispatch_context; }

}  // namespace ferry
