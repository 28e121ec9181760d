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

// From 1 on, and never used twice in a set.
using ReceiverId = uint64_t;

// All that a `ReceiverSet` does without knowing its types.
class ReceiverSetState {
 public:
  using DisconnectWithReasonHandler =
      base::RepeatingCallback<void(uint32_t custom_reason, const std::string& description)>;

  ReceiverSetState(const ReceiverSetState&) = delete;
  ReceiverSetState& operator=(const ReceiverSetState&) = delete;

  // Runs for each receiver whose connection is gone. That one is current meanwhile, but has left
  // the set. Each handler replaces the other.
  void set_disconnect_handler(base::RepeatingClosure handler);
  void set_disconnect_with_reason_handler(DisconnectWithReasonHandler handler) {
    disconnect_handler_ = std::move(handler);
  }

  // These close pipes without the handler. False when the set has no such receiver.
  bool Remove(ReceiverId id);
  bool RemoveWithReason(ReceiverId id, uint32_t custom_reason, std::string_view description);
  void Clear();

  size_t size() const { return entries_.size(); }
  bool empty() const { return entries_.empty(); }

  // The receiver whose call or disconnection is being handled, or 0. It is the right one again
  // after a method has dispatched other calls, in a nested loop or a synchronous call.
  ReceiverId current_receiver() const { return current_.id; }

  // Like `Receiver::FlushForTesting`, for each.
  void FlushForTesting();

 protected:
  ReceiverSetState();
  ~ReceiverSetState();

  // An endpoint that isn't open gets an id and nothing else.
  ReceiverId Add(PrimaryEndpoint endpoint, std::shared_ptr<void> context,
                 std::unique_ptr<MessageFilter> filter);

  // Ends the process when no receiver is current.
  void* current_context() const;

 private:
  class DispatchFilter;

  struct Entry {
    std::shared_ptr<void> context;
    PrimaryEndpoint endpoint;
  };
  // Keeps the context also for a method that removes its own receiver.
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

// Any number of receivers of one interface, each with a `Context` that tells the implementation who
// calls. A receiver leaves the set when its connection is gone. Belongs to one sequence; methods
// and the handler may change or destroy the set.
template <typename Interface, typename Context = std::monostate>
class ReceiverSet : public ReceiverSetState {
 public:
  // `implementation` outlives the receiver. An invalid `pending` gets an id that is never in the
  // set.
  ReceiverId Add(Implementation<Interface> implementation, PendingReceiver<Interface> pending,
                 Context context = {}, std::unique_ptr<MessageFilter> filter = nullptr) {
    return ReceiverSetState::Add(
        PrimaryEndpoint(pending.PassPipe(), kInterfaceInfo<Interface>, implementation.MakeStub(),
                        pending.PassConnectionGroup(), nullptr),
        std::make_shared<Context>(std::move(context)), std::move(filter));
  }

  // That of `current_receiver`. Ends the process when there is none.
  Context& current_context() const {
    return *static_cast<Context*>(ReceiverSetState::current_context());
  }
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_RECEIVER_SET_H_
