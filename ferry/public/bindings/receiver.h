#ifndef FERRY_PUBLIC_BINDINGS_RECEIVER_H_
#define FERRY_PUBLIC_BINDINGS_RECEIVER_H_

#include <stdint.h>

#include <memory>
#include <string_view>
#include <utility>

#include "ferry/public/bindings/endpoint_state.h"
#include "ferry/public/wire/interface.h"

namespace ferry {

// Hands the calls that arrive over a pipe to an object, in order and each in a task. The object
// outlives the receiver, and is usually its owner. Bound, used and destroyed on the sequence of its
// task runner; a method or the disconnect handler may reset or destroy it.
template <typename Interface>
class Receiver {
 public:
  explicit Receiver(Implementation<Interface> implementation) : implementation_(implementation) {}
  Receiver(Implementation<Interface> implementation, PendingReceiver<Interface> pending,
           base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr)
      : implementation_(implementation) {
    Bind(std::move(pending), std::move(task_runner));
  }
  Receiver(const Receiver&) = delete;
  Receiver& operator=(const Receiver&) = delete;

  // Replaces an earlier connection. An invalid `pending` leaves the receiver unbound. Without a
  // `task_runner` it is the current default one.
  void Bind(PendingReceiver<Interface> pending,
            base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    endpoint_ =
        PrimaryEndpoint(pending.PassPipe(), kInterfaceInfo<Interface>, implementation_.MakeStub(),
                        pending.PassConnectionGroup(), std::move(task_runner));
  }

  // Binds one end of a new pipe and answers the other.
  [[nodiscard]] PendingRemote<Interface> BindNewPipeAndPassRemote(
      base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    MessagePipe pipe;
    Bind(PendingReceiver<Interface>(std::move(pipe.handle0)), std::move(task_runner));
    return PendingRemote<Interface>(std::move(pipe.handle1), kInterfaceInfo<Interface>.version);
  }

  // Closes the pipe without the disconnect handler. Replies that are still owed go nowhere.
  void reset() { endpoint_ = PrimaryEndpoint(); }
  void ResetWithReason(uint32_t custom_reason, std::string_view description) {
    endpoint_.SendCloseReason(custom_reason, description);
    reset();
  }

  // Also after the connection is gone.
  bool is_bound() const { return endpoint_.is_open(); }

  // All that follows needs a bound receiver, or ends the process.

  // Runs once when the connection is gone, after the calls that had arrived. Each replaces the
  // other. Set it in the task that binds.
  void set_disconnect_handler(base::OnceClosure handler) {
    set_disconnect_with_reason_handler(IgnoringReason(std::move(handler)));
  }
  void set_disconnect_with_reason_handler(DisconnectHandler handler) {
    endpoint_.SetDisconnectHandler(std::move(handler));
  }

  void SetFilter(std::unique_ptr<MessageFilter> filter) { endpoint_.SetFilter(std::move(filter)); }

  // Runs tasks until the peer has dispatched all earlier replies, or the connection is gone.
  void FlushForTesting() { endpoint_.FlushForTesting(); }

 private:
  const Implementation<Interface> implementation_;
  PrimaryEndpoint endpoint_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_RECEIVER_H_
