#ifndef LUMET_UPDATER_NET_HISTORY_LOGGING_NETWORK_FETCHER_H_
#define LUMET_UPDATER_NET_HISTORY_LOGGING_NETWORK_FETCHER_H_

#include <memory>

#include "components/update_client/net/network_fetcher.h"

namespace updater {

// Wraps another fetcher, and records its POST requests in the event history. Each request has two
// POST_REQUEST events: START with the request's body, and END with the response's body. A cancelled
// request has only the first event.
//
// Bodies that aren't UTF-8 are recorded in base64. If a response is larger than 1 MiB, only its
// size is recorded.
//
// All users can read the history. So the following isn't recorded:
//
// - headers, which may contain cookies
// - install data, which is in the JSON member "data"
// - the secret parts of URLs (see `SpecForLog`)
class HistoryLoggingNetworkFetcher final : public update_client::NetworkFetcher {
 public:
  explicit HistoryLoggingNetworkFetcher(std::unique_ptr<NetworkFetcher> fetcher)
      : fetcher_(std::move(fetcher)) {}

  void PostRequest(const GURL& url, const std::string& body, const std::string& content_type,
                   const update_client::RequestHeaders& extra_headers,
                   ResponseStartedCallback response_started, ProgressCallback progress,
                   PostRequestCompleteCallback complete) override;
  base::OnceClosure DownloadToFile(const GURL& url, const base::FilePath& path, int64_t max_size,
                                   ResponseStartedCallback response_started,
                                   ProgressCallback progress,
                                   DownloadToFileCompleteCallback complete) override;

 private:
  const std::unique_ptr<NetworkFetcher> fetcher_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_NET_HISTORY_LOGGING_NETWORK_FETCHER_H_
