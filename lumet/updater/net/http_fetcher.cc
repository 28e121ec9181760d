#include "lumet/updater/net/http_fetcher.h"

#include <fcntl.h>

#include <algorithm>

#include "base/diagnostics/logging.h"
#include "base/functional/callback_helpers.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "lumet/updater/schemas/usage_stats.pb.h"

namespace updater {
namespace {

using platform::HttpResult;
using update_client::NetworkFetcher;

constexpr int64_t kMaxAnswerSize = 16 * 1024 * 1024;

int64_t ParseRetryAfter(const std::string& text) {
  int64_t seconds = -1;
  // `StringToInt64` sets `seconds` to the largest possible number if the text contains a larger
  // one.
  if (!text.empty() && std::ranges::all_of(text, base::IsAsciiDigit))
    base::StringToInt64(text, &seconds);
  return seconds;
}

void CompletePost(NetworkFetcher::PostRequestCompleteCallback complete, HttpResult result) {
  update_client::PostRequestResult post = {
      .net_error = result.error,
      .etag = result.headers["etag"],
      .cup_server_proof = result.headers["x-cup-server-proof"],
      .set_cookie = result.headers["set-cookie"],
      .retry_after_sec = ParseRetryAfter(result.headers["x-retry-after"])};
  if (result.error == 0) post.body = std::move(result.body);
  std::move(complete).Run(std::move(post));
}

void CompleteDownload(NetworkFetcher::DownloadToFileCompleteCallback complete, HttpResult result) {
  std::move(complete).Run(result.error, result.body_size);
}

base::File CreateDestination(const base::FilePath& path) {
  base::File file(
      path, base::File::FLAG_CREATE_ALWAYS | base::File::FLAG_WRITE | base::File::FLAG_NO_FOLLOW);
  if (!file.IsValid()) PLOG(ERROR) << "Cannot create " << path;
  return file;
}

}  // namespace

void HttpFetcher::PostRequest(const GURL& url, const std::string& body,
                              const std::string& content_type,
                              const update_client::RequestHeaders& extra_headers,
                              ResponseStartedCallback response_started, ProgressCallback progress,
                              PostRequestCompleteCallback complete) {
  Begin(url, kMaxAnswerSize,
        {std::move(response_started), std::move(progress),
         base::BindOnce(&CompletePost, std::move(complete))});
  post_body_ = body;
  headers_ = extra_headers;
  headers_["Content-Type"] = content_type;
  TryNextTransport();
}

base::OnceClosure HttpFetcher::DownloadToFile(const GURL& url, const base::FilePath& path,
                                              int64_t max_size,
                                              ResponseStartedCallback response_started,
                                              ProgressCallback progress,
                                              DownloadToFileCompleteCallback complete) {
  Begin(url, max_size,
        {std::move(response_started), std::move(progress),
         base::BindOnce(&CompleteDownload, std::move(complete))});
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, {base::MayBlock()}, base::BindOnce(&CreateDestination, path),
      base::BindOnce(&HttpFetcher::OnFileOpened, weak_factory_.GetWeakPtr()));
  return base::BindOnce(&HttpFetcher::Cancel, weak_factory_.GetWeakPtr());
}

void HttpFetcher::Begin(const GURL& url, int64_t max_size, platform::HttpCallbacks callbacks) {
  CHECK(!callbacks_.progress);  // Each fetcher can make only one request.
  url_ = url;
  max_size_ = max_size;
  callbacks_ = std::move(callbacks);
  start_time_ = base::TimeTicks::Now();
}

void HttpFetcher::OnFileOpened(base::File file) {
  if (!file.IsValid()) return FailSoon(platform::kHttpErrorCannotWrite);
  file_ = std::move(file);
  TryNextTransport();
}

void HttpFetcher::TryNextTransport() {
  if (!url_.is_valid()) return FailSoon(platform::kHttpErrorMalformedUrl);
  platform::HttpRequest request = {.url = EscapeForStrictReaders(url_).spec(),
                                   .post_body = post_body_,
                                   .headers = headers_,
                                   .max_body_size = max_size_,
                                   .settings = config_.settings};
  if (file_.IsValid()) {
    // The file is still empty when a second transport is tried. A transport writes to the file only
    // after the response has started, and then no other transport is tried.
    request.destination.reset(fcntl(file_.GetPlatformFile(), F_DUPFD_CLOEXEC, 0));
    if (!request.destination.is_valid()) return FailSoon(platform::kHttpErrorCannotWrite);
  }
  const base::WeakPtr<HttpFetcher> self = weak_factory_.GetWeakPtr();
  transfer_ = config_.transports[transports_tried_++].Run(
      std::move(request), {base::BindOnce(&HttpFetcher::OnResponseStarted, self),
                           base::BindRepeating(&HttpFetcher::OnProgress, self),
                           base::BindOnce(&HttpFetcher::OnTransferComplete, self)});
}

void HttpFetcher::OnResponseStarted(int status, int64_t content_length) {
  status_ = status;
  std::move(callbacks_.response_started).Run(status, content_length);
}

void HttpFetcher::OnProgress(int64_t body_size) { callbacks_.progress.Run(body_size); }

void HttpFetcher::OnTransferComplete(HttpResult result) {
  if (first_error_ == 0) first_error_ = result.error;
  if (result.error == kErrorTransportLost) result.error = first_error_;
  if (status_ || transports_tried_ == config_.transports.size()) return Finish(std::move(result));
  VLOG(1) << "No response from " << SpecForLog(url_) << ", error " << result.error
          << "; trying another way.";
  TryNextTransport();
}

void HttpFetcher::Cancel() { FailSoon(platform::kHttpErrorCancelled); }

void HttpFetcher::FailSoon(int error) {
  transfer_.reset();
  weak_factory_.InvalidateWeakPtrs();
  base::SequencedTaskRunner::GetCurrentDefault()->PostTask(
      FROM_HERE,
      base::BindOnce(&HttpFetcher::Finish, weak_factory_.GetWeakPtr(), HttpResult{.error = error}));
}

void HttpFetcher::Finish(HttpResult result) {
  transfer_.reset();
  file_.Close();
  weak_factory_.InvalidateWeakPtrs();
  ReportNetworkEvent(result);
  // Moves the callbacks out of this fetcher first, since `complete` may destroy the fetcher. The
  // callbacks can hold the last references to the caller, so they must exist until `complete` has
  // returned.
  platform::HttpCallbacks callbacks = std::exchange(callbacks_, {.progress = base::DoNothing()});
  std::move(callbacks.complete).Run(std::move(result));
}

void HttpFetcher::ReportNetworkEvent(const HttpResult& result) const {
  if (!config_.on_network_event) return;
  proto::NetworkEvent event;
  event.set_event_type(proto::NetworkEvent::FETCH);
  event.set_url(SpecForLog(url_));
  event.set_response_bytes(result.body_size);
  event.set_duration_ms((base::TimeTicks::Now() - start_time_).InMilliseconds());
  if (result.error != 0)
    event.set_error_code(result.error);
  else if (status_ && *status_ / 100 != 2)
    event.set_error_code(*status_);
  config_.on_network_event.Run(event);
}

}  // namespace updater
