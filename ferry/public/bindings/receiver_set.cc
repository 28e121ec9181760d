#include "ferry/public/bindings/receiver_set.h"

#include <vector>

#include "base/core/check.h"

namespace ferry {

// Makes `receiver_` the current receiver of the set while it handles a message. Afterwards the
// previous receiver is the current one again.
class ReceiverSetState::DispatchFilter final : public MessageFilter {
 public:
  DispatchFilter(ReceiverSetState& set, Current receiver, std::unique_ptr<MessageFilter> next)
      : set_(set.weak_factory_.GetWeakPtr()),
        receiver_(std::move(receiver)),
        next_(std::move(next)) {}

  bool WillDispatch(Message* message) override {
    outer_.push_back(std::exchange(set_->current_, receiver_));
    if (!next_ || next_->WillDispatch(message)) return true;
    RestoreOuter();
    return false;
  }

  void DidDispatchOrReject(Message* message, bool accepted) override {
    RestoreOuter();
    if (next_) next_->DidDispatchOrReject(message, accepted);
  }

  void DidLoseEndpoint() override {
    RestoreOuter();
    if (next_) next_->DidLoseEndpoint();
  }

 private:
  void RestoreOuter() {
    if (set_) set_->current_ = std::move(outer_.back());
    outer_.pop_back();
  }

  const base::WeakPtr<ReceiverSetState> set_;
  const Current receiver_;
  const std::unique_ptr<MessageFilter> next_;
  // For each message that `receiver_` is handling, the receiver that was the current one before
  // that message. There can be several messages, because a method may run a nested loop.
  std::vector<Current> outer_;
};

ReceiverSetState::ReceiverSetState() = default;

ReceiverSetState::~ReceiverSetState() { Clear(); }

void ReceiverSetState::set_disconnect_handler(base::RepeatingClosure handler) {
  disconnect_handler_ = nullptr;
  if (!handler) return;
  disconnect_handler_ = base::BindRepeating(
      [](const base::RepeatingClosure& handler, uint32_t, const std::string&) { handler.Run(); },
      std::move(handler));
}

ReceiverId ReceiverSetState::Add(PrimaryEndpoint endpoint, std::shared_ptr<void> context,
                                 std::unique_ptr<MessageFilter> filter) {
  const ReceiverId id = ++last_id_;
  CHECK(id != 0);
  if (!endpoint.is_open()) return id;
  endpoint.SetFilter(
      std::make_unique<DispatchFilter>(*this, Current{id, context}, std::move(filter)));
  endpoint.SetDisconnectHandler(
      base::BindOnce(&ReceiverSetState::OnDisconnect, base::Unretained(this), id));
  entries_.emplace(id, Entry{std::move(context), std::move(endpoint)});
  return id;
}

// The functions below take entries out of `entries_` before they destroy them. Destroying an entry
// destroys callbacks and contexts, and their destructors may use this set.
bool ReceiverSetState::Remove(ReceiverId id) { return !entries_.extract(id).empty(); }

bool ReceiverSetState::RemoveWithReason(ReceiverId id, uint32_t custom_reason,
                                        std::string_view description) {
  auto entry = entries_.extract(id);
  if (entry) entry.mapped().endpoint.SendCloseReason(custom_reason, description);
  return !entry.empty();
}

void ReceiverSetState::Clear() { std::exchange(entries_, {}).clear(); }

void* ReceiverSetState::current_context() const {
  CHECK(current_.context);
  return current_.context.get();
}

void ReceiverSetState::FlushForTesting() {
  const auto self = weak_factory_.GetWeakPtr();
  for (ReceiverId id = 0; self;) {
    const auto next = entries_.upper_bound(id);
    if (next == entries_.end()) return;
    id = next->first;
    next->second.endpoint.FlushForTesting();
  }
}

void ReceiverSetState::OnDisconnect(ReceiverId id, uint32_t custom_reason,
                                    const std::string& description) {
  const auto entry = entries_.extract(id);
  if (!disconnect_handler_) return;
  const auto self = weak_factory_.GetWeakPtr();
  Current outer = std::exchange(current_, Current{id, entry.mapped().context});
  disconnect_handler_.Run(custom_reason, description);
  if (self) current_ = std::move(outer);
}

}  // namespace ferry
