#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_DIALER_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_DIALER_H_

#include <string>

#include "base/core/time_delta.h"
#include "base/functional/callback.h"
#include "ferry/platform/named_platform_channel.h"

namespace ferry {

// Calls a server that runs only on demand (see client.h for what to do with the endpoint).
//
// When nobody has the name, `start_server` runs, on the thread pool, where it may block, and says
// whether a server is on its way. The name is then tried again and again, after pauses that grow by
// 30 ms. If it stays free, `start_server` runs a few times more: the first server may have been
// killed before it took the name. `done` runs later on the calling sequence, with an empty endpoint
// when no server could be started or `timeout` is up.
void DialServer(std::string server_name, base::RepeatingCallback<bool()> start_server,
                base::TimeDelta timeout, base::OnceCallback<void(PlatformChannelEndpoint)> done);

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_DIALER_H_
