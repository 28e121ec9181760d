#include "lumet/updater/net/http_fetcher.h"

#include <gmock/gmock.h>

#include <random>

#include "base/functional/callback_helpers.h"
#include "base/scheduler/testing/task_environment.h"
#include "lumet/updater/net/fetcher_fixture.h"
#include "lumet/updater/schemas/usage_stats.pb.h"
#include "testing/output.h"
#include "testing/update_server/update_server.h"

namespace updater {
namespace {

using testing::Delivery;
using testing::HasSubstr;
using testing::HttpAnswer;
using testing::HttpServer;

class HttpFetcherTest : public FetcherFixture {
 protected:
  // Returns a fetcher whose second transport sends each request to `fallback_`.
  std::unique_ptr<HttpFetcher> MakeFetcher() {
    const auto divert = [this](platform::HttpRequest request, platform::HttpCallbacks callbacks) {
      ++fallbacks_started_;
      request.url = fallback_.Url();
      return platform::StartHttpTransfer(std::move(request), std::move(callbacks));
    };
    return std::make_unique<HttpFetcher>(HttpFetcherConfig{
        .transports = {base::BindRepeating(&platform::StartHttpTransfer),
                       base::BindRepeating(divert)},
        .on_network_event =
            base::BindRepeating([this](const proto::NetworkEvent& e) { events_.push_back(e); })});
  }

  HttpServer fallback_{HttpAnswer{.body = "fallback"}};
  int fallbacks_started_ = 0;
  std::vector<proto::NetworkEvent> events_;
};

TEST_F(HttpFetcherTest, DownloadsInPlaceOfTheOldFile) {
  HttpServer server(HttpAnswer{.body = "new"});
  Write("file", "longer and older");
  EXPECT_EQ(Download(*MakeFetcher(), server.Url("/a|b"), "file"), Downloaded(200, 0, 3));
  EXPECT_EQ(Read("file"), "new");
  EXPECT_EQ(server.requests().at(0).target, "/a%7Cb");
}

TEST_F(HttpFetcherTest, FailsWithoutAskingWhenThereIsNoFileOrNoAddress) {
  EXPECT_EQ(Download(*MakeFetcher(), fallback_.Url(), "missing/file"),
            Downloaded(-1, platform::kHttpErrorCannotWrite, 0));
  EXPECT_EQ(Post(*MakeFetcher(), "no address").net_error, platform::kHttpErrorMalformedUrl);
  EXPECT_TRUE(fallback_.requests().empty());
}

TEST_F(HttpFetcherTest, DownloadsThroughNoLink) {
  Write("precious", "kept");
  ASSERT_TRUE(base::CreateSymbolicLink(Path("precious"), Path("link")));
  EXPECT_EQ(Download(*MakeFetcher(), fallback_.Url(), "link"),
            Downloaded(-1, platform::kHttpErrorCannotWrite, 0));
  EXPECT_EQ(Read("precious"), "kept");
}

TEST_F(HttpFetcherTest, FallsBackOnlyIfNoResponseHasStarted) {
  EXPECT_EQ(Post(*MakeFetcher(), testing::kUnreachableUrl).body, "fallback");
  EXPECT_EQ(Download(*MakeFetcher(), testing::kUnreachableUrl, "file"), Downloaded(200, 0, 8));
  EXPECT_EQ(Read("file"), "fallback");

  HttpServer failing(HttpAnswer{.status = 500});
  HttpServer cutting(HttpAnswer{.body = "half", .delivery = Delivery::kCutOff});
  EXPECT_EQ(Download(*MakeFetcher(), failing.Url(), "file"), Downloaded(500, 0, 0));
  EXPECT_EQ(Post(*MakeFetcher(), cutting.Url()).body, std::nullopt);
  EXPECT_EQ(fallbacks_started_, 2);

  ASSERT_EQ(events_.size(), 4u);
  EXPECT_EQ(events_[0].url(), testing::kUnreachableUrl);
  EXPECT_EQ(events_[0].response_bytes(), 8);
  EXPECT_EQ(events_[0].error_code(), 0);
  EXPECT_EQ(events_[2].error_code(), 500);
  EXPECT_EQ(events_[3].error_code(), platform::kHttpErrorCutOff);
}

TEST_F(HttpFetcherTest, CancellingClosesTheConnectionAndStartsNoFallback) {
  HttpServer server(HttpAnswer{.delivery = Delivery::kSilence});
  const auto fetcher = MakeFetcher();
  base::TestFuture<Downloaded> outcome;
  base::OnceClosure cancel = StartDownload(*fetcher, server.Url(), "file", outcome.GetCallback());
  base::TaskEnvironment::Flush();
  ASSERT_TRUE(server.WaitForRequests(1));
  std::move(cancel).Run();
  EXPECT_EQ(outcome.Get(), Downloaded(-1, platform::kHttpErrorCancelled, 0));
  EXPECT_TRUE(server.WaitForAbandonedAnswers(1));
  EXPECT_EQ(fallbacks_started_, 0);
}

TEST_F(HttpFetcherTest, CompletesAtMostOnceWheneverItIsCancelledOrDestroyed) {
  HttpServer server(HttpAnswer{.body = std::string(100'000, 'x')});
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    auto fetcher = MakeFetcher();
    const bool destroys = round % 2;
    int completions = 0;
    base::OnceClosure cancel = StartDownload(*fetcher, server.Url(), std::to_string(round),
                                             base::BindOnce([&](Downloaded) {
                                               EXPECT_TRUE(fetcher);
                                               ++completions;
                                               if (round % 3 == 0) fetcher.reset();
                                             }));
    base::RunLoop loop;
    base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
        FROM_HERE, loop.QuitClosure(), base::Microseconds(random() % 2000));
    loop.Run();
    if (destroys) fetcher.reset();
    std::move(cancel).Run();
    base::TaskEnvironment::Flush();
    ASSERT_TRUE(completions == 1 || (destroys && completions == 0)) << round;
  }
  EXPECT_EQ(fallbacks_started_, 0);
}

using NetworkTest = FetcherFixture;

TEST_F(NetworkTest, UsesTheProxyThatThePolicyChooses) {
  HttpServer origin(HttpAnswer{.body = "origin"});
  HttpServer named(HttpAnswer{.body = "named"});
  HttpServer usual(HttpAnswer{.body = "usual"});
  setenv("http_proxy", usual.Url().c_str(), /*overwrite=*/1);
  const std::pair<std::optional<ProxyConfiguration>, const char*> kCases[] = {
      {std::nullopt, "usual"},
      {ProxyConfiguration{"direct", named.Url()}, "origin"},
      {ProxyConfiguration{"system", named.Url()}, "usual"},
      {ProxyConfiguration{"fixed_servers", named.Url()}, "named"},
      {ProxyConfiguration{"pac_script", "", named.Url()}, "usual"}};
  for (const auto& [proxy, answerer] : kCases)
    EXPECT_EQ(Post(*MakeNetworkFetcherFactory({}, proxy)->Create(), origin.Url()).body, answerer);
  EXPECT_EQ(named.requests().at(0).target, origin.Url());

  setenv("no_proxy", "*", /*overwrite=*/1);
  for (const auto& [mode, answerer] : {std::pair("system", "origin"), {"fixed_servers", "named"}}) {
    const ProxyConfiguration proxy = {mode, named.Url()};
    EXPECT_EQ(Post(*MakeNetworkFetcherFactory({}, proxy)->Create(), origin.Url()).body, answerer);
  }
  unsetenv("http_proxy");
  unsetenv("no_proxy");
}

TEST_F(NetworkTest, WritesTheBodiesOfAPostToTheHistoryButNoHeaders) {
  HttpServer server(HttpAnswer{.headers = {{"Set-Cookie", "secret"}}, .body = "\xFF\xFE"});
  HttpServer cutting(HttpAnswer{.body = "half", .delivery = Delivery::kCutOff});
  const auto factory = MakeNetworkFetcherFactory({});
  EXPECT_EQ(Post(*factory->Create(), server.Url()).set_cookie, "secret");
  Post(*factory->Create(), cutting.Url());
  base::TaskEnvironment::Flush();

  const std::string history = machine_.Read(machine_.InstallPath("updater_history.jsonl"));
  EXPECT_EQ(testing::LinesOf(history).size(), 4u);
  EXPECT_THAT(history, HasSubstr(R"("request":"request")"));
  EXPECT_THAT(history, HasSubstr(R"("response":"//4=")"));
  EXPECT_THAT(history, HasSubstr(R"("code":-1018)"));
  EXPECT_THAT(history, Not(HasSubstr("secret")));
}

TEST_F(NetworkTest, ShowsNobodyInstallDataAndWhatOpensAnAddress) {
  const auto factory = MakeNetworkFetcherFactory({});
  for (const char* body : {
           ")]}'\n{\"app\":[{\"appid\":\"notes\",\"data\":[{\"#text\":\"secret\"}],"
           "\"urls\":{\"url\":[{\"codebase\":\"https://me:secret@host/"
           "package?secret#secret\"}]}}]}",
           // These two responses aren't valid JSON.
           ")]}'\n{\"data\":[{\"#text\":\"secret\"}],}",
           ")]}'\n{\"url\":\"https://me:secret@host/\"",
       }) {
    HttpServer server(HttpAnswer{.body = body});
    Post(*factory->Create(), server.Url());
  }
  base::TaskEnvironment::Flush();
  const std::string history = machine_.Read(machine_.InstallPath("updater_history.jsonl"));
  EXPECT_THAT(history, HasSubstr(R"(\"appid\":\"notes\")"));
  EXPECT_THAT(history, HasSubstr("https://host/package"));
  EXPECT_THAT(history, Not(HasSubstr("secret")));
}

}  // namespace
}  // namespace updater
