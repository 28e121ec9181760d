/*
 * Creates the port of a channel, and passes its receive right to a child. The right travels in the
 * launch options under a random key, and the key travels in a command-line switch, with which the
 * child claims the right.
 */
#include "ferry/platform/platform_channel.h"

#include "base/diagnostics/logging.h"
#include "base/strings/string_number_conversions.h"
#include "base/system/random.h"

namespace ferry {

PlatformChannel::PlatformChannel() {
  base::ScopedMachReceiveRight receive;
  base::ScopedMachSendRight send;
  if (!platform::CreateMachPort(&receive, &send)) {
    PLOG(ERROR) << "Cannot make a port for a channel";
    return;
  }
  local_ = PlatformChannelEndpoint(PlatformHandle(std::move(send)));
  remote_ = PlatformChannelEndpoint(PlatformHandle(std::move(receive)));
}

PlatformChannelEndpoint PlatformChannel::RecoverPassedEndpointFromCommandLine(
    const base::CommandLine& command_line) {
  uint32_t key;
  // A value that isn't a number, such as "key", ends here, before the client is asked.
  if (!base::StringToUint(command_line.GetSwitchValueASCII(kHandleSwitch), &key)) return {};
  base::MachPortRendezvousClient* client = base::MachPortRendezvousClient::GetInstance();
  if (!client) return {};
  return PlatformChannelEndpoint(PlatformHandle(client->TakeReceiveRight(key)));
}

bool PlatformChannel::PrepareToPassRemoteEndpoint(base::LaunchOptions* options,
                                                  base::CommandLine* command_line) {
  if (!remote_.is_valid()) return false;
  uint32_t key;
  // The options may already hold other ports. With a key that is in use, `emplace` would insert
  // nothing, and the child would find the wrong port.
  do {
    key = static_cast<uint32_t>(base::RandUint64());
  } while (options->rendezvous_ports.contains(key));
  options->rendezvous_ports.emplace(key, remote_.TakePlatformHandle().TakeMachHandle());
  command_line->AppendSwitchASCII(kHandleSwitch, base::NumberToString(key));
  return true;
}

}  // namespace ferry
