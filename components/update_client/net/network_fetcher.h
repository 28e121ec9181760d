#ifndef COMPONENTS_UPDATE_CLIENT_NET_NETWORK_FETCHER_H_
#define COMPONENTS_UPDATE_CLIENT_NET_NETWORK_FETCHER_H_

#include <stdint.h>

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "url/gurl.h"

namespace update_client {

using RequestHeaders = std::map<std::string, std::string>;

// The result of `NetworkFetcher::PostRequest`.
struct PostRequestResult {
  std::optional<std::string> body;  // std::nullopt after a network error.
  int net_error = 0;
  // The values of three headers of the response. Empty if the response doesn't have the header.
  std::string etag;
  std::string cup_server_proof;
  std::string set_cookie;
  int64_t retry_after_sec = -1;  // The header "X-Retry-After", or -1 if it isn't a plain number.
};

// Makes one request over HTTP or HTTPS: a POST request or a download.
//
// The callbacks must not be null. They are posted to the sequence that made the request:
//
//   response started  once, when the final response after all redirects begins, if there is one
//   progress          at most four times a second, and once at the end of a response
//   completion        once, after the others; never with the error 0 if no response has started
//
// An HTTP status such as 404 isn't a network error. Network errors are below -1000, so that they
// differ from HTTP statuses and from the engine's own error codes. Every request ends by itself,
// since there are limits for the time to connect, the time of a whole POST request, slow transfers
// and sizes.
//
// A fetcher may be destroyed at any time, also within its own callbacks. This cancels the request,
// and no callback runs any more.
class NetworkFetcher {
 public:
  // `content_length` is -1 if it isn't known.
  using ResponseStartedCallback = base::OnceCallback<void(int status, int64_t content_length)>;
  using ProgressCallback = base::RepeatingCallback<void(int64_t bytes_so_far)>;
  using PostRequestCompleteCallback = base::OnceCallback<void(PostRequestResult)>;
  using DownloadToFileCompleteCallback =
      base::OnceCallback<void(int net_error, int64_t bytes_written)>;

  virtual ~NetworkFetcher() = default;

  // Sends `body` to the server. Fails with a network error if the response has more than 16 MiB, or
  // if one of `extra_headers` contains a line break.
  virtual void PostRequest(const GURL& url, const std::string& body,
                           const std::string& content_type, const RequestHeaders& extra_headers,
                           ResponseStartedCallback response_started, ProgressCallback progress,
                           PostRequestCompleteCallback complete) = 0;

  // Writes the body of the response to `path`, whatever its HTTP status is, and replaces an
  // existing file. Fails with a network error if the body has more than `max_size` bytes or the
  // file can't be written. After a failure, the caller must delete the incomplete file.
  //
  // The returned closure cancels the download: the transfer ends immediately, and the completion
  // callback gets a network error unless it has already run. The closure must be run on the
  // sequence that has called this function. It may be run after the fetcher was destroyed, and
  // needn't be run at all.
  virtual base::OnceClosure DownloadToFile(const GURL& url, const base::FilePath& path,
                                           int64_t max_size,
                                           ResponseStartedCallback response_started,
                                           ProgressCallback progress,
                                           DownloadToFileCompleteCallback complete) = 0;
};

// Thread-safe.
class NetworkFetcherFactory : public base::RefCountedThreadSafe<NetworkFetcherFactory> {
 public:
  // Returns null if no fetcher can be created.
  virtual std::unique_ptr<NetworkFetcher> Create() const = 0;

 protected:
  friend class base::RefCountedThreadSafe<NetworkFetcherFactory>;
  virtual ~NetworkFetcherFactory() = default;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_NET_NETWORK_FETCHER_H_
