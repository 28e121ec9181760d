#ifndef BASE_FUNCTIONAL_CALLBACK_H_
#define BASE_FUNCTIONAL_CALLBACK_H_

#include <concepts>
#include <cstddef>
#include <utility>

#include "base/functional/bind_state.h"

// Callbacks: functions that are called later, possibly on another thread. base/functional/bind.h
// creates them, and can bind arguments to them:
//
//   OnceCallback<void(int)> done = BindOnce(&Log, "finished with code");
//   std::move(done).Run(3);
//
// Bound arguments live until the callback is destroyed or, in a `OnceCallback`, until it has run.
// They are destroyed on the thread where that happens. Running a null callback ends the process.
namespace base {

template <typename Signature>
class OnceCallback;
template <typename Signature>
class RepeatingCallback;

using OnceClosure = OnceCallback<void()>;
using RepeatingClosure = RepeatingCallback<void()>;

// A callback that can run any number of times. Copies share the bound arguments, and may run on
// several threads at the same time.
template <typename R, typename... Args>
class RepeatingCallback<R(Args...)> : public BindStateHolder {
 public:
  constexpr RepeatingCallback(std::nullptr_t = nullptr) {}

  // Only `BindRepeating` calls this constructor. The callback in `state` must have the signature
  // `R(Args...)`.
  explicit RepeatingCallback(scoped_refptr<BindStateBase> state)
      : BindStateHolder(std::move(state)) {}

  // Keeps the bound arguments until the function returns, even if the function destroys the last
  // copy of this callback.
  R Run(Args... args) const {
    const scoped_refptr<BindStateBase> running = bind_state_;
    return Invoke<R, Args...>(running.get(), std::forward<Args>(args)...);
  }

 private:
  friend class OnceCallback<R(Args...)>;
};

// A callback that can run only once, and can't be copied.
template <typename R, typename... Args>
class OnceCallback<R(Args...)> : public BindStateHolder {
 public:
  constexpr OnceCallback(std::nullptr_t = nullptr) {}

  // Only `BindOnce` calls this constructor. The callback in `state` must have the signature
  // `R(Args...)`.
  explicit OnceCallback(scoped_refptr<BindStateBase> state) : BindStateHolder(std::move(state)) {}

  OnceCallback(OnceCallback&&) = default;
  OnceCallback& operator=(OnceCallback&&) = default;

  // Converts a `RepeatingCallback`. This constructor is a template, so that it doesn't accept types
  // that can be converted to a `RepeatingCallback`.
  template <std::same_as<RepeatingCallback<R(Args...)>> Repeating>
  OnceCallback(Repeating other) : BindStateHolder(std::move(other.bind_state_)) {}

  // Runs the callback. When the bound function is called, this object is already null.
  R Run(Args... args) && {
    const scoped_refptr<BindStateBase> running = std::move(bind_state_);
    return Invoke<R, Args...>(running.get(), std::forward<Args>(args)...);
  }
};

}  // namespace base

#endif  // BASE_FUNCTIONAL_CALLBACK_H_
