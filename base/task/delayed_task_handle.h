#ifndef BASE_TASK_DELAYED_TASK_HANDLE_H_
#define BASE_TASK_DELAYED_TASK_HANDLE_H_

#include <memory>

namespace base {

// Can cancel a delayed task. Destroying the handle also cancels the task. If the task was posted to
// a sequence of the thread pool, only that sequence may use the handle. If the task was posted to a
// thread with a run loop, any thread may use the handle.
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

  // Returns whether the task is still waiting to run.
  bool IsValid() const { return delegate_ && delegate_->IsValid(); }

  void CancelTask() {
    if (const auto delegate = std::move(delegate_)) delegate->CancelTask();
  }

 private:
  std::unique_ptr<Delegate> delegate_;
};

}  // namespace base

#endif  // BASE_TASK_DELAYED_TASK_HANDLE_H_
