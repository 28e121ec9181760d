#ifndef COMPONENTS_UPDATE_CLIENT_DOWNLOADS_URL_FETCHER_DOWNLOADER_H_
#define COMPONENTS_UPDATE_CLIENT_DOWNLOADS_URL_FETCHER_DOWNLOADER_H_

#include <stdint.h>

#include <memory>
#include <string>

#include "base/core/time_ticks.h"
#include "components/update_client/downloads/znx_downloader.h"
#include "components/update_client/net/network_fetcher.h"

namespace update_client {

// Downloads with a `NetworkFetcher`. Each attempt uses a temporary directory of its own, which is
// deleted if the attempt fails. Cancelling ends the current attempt, and all later ones fail with
// `kCancelled`.
class UrlFetcherDownloader final : public ZnxDownloader {
 public:
  UrlFetcherDownloader(base::scoped_refptr<ZnxDownloader> successor,
                       base::scoped_refptr<NetworkFetcherFactory> fetcher_factory,
                       std::string name_prefix);

 private:
  struct Attempt {
    base::FilePath directory;  // Empty if it couldn't be created.
    base::FilePath file;
    std::unique_ptr<NetworkFetcher> fetcher;
    base::OnceClosure cancel_fetch;
    base::TimeTicks start_time;
    // These two numbers are -1 until the response starts.
    int32_t response_code = -1;
    int64_t total_bytes = -1;
  };

  ~UrlFetcherDownloader() override;

  base::OnceClosure DoStartDownload(const GURL& url) override;
  void StartURLFetch(const GURL& url, base::FilePath directory);
  void OnResponseStarted(int response_code, int64_t content_length);
  void OnFetchProgress(int64_t downloaded);
  void OnNetworkFetcherComplete(int net_error, int64_t content_size);
  void EndAttemptUnstarted(int32_t error);
  void EndAttempt(Result result, DownloadMetrics metrics);
  void Cancel();

  const base::scoped_refptr<NetworkFetcherFactory> fetcher_factory_;
  const std::string name_prefix_;
  Attempt attempt_;
  bool cancelled_ = false;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_DOWNLOADS_URL_FETCHER_DOWNLOADER_H_
