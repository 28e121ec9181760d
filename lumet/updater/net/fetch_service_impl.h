#ifndef LUMET_UPDATER_NET_FETCH_SERVICE_IMPL_H_
#define LUMET_UPDATER_NET_FETCH_SERVICE_IMPL_H_

#include <memory>

#include "lumet/updater/net/fetch_service.h"

namespace updater {

// Makes the requests in the network worker. A request is cancelled when this object is destroyed,
// or when it gets another request.
class FetchServiceImpl {
 public:
  using Interface = FetchService;

  void On(FetchService::PostRequest, const GURL& url, std::string body,
          platform::HttpHeaders headers, int64_t max_answer_size, platform::HttpSettings settings,
          ferry::PendingRemote<PostRequestObserver> observer);
  void On(FetchService::DownloadToFile, const GURL& url, base::File destination, int64_t max_size,
          platform::HttpSettings settings, ferry::PendingRemote<FileDownloadObserver> observer);

 private:
  std::unique_ptr<platform::HttpTransfer> transfer_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_NET_FETCH_SERVICE_IMPL_H_
