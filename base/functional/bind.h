#ifndef BASE_FUNCTIONAL_BIND_H_
#define BASE_FUNCTIONAL_BIND_H_

#include <stddef.h>

#include <memory>
#include <type_traits>
#include <utility>

#include "base/core/raw_ptr.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"

// `BindOnce` and `BindRepeating` create a callback from something that can be called and its first
// arguments. The callback takes the remaining arguments when it runs. What can be called:
//
//   a function           BindOnce(&Log, "text")
//   a lambda             BindOnce([id](int code) { ... })
//   another callback     BindOnce(std::move(callback), 1)
//                        `callback` must not be null. When it is cancelled, so is the new callback.
//
// A method takes its receiver, the object on which it is called, as the first argument:
//
//   reference-counted    BindOnce(&Job::Run, this)
//                        The callback keeps the object alive.
//   a weak pointer       BindOnce(&Job::Run, factory.GetWeakPtr())
//                        The callback does nothing once the object is gone. `Run` returns void.
//   outlives the call    BindOnce(&Job::Run, Unretained(this))
//                        The caller makes sure that the object lives long enough.
//   owned                BindOnce(&Job::Run, std::make_unique<Job>())
//                        The callback owns the object.
//
// The callback stores copies of the arguments, or moves them if they are passed with `std::move`.
// `BindOnce` moves the stored arguments on to the function, so they needn't be copyable.
// `BindRepeating` passes them on as constants.
//
// To bind a reference to an object that outlives the callback, use `std::ref`. A plain pointer is
// stored as a `raw_ptr`, which doesn't own the object.
namespace base {

// Binds a pointer to an object that outlives the callback.
template <typename T>
raw_ptr<T> Unretained(T* object) {
  return object;
}

template <typename T>
struct OwnedPointer {
  std::unique_ptr<T> object;
};

// Binds an object that is deleted with the callback. The function gets a plain pointer to it.
template <typename T>
OwnedPointer<T> Owned(std::unique_ptr<T> object) {
  return {std::move(object)};
}

namespace bind_internal {

// Converts a stored argument to what the bound function receives. If the callback runs only once
// (`kOnce`), the argument is moved, otherwise it is passed as a constant. `Unretained` and `Owned`
// objects are passed as plain pointers.
template <bool kOnce, typename T>
decltype(auto) Pass(T& bound) {
  if constexpr (kOnce) {
    return std::move(bound);
  } else {
    return std::as_const(bound);
  }
}
template <bool kOnce, typename T>
T* Pass(raw_ptr<T>& bound) {
  partition_arena::CheckUnretainedPointeeAlive(reinterpret_cast<uintptr_t>(bound.get()));
  return bound.get();
}
template <bool kOnce, typename T>
T* Pass(OwnedPointer<T>& bound) {
  return bound.object.get();
}

template <typename Method, typename Receiver, typename... Args>
decltype(auto) CallMethod(Method method, const Receiver& receiver, Args&&... args) {
  return ((*receiver).*method)(std::forward<Args>(args)...);
}
template <typename Method, typename T, typename... Args>
void CallMethod(Method method, const WeakPtr<T>& receiver, Args&&... args) {
  if (T* object = receiver.get()) (object->*method)(std::forward<Args>(args)...);
}

template <typename Functor>
constexpr bool kIsCallback = std::is_base_of_v<BindStateHolder, Functor>;

template <typename Functor, typename... Args>
decltype(auto) Call(Functor& functor, Args&&... args) {
  if constexpr (kIsCallback<Functor>) {
    return std::move(functor).Run(std::forward<Args>(args)...);
  } else if constexpr (std::is_member_function_pointer_v<Functor>) {
    return CallMethod(functor, std::forward<Args>(args)...);
  } else {
    return functor(std::forward<Args>(args)...);
  }
}

template <typename R, typename... Args>
struct Signature {
  using Function = R(Args...);

  // Calls the function in `state`, which needs `args` besides the stored arguments.
  template <bool kOnce, typename State>
  static R Invoke(BindStateBase* state, Args&&... args) {
    return static_cast<State*>(state)->template Run<kOnce>(std::forward<Args>(args)...);
  }
};

// `Signature` without its first `kCount` arguments.
template <size_t kCount, typename Signature>
struct Without {
  using Type = Signature;
};
template <size_t kCount, typename R, typename First, typename... Rest>
requires(kCount > 0) struct Without<kCount, Signature<R, First, Rest...>>
    : Without<kCount - 1, Signature<R, Rest...>> {
};

// The signature of a functor. A method's first argument is its receiver.
template <typename R, typename... Args>
Signature<R, Args...> SignatureOf(R (*)(Args...));
template <typename R, typename C, typename... Args>
Signature<R, C*, Args...> SignatureOf(R (C::*)(Args...));
template <typename R, typename C, typename... Args>
Signature<R, const C*, Args...> SignatureOf(R (C::*)(Args...) const);
template <template <typename> typename Callback, typename R, typename... Args>
Signature<R, Args...> SignatureOf(const Callback<R(Args...)>&);
template <typename Lambda>
typename Without<1, decltype(SignatureOf(&Lambda::operator()))>::Type SignatureOf(const Lambda&);

// The types in which a callback stores its arguments and its receiver.
template <typename T>
struct Stored {
  using Type = T;
};
template <typename T>
struct Stored<T*> {
  using Type = raw_ptr<T>;
};
template <typename T>
struct StoredReceiver {
  using Type = T;
};
template <typename T>
struct StoredReceiver<T*> {
  static_assert(
      requires(T & object) { object.AddRef(); },
      "Bind a weak pointer, or say Unretained if the receiver outlives the callback.");
  using Type = scoped_refptr<T>;
};

// One stored argument. A `BindState` has such a base class for each argument, because that compiles
// much faster than a tuple.
template <size_t kIndex, typename T>
struct Argument {
  T value;
};

template <typename Functor, typename... Bound>
constexpr bool kHasWeakReceiver = false;
template <typename Functor, typename T, typename... Args>
constexpr bool kHasWeakReceiver<Functor, WeakPtr<T>, Args...> =
    std::is_member_function_pointer_v<Functor>;

template <typename Functor, typename Indices, typename... Bound>
struct BindState;
template <typename Functor, size_t... kIndex, typename... Bound>
struct BindState<Functor, std::index_sequence<kIndex...>, Bound...> final
    : BindStateBase,
      Argument<kIndex, Bound>... {
  template <typename... Args>
  BindState(InvokeFunction invoke, Functor&& functor, Args&&... args)
      : BindStateBase(invoke, &Destroy, ChooseQuery()),
        Argument<kIndex, Bound>{std::forward<Args>(args)}...,
        functor(std::move(functor)) {}

  template <bool kOnce, typename... Args>
  decltype(auto) Run(Args&&... args) {
    return Call(functor, Pass<kOnce>(Argument<kIndex, Bound>::value)...,
                std::forward<Args>(args)...);
  }

  static void Destroy(BindStateBase* state) { delete static_cast<BindState*>(state); }

  static constexpr QueryFunction ChooseQuery() {
    if constexpr (kIsCallback<Functor>) return &QueryCallback;
    if constexpr (kHasWeakReceiver<Functor, Bound...>) return &QueryReceiver;
    return &NeverCancelled;
  }
  static bool QueryCallback(const BindStateBase* state, CancellationQuery query) {
    return static_cast<const BindState*>(state)->functor.Query(query);
  }
  static bool QueryReceiver(const BindStateBase* state, CancellationQuery query) {
    return QueryWeakPtr(*static_cast<const BindState*>(state), query);
  }
  template <typename T>
  static bool QueryWeakPtr(const Argument<0, WeakPtr<T>>& receiver, CancellationQuery query) {
    return query == CancellationQuery::kIsCancelled ? !receiver.value : receiver.value.MaybeValid();
  }

  Functor functor;
};

// The type of the object that stores a functor together with the bound arguments `Args`.
template <typename Functor, typename... Args>
struct StateFor {
  using Type = BindState<Functor, std::index_sequence_for<Args...>, typename Stored<Args>::Type...>;
};
template <typename Method, typename Receiver, typename... Args>
requires std::is_member_function_pointer_v<Method>
struct StateFor<Method, Receiver, Args...> {
  using Type = BindState<Method, std::index_sequence_for<Receiver, Args...>,
                         typename StoredReceiver<Receiver>::Type, typename Stored<Args>::Type...>;
};

template <template <typename> typename Callback, bool kOnce, typename Functor, typename... Args>
auto Bind(Functor functor, Args&&... args) {
  if constexpr (kIsCallback<Functor>) {
    static_assert(kOnce || std::is_copy_constructible_v<Functor>,
                  "A callback that runs once can't be part of a repeating one.");
    CHECK(functor);
  }
  using State = typename StateFor<Functor, std::decay_t<Args>...>::Type;
  using Unbound = typename Without<sizeof...(Args), decltype(SignatureOf(functor))>::Type;
  const auto invoke = &Unbound::template Invoke<kOnce, State>;
  return Callback<typename Unbound::Function>(scoped_refptr<BindStateBase>::Adopt(
      new State(reinterpret_cast<BindStateBase::InvokeFunction>(invoke), std::move(functor),
                std::forward<Args>(args)...)));
}

}  // namespace bind_internal

template <typename Functor, typename... Args>
auto BindOnce(Functor functor, Args&&... args) {
  return bind_internal::Bind<OnceCallback, true>(std::move(functor), std::forward<Args>(args)...);
}

template <typename Functor, typename... Args>
auto BindRepeating(Functor functor, Args&&... args) {
  return bind_internal::Bind<RepeatingCallback, false>(std::move(functor),
                                                       std::forward<Args>(args)...);
}

}  // namespace base

#endif  // BASE_FUNCTIONAL_BIND_H_
