#include "components/named_system_lock/scoped_lock.h"

#include <algorithm>

#include "base/core/scoped_blocking_call.h"
#include "base/core/time_ticks.h"
#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/threading/platform_thread.h"
#include "platform/ports/message_port.h"

namespace named_system_lock {
namespace {

using platform::BootstrapResult;
using platform::MachResult;

constexpr base::TimeDelta kRetryInterval = base::Milliseconds(250);

// Waits until the process that holds the lock releases it or dies, but no longer than `pause`.
// `call` is the connection to this process. If `call` isn't valid, connects first, which also
// notifies the process that its lock is wanted.
void WaitForHolder(std::string_view name, base::TimeDelta pause,
                   base::ScopedMachReceiveRight* call) {
  if (!call->is_valid() && platform::BootstrapLookUp(name, call) != BootstrapResult::kSuccess)
    return base::PlatformThread::Sleep(pause);
  platform::MachMessage nothing;
  if (platform::ReceiveMachMessage(*call, &nothing, pause) != MachResult::kTimedOut) call->reset();
}

}  // namespace

std::unique_ptr<ScopedLock> ScopedLock::Create(std::string_view name, base::TimeDelta timeout) {
  const base::ScopedBlockingCall blocking(FROM_HERE, base::BlockingType::kMayBlock);
  const base::TimeTicks deadline = base::TimeTicks::Now() + timeout;
  base::ScopedMachReceiveRight port, call;
  while (true) {
    VLOG(2) << "TryAcquireReceive";
    const BootstrapResult result =
        platform::BootstrapCheckIn(name, &port, platform::BootstrapCallers::kOwnUser);
    if (result == BootstrapResult::kSuccess)
      return std::unique_ptr<ScopedLock>(new ScopedLock(std::move(port)));
    if (result != BootstrapResult::kNameInUse) {
      LOG(ERROR) << " bootstrap_check_in to acquire lock: " << name << ": " << result;
      return nullptr;
    }
    VLOG(2) << " lock already held: " << name << ": " << result;
    const base::TimeDelta left = deadline - base::TimeTicks::Now();
    if (!left.is_positive()) return nullptr;
    WaitForHolder(name, std::min(left, kRetryInterval), &call);
  }
}

ScopedLock::~ScopedLock() {
  source_.reset();
  platform::BootstrapRelease(std::move(port_));
}

void ScopedLock::NotifyWhenWanted(base::OnceClosure on_wanted) {
  on_wanted_ = std::move(on_wanted);
  source_.emplace("lock", port_.get(),
                  base::BindRepeating(&ScopedLock::TakeCall, base::Unretained(this)));
  source_->Resume();
}

void ScopedLock::TakeCall() {
  platform::BootstrapClient client;
  const MachResult result = platform::BootstrapAccept(port_, &client);
  if (result == MachResult::kTimedOut) return;
  // Accepting the connection has failed, for example because this process has too many open files.
  // The connection stays in the port's queue, so this function will be called again immediately.
  // The pause avoids a busy loop.
  if (result != MachResult::kSuccess) return base::PlatformThread::Sleep(kRetryInterval);
  waiting_.push_back(std::move(client));
  if (on_wanted_) std::move(on_wanted_).Run();
}

}  // namespace named_system_lock
