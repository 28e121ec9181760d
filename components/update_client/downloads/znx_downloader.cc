#include "components/update_client/downloads/znx_downloader.h"

#include <utility>

#include "base/core/trace_event.h"
#include "base/functional/callback_helpers.h"
#include "base/task/thread_pool.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/model/post.h"

namespace update_client {
namespace {

bool KeepIfHashMatches(const base::FilePath& file, const std::string& expected_hash) {
  if (VerifyFileSha256(file, expected_hash)) return true;
  DeleteFileAndEmptyParent(file);
  return false;
}

}  // namespace

ZnxDownloader::ZnxDownloader(base::scoped_refptr<ZnxDownloader> successor)
    : successor_(std::move(successor)) {}

ZnxDownloader::~ZnxDownloader() {
  const base::ScopedTraceSlice trace("update_client", "ZnxDownloader::~ZnxDownloader");
}

base::OnceClosure ZnxDownloader::StartDownload(std::vector<GURL> urls, std::string expected_hash,
                                               int64_t max_size, DownloadCallback callback) {
  const base::ScopedTraceSlice trace("update_client", "ZnxDownloader::StartDownload");
  if (urls.empty() || expected_hash.empty()) {
    const auto error = urls.empty() ? ZnxDownloaderError::kNoUrl : ZnxDownloaderError::kNoHash;
    Post(base::BindOnce(std::move(callback), Result{.error = ToCode(error)}));
    return base::DoNothing();
  }
  urls_ = std::move(urls);
  expected_hash_ = std::move(expected_hash);
  max_size_ = max_size;
  download_callback_ = std::move(callback);
  return DoStartDownload(CurrentUrl());
}

void ZnxDownloader::OnDownloadProgress(int64_t downloaded, int64_t total) {
  if (progress_callback_) progress_callback_.Run(downloaded, total);
}

void ZnxDownloader::OnDownloadComplete(bool is_handled, Result result, DownloadMetrics metrics) {
  const base::ScopedTraceSlice trace("update_client", "ZnxDownloader::OnDownloadComplete");
  progress_callback_ = nullptr;
  if (result.error) return HandleDownloadError(is_handled, std::move(result), std::move(metrics));

  CHECK(is_handled && !metrics.error);
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, kFileTaskTraits,
      base::BindOnce(&KeepIfHashMatches, result.response, expected_hash_),
      base::BindOnce(&ZnxDownloader::OnHashChecked, this, result, std::move(metrics)));
}

void ZnxDownloader::OnHashChecked(Result result, DownloadMetrics metrics, bool matches) {
  if (!matches) {
    result.response = base::FilePath();
    result.error = metrics.error = ToCode(ZnxDownloaderError::kBadHash);
    return HandleDownloadError(/*is_handled=*/true, std::move(result), std::move(metrics));
  }
  download_metrics_.push_back(std::move(metrics));
  Post(base::BindOnce(std::move(download_callback_), std::move(result)));
}

void ZnxDownloader::HandleDownloadError(bool is_handled, Result result, DownloadMetrics metrics) {
  const base::ScopedTraceSlice trace("update_client", "ZnxDownloader::HandleDownloadError");
  CHECK(result.error && result.response.empty() && metrics.error);
  download_metrics_.push_back(std::move(metrics));

  if (is_handled)
    urls_.erase(urls_.begin() + static_cast<ptrdiff_t>(current_url_));
  else
    ++current_url_;

  if (current_url_ < urls_.size())
    DoStartDownload(CurrentUrl());
  else if (successor_ && !urls_.empty())
    successor_->StartDownload(urls_, expected_hash_, max_size_, std::move(download_callback_));
  else
    Post(base::BindOnce(std::move(download_callback_), std::move(result)));
}

std::vector<ZnxDownloader::DownloadMetrics> ZnxDownloader::GetDownloadMetrics() const {
  std::vector<DownloadMetrics> all;
  for (const ZnxDownloader* link = this; link; link = link->successor_.get())
    all.insert(all.end(), link->download_metrics_.begin(), link->download_metrics_.end());
  return all;
}

}  // namespace update_client
