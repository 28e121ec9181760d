#include "components/update_client/sender/request_sender.h"

#include <algorithm>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/callback_helpers.h"
#include "base/strings/string_util.h"
#include "base/task/sequenced_task_runner.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/model/histograms.h"
#include "components/update_client/sender/cup_ecdsa.h"

namespace update_client {
namespace {

constexpr int kStatusOk = 200;
constexpr int kNoResponse = -1;
constexpr int kMaxRetryAfterSec = 24 * 60 * 60;

bool Post(base::OnceClosure task, const base::Location& from_here = base::Location::Current()) {
  return base::SequencedTaskRunner::GetCurrentDefault()->PostTask(from_here, std::move(task));
}

GURL BuildUrlWithCupQuery(const GURL& url, const std::string& cup_query) {
  const std::string query =
      url.parsed().query.is_present() ? base::StrCat({url.query(), "&", cup_query}) : cup_query;
  return url.ReplaceComponents({.query = query});
}

}  // namespace

RequestSender::RequestSender(base::scoped_refptr<NetworkFetcherFactory> fetcher_factory,
                             ProofKey proof_key)
    : fetcher_factory_(std::move(fetcher_factory)), proof_key_(std::move(proof_key)) {}

RequestSender::~RequestSender() = default;

base::OnceClosure RequestSender::Send(std::vector<GURL> urls, RequestHeaders request_extra_headers,
                                      std::string request_body, bool use_signing,
                                      Callback callback) {
  urls_ = std::move(urls);
  request_extra_headers_ = std::move(request_extra_headers);
  request_body_ = std::move(request_body);
  use_signing_ = use_signing;
  completion_callback_ = std::move(callback);
  if (urls_.empty()) {
    HandleSendError(ToCode(ProtocolError::kMissingUrls), 0);
    return base::DoNothing();
  }
  SendInternal();
  return base::BindOnce(&RequestSender::Cancel, this);
}

void RequestSender::SendInternal() {
  if (!fetcher_factory_) return;
  GURL url = urls_[cur_url_];
  CHECK(url.is_valid());
  VLOG(2) << "url: " << SpecForLog(url);
  if (use_signing_) {
    signer_ = CupEcdsa::Create(proof_key_.version, proof_key_.der);
    url = BuildUrlWithCupQuery(url, signer_->SignRequest(request_body_));
  }
  if (!url.is_valid()) VLOG(2) << "url is not valid.";
  // The body itself isn't logged: it names install data, which can be secret. Anybody who knows the
  // name can get the data from the server.
  VLOG(2) << "Sending Pellam request: " << request_body_.size() << " bytes";

  response_code_ = kNoResponse;
  network_fetcher_ = fetcher_factory_->Create();
  if (!network_fetcher_) {
    Post(base::BindOnce(&RequestSender::SendInternalComplete, this,
                        ToCode(ProtocolError::kNoNetworkFetcher), PostRequestResult(), 0));
    return;
  }
  network_fetcher_->PostRequest(
      url, request_body_, "application/json", request_extra_headers_,
      base::BindOnce(&RequestSender::OnResponseStarted, this), base::DoNothing(),
      base::BindOnce(&RequestSender::OnNetworkFetcherComplete, this, url));
}

void RequestSender::OnResponseStarted(int status, int64_t content_length) {
  response_code_ = status;
}

void RequestSender::OnNetworkFetcherComplete(const GURL& url, PostRequestResult result) {
  VLOG(1) << "Request completed from url: " << SpecForLog(url);
  int error = response_code_ == kNoResponse ? result.net_error : response_code_;
  if (response_code_ == kStatusOk && result.net_error == 0) error = 0;

  // The server can ask for a pause only over a secure connection. Otherwise an attacker in the
  // network could stop the updater from checking for updates.
  int retry_after_sec = -1;
  if (url.SchemeIsCryptographic() && error >= 0) {
    retry_after_sec =
        static_cast<int>(std::clamp<int64_t>(result.retry_after_sec, -1, kMaxRetryAfterSec));
  }
  Post(base::BindOnce(&RequestSender::SendInternalComplete, this, error, std::move(result),
                      retry_after_sec));
}

void RequestSender::SendInternalComplete(int error, PostRequestResult result, int retry_after_sec) {
  std::string body = std::move(result.body).value_or("");
  VLOG(2) << "Pellam response received: " << body.size() << " bytes";
  if (error != 0) VLOG(2) << "Pellam send error: " << error;

  if (error == 0 && use_signing_ && !HasValidProof(body, result))
    error = ToCode(ProtocolError::kResponseNotTrusted);
  if (error == 0) return Finish(0, std::move(body), retry_after_sec);

  const bool tries_next_url = retry_after_sec <= 0 && ++cur_url_ < urls_.size() &&
                              Post(base::BindOnce(&RequestSender::SendInternal, this));
  if (!tries_next_url) HandleSendError(error, retry_after_sec);
}

bool RequestSender::HasValidProof(const std::string& body, const PostRequestResult& result) const {
  const bool uses_etag = result.cup_server_proof.empty();
  if (!signer_->ValidateResponse(body, uses_etag ? result.etag : result.cup_server_proof))
    return false;
  RecordCupFallbackToEtag(uses_etag);
  return true;
}

void RequestSender::Cancel() { HandleSendError(kErrorCancelled, 0); }

void RequestSender::HandleSendError(int error, int retry_after_sec) {
  VLOG(2) << "HandleSendError";
  Finish(error, "", retry_after_sec);
}

void RequestSender::Finish(int error, std::string response, int retry_after_sec) {
  Post(base::BindOnce(TakeRequestSenderCallback(), error, std::move(response), retry_after_sec));
  fetcher_factory_.reset();
  // Breaks a reference cycle: this object owns the fetcher, and the fetcher's callbacks keep this
  // object alive.
  network_fetcher_.reset();
}

RequestSender::Callback RequestSender::TakeRequestSenderCallback() {
  VLOG(2) << "TakeRequestSenderCallback";
  return std::exchange(completion_callback_, base::DoNothing());
}

}  // namespace update_client
