/*
 * Asks the enterprise companion over a ferry connection to fetch policies, and turns every ending
 * into one number. A `Fetch` dials the server, with `StartCompanion` as the dialer's way to launch
 * the program, then binds `companion_` and makes the call. The reply, a lost connection, a failed
 * dial and the timeout all meet in `Finish`, where the first to arrive decides the result.
 */
#include "lumet/enterprise_companion/companion_client.h"

#include <memory>
#include <utility>

#include "base/functional/bind.h"
#include "base/memory/weak_ptr.h"
#include "base/process/launch.h"
#include "base/task/thread_pool.h"
#include "components/named_ferry_ipc_server/dialer.h"
#include "ferry/public/bindings/remote.h"
#include "ferry/public/system/invitation.h"
#include "lumet/enterprise_companion/companion_interface.h"
#include "lumet/enterprise_companion/installation.h"

namespace enterprise_companion {
namespace {

// Waits until the enterprise companion has exited, so that it doesn't remain a zombie process. The
// enterprise companion can run for longer than this process. So this function doesn't block a
// thread, but checks once a second.
void ReapOnceEnded(base::Process process) {
  if (process.WaitForExitWithTimeout(base::TimeDelta(), nullptr)) return;
  base::ThreadPool::PostDelayedTask(FROM_HERE, {base::MayBlock()},
                                    base::BindOnce(&ReapOnceEnded, std::move(process)),
                                    base::Seconds(1));
}

// True means only that the process was launched, not that it accepts connections yet.
bool StartCompanion() {
  const std::optional<base::FilePath> executable = FindExistingInstall();
  if (!executable) return false;
  base::Process process = base::LaunchProcess(std::vector<std::string>{executable->value()});
  if (!process.IsValid()) return false;
  ReapOnceEnded(std::move(process));
  return true;
}

// One call of `FetchPolicies`. A delayed task owns this object, and destroys it after the timeout.
class Fetch {
 public:
  Fetch(int reason, base::TimeDelta timeout, base::OnceCallback<void(int)> done)
      : reason_(reason), deadline_(base::TimeTicks::Now() + timeout), done_(std::move(done)) {
    // The dial can end after the timeout has destroyed this object, hence the weak pointer.
    ferry::DialServer(kServerName, base::BindRepeating(&StartCompanion), timeout,
                      base::BindOnce(&Fetch::OnDialed, weak_factory_.GetWeakPtr()));
  }

  void Finish(int result) {
    companion_.reset();
    weak_factory_.InvalidateWeakPtrs();
    // `done_` is null after its first run, so the delayed task's later call of `Finish` reports
    // nothing.
    if (done_) std::move(done_).Run(result);
  }

 private:
  void OnDialed(ferry::PlatformChannelEndpoint endpoint) {
    if (!endpoint.is_valid())
      return Finish(base::TimeTicks::Now() < deadline_ ? kCompanionUnavailable
                                                       : kCompanionTimedOut);
    companion_.Bind(ferry::PendingRemote<EnterpriseCompanion>(
        ferry::IsolatedConnection().Connect(std::move(endpoint))));
    // The unretained `this` relies on `companion_`, a member, dropping both callbacks when it is
    // reset or destroyed.
    companion_.set_disconnect_handler(
        base::BindOnce(&Fetch::Finish, base::Unretained(this), kCompanionLost));
    companion_.Call<EnterpriseCompanion::FetchPolicies>(
        reason_, base::BindOnce(&Fetch::Finish, base::Unretained(this)));
  }

  const int reason_;
  const base::TimeTicks deadline_;
  base::OnceCallback<void(int)> done_;
  ferry::Remote<EnterpriseCompanion> companion_;
  base::WeakPtrFactory<Fetch> weak_factory_{this};
};

}  // namespace

void FetchPolicies(int reason, base::TimeDelta timeout, base::OnceCallback<void(int)> done) {
  // Creating the `Fetch` already starts the dial. An early answer doesn't free it: with a timeout
  // of 30 seconds and an answer after 1, the emptied object stays for another 29.
  base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
      FROM_HERE,
      base::BindOnce([](std::unique_ptr<Fetch> fetch) { fetch->Finish(kCompanionTimedOut); },
                     std::make_unique<Fetch>(reason, timeout, std::move(done))),
      timeout);
}

}  // namespace enterprise_companion
