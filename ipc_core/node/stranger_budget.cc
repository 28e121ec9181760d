/*
 * Adds up what a stranger costs this process and compares the new totals with limits. `Hold` gives
 * out a charge whose destructor subtracts its amounts again, whereas the totals in `AddBuffer`
 * only grow. Both rely on `IsWithin`, which also sets a flag when a limit is exceeded.
 */
#include "ipc_core/node/stranger_budget.h"

#include <algorithm>
#include <utility>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "ipc_core/stranger_limits.h"

namespace ipc_core {

StrangerCharge::StrangerCharge() = default;

StrangerCharge::StrangerCharge(StrangerCharge&& other) noexcept = default;

// The old charge of this object moves into `taken` and is subtracted when `taken` goes out of
// scope.
StrangerCharge& StrangerCharge::operator=(StrangerCharge&& other) noexcept {
  StrangerCharge taken(std::move(other));
  std::swap(budget_, taken.budget_);
  std::swap(bytes_, taken.bytes_);
  std::swap(descriptors_, taken.descriptors_);
  return *this;
}

StrangerCharge::~StrangerCharge() {
  if (!budget_) return;
  budget_->held_bytes_ -= bytes_;
  budget_->held_descriptors_ -= descriptors_;
}

std::optional<StrangerCharge> StrangerBudget::Hold(size_t bytes, size_t descriptors) {
  StrangerCharge charge;
  charge.budget_ = this;
  charge.bytes_ = std::max(bytes, kStrangerLimits.min_held_bytes);
  charge.descriptors_ = descriptors;
  // Both amounts are added before the checks. If a check fails, the destructor of `charge`
  // subtracts both again.
  const size_t all_bytes = held_bytes_ += charge.bytes_;
  const size_t all_descriptors = held_descriptors_ += descriptors;
  if (!IsWithin(all_bytes, kStrangerLimits.held_bytes, "bytes held") ||
      !IsWithin(all_descriptors, kStrangerLimits.held_descriptors, "descriptors held")) {
    return std::nullopt;
  }
  return charge;
}

bool StrangerBudget::AddBuffer(size_t bytes) {
  // The stranger chooses the size, which must not make the sum wrap.
  const size_t counted = std::min(bytes, kStrangerLimits.shared_memory_bytes + 1);
  // The cap is one above the limit, so a buffer that is too large still fails the check.
  return IsWithin(++buffers_, kStrangerLimits.buffers, "shared buffers") &&
         IsWithin(buffer_bytes_ += counted, kStrangerLimits.shared_memory_bytes,
                  "bytes of shared memory");
}

bool StrangerBudget::AllowsRoutes(size_t count) {
  return IsWithin(count, kStrangerLimits.routes, "routes");
}

bool StrangerBudget::IsWithin(size_t amount, size_t limit, const char* what) {
  if (amount <= limit) return true;
  LOG_IF(WARNING, !exceeded_.exchange(true) && base::IsWithinLogLimit())
      << "Ending the link to a stranger: more than " << limit << " " << what;
  return false;
}

}  // namespace ipc_core
