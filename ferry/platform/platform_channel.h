#ifndef FERRY_PLATFORM_PLATFORM_CHANNEL_H_
#define FERRY_PLATFORM_PLATFORM_CHANNEL_H_

#include <utility>

#include "base/diagnostics/command_line.h"
#include "base/process/launch.h"
#include "ferry/platform/platform_channel_endpoint.h"

namespace ferry {

// Creates a channel and owns its two ends, one of which can be passed to a child process. In the
// parent:
//
//   PlatformChannel channel;
//   if (!channel.PrepareToPassRemoteEndpoint(&options, &command_line)) return;
//   base::Process child = base::LaunchProcess(command_line, std::move(options));
//   pipe = OutgoingInvitation::SendIsolated(channel.TakeLocalEndpoint(), "", child);
//
// In the child:
//
//   auto endpoint = PlatformChannel::RecoverPassedEndpointFromCommandLine(command_line);
//   if (endpoint.is_valid()) pipe = IncomingInvitation::AcceptIsolated(std::move(endpoint));
class PlatformChannel {
 public:
  static constexpr char kHandleSwitch[] = "ferry-platform-channel-handle";

  // If no port can be created, logs the reason, and both ends are empty.
  PlatformChannel();

  // Returns the end that the parent has passed to this process. Returns an empty endpoint if there
  // is none, or if this function has already returned it. May block.
  static PlatformChannelEndpoint RecoverPassedEndpointFromCommandLine(
      const base::CommandLine& command_line);

  // Moves the remote end into `options`, and adds a switch to `command_line` by which the child
  // finds it. Returns false if the remote end is empty.
  [[nodiscard]] bool PrepareToPassRemoteEndpoint(base::LaunchOptions* options,
                                                 base::CommandLine* command_line);

  // Closes the remote end, unless it was taken or passed to a child.
  void ResetEmbeddedPlatformHandle() { remote_.reset(); }

  PlatformChannelEndpoint TakeLocalEndpoint() { return std::move(local_); }
  PlatformChannelEndpoint TakeRemoteEndpoint() { return std::move(remote_); }

 private:
  // `local_` is the port's send right, and `remote_` is its receive right.
  PlatformChannelEndpoint local_, remote_;
};

}  // namespace ferry

#endif  // FERRY_PLATFORM_PLATFORM_CHANNEL_H_
