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

// How a post has ended.
struct PostRequestResult {
  std::optional<std::string> body;  // Absent after a network error.
  int net_error = 0;
  // The values of the response's headers, empty where there is none.
  std::string etag;
  std::string cup_server_proof;
  std::string set_cookie;
  int64_t retry_after_sec = -1;  // "X-Retry-After"; -1 unless it is a plain number.
};

// Makes one request over "http" or "https": a post or a download.
//
// The callbacks, none of which may be null, are posted to the sequence that made the request:
//
//   response started  once, for the last response of a chain of redirects; not at all if none came
//   progress          at most four times a second, and once at the end of a response
//   completion        once and last; with the network error 0 only after a response has started
//
// Any status is a response and no network error. Network errors lie below -1000, so they can't be
// taken for a status or for a code of the engine. Every request ends by itself: there are limits
// for connecting, for a whole post, for slow transfers and for sizes.
//
// A fetcher may be destroyed at any time, also inside its own callbacks. That ends the request, and
// no callback runs any more.
class NetworkFetcher {
 public:
  // The content length is -1 when it isn't known.
  using ResponseStartedCallback = base::OnceCallback<void(int status, int64_t content_length)>;
  using ProgressCallback = base::RepeatingCallback<void(int64_t bytes_so_far)>;
  using PostRequestCompleteCallback = base::OnceCallback<void(PostRequestResult)>;
  using DownloadToFileCompleteCallback =
      base::OnceCallback<void(int net_error, int64_t bytes_written)>;

  virtual ~NetworkFetcher() = default;

  // An answer of more than 16 MiB is a network error, and so is a line break in a header.
  virtual void PostRequest(const GURL& url, const std::string& body,
                           const std::string& content_type, const RequestHeaders& extra_headers,
                           ResponseStartedCallback response_started, ProgressCallback progress,
                           PostRequestCompleteCallback complete) = 0;

  // Writes the response's body, whatever its status, to `path`, in place of the file there. More
  // than `max_size` bytes are a network error, and so is a file that can't be written. What a
  // failure leaves behind is the caller's to delete.
  //
  // The closure cancels: the transfer ends at once and, unless it has run already, the completion
  // gets a network error. It is run on this sequence, also after the fetcher is gone, or never.
  virtual base::OnceClosure DownloadToFile(const GURL& url, const base::FilePath& path,
                                           int64_t max_size,
                                           ResponseStartedCallback response_started,
                                           ProgressCallback progress,
                                           DownloadToFileCompleteCallback complete) = 0;
};

// May be used on any sequence.
class NetworkFetcherFactory : public base::RefCountedThreadSafe<NetworkFetcherFactory> {
 public:
  // Null when there can be none.
  virtual std::unique_ptr<NetworkFetcher> Create() const = 0;

 protected:
  friend class base::RefCountedThreadSafe<NetworkFetcherFactory>;
  virtual ~NetworkFetcherFactory() = default;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_NET_NETWORK_FETCHER_H_
