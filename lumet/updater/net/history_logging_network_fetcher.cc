#include "lumet/updater/net/history_logging_network_fetcher.h"

#include "base/functional/bind.h"
#include "base/strings/base64.h"
#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"
#include "lumet/updater/history/events.h"

namespace updater {
namespace {

std::string AsText(const std::string& body) {
  return base::IsStringUTF8(body) ? body : base::Base64Encode(base::AsByteSpan(body));
}

void WriteEndEvent(std::string event_id,
                   update_client::NetworkFetcher::PostRequestCompleteCallback complete,
                   update_client::PostRequestResult result) {
  PostRequestEndEvent end;
  end.event_id = std::move(event_id);
  if (result.body) end.response = AsText(*result.body);
  if (result.net_error != 0) end.errors.push_back({.code = result.net_error});
  WriteAsync(end);
  std::move(complete).Run(std::move(result));
}

}  // namespace

void HistoryLoggingNetworkFetcher::PostRequest(const GURL& url, const std::string& body,
                                               const std::string& content_type,
                                               const update_client::RequestHeaders& extra_headers,
                                               ResponseStartedCallback response_started,
                                               ProgressCallback progress,
                                               PostRequestCompleteCallback complete) {
  PostRequestStartEvent start;
  start.request = AsText(body);
  WriteAsync(start);
  fetcher_->PostRequest(url, body, content_type, extra_headers, std::move(response_started),
                        std::move(progress),
                        base::BindOnce(&WriteEndEvent, start.event_id, std::move(complete)));
}

base::OnceClosure HistoryLoggingNetworkFetcher::DownloadToFile(
    const GURL& url, const base::FilePath& path, int64_t max_size,
    ResponseStartedCallback response_started, ProgressCallback progress,
    DownloadToFileCompleteCallback complete) {
  return fetcher_->DownloadToFile(url, path, max_size, std::move(response_started),
                                  std::move(progress), std::move(complete));
}

}  // namespace updater
