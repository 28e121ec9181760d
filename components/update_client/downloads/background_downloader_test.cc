#include "components/update_client/downloads/background_downloader.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <utility>

#include "base/functional/callback_helpers.h"
#include "base/values/json_reader.h"
#include "base/values/json_writer.h"
#include "components/update_client/downloads/znx_downloader_factory.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/net/network_fetcher.h"
#include "components/update_client/testing/engine_fixture.h"
#include "platform/http/http_transfer.h"
#include "testing/eventually.h"
#include "testing/update_server/update_server.h"

namespace update_client {
namespace {

using ::testing::ElementsAre;
using ::testing::Fault;
using Session = BackgroundDownloaderSharedSessionImpl;
using Future = base::TestFuture<Session::Outcome>;

// How far the tests have moved the monotonic clock forward. HTTP transfers time out by this clock.
std::atomic<base::TimeDelta> g_skipped_ticks;
const base::TimeTicksNowFunction g_real_ticks = std::exchange(
    base::g_time_ticks_now_function, [] { return g_real_ticks() + g_skipped_ticks.load(); });

class BackgroundDownloaderTest : public EngineFixture, public base::Clock {
 protected:
  base::Time Now() const override { return base::Time::Now() + skipped_; }

  // Opens the session again, as a new process would do.
  void Open() { session_.emplace(Path("cache"), "tasks", this); }
  void Start(Future& future, const GURL& url) {
    session_->DoStartDownload(url, std::ssize(content_), future.GetCallback());
  }
  Session::Outcome Download() {
    Future future;
    Start(future, url_);
    return future.Get();
  }
  std::string CachedFile() const { return "cache/" + CacheFileNameForUrl(url_); }

  static void RunUntil(const std::function<bool()>& condition) {
    ASSERT_TRUE(::testing::Eventually([&] {
      base::TaskEnvironment::Flush();
      return condition();
    }));
  }
  // Starts a download and closes the session when half of the file has arrived, as if the process
  // had ended. The session's directory then contains an unfinished task.
  void InterruptDownload() {
    Open();
    server_.SpoilNextDownload(Fault::kHeldMidway);
    session_->DoStartDownload(url_, std::ssize(content_), base::DoNothing());
    const base::FilePath partial = Path("cache/tasks").Append(List("cache/tasks").at(0));
    RunUntil([&] { return base::GetFileSize(partial) == std::ssize(content_) / 2; });
    session_.reset();
  }

  ::testing::UpdateServer server_;
  const std::string content_ = "first half, other half";
  const GURL url_{server_.Host("file", content_).urls[0]};
  base::TimeDelta skipped_;
  std::optional<Session> session_;
};

TEST_F(BackgroundDownloaderTest, ALaterProcessFetchesOnlyWhatIsMissing) {
  InterruptDownload();
  Write("cache/tasks/broken.task", "{");
  Open();
  const Session::Outcome outcome = Download();
  EXPECT_TRUE(outcome.is_handled);
  EXPECT_EQ(outcome.result.response, Path(CachedFile()));
  EXPECT_EQ(outcome.metrics.downloaded_bytes, 22);
  EXPECT_EQ(outcome.metrics.total_bytes, 22);
  EXPECT_EQ(Read(CachedFile()), content_);
  ASSERT_EQ(server_.downloads().size(), 2u);
  EXPECT_EQ(server_.http().requests()[1].header("range"), "bytes=11-");
  EXPECT_EQ(List("cache/tasks"), Names());
}

TEST_F(BackgroundDownloaderTest, BeginsAnewWhenTheServerKnowsNoRanges) {
  InterruptDownload();
  server_.ReplaceNextDownload({.body = content_});
  Open();
  EXPECT_EQ(Download().result.error, 0);
  EXPECT_EQ(Read(CachedFile()), content_);
}

TEST_F(BackgroundDownloaderTest, AcceptsNoMoreInTwoPartsThanInOne) {
  for (const auto delivery : {::testing::Delivery::kWhole, ::testing::Delivery::kChunked}) {
    InterruptDownload();
    server_.ReplaceNextDownload({.status = 206, .body = content_, .delivery = delivery});
    Open();
    EXPECT_EQ(Download().result.error, platform::kHttpErrorTooLarge);
  }
}

TEST_F(BackgroundDownloaderTest, AFileThatNobodyWaitsForIsKeptForTwoDays) {
  InterruptDownload();
  Open();
  RunUntil([&] { return base::PathExists(Path(CachedFile())); });
  Open();
  skipped_ = base::Hours(47);
  session_->StartPeriodicTasks();
  EXPECT_EQ(Download().metrics.total_bytes, 22);
  EXPECT_EQ(server_.downloads().size(), 2u);

  skipped_ = base::Hours(49);
  session_->StartPeriodicTasks();
  EXPECT_THAT(List("cache"), ElementsAre("tasks"));
}

TEST_F(BackgroundDownloaderTest, GivesUpATaskAfterThreeDays) {
  for (const auto& [hours, error] :
       {std::pair<int, int>(73, platform::kHttpErrorTimedOut), {71, 0}}) {
    InterruptDownload();
    const std::string record = "cache/tasks/" + List("cache/tasks").at(1);
    base::Value::Dict fields = base::JSONReader::ReadDict(Read(record), 0).value();
    fields.Set("created", base::Int64ToValue((Now() - base::Hours(hours)).ToInternalValue()));
    Write(record, base::WriteJson(fields).value());
    Open();
    EXPECT_EQ(Download().result.error, error) << hours;
    EXPECT_EQ(List("cache/tasks"), Names());
  }
}

TEST_F(BackgroundDownloaderTest, SaysWhyAFileHasNoPlaceInTheCache) {
  Write("cache", "no directory");
  Open();
  const Session::Outcome without_cache = Download();
  EXPECT_EQ(without_cache.result.error, 1101);
  EXPECT_FALSE(without_cache.is_handled);

  ASSERT_TRUE(base::DeleteFile(Path("cache")));
  Future blocked;
  Start(blocked, url_);
  ASSERT_TRUE(base::CreateDirectory(Path(CachedFile())));
  EXPECT_EQ(blocked.Get().result.error, 1102);
  EXPECT_FALSE(blocked.Get().is_handled);
  EXPECT_EQ(List("cache/tasks"), Names());
}

TEST_F(BackgroundDownloaderTest, LimitsItsTasksAndCancelsThoseThatStandStill) {
  const ::testing::HttpServer silent(
      ::testing::HttpAnswer{.delivery = ::testing::Delivery::kSilence});
  const auto url = [&](int number) { return GURL(silent.Url("/" + std::to_string(number))); };
  Open();
  Future stalled[10], duplicate, surplus, invalidated;
  for (int i = 0; i < 9; ++i) Start(stalled[i], url(i));
  // When this download is complete, the transfer thread has checked the timeouts of the others.
  g_skipped_ticks = base::Minutes(2);
  EXPECT_EQ(Download().result.error, 0);
  Start(stalled[9], url(9));
  Start(duplicate, url(3));
  Start(surplus, url(10));
  EXPECT_EQ(duplicate.Get().result.error, ToCode(ZnxDownloaderError::kDuplicateDownload));
  EXPECT_EQ(surplus.Get().result.error, ToCode(ZnxDownloaderError::kTooManyTasks));

  // A task is cancelled after 15 minutes without progress. This time begins when
  // `StartPeriodicTasks` sees the task for the first time.
  for (const int minutes : {60, 70, 76}) {
    EXPECT_FALSE(stalled[0].IsReady());
    skipped_ = base::Minutes(minutes);
    session_->StartPeriodicTasks();
  }
  for (Future& future : stalled) {
    ASSERT_TRUE(future.IsReady());
    EXPECT_EQ(future.Get().result.error, platform::kHttpErrorCancelled);
    EXPECT_FALSE(future.Get().is_handled);
  }

  // A new task for the same URL isn't cancelled immediately. It may again make no progress for 15
  // minutes.
  Start(invalidated, url(0));
  session_->StartPeriodicTasks();
  EXPECT_FALSE(invalidated.IsReady());
  session_->InvalidateAndCancel();
  EXPECT_EQ(invalidated.Get().result.error, platform::kHttpErrorCancelled);
  EXPECT_EQ(Download().result.error, ToCode(ZnxDownloaderError::kNoSession));
  EXPECT_EQ(List("cache/tasks"), Names());
}

TEST_F(BackgroundDownloaderTest, HeadsAChainThatEndsWithTheFetcher) {
  struct NoFetchers : NetworkFetcherFactory {
    std::unique_ptr<NetworkFetcher> Create() const override { return nullptr; }
  };
  const auto factory = MakeZnxDownloaderFactory(base::MakeRefCounted<NoFetchers>(), Path("cache"));
  const auto errors = [&](bool background_allowed) {
    const auto chain = factory->MakeZnxDownloader("Test", background_allowed);
    base::TestFuture<ZnxDownloader::Result> result;
    chain->StartDownload({url_}, HashOf(content_), std::ssize(content_), result.GetCallback());
    result.Wait();
    std::vector<std::pair<DownloaderKind, int>> attempts;
    for (const auto& attempt : chain->GetDownloadMetrics())
      attempts.emplace_back(attempt.downloader, attempt.error);
    return attempts;
  };
  using ::testing::Pair;
  using enum DownloaderKind;
  server_.ReplaceNextDownload({.body = content_ + "!"});
  EXPECT_THAT(errors(true), ElementsAre(Pair(kBackgroundSession, platform::kHttpErrorTooLarge),
                                        Pair(kUrlFetcher, -1)));
  server_.SpoilNextDownload(Fault::kNotFound);
  EXPECT_THAT(errors(true), ElementsAre(Pair(kBackgroundSession, 12)));
  EXPECT_THAT(errors(true), ElementsAre(Pair(kBackgroundSession, 0)));
  EXPECT_THAT(errors(false), ElementsAre(Pair(kUrlFetcher, -1)));
}

}  // namespace
}  // namespace update_client
