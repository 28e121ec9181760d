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

// Uploads batches of usage statistics. Stores the server's cookie and the end of the cooldown in
// the prefs, and must be used on the sequence of the prefs.
//
// The `EventLogger` only has a weak pointer to this object. An `EventLogger` can still exist when
// the prefs are to be closed, and must not keep them open, since other processes may be waiting for
// the lock of the prefs.
class LogUploader {
 public:
  // Creates a network fetcher, or returns null.
  using FetcherMaker = base::RepeatingCallback<std::unique_ptr<update_client::NetworkFetcher>()>;

  LogUploader(GURL endpoint, base::scoped_refptr<PersistedData> persisted_data,
              FetcherMaker make_fetcher);
  // If an upload is running, its `reply` gets std::nullopt for both the status and the body.
  ~LogUploader();

  // Posts `body` together with the stored cookie, and stores the cookie that the server sets. Must
  // not be called while another upload is running.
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

  // These members belong to the upload that is running.
  std::unique_ptr<update_client::NetworkFetcher> fetcher_;
  LogUploadCallback reply_;
  std::optional<int> status_;

  base::WeakPtrFactory<LogUploader> weak_factory_{this};
};

// Returns the cookie "NID" from the "Set-Cookie" header, or std::nullopt if the header doesn't
// contain this cookie. If the header doesn't say when the cookie expires, it expires after 180
// days.
std::optional<RemoteLoggingCookie> ExtractLoggingCookie(base::Time now, std::string_view header);

}  // namespace updater

#endif  // LUMET_UPDATER_EVENT_LOGGING_LOG_UPLOADER_H_
