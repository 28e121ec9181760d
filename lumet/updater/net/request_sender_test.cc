// Tests the update client's `RequestSender` together with the updater's `HttpFetcher`, against real
// HTTP servers.

#include "components/update_client/sender/request_sender.h"

#include <gmock/gmock.h>

#include "base/scheduler/testing/task_environment.h"
#include "lumet/updater/net/http_fetcher.h"
#include "testing/update_server/update_server.h"

namespace updater {
namespace {

using testing::Fault;
using testing::HttpAnswer;
using testing::UpdateServer;

constexpr char kRequest[] = R"({"request":{}})";

// The error code, the response, and the number of seconds to wait before the next request.
using Outcome = std::tuple<int, std::string, int>;

class Factory final : public update_client::NetworkFetcherFactory {
 public:
  Factory(std::optional<HttpFetcherConfig> config, int& attempts)
      : config_(std::move(config)), attempts_(attempts) {}

  std::unique_ptr<update_client::NetworkFetcher> Create() const override {
    ++attempts_;
    return config_ ? std::make_unique<HttpFetcher>(*config_) : nullptr;
  }

 private:
  ~Factory() override = default;

  const std::optional<HttpFetcherConfig> config_;
  int& attempts_;
};

class RequestSenderTest : public testing::Test {
 protected:
  base::OnceClosure Start(const std::vector<std::string>& urls, base::TestFuture<Outcome>& outcome,
                          bool use_signing = true) {
    const auto report = [](base::OnceCallback<void(Outcome)> done, int error,
                           const std::string& response, int wait) {
      std::move(done).Run({error, response, wait});
    };
    return base::MakeRefCounted<update_client::RequestSender>(
               base::MakeRefCounted<Factory>(config_, attempts_), ProofKey{10, key_.public_der()})
        ->Send(std::vector<GURL>(urls.begin(), urls.end()), {{"X-Extra", "1"}}, kRequest,
               use_signing, base::BindOnce(report, outcome.GetCallback()));
  }

  Outcome Send(const std::vector<std::string>& urls, bool use_signing = true) {
    base::TestFuture<Outcome> outcome;
    Start(urls, outcome, use_signing);
    EXPECT_FALSE(outcome.IsReady());
    return outcome.Get();
  }

  base::TaskEnvironment tasks_;
  const testing::TestKey key_ = testing::TestKey::Ec();
  UpdateServer secure_{{.https = true}, key_};
  UpdateServer plain_{{}, key_};
  std::optional<HttpFetcherConfig> config_ =
      HttpFetcherConfig{.settings = {.authority_pem = secure_.http().authority_pem()},
                        .transports = {base::BindRepeating(&platform::StartHttpTransfer)}};
  int attempts_ = 0;
};

HttpAnswer Busy(const std::string& retry_after) {
  return {.status = 503, .headers = {{"x-retry-after", retry_after}}, .body = "busy"};
}

TEST_F(RequestSenderTest, SignsInTheQueryAndLeavesTheRestOfItAlone) {
  for (const auto& [ending, start] :
       std::map<std::string, std::string>{{"", ""}, {"?", "&"}, {"?a=1#fragment", "a=1&"}}) {
    secure_.ReplaceNextAnswer({.body = "answer"});
    EXPECT_EQ(Send({secure_.url() + ending}), Outcome(0, "answer", -1));
    const testing::HttpRequest heard = secure_.http().requests().back();
    EXPECT_THAT(heard.query(), testing::StartsWith(start + "cup2key=10:"));
    EXPECT_EQ(heard.body, kRequest);
    EXPECT_EQ(heard.header("content-type"), "application/json");
    EXPECT_EQ(heard.header("x-extra"), "1");
  }
  secure_.ReplaceNextAnswer({.body = "unproven"});
  EXPECT_EQ(Send({secure_.url()}, /*use_signing=*/false), Outcome(0, "unproven", -1));
  EXPECT_EQ(secure_.http().requests().back().target, "/update");
}

TEST_F(RequestSenderTest, ReportsAFaultOrGoesOnToTheNextAddressWithANewNonce) {
  constexpr std::pair<Fault, int> kCases[] = {
      {Fault::kServerError, 500},    {Fault::kNoProof, -10000}, {Fault::kWrongProof, -10000},
      {Fault::kChangedBody, -10000}, {Fault::kCutOff, 200},     {Fault::kEndless, 200}};
  UpdateServer first({}, key_);
  for (const auto& [fault, error] : kCases) {
    first.SpoilNextAnswer(fault);
    EXPECT_EQ(Send({first.url()}), Outcome(error, "", -1));

    first.SpoilNextAnswer(fault);
    plain_.ReplaceNextAnswer({.body = "second"});
    EXPECT_EQ(Send({first.url(), plain_.url()}), Outcome(0, "second", -1));
    EXPECT_NE(first.http().requests().back().query(), plain_.http().requests().back().query());
  }
}

TEST_F(RequestSenderTest, ReportsTheErrorOfTheLastAttempt) {
  plain_.SpoilNextAnswer(Fault::kServerError);
  EXPECT_EQ(Send({plain_.url(), testing::kUnreachableUrl}),
            Outcome(platform::kHttpErrorCannotConnect, "", -1));
  EXPECT_EQ(Send({}), Outcome(-10002, "", 0));
  config_.reset();
  EXPECT_EQ(Send({plain_.url(), plain_.url()}), Outcome(-10005, "", 0));
}

TEST_F(RequestSenderTest, LeavesAServerAloneOnlyIfItAsksOverASecureConnection) {
  for (const auto& [text, seconds] : std::map<std::string, int>{
           {"3600", 3600}, {"100000", 86400}, {"99999999999999999999", 86400}}) {
    secure_.ReplaceNextAnswer(Busy(text));
    EXPECT_EQ(Send({secure_.url(), plain_.url()}), Outcome(503, "", seconds));
  }
  EXPECT_TRUE(plain_.http().requests().empty());

  for (const char* text : {"-5", "+5", "5s", "soon"}) {
    secure_.ReplaceNextAnswer(Busy(text));
    EXPECT_EQ(Send({secure_.url()}), Outcome(503, "", -1)) << text;
  }
  plain_.ReplaceNextAnswer(Busy("3600"));
  secure_.ReplaceNextAnswer({.headers = {{"X-Retry-After", "60"}}, .body = "answer"});
  EXPECT_EQ(Send({plain_.url(), secure_.url()}), Outcome(0, "answer", 60));
}

TEST_F(RequestSenderTest, TakesTheProofFromTheEntityTagOnlyIfThereIsNoOther) {
  testing::HttpServer server([this](const testing::HttpRequest& request) {
    HttpAnswer answer = {.headers = {{"ETag", "W/\"" + MakeProof(key_, request, "answer") + "\""}},
                         .body = "answer"};
    if (request.path() == "/both") answer.headers.emplace("X-Cup-Server-Proof", "00:00");
    return answer;
  });
  EXPECT_EQ(Send({server.Url()}), Outcome(0, "answer", -1));
  EXPECT_EQ(Send({server.Url("/both")}), Outcome(-10000, "", -1));
}

TEST_F(RequestSenderTest, CancellingEndsTheTransferAndTheRound) {
  secure_.SpoilNextAnswer(Fault::kSilence);
  base::TestFuture<Outcome> outcome;
  base::OnceClosure cancel = Start({secure_.url(), plain_.url()}, outcome);
  ASSERT_TRUE(secure_.http().WaitForRequests(1));
  std::move(cancel).Run();
  EXPECT_FALSE(outcome.IsReady());
  EXPECT_EQ(outcome.Get(), Outcome(3, "", 0));
  EXPECT_TRUE(secure_.http().WaitForAbandonedAnswers(1));
  EXPECT_TRUE(plain_.http().requests().empty());

  base::TestFuture<Outcome> finished;
  plain_.ReplaceNextAnswer({.body = "answer"});
  cancel = Start({plain_.url()}, finished);
  finished.Wait();
  std::move(cancel).Run();
  tasks_.Flush();
  EXPECT_EQ(finished.Get(), Outcome(0, "answer", -1));
}

TEST_F(RequestSenderTest, MakesNoAttemptAfterACancelBetweenTwoOfThem) {
  config_.reset();
  for (int steps = 0; steps < 5; ++steps) {
    base::TestFuture<Outcome> outcome;
    base::OnceClosure cancel = Start({plain_.url(), plain_.url(), plain_.url()}, outcome);
    for (int i = 0; i < steps; ++i) {
      base::RunLoop loop;
      base::SequencedTaskRunner::GetCurrentDefault()->PostTask(FROM_HERE, loop.QuitClosure());
      loop.Run();
    }
    std::move(cancel).Run();
    const int attempts = attempts_;
    tasks_.Flush();
    EXPECT_EQ(outcome.Get(), Outcome(3, "", 0)) << steps;
    EXPECT_EQ(attempts_, attempts) << steps;
  }
}

}  // namespace
}  // namespace updater
