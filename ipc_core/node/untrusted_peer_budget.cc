/*
 * Keeps running totals for one untrusted peer and tests them against fixed limits. Charges can
 * move between owners, and the last owner's destructor takes the amounts out of the totals. The
 * totals are separate atomics that change without a lock, so each check uses the value that its
 * own addition returned.
 */
#include "ipc_core/node/untrusted_peer_budget.h"

#include <algorithm>
#include <utility>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "ipc_core/untrusted_peer_limits.h"

namespace ipc_core {

UntrustedPeerCharge::UntrustedPeerCharge() = default;

UntrustedPeerCharge::UntrustedPeerCharge(UntrustedPeerCharge&& other) noexcept = default;

// Because `other` is first moved into a temporary, a self-move keeps the charge: it leaves this
// object and the swaps bring it back.
UntrustedPeerCharge& UntrustedPeerCharge::operator=(UntrustedPeerCharge&& other) noexcept {
  UntrustedPeerCharge taken(std::move(other));
  std::swap(budget_, taken.budget_);
  std::swap(bytes_, taken.bytes_);
  std::swap(descriptors_, taken.descriptors_);
  return *this;
}

UntrustedPeerCharge::~UntrustedPeerCharge() {
  if (!budget_) return;
  budget_->held_bytes_ -= bytes_;
  budget_->held_descriptors_ -= descriptors_;
}

std::optional<UntrustedPeerCharge> UntrustedPeerBudget::Hold(size_t bytes, size_t descriptors) {
  UntrustedPeerCharge charge;
  charge.budget_ = this;
  // A small hold is raised to the minimum, so that many tiny ones also reach the limit. `charge`
  // keeps the raised number, because its destructor must subtract exactly what was added.
  charge.bytes_ = std::max(bytes, kUntrustedPeerLimits.min_held_bytes);
  charge.descriptors_ = descriptors;
  const size_t all_bytes = held_bytes_ += charge.bytes_;
  const size_t all_descriptors = held_descriptors_ += descriptors;
  if (!IsWithin(all_bytes, kUntrustedPeerLimits.held_bytes, "bytes held") ||
      !IsWithin(all_descriptors, kUntrustedPeerLimits.held_descriptors, "descriptors held")) {
    return std::nullopt;
  }
  return charge;
}

bool UntrustedPeerBudget::AddBuffer(size_t bytes) {
  // The untrusted peer chooses the size. If it weren't capped here, the sum could overflow.
  const size_t counted = std::min(bytes, kUntrustedPeerLimits.shared_memory_bytes + 1);
  return IsWithin(++buffers_, kUntrustedPeerLimits.buffers, "shared buffers") &&
         IsWithin(buffer_bytes_ += counted, kUntrustedPeerLimits.shared_memory_bytes,
                  "bytes of shared memory");
}

bool UntrustedPeerBudget::AllowsRoutes(size_t count) {
  return IsWithin(count, kUntrustedPeerLimits.routes, "routes");
}

bool UntrustedPeerBudget::IsWithin(size_t amount, size_t limit, const char* what) {
  // An amount equal to the limit still passes.
  if (amount <= limit) return true;
  LOG_IF(WARNING, !exceeded_.exchange(true) && base::IsWithinLogLimit())
      << "Ending the link to an untrusted peer: more than " << limit << " " << what;
  return false;
}

}  // namespace ipc_core
