#ifndef FERRY_PUBLIC_BINDINGS_RECEIVER_SET_H_
#define FERRY_PUBLIC_BINDINGS_RECEIVER_SET_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "base/memory/weak_ptr.h"
#include "ferry/public/bindings/endpoint_state.h"
#include "ferry/public/wire/interface.h"

namespace ferry {

// Identifies a receiver in a `ReceiverSet`. The first id is 1. A set never uses an id twice.
using ReceiverId = uint64_t;

// The part of `ReceiverSet` that doesn't depend on its template parameters.
class ReceiverSetState {
 public:
  using DisconnectWithReasonHandler =
      base::RepeatingCallback<void(uint32_t custom_reason, const std::string& description)>;

  ReceiverSetState(const ReceiverSetState&) = delete;
  ReceiverSetState& operator=(const ReceiverSetState&) = delete;

  // Sets the handler that runs each time that a receiver loses its connection. That receiver has
  // already left the set, but `current_receiver` still returns its id while the handler runs. There
  // is only one handler: each call of `set_disconnect_handler` or
  // `set_disconnect_with_reason_handler` replaces the previous one.
  void set_disconnect_handler(base::RepeatingClosure handler);
  void set_disconnect_with_reason_handler(DisconnectWithReasonHandler handler) {
    disconnect_handler_ = std::move(handler);
  }

  // These functions remove receivers from the set and close their pipes. The disconnect handler
  // doesn't run. `Remove` and `RemoveWithReason` return false if the set has no receiver `id`.
  bool Remove(ReceiverId id);
  bool RemoveWithReason(ReceiverId id, uint32_t custom_reason, std::string_view description);
  void Clear();

  size_t size() const { return entries_.size(); }
  bool empty() const { return entries_.empty(); }

  // Returns the receiver whose call or disconnection is being handled, or 0. While a method runs a
  // nested loop or makes a synchronous call, other receivers may handle calls. Afterwards this
  // function returns the method's own receiver again.
  ReceiverId current_receiver() const { return current_.id; }

  // Calls `FlushForTesting` for each receiver in the set.
  void FlushForTesting();

 protected:
  ReceiverSetState();
  ~ReceiverSetState();

  // Adds a receiver and returns its id. If `endpoint` isn't open, adds nothing, but still returns a
  // new id.
  ReceiverId Add(PrimaryEndpoint endpoint, std::shared_ptr<void> context,
                 std::unique_ptr<MessageFilter> filter);

  // Returns the context of the current receiver. Ends the process if there is no current receiver.
  void* current_context() const;

 private:
  class DispatchFilter;

  struct Entry {
    std::shared_ptr<void> context;
    PrimaryEndpoint endpoint;
  };
  // The receiver whose call is being handled. Owns the context as well, since the method may remove
  // its own receiver from the set.
  struct Current {
    ReceiverId id = 0;
    std::shared_ptr<void> context;
  };

  void OnDisconnect(ReceiverId id, uint32_t custom_reason, const std::string& description);

  DisconnectWithReasonHandler disconnect_handler_;
  ReceiverId last_id_ = 0;
  Current current_;
  std::map<ReceiverId, Entry> entries_;
  base::WeakPtrFactory<ReceiverSetState> weak_factory_{this};
};

// Any number of receivers of the same interface. Each has a `Context`, from which the
// implementation can learn who is calling. A receiver leaves the set when its connection is lost.
//
// Must be used on one sequence. Methods and the disconnect handler may change or destroy the set.
template <typename Interface, typename Context = std::monostate>
class ReceiverSet : public ReceiverSetState {
 public:
  // Adds a receiver that passes its calls to `implementation`, and returns its id. The object
  // behind `implementation` must outlive the receiver. If `pending` is invalid, adds nothing, but
  // still returns a new id.
  ReceiverId Add(Implementation<Interface> implementation, PendingReceiver<Interface> pending,
                 Context context = {}, std::unique_ptr<MessageFilter> filter = nullptr) {
    return ReceiverSetState::Add(
        PrimaryEndpoint(pending.PassPipe(), kInterfaceInfo<Interface>, implementation.MakeStub(),
                        pending.PassConnectionGroup(), nullptr),
        std::make_shared<Context>(std::move(context)), std::move(filter));
  }

  // Returns the context of the current receiver. Ends the process if there is no current receiver.
  Context& current_context() const {
    return *static_cast<Context*>(ReceiverSetState::current_context());
  }
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_RECEIVER_SET_H_
