#include "components/update_client/downloads/znx_downloader_factory.h"

#include <utility>

#include "components/update_client/downloads/url_fetcher_downloader.h"

namespace update_client {
namespace {

class ZnxDownloaderFactoryImpl final : public ZnxDownloaderFactory {
 public:
  explicit ZnxDownloaderFactoryImpl(base::scoped_refptr<NetworkFetcherFactory> fetcher_factory)
      : fetcher_factory_(std::move(fetcher_factory)) {}

  base::scoped_refptr<ZnxDownloader> MakeZnxDownloader(const std::string& name_prefix,
                                                       bool background_allowed) const override {
    return base::MakeRefCounted<UrlFetcherDownloader>(nullptr, fetcher_factory_, name_prefix);
  }

 private:
  const base::scoped_refptr<NetworkFetcherFactory> fetcher_factory_;
};

}  // namespace

base::scoped_refptr<ZnxDownloaderFactory> MakeZnxDownloaderFactory(
    base::scoped_refptr<NetworkFetcherFactory> fetcher_factory,
    std::optional<base::FilePath> background_cache_directory) {
  return base::MakeRefCounted<ZnxDownloaderFactoryImpl>(std::move(fetcher_factory));
}

}  // namespace update_client
