#ifndef BASE_TASK_DELAYED_TASK_HANDLE_H_
#define BASE_TASK_DELAYED_TASK_HANDLE_H_

#include <memory>

namespace base {

// Cancels one delayed task. Destroying the handle cancels it too. Used on the sequence that the
// task was posted to. When that is a thread with a loop, other threads may use the handle as well.
class DelayedTaskHandle {
 public:
  class Delegate {
   public:
    virtual ~Delegate() = default;
    virtual bool IsValid() const = 0;
    virtual void CancelTask() = 0;
  };

  DelayedTaskHandle() = default;
  explicit DelayedTaskHandle(std::unique_ptr<Delegate> delegate) : delegate_(std::move(delegate)) {}
  DelayedTaskHandle(DelayedTaskHandle&&) = default;
  DelayedTaskHandle& operator=(DelayedTaskHandle&& other) {
    CancelTask();
    delegate_ = std::move(other.delegate_);
    return *this;
  }
  ~DelayedTaskHandle() { CancelTask(); }

  // Whether the task is still waiting to run.
  bool IsValid() const { return delegate_ && delegate_->IsValid(); }

  void CancelTask() {
    if (const auto delegate = std::move(delegate_)) delegate->CancelTask();
  }

 private:
  std::unique_ptr<Delegate> delegate_;
};

}  // namespace base

#endif  // BASE_TASK_DELAYED_TASK_HANDLE_H_
