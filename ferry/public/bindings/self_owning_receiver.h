#ifndef FERRY_PUBLIC_BINDINGS_SELF_OWNING_RECEIVER_H_
#define FERRY_PUBLIC_BINDINGS_SELF_OWNING_RECEIVER_H_

#include <memory>
#include <utility>

#include "base/memory/weak_ptr.h"
#include "ferry/public/bindings/receiver.h"

namespace ferry {

// A receiver that owns its object, and goes with it when the connection is gone:
//
//   SelfOwningReceiver<Unzipper>::Create(std::make_unique<UnzipperImpl>(), std::move(pending));
template <typename Interface>
class SelfOwningReceiver {
 public:
  // Binds on the current sequence, like `Receiver::Bind`. With an invalid `pending` the object is
  // destroyed at once and the result is null.
  template <typename Object>
  static base::WeakPtr<SelfOwningReceiver> Create(
      std::unique_ptr<Object> object, PendingReceiver<Interface> pending,
      base::scoped_refptr<base::SequencedTaskRunner> task_runner = nullptr) {
    if (!pending) return nullptr;
    auto* self = new SelfOwningReceiver(std::move(object));
    self->receiver_.Bind(std::move(pending), std::move(task_runner));
    self->receiver_.set_disconnect_handler(
        base::BindOnce(&SelfOwningReceiver::OnDisconnect, base::Unretained(self)));
    return self->weak_factory_.GetWeakPtr();
  }

  // Runs when the connection is gone, before the object is destroyed.
  void set_disconnect_handler(base::OnceClosure handler) {
    disconnect_handler_ = std::move(handler);
  }

  // Closes the pipe and destroys the object now, without the handler.
  void Close() { delete this; }

  // Like `Receiver::FlushForTesting`. The receiver may be gone afterwards.
  void FlushForTesting() { receiver_.FlushForTesting(); }

 private:
  template <typename Object>
  explicit SelfOwningReceiver(std::unique_ptr<Object> object)
      : object_(std::move(object)), receiver_(static_cast<Object*>(object_.get())) {}
  ~SelfOwningReceiver() = default;

  void OnDisconnect() {
    const auto self = weak_factory_.GetWeakPtr();
    if (disconnect_handler_) std::move(disconnect_handler_).Run();
    if (self) Close();
  }

  // Shared with nobody, but it knows how to destroy an object of any class.
  const std::shared_ptr<void> object_;
  Receiver<Interface> receiver_;
  base::OnceClosure disconnect_handler_;
  base::WeakPtrFactory<SelfOwningReceiver> weak_factory_{this};
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_SELF_OWNING_RECEIVER_H_
