/*
 * Drives the logger and the uploader together against a test server, and judges them by the
 * requests it receives and by the prefs. StartLogger builds both and can be called again within a
 * test to play the next process, as `data_` outlives them. The tests log metrics, whose URL serves
 * as a name, and flush them. A separate test feeds headers directly to the cookie parser.
 */
#include <gtest/gtest.h>

#include "base/system/sys_info.h"
#include "lumet/updater/event_logging/event_logger.h"
#include "lumet/updater/net/network.h"
#include "lumet/updater/schemas/telemetry_logger.pb.h"
#include "lumet/updater/schemas/usage_stats.pb.h"
#include "lumet/updater/state/prefs.h"
#include "lumet/updater/testing/test_machine.h"
#include "lumet/updater/util/version.h"
#include "testing/update_server/update_server.h"

namespace updater {
namespace {

namespace wire = enterprise_companion::telemetry_logger::proto;
using testing::HttpAnswer;
using Names = std::vector<std::string>;

// A value for `minimum_cooldown`. With this value, the logger can upload again immediately, unless
// the server asks for a cooldown.
constexpr base::TimeDelta kNoCooldown = base::Seconds(-1);

std::string AskToWait(base::TimeDelta time) {
  wire::LogResponse response;
  response.set_cooldown_ms(time.InMilliseconds());
  return response.SerializeAsString();
}

class StoppedClock final : public base::Clock {
 public:
  explicit StoppedClock(base::Time time) : time_(time) {}
  base::Time Now() const override { return time_; }

 private:
  const base::Time time_;
};

class EventLoggingTest : public testing::Test, public TestMachine {
 protected:
  // The uploader is replaced first, since the new EventLogger takes a weak pointer to it. The
  // stored attempt time is read here, so a test must set it before the call.
  void StartLogger(base::TimeDelta minimum_cooldown, bool flush_when_cooldown_ends = false,
                   std::unique_ptr<base::Clock> clock = std::make_unique<base::DefaultClock>()) {
    uploader_ = std::make_unique<LogUploader>(
        GURL(server_.url()), data_, base::BindRepeating([this] { return fetchers_->Create(); }));
    logger_ = TelemetryLogger::Create(
        std::make_unique<EventLogger>(
            EventLogger::Installation{UpdaterScope::kSystem, "1:a", false, true}, minimum_cooldown,
            uploader_->GetWeakPtr(), std::move(clock)),
        data_->GetNextLoggingAttemptTime(), flush_when_cooldown_ends);
  }

  void Log(const std::string& name) {
    proto::Pellam4Metric metric;
    metric.mutable_network_event()->set_url(name);
    logger_->Log(metric);
  }
  void Flush() {
    Await([&](auto done) { logger_->Flush(std::move(done)); });
  }
  void Upload(const std::string& name, HttpAnswer answer) {
    server_.ReplaceNextAnswer(std::move(answer));
    Log(name);
    Flush();
  }

  size_t UploadCount() { return server_.http().requests().size(); }
  testing::HttpRequest LastUpload() { return server_.http().requests().back(); }
  // Unwraps two layers: the LogRequest holds one log event, whose payload is the serialized batch.
  // Both layers carry the same time, since BuildRequest gives them the same `now_ms`.
  proto::Pellam4UsageStatsExtension LastBatch() {
    wire::LogRequest request;
    proto::Pellam4UsageStatsExtension batch;
    EXPECT_TRUE(request.ParseFromString(LastUpload().body) && request.log_events_size() == 1 &&
                batch.ParseFromString(request.log_events(0).payload()));
    EXPECT_EQ(request.log_source_id(), 2545);
    EXPECT_EQ(request.client_info().client_type(), 39);
    const int64_t age_ms =
        base::Time::Now().ToRoundedDownMillisecondsSinceUnixEpoch() - request.request_time_ms();
    EXPECT_TRUE(0 <= age_ms && age_ms < base::Hours(1).InMilliseconds()) << age_ms;
    EXPECT_EQ(request.log_events(0).event_time_ms(), request.request_time_ms());
    return batch;
  }
  Names LastNames() {
    const proto::Pellam4UsageStatsExtension batch = LastBatch();
    Names names;
    for (const auto& metric : batch.metrics()) names.push_back(metric.network_event().url());
    return names;
  }

  testing::UpdateServer server_;
  base::scoped_refptr<LocalPrefs> prefs_ = CreateLocalPrefs(scope());
  base::scoped_refptr<PersistedData> data_ =
      base::MakeRefCounted<PersistedData>(scope(), prefs_->GetPrefService(), nullptr);
  base::scoped_refptr<update_client::NetworkFetcherFactory> fetchers_ =
      MakeNetworkFetcherFactory(ExternalConstants());
  std::unique_ptr<LogUploader> uploader_;
  base::scoped_refptr<TelemetryLogger> logger_;
};

TEST_F(EventLoggingTest, SendsABatchAgainUntilItIsTakenOrRefused) {
  StartLogger(kNoCooldown);
  Flush();
  EXPECT_EQ(UploadCount(), 0u);

  // A lone 0xff byte isn't a complete protobuf field, so these bodies don't parse, and the
  // cooldown falls back to kNoCooldown, which starts no timer. The 503 and the cut-off answer
  // leave their events queued, so the third request carries a, b and c. The 200 clears all three
  // and the 400 clears d.
  Upload("a", {.status = 503, .body = "\xff"});
  Upload("b", {.body = "\xff\xff", .delivery = testing::Delivery::kCutOff});
  Upload("c", {.status = 200, .body = "\xff"});
  EXPECT_EQ(LastNames(), (Names{"a", "b", "c"}));
  Upload("d", {.status = 400, .body = "\xff"});
  EXPECT_EQ(LastNames(), Names{"d"});
  Upload("e", {.body = "\xff"});
  EXPECT_EQ(LastNames(), Names{"e"});

  EXPECT_EQ(LastUpload().header("content-type"), "application/x-protobuffer");
  const proto::Pellam4UsageStatsMetadata metadata = LastBatch().metadata();
  EXPECT_EQ(metadata.app_version(), GetUpdaterVersion());
  EXPECT_EQ(metadata.platform(), base::OperatingSystemName());
  EXPECT_EQ(metadata.os_version(), base::OperatingSystemVersion());
  EXPECT_EQ(metadata.cpu_architecture(), base::OperatingSystemArchitecture());
  EXPECT_EQ(metadata.p4_pellam_cohort_id(), "1:a");
  EXPECT_TRUE(metadata.is_machine() && metadata.is_managed_device() &&
              !metadata.is_cloud_managed());
}

TEST_F(EventLoggingTest, CoolsDownAndTellsTheNextProcessWhatTheServerAskedFor) {
  // With a minimum of 15 minutes, a request for 1 minute is raised to 15, while one for an hour is
  // kept. The longest TimeDelta saturates when it is added to the current time, so both bounds
  // below are then the latest possible time.
  const struct {
    std::string answer;
    std::optional<base::TimeDelta> stored;
  } kCases[] = {{AskToWait(base::Minutes(1)), base::Minutes(15)},
                {AskToWait(base::Hours(1)), base::Hours(1)},
                {AskToWait(base::TimeDelta::Max()), base::TimeDelta::Max()},
                {"\xff garbage", std::nullopt}};
  for (const auto& [answer, stored] : kCases) {
    // Clears what the previous case stored. Otherwise the logger would start in a cooldown and "a"
    // would not be sent.
    data_->SetNextLoggingAttemptTime(base::Time());
    StartLogger(base::Minutes(15));
    const size_t uploads = UploadCount();
    const base::Time before = base::Time::Now();
    Upload("a", {.body = answer});
    Log("b");
    Flush();
    ASSERT_EQ(UploadCount(), uploads + 1);

    // The time is already stored, since the logger posts it to this sequence before it posts the
    // end of the flush.
    const base::Time next = data_->GetNextLoggingAttemptTime();
    EXPECT_TRUE(stored ? before + *stored <= next && next <= base::Time::Now() + *stored
                       : next.is_null())
        << next;
    // The new logger knows only the stored time. The cooldown after the garbage existed just in
    // the old logger's timer, so there "c" is uploaded and the count grows by 2.
    StartLogger(base::Minutes(15));
    Log("c");
    Flush();
    EXPECT_EQ(UploadCount(), uploads + (stored ? 1 : 2));
  }
}

TEST_F(EventLoggingTest, KeepsWhatIsLoggedDuringAnUploadAndCanFlushByItself) {
  // A minimum of zero, unlike a negative one, starts a timer, and the automatic flush depends on
  // the end of that timer.
  StartLogger(base::TimeDelta(), /*flush_when_cooldown_ends=*/true);
  server_.ReplaceNextAnswer({.delivery = testing::Delivery::kHeld});
  Log("a");
  base::TestFuture<> first;
  logger_->Flush(first.GetCallback());
  Log("b");
  // Skipped because the first upload still waits for its answer, so this flush ends at once and
  // "b" stays queued.
  Flush();
  EXPECT_FALSE(first.IsReady());

  base::RunLoop until_second_upload;
  server_.Observe([quit = until_second_upload.QuitClosure()](const testing::HttpRequest& request) {
    // The two bytes before the name announce a length-delimited field of one byte. The literal is
    // in two pieces because "\x01b" would be read as a single hex escape, 0x1b.
    if (request.body.find("\x12\x01"
                          "b") != std::string::npos)
      quit.Run();
  });
  server_.http().Release();
  until_second_upload.Run();
  // The logger runs `done` before its timer can start the second upload, so the first flush has
  // ended by now.
  EXPECT_TRUE(first.IsReady());
  EXPECT_EQ(LastNames(), Names{"b"});
}

TEST_F(EventLoggingTest, ShowsItsCookieUntilThatExpires) {
  const auto upload_at = [&](base::Time now, HttpAnswer answer) {
    StartLogger(kNoCooldown, /*flush_when_cooldown_ends=*/false,
                std::make_unique<StoppedClock>(now));
    Upload("a", std::move(answer));
    return LastUpload().header("cookie");
  };
  // The Set-Cookie header below names no expiry, so the cookie lives 180 days from `start`. One
  // microsecond before `end` it is still sent, but at `end` it is deleted and the empty value goes
  // out. Cooldowns ignore the stopped clock.
  const base::Time start = *base::ParseUtcTime("2020-01-01T00:00:00Z");
  const base::Time end = start + base::Days(180);
  const HttpAnswer sets_cookie = {.headers = {{"Set-Cookie", "NID=abc; path=/"}}, .body = "\xff"};
  EXPECT_EQ(upload_at(start, sets_cookie), "NID=\"\"");
  EXPECT_EQ(upload_at(end - base::Microseconds(1), {.body = "\xff"}), "NID=abc");
  EXPECT_EQ(upload_at(end, {.body = "\xff"}), "NID=\"\"");
  EXPECT_EQ(data_->GetRemoteLoggingCookie(), std::nullopt);
}

TEST_F(EventLoggingTest, AFlushEndsAlsoWhenTheUploaderGoes) {
  StartLogger(kNoCooldown);
  server_.SpoilNextAnswer(testing::Fault::kSilence);
  Log("a");
  base::TestFuture<> flushed;
  logger_->Flush(flushed.GetCallback());
  // The upload has to start before the uploader is destroyed, so that the destructor finds a
  // waiting reply.
  base::TaskEnvironment::Flush();
  uploader_.reset();
  flushed.Wait();
  // The failed upload left "a" in the queue, so this flush tries again, and UploadOrFail answers
  // it without an uploader.
  Flush();
}

TEST(LoggingCookieTest, IsReadFromTheHeader) {
  const base::Time now = *base::ParseUtcTime("2020-01-01T00:00:00Z");
  const base::Time named = *base::ParseUtcTime("2015-10-21T07:28:00Z");
  // Only the first "=" splits, so a value can be "a=b". A date that can't be parsed, such as
  // "soon", leaves the earlier one in force. In the second header the last non-empty NID wins. The
  // cookie's name is case-sensitive, unlike "expires".
  const struct {
    const char* header;
    std::optional<RemoteLoggingCookie> cookie;
  } kCases[] = {
      {"NID=a=b; EXPIRES=Wed, 21 Oct 2015 07:28:00 GMT; expires=soon; path=/", {{"a=b", named}}},
      {" secure ;=x; NID=a; NID=b; NID=", {{"b", now + base::Days(180)}}},
      {"nid=abc", std::nullopt},
      {"NID=", std::nullopt},
      {"", std::nullopt}};
  for (const auto& [header, cookie] : kCases)
    EXPECT_EQ(ExtractLoggingCookie(now, header), cookie) << header;
}

}  // namespace
}  // namespace updater
