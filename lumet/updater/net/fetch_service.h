#ifndef LUMET_UPDATER_NET_FETCH_SERVICE_H_
#define LUMET_UPDATER_NET_FETCH_SERVICE_H_

#include <stdint.h>

#include <string>

#include "ferry/public/wire/base_types.h"
#include "ferry/public/wire/interface.h"
#include "ferry/public/wire/url_type.h"
#include "platform/http/http_transfer.h"

// The IPC interface between the updater and its network worker, a child process that makes one HTTP
// request. The updater cancels the request by closing the message pipe. The observers have the
// methods of `platform::HttpCallbacks`.

template <>
struct ferry::Record<platform::HttpTimeouts>
    : Fields<&platform::HttpTimeouts::connect, &platform::HttpTimeouts::whole_post,
             &platform::HttpTimeouts::slow_transfer> {};

template <>
struct ferry::Record<platform::HttpSettings>
    : Fields<&platform::HttpSettings::proxy, &platform::HttpSettings::authority_pem,
             &platform::HttpSettings::timeouts> {};

template <>
struct ferry::Record<platform::HttpResult>
    : Fields<&platform::HttpResult::error, &platform::HttpResult::headers,
             &platform::HttpResult::body, &platform::HttpResult::body_size> {};

namespace updater {

// Fails to compile when one of these structures gets a new member. To mend that, first add the new
// member to the lists above, so that it is sent to the worker, and then name it here.
inline void NameAllMembers(platform::HttpSettings& settings, platform::HttpResult& result) {
  [[maybe_unused]] auto& [proxy, authority_pem, timeouts] = settings;
  [[maybe_unused]] auto& [connect, whole_post, slow_transfer] = timeouts;
  [[maybe_unused]] auto& [error, headers, body, body_size] = result;
}

struct FetchObserverMethods {
  using OnResponseStarted =
      ferry::Method<0, "OnResponseStarted", void(int32_t status, int64_t content_length)>;
  using OnProgress = ferry::Method<1, "OnProgress", void(int64_t body_size)>;
  using OnComplete = ferry::Method<2, "OnComplete", void(platform::HttpResult)>;
  using All = ferry::Methods<OnResponseStarted, OnProgress, OnComplete>;
};

struct PostRequestObserver : FetchObserverMethods {
  static constexpr char kName[] = "updater.idl.PostRequestObserver";
};

struct FileDownloadObserver : FetchObserverMethods {
  static constexpr char kName[] = "updater.idl.FileDownloadObserver";
};

struct FetchService {
  static constexpr char kName[] = "updater.idl.FetchService";
  using PostRequest =
      ferry::Method<0, "PostRequest",
                    void(GURL url, std::string body, platform::HttpHeaders, int64_t max_answer_size,
                         platform::HttpSettings, ferry::PendingRemote<PostRequestObserver>)>;
  using DownloadToFile =
      ferry::Method<1, "DownloadToFile",
                    void(GURL url, base::File destination, int64_t max_size, platform::HttpSettings,
                         ferry::PendingRemote<FileDownloadObserver>)>;
  using All = ferry::Methods<PostRequest, DownloadToFile>;
};

}  // namespace updater

#endif  // LUMET_UPDATER_NET_FETCH_SERVICE_H_
