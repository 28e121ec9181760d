/*
 * Sends one batch at a time to the endpoint and turns the outcome into a single call of `reply`.
 * Upload makes a fetcher, OnResponseStarted notes the status, and OnUploaded stores a new cookie
 * and passes on the status and the body. A failure is reported as two std::nullopt, whether no
 * fetcher could be made, the network failed or the uploader was destroyed.
 */
#include "lumet/updater/event_logging/log_uploader.h"

#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/callback_helpers.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"

namespace updater {
namespace {

constexpr char kContentType[] = "application/x-protobuffer";
constexpr char kCookieName[] = "NID";
constexpr char kNoCookieValue[] = "\"\"";
constexpr base::TimeDelta kDefaultCookieLifetime = base::Days(180);

}  // namespace

LogUploader::LogUploader(GURL endpoint, base::scoped_refptr<PersistedData> persisted_data,
                         FetcherMaker make_fetcher)
    : endpoint_(std::move(endpoint)),
      persisted_data_(std::move(persisted_data)),
      make_fetcher_(std::move(make_fetcher)) {}

LogUploader::~LogUploader() {
  if (reply_) std::move(reply_).Run(std::nullopt, std::nullopt);
}

void LogUploader::Upload(const std::string& body, base::Time now, LogUploadCallback reply) {
  // A second upload would overwrite the waiting reply. `reply_` is set only once there is a
  // fetcher, so a failed creation leaves the uploader ready for the next call.
  CHECK(!reply_);
  fetcher_ = make_fetcher_.Run();
  if (!fetcher_) {
    VLOG(1) << "Failed to create network fetcher for logging request";
    return std::move(reply).Run(std::nullopt, std::nullopt);
  }
  reply_ = std::move(reply);
  status_.reset();
  // Unretained relies on the fetcher, which this object owns, not running its callbacks after it
  // has been destroyed.
  fetcher_->PostRequest(endpoint_, body, kContentType,
                        {{"Cookie", base::StrCat({kCookieName, "=", ValueOfUnexpiredCookie(now)})}},
                        base::BindOnce(&LogUploader::OnResponseStarted, base::Unretained(this)),
                        base::DoNothing(),
                        base::BindOnce(&LogUploader::OnUploaded, base::Unretained(this), now));
}

std::string LogUploader::ValueOfUnexpiredCookie(base::Time now) {
  const std::optional<RemoteLoggingCookie> cookie = persisted_data_->GetRemoteLoggingCookie();
  if (!cookie) return kNoCookieValue;
  if (cookie->expiration > now) return cookie->value;
  VLOG(1) << "Clearing expired logging cookie";
  persisted_data_->ClearRemoteLoggingCookie();
  return kNoCookieValue;
}

void LogUploader::OnResponseStarted(int status, int64_t content_length) { status_ = status; }

void LogUploader::OnUploaded(base::Time now, update_client::PostRequestResult result) {
  fetcher_.reset();
  // A response can break off after its status has arrived. The status is then logged but not
  // passed on, since a 200 would make the logger delete events whose upload failed.
  if (result.net_error != 0) {
    VLOG(1) << "Upload failed due to net error " << result.net_error;
    if (status_) VLOG(1) << "HTTP response code: " << *status_;
    return std::move(reply_).Run(std::nullopt, std::nullopt);
  }
  // Without a new cookie the stored one stays. `now` is the time given to Upload, so a default
  // lifetime counts from the request, not from the response.
  if (const auto cookie = ExtractLoggingCookie(now, result.set_cookie))
    persisted_data_->SetRemoteLoggingCookie(*cookie);
  std::move(reply_).Run(status_, std::move(result.body));
}

void LogUploader::StoreNextAllowedAttemptTime(base::Time time) {
  persisted_data_->SetNextLoggingAttemptTime(time);
}

std::optional<RemoteLoggingCookie> ExtractLoggingCookie(base::Time now, std::string_view header) {
  RemoteLoggingCookie cookie = {"", now + kDefaultCookieLifetime};
  for (const std::string_view part : base::SplitStringToViews(
           header, ";", base::WhitespaceHandling::kTrim, base::SplitResult::kNonEmpty)) {
    const auto attribute = base::SplitStringOnce(part, "=");
    if (!attribute) continue;
    const auto [key, value] = *attribute;
    if (base::EqualsCaseInsensitiveASCII(key, "expires")) {
      // An unreadable date keeps the expiry found so far, which is the default at first.
      cookie.expiration = base::ParseUtcTime(value).value_or(cookie.expiration);
    } else if (key == kCookieName && !value.empty()) {
      cookie.value = value;
    }
  }
  if (cookie.value.empty()) return std::nullopt;
  return cookie;
}

}  // namespace updater
