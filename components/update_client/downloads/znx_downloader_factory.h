#ifndef COMPONENTS_UPDATE_CLIENT_DOWNLOADS_ZNX_DOWNLOADER_FACTORY_H_
#define COMPONENTS_UPDATE_CLIENT_DOWNLOADS_ZNX_DOWNLOADER_FACTORY_H_

#include <optional>
#include <string>

#include "base/files/file_path.h"
#include "base/memory/ref_counted.h"

namespace update_client {

class NetworkFetcherFactory;
class ZnxDownloader;

// Creates a chain of downloaders for each download.
class ZnxDownloaderFactory : public base::RefCountedThreadSafe<ZnxDownloaderFactory> {
 public:
  // Creates a chain that must be used on the calling sequence. The last downloader in it uses
  // network fetchers. If `background_allowed` is true and the factory has a background session, the
  // first downloader uses that session. The names of temporary directories contain `name_prefix`.
  virtual base::scoped_refptr<ZnxDownloader> MakeZnxDownloader(const std::string& name_prefix,
                                                               bool background_allowed) const = 0;

 protected:
  friend class base::RefCountedThreadSafe<ZnxDownloaderFactory>;
  virtual ~ZnxDownloaderFactory() = default;
};

// Creates a factory. If there is a `background_cache_directory`, the factory has a background
// session, which stores its downloads there.
base::scoped_refptr<ZnxDownloaderFactory> MakeZnxDownloaderFactory(
    base::scoped_refptr<NetworkFetcherFactory> fetcher_factory,
    std::optional<base::FilePath> background_cache_directory = std::nullopt);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_DOWNLOADS_ZNX_DOWNLOADER_FACTORY_H_
