#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_DIALER_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_DIALER_H_

#include <string>

#include "base/core/time_delta.h"
#include "base/functional/callback.h"
#include "ferry/platform/named_platform_channel.h"

namespace ferry {

// Connects to a server, and starts the server if it isn't running. client.h explains what to do
// with the endpoint that `done` gets.
//
// If no server has the name, calls `start_server` on the thread pool, where it may block.
// `start_server` must return whether it has started a server. Then tries to connect again and
// again, after pauses that get longer by 30 ms each time. If there is still no server after several
// seconds, calls `start_server` again, because the first server may have been killed before it took
// the name.
//
// `done` runs later on the calling sequence. It gets an invalid endpoint if no server could be
// started, or if `timeout` has expired.
void DialServer(std::string server_name, base::RepeatingCallback<bool()> start_server,
                base::TimeDelta timeout, base::OnceCallback<void(PlatformChannelEndpoint)> done);

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_DIALER_H_
