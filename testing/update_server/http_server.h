#ifndef TESTING_UPDATE_SERVER_HTTP_SERVER_H_
#define TESTING_UPDATE_SERVER_HTTP_SERVER_H_

#include <stdint.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/core/scoped_fd.h"

namespace testing {

struct TlsIdentity;

struct HttpRequest {
  // The parts of `target` before and after its "?".
  std::string path() const { return target.substr(0, target.find('?')); }
  std::string query() const;
  // Returns an empty string if there is no such header. `name` must be in lower case.
  std::string header(const std::string& name) const;

  std::string method;
  std::string target;
  std::map<std::string, std::string> headers;
  std::string body;
};

// How an answer is sent to the client.
enum class Delivery {
  kWhole,
  kChunked,     // In chunks, without the length of the whole body.
  kSilence,     // Nothing is sent, and the client has to give up.
  kHangUp,      // Nothing is sent, and the server closes the connection.
  kCutOff,      // The server closes the connection after half of the body.
  kEndless,     // The body never ends, and is sent as fast as the client reads.
  kTrickle,     // The body never ends, and is sent at 20 bytes a second.
  kHeld,        // The answer is sent after a call of `Release`.
  kHeldMidway,  // The second half of the body is sent after a call of `Release`.
  kTunnel,      // Whole, and then data is forwarded to the local port that the request names.
};

struct HttpAnswer {
  static HttpAnswer Redirect(const std::string& url, int status = 302) {
    return {.status = status, .headers = {{"Location", url}}};
  }

  int status = 200;
  std::multimap<std::string, std::string> headers;
  std::string body;
  Delivery delivery = Delivery::kWhole;
  // If set, this is sent instead of `body`. Use it for content that is too large to be copied for
  // each request.
  std::shared_ptr<const std::string> shared_body;
};

struct HttpServerOptions {
  bool https = false;  // With a certificate from a new authority.
  std::string certified_ip_address = "127.0.0.1";
  // 0 means any free port. If the port is in use, the process ends with an error message.
  uint16_t port = 0;
  // If true, the server reads only about 1 MB a second. So it takes the client some time to send a
  // large request.
  bool reads_slowly = false;
  // A PEM file with a private key and its certificates. If set, "https" uses them instead of new
  // ones.
  std::string identity_file;
};

// A web server on the loopback address, with a thread for each connection. It records every
// request, and sends the answer that its handler returns. All functions are thread-safe.
//
// The constructor removes variables such as "http_proxy" from this process's environment. Otherwise
// clients might connect to a proxy instead of this server.
class HttpServer {
 public:
  // Returns the answer to a request. Runs on the server's threads, possibly on several at the same
  // time.
  using Handler = std::function<HttpAnswer(const HttpRequest&)>;

  explicit HttpServer(Handler handler, const HttpServerOptions& options = {});
  // Sends the same answer to every request.
  explicit HttpServer(HttpAnswer answer, const HttpServerOptions& options = {});
  // Closes all open connections.
  ~HttpServer();

  // Returns a URL with this path, such as "http://127.0.0.1:8080/path".
  std::string Url(std::string_view path = "/") const;
  // The certificate of the authority that clients have to trust. Empty without "https".
  std::string authority_pem() const;

  // All requests so far, in the order in which they have arrived.
  std::vector<HttpRequest> requests() const;
  size_t connection_count() const;

  // Answers with `Delivery::kHeld` or `kHeldMidway` wait for a call of this function. Each call
  // releases one answer. If no answer is waiting yet, the next one won't have to wait.
  void Release();

  // Blocks until `count` requests have arrived since the server was created. Returns false after a
  // minute.
  [[nodiscard]] bool WaitForRequests(size_t count) const;
  // Blocks until `count` answers have failed because the client closed the connection too early.
  // Returns false after a minute.
  [[nodiscard]] bool WaitForAbandonedAnswers(size_t count) const;

 private:
  class Connection;
  struct Client {
    base::ScopedFD socket;
    std::thread thread;
    std::atomic<bool> is_done = false;
  };

  void AcceptClients();
  void Serve(int socket);
  // Returns false if the client closes the connection before the end of the answer.
  bool Deliver(const HttpAnswer& answer, Connection& connection);
  bool WaitForRelease(Connection& connection);

  const Handler handler_;
  const bool reads_slowly_;
  const std::unique_ptr<TlsIdentity> tls_;
  base::ScopedFD listener_;
  uint16_t port_ = 0;
  std::thread acceptor_;
  std::list<Client> clients_;  // Only `acceptor_` uses it while it runs.

  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  std::vector<HttpRequest> requests_;
  size_t connection_count_ = 0;
  size_t abandoned_count_ = 0;
  size_t unused_releases_ = 0;
};

// A URL whose port refuses every connection.
inline constexpr char kUnreachableUrl[] = "http://127.0.0.1:1/";

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_HTTP_SERVER_H_
