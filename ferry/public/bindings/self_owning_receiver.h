#ifndef FERRY_PUBLIC_BINDINGS_SELF_OWNING_RECEIVER_H_
#define FERRY_PUBLIC_BINDINGS_SELF_OWNING_RECEIVER_H_

#include <memory>
#include <utility>

#include "base/memory/weak_ptr.h"
#include "ferry/public/bindings/receiver.h"

namespace ferry {

// A receiver that owns the object that implements the interface. Both are destroyed when the
// connection is lost. For example:
//
//   SelfOwningReceiver<Unzipper>::Create(std::make_unique<UnzipperImpl>(), std::move(pending));
template <typename Interface>
class SelfOwningReceiver {
 public:
  // Binds a new receiver to `pending`, on the current sequence. If `pending` is invalid, destroys
  // the object at once and returns null.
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

  // Sets the handler that runs when the connection is lost, before the object is destroyed.
  void set_disconnect_handler(base::OnceClosure handler) {
    disconnect_handler_ = std::move(handler);
  }

  // Closes the pipe and destroys the object and this receiver. The disconnect handler doesn't run.
  void Close() { delete this; }

  // Runs tasks like `Receiver::FlushForTesting`. This object may be destroyed before the function
  // returns.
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

  // A `std::shared_ptr<void>` can destroy an object of any class, which a `std::unique_ptr<void>`
  // can't. Nothing else shares the object.
  const std::shared_ptr<void> object_;
  Receiver<Interface> receiver_;
  base::OnceClosure disconnect_handler_;
  base::WeakPtrFactory<SelfOwningReceiver> weak_factory_{this};
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_SELF_OWNING_RECEIVER_H_
