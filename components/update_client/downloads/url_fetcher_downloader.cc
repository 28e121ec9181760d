#include "components/update_client/downloads/url_fetcher_downloader.h"

#include <limits.h>

#include <algorithm>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/files/retry_file_operation.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/model/post.h"

namespace update_client {
namespace {

constexpr int32_t kHttpOk = 200;

base::FilePath CreateDownloadDir(const std::string& name_prefix) {
  base::FilePath directory;
  if (!CreateWorkDirectory(base::StrCat({name_prefix, kDownloadDirectoryInfix}), &directory))
    return base::FilePath();
  return directory;
}

void DeleteDownloadDir(const base::FilePath& directory) {
  RetryFileOperation(&base::DeletePathRecursively, directory);
}

std::string FileNameFor(const GURL& url) {
  std::string name = url.ExtractFileName();
  const bool usable = !name.empty() && name != "." && name != ".." && name.size() <= NAME_MAX &&
                      name.find('/') == std::string::npos;
  return usable ? name : "download";
}

}  // namespace

UrlFetcherDownloader::UrlFetcherDownloader(
    base::scoped_refptr<ZnxDownloader> successor,
    base::scoped_refptr<NetworkFetcherFactory> fetcher_factory, std::string name_prefix)
    : ZnxDownloader(std::move(successor)),
      fetcher_factory_(std::move(fetcher_factory)),
      name_prefix_(std::move(name_prefix)) {}

UrlFetcherDownloader::~UrlFetcherDownloader() = default;

base::OnceClosure UrlFetcherDownloader::DoStartDownload(const GURL& url) {
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, kFileTaskTraits, base::BindOnce(&CreateDownloadDir, name_prefix_),
      base::BindOnce(&UrlFetcherDownloader::StartURLFetch, this, url));
  return base::BindOnce(&UrlFetcherDownloader::Cancel, this);
}

void UrlFetcherDownloader::StartURLFetch(const GURL& url, base::FilePath directory) {
  attempt_.directory = std::move(directory);
  if (cancelled_) return EndAttemptUnstarted(ToCode(ZnxDownloaderError::kCancelled));
  if (attempt_.directory.empty())
    return EndAttemptUnstarted(ToCode(ZnxDownloaderError::kNoDownloadDirectory));
  attempt_.fetcher = fetcher_factory_->Create();
  if (!attempt_.fetcher) return EndAttemptUnstarted(ToCode(ProtocolError::kNoNetworkFetcher));

  attempt_.file = attempt_.directory.Append(FileNameFor(url));
  attempt_.start_time = base::TimeTicks::Now();
  attempt_.cancel_fetch = attempt_.fetcher->DownloadToFile(
      url, attempt_.file, max_size(),
      base::BindOnce(&UrlFetcherDownloader::OnResponseStarted, this),
      base::BindRepeating(&UrlFetcherDownloader::OnFetchProgress, this),
      base::BindOnce(&UrlFetcherDownloader::OnNetworkFetcherComplete, this));
}

void UrlFetcherDownloader::OnResponseStarted(int response_code, int64_t content_length) {
  VLOG(1) << "url fetcher response started for: " << SpecForLog(CurrentUrl());
  attempt_.response_code = response_code;
  attempt_.total_bytes = content_length;
}

void UrlFetcherDownloader::OnFetchProgress(int64_t downloaded) {
  OnDownloadProgress(downloaded, attempt_.total_bytes);
}

void UrlFetcherDownloader::OnNetworkFetcherComplete(int net_error, int64_t content_size) {
  Result result;
  if (attempt_.response_code == -1)
    result = {.error = net_error};
  else if (attempt_.response_code != kHttpOk || net_error)
    result = {.error = attempt_.response_code, .extra_code1 = net_error};
  if (!result.error) result.response = attempt_.file;

  const base::TimeDelta duration = base::TimeTicks::Now() - attempt_.start_time;
  DownloadMetrics metrics = {.url = CurrentUrl(),
                             .downloader = DownloaderKind::kUrlFetcher,
                             .error = result.error,
                             .extra_code1 = result.extra_code1,
                             .downloaded_bytes = result.error ? -1 : content_size,
                             .total_bytes = attempt_.total_bytes,
                             .download_time_ms = std::max<int64_t>(duration.InMilliseconds(), 0)};
  VLOG(1) << "Downloaded " << content_size << " bytes in " << metrics.download_time_ms << "ms from "
          << SpecForLog(metrics.url) << " to " << result.response;
  EndAttempt(std::move(result), std::move(metrics));
}

void UrlFetcherDownloader::EndAttemptUnstarted(int32_t error) {
  EndAttempt({.error = error},
             {.url = CurrentUrl(), .downloader = DownloaderKind::kUrlFetcher, .error = -1});
}

void UrlFetcherDownloader::EndAttempt(Result result, DownloadMetrics metrics) {
  const Attempt attempt = std::exchange(attempt_, Attempt());
  const bool failed = result.error != 0;
  const bool is_handled = !failed || IsServerErrorStatus(result.error);
  base::OnceClosure report = base::BindOnce(&UrlFetcherDownloader::OnDownloadComplete, this,
                                            is_handled, std::move(result), std::move(metrics));
  if (!failed || attempt.directory.empty()) return Post(std::move(report));
  base::ThreadPool::PostTaskAndReply(FROM_HERE, kFileTaskTraits,
                                     base::BindOnce(&DeleteDownloadDir, attempt.directory),
                                     std::move(report));
}

void UrlFetcherDownloader::Cancel() {
  cancelled_ = true;
  if (attempt_.cancel_fetch) std::move(attempt_.cancel_fetch).Run();
}

}  // namespace update_client
