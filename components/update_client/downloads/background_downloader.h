#ifndef COMPONENTS_UPDATE_CLIENT_DOWNLOADS_BACKGROUND_DOWNLOADER_H_
#define COMPONENTS_UPDATE_CLIENT_DOWNLOADS_BACKGROUND_DOWNLOADER_H_

#include <stdint.h>

#include <map>
#include <optional>
#include <string>

#include "base/files/file_path.h"
#include "base/memory/ref_counted.h"
#include "base/task/sequence_bound.h"
#include "base/time/clock.h"
#include "base/timer/timer.h"
#include "components/update_client/downloads/znx_downloader.h"
#include "platform/http/download_session.h"

// Downloads that a later process continues if the current process ends. Finished files stay in a
// cache directory for two days, where later processes find them by their URL. These downloads
// report no progress and can't be cancelled. They succeed whatever the HTTP status is: if the
// response isn't the wanted file, its hash will be wrong.
namespace update_client {

// Returns eight hexadecimal digits, which are computed from the URL.
std::string CacheFileNameForUrl(const GURL& url);

// Owns the download session and the cache directory. Must be used on a sequence that may block.
class BackgroundDownloaderSharedSessionImpl final : private platform::DownloadSession::Delegate {
 public:
  struct Outcome {
    bool is_handled = false;
    ZnxDownloader::Result result;
    ZnxDownloader::DownloadMetrics metrics;
  };
  using Callback = base::OnceCallback<void(Outcome)>;

  // The session stores its tasks in the subdirectory `session_identifier` of `download_cache`.
  // `clock` must outlive this object.
  BackgroundDownloaderSharedSessionImpl(
      base::FilePath download_cache, const std::string& session_identifier,
      const base::Clock* clock = base::DefaultClock::GetInstance());
  ~BackgroundDownloaderSharedSessionImpl();

  // Returns the file from the cache, waits for the task that already downloads it, or starts a
  // task. Fails if there are already ten tasks, or if another caller waits for the same URL.
  // `callback` may run during the call.
  void DoStartDownload(const GURL& url, int64_t max_size, Callback callback);

  // Cancels all tasks. Later downloads fail.
  void InvalidateAndCancel();

  // Deletes cached files that are more than two days old, and cancels tasks that have made no
  // progress for 15 minutes. A timer also calls this every five minutes.
  void StartPeriodicTasks();

 private:
  std::optional<Outcome> HandleCachedDownload(const GURL& url);
  void OnTaskProgress(const std::string& url) override;
  void OnTaskEnded(const platform::DownloadSession::Outcome& task) override;
  ZnxDownloader::Result MoveIntoCache(const GURL& url, const base::FilePath& file) const;
  void DeleteExpiredCacheFile(const base::FilePath& file) const;
  void CancelStalledDownloads();

  const base::FilePath download_cache_;
  const base::Clock& clock_;
  // The keys of these three maps are URLs, in the escaped form that the session uses.
  std::map<std::string, Callback> pending_;
  std::map<std::string, Outcome> results_;  // Finished downloads that no caller has asked for yet.
  std::map<std::string, base::Time> last_progress_;
  std::optional<platform::DownloadSession> session_;
  base::RepeatingTimer periodic_timer_;
};

// Gives all downloaders of a factory access to one `BackgroundDownloaderSharedSessionImpl`, which
// runs on another sequence. Thread-safe.
class BackgroundDownloaderSharedSession
    : public base::RefCountedThreadSafe<BackgroundDownloaderSharedSession> {
 public:
  using Impl = BackgroundDownloaderSharedSessionImpl;

  BackgroundDownloaderSharedSession(base::scoped_refptr<base::SequencedTaskRunner> runner,
                                    const base::FilePath& download_cache,
                                    const std::string& session_identifier);

  // `callback` runs later, on the calling sequence.
  void DoStartDownload(const GURL& url, int64_t max_size, Impl::Callback callback);
  void InvalidateAndCancel();

 private:
  friend class base::RefCountedThreadSafe<BackgroundDownloaderSharedSession>;
  ~BackgroundDownloaderSharedSession();

  base::SequenceBound<Impl> impl_;
};

class BackgroundDownloader final : public ZnxDownloader {
 public:
  BackgroundDownloader(base::scoped_refptr<ZnxDownloader> successor,
                       base::scoped_refptr<BackgroundDownloaderSharedSession> session);

 private:
  ~BackgroundDownloader() override;

  base::OnceClosure DoStartDownload(const GURL& url) override;
  void OnSessionDone(BackgroundDownloaderSharedSessionImpl::Outcome outcome);

  const base::scoped_refptr<BackgroundDownloaderSharedSession> session_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_DOWNLOADS_BACKGROUND_DOWNLOADER_H_
