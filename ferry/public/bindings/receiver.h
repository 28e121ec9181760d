#ifndef FERRY_PUBLIC_BINDINGS_RECEIVER_H_
#define FERRY_PUBLIC_BINDINGS_RECEIVER_H_

#include <stdint.h>

#include <memory>
#include <string_view>
#include <utility>

#include "ferry/public/bindings/endpoint_state.h"
#include "ferry/public/wire/interface.h"

namespace ferry {

// Receives the calls of `Interface` that arrive over a message pipe, and passes each to the
// function `On` of an object. bindings.h has an example. Calls are handled in the order in which
// they were made, each in a task of its own.
//
// The object must outlive the receiver. Usually the receiver is a member of the object. A receiver
// must be bound, used and destroyed on the sequence of its task runner. It may be reset or
// destroyed by a function `On` and by the disconnect handler.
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

  // Uses `pending` from now on, and closes the previous connection. If `pending` is invalid, the
  // receiver isn't bound afterwards. If `task_runner` is null, uses the current default task
  // runner.
  void Bind(PendingReceiver<Interface> pending,
            base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    endpoint_ =
        PrimaryEndpoint(pending.PassPipe(), kInterfaceInfo<Interface>, implementation_.MakeStub(),
                        pending.PassConnectionGroup(), std::move(task_runner));
  }

  // Creates a pipe, binds the receiver to one end and returns the other one.
  [[nodiscard]] PendingRemote<Interface> BindNewPipeAndPassRemote(
      base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    MessagePipe pipe;
    Bind(PendingReceiver<Interface>(std::move(pipe.handle0)), std::move(task_runner));
    return PendingRemote<Interface>(std::move(pipe.handle1), kInterfaceInfo<Interface>.version);
  }

  // Closes the pipe. The disconnect handler doesn't run. Replies that haven't been sent yet are
  // never sent.
  void reset() { endpoint_ = PrimaryEndpoint(); }
  void ResetWithReason(uint32_t custom_reason, std::string_view description) {
    endpoint_.SendCloseReason(custom_reason, description);
    reset();
  }

  // Returns whether the receiver is bound. It stays bound when the connection is lost.
  bool is_bound() const { return endpoint_.is_open(); }

  // The functions below end the process if the receiver isn't bound.

  // Sets the handler that runs when the connection is lost, after all calls that had arrived
  // before. There is only one handler: each call of `set_disconnect_handler` or
  // `set_disconnect_with_reason_handler` replaces the previous one.
  //
  // Set the handler in the same task in which the receiver is bound. Later, the receiver may
  // already know that the connection is lost, and the handler would never run.
  void set_disconnect_handler(base::OnceClosure handler) {
    set_disconnect_with_reason_handler(IgnoringReason(std::move(handler)));
  }
  void set_disconnect_with_reason_handler(DisconnectHandler handler) {
    endpoint_.SetDisconnectHandler(std::move(handler));
  }

  void SetFilter(std::unique_ptr<MessageFilter> filter) { endpoint_.SetFilter(std::move(filter)); }

  // Runs tasks until the peer has handled all replies that were sent before, or until the
  // connection is lost.
  void FlushForTesting() { endpoint_.FlushForTesting(); }

 private:
  const Implementation<Interface> implementation_;
  PrimaryEndpoint endpoint_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_RECEIVER_H_
