#ifndef FERRY_PUBLIC_SYSTEM_INVITATION_H_
#define FERRY_PUBLIC_SYSTEM_INVITATION_H_

#include <stdint.h>

#include <string_view>
#include <utility>

#include "base/functional/callback.h"
#include "base/process/process.h"
#include "base/system/identifiers.h"
#include "ferry/platform/platform_channel_endpoint.h"
#include "ferry/public/system/handle.h"

// How two processes that share a channel get their first message pipe. All of the updater's are
// brokers, so their connections are isolated ones: one side calls `SendIsolated` and the other
// `AcceptIsolated`, or both call `IsolatedConnection::Connect`.
//
// Nothing here waits for the peer. A pipe can be written to at once; if the connection doesn't come
// about, its peer is closed. Endpoints must not be empty.
namespace ferry {

class OutgoingInvitation {
 public:
  OutgoingInvitation();

  // Invites a process that is no broker. `process` may be invalid. `on_gone`, if any, runs on some
  // thread when the connection has ended or failed and holds nothing any more.
  static void Send(OutgoingInvitation invitation, const base::Process& process,
                   PlatformChannelEndpoint endpoint, base::OnceClosure on_gone = {});

  // The same between two brokers, with a single pipe.
  static ScopedMessagePipeHandle SendIsolated(PlatformChannelEndpoint endpoint,
                                              std::string_view connection_name = {},
                                              const base::Process& process = {},
                                              uint32_t extra_flags = 0,
                                              base::OnceClosure on_gone = {});

  // Such as kInvitationUntrustedPeer.
  void set_extra_flags(uint32_t flags) { extra_flags_ = flags; }

  // A pipe whose other end the peer extracts by this name; none when the name is taken. The numbers
  // 1 to 6 must follow 0 without a gap, and all other names are the same as 0.
  ScopedMessagePipeHandle AttachMessagePipe(std::string_view name);
  ScopedMessagePipeHandle AttachMessagePipe(uint64_t name);

 private:
  void SendOver(PlatformChannelEndpoint endpoint, const base::Process& process,
                const SendInvitationOptions& options, base::OnceClosure on_gone);

  uint32_t extra_flags_ = 0;
  ScopedInvitationHandle handle_;
};

class IncomingInvitation {
 public:
  // Answers `Send`, in a process that is no broker.
  static IncomingInvitation Accept(PlatformChannelEndpoint endpoint, uint32_t flags = 0);

  // Answers `SendIsolated`, in a broker.
  static ScopedMessagePipeHandle AcceptIsolated(PlatformChannelEndpoint endpoint);

  // None the second time.
  ScopedMessagePipeHandle ExtractMessagePipe(std::string_view name);
  ScopedMessagePipeHandle ExtractMessagePipe(uint64_t name);

 private:
  explicit IncomingInvitation(ScopedInvitationHandle handle) : handle_(std::move(handle)) {}

  ScopedInvitationHandle handle_;
};

// One side of a connection between equals. The pipe doesn't depend on the object.
class IsolatedConnection {
 public:
  ScopedMessagePipeHandle Connect(PlatformChannelEndpoint endpoint,
                                  const base::Process& process = {}, uint32_t extra_flags = 0,
                                  base::OnceClosure on_gone = {});

 private:
  // Names the connection.
  const base::UnguessableToken token_ = base::UnguessableToken::Create();
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_INVITATION_H_
