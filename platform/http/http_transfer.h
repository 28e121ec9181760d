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

// Requests to web servers, which may be hostile, as may the addresses:
//
//   schemes    "http" and "https" only, also after a redirect
//   redirects  at most 10; a post stays a post and never goes from "https" to "http"
//   TLS        1.2 or later, with chain and host name checked; nothing switches that off
//   time       see `HttpTimeouts`
//   size       counted as the bytes arrive; no content encoding is asked for
//
// All transfers of a process share one thread, which starts with the first, and their connections.
namespace platform {

// Network errors are -1000 minus the code of the library that does the work. Those with a name:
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
  // A transfer ends when it has averaged under 500 bytes a second, sent or received, for so long.
  base::TimeDelta slow_transfer = base::Seconds(60);
};

// What is the same for all requests of a caller.
struct HttpSettings {
  // Absent: as the environment's usual variables say. Empty: none.
  std::optional<std::string> proxy;
  // Certificates in PEM that are trusted in place of the machine's authorities, unless empty.
  std::string authority_pem;
  HttpTimeouts timeouts;
};

struct HttpRequest {
  std::string url;
  std::optional<std::string> post_body;  // Without one the request is a GET.
  HttpHeaders headers;                   // A line break in one of them fails the request.
  int64_t max_body_size = 0;             // Of the response.
  // Where the response's body is written, from the current position on. Without a file it is kept
  // in memory.
  base::ScopedFD destination;
  HttpSettings settings;
};

struct HttpResult {
  int error = 0;  // 0 only if a response has come whole, with whatever status.
  // Names are in lower case. Values of the same name are joined with ", ".
  HttpHeaders headers;
  std::string body;       // Empty if it went to a file.
  int64_t body_size = 0;  // Also then.
};

// None may be null. They run on the sequence that started the transfer, never during that call.
struct HttpCallbacks {
  // Once, for the last response of a chain of redirects, if there is one. An unknown length is -1.
  base::OnceCallback<void(int status, int64_t content_length)> response_started;
  // At most four times a second, and once at the end of a response.
  base::RepeatingCallback<void(int64_t body_size)> progress;
  base::OnceCallback<void(HttpResult)> complete;  // Once, and last.
};

// A request under way. Destroying it, on its sequence and also inside one of its callbacks, ends
// the transfer, and no callback runs any more.
class HttpTransfer {
 public:
  virtual ~HttpTransfer() = default;
};

[[nodiscard]] std::unique_ptr<HttpTransfer> StartHttpTransfer(HttpRequest request,
                                                              HttpCallbacks callbacks);

}  // namespace platform

#endif  // PLATFORM_HTTP_HTTP_TRANSFER_H_
