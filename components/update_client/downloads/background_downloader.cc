#include "components/update_client/downloads/background_downloader.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/functional/callback_helpers.h"
#include "base/hash/hash.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/task/bind_post_task.h"
#include "components/update_client/files/retry_file_operation.h"
#include "components/update_client/model/errors.h"

namespace update_client {
namespace {

using Impl = BackgroundDownloaderSharedSessionImpl;

constexpr base::TimeDelta kResourceTimeout = base::Days(3);
constexpr base::TimeDelta kPeriod = base::Minutes(5);
constexpr base::TimeDelta kMaxStall = base::Minutes(15);
constexpr base::TimeDelta kMaxCacheFileAge = base::Days(2);
constexpr size_t kMaxTasks = 10;

Impl::Outcome MakeOutcome(const GURL& url, ZnxDownloader::Result result, int64_t downloaded = -1,
                          int64_t total = -1, base::TimeDelta duration = base::TimeDelta()) {
  return {.is_handled = !result.error || IsServerErrorStatus(result.error),
          .result = result,
          .metrics = {.url = url,
                      .downloader = DownloaderKind::kBackgroundSession,
                      .error = result.error,
                      .downloaded_bytes = downloaded,
                      .total_bytes = total,
                      .download_time_ms = duration.InMilliseconds()}};
}

}  // namespace

std::string CacheFileNameForUrl(const GURL& url) {
  static_assert(std::endian::native == std::endian::little);
  const uint32_t hash = base::PersistentHash(base::AsByteSpan(url.spec()));
  return base::HexEncode(std::bit_cast<std::array<uint8_t, 4>>(hash));
}

Impl::BackgroundDownloaderSharedSessionImpl(base::FilePath download_cache,
                                            const std::string& session_identifier,
                                            const base::Clock* clock)
    : download_cache_(std::move(download_cache)), clock_(*clock) {
  session_.emplace(download_cache_.Append(session_identifier), kResourceTimeout,
                   static_cast<Delegate&>(*this));
  periodic_timer_.Start(FROM_HERE, kPeriod,
                        base::BindRepeating(&Impl::StartPeriodicTasks, base::Unretained(this)));
}

Impl::~BackgroundDownloaderSharedSessionImpl() = default;

void Impl::DoStartDownload(const GURL& given_url, int64_t max_size, Callback callback) {
  // The maps and the cache use the escaped form of the URL. A later process, which continues the
  // downloads, gets only this form from the session.
  const GURL url = EscapeForStrictReaders(given_url);
  const auto refuse = [&](ZnxDownloaderError error) {
    std::move(callback).Run(MakeOutcome(url, {.error = ToCode(error)}));
  };
  if (!session_) return refuse(ZnxDownloaderError::kNoSession);
  if (pending_.contains(url.spec())) return refuse(ZnxDownloaderError::kDuplicateDownload);
  if (std::optional<Outcome> cached = HandleCachedDownload(url))
    return std::move(callback).Run(std::move(*cached));

  const std::vector<std::string> tasks = session_->TaskUrls();
  if (std::ranges::find(tasks, url.spec()) == tasks.end()) {
    if (tasks.size() >= kMaxTasks) return refuse(ZnxDownloaderError::kTooManyTasks);
    if (!session_->StartTask(url.spec(), max_size))
      return refuse(ZnxDownloaderError::kCannotCreateCacheDirectory);
  }
  pending_.emplace(url.spec(), std::move(callback));
}

std::optional<Impl::Outcome> Impl::HandleCachedDownload(const GURL& url) {
  const auto stored = results_.extract(url.spec());
  const base::FilePath file = download_cache_.Append(CacheFileNameForUrl(url));
  if (!base::PathExists(file)) return std::nullopt;
  if (stored) return stored.mapped();

  const int64_t size = base::GetFileSize(file).value_or(-1);
  LOG_IF(ERROR, size < 0) << "Failed determine file size for " << file;
  return MakeOutcome(url, {.response = file}, size, size);
}

void Impl::OnTaskProgress(const std::string& url) { last_progress_[url] = clock_.Now(); }

void Impl::OnTaskEnded(const platform::DownloadSession::Outcome& task) {
  last_progress_.erase(task.url);
  const GURL url(task.url);
  Outcome outcome = MakeOutcome(
      url, task.error ? ZnxDownloader::Result{.error = task.error} : MoveIntoCache(url, task.file),
      task.received_bytes, task.expected_bytes, task.duration);
  if (const auto pending = pending_.extract(task.url))
    std::move(pending.mapped()).Run(std::move(outcome));
  else if (!outcome.result.error)
    results_[task.url] = std::move(outcome);
}

ZnxDownloader::Result Impl::MoveIntoCache(const GURL& url, const base::FilePath& file) const {
  if (!base::CreateDirectory(download_cache_)) {
    VLOG(1) << "Failed to create download cache directory at: " << download_cache_;
    return {.error = ToCode(ZnxDownloaderError::kCannotCreateCacheDirectory)};
  }
  const base::FilePath destination = download_cache_.Append(CacheFileNameForUrl(url));
  if (!base::Move(file, destination))
    return {.error = ToCode(ZnxDownloaderError::kCannotMoveDownload)};
  return {.response = destination};
}

void Impl::InvalidateAndCancel() {
  if (!session_) return;
  for (const std::string& url : session_->TaskUrls()) session_->CancelTask(url);
  session_.reset();
}

void Impl::StartPeriodicTasks() {
  base::FileEnumerator(download_cache_, /*recursive=*/false, base::FileEnumerator::FILES)
      .ForEach([this](const base::FilePath& file) { DeleteExpiredCacheFile(file); });
  if (session_) CancelStalledDownloads();
}

void Impl::DeleteExpiredCacheFile(const base::FilePath& file) const {
  base::File::Info info;
  if (base::GetFileInfo(file, &info) && clock_.Now() - info.creation_time > kMaxCacheFileAge)
    RetryFileOperation(&base::DeleteFile, file);
}

void Impl::CancelStalledDownloads() {
  const base::Time now = clock_.Now();
  for (const std::string& url : session_->TaskUrls()) {
    // Cancels tasks that have made no progress for `kMaxStall`. For a task without any progress,
    // this time begins when this function first sees the task.
    const base::Time last_progress = last_progress_.try_emplace(url, now).first->second;
    if (now - last_progress > kMaxStall) session_->CancelTask(url);
  }
}

BackgroundDownloaderSharedSession::BackgroundDownloaderSharedSession(
    base::scoped_refptr<base::SequencedTaskRunner> runner, const base::FilePath& download_cache,
    const std::string& session_identifier)
    : impl_(std::move(runner), download_cache, session_identifier) {}

BackgroundDownloaderSharedSession::~BackgroundDownloaderSharedSession() = default;

void BackgroundDownloaderSharedSession::DoStartDownload(const GURL& url, int64_t max_size,
                                                        Impl::Callback callback) {
  impl_.AsyncCall(FROM_HERE, &Impl::DoStartDownload, url, max_size,
                  base::BindPostTaskToCurrentDefault(std::move(callback)));
}

void BackgroundDownloaderSharedSession::InvalidateAndCancel() {
  impl_.AsyncCall(FROM_HERE, &Impl::InvalidateAndCancel);
}

BackgroundDownloader::BackgroundDownloader(
    base::scoped_refptr<ZnxDownloader> successor,
    base::scoped_refptr<BackgroundDownloaderSharedSession> session)
    : ZnxDownloader(std::move(successor)), session_(std::move(session)) {}

BackgroundDownloader::~BackgroundDownloader() = default;

base::OnceClosure BackgroundDownloader::DoStartDownload(const GURL& url) {
  session_->DoStartDownload(url, max_size(),
                            base::BindOnce(&BackgroundDownloader::OnSessionDone, this));
  return base::DoNothing();
}

void BackgroundDownloader::OnSessionDone(Impl::Outcome outcome) {
  OnDownloadComplete(outcome.is_handled, std::move(outcome.result), std::move(outcome.metrics));
}

}  // namespace update_client
