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

// Downloads that a later process can finish and pick up. Finished files wait in a cache directory,
// named after their address, for two days. These downloads report no progress, can't be cancelled,
// and count as a success whatever the server's status: a wrong file is caught by its hash.
namespace update_client {

// Eight hexadecimal digits.
std::string CacheFileNameForUrl(const GURL& url);

// Owns the session and the cache directory. Lives on a sequence that may block.
class BackgroundDownloaderSharedSessionImpl final : private platform::DownloadSession::Delegate {
 public:
  struct Outcome {
    bool is_handled = false;
    ZnxDownloader::Result result;
    ZnxDownloader::DownloadMetrics metrics;
  };
  using Callback = base::OnceCallback<void(Outcome)>;

  // The session keeps its tasks in the cache's folder `session_identifier`. The clock lives longer.
  BackgroundDownloaderSharedSessionImpl(
      base::FilePath download_cache, const std::string& session_identifier,
      const base::Clock* clock = base::DefaultClock::GetInstance());
  ~BackgroundDownloaderSharedSessionImpl();

  // Answers from the cache, joins the address's task or starts one, unless there are ten.
  // `callback` may run during the call. One caller at a time can wait for an address.
  void DoStartDownload(const GURL& url, int64_t max_size, Callback callback);

  // Cancels all tasks, and refuses downloads from now on.
  void InvalidateAndCancel();

  // Deletes old files, and cancels tasks that have stood still for a quarter of an hour. Runs by
  // itself every five minutes.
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
  // All by the address as the session has it.
  std::map<std::string, Callback> pending_;
  std::map<std::string, Outcome> results_;  // Of downloads that nobody has asked for yet.
  std::map<std::string, base::Time> last_progress_;
  std::optional<platform::DownloadSession> session_;
  base::RepeatingTimer periodic_timer_;
};

// The handle by which all downloaders of a factory reach that object, from any sequence.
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
