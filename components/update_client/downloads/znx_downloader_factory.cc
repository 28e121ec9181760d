#include "components/update_client/downloads/znx_downloader_factory.h"

#include <utility>

#include "base/task/thread_pool.h"
#include "components/update_client/downloads/background_downloader.h"
#include "components/update_client/downloads/url_fetcher_downloader.h"

namespace update_client {
namespace {

class ZnxDownloaderFactoryImpl final : public ZnxDownloaderFactory {
 public:
  ZnxDownloaderFactoryImpl(base::scoped_refptr<NetworkFetcherFactory> fetcher_factory,
                           base::scoped_refptr<BackgroundDownloaderSharedSession> session)
      : fetcher_factory_(std::move(fetcher_factory)), session_(std::move(session)) {}

  base::scoped_refptr<ZnxDownloader> MakeZnxDownloader(const std::string& name_prefix,
                                                       bool background_allowed) const override {
    base::scoped_refptr<ZnxDownloader> last =
        base::MakeRefCounted<UrlFetcherDownloader>(nullptr, fetcher_factory_, name_prefix);
    if (!background_allowed || !session_) return last;
    return base::MakeRefCounted<BackgroundDownloader>(std::move(last), session_);
  }

 private:
  const base::scoped_refptr<NetworkFetcherFactory> fetcher_factory_;
  const base::scoped_refptr<BackgroundDownloaderSharedSession> session_;  // May be null.
};

}  // namespace

base::scoped_refptr<ZnxDownloaderFactory> MakeZnxDownloaderFactory(
    base::scoped_refptr<NetworkFetcherFactory> fetcher_factory,
    std::optional<base::FilePath> background_cache_directory) {
  base::scoped_refptr<BackgroundDownloaderSharedSession> session;
  if (background_cache_directory) {
    session = base::MakeRefCounted<BackgroundDownloaderSharedSession>(
        base::ThreadPool::CreateSequencedTaskRunner(
            {base::MayBlock(), base::TaskPriority::kBestEffort,
             base::TaskShutdownBehavior::kContinueOnShutdown}),
        *background_cache_directory, "ZnxDownloader");
  }
  return base::MakeRefCounted<ZnxDownloaderFactoryImpl>(std::move(fetcher_factory),
                                                        std::move(session));
}

}  // namespace update_client
