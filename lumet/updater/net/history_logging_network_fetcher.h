#ifndef LUMET_UPDATER_NET_HISTORY_LOGGING_NETWORK_FETCHER_H_
#define LUMET_UPDATER_NET_HISTORY_LOGGING_NETWORK_FETCHER_H_

#include <memory>

#include "components/update_client/net/network_fetcher.h"

namespace updater {

// Writes a pair of POST_REQUEST events to the history for each post of another fetcher. They hold
// the bodies, in base64 where these aren't UTF-8. Everybody can read them, so install data
// ("data"), the secret parts of addresses, and headers, which may hold cookies, are left out. A
// post that is given up has only the first event.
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
