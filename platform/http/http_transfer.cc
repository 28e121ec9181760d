#include "platform/http/http_transfer.h"

#include "base/functional/bind.h"
#include "base/memory/weak_ptr.h"
#include "base/task/sequenced_task_runner.h"
#include "platform/http/exchange.h"
#include "platform/http/transfer_thread.h"

namespace platform {
namespace {

// The caller's side of an exchange. The callbacks are only touched on the caller's sequence: the
// transfer thread posts tasks to that sequence, with a weak pointer to this object. Tasks that run
// after the object's destruction do nothing.
class InProcessTransfer final : public HttpTransfer {
 public:
  InProcessTransfer(HttpRequest request, HttpCallbacks callbacks)
      : callbacks_(std::move(callbacks)) {
    id_ = TransferThread::Get().Start(std::make_unique<Exchange>(
        std::move(request), std::make_unique<Relay>(weak_factory_.GetWeakPtr())));
  }
  ~InProcessTransfer() override { TransferThread::Get().Abandon(id_); }

 private:
  class Relay final : public Exchange::Listener {
   public:
    explicit Relay(base::WeakPtr<InProcessTransfer> transfer) : transfer_(std::move(transfer)) {}

    void OnResponseStarted(int status, int64_t content_length) override {
      Post(&InProcessTransfer::OnResponseStarted, status, content_length);
    }
    void OnProgress(int64_t body_size) override { Post(&InProcessTransfer::OnProgress, body_size); }
    void OnComplete(HttpResult result) override {
      Post(&InProcessTransfer::OnComplete, std::move(result));
    }

   private:
    template <typename Method, typename... Args>
    void Post(Method method, Args... args) {
      runner_->PostTask(FROM_HERE, base::BindOnce(method, transfer_, std::move(args)...));
    }

    const base::WeakPtr<InProcessTransfer> transfer_;
    const base::scoped_refptr<base::SequencedTaskRunner> runner_ =
        base::SequencedTaskRunner::GetCurrentDefault();
  };

  // Each callback may destroy this object. So these functions must not do anything after they have
  // run the callback.
  void OnResponseStarted(int status, int64_t content_length) {
    std::move(callbacks_.response_started).Run(status, content_length);
  }
  void OnProgress(int64_t body_size) { callbacks_.progress.Run(body_size); }
  void OnComplete(HttpResult result) { std::move(callbacks_.complete).Run(std::move(result)); }

  HttpCallbacks callbacks_;
  TransferThread::Id id_ = 0;
  base::WeakPtrFactory<InProcessTransfer> weak_factory_{this};
};

}  // namespace

std::unique_ptr<HttpTransfer> StartHttpTransfer(HttpRequest request, HttpCallbacks callbacks) {
  return std::make_unique<InProcessTransfer>(std::move(request), std::move(callbacks));
}

}  // namespace platform
