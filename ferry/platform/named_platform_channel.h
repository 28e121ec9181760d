#ifndef FERRY_PLATFORM_NAMED_PLATFORM_CHANNEL_H_
#define FERRY_PLATFORM_NAMED_PLATFORM_CHANNEL_H_

#include <string>
#include <string_view>
#include <utility>

#include "ferry/platform/platform_channel_endpoint.h"

namespace ferry {

// A port with a name, at which unrelated processes ask for channels. Both sides may block.
class NamedPlatformChannel {
 public:
  struct Options {
    // Empty to have one made up.
    std::string server_name;
  };

  // Publishes the name. When that fails the log says why, and the server endpoint is empty.
  explicit NamedPlatformChannel(Options options);

  // The client's end of a channel to the server, which may yet refuse the client by closing its own
  // end. Empty when nobody has the name, or when the server has taken no calls for ten seconds.
  static PlatformChannelEndpoint ConnectToServer(std::string_view server_name);

  const std::string& server_name() const { return server_name_; }

  // The receive right, for `platform::BootstrapAccept`. The name goes with it.
  PlatformChannelEndpoint TakeServerEndpoint() { return std::move(server_endpoint_); }

 private:
  std::string server_name_;
  PlatformChannelEndpoint server_endpoint_;
};

}  // namespace ferry

#endif  // FERRY_PLATFORM_NAMED_PLATFORM_CHANNEL_H_
