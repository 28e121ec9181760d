#include "components/named_system_lock/scoped_lock.h"

#include <algorithm>

#include "base/core/scoped_blocking_call.h"
#include "base/core/time_ticks.h"
#include "base/diagnostics/logging.h"
#include "base/threading/platform_thread.h"
#include "platform/ports/bootstrap.h"

namespace named_system_lock {
namespace {

// Short, because a server that takes over from another one waits this long.
constexpr base::TimeDelta kRetryInterval = base::Milliseconds(100);

bool TryAcquireReceive(std::string_view name, base::ScopedMachReceiveRight* port) {
  VLOG(2) << "TryAcquireReceive";
  const platform::BootstrapResult result = platform::BootstrapCheckIn(name, port);
  if (result == platform::BootstrapResult::kSuccess) return true;
  if (result == platform::BootstrapResult::kNameInUse) {
    VLOG(2) << " lock already held: " << name << ": " << result;
  } else {
    LOG(ERROR) << " bootstrap_check_in to acquire lock: " << name << ": " << result;
  }
  return false;
}

}  // namespace

std::unique_ptr<ScopedLock> ScopedLock::Create(std::string_view name, base::TimeDelta timeout) {
  const base::ScopedBlockingCall blocking(FROM_HERE, base::BlockingType::kMayBlock);
  const base::TimeTicks deadline = base::TimeTicks::Now() + timeout;
  base::ScopedMachReceiveRight port;
  while (!TryAcquireReceive(name, &port)) {
    const base::TimeTicks now = base::TimeTicks::Now();
    if (now >= deadline) return nullptr;
    base::PlatformThread::Sleep(std::min(deadline - now, kRetryInterval));
  }
  return std::unique_ptr<ScopedLock>(new ScopedLock(std::move(port)));
}

ScopedLock::~ScopedLock() { platform::BootstrapRelease(std::move(port_)); }

}  // namespace named_system_lock
