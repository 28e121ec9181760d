/*
 * Turns invitations into message pipes through the C API. On the sending side, pipes are attached
 * first, and then the invitation and the channel endpoint go out together in `SendOver`, where the
 * plain and the isolated way meet. On the accepting side, the endpoint yields an invitation, from
 * which the pipes are extracted by name. Isolated connections use one fixed pipe name on both
 * sides, so their callers never handle an invitation. An endpoint is used up by the call that gets
 * it.
 */
#include "ferry/public/system/invitation.h"

#include <memory>

#include "base/core/check.h"

namespace ferry {
namespace {

// Sender and acceptor must use the same name, or the pipe isn't found. The length is given because
// a view made from the literal alone would end at the first zero byte and be empty.
constexpr std::string_view kIsolatedPipeName("\0\0\0\0", 4);

// Views the 8 bytes of `name` in place, without a copy. The result is valid only as long as the
// variable that was passed, so callers must not store it.
std::string_view BytesOf(const uint64_t& name) {
  return {reinterpret_cast<const char*>(&name), sizeof(name)};
}

// Moves the platform handle out of `endpoint` into a plain record. The record has no destructor,
// so from here on nothing in this file closes the handle.
PlatformHandleRecord ToRecord(PlatformChannelEndpoint endpoint) {
  CHECK(endpoint.is_valid());
  PlatformHandleRecord record;
  endpoint.TakePlatformHandle().ToFerryPlatformHandle(&record);
  return record;
}

// `context` is a heap-allocated closure from `SendOver`. A report without the disconnected flag
// leaves it alone, because a later one may still need it. The report with the flag takes
// ownership, runs the closure and deletes it, so `context` must not be used after that.
void RunWhenDisconnected(uintptr_t context, const ProcessErrorDetails* details) {
  if (!(details->flags & kProcessErrorDisconnected)) return;
  const std::unique_ptr<base::OnceClosure> on_gone(reinterpret_cast<base::OnceClosure*>(context));
  std::move(*on_gone).Run();
}

}  // namespace

OutgoingInvitation::OutgoingInvitation() {
  FerryHandle invitation;
  CHECK(FerryCreateInvitation(nullptr, &invitation) == FerryResult::kOk);
  handle_.reset(invitation);
}

// Takes the invitation by value. If sending fails, the parameter still owns the handle and closes
// it at the end.
void OutgoingInvitation::Send(OutgoingInvitation invitation, const base::Process& process,
                              PlatformChannelEndpoint endpoint, base::OnceClosure on_gone) {
  invitation.SendOver(std::move(endpoint), process, {.flags = invitation.extra_flags_},
                      std::move(on_gone));
}

ScopedMessagePipeHandle OutgoingInvitation::SendIsolated(PlatformChannelEndpoint endpoint,
                                                         std::string_view connection_name,
                                                         const base::Process& process,
                                                         uint32_t extra_flags,
                                                         base::OnceClosure on_gone) {
  OutgoingInvitation invitation;
  // The pipe must be attached before `SendOver`, which gives the invitation away.
  ScopedMessagePipeHandle pipe = invitation.AttachMessagePipe(kIsolatedPipeName);
  invitation.SendOver(std::move(endpoint), process,
                      {.flags = extra_flags | kInvitationIsolated,
                       .connection_name = connection_name.data(),
                       .connection_name_length = static_cast<uint32_t>(connection_name.size())},
                      std::move(on_gone));
  return pipe;
}

ScopedMessagePipeHandle OutgoingInvitation::AttachMessagePipe(std::string_view name) {
  // The result of the C call isn't checked. Callers recognize a failure by the handle, which
  // starts out invalid.
  FerryHandle pipe = kInvalidHandle;
  FerryAttachMessagePipeToInvitation(handle_.get(), name.data(), name.size(), nullptr, &pipe);
  return ScopedMessagePipeHandle(pipe);
}

ScopedMessagePipeHandle OutgoingInvitation::AttachMessagePipe(uint64_t name) {
  return AttachMessagePipe(BytesOf(name));
}

void OutgoingInvitation::SendOver(PlatformChannelEndpoint endpoint, const base::Process& process,
                                  const SendInvitationOptions& options, base::OnceClosure on_gone) {
  const ProcessHandleRecord process_record = {.value = static_cast<uint64_t>(process.Pid())};
  const PlatformHandleRecord handle = ToRecord(std::move(endpoint));
  const TransportEndpointRecord transport = {.handle_count = 1, .handles = &handle};
  // The closure must outlive this call, since it runs when the connection ends. So it moves to the
  // heap, and its address travels through the C API as an integer.
  auto* context = on_gone ? new base::OnceClosure(std::move(on_gone)) : nullptr;
  if (FerrySendInvitation(handle_.get(), process.IsValid() ? &process_record : nullptr, &transport,
                          context ? &RunWhenDisconnected : nullptr,
                          reinterpret_cast<uintptr_t>(context), &options) == FerryResult::kOk) {
    (void)handle_.release();
  }
}

IncomingInvitation IncomingInvitation::Accept(PlatformChannelEndpoint endpoint, uint32_t flags) {
  const PlatformHandleRecord handle = ToRecord(std::move(endpoint));
  const TransportEndpointRecord transport = {.handle_count = 1, .handles = &handle};
  const Options options = {.flags = flags};
  FerryHandle invitation = kInvalidHandle;
  FerryAcceptInvitation(&transport, &options, &invitation);
  return IncomingInvitation(ScopedInvitationHandle(invitation));
}

ScopedMessagePipeHandle IncomingInvitation::AcceptIsolated(PlatformChannelEndpoint endpoint) {
  // The temporary invitation lives until the end of this statement, so it is closed only after the
  // pipe has been taken out.
  return Accept(std::move(endpoint), kInvitationIsolated).ExtractMessagePipe(kIsolatedPipeName);
}

ScopedMessagePipeHandle IncomingInvitation::ExtractMessagePipe(std::string_view name) {
  FerryHandle pipe = kInvalidHandle;
  FerryExtractMessagePipeFromInvitation(handle_.get(), name.data(), name.size(), nullptr, &pipe);
  return ScopedMessagePipeHandle(pipe);
}

ScopedMessagePipeHandle IncomingInvitation::ExtractMessagePipe(uint64_t name) {
  return ExtractMessagePipe(BytesOf(name));
}

ScopedMessagePipeHandle IsolatedConnection::Connect(PlatformChannelEndpoint endpoint,
                                                    const base::Process& process,
                                                    uint32_t extra_flags,
                                                    base::OnceClosure on_gone) {
  // The temporary string from `ToString` lives until `SendIsolated` returns, which keeps the view
  // of it valid during the call.
  return OutgoingInvitation::SendIsolated(std::move(endpoint), token_.ToString(), process,
                                          extra_flags, std::move(on_gone));
}

}  // namespace ferry
