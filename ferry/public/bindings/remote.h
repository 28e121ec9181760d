#ifndef FERRY_PUBLIC_BINDINGS_REMOTE_H_
#define FERRY_PUBLIC_BINDINGS_REMOTE_H_

#include <stdint.h>

#include <optional>
#include <string_view>
#include <utility>

#include "ferry/public/bindings/endpoint_state.h"
#include "ferry/public/wire/interface.h"

namespace ferry {

// Calls the methods of `Interface` over a message pipe. bindings.h has an example.
//
// A remote must be used on the sequence of its task runner. Its callbacks run there as well, in
// later tasks. A callback may reset or destroy the remote. No callback runs after that.
template <typename Interface>
class Remote {
 public:
  Remote() = default;
  explicit Remote(PendingRemote<Interface> pending,
                  base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    Bind(std::move(pending), std::move(task_runner));
  }

  // Uses `pending` from now on, and closes the previous connection. If `pending` is invalid, the
  // remote isn't bound afterwards. If `task_runner` is null, uses the current default task runner.
  void Bind(PendingRemote<Interface> pending,
            base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    const uint32_t version = pending.version();
    state_ =
        RemoteState(pending.PassPipe(), version, kInterfaceInfo<Interface>, std::move(task_runner));
  }

  // Creates a pipe, binds the remote to one end and returns the other one. Methods can be called at
  // once.
  [[nodiscard]] PendingReceiver<Interface> BindNewPipeAndPassReceiver(
      base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    PendingRemote<Interface> pending;
    PendingReceiver<Interface> receiver = pending.InitWithNewPipeAndPassReceiver();
    Bind(std::move(pending), std::move(task_runner));
    return receiver;
  }

  // Closes the pipe. Calls that were made before still arrive, but their callbacks are destroyed
  // without running.
  void reset() { state_ = RemoteState(); }
  void ResetWithReason(uint32_t custom_reason, std::string_view description) {
    state_.endpoint().SendCloseReason(custom_reason, description);
    reset();
  }

  bool is_bound() const { return state_.is_bound(); }
  explicit operator bool() const { return is_bound(); }
  // Returns whether the remote is bound and hasn't been told that the connection is lost.
  bool is_connected() const { return state_.is_connected(); }
  // Returns the version of the interface that the receiver implements, or 0 if the pending remote
  // didn't contain the version.
  uint32_t version() const { return state_.version(); }

  // The functions below end the process if the remote isn't bound.

  // Calls the method `M`. `args` are the parameters of the method, followed by the callback for the
  // reply if the method has one. If the connection is lost, the callback is destroyed without
  // running.
  template <typename M, typename... Args>
  void Call(Args&&... args) {
    static_assert(Interface::All::template kContains<M>, "Not a method of this interface.");
    M::Send(state_.endpoint().sender(), std::forward<Args>(args)...);
  }

  // Calls the method `M` and blocks until the reply has arrived. Returns the value in the reply, or
  // a tuple if there are several values. Returns std::nullopt if the connection is lost or the
  // remote is destroyed before the reply arrives.
  //
  // The blocked sequence runs no tasks. But its receivers still handle synchronous calls, unless
  // `M` is declared with `ExclusiveSyncReply`.
  template <typename M, typename... Args>
  [[nodiscard]] std::optional<typename M::SyncResult> CallSync(Args&&... args) {
    static_assert(Interface::All::template kContains<M>, "Not a method of this interface.");
    return M::SendAndWait(state_.endpoint().sender(), std::forward<Args>(args)...);
  }

  // Sets the handler that runs when the connection is lost. It runs after the callbacks of all
  // replies that had arrived. The callbacks of all other calls are destroyed after that. There is
  // only one handler: each call of `set_disconnect_handler` or `set_disconnect_with_reason_handler`
  // replaces the previous one.
  //
  // Set the handler in the same task in which the remote is bound. Later, the remote may already
  // know that the connection is lost, and the handler would never run.
  void set_disconnect_handler(base::OnceClosure handler) {
    set_disconnect_with_reason_handler(IgnoringReason(std::move(handler)));
  }
  void set_disconnect_with_reason_handler(DisconnectHandler handler) {
    state_.endpoint().SetDisconnectHandler(std::move(handler));
  }

  // Runs tasks until the peer has handled all calls that were made before, or until the connection
  // is lost.
  void FlushForTesting() { state_.endpoint().FlushForTesting(); }

 private:
  RemoteState state_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_REMOTE_H_
