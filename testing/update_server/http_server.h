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
  // `target` before and after its "?".
  std::string path() const { return target.substr(0, target.find('?')); }
  std::string query() const;
  // Empty if there is none. The name is in lower case.
  std::string header(const std::string& name) const;

  std::string method;
  std::string target;
  std::map<std::string, std::string> headers;
  std::string body;
};

// How an answer gets to the client.
enum class Delivery {
  kWhole,
  kChunked,     // Whole, without its length beforehand.
  kSilence,     // Nothing, until the client gives up.
  kHangUp,      // Nothing, and the connection is closed.
  kCutOff,      // The connection is closed after half of the body.
  kEndless,     // In place of the body bytes without end, as fast as they are taken.
  kTrickle,     // The same with 20 bytes a second.
  kHeld,        // Whole, but only after `Release`.
  kHeldMidway,  // The second half of the body only after `Release`.
  kTunnel,      // Whole. From then on the client talks to the local port that its request names.
};

struct HttpAnswer {
  static HttpAnswer Redirect(const std::string& url, int status = 302) {
    return {.status = status, .headers = {{"Location", url}}};
  }

  int status = 200;
  std::multimap<std::string, std::string> headers;
  std::string body;
  Delivery delivery = Delivery::kWhole;
  // Takes the place of `body`, for what is too large to be copied with each request.
  std::shared_ptr<const std::string> shared_body;
};

struct HttpServerOptions {
  bool https = false;  // With an authority of its own.
  std::string certified_ip_address = "127.0.0.1";
  uint16_t port = 0;  // 0 for any that is free. One in use ends the process with a line about it.
  bool reads_slowly = false;  // About 1 MB a second, while the rest waits with the client.
  // A PEM file with a key and its certificates, which "https" then uses in place of its own.
  std::string identity_file;
};

// A web server on the loopback address, with a thread for each connection. It records every request
// and answers it as its handler says. Everything may be called on any thread.
//
// Making one removes the proxy variables from this process's environment.
class HttpServer {
 public:
  // Runs on the server's threads, also on several at once.
  using Handler = std::function<HttpAnswer(const HttpRequest&)>;

  explicit HttpServer(Handler handler, const HttpServerOptions& options = {});
  // Gives the same answer to everything.
  explicit HttpServer(HttpAnswer answer, const HttpServerOptions& options = {});
  // Closes the connections that are open.
  ~HttpServer();

  // "http://127.0.0.1:8080" and the path.
  std::string Url(std::string_view path = "/") const;
  // Empty without "https".
  std::string authority_pem() const;

  // So far, in the order in which they came.
  std::vector<HttpRequest> requests() const;
  size_t connection_count() const;

  // Lets one answer go that is held, or else the next that would be.
  void Release();

  // These block until there have been so many requests, or answers whose client has hung up before
  // their end. False after a minute.
  [[nodiscard]] bool WaitForRequests(size_t count) const;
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
  // False when the client has gone before the end.
  bool Deliver(const HttpAnswer& answer, Connection& connection);
  bool WaitForRelease(Connection& connection);

  const Handler handler_;
  const bool reads_slowly_;
  const std::unique_ptr<TlsIdentity> tls_;
  base::ScopedFD listener_;
  uint16_t port_ = 0;
  std::thread acceptor_;
  std::list<Client> clients_;  // The acceptor's, as long as it runs.

  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  std::vector<HttpRequest> requests_;
  size_t connection_count_ = 0;
  size_t abandoned_count_ = 0;
  size_t unused_releases_ = 0;
};

// An address at which every connection is refused.
inline constexpr char kUnreachableUrl[] = "http://127.0.0.1:1/";

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_HTTP_SERVER_H_
