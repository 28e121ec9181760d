/*
 * Runs one HTTP request in a child process and passes the child's reports on to the caller's
 * callbacks. `WorkerTransfer` starts the child on the thread pool, binds the pipe that comes back
 * to `FetchService`, and sends one call with the request and a remote for the observer. The
 * reports arrive in the `On` methods, which check their order. A completed request, a closed pipe,
 * a silent child and a report out of order all end in `Finish`.
 */
#include "lumet/updater/net/worker_transfer.h"

#include "base/diagnostics/logging.h"
#include "base/task/thread_pool.h"
#include "base/timer/timer.h"
#include "ferry/public/bindings/bindings.h"
#include "lumet/updater/net/fetch_service.h"
#include "lumet/updater/net/http_fetcher.h"
#include "lumet/updater/workers/worker_process.h"

namespace updater {
namespace {

struct Worker {
  // Created even if `Start` fails, because `OnWorkerLost` calls `Kill` without a null check.
  std::unique_ptr<WorkerProcess> process = std::make_unique<WorkerProcess>();
  ferry::ScopedMessagePipeHandle pipe;  // Invalid if the process couldn't be started.
};

Worker StartWorker(UpdaterScope scope) {
  Worker worker;
  auto pipe = worker.process->Start(scope, "network", {kNetWorkerSwitch});
  if (pipe.has_value()) worker.pipe = std::move(pipe.value());
  return worker;
}

// Returns how long the child process may be silent before the updater kills it. A working child
// process reports its progress or a timeout earlier. But other processes of the same user can stop
// it with SIGSTOP, and then the updater must not wait forever.
base::TimeDelta LongestSilence(const platform::HttpTimeouts& timeouts) {
  // For timeouts of 10, 30 and 20 seconds this gives 2 minutes. The sum exceeds each single
  // timeout, so that a working child can report its own timeout first.
  return timeouts.connect + timeouts.whole_post + timeouts.slow_transfer + base::Minutes(1);
}

class WorkerTransfer final : public platform::HttpTransfer {
 public:
  WorkerTransfer(UpdaterScope scope, platform::HttpRequest request,
                 platform::HttpCallbacks callbacks)
      : callbacks_(std::move(callbacks)) {
    // The weak pointer drops the reply if this object is destroyed while the process is still
    // starting.
    base::ThreadPool::PostTaskAndReplyWithResult(
        FROM_HERE, {base::MayBlock()}, base::BindOnce(&StartWorker, scope),
        base::BindOnce(&WorkerTransfer::OnWorkerStarted, weak_factory_.GetWeakPtr(),
                       std::move(request)));
  }

 private:
  friend ferry::Dispatcher;

  void OnWorkerStarted(platform::HttpRequest request, Worker worker) {
    // Must precede the check of the pipe, since `OnWorkerLost` uses `process_`.
    process_ = std::move(worker.process);
    if (!worker.pipe.is_valid()) return OnWorkerLost();
    service_.Bind(ferry::PendingRemote<FetchService>(std::move(worker.pipe)));
    service_.set_disconnect_handler(LossHandler());
    silence_timer_.Start(FROM_HERE, LongestSilence(request.settings.timeouts), LossHandler());
    if (request.post_body) {
      service_.Call<FetchService::PostRequest>(GURL(request.url), std::move(*request.post_body),
                                               request.headers, request.max_body_size,
                                               request.settings, Listen(post_observer_));
    } else {
      // The child receives the open file, so it needs no right to open the path.
      service_.Call<FetchService::DownloadToFile>(
          GURL(request.url), base::File(std::move(request.destination)), request.max_body_size,
          request.settings, Listen(download_observer_));
    }
  }

  template <typename Observer>
  ferry::PendingRemote<Observer> Listen(ferry::Receiver<Observer>& receiver) {
    ferry::PendingRemote<Observer> remote = receiver.BindNewPipeAndPassRemote();
    receiver.set_disconnect_handler(LossHandler());
    return remote;
  }

  base::OnceClosure LossHandler() {
    // Unretained is enough: the timer, the remote and the receivers that hold this closure are
    // members and go away with this object.
    return base::BindOnce(&WorkerTransfer::OnWorkerLost, base::Unretained(this));
  }

  // Each of the callbacks that these methods run may destroy this object.
  void On(FetchObserverMethods::OnResponseStarted, int32_t status, int64_t content_length) {
    if (has_response_started()) return OnWorkerLost();
    silence_timer_.Reset();
    // Moving the callback out is what makes `has_response_started` true. The timer is reset
    // before, because the callback may destroy this object.
    std::move(callbacks_.response_started).Run(status, content_length);
  }

  void On(FetchObserverMethods::OnProgress, int64_t body_size) {
    if (!has_response_started()) return OnWorkerLost();
    silence_timer_.Reset();
    callbacks_.progress.Run(body_size);
  }

  void On(FetchObserverMethods::OnComplete, platform::HttpResult result) {
    // An error may come before any response, for example if the connection fails, but a success
    // may not.
    if (result.error == 0 && !has_response_started()) return OnWorkerLost();
    Finish(std::move(result));
  }

  void OnWorkerLost() {
    VLOG(1) << "The network worker is not available.";
    process_->Kill();
    Finish({.error = kErrorTransportLost});
  }

  void Finish(platform::HttpResult result) {
    // Stops the timer and closes the pipes first, so that no later event can reach the one-shot
    // completion callback again.
    silence_timer_.Stop();
    post_observer_.reset();
    download_observer_.reset();
    service_.reset();
    std::move(callbacks_.complete).Run(std::move(result));
  }

  bool has_response_started() const { return !callbacks_.response_started; }

  platform::HttpCallbacks callbacks_;
  std::unique_ptr<WorkerProcess> process_;
  ferry::Remote<FetchService> service_;
  ferry::Receiver<PostRequestObserver> post_observer_{this};
  ferry::Receiver<FileDownloadObserver> download_observer_{this};
  base::OneShotTimer silence_timer_;
  base::WeakPtrFactory<WorkerTransfer> weak_factory_{this};
};

}  // namespace

std::unique_ptr<platform::HttpTransfer> StartWorkerTransfer(UpdaterScope scope,
                                                            platform::HttpRequest request,
                                                            platform::HttpCallbacks callbacks) {
  return std::make_unique<WorkerTransfer>(scope, std::move(request), std::move(callbacks));
}

}  // namespace updater
