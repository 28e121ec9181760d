#ifndef FERRY_PUBLIC_WIRE_INTERFACE_H_
#define FERRY_PUBLIC_WIRE_INTERFACE_H_

#include <stddef.h>
#include <stdint.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback.h"
#include "ferry/public/wire/call.h"
#include "ferry/public/wire/pending_endpoints.h"
#include "ferry/public/wire/wire.h"

// The templates with which an interface is declared. ferry/public/bindings/bindings.h has an
// example.
namespace ferry {

// A parameter, or a value in a reply, that was added in version `kVersion` of the interface. If the
// sender's declaration is older, the value is `T()`. Versions must not decrease from one parameter
// to the next.
template <uint32_t kVersion, typename T>
struct Since;

template <uint32_t kRequestFlags, typename... Results>
struct ReplyOf {};

// The return type of a method that sends a reply. `Results` are the values in the reply.
template <typename... Results>
using Reply = ReplyOf<kFlagExpectsResponse, Results...>;

// The return type of a method that can also be called synchronously: the caller then blocks until
// the reply arrives. Meanwhile, the caller's sequence still handles synchronous calls that it
// receives.
template <typename... Results>
using SyncReply = ReplyOf<kFlagExpectsResponse | kFlagIsSync, Results...>;

// The same as `SyncReply`, except that a blocked caller doesn't handle any calls that it receives.
template <typename... Results>
using ExclusiveSyncReply =
    ReplyOf<kFlagExpectsResponse | kFlagIsSync | kFlagNoInterrupt, Results...>;

namespace wire {

template <typename T>
struct Parameter {
  using Type = T;
  static constexpr uint32_t kVersion = 0;
};
template <uint32_t kAddedIn, typename T>
struct Parameter<Since<kAddedIn, T>> {
  using Type = T;
  static constexpr uint32_t kVersion = kAddedIn;
};
template <typename T>
using Plain = typename Parameter<T>::Type;

template <typename... Params>
inline constexpr Layout<sizeof...(Params)> kLayoutOf{
    std::initializer_list<Field>{Field{&kCodec<Plain<Params>>, Parameter<Params>::kVersion}...}};

template <size_t kSize>
struct MethodName {
  constexpr MethodName(const char (&name)[kSize]) { std::copy_n(name, kSize, text); }
  char text[kSize];
};

// Handles replies at both ends of the pipe. `Send` sends a reply. An object of this class receives
// a reply and passes its values to the caller's callback.
template <typename... Results>
class ReplyReceiver final : public MessageReceiver {
 public:
  using Callback = base::OnceCallback<void(Plain<Results>...)>;

  static void Send(ResponderContext context, Plain<Results>... results) {
    context.Reply(kLayoutOf<Results...>, {&results...});
  }

  explicit ReplyReceiver(Callback callback) : callback_(std::move(callback)) {}
  bool Accept(Message* reply) override { return ReadAndRun(*reply, Plain<Results>()...); }

 private:
  bool ReadAndRun(Message& reply, Plain<Results>&&... results) {
    if (!ReadPayload(reply, kLayoutOf<Results...>, {&results...})) return false;
    std::move(callback_).Run(std::move(results)...);
    return true;
  }

  Callback callback_;
};

template <typename... Results>
struct SyncResultOf {
  using Type = std::tuple<Results...>;
};
template <typename Result>
struct SyncResultOf<Result> {
  using Type = Result;
};

}  // namespace wire

// Calls the functions `On` of implementations. If they are private, the class must declare `friend
// ferry::Dispatcher;`.
struct Dispatcher {
  template <typename Object, typename... Args>
  static void Call(Object* object, Args&&... args) {
    object->On(std::forward<Args>(args)...);
  }
};

// One method of an interface. `Signature` is `void(Params...)` or `Reply<Results...>(Params...)`.
// All types in `Signature` are values, not references. Messages contain only the ordinal of the
// method, and not its name.
template <uint32_t kOrdinal, wire::MethodName kName, typename Signature>
struct Method;

template <uint32_t kOrdinal, wire::MethodName kName, typename... Params>
struct Method<kOrdinal, kName, void(Params...)> {
  static constexpr MethodInfo kInfo = {kOrdinal, kName.text, 0, wire::kLayoutOf<Params...>, {}};

  static Message MakeRequest(wire::Plain<Params>... params) {
    return MakeMessage(kOrdinal, 0, kInfo.params, {&params...});
  }

  static void Send(MessageReceiver& pipe, wire::Plain<Params>... params) {
    Message request = MakeMessage(kOrdinal, 0, kInfo.params, {&params...});
    SendFerryMessage(pipe, request);
  }

  template <typename Object>
  static bool Handle(void* object, Message& request, std::unique_ptr<MessageReceiverWithStatus>) {
    return [&](wire::Plain<Params>&&... params) {
      if (!ReadPayload(request, kInfo.params, {&params...})) return false;
      Dispatcher::Call(static_cast<Object*>(object), Method(), std::move(params)...);
      return true;
    }(wire::Plain<Params>()...);
  }
};

template <uint32_t kOrdinal, wire::MethodName kName, uint32_t kFlags, typename... Results,
          typename... Params>
struct Method<kOrdinal, kName, ReplyOf<kFlags, Results...>(Params...)> {
  using Callback = base::OnceCallback<void(wire::Plain<Results>...)>;
  // The type of the value in the reply, or a tuple if the reply has several values.
  using SyncResult = typename wire::SyncResultOf<wire::Plain<Results>...>::Type;

  static constexpr MethodInfo kInfo = {kOrdinal, kName.text, kFlags, wire::kLayoutOf<Params...>,
                                       wire::kLayoutOf<Results...>};

  static Message MakeRequest(wire::Plain<Params>... params) {
    return MakeMessage(kOrdinal, kFlagExpectsResponse, kInfo.params, {&params...});
  }

  static void Send(MessageReceiverWithResponder& pipe, wire::Plain<Params>... params,
                   Callback callback) {
    SendWith(kFlagExpectsResponse, pipe, {&params...}, std::move(callback));
  }

  static std::optional<SyncResult> SendAndWait(MessageReceiverWithResponder& pipe,
                                               wire::Plain<Params>... params) {
    static_assert((kFlags & kFlagIsSync) != 0, "The method isn't declared with SyncReply.");
    std::optional<SyncResult> result;
    SendWith(kFlags, pipe, {&params...}, base::BindOnce([&result](wire::Plain<Results>... results) {
               result.emplace(std::move(results)...);
             }));
    return result;
  }

  template <typename Object>
  static bool Handle(void* object, Message& request,
                     std::unique_ptr<MessageReceiverWithStatus> responder) {
    return [&](wire::Plain<Params>&&... params) {
      if (!ReadPayload(request, kInfo.params, {&params...})) return false;
      Callback reply = base::BindOnce(&wire::ReplyReceiver<Results...>::Send,
                                      ResponderContext(request, std::move(responder)));
      Dispatcher::Call(static_cast<Object*>(object), Method(), std::move(params)...,
                       std::move(reply));
      return true;
    }(wire::Plain<Params>()...);
  }

 private:
  static void SendWith(uint32_t flags, MessageReceiverWithResponder& pipe, wire::FieldValues params,
                       Callback callback) {
    Message request = MakeMessage(kOrdinal, flags, kInfo.params, params);
    SendFerryMessageWithResponder(
        pipe, request,
        std::unique_ptr<MessageReceiver>(new wire::ReplyReceiver<Results...>(std::move(callback))));
  }
};

// The list of all methods of an interface. It must not be empty.
template <typename... Each>
struct Methods {
  static constexpr MethodInfo kInfos[] = {Each::kInfo...};

  template <typename Object>
  static constexpr MethodHandler kHandlers[sizeof...(Each)] = {&Each::template Handle<Object>...};

  template <typename M>
  static constexpr bool kContains = (std::is_same_v<M, Each> || ...);
};

namespace wire {

// This function isn't constexpr. So the compiler reports an error if it is called while a constant
// is computed.
inline void OrdinalIsTaken() {}

constexpr InterfaceInfo DescribeInterface(const char* name, std::span<const MethodInfo> methods) {
  uint32_t version = 0;
  for (size_t i = 0; i < methods.size(); ++i) {
    const MethodInfo& method = methods[i];
    if (method.ordinal >= kControlRunOrClosePipeName) OrdinalIsTaken();
    for (const MethodInfo& earlier : methods.first(i)) {
      if (earlier.ordinal == method.ordinal) OrdinalIsTaken();
    }
    version = std::max(version, method.params.versions.back().version);
    if (method.flags & kFlagExpectsResponse)
      version = std::max(version, method.reply.versions.back().version);
  }
  return {name, version, methods};
}

}  // namespace wire

// Describes an interface. Its version is the highest version in a `Since` of its methods.
template <typename Interface>
inline constexpr InterfaceInfo kInterfaceInfo = wire::DescribeInterface(Interface::kName,
                                                                        Interface::All::kInfos);

// A pointer to an object that implements `Interface`, or null. The object can be of any class that
// has a function `On` for each method. Doesn't own the object.
template <typename Interface>
class Implementation {
 public:
  Implementation(std::nullptr_t = nullptr) {}
  template <typename Object>
  Implementation(Object* object)
      : object_(object), handlers_(Interface::All::template kHandlers<Object>) {}

  explicit operator bool() const { return object_ != nullptr; }

  // Ends the process if the pointer is null.
  std::unique_ptr<Stub> MakeStub() const {
    CHECK(object_);
    return std::make_unique<Stub>(kInterfaceInfo<Interface>, handlers_, object_);
  }

 private:
  void* object_ = nullptr;
  const MethodHandler* handlers_ = nullptr;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WIRE_INTERFACE_H_
