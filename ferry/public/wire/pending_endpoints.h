#ifndef FERRY_PUBLIC_WIRE_PENDING_ENDPOINTS_H_
#define FERRY_PUBLIC_WIRE_PENDING_ENDPOINTS_H_

#include <stdint.h>

#include <utility>

#include "ferry/public/message/connection_group.h"
#include "ferry/public/system/message_pipe.h"
#include "ferry/public/wire/wire.h"

// The two ends of a message pipe for an interface, before they are bound to a `Remote` and a
// `Receiver`. A pending end can be moved to another sequence and sent in a message. Destroying it
// closes the pipe.
namespace ferry {

template <typename Interface>
class PendingReceiver;

// The end of a pipe from which calls will be made.
template <typename Interface>
class PendingRemote {
 public:
  PendingRemote() = default;
  explicit PendingRemote(ScopedMessagePipeHandle pipe, uint32_t version = 0)
      : pipe_(std::move(pipe)), version_(version) {}
  PendingRemote(PendingRemote&& other) noexcept { *this = std::move(other); }
  PendingRemote& operator=(PendingRemote&& other) noexcept {
    pipe_ = std::move(other.pipe_);
    version_ = std::exchange(other.version_, 0);
    return *this;
  }

  bool is_valid() const { return pipe_.is_valid(); }
  explicit operator bool() const { return is_valid(); }

  // Returns the version of the interface that the other end implements, or 0 if that isn't known.
  uint32_t version() const { return version_; }

  ScopedMessagePipeHandle PassPipe() { return std::move(pipe_); }

  // Creates a pipe, keeps one end and returns the other one.
  [[nodiscard]] PendingReceiver<Interface> InitWithNewPipeAndPassReceiver() {
    MessagePipe pipe;
    *this = PendingRemote(std::move(pipe.handle0));
    return PendingReceiver<Interface>(std::move(pipe.handle1));
  }

 private:
  ScopedMessagePipeHandle pipe_;
  uint32_t version_ = 0;
};

// The end of a pipe at which calls will arrive. Until it is bound, the calls wait in the pipe.
template <typename Interface>
class PendingReceiver {
 public:
  PendingReceiver() = default;
  explicit PendingReceiver(ScopedMessagePipeHandle pipe, ConnectionGroup::Ref group = {})
      : pipe_(std::move(pipe)), group_(std::move(group)) {}

  bool is_valid() const { return pipe_.is_valid(); }
  explicit operator bool() const { return is_valid(); }

  ScopedMessagePipeHandle PassPipe() { return std::move(pipe_); }

  // Returns the group of the connection over which this pipe has arrived. The pipe keeps that
  // connection busy. Returns null if the connection doesn't track whether it is idle.
  ConnectionGroup::Ref PassConnectionGroup() { return std::move(group_); }

 private:
  ScopedMessagePipeHandle pipe_;
  ConnectionGroup::Ref group_;
};

// The field contains the handle of the pipe, followed by the version of the interface.
template <typename Interface>
struct Wire<PendingRemote<Interface>> : wire::HandleField<64> {
  static void Write(PendingRemote<Interface>& value, Message& message, size_t at) {
    message.Store(at, message.SerializeHandle(value.PassPipe()));
    message.Store(at + 4, value.version());
  }
  static bool Read(const uint8_t* at, Message& message, PendingRemote<Interface>& value) {
    ScopedMessagePipeHandle pipe(message.DeserializeHandle(Load<uint32_t>(at)));
    value = PendingRemote<Interface>(std::move(pipe), Load<uint32_t>(at + 4));
    return true;
  }
};

template <typename Interface>
struct Wire<PendingReceiver<Interface>> : wire::HandleField<32> {
  static void Write(PendingReceiver<Interface>& value, Message& message, size_t at) {
    message.Store(at, message.SerializeHandle(value.PassPipe()));
  }
  static bool Read(const uint8_t* at, Message& message, PendingReceiver<Interface>& value) {
    ScopedMessagePipeHandle pipe(message.DeserializeHandle(Load<uint32_t>(at)));
    const ConnectionGroup::Ref& group = message.receiver_connection_group();
    value = group ? PendingReceiver<Interface>(std::move(pipe), group)
                  : PendingReceiver<Interface>(std::move(pipe));
    return true;
  }
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WIRE_PENDING_ENDPOINTS_H_
