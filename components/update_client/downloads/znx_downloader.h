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
  kBits = 2,  // Only on another platform.
  kBackgroundSession = 3,
};

// Downloads one file from the first of several addresses that has it, and verifies its SHA-256.
//
// Downloaders form a chain. Each one tries all addresses in their order. If none succeeds, the next
// downloader in the chain, the successor, tries again with another way of downloading. It skips an
// address if the server there has returned a status from 500 to 599 or the wrong file, because
// another way of downloading wouldn't help. Such an address counts as handled.
//
// Each object downloads one file, on a single sequence, and keeps itself alive until it has
// finished.
class ZnxDownloader : public base::RefCountedThreadSafe<ZnxDownloader> {
 public:
  struct Result {
    // 0 if the download has succeeded. Otherwise a `ZnxDownloaderError`, an HTTP status or a
    // network error.
    int32_t error = 0;
    int32_t extra_code1 = 0;
    // The downloaded file, or empty after an error. The caller must delete the file, and then also
    // its directory if that is empty.
    base::FilePath response = {};
  };

  // Describes one attempt: one address that one downloader has tried.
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
  // `total` is -1 if it isn't known.
  using ProgressCallback = base::RepeatingCallback<void(int64_t downloaded, int64_t total)>;

  // Sets a callback for the progress of this downloader's first attempt. Later attempts don't
  // report progress.
  void SetProgressCallback(ProgressCallback callback) { progress_callback_ = std::move(callback); }

  // Starts the download. `callback` is posted once, with the file or with the error of the last
  // attempt. A file with more than `max_size` bytes is an error. The returned closure cancels this
  // downloader's attempts if the downloader supports that, but not those of its successors.
  base::OnceClosure StartDownload(std::vector<GURL> urls, std::string expected_hash,
                                  int64_t max_size, DownloadCallback callback);

  // Returns the attempts of the whole chain, in the order in which they were made.
  std::vector<DownloadMetrics> GetDownloadMetrics() const;

  // Returns an empty URL once all addresses have been tried.
  GURL CurrentUrl() const { return current_url_ < urls_.size() ? urls_[current_url_] : GURL(); }

 protected:
  friend class base::RefCountedThreadSafe<ZnxDownloader>;

  explicit ZnxDownloader(base::scoped_refptr<ZnxDownloader> successor);
  virtual ~ZnxDownloader();

  int64_t max_size() const { return max_size_; }

  // Starts one attempt. The attempt must end with a call of `OnDownloadComplete` in a later task.
  // The returned closure cancels it.
  virtual base::OnceClosure DoStartDownload(const GURL& url) = 0;
  void OnDownloadProgress(int64_t downloaded, int64_t total);
  // Ends an attempt. `is_handled` must be true if the attempt has succeeded or if another way of
  // downloading wouldn't help. `result` and `metrics` must both have an error or both have none.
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
