#include "base/synchronization/operations_controller.h"

namespace base {

void OperationsController::StartAcceptingOperations() {
  state_.fetch_or(kAccepting, std::memory_order_release);
}

void OperationsController::ShutdownAndWaitForZeroOperations() {
  state_.fetch_or(kShuttingDown, std::memory_order_relaxed);
  uint32_t state = state_.load(std::memory_order_acquire);
  while (state & kCountMask) {
    state_.wait(state, std::memory_order_acquire);
    state = state_.load(std::memory_order_acquire);
  }
}

OperationsController::OperationToken OperationsController::TryBeginOperation() {
  // Checks the state before counting the operation. Otherwise, threads that call this function
  // again and again could prevent the count from ever reaching zero.
  if (!IsAccepting(state_.load(std::memory_order_relaxed))) return OperationToken(nullptr);
  if (IsAccepting(state_.fetch_add(1, std::memory_order_acquire))) return OperationToken(this);
  EndOperation();
  return OperationToken(nullptr);
}

void OperationsController::EndOperation() {
  const uint32_t before = state_.fetch_sub(1, std::memory_order_release);
  if ((before & kShuttingDown) && (before & kCountMask) == 1) state_.notify_all();
}

}  // namespace base
