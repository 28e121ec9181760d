#include <errno.h>

#include <optional>
#include <string_view>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/scoped_temp_dir.h"
#include "base/task/thread_pool.h"
#include "components/update_client/downloads/znx_downloader.h"
#include "components/update_client/downloads/znx_downloader_factory.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/model/cancellation.h"
#include "components/update_client/model/histograms.h"
#include "components/update_client/model/post.h"
#include "components/update_client/pipeline/operations.h"

namespace update_client {
namespace {

constexpr int64_t kMinBackgroundSize = 10'000'000;

// Returns the free space for temporary files. Returns 0 if the disk is too full even for a
// directory, and std::nullopt if the directory can't be created for another reason.
std::optional<int64_t> MeasureTempSpace(const AvailableSpaceQuery& query) {
  base::ScopedTempDir directory;
  if (directory.CreateUniqueTempDir()) return query.Run(directory.GetPath());
  if (IsLackOfRoom(errno)) return 0;
  PLOG(ERROR) << "Cannot create a folder for the download";
  return std::nullopt;
}

std::string_view DownloaderName(DownloaderKind kind) {
  switch (kind) {
    case DownloaderKind::kUrlFetcher:
      return "direct";
    case DownloaderKind::kBits:
      return "bits";
    case DownloaderKind::kBackgroundSession:
      return "nsurlsession_background";
    case DownloaderKind::kNone:
      break;
  }
  return "unknown";
}

base::Value::Dict MakeDownloadEvent(const ZnxDownloader::DownloadMetrics& attempt) {
  base::Value::Dict event = MakeEvent(EventType::kDownload, !attempt.error,
                                      {.code = attempt.error, .extra = attempt.extra_code1});
  event.Set("downloader", DownloaderName(attempt.downloader));
  event.Set("url", attempt.url.spec());
  const std::pair<const char*, int64_t> numbers[] = {
      {"total", attempt.total_bytes},
      {"downloaded", attempt.downloaded_bytes},
      {"download_time_ms", attempt.download_time_ms}};
  for (const auto& [key, number] : numbers) {
    // Leaves out unknown numbers, which are negative, and numbers from 2^53 on, which a double
    // can't always hold exactly.
    if (number >= 0 && number < int64_t{1} << 53) event.Set(key, static_cast<double>(number));
  }
  return event;
}

class Download : public base::RefCounted<Download> {
 public:
  Download(const OperationContext& context, const OperationResult& step, OperationCallback done)
      : context_(context), step_(step), done_(std::move(done)) {}

  base::OnceClosure Start() {
    context_.track_state.Run(ComponentStatus::kDownloading);
    context_.download_progress.Run(-1, -1);
    base::ThreadPool::PostTaskAndReplyWithResult(
        FROM_HERE, kFileTaskTraits, base::BindOnce(&MeasureTempSpace, context_.get_available_space),
        base::BindOnce(&Download::HandleAvailableSpace, this));
    return base::BindOnce(&Cancellation::Cancel, cancellation_);
  }

 private:
  friend class base::RefCounted<Download>;
  ~Download() = default;

  void HandleAvailableSpace(std::optional<int64_t> available) {
    if (!available) return Finish(Categorize(ZnxDownloaderError::kNoDownloadDirectory));
    if (step_.size >= *available / 2) {
      VLOG(1) << "available_bytes: " << *available << ", download size: " << step_.size;
      return Finish(Categorize(ZnxDownloaderError::kDiskFull));
    }
    Configurator& config = *context_.config;
    const bool background_allowed = step_.size >= kMinBackgroundSize && !context_.is_foreground &&
                                    config.BackgroundDownloadsEnabled();
    downloader_ =
        config.DownloaderFactory()->MakeZnxDownloader(config.ProductId(), background_allowed);
    downloader_->SetProgressCallback(
        base::BindRepeating([report = context_.download_progress, size = step_.size](
                                int64_t downloaded, int64_t) { report.Run(downloaded, size); }));
    cancellation_->OnCancel(
        downloader_->StartDownload(step_.urls, step_.sha256_out, step_.size,
                                   base::BindOnce(&Download::DownloadComplete, this)));
  }

  void DownloadComplete(ZnxDownloader::Result result) {
    cancellation_->Clear();
    for (const ZnxDownloader::DownloadMetrics& attempt : downloader_->GetDownloadMetrics()) {
      context_.add_event.Run(MakeDownloadEvent(attempt));
      if (!attempt.error)
        RecordDownloadTime(base::Milliseconds(attempt.download_time_ms), context_.app_id);
    }
    if (cancellation_->IsCancelled()) return FinishCancelled(result.response);
    if (!result.error) return Finish(result.response);
    CHECK(result.response.empty());
    Finish(CategorizedError{ErrorCategory::kDownload, result.error, result.extra_code1});
  }

  // The transfer may have finished before it could be cancelled. Its file is deleted then.
  void FinishCancelled(const base::FilePath& file) {
    const CategorizedError cancelled = Categorize(ServiceError::kCancelled);
    if (file.empty()) return Finish(cancelled);
    base::ThreadPool::PostTaskAndReply(FROM_HERE, kFileTaskTraits,
                                       base::BindOnce([file] { DeleteFileAndEmptyParent(file); }),
                                       base::BindOnce(&Download::Finish, this, cancelled));
  }

  void Finish(OperationOutcome outcome) {
    Post(base::BindOnce(std::move(done_), std::move(outcome)));
  }

  const OperationContext& context_;
  const OperationResult& step_;
  OperationCallback done_;
  const base::scoped_refptr<Cancellation> cancellation_ = base::MakeRefCounted<Cancellation>();
  base::scoped_refptr<ZnxDownloader> downloader_;
};

}  // namespace

base::OnceClosure DownloadOperation(const OperationContext& context, const OperationResult& step,
                                    const base::FilePath& input, OperationCallback done) {
  return base::MakeRefCounted<Download>(context, step, std::move(done))->Start();
}

}  // namespace update_client
