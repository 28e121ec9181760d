#ifndef FERRY_PLATFORM_NAMED_PLATFORM_CHANNEL_H_
#define FERRY_PLATFORM_NAMED_PLATFORM_CHANNEL_H_

#include <string>
#include <string_view>
#include <utility>

#include "ferry/platform/platform_channel_endpoint.h"

namespace ferry {

// A port with a name, through which unrelated processes can create channels to the process that has
// the port. The constructor and `ConnectToServer` may block.
class NamedPlatformChannel {
 public:
  struct Options {
    // If this is empty, the constructor chooses a random name.
    std::string server_name;
  };

  // Publishes the name. If that fails, logs the reason, and the server endpoint is empty.
  explicit NamedPlatformChannel(Options options);

  // Connects to a server, and returns the client's end of the new channel. Returns an empty
  // endpoint if no process has the name, or if too many clients are waiting and the server accepts
  // none of them for ten seconds. The server can still refuse the client by closing its end.
  static PlatformChannelEndpoint ConnectToServer(std::string_view server_name);

  const std::string& server_name() const { return server_name_; }

  // Returns the receive right of the port, for `platform::BootstrapAccept`. The name stays in use
  // until this right is closed.
  PlatformChannelEndpoint TakeServerEndpoint() { return std::move(server_endpoint_); }

 private:
  std::string server_name_;
  PlatformChannelEndpoint server_endpoint_;
};

}  // namespace ferry

#endif  // FERRY_PLATFORM_NAMED_PLATFORM_CHANNEL_H_
