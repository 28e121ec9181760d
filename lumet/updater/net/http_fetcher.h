#ifndef LUMET_UPDATER_NET_HTTP_FETCHER_H_
#define LUMET_UPDATER_NET_HTTP_FETCHER_H_

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/files/file.h"
#include "base/memory/weak_ptr.h"
#include "components/update_client/net/network_fetcher.h"
#include "lumet/updater/net/network.h"
#include "platform/http/http_transfer.h"

namespace updater {

// Starts an HTTP request and returns the running transfer. Follows the contract of
// `platform::StartHttpTransfer`.
using Transport = base::RepeatingCallback<std::unique_ptr<platform::HttpTransfer>(
    platform::HttpRequest, platform::HttpCallbacks)>;

// The error that a transport reports if the transport itself has failed, for example because its
// child process has crashed. This error doesn't tell whether the request would have succeeded.
inline constexpr int kErrorTransportLost = -2000;

struct HttpFetcherConfig {
  platform::HttpSettings settings;
  // If a transport fails before a response has started, the fetcher tries the next one.
  std::vector<Transport> transports;
  NetworkEventCallback on_network_event;  // Can be null.
};

class HttpFetcher final : public update_client::NetworkFetcher {
 public:
  explicit HttpFetcher(HttpFetcherConfig config) : config_(std::move(config)) {}

  void PostRequest(const GURL& url, const std::string& body, const std::string& content_type,
                   const update_client::RequestHeaders& extra_headers,
                   ResponseStartedCallback response_started, ProgressCallback progress,
                   PostRequestCompleteCallback complete) override;
  base::OnceClosure DownloadToFile(const GURL& url, const base::FilePath& path, int64_t max_size,
                                   ResponseStartedCallback response_started,
                                   ProgressCallback progress,
                                   DownloadToFileCompleteCallback complete) override;

 private:
  void Begin(const GURL& url, int64_t max_size, platform::HttpCallbacks callbacks);
  void OnFileOpened(base::File file);
  void TryNextTransport();
  void OnResponseStarted(int status, int64_t content_length);
  void OnProgress(int64_t body_size);
  void OnTransferComplete(platform::HttpResult result);
  void Cancel();
  void FailSoon(int error);
  void Finish(platform::HttpResult result);
  void ReportNetworkEvent(const platform::HttpResult& result) const;

  const HttpFetcherConfig config_;

  GURL url_;
  std::optional<std::string> post_body_;
  platform::HttpHeaders headers_;
  int64_t max_size_ = 0;
  base::File file_;
  platform::HttpCallbacks callbacks_;
  base::TimeTicks start_time_;

  size_t transports_tried_ = 0;
  std::unique_ptr<platform::HttpTransfer> transfer_;
  int first_error_ = 0;
  std::optional<int> status_;  // Set once a response has started.

  base::WeakPtrFactory<HttpFetcher> weak_factory_{this};
};

}  // namespace updater

#endif  // LUMET_UPDATER_NET_HTTP_FETCHER_H_
