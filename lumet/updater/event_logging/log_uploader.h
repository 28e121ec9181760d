#ifndef LUMET_UPDATER_EVENT_LOGGING_LOG_UPLOADER_H_
#define LUMET_UPDATER_EVENT_LOGGING_LOG_UPLOADER_H_

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/time/time.h"
#include "components/update_client/net/network_fetcher.h"
#include "lumet/updater/event_logging/telemetry_logger.h"
#include "lumet/updater/state/persisted_data.h"
#include "url/gurl.h"

namespace updater {

// The part of event logging that needs the prefs, and so belongs to their sequence and to their
// owner. The logger refers to it weakly: it may be the last to go, and must not keep the prefs and
// their lock.
class LogUploader {
 public:
  // May answer null.
  using FetcherMaker = base::RepeatingCallback<std::unique_ptr<update_client::NetworkFetcher>()>;

  LogUploader(GURL endpoint, base::scoped_refptr<PersistedData> persisted_data,
              FetcherMaker make_fetcher);
  // An upload that is under way ends without an answer.
  ~LogUploader();

  // Posts `body` with the stored cookie, and stores the one that the server sets. One at a time.
  void Upload(const std::string& body, base::Time now, LogUploadCallback reply);

  void StoreNextAllowedAttemptTime(base::Time time);

  base::WeakPtr<LogUploader> GetWeakPtr() { return weak_factory_.GetWeakPtr(); }

 private:
  std::string ValueOfUnexpiredCookie(base::Time now);
  void OnResponseStarted(int status, int64_t content_length);
  void OnUploaded(base::Time now, update_client::PostRequestResult result);

  const GURL endpoint_;
  const base::scoped_refptr<PersistedData> persisted_data_;
  const FetcherMaker make_fetcher_;

  // Of the upload that is under way.
  std::unique_ptr<update_client::NetworkFetcher> fetcher_;
  LogUploadCallback reply_;
  std::optional<int> status_;

  base::WeakPtrFactory<LogUploader> weak_factory_{this};
};

// The cookie "NID" of a "Set-Cookie" header. Unless that says otherwise, it lasts for 180 days.
std::optional<RemoteLoggingCookie> ExtractLoggingCookie(base::Time now, std::string_view header);

}  // namespace updater

#endif  // LUMET_UPDATER_EVENT_LOGGING_LOG_UPLOADER_H_
