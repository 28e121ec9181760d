#ifndef BASE_TASK_SEQUENCE_BOUND_H_
#define BASE_TASK_SEQUENCE_BOUND_H_

#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

#include "base/functional/bind.h"
#include "base/task/sequenced_task_runner.h"

namespace base {

// Owns an object that lives on another sequence. The object is constructed, called and destroyed
// there, in the order of the owner's calls:
//
//   SequenceBound<Database> database(runner, path);
//   database.AsyncCall(FROM_HERE, &Database::Add, record);
//   database.AsyncCallWithReply(FROM_HERE, BindOnce(&ShowCount), &Database::Count);
//
// Arguments are copied, or moved if they are passed with `std::move`. If the other sequence accepts
// no more tasks, calls do nothing.
template <typename T>
class SequenceBound {
 public:
  SequenceBound() = default;

  template <typename... Args>
  explicit SequenceBound(scoped_refptr<SequencedTaskRunner> runner, Args&&... args)
      : runner_(std::move(runner)), object_(std::make_unique<std::optional<T>>()) {
    runner_->PostTask(FROM_HERE,
                      BindOnce([object = object_.get(),
                                ... args = std::decay_t<Args>(std::forward<Args>(args))]() mutable {
                        object->emplace(std::move(args)...);
                      }));
  }
  SequenceBound(SequenceBound&&) = default;
  SequenceBound& operator=(SequenceBound&& other) {
    Reset();
    runner_ = std::move(other.runner_);
    object_ = std::move(other.object_);
    return *this;
  }
  ~SequenceBound() { Reset(); }

  explicit operator bool() const { return object_ != nullptr; }

  // Destroys the object after all calls that were made so far have run.
  void Reset() {
    if (object_) runner_->DeleteSoon(FROM_HERE, std::move(object_));
  }

  template <typename Method, typename... Args>
  void AsyncCall(const Location& from_here, Method method, Args&&... args) const {
    runner_->PostTask(from_here, BindCall(method, std::forward<Args>(args)...));
  }

  // Calls `method` on the object's sequence, and then `reply` with its result on the current
  // sequence.
  template <typename ReplyArgument, typename Method, typename... Args>
  void AsyncCallWithReply(const Location& from_here, OnceCallback<void(ReplyArgument)> reply,
                          Method method, Args&&... args) const {
    runner_->PostTaskAndReplyWithResult(from_here, BindCall(method, std::forward<Args>(args)...),
                                        std::move(reply));
  }

  // Calls `method` on the object's sequence, and then `reply` on the current sequence.
  template <typename Method, typename... Args>
  void AsyncCallWithReply(const Location& from_here, OnceClosure reply, Method method,
                          Args&&... args) const {
    runner_->PostTaskAndReply(from_here, BindCall(method, std::forward<Args>(args)...),
                              std::move(reply));
  }

 private:
  template <typename Method, typename... Args>
  auto BindCall(Method method, Args&&... args) const {
    CHECK(object_);
    return BindOnce([object = object_.get(), method,
                     ... args = std::decay_t<Args>(std::forward<Args>(args))]() mutable {
      return ((**object).*method)(std::move(args)...);
    });
  }

  scoped_refptr<SequencedTaskRunner> runner_;
  // The memory for the object. The optional is empty until the object is constructed on its
  // sequence.
  std::unique_ptr<std::optional<T>> object_;
};

}  // namespace base

#endif  // BASE_TASK_SEQUENCE_BOUND_H_
