#ifndef COMPONENTS_UPDATE_CLIENT_DOWNLOADS_ZNX_DOWNLOADER_H_
#define COMPONENTS_UPDATE_CLIENT_DOWNLOADS_ZNX_DOWNLOADER_H_

#include <stddef.h>
#include <stdint.h>

#include <string>
#include <vector>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "url/gurl.h"

namespace update_client {

enum class DownloaderKind : int32_t {
  kNone = 0,
  kUrlFetcher = 1,
  kBits = 2,  // Of another platform.
  kBackgroundSession = 3,
};

// Fetches one file from the first of several addresses that has it, and checks its SHA-256.
//
// Downloaders form a chain. Each tries all addresses in their order; then its successor gets those
// for which another way of downloading may help. An address is not among them if it was "handled":
// its server answered with a status from 500 to 599, or with the wrong file.
//
// Serves one download, on one sequence, and keeps itself alive until that has ended.
class ZnxDownloader : public base::RefCountedThreadSafe<ZnxDownloader> {
 public:
  struct Result {
    // 0, a `ZnxDownloaderError`, an HTTP status or a network error.
    int32_t error = 0;
    int32_t extra_code1 = 0;
    // Empty after an error. The caller deletes the file, and its directory once that is empty.
    base::FilePath response = {};
  };

  // About one attempt: one address, tried by one downloader.
  struct DownloadMetrics {
    GURL url = {};
    DownloaderKind downloader = DownloaderKind::kNone;
    int32_t error = 0;
    int32_t extra_code1 = 0;
    int64_t downloaded_bytes = -1;
    int64_t total_bytes = -1;
    int64_t download_time_ms = 0;
  };

  using DownloadCallback = base::OnceCallback<void(Result)>;
  // The total is -1 when it isn't known.
  using ProgressCallback = base::RepeatingCallback<void(int64_t downloaded, int64_t total)>;

  // Hears of this downloader's first attempt only.
  void SetProgressCallback(ProgressCallback callback) { progress_callback_ = std::move(callback); }

  // `callback` is posted once: with the file, or with the error of the very last attempt. Nothing
  // larger than `max_size` is accepted. The closure cancels this downloader's attempts, if it can
  // do that, but not its successor's.
  base::OnceClosure StartDownload(std::vector<GURL> urls, std::string expected_hash,
                                  int64_t max_size, DownloadCallback callback);

  // The attempts of the whole chain, in the order in which they were made.
  std::vector<DownloadMetrics> GetDownloadMetrics() const;

  // Empty once all have been tried.
  GURL CurrentUrl() const { return current_url_ < urls_.size() ? urls_[current_url_] : GURL(); }

 protected:
  friend class base::RefCountedThreadSafe<ZnxDownloader>;

  explicit ZnxDownloader(base::scoped_refptr<ZnxDownloader> successor);
  virtual ~ZnxDownloader();

  int64_t max_size() const { return max_size_; }

  // Makes one attempt, which ends in a later task with `OnDownloadComplete`. The closure cancels.
  virtual base::OnceClosure DoStartDownload(const GURL& url) = 0;
  void OnDownloadProgress(int64_t downloaded, int64_t total);
  // A success counts as handled. Result and metrics agree on whether it is one.
  void OnDownloadComplete(bool is_handled, Result result, DownloadMetrics metrics);

 private:
  void OnHashChecked(Result result, DownloadMetrics metrics, bool matches);
  void HandleDownloadError(bool is_handled, Result result, DownloadMetrics metrics);

  const base::scoped_refptr<ZnxDownloader> successor_;
  std::vector<GURL> urls_;
  size_t current_url_ = 0;
  std::string expected_hash_;
  int64_t max_size_ = 0;
  DownloadCallback download_callback_;
  ProgressCallback progress_callback_;
  std::vector<DownloadMetrics> download_metrics_;
};

constexpr bool IsServerErrorStatus(int32_t error) { return error >= 500 && error <= 599; }

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_DOWNLOADS_ZNX_DOWNLOADER_H_
