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

// Two processes that share a `PlatformChannel` get their first message pipe from an invitation.
// They can send each other further pipes over the first one.
//
// All processes of the updater are brokers (see `IpcConfiguration`). A connection between two
// brokers is called isolated. There are two ways to make one:
// - One process calls `OutgoingInvitation::SendIsolated`, and the other one
//   `IncomingInvitation::AcceptIsolated`.
// - Both processes call `IsolatedConnection::Connect`.
//
// None of these functions waits for the peer. The caller can write to the returned pipe at once. If
// the connection fails, the pipe behaves as if the peer had closed its end. Each `endpoint` must be
// valid.
namespace ferry {

class OutgoingInvitation {
 public:
  OutgoingInvitation();

  // Invites a process that isn't a broker. `process` may be invalid. `on_gone` runs on any thread
  // when the connection has ended or failed, and has released everything that it held.
  static void Send(OutgoingInvitation invitation, const base::Process& process,
                   PlatformChannelEndpoint endpoint, base::OnceClosure on_gone = {});

  // Connects this broker to another broker, and returns this process's end of a message pipe
  // between them. `connection_name` has no effect. `extra_flags` are flags such as
  // kInvitationUntrustedPeer. The other arguments are those of `Send`.
  static ScopedMessagePipeHandle SendIsolated(PlatformChannelEndpoint endpoint,
                                              std::string_view connection_name = {},
                                              const base::Process& process = {},
                                              uint32_t extra_flags = 0,
                                              base::OnceClosure on_gone = {});

  // Sets flags for `Send`, such as kInvitationUntrustedPeer.
  void set_extra_flags(uint32_t flags) { extra_flags_ = flags; }

  // Creates a message pipe and returns this process's end. The peer gets the other end by calling
  // `ExtractMessagePipe` with the same name. Returns an invalid handle if the name is taken.
  //
  // If there is only one pipe, its name can be any text. If there are several, their names must be
  // the numbers 0, 1, 2 and so on, up to 6. All texts and all higher numbers mean the same as 0.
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
  // Accepts an invitation that another process has sent with `Send`. May only be called in a
  // process that isn't a broker.
  static IncomingInvitation Accept(PlatformChannelEndpoint endpoint, uint32_t flags = 0);

  // Accepts an invitation that another broker has sent with `SendIsolated`, and returns this
  // process's end of the message pipe.
  static ScopedMessagePipeHandle AcceptIsolated(PlatformChannelEndpoint endpoint);

  // Returns the pipe that the peer has attached under this name, or an invalid handle if that pipe
  // was extracted before.
  ScopedMessagePipeHandle ExtractMessagePipe(std::string_view name);
  ScopedMessagePipeHandle ExtractMessagePipe(uint64_t name);

 private:
  explicit IncomingInvitation(ScopedInvitationHandle handle) : handle_(std::move(handle)) {}

  ScopedInvitationHandle handle_;
};

// Connects two brokers, both of which call `Connect`. The returned pipe stays open when this object
// is destroyed.
class IsolatedConnection {
 public:
  ScopedMessagePipeHandle Connect(PlatformChannelEndpoint endpoint,
                                  const base::Process& process = {}, uint32_t extra_flags = 0,
                                  base::OnceClosure on_gone = {});

 private:
  // A random name for the connection.
  const base::UnguessableToken token_ = base::UnguessableToken::Create();
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_INVITATION_H_
