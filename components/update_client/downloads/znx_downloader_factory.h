#ifndef COMPONENTS_UPDATE_CLIENT_DOWNLOADS_ZNX_DOWNLOADER_FACTORY_H_
#define COMPONENTS_UPDATE_CLIENT_DOWNLOADS_ZNX_DOWNLOADER_FACTORY_H_

#include <optional>
#include <string>

#include "base/files/file_path.h"
#include "base/memory/ref_counted.h"

namespace update_client {

class NetworkFetcherFactory;
class ZnxDownloader;

// Makes a chain of downloaders for each download.
class ZnxDownloaderFactory : public base::RefCountedThreadSafe<ZnxDownloaderFactory> {
 public:
  // The chain belongs to the calling sequence. Its temporary directories have `name_prefix` in
  // their names. It ends with a downloader that uses network fetchers, and begins with the
  // background session if that is allowed and the factory has one.
  virtual base::scoped_refptr<ZnxDownloader> MakeZnxDownloader(const std::string& name_prefix,
                                                               bool background_allowed) const = 0;

 protected:
  friend class base::RefCountedThreadSafe<ZnxDownloaderFactory>;
  virtual ~ZnxDownloaderFactory() = default;
};

// With a directory the factory has a background session, which keeps its downloads there.
base::scoped_refptr<ZnxDownloaderFactory> MakeZnxDownloaderFactory(
    base::scoped_refptr<NetworkFetcherFactory> fetcher_factory,
    std::optional<base::FilePath> background_cache_directory = std::nullopt);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_DOWNLOADS_ZNX_DOWNLOADER_FACTORY_H_
