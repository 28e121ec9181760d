/*
 * Opens, moves and closes the endpoint at one end of a pipe. `PrimaryEndpoint` puts a router on
 * the pipe and a client on the router, and acts as a receiver if it got a stub, otherwise as a
 * remote. `RemoteState` holds the pipe and its parameters until `endpoint` is first called, then
 * hands them to a `PrimaryEndpoint`. On destruction, the client goes first, then the pipe is
 * closed, and the stub goes last.
 */
#include "ferry/public/bindings/endpoint_state.h"

#include <utility>

#include "base/core/check.h"
#include "ferry/public/bindings/interface_endpoint_client.h"
#include "ferry/public/dispatch/multiplex_router.h"

namespace ferry {
namespace {

// `kFlagNoInterrupt` counts for remotes alone. If an interface has methods with both flags, its
// remote gets `kMultiInterface`, but its receiver gets `kSingleInterfaceWithSyncMethods`.
RouterMode ModeFor(const InterfaceInfo& interface, bool is_remote) {
  if (is_remote && interface.HasMethodWith(kFlagNoInterrupt)) return RouterMode::kMultiInterface;
  return interface.HasMethodWith(kFlagIsSync) ? RouterMode::kSingleInterfaceWithSyncMethods
                                              : RouterMode::kSingleInterface;
}

base::scoped_refptr<base::SequencedTaskRunner> OrCurrentDefault(
    base::scoped_refptr<base::SequencedTaskRunner> task_runner) {
  return task_runner ? std::move(task_runner) : base::SequencedTaskRunner::GetCurrentDefault();
}

}  // namespace

PrimaryEndpoint::PrimaryEndpoint() = default;

PrimaryEndpoint::PrimaryEndpoint(ScopedMessagePipeHandle pipe, const InterfaceInfo& interface,
                                 std::unique_ptr<Stub> stub, ConnectionGroup::Ref group,
                                 base::scoped_refptr<base::SequencedTaskRunner> task_runner)
    : stub_(std::move(stub)) {
  if (!pipe) return;
  const bool is_remote = !stub_;
  task_runner = OrCurrentDefault(std::move(task_runner));
  router_ = MultiplexRouter::Create(std::move(pipe), ModeFor(interface, is_remote),
                                    /*set_namespace_bit=*/is_remote, task_runner, interface.name);
  if (group) router_->SetConnectionGroup(std::move(group));
  client_ = std::make_unique<InterfaceEndpointClient>(
      router_->CreateLocalEndpointHandle(kPrimaryInterfaceId), interface, stub_.get(), task_runner);
  if (!is_remote) {
    client_->SetIdleTrackingEnabledCallback(
        base::BindOnce(&MultiplexRouter::SetConnectionGroup, router_));
  }
  // Start last: from here on messages may arrive, and the client must be attached to handle them.
  router_->StartReceiving();
}

PrimaryEndpoint::PrimaryEndpoint(PrimaryEndpoint&& other) noexcept = default;

// The old endpoint is closed only when this object already has the new one. Closing the old
// endpoint destroys callbacks, and their destructors may use this object.
PrimaryEndpoint& PrimaryEndpoint::operator=(PrimaryEndpoint&& other) noexcept {
  // `old` ends up with the former members and closes them on return. Assigning an object to itself
  // works too: its members go to `old` and come back.
  PrimaryEndpoint old(std::move(other));
  std::swap(stub_, old.stub_);
  std::swap(router_, old.router_);
  std::swap(client_, old.client_);
  return *this;
}

PrimaryEndpoint::~PrimaryEndpoint() {
  // The client detaches from the router and may call the stub, so it must go while both exist.
  client_.reset();
  if (router_) router_->CloseMessagePipe();
}

bool PrimaryEndpoint::encountered_error() const { return client_ && client_->EncounteredError(); }

MessageReceiverWithResponder& PrimaryEndpoint::sender() {
  CHECK(client_);
  return *client_;
}

void PrimaryEndpoint::SetDisconnectHandler(DisconnectHandler handler) {
  CHECK(client_);
  // Once the loss is known, the client won't run a handler any more, so one that is set now is
  // dropped.
  if (!client_->EncounteredError()) client_->SetConnectionErrorHandler(std::move(handler));
}

void PrimaryEndpoint::SetFilter(std::unique_ptr<MessageFilter> filter) {
  CHECK(client_);
  client_->SetFilter(std::move(filter));
}

void PrimaryEndpoint::FlushForTesting() {
  CHECK(client_);
  client_->FlushForTesting();
}

void PrimaryEndpoint::SendCloseReason(uint32_t custom_reason, std::string_view description) {
  if (client_) client_->CloseWithReason(custom_reason, description);
}

RemoteState::RemoteState() = default;

// A missing task runner is filled in here, so the default belongs to the sequence that binds the
// remote, not to the one that first uses it.
RemoteState::RemoteState(ScopedMessagePipeHandle pipe, uint32_t version,
                         const InterfaceInfo& interface,
                         base::scoped_refptr<base::SequencedTaskRunner> task_runner)
    : pipe_(std::move(pipe)),
      interface_(&interface),
      task_runner_(OrCurrentDefault(std::move(task_runner))),
      version_(version) {}

RemoteState::RemoteState(RemoteState&& other) noexcept = default;

RemoteState& RemoteState::operator=(RemoteState&& other) noexcept {
  pipe_ = std::move(other.pipe_);
  interface_ = other.interface_;
  task_runner_ = std::move(other.task_runner_);
  version_ = other.version_;
  // Replace the endpoint last: this destroys the callbacks of the old endpoint, and one of them may
  // own this `RemoteState`.
  endpoint_ = std::move(other.endpoint_);
  return *this;
}

RemoteState::~RemoteState() = default;

// Moving `pipe_` out makes later calls skip the construction. The first call must be on the
// sequence of `task_runner_`, as the client checks that. If nothing was bound, the returned
// endpoint isn't open.
PrimaryEndpoint& RemoteState::endpoint() {
  if (pipe_)
    endpoint_ =
        PrimaryEndpoint(std::move(pipe_), *interface_, nullptr, {}, std::move(task_runner_));
  return endpoint_;
}

}  // namespace ferry
