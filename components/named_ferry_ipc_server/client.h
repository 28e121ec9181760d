#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_CLIENT_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_CLIENT_H_

#include <string_view>

#include "ferry/platform/named_platform_channel.h"

namespace ferry {

// Calls the `NamedFerryIpcServer` of this name, which may block for ten seconds. Empty when there
// is none. Otherwise the client goes on, on any sequence, with
//
//   remote.Bind(PendingRemote<Service>(IsolatedConnection().Connect(std::move(endpoint))));
//
// A server that refuses the client just lets that pipe close.
inline PlatformChannelEndpoint ConnectToNamedFerryIpcServer(std::string_view server_name) {
  return NamedPlatformChannel::ConnectToServer(server_name);
}

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_CLIENT_H_
