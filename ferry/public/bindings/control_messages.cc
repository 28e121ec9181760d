/*
 * Implements both ends of the control protocol with two methods: `Run`, which is answered, and
 * `RunOrClosePipe`, which isn't. An incoming message passes through `ReadRequest` into a variant,
 * whose alternative decides what the handler does. Outgoing messages go through the owning client.
 * The proxy keeps flush callbacks in a queue: a reply takes the oldest one and a connection error
 * takes them all, so a callback has left the queue before it runs.
 */
#include "ferry/public/bindings/control_messages.h"

#include <optional>
#include <utility>
#include <variant>

#include "base/functional/callback_helpers.h"
#include "base/message_loop/run_loop.h"
#include "ferry/public/bindings/interface_endpoint_client.h"
#include "ferry/public/wire/interface.h"

namespace ferry {
namespace {

struct QueryVersion {};
struct Flush {};
using RunInput = std::variant<QueryVersion, Flush>;

struct QueryVersionResult {
  uint32_t version = 0;
};
using RunOutput = std::variant<QueryVersionResult>;

struct RequireVersion {
  uint32_t version = 0;
};
struct EnableIdleTracking {
  int64_t timeout_in_microseconds = 0;
};
struct MessageAck {};
struct Idle {};
using RunOrClosePipeInput = std::variant<RequireVersion, EnableIdleTracking, MessageAck, Idle>;

}  // namespace

template <>
struct Record<QueryVersion> : Fields<> {};
template <>
struct Record<Flush> : Fields<> {};
template <>
struct Record<QueryVersionResult> : Fields<&QueryVersionResult::version> {};
template <>
struct Record<RequireVersion> : Fields<&RequireVersion::version> {};
template <>
struct Record<EnableIdleTracking> : Fields<&EnableIdleTracking::timeout_in_microseconds> {};
template <>
struct Record<MessageAck> : Fields<> {};
template <>
struct Record<Idle> : Fields<> {};
template <>
constexpr const char* kUnionName<RunInput> = "RunInput";
template <>
constexpr const char* kUnionName<RunOutput> = "RunOutput";
template <>
constexpr const char* kUnionName<RunOrClosePipeInput> = "RunOrClosePipeInput";

namespace {

using ControlRun = Method<kControlRunName, "Run", Reply<std::optional<RunOutput>>(RunInput)>;
using ControlRunOrClosePipe =
    Method<kControlRunOrClosePipeName, "RunOrClosePipe", void(RunOrClosePipeInput)>;

// The payload is read only after validation has passed. If this returns false, `input` must not be
// used.
bool ReadRequest(const MethodInfo& method, Message* message, void* input) {
  ValidationContext context(message, "ControlRequestValidator");
  return ValidateRequest(method, context) && ReadPayload(*message, method.params, {input});
}

// Validates the reply to a control message, and runs a callback. `ValidateResponseGeneric` has let
// the reply pass without validating it.
class RunResponseForwardToCallback final : public MessageReceiver {
 public:
  explicit RunResponseForwardToCallback(base::OnceClosure callback)
      : callback_(std::move(callback)) {}

  bool Accept(Message* reply) override {
    ValidationContext context(reply, "ControlResponseValidator");
    if (!ValidateResponse(ControlRun::kInfo, context)) return false;
    std::move(callback_).Run();
    return true;
  }

 private:
  base::OnceClosure callback_;
};

}  // namespace

bool ControlMessageHandler::Accept(Message* message) {
  RunOrClosePipeInput input;
  if (!ReadRequest(ControlRunOrClosePipe::kInfo, message, &input)) return false;
  // With `interface_version_` 2, a required version of 2 is accepted, but 3 returns false, which
  // rejects the message.
  if (const auto* required = std::get_if<RequireVersion>(&input))
    return interface_version_ >= required->version;
  if (const auto* tracking = std::get_if<EnableIdleTracking>(&input)) {
    owner_->AcceptEnableIdleTracking(base::Microseconds(tracking->timeout_in_microseconds));
    return true;
  }
  // `MessageAck` and `Idle` are for endpoints that have sent `EnableIdleTracking`. This program
  // never sends that, so both are errors here.
  return false;
}

bool ControlMessageHandler::AcceptWithResponder(
    Message* message, std::unique_ptr<MessageReceiverWithStatus> responder) {
  RunInput input;
  if (!ReadRequest(ControlRun::kInfo, message, &input)) return false;
  // Stays empty for `Flush`. The reply is sent all the same, since its arrival is the signal that
  // the peer waits for.
  std::optional<RunOutput> output;
  if (std::holds_alternative<QueryVersion>(input)) output = QueryVersionResult{interface_version_};
  ResponderContext(*message, std::move(responder)).Reply(ControlRun::kInfo.reply, {&output});
  return true;
}

void ControlMessageProxy::SendMessageAck() { ControlRunOrClosePipe::Send(*owner_, MessageAck()); }

void ControlMessageProxy::NotifyIdle() { ControlRunOrClosePipe::Send(*owner_, Idle()); }

void ControlMessageProxy::FlushAsyncForTesting(base::OnceClosure done) {
  if (encountered_error_) {
    base::SequencedTaskRunner::GetCurrentDefault()->PostTask(FROM_HERE, std::move(done));
    return;
  }
  // Queue the callback before sending. If sending fails, no reply comes, and the callback waits
  // here for `OnConnectionError`.
  pending_flushes_.push_back(std::move(done));
  Message request = ControlRun::MakeRequest(Flush());
  owner_->AcceptWithResponder(
      &request, std::make_unique<RunResponseForwardToCallback>(
                    base::BindOnce(&ControlMessageProxy::OnFlushed, base::Unretained(this))));
}

void ControlMessageProxy::FlushForTesting() {
  base::RunLoop loop(base::RunLoop::Type::kNestableTasksAllowed);
  // The closure runner quits the loop when `done` is run or merely destroyed. So the loop also
  // ends if the proxy goes away with the callback still queued.
  FlushAsyncForTesting(base::DoNothingWithBoundArgs(base::ScopedClosureRunner(loop.QuitClosure())));
  loop.Run();
}

// Flush replies are matched by order: after flushes A and B, the first reply runs A. The callback
// is moved out and erased first, since it may destroy the proxy or ask for another flush.
void ControlMessageProxy::OnFlushed() {
  base::OnceClosure done = std::move(pending_flushes_.front());
  pending_flushes_.erase(pending_flushes_.begin());
  std::move(done).Run();
}

// The flag is set first, so that a callback that flushes again gets a posted task instead of
// waiting for a reply that can't come. The list is moved into a temporary, so the loop doesn't
// touch the proxy after a callback has destroyed it.
void ControlMessageProxy::OnConnectionError() {
  encountered_error_ = true;
  for (base::OnceClosure& done : std::exchange(pending_flushes_, {})) std::move(done).Run();
}

}  // namespace ferry
