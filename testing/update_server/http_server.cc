#include "testing/update_server/http_server.h"

#include <err.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/socket.h>

#include <optional>

#include "base/diagnostics/check_error.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"
#include "base/strings/stringprintf.h"
#include "testing/update_server/tls_identity.h"

namespace testing {
namespace {

// The limit for the waiting methods, which then return false, so that a test fails instead of
// hanging.
constexpr std::chrono::minutes kPatience(1);

void ClearProxyVariables() {
  for (const char* const name : {"http_proxy", "https_proxy", "all_proxy", "no_proxy"}) {
    unsetenv(name);
    unsetenv(base::ToUpperASCII(name).c_str());
  }
}

// Blocks SIGPIPE for this thread and the threads that it starts. So writing to a connection that
// the client has closed returns an error and doesn't end the process.
void BlockBrokenPipeSignal() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

// Splits "GET /a?b=1 HTTP/1.1" into three words, and keeps "GET" and "/a?b=1". Any other number of
// words makes the request invalid. Header names are stored in lower case; lines without a colon
// are skipped, and of repeated headers the last one wins.
std::optional<HttpRequest> ParseHead(std::string_view head) {
  const auto lines = base::SplitStringToViews(head, "\r\n", base::WhitespaceHandling::kTrim,
                                              base::SplitResult::kNonEmpty);
  if (lines.empty()) return std::nullopt;
  const auto words = base::SplitString(lines.front(), " ", base::WhitespaceHandling::kKeep,
                                       base::SplitResult::kAll);
  if (words.size() != 3) return std::nullopt;
  HttpRequest request = {.method = words[0], .target = words[1]};
  for (const std::string_view line : std::span(lines).subspan(1))
    if (const auto parts = base::SplitStringOnce(line, ":"))
      request.headers[base::ToLowerASCII(parts->first)] = base::TrimWhitespaceASCII(parts->second);
  return request;
}

// Returns the status line and the headers of the answer. If `length` is std::nullopt, the body must
// be sent in chunks.
std::string HeadOf(const HttpAnswer& answer, std::optional<size_t> length) {
  // Every status gets the same reason phrase, as in "HTTP/1.1 404 Answer", because clients go by
  // the number.
  std::string head = base::StringPrintf("HTTP/1.1 %d Answer\r\n", answer.status);
  for (const auto& [name, value] : answer.headers)
    base::StrAppend(&head, {name, ": ", value, "\r\n"});
  return head + (length ? base::StringPrintf("Content-Length: %zu\r\n\r\n", *length)
                        : "Transfer-Encoding: chunked\r\n\r\n");
}

// The size is hexadecimal: 16 bytes are preceded by "10". An empty chunk gives "0\r\n\r\n", which
// marks the end of the body, so it must come last and only once.
std::string Chunk(std::string_view bytes) {
  return base::StrCat({base::StringPrintf("%zx\r\n", bytes.size()), bytes, "\r\n"});
}

// Binding to port 0 lets the kernel choose a free port. The loopback address keeps the server
// unreachable from other machines.
sockaddr_in LocalAddress(uint16_t port) { return {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}}; }

// Forwards data between two sockets in both directions, until one of them is closed.
void Join(int first, int second) {
  char buffer[16 * 1024];
  pollfd sides[] = {{.fd = first, .events = POLLIN}, {.fd = second, .events = POLLIN}};
  while (poll(sides, 2, -1) > 0) {
    for (const int side : {0, 1}) {
      // Reading from a side without an event would block, and meanwhile hold up the other
      // direction.
      if (!sides[side].revents) continue;
      const ssize_t size = read(sides[side].fd, buffer, sizeof(buffer));
      // `1 - side` is the opposite socket. A closed or failed side also counts as an event, and
      // `read` then returns 0 or -1, which ends the tunnel.
      if (size <= 0 || write(sides[1 - side].fd, buffer, size) != size) return;
    }
  }
}

}  // namespace

// For "/update?x=1" this is "x=1". A target without a question mark gives an empty string.
std::string HttpRequest::query() const {
  const auto parts = base::SplitStringOnce(target, "?");
  return std::string(parts ? parts->second : "");
}

// `name` must be in lower case, as `ParseHead` stores it. A missing header can't be told from an
// empty one.
std::string HttpRequest::header(const std::string& name) const {
  return headers.contains(name) ? headers.at(name) : "";
}

// Null stands for plain HTTP, and `Url`, `authority_pem` and `Connection` all go by that. With an
// identity file, `certified_ip_address` has no effect.
std::unique_ptr<TlsIdentity> MakeTlsIdentity(const HttpServerOptions& options) {
  if (!options.https) return nullptr;
  return std::make_unique<TlsIdentity>(options.identity_file.empty()
                                           ? TlsIdentity::Make(options.certified_ip_address)
                                           : TlsIdentity::Read(options.identity_file));
}

// The connection to one client, with or without TLS.
class HttpServer::Connection {
 public:
  // BIO_NOCLOSE leaves the socket with the `Client` that owns it. It must outlive this object,
  // because it is shut down after `Serve` has returned.
  Connection(int socket, const TlsIdentity* tls, bool reads_slowly)
      : socket_(socket), reads_slowly_(reads_slowly), stream_(BIO_new_socket(socket, BIO_NOCLOSE)) {
    // Puts a TLS layer on top of the socket's BIO; the 0 selects the server's side of the
    // handshake. `release` gives up the lower BIO first, so that `stream_` then owns only the head
    // of the chain.
    if (tls) stream_.reset(BIO_push(BIO_new_ssl(tls->context.get(), 0), stream_.release()));
  }

  // Returns std::nullopt if the client closes the connection or the head is malformed. Bytes
  // beyond this request stay in `input_` for the next call, so clients may send several requests
  // in a row.
  std::optional<HttpRequest> ReadRequest() {
    constexpr std::string_view kEndOfHead = "\r\n\r\n";
    while (input_.find(kEndOfHead) == std::string::npos)
      if (!ReadMore()) return std::nullopt;
    // The head includes its end mark: in "GET / HTTP/1.1\r\n\r\n" the mark is found at 14, and 18
    // bytes are taken.
    std::optional<HttpRequest> request =
        ParseHead(Take(input_.find(kEndOfHead) + kEndOfHead.size()));
    if (!request) return std::nullopt;

    // Only Content-Length determines how much body is read. Part of the body may already be in
    // `input_`, since it can arrive together with the head.
    uint32_t length = 0;
    base::StringToUint(request->header("content-length"), &length);
    while (input_.size() < length)
      if (!ReadMore()) return std::nullopt;
    request->body = Take(length);
    return request;
  }

  bool Write(std::string_view bytes) {
    for (size_t written = 0; !bytes.empty(); bytes.remove_prefix(written)) {
      // The loop removes `written` bytes after every pass. After a failure that allows a retry
      // this must be 0, or unsent bytes would be lost.
      written = 0;
      if (BIO_write_ex(stream_.get(), bytes.data(), bytes.size(), &written) != 1 &&
          !BIO_should_retry(stream_.get()))
        return false;
    }
    return true;
  }

  // Forwards data between the client and a local port, until one of them closes its connection.
  // `target` contains the port, as in "127.0.0.1:8080".
  void TunnelTo(const std::string& target) {
    // Only the port counts, and the connection goes to this machine whatever host the target
    // names. So "example.com:8080" also leads to local port 8080.
    uint32_t port = 0;
    base::StringToUint(target.substr(target.rfind(':') + 1), &port);
    const base::ScopedFD server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in address = LocalAddress(static_cast<uint16_t>(port));
    if (connect(server.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0)
      Join(socket_, server.get());
  }

  // POLLRDHUP reacts when the client closes its side, but not to data that it sends. A timeout of
  // -1 waits without limit. An interrupted `poll` counts as not closed, so callers ask again in a
  // loop.
  bool ClosesWithin(int milliseconds) {
    pollfd watched = {.fd = socket_, .events = POLLRDHUP};
    return poll(&watched, 1, milliseconds) > 0;
  }

 private:
  bool ReadMore() {
    char buffer[16 * 1024];
    // With at most 16 KiB per read and a pause of 16 ms before each, the server takes in no more
    // than about 1 MB per second.
    if (reads_slowly_) std::this_thread::sleep_for(std::chrono::milliseconds(16));
    const int size = BIO_read(stream_.get(), buffer, sizeof(buffer));
    // True means that reading can go on, not that data has arrived. The callers therefore check
    // `input_` again after each call.
    if (size <= 0) return BIO_should_retry(stream_.get());
    input_.append(buffer, size);
    return true;
  }

  std::string Take(size_t size) {
    std::string taken = input_.substr(0, size);
    input_.erase(0, size);
    return taken;
  }

  const int socket_;
  const bool reads_slowly_;
  crypto::BioOwner stream_;
  std::string input_;
};

HttpServer::HttpServer(Handler handler, const HttpServerOptions& options)
    : handler_(std::move(handler)),
      reads_slowly_(options.reads_slowly),
      tls_(MakeTlsIdentity(options)),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  ClearProxyVariables();
  const int yes = 1;
  // Allows a restart on the same port while old connections are still in TIME_WAIT.
  setsockopt(listener_.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes));
  // Accepted sockets inherit this option from the listener on Linux, as they do the buffer size
  // below. Without a delay, small pieces such as those of `kTrickle` go out one by one.
  setsockopt(listener_.get(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof(yes));
  const int small_buffer = 16 * 1024;
  if (reads_slowly_)
    setsockopt(listener_.get(), SOL_SOCKET, SO_RCVBUF, &small_buffer, sizeof(small_buffer));
  sockaddr_in address = LocalAddress(options.port);
  socklen_t size = sizeof(address);
  // `getsockname` overwrites `address` with the real one, so `port_` is right even if port 0 was
  // requested.
  if (bind(listener_.get(), reinterpret_cast<sockaddr*>(&address), size) != 0 ||
      listen(listener_.get(), SOMAXCONN) != 0 ||
      getsockname(listener_.get(), reinterpret_cast<sockaddr*>(&address), &size) != 0) {
    // Ends the whole process, so a constructed server is always listening.
    err(EXIT_FAILURE, "Cannot listen on port %d", options.port);
  }
  port_ = ntohs(address.sin_port);
  // Comes last, because the thread immediately uses the listener and the other members.
  acceptor_ = std::thread(&HttpServer::AcceptClients, this);
}

HttpServer::HttpServer(HttpAnswer answer, const HttpServerOptions& options)
    : HttpServer([answer = std::move(answer)](const HttpRequest&) { return answer; }, options) {}

HttpServer::~HttpServer() {
  // Makes the blocked `accept4` fail with EINVAL, which ends `AcceptClients`. Only after the join
  // can `clients_` be used here without a lock, as nothing else changes the list then.
  shutdown(listener_.get(), SHUT_RDWR);
  acceptor_.join();
  // All sockets are shut down before the first join, so blocked reads, writes and polls end in
  // every client's thread.
  for (Client& client : clients_) shutdown(client.socket.get(), SHUT_RDWR);
  for (Client& client : clients_) client.thread.join();
}

std::string HttpServer::Url(std::string_view path) const {
  return base::StrCat({tls_ ? "https" : "http", "://127.0.0.1:", std::to_string(port_), path});
}

std::string HttpServer::authority_pem() const { return tls_ ? tls_->authority_pem : ""; }

std::vector<HttpRequest> HttpServer::requests() const {
  const std::lock_guard lock(mutex_);
  return requests_;
}

size_t HttpServer::connection_count() const {
  const std::lock_guard lock(mutex_);
  return connection_count_;
}

// Releases are counted, so one that comes before its request isn't lost. Each lets one held answer
// continue. There is no notification, because `WaitForRelease` polls.
void HttpServer::Release() {
  const std::lock_guard lock(mutex_);
  ++unused_releases_;
}

// `count` is the total since the server's start, so the method returns at once if that many
// requests have already come.
bool HttpServer::WaitForRequests(size_t count) const {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, kPatience, [&] { return requests_.size() >= count; });
}

bool HttpServer::WaitForAbandonedAnswers(size_t count) const {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, kPatience, [&] { return abandoned_count_ >= count; });
}

void HttpServer::AcceptClients() {
  BlockBrokenPipeSignal();
  while (true) {
    base::ScopedFD socket(accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!socket.is_valid() && errno == EINVAL) return;  // The listener has been shut down.
    if (!socket.is_valid()) continue;
    // Joins and removes the clients that have finished, so that threads and sockets don't pile up.
    // `is_done` is the last thing a thread sets, so `join` hardly waits.
    clients_.remove_if([](Client& client) {
      if (!client.is_done) return false;
      client.thread.join();
      return true;
    });
    Client& client = clients_.emplace_back();
    client.socket = std::move(socket);
    // The thread keeps a reference to its list element, so elements must not move while others are
    // added or removed. The socket is stored before the thread starts, since the thread uses it.
    client.thread = std::thread([this, &client] {
      Serve(client.socket.get());
      // Ends the connection for the client at once, but keeps the descriptor open until the
      // element is removed. So the destructor can't hit a reused descriptor number when it shuts
      // down all sockets.
      shutdown(client.socket.get(), SHUT_RDWR);
      client.is_done = true;
    });
  }
}

void HttpServer::Serve(int socket) {
  // Makes each change under the lock and then wakes the waiting methods, which check their
  // conditions again.
  const auto record = [this](auto change) {
    const std::lock_guard lock(mutex_);
    change();
    changed_.notify_all();
  };
  record([this] { ++connection_count_; });
  Connection connection(socket, tls_.get(), reads_slowly_);
  while (const std::optional<HttpRequest> request = connection.ReadRequest()) {
    // Recorded before the answer is made, so a test can wait for a request whose answer is still
    // held back.
    record([&] { requests_.push_back(*request); });
    // Called without the lock, so a handler may block or call `requests`. With several clients it
    // can run in several threads at once.
    const HttpAnswer answer = handler_(*request);
    if (!Deliver(answer, connection)) return record([this] { ++abandoned_count_; });
    // These deliveries count as completed, although the client gets less than a whole answer.
    // Returning closes the connection.
    if (answer.delivery == Delivery::kHangUp || answer.delivery == Delivery::kCutOff) return;
    // The client first gets the complete answer to its request, and then the connection becomes a
    // tunnel to the request's target.
    if (answer.delivery == Delivery::kTunnel) return connection.TunnelTo(request->target);
  }
}

// Returns true if everything intended was sent, and false if the client left first, which `Serve`
// counts as an abandoned answer.
bool HttpServer::Deliver(const HttpAnswer& answer, Connection& connection) {
  const std::string_view body = answer.shared_body ? *answer.shared_body : answer.body;
  // States the full size even if only part of the body follows. With `kCutOff`, a body of 5 bytes
  // is announced as 5, but 2 are sent, so the client can notice the loss.
  const std::string head = HeadOf(answer, body.size());
  const std::string chunked_head = HeadOf(answer, std::nullopt);
  const size_t half = body.size() / 2;
  switch (answer.delivery) {
    case Delivery::kWhole:
    case Delivery::kTunnel:
      return connection.Write(head) && connection.Write(body);
    case Delivery::kChunked:
      // An empty body must not get a chunk of its own, since that would already be the end mark.
      return connection.Write(chunked_head + (body.empty() ? "" : Chunk(body)) + Chunk(""));
    case Delivery::kSilence:
      while (!connection.ClosesWithin(-1)) continue;
      return false;
    case Delivery::kHangUp:
      return true;
    case Delivery::kCutOff:
      return connection.Write(head) && connection.Write(body.substr(0, half));
    case Delivery::kEndless:
      // The result can be ignored: if the client is gone, the next write fails too.
      connection.Write(chunked_head);
      for (const std::string chunk = Chunk(std::string(0x10000, 'x')); connection.Write(chunk);)
        continue;
      return false;
    case Delivery::kTrickle:
      // Sends one byte about every 50 ms, so the connection never falls idle but makes hardly any
      // progress.
      connection.Write(chunked_head);
      while (connection.Write(Chunk("x")) && !connection.ClosesWithin(50)) continue;
      return false;
    case Delivery::kHeld:
      return WaitForRelease(connection) && connection.Write(head) && connection.Write(body);
    case Delivery::kHeldMidway:
      // The client gets the head and half of the body, and the rest after a release. Of 5 bytes, 2
      // come before it and 3 after.
      return connection.Write(head) && connection.Write(body.substr(0, half)) &&
             WaitForRelease(connection) && connection.Write(body.substr(half));
  }
  NOTREACHED();
}

bool HttpServer::WaitForRelease(Connection& connection) {
  // Looks for a release every 5 ms, and checks first whether the client has left, so that a closed
  // connection doesn't use up a release meant for another one.
  while (!connection.ClosesWithin(5)) {
    const std::lock_guard lock(mutex_);
    if (unused_releases_ == 0) continue;
    --unused_releases_;
    return true;
  }
  return false;
}

}  // namespace testing
