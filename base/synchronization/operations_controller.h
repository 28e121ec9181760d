#ifndef BASE_SYNCHRONIZATION_OPERATIONS_CONTROLLER_H_
#define BASE_SYNCHRONIZATION_OPERATIONS_CONTROLLER_H_

#include <stdint.h>

#include <atomic>
#include <utility>

namespace base {

// Lets any thread use an object that its owner may take away:
//
//   if (const auto operation = controller_.TryBeginOperation()) object_->Use();
//
// The owner calls `ShutdownAndWaitForZeroOperations` before the object goes. The controller itself
// has to outlive all operations.
class OperationsController {
 public:
  // While one that converts to true exists, the object stays.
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

  // Until this is called all operations are refused. Call it once.
  void StartAcceptingOperations();

  // Refuses operations from now on and waits until those that have begun are over. Must not be
  // called inside one of them.
  void ShutdownAndWaitForZeroOperations();

  OperationToken TryBeginOperation();

 private:
  // The rest of the word counts operations. One that comes too late may count for a moment.
  static constexpr uint32_t kShuttingDown = 1u << 31;
  static constexpr uint32_t kAccepting = 1u << 30;
  static constexpr uint32_t kCountMask = kAccepting - 1;

  static constexpr bool IsAccepting(uint32_t state) { return (state & ~kCountMask) == kAccepting; }
  void EndOperation();

  std::atomic<uint32_t> state_ = 0;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_OPERATIONS_CONTROLLER_H_
