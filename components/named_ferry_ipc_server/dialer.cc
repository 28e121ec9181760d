#include "components/named_ferry_ipc_server/dialer.h"

#include <algorithm>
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
  base::OnceCallback<bool()> start_server;  // Null once it has run.
  base::TimeTicks deadline;
  base::OnceCallback<void(PlatformChannelEndpoint)> done;
  int attempts = 0;
};

void Attempt(Dialing dialing);

void AttemptAfter(base::TimeDelta pause, Dialing dialing) {
  base::ThreadPool::PostDelayedTask(FROM_HERE, {base::MayBlock()},
                                    base::BindOnce(&Attempt, std::move(dialing)), pause);
}

void Attempt(Dialing dialing) {
  PlatformChannelEndpoint endpoint = ConnectToNamedFerryIpcServer(dialing.server_name);
  const base::TimeDelta left = dialing.deadline - base::TimeTicks::Now();
  const bool tries_again = !endpoint.is_valid() && left.is_positive() &&
                           (!dialing.start_server || std::move(dialing.start_server).Run());
  if (!tries_again) return std::move(dialing.done).Run(std::move(endpoint));
  const base::TimeDelta pause = std::min(kPauseStep * ++dialing.attempts, left);
  AttemptAfter(pause, std::move(dialing));
}

}  // namespace

void DialServer(std::string server_name, base::OnceCallback<bool()> start_server,
                base::TimeDelta timeout, base::OnceCallback<void(PlatformChannelEndpoint)> done) {
  AttemptAfter(base::TimeDelta(),
               {std::move(server_name), std::move(start_server), base::TimeTicks::Now() + timeout,
                base::BindPostTaskToCurrentDefault(std::move(done))});
}

}  // namespace ferry
