#ifndef FERRY_PLATFORM_PLATFORM_CHANNEL_H_
#define FERRY_PLATFORM_PLATFORM_CHANNEL_H_

#include <utility>

#include "base/diagnostics/command_line.h"
#include "base/process/launch.h"
#include "ferry/platform/platform_channel_endpoint.h"

namespace ferry {

// Both ends of a new channel, one of which goes to a child. In the parent:
//
//   PlatformChannel channel;
//   if (!channel.PrepareToPassRemoteEndpoint(&options, &command_line)) return;
//   base::Process child = base::LaunchProcess(command_line, std::move(options));
//   pipe = OutgoingInvitation::SendIsolated(channel.TakeLocalEndpoint(), "", child);
//
// and in the child:
//
//   auto endpoint = PlatformChannel::RecoverPassedEndpointFromCommandLine(command_line);
//   if (endpoint.is_valid()) pipe = IncomingInvitation::AcceptIsolated(std::move(endpoint));
class PlatformChannel {
 public:
  static constexpr char kHandleSwitch[] = "ferry-platform-channel-handle";

  // Both ends are empty, and the log says why, when the system has no room for a port.
  PlatformChannel();

  // The end that the parent has passed. Empty when there is none, also the second time. May block.
  static PlatformChannelEndpoint RecoverPassedEndpointFromCommandLine(
      const base::CommandLine& command_line);

  // Moves the remote end into `options`, and tells the child where to find it. False when there is
  // no such end.
  [[nodiscard]] bool PrepareToPassRemoteEndpoint(base::LaunchOptions* options,
                                                 base::CommandLine* command_line);

  // Releases the remote end, if it is still here.
  void ResetEmbeddedPlatformHandle() { remote_.reset(); }

  PlatformChannelEndpoint TakeLocalEndpoint() { return std::move(local_); }
  PlatformChannelEndpoint TakeRemoteEndpoint() { return std::move(remote_); }

 private:
  // The send right and the receive right.
  PlatformChannelEndpoint local_, remote_;
};

}  // namespace ferry

#endif  // FERRY_PLATFORM_PLATFORM_CHANNEL_H_
