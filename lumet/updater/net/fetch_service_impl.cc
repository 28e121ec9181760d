/*
 * Carries out the requests that arrive over the message pipe, by turning each one into a
 * `platform::HttpTransfer`. Both `On` overloads store the transfer in `transfer_`, which keeps it
 * running after they have returned. `ReportTo` turns the pending observer into the callbacks of
 * the transfer, so the status, the progress and the result go straight back through the observer's
 * pipe.
 */
#include "lumet/updater/net/fetch_service_impl.h"

#include "ferry/public/bindings/remote.h"

namespace updater {
namespace {

// The three callbacks share one `Remote`, since a pipe has a single sending end. The last callback
// to be destroyed closes the pipe, so nothing else has to keep the observer alive.
template <typename Observer>
platform::HttpCallbacks ReportTo(ferry::PendingRemote<Observer> pending) {
  const auto observer = std::make_shared<ferry::Remote<Observer>>(std::move(pending));
  return {base::BindOnce([observer](int status, int64_t content_length) {
            observer->template Call<typename Observer::OnResponseStarted>(status, content_length);
          }),
          base::BindRepeating([observer](int64_t body_size) {
            observer->template Call<typename Observer::OnProgress>(body_size);
          }),
          base::BindOnce([observer](platform::HttpResult result) {
            observer->template Call<typename Observer::OnComplete>(std::move(result));
          })};
}

}  // namespace

void FetchServiceImpl::On(FetchService::PostRequest, const GURL& url, std::string body,
                          platform::HttpHeaders headers, int64_t max_answer_size,
                          platform::HttpSettings settings,
                          ferry::PendingRemote<PostRequestObserver> observer) {
  // The new transfer starts before the assignment destroys the previous one.
  transfer_ = platform::StartHttpTransfer({.url = url.spec(),
                                           .post_body = std::move(body),
                                           .headers = std::move(headers),
                                           .max_body_size = max_answer_size,
                                           .settings = std::move(settings)},
                                          ReportTo(std::move(observer)));
}

void FetchServiceImpl::On(FetchService::DownloadToFile, const GURL& url, base::File destination,
                          int64_t max_size, platform::HttpSettings settings,
                          ferry::PendingRemote<FileDownloadObserver> observer) {
  // Returning closes the pipe of `observer`, which the updater treats as a failure.
  if (!destination.IsValid()) return;
  // `TakePlatformFile` hands the descriptor over to the `ScopedFD`. From then on `destination` no
  // longer closes it, so it isn't closed twice.
  transfer_ =
      platform::StartHttpTransfer({.url = url.spec(),
                                   .max_body_size = max_size,
                                   .destination = base::ScopedFD(destination.TakePlatformFile()),
                                   .settings = std::move(settings)},
                                  ReportTo(std::move(observer)));
}

}  // namespace updater
