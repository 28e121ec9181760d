/*
 * Starts transfers against test servers, many of which misbehave in a chosen way, and checks what
 * reaches the callbacks and what the servers have heard. `Fetch` turns the asynchronous interface
 * into a blocking call: it starts a transfer, waits on the current sequence until the result
 * arrives, and returns it together with what the other callbacks have collected. The last test
 * calls `StartHttpTransfer` itself, because it has to destroy the transfer midway.
 */
#include "platform/http/http_transfer.h"

#include <fcntl.h>
#include <gmock/gmock.h>

#include "base/functional/callback_helpers.h"
#include "base/scheduler/testing/task_environment.h"
#include "testing/file_fixture.h"
#include "testing/update_server/http_server.h"

namespace platform {
namespace {

using testing::Delivery;
using testing::HttpAnswer;
using testing::HttpServer;

// 1 MiB, or 1,048,576 bytes. `Fetch` uses it for requests that leave `max_body_size` at 0.
constexpr int64_t kLimit = 1 << 20;

struct Outcome : HttpResult {
  int status = -1;  // Stays -1 if no response has started.
  int64_t content_length = -1;
  std::vector<int64_t> progress;
};

// `transfer` is declared last and so destroyed first, while `outcome` and `result`, to which its
// callbacks refer, still exist.
Outcome Fetch(HttpRequest request) {
  if (request.max_body_size == 0) request.max_body_size = kLimit;
  Outcome outcome;
  base::TestFuture<HttpResult> result;
  const auto transfer = StartHttpTransfer(
      std::move(request),
      {base::BindOnce([&](int status, int64_t length) {
         // Progress must not be reported before the response has started.
         EXPECT_TRUE(outcome.progress.empty());
         outcome.status = status;
         outcome.content_length = length;
       }),
       base::BindRepeating([&](int64_t size) { outcome.progress.push_back(size); }),
       result.GetCallback()});
  // Assigns only the `HttpResult` part, so the status, length and progress that the callbacks have
  // stored are kept.
  static_cast<HttpResult&>(outcome) = result.Get();
  return outcome;
}

class HttpTransferTest : public testing::FileFixture {
 protected:
  // O_TRUNC matters when a test uses the same name again: nothing of the previous download may
  // remain in the file.
  base::ScopedFD CreateFile(std::string_view name) {
    return base::ScopedFD(open(Path(name).value().c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600));
  }

  // Gives the test a current sequence. The transfer needs one when it is created, because it posts
  // its callbacks there.
  base::TaskEnvironment tasks_;
};

TEST_F(HttpTransferTest, PostsAndTellsWhatCameBackWhateverTheStatus) {
  HttpServer server(
      HttpAnswer{.status = 503,
                 .headers = {{"eTAG", " tag "}, {"Set-Cookie", "a"}, {"Set-Cookie", "b"}},
                 .body = "busy"});
  // The explicit length keeps the zero byte. Without it the string would end after "a", and the
  // test couldn't show that the body is sent by its size.
  const std::string body("a\0b", 3);
  // libcurl takes a header line with nothing after the colon as an order to leave that header out,
  // so an empty value such as that of "X-Empty" needs special treatment.
  Outcome outcome = Fetch(
      {.url = server.Url("/p?q"), .post_body = body, .headers = {{"X-A", "1"}, {"X-Empty", ""}}});
  EXPECT_EQ(outcome.error, 0);
  EXPECT_EQ(outcome.status, 503);
  EXPECT_EQ(outcome.content_length, 4);
  EXPECT_EQ(outcome.body, "busy");
  // The server sent "eTAG" with the value " tag ": the name is put in lower case, and the spaces
  // around the value are removed.
  EXPECT_EQ(outcome.headers["etag"], "tag");
  EXPECT_EQ(outcome.headers["set-cookie"], "a, b");
  EXPECT_EQ(outcome.progress.back(), 4);

  const testing::HttpRequest heard = server.requests().at(0);
  EXPECT_EQ(heard.method + " " + heard.target, "POST /p?q");
  EXPECT_EQ(heard.body, body);
  EXPECT_EQ(heard.header("x-a"), "1");
  EXPECT_TRUE(heard.headers.contains("x-empty"));
  EXPECT_FALSE(heard.headers.contains("accept-encoding"));

  // The second request has to reuse the first one's connection, although it belongs to another
  // transfer and is a GET.
  EXPECT_EQ(Fetch({.url = server.Url()}).status, 503);
  EXPECT_EQ(server.connection_count(), 1u);
}

TEST_F(HttpTransferTest, DownloadsUpToTheLimitWithFewReports) {
  const std::string content(8 * kLimit, 'c');
  for (const Delivery delivery : {Delivery::kWhole, Delivery::kChunked}) {
    HttpServer server(HttpAnswer{.body = content, .delivery = delivery});
    const base::TimeTicks start = base::TimeTicks::Now();
    const Outcome outcome =
        Fetch({.url = server.Url(), .max_body_size = 8 * kLimit, .destination = CreateFile("f")});
    EXPECT_EQ(outcome.error, 0);
    EXPECT_EQ(outcome.content_length, delivery == Delivery::kWhole ? 8 * kLimit : -1);
    EXPECT_EQ(outcome.body_size, 8 * kLimit);
    EXPECT_TRUE(Read("f") == content);
    // Allows one report per full 250 ms and one at the end. A download of 600 ms may report 600 /
    // 250 + 1 = 3 times.
    EXPECT_LE(std::ssize(outcome.progress),
              (base::TimeTicks::Now() - start).InMilliseconds() / 250 + 1);

    // The body is one byte over the limit. The chunked answer doesn't announce its size, so there
    // the excess only shows as the bytes arrive.
    EXPECT_EQ(Fetch({.url = server.Url(), .max_body_size = 8 * kLimit - 1}).error,
              kHttpErrorTooLarge);
  }
}

TEST_F(HttpTransferTest, KeepsAPostThroughRedirectsAndShowsOnlyTheLastResponse) {
  HttpServer target(HttpAnswer{.body = "here"});
  // By default libcurl turns a POST into a GET after 301, 302 and 303, but not after 307.
  for (const int status : {301, 302, 303, 307}) {
    HttpServer moved(HttpAnswer{.status = status,
                                .headers = {{"Location", target.Url()}, {"ETag", "not this"}},
                                .body = "moved"});
    const Outcome outcome = Fetch({.url = moved.Url(), .post_body = "request"});
    EXPECT_EQ(outcome.status, 200);
    EXPECT_EQ(outcome.body, "here");
    EXPECT_FALSE(outcome.headers.contains("etag"));
    EXPECT_EQ(target.requests().back().body, "request") << status;
  }
}

TEST_F(HttpTransferTest, ReportsOneResponseWhateverStandsBeforeAndAfterIt) {
  // The first answer is an interim response, and its "body" is the text of the real one that
  // follows. The second has a trailer after its last chunk. Neither "ETag" belongs to the headers
  // of the final response.
  const HttpAnswer kCases[] = {{.status = 103,
                                .headers = {{"ETag", "early"}},
                                .body = "HTTP/1.1 200 Answer\r\nContent-Length: 4\r\n\r\nbody"},
                               {.headers = {{"Transfer-Encoding", "chunked"}},
                                .body = "4\r\nbody\r\n0\r\nETag: late\r\n\r\n"}};
  for (const HttpAnswer& answer : kCases) {
    HttpServer server(answer);
    const Outcome outcome = Fetch({.url = server.Url()});
    EXPECT_EQ(outcome.error, 0);
    EXPECT_EQ(outcome.status, 200);
    // Only the real response after the 103 has a "Content-Length". The chunked one leaves the
    // length unknown.
    EXPECT_EQ(outcome.content_length, answer.status == 200 ? -1 : 4);
    EXPECT_EQ(outcome.body, "body");
    EXPECT_FALSE(outcome.headers.contains("etag")) << answer.status;
  }
}

TEST_F(HttpTransferTest, ReachesASecureServerThroughAProxyWhoseOwnAnswerDoesNotCount) {
  HttpServer origin(HttpAnswer{.status = 503, .body = "busy"}, {.https = true});
  HttpServer proxy([&](const testing::HttpRequest& request) {
    if (request.method != "CONNECT") return HttpAnswer::Redirect(origin.Url());
    return HttpAnswer{.headers = {{"ETag", "proxy"}}, .delivery = Delivery::kTunnel};
  });
  HttpServer refusing(HttpAnswer{.status = 407, .body = "who are you?"});
  const auto post = [&](const std::string& url, const HttpServer& proxy) {
    return Fetch({.url = url,
                  .post_body = "request",
                  .settings = {.proxy = proxy.Url(), .authority_pem = origin.authority_pem()}});
  };
  for (const std::string& url : {std::string("http://moved/"), origin.Url()}) {
    const Outcome outcome = post(url, proxy);
    EXPECT_EQ(outcome.status, 503);
    EXPECT_EQ(outcome.body, "busy");
    EXPECT_FALSE(outcome.headers.contains("etag"));
  }
  EXPECT_EQ(proxy.requests().back().method, "CONNECT");

  // The proxy refuses the tunnel, so the origin never answers. The proxy's 407 must not pass for
  // the origin's status.
  const Outcome refused = post(origin.Url(), refusing);
  EXPECT_NE(refused.error, 0);
  EXPECT_EQ(refused.status, -1);
}

TEST_F(HttpTransferTest, EndsWithAnErrorOnBadServers) {
  // The file must exist. Otherwise a transfer that wrongly followed the redirect would fail as
  // well, only with another error.
  Write("secret", "secret");
  // The status tells how far a transfer got: 200 if the final headers had arrived before the
  // error, -1 if not. The endless redirect shows that the body of a redirect is limited too,
  // although it is never reported.
  const struct {
    const char* name;
    HttpAnswer answer;
    int error, status;
  } kCases[] = {
      {"to a file", HttpAnswer::Redirect("file://" + Path("secret").value()),
       kHttpErrorUnsupportedScheme, -1},
      {"to ftp", HttpAnswer::Redirect("ftp://127.0.0.1:1/"), kHttpErrorUnsupportedScheme, -1},
      {"in a circle", HttpAnswer::Redirect("/"), kHttpErrorTooManyRedirects, -1},
      {"cut off", {.body = "half", .delivery = Delivery::kCutOff}, kHttpErrorCutOff, 200},
      {"endless", {.delivery = Delivery::kEndless}, kHttpErrorTooLarge, 200},
      {"cut off in its headers",
       {.status = 103,
        .body = "HTTP/1.1 200 Answer\r\nETag: first half, other half",
        .delivery = Delivery::kCutOff},
       -1008,
       -1},
      {"endless redirect",
       {.status = 302, .headers = {{"Location", "/"}}, .delivery = Delivery::kEndless},
       kHttpErrorTooLarge,
       -1},
  };
  for (const auto& [name, answer, error, status] : kCases) {
    HttpServer server(answer);
    const Outcome outcome = Fetch({.url = server.Url()});
    EXPECT_EQ(outcome.error, error) << name;
    EXPECT_EQ(outcome.status, status) << name;
    // The first request and 10 redirects make 11 requests.
    EXPECT_LE(server.requests().size(), 11u) << name;
  }
  EXPECT_EQ(Fetch({.url = "file://" + Path("secret").value()}).error, kHttpErrorUnsupportedScheme);
  EXPECT_EQ(Fetch({.url = testing::kUnreachableUrl}).error, kHttpErrorCannotConnect);
}

TEST_F(HttpTransferTest, DoesNotCollectHeadersWithoutEnd) {
  HttpAnswer answer;
  // These headers take about 1,000 * 1,012 = 1,012,000 bytes, which is less than the body limit
  // that `Fetch` sets. So the error must come from a separate limit for headers.
  for (int i = 0; i < 1000; ++i) answer.headers.emplace("X-Filler", std::string(1000, 'x'));
  HttpServer server(answer);
  EXPECT_EQ(Fetch({.url = server.Url()}).error, kHttpErrorTooLarge);
}

TEST_F(HttpTransferTest, GivesUpOnSlowServers) {
  constexpr base::TimeDelta kShort = base::Milliseconds(400), kLong = base::Hours(1);
  for (const Delivery delivery : {Delivery::kSilence, Delivery::kTrickle}) {
    HttpServer server(HttpAnswer{.delivery = delivery});
    // The timeouts are in the order connect, whole POST, slow transfer. Only one is short in each
    // request, so the others can't be the cause. At 500 bytes a second, 400 ms require 200 bytes.
    EXPECT_EQ(Fetch({.url = server.Url(), .settings = {.timeouts = {kLong, kLong, kShort}}}).error,
              kHttpErrorTimedOut);
    // An empty body still makes this a POST, because only an absent one means GET.
    EXPECT_EQ(Fetch({.url = server.Url(),
                     .post_body = "",
                     .settings = {.timeouts = {kLong, kShort, kLong}}})
                  .error,
              kHttpErrorTimedOut);
  }
  // The timeout for connecting includes the TLS handshake, which this server never answers.
  HttpServer plain(HttpAnswer{});
  EXPECT_EQ(Fetch({.url = "https" + plain.Url().substr(4),
                   .settings = {.timeouts = {kShort, kLong, kLong}}})
                .error,
            kHttpErrorTimedOut);
}

TEST_F(HttpTransferTest, WaitsWhileAPostIsStillBeingSent) {
  // The system can buffer much of the body long before the server has read it. The transfer must
  // count as active while the server is still reading.
  HttpServer server(HttpAnswer{}, {.reads_slowly = true});
  const base::TimeDelta stalled = base::Seconds(2);  // The whole transfer takes four seconds.
  // A busy machine can stall for two seconds, which lets the transfer time out. So one success in
  // 20 attempts is enough.
  int error = -1;
  for (int i = 0; i < 20 && error != 0; ++i) {
    error = Fetch({.url = server.Url(),
                   .post_body = std::string(4 * kLimit, 'x'),
                   .settings = {.timeouts = {.slow_transfer = stalled}}})
                .error;
  }
  EXPECT_EQ(error, 0);
}

TEST_F(HttpTransferTest, TalksOnlyToTheServerThatTheAuthorityNames) {
  HttpServer server(HttpAnswer(), {.https = true});
  // The certificate is issued for another address than the one at which the server is reached.
  HttpServer impostor(HttpAnswer(), {.https = true, .certified_ip_address = "127.0.0.2"});
  const auto error_at = [](const HttpServer& server, const std::string& authority) {
    return Fetch({.url = server.Url(), .settings = {.authority_pem = authority}}).error;
  };
  EXPECT_EQ(error_at(server, server.authority_pem()), 0);
  // Without an authority of its own, the request relies on the machine's authorities, which don't
  // know the test's.
  EXPECT_EQ(error_at(server, ""), kHttpErrorUntrustedServer);
  EXPECT_EQ(error_at(server, impostor.authority_pem()), kHttpErrorUntrustedServer);
  // Here the chain is valid, and only the address is wrong.
  EXPECT_EQ(error_at(impostor, impostor.authority_pem()), kHttpErrorUntrustedServer);
  // Only the first transfer got as far as sending its request. The others ended during the
  // handshake.
  EXPECT_EQ(server.requests().size() + impostor.requests().size(), 1u);
}

TEST_F(HttpTransferTest, NeverTakesAPostFromASecureConnectionToAPlainOne) {
  HttpServer plain(HttpAnswer{});
  HttpServer secure(HttpAnswer::Redirect(plain.Url()), {.https = true});
  // Starts at "http", so the rule can't depend on the first URL alone: it has to hold as soon as a
  // redirect has led to "https".
  HttpServer entrance(HttpAnswer::Redirect(secure.Url()));
  const HttpSettings settings = {.authority_pem = secure.authority_pem()};
  for (const std::string& url : {secure.Url(), entrance.Url()})
    EXPECT_EQ(Fetch({.url = url, .post_body = "x", .settings = settings}).error,
              kHttpErrorUnsupportedScheme);
  EXPECT_TRUE(plain.requests().empty());
  // A GET may take the same step down to "http".
  EXPECT_EQ(Fetch({.url = secure.Url(), .settings = settings}).status, 200);
}

TEST_F(HttpTransferTest, SendsNothingWithALineBreakInAHeader) {
  HttpServer server(HttpAnswer{});
  // If sent as it stands, the first value would add a second header, "B: 2".
  for (const HttpHeaders& headers : {HttpHeaders{{"A", "1\r\nB: 2"}}, HttpHeaders{{"A\nB", "2"}}})
    EXPECT_EQ(Fetch({.url = server.Url(), .headers = headers}).error, kHttpErrorBadRequest);
  EXPECT_EQ(server.connection_count(), 0u);
}

TEST_F(HttpTransferTest, NoticesAFullDisk) {
  HttpServer server(HttpAnswer{.body = "content"});
  // On Linux, writing to /dev/full fails as if the disk were full.
  EXPECT_EQ(Fetch({.url = server.Url(), .destination = base::ScopedFD(open("/dev/full", O_WRONLY))})
                .error,
            kHttpErrorCannotWrite);
}

TEST_F(HttpTransferTest, ReportsProgressAndMayBeDestroyedInThatCallback) {
  HttpServer server(HttpAnswer{.body = "12345678", .delivery = Delivery::kHeldMidway});
  base::RunLoop loop;
  std::unique_ptr<HttpTransfer> transfer;
  // `Fetch` isn't used here, so the limit must be set: it would otherwise be 0.
  transfer = StartHttpTransfer({.url = server.Url(), .max_body_size = kLimit},
                               {base::DoNothing(), base::BindRepeating([&](int64_t size) {
                                  // The server holds back the second half of its 8 bytes.
                                  EXPECT_EQ(size, 4);
                                  // `transfer` is already assigned, since callbacks only run after
                                  // `StartHttpTransfer` has returned. From here on, the completion
                                  // callback must not run.
                                  transfer.reset();
                                  loop.Quit();
                                }),
                                base::BindOnce([](HttpResult) { ADD_FAILURE(); })});
  loop.Run();
  // The transfer is aborted a little later on the transfer thread, so the server has to be given
  // time to notice.
  EXPECT_TRUE(server.WaitForAbandonedAnswers(1));
}

}  // namespace
}  // namespace platform
