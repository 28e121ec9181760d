#ifndef LUMET_UPDATER_NET_HISTORY_LOGGING_NETWORK_FETCHER_H_
#define LUMET_UPDATER_NET_HISTORY_LOGGING_NETWORK_FETCHER_H_

#include <memory>

#include "components/update_client/net/network_fetcher.h"

namespace updater {

// Writes two POST_REQUEST events to the history for each POST request that another fetcher makes:
// one with the request's body, and one with the response's. A cancelled request has only the first.
//
// Bodies that aren't UTF-8 are written in base64. Of a response of more than 1 MiB, only the size
// is written. Every user can read the history, so it gets no install data ("data"), no user names,
// passwords and queries in URLs, and no headers, which may hold cookies.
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
