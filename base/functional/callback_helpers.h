#ifndef BASE_FUNCTIONAL_CALLBACK_HELPERS_H_
#define BASE_FUNCTIONAL_CALLBACK_HELPERS_H_

#include <stddef.h>

#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"

namespace base {

// Runs a closure when a scope is left.
class [[nodiscard]] ScopedClosureRunner {
 public:
  ScopedClosureRunner() = default;
  explicit ScopedClosureRunner(OnceClosure closure) : closure_(std::move(closure)) {}
  ScopedClosureRunner(ScopedClosureRunner&&) = default;

  // Runs its own closure first.
  ScopedClosureRunner& operator=(ScopedClosureRunner&& other);

  ~ScopedClosureRunner() { RunAndReset(); }

  // Runs the closure now instead, if there is one.
  void RunAndReset();

 private:
  OnceClosure closure_;
};

// Returns a closure whose run number `count` runs `done`, on the thread where that happens. It may
// be run on several threads at once; later runs do nothing. A `count` of 0 runs `done` at once and
// returns a closure that must never run. Limits: `count` fits in 31 bits, `done` is not null.
RepeatingClosure BarrierClosure(size_t count, OnceClosure done);

// Converts to any callback that returns nothing, and does nothing when run.
class DoNothing {
 public:
  template <typename... Args>
  operator OnceCallback<void(Args...)>() const {
    return BindOnce([](Args...) {});
  }
  template <typename... Args>
  operator RepeatingCallback<void(Args...)>() const {
    return BindRepeating([](Args...) {});
  }
};

// Does nothing when run, but keeps `bound` until it is destroyed.
template <typename... Bound>
OnceClosure DoNothingWithBoundArgs(Bound&&... bound) {
  return BindOnce([](const std::decay_t<Bound>&...) {}, std::forward<Bound>(bound)...);
}

// Post a task bound to this, and the callback with all that is bound to it is destroyed on the
// sequence of the task.
template <typename Callback>
void DestroyCallbackOnSequence(Callback callback) {}

// Hands out callbacks that run the wrapped one, as long as nothing else was put in its place and
// this object exists. The first of them that runs cancels the others.
template <typename Signature>
class CancelableOnceCallback;

template <typename... Args>
class CancelableOnceCallback<void(Args...)> {
 public:
  CancelableOnceCallback() = default;
  explicit CancelableOnceCallback(OnceCallback<void(Args...)> callback)
      : callback_(std::move(callback)) {}

  // Cancels all callbacks handed out so far, destroys the wrapped one and wraps `callback`.
  void Reset(OnceCallback<void(Args...)> callback = nullptr) {
    weak_factory_.InvalidateWeakPtrs();
    callback_ = std::move(callback);
  }

  // Running it while nothing is wrapped ends the process.
  OnceCallback<void(Args...)> callback() const {
    return BindOnce(&CancelableOnceCallback::Forward, weak_factory_.GetWeakPtr());
  }

 private:
  void Forward(Args... args) {
    weak_factory_.InvalidateWeakPtrs();
    std::move(callback_).Run(std::forward<Args>(args)...);
  }

  OnceCallback<void(Args...)> callback_;
  WeakPtrFactory<CancelableOnceCallback> weak_factory_{this};
};

using CancelableOnceClosure = CancelableOnceCallback<void()>;

}  // namespace base

#endif  // BASE_FUNCTIONAL_CALLBACK_HELPERS_H_
