/*
 * Registers a server's name with the bootstrap service, and looks names up for clients. Both sides
 * end up with a receive right in an endpoint, which is empty after a failure.
 */
#include "ferry/platform/named_platform_channel.h"

#include "base/diagnostics/logging.h"
#include "base/files/places.h"
#include "base/strings/string_number_conversions.h"
#include "base/system/random.h"
#include "platform/ports/bootstrap.h"

namespace ferry {

NamedPlatformChannel::NamedPlatformChannel(Options options)
    : server_name_(std::move(options.server_name)) {
  // The random number keeps channels of the same application apart. Clients have to learn the name
  // from `server_name`.
  if (server_name_.empty())
    server_name_ = base::BaseBundleID() + ".ferry." + base::NumberToString(base::RandUint64());
  base::ScopedMachReceiveRight port;
  const platform::BootstrapResult result = platform::BootstrapCheckIn(server_name_, &port);
  // `server_name_` stays set after a failure, so only the endpoint shows whether the name was
  // published.
  if (result != platform::BootstrapResult::kSuccess) {
    LOG(ERROR) << "bootstrap_check_in " << server_name_ << ": " << result;
    return;
  }
  server_endpoint_ = PlatformChannelEndpoint(PlatformHandle(std::move(port)));
}

PlatformChannelEndpoint NamedPlatformChannel::ConnectToServer(std::string_view server_name) {
  base::ScopedMachReceiveRight port;
  const platform::BootstrapResult result = platform::BootstrapLookUp(server_name, &port);
  if (result != platform::BootstrapResult::kSuccess) {
    VLOG(1) << "bootstrap_look_up " << server_name << ": " << result;
    return {};
  }
  return PlatformChannelEndpoint(PlatformHandle(std::move(port)));
}

}  // namespace ferry
