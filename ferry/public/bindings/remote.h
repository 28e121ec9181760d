#ifndef FERRY_PUBLIC_BINDINGS_REMOTE_H_
#define FERRY_PUBLIC_BINDINGS_REMOTE_H_

#include <stdint.h>

#include <optional>
#include <string_view>
#include <utility>

#include "ferry/public/bindings/endpoint_state.h"
#include "ferry/public/wire/interface.h"

namespace ferry {

// Makes calls of `Interface` over a pipe. Belongs to the sequence of its task runner, on which all
// callbacks run, from later tasks; any of them may reset or destroy the remote. Once that has
// happened none runs any more.
template <typename Interface>
class Remote {
 public:
  Remote() = default;
  explicit Remote(PendingRemote<Interface> pending,
                  base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    Bind(std::move(pending), std::move(task_runner));
  }

  // Replaces an earlier connection. An invalid `pending` leaves the remote unbound. Without a
  // `task_runner` it is the current default one.
  void Bind(PendingRemote<Interface> pending,
            base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    const uint32_t version = pending.version();
    state_ =
        RemoteState(pending.PassPipe(), version, kInterfaceInfo<Interface>, std::move(task_runner));
  }

  // Binds one end of a new pipe and answers the other. Calls can be made at once.
  [[nodiscard]] PendingReceiver<Interface> BindNewPipeAndPassReceiver(
      base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    PendingRemote<Interface> pending;
    PendingReceiver<Interface> receiver = pending.InitWithNewPipeAndPassReceiver();
    Bind(std::move(pending), std::move(task_runner));
    return receiver;
  }

  // Closes the pipe. Calls that were made still arrive, but their callbacks are destroyed unrun.
  void reset() { state_ = RemoteState(); }
  void ResetWithReason(uint32_t custom_reason, std::string_view description) {
    state_.endpoint().SendCloseReason(custom_reason, description);
    reset();
  }

  bool is_bound() const { return state_.is_bound(); }
  explicit operator bool() const { return is_bound(); }
  // Bound, and not yet told that the connection is gone.
  bool is_connected() const { return state_.is_connected(); }
  // As the pending remote had it.
  uint32_t version() const { return state_.version(); }

  // All that follows needs a bound remote, or ends the process.

  // Sends the parameters of method `M`, which the callback for its reply follows, if it has one.
  // When the connection is or gets lost, the callback is destroyed unrun.
  template <typename M, typename... Args>
  void Call(Args&&... args) {
    static_assert(Interface::All::template kContains<M>, "Not a method of this interface.");
    M::Send(state_.endpoint().sender(), std::forward<Args>(args)...);
  }

  // Blocks until the reply has come: its one value, or else a tuple of them. Nothing when the
  // connection is lost or the remote is destroyed first. Meanwhile no tasks run, but the sequence's
  // receivers serve synchronous calls.
  template <typename M, typename... Args>
  [[nodiscard]] std::optional<typename M::SyncResult> CallSync(Args&&... args) {
    static_assert(Interface::All::template kContains<M>, "Not a method of this interface.");
    return M::SendAndWait(state_.endpoint().sender(), std::forward<Args>(args)...);
  }

  // Runs once when the connection is gone, after the replies that had arrived and before the other
  // callbacks are destroyed. Each replaces the other. Set it in the task that binds: a remote that
  // has failed already drops a new handler unrun.
  void set_disconnect_handler(base::OnceClosure handler) {
    set_disconnect_with_reason_handler(IgnoringReason(std::move(handler)));
  }
  void set_disconnect_with_reason_handler(DisconnectHandler handler) {
    state_.endpoint().SetDisconnectHandler(std::move(handler));
  }

  // Runs tasks until the peer has dispatched all earlier calls, or the connection is gone.
  void FlushForTesting() { state_.endpoint().FlushForTesting(); }

 private:
  RemoteState state_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_REMOTE_H_
