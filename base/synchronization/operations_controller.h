#ifndef BASE_SYNCHRONIZATION_OPERATIONS_CONTROLLER_H_
#define BASE_SYNCHRONIZATION_OPERATIONS_CONTROLLER_H_

#include <stdint.h>

#include <atomic>
#include <utility>

namespace base {

// Lets any thread use an object, although the object's owner may destroy it at any time:
//
//   if (const auto operation = controller_.TryBeginOperation()) object_->Use();
//
// Before the owner destroys the object, it calls `ShutdownAndWaitForZeroOperations`. The controller
// itself must outlive all operations.
class OperationsController {
 public:
  // If a token converts to true, the owner doesn't destroy the object before the token is
  // destroyed.
  class [[nodiscard]] OperationToken {
   public:
    OperationToken(OperationToken&& other)
        : controller_(std::exchange(other.controller_, nullptr)) {}
    ~OperationToken() {
      if (controller_) controller_->EndOperation();
    }
    explicit operator bool() const { return controller_ != nullptr; }

   private:
    friend class OperationsController;
    explicit OperationToken(OperationsController* controller) : controller_(controller) {}

    OperationsController* controller_;
  };

  OperationsController() = default;
  OperationsController(const OperationsController&) = delete;
  OperationsController& operator=(const OperationsController&) = delete;

  // Allows operations from now on. Operations that begin earlier are refused. Must be called only
  // once.
  void StartAcceptingOperations();

  // Refuses operations from now on, and waits until all running operations have ended. If an
  // operation calls this function itself, the call never returns.
  void ShutdownAndWaitForZeroOperations();

  OperationToken TryBeginOperation();

 private:
  // `state_` consists of two flags in the highest bits, and the number of running operations in the
  // other bits. An operation that is refused may also be counted for a moment.
  static constexpr uint32_t kShuttingDown = 1u << 31;
  static constexpr uint32_t kAccepting = 1u << 30;
  static constexpr uint32_t kCountMask = kAccepting - 1;

  static constexpr bool IsAccepting(uint32_t state) { return (state & ~kCountMask) == kAccepting; }
  void EndOperation();

  std::atomic<uint32_t> state_ = 0;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_OPERATIONS_CONTROLLER_H_
