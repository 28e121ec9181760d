#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_CLIENT_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_CLIENT_H_

#include <string_view>

#include "ferry/platform/named_platform_channel.h"

namespace ferry {

// Connects to the `NamedFerryIpcServer` that has this name. May block for ten seconds. Returns an
// invalid endpoint if no server has the name. Otherwise, the caller makes a remote from the
// endpoint, on any sequence:
//
//   remote.Bind(PendingRemote<Service>(IsolatedConnection().Connect(std::move(endpoint))));
//
// If the server refuses the client, the remote is disconnected.
inline PlatformChannelEndpoint ConnectToNamedFerryIpcServer(std::string_view server_name) {
  return NamedPlatformChannel::ConnectToServer(server_name);
}

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_CLIENT_H_
