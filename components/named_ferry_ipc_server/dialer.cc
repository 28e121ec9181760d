#include "components/named_ferry_ipc_server/dialer.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/core/time_ticks.h"
#include "base/functional/bind.h"
#include "base/task/bind_post_task.h"
#include "base/task/thread_pool.h"
#include "components/named_ferry_ipc_server/client.h"

namespace ferry {
namespace {

constexpr base::TimeDelta kPauseStep = base::Milliseconds(30);

struct Dialing {
  std::string server_name;
  base::RepeatingCallback<bool()> start_server;
  base::TimeTicks deadline;
  base::OnceCallback<void(PlatformChannelEndpoint)> done;
  unsigned attempts = 0;
};

// Returns whether to start a server now. `attempts` is the number of earlier attempts to connect.
// The first server is started at once, and further ones after 16, 32 and 64 attempts, which take
// about 4, 15 and 60 seconds. On a slow machine, clients may not be able to connect until some
// seconds after the server's start. Starting another server in the meantime would be useless.
bool MustStartServer(unsigned attempts) {
  return attempts == 0 || (attempts >= 16 && std::has_single_bit(attempts));
}

void Attempt(Dialing dialing);

void AttemptAfter(base::TimeDelta pause, Dialing dialing) {
  base::ThreadPool::PostDelayedTask(FROM_HERE, {base::MayBlock()},
                                    base::BindOnce(&Attempt, std::move(dialing)), pause);
}

void Attempt(Dialing dialing) {
  PlatformChannelEndpoint endpoint = ConnectToNamedFerryIpcServer(dialing.server_name);
  const base::TimeDelta left = dialing.deadline - base::TimeTicks::Now();
  const bool tries_again = !endpoint.is_valid() && left.is_positive() &&
                           (!MustStartServer(dialing.attempts) || dialing.start_server.Run());
  if (!tries_again) return std::move(dialing.done).Run(std::move(endpoint));
  const base::TimeDelta pause = std::min(kPauseStep * ++dialing.attempts, left);
  AttemptAfter(pause, std::move(dialing));
}

}  // namespace

void DialServer(std::string server_name, base::RepeatingCallback<bool()> start_server,
                base::TimeDelta timeout, base::OnceCallback<void(PlatformChannelEndpoint)> done) {
  AttemptAfter(base::TimeDelta(),
               {std::move(server_name), std::move(start_server), base::TimeTicks::Now() + timeout,
                base::BindPostTaskToCurrentDefault(std::move(done))});
}

}  // namespace ferry
