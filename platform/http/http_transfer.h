#ifndef PLATFORM_HTTP_HTTP_TRANSFER_H_
#define PLATFORM_HTTP_HTTP_TRANSFER_H_

#include <stdint.h>

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/core/scoped_fd.h"
#include "base/core/time_delta.h"
#include "base/functional/callback.h"

// Sends HTTP requests. Neither the servers nor the URLs are trusted, so these rules always apply:
//
//   schemes    "http" and "https" only, also after a redirect
//   redirects  at most 10; a POST stays a POST and is never redirected from "https" to "http"
//   TLS        1.2 or later; the certificate chain and the host name are always checked
//   time       limited by `HttpTimeouts`
//   size       limited by `max_body_size`; compressed responses are never requested
//
// All transfers of a process share their connections and one thread, which starts with the first
// transfer.
namespace platform {

// A network error is -1000 minus libcurl's error code. These are the errors that have a name here:
inline constexpr int kHttpErrorUnsupportedScheme = -1001;
inline constexpr int kHttpErrorMalformedUrl = -1003;
inline constexpr int kHttpErrorCannotConnect = -1007;
inline constexpr int kHttpErrorCutOff = -1018;
inline constexpr int kHttpErrorCannotWrite = -1023;
inline constexpr int kHttpErrorTimedOut = -1028;
inline constexpr int kHttpErrorCancelled = -1042;
inline constexpr int kHttpErrorBadRequest = -1043;
inline constexpr int kHttpErrorTooManyRedirects = -1047;
inline constexpr int kHttpErrorUntrustedServer = -1060;
inline constexpr int kHttpErrorTooLarge = -1063;

using HttpHeaders = std::map<std::string, std::string>;

struct HttpTimeouts {
  base::TimeDelta connect = base::Seconds(30);
  base::TimeDelta whole_post = base::Seconds(120);
  // A transfer times out if it has sent and received fewer than 500 bytes a second on average over
  // this period.
  base::TimeDelta slow_transfer = base::Seconds(60);
};

// Settings that a caller normally uses for all of its requests.
struct HttpSettings {
  // The proxy's URL. If empty, no proxy is used. If absent, environment variables such as
  // "https_proxy" decide.
  std::optional<std::string> proxy;
  // Certificates in PEM form. If not empty, only these are trusted, and not the machine's
  // certificate authorities.
  std::string authority_pem;
  HttpTimeouts timeouts;
};

struct HttpRequest {
  std::string url;
  std::optional<std::string> post_body;  // If absent, the request is a GET.
  HttpHeaders headers;                   // If one contains a line break, the request fails.
  int64_t max_body_size = 0;             // The limit for the response's body.
  // An open file to which the response's body is written, beginning at the current position. If
  // there is none, the body is returned in `HttpResult`.
  base::ScopedFD destination;
  HttpSettings settings;
};

struct HttpResult {
  int error = 0;  // 0 if a complete response has arrived, whatever its HTTP status.
  // The names are in lower case. If a header occurs several times, its values are joined with ", ".
  HttpHeaders headers;
  std::string body;       // Empty if the body was written to a file.
  int64_t body_size = 0;  // Also set if the body was written to a file.
};

// None of the callbacks may be null. They run on the sequence that has called `StartHttpTransfer`,
// and only after that function has returned.
struct HttpCallbacks {
  // Runs once, when all headers of the final response have arrived. Redirects don't count as a
  // response. `content_length` is -1 if it is unknown.
  base::OnceCallback<void(int status, int64_t content_length)> response_started;
  // Runs at most four times a second while the body arrives, and once at its end.
  base::RepeatingCallback<void(int64_t body_size)> progress;
  base::OnceCallback<void(HttpResult)> complete;  // Runs once, as the last callback.
};

// A request in progress. Destroying this object aborts the transfer, and no callback runs
// afterwards. It must be destroyed on the sequence that has started the transfer, and may be
// destroyed inside a callback.
class HttpTransfer {
 public:
  virtual ~HttpTransfer() = default;
};

[[nodiscard]] std::unique_ptr<HttpTransfer> StartHttpTransfer(HttpRequest request,
                                                              HttpCallbacks callbacks);

}  // namespace platform

#endif  // PLATFORM_HTTP_HTTP_TRANSFER_H_
