#include "components/update_client/downloads/znx_downloader.h"

#include <map>

#include "base/functional/callback_helpers.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/model/post.h"
#include "components/update_client/testing/engine_fixture.h"

namespace update_client {
namespace {

constexpr int kNetworkError = -1007;
constexpr int kGoodFile = 0;
constexpr int kWrongFile = ToCode(ZnxDownloaderError::kBadHash);

GURL Url(char name) { return GURL(std::string("http://server/") + name); }

// Ends the attempt for each address with the outcome that `outcomes` has for it.
class ScriptedDownloader : public ZnxDownloader {
 public:
  ScriptedDownloader(base::scoped_refptr<ZnxDownloader> successor, DownloaderKind kind,
                     base::FilePath file, std::map<char, int> outcomes)
      : ZnxDownloader(std::move(successor)),
        kind_(kind),
        file_(std::move(file)),
        outcomes_(std::move(outcomes)) {}

 private:
  base::OnceClosure DoStartDownload(const GURL& url) override {
    OnDownloadProgress(1, max_size());
    const int outcome = outcomes_.at(url.spec().back());
    Result result = {.error = outcome};
    if (outcome == kGoodFile || outcome == kWrongFile) {
      base::CreateDirectory(file_.DirName());
      base::WriteFile(file_, outcome == kGoodFile ? "good" : "wrong");
      result = {.response = file_};
    }
    Post(base::BindOnce(&ScriptedDownloader::OnDownloadComplete, this,
                        !result.error || IsServerErrorStatus(outcome), result,
                        DownloadMetrics{.url = url, .downloader = kind_, .error = result.error}));
    return base::DoNothing();
  }

  const DownloaderKind kind_;
  const base::FilePath file_;
  const std::map<char, int> outcomes_;
};

using ZnxDownloaderTest = EngineFixture;

TEST_F(ZnxDownloaderTest, GivesItsSuccessorTheAddressesThatWereNotHandled) {
  const struct {
    std::map<char, int> head, successor;
    const char* attempts;  // Attempts of `head` are in upper case.
    int error;
  } kCases[] = {
      {{{'a', kGoodFile}}, {}, "A0 ", 0},
      {{{'a', kWrongFile}, {'b', kGoodFile}}, {}, "A12 B0 ", 0},
      {{{'a', 503}, {'b', kNetworkError}}, {{'b', kGoodFile}}, "A503 B-1007 b0 ", 0},
      {{{'a', 404}, {'b', 500}}, {{'a', 403}}, "A404 B500 a403 ", 403},
      {{{'a', kNetworkError}, {'b', 404}},
       {{'a', 599}, {'b', kWrongFile}},
       "A-1007 B404 a599 b12 ",
       12},
      {{{'a', kWrongFile}, {'b', 503}}, {}, "A12 B503 ", 503},
  };
  for (const auto& [head, successor, expected_attempts, error] : kCases) {
    SCOPED_TRACE(expected_attempts);
    const base::FilePath file = Path("tmp/download/file");
    const auto chain = base::MakeRefCounted<ScriptedDownloader>(
        base::MakeRefCounted<ScriptedDownloader>(nullptr, DownloaderKind::kUrlFetcher, file,
                                                 successor),
        DownloaderKind::kBackgroundSession, file, head);
    int progress_reports = 0;
    chain->SetProgressCallback(base::BindRepeating([&](int64_t, int64_t) { ++progress_reports; }));
    base::TestFuture<ZnxDownloader::Result> result;
    chain->StartDownload({Url('a'), Url('b')}, HashOf("good"), 4, result.GetCallback());

    EXPECT_EQ(result.Get().error, error);
    EXPECT_EQ(result.Get().response, error ? base::FilePath() : file);
    EXPECT_EQ(List("tmp").empty(), error != 0);
    EXPECT_EQ(progress_reports, 1);
    std::string attempts;
    for (const auto& attempt : chain->GetDownloadMetrics()) {
      const char name = attempt.url.spec().back();
      attempts +=
          attempt.downloader == DownloaderKind::kUrlFetcher ? name : base::ToUpperASCII(name);
      attempts += std::to_string(attempt.error) + " ";
    }
    EXPECT_EQ(attempts, expected_attempts);
    base::DeletePathRecursively(file.DirName());
  }
}

TEST_F(ZnxDownloaderTest, NeedsAddressesAndAHash) {
  const struct {
    std::vector<GURL> urls;
    std::string hash;
    ZnxDownloaderError error;
  } kCases[] = {{{}, "", ZnxDownloaderError::kNoUrl},
                {{Url('a')}, "", ZnxDownloaderError::kNoHash},
                {{Url('a')}, HashOf("good").substr(2), ZnxDownloaderError::kBadHash},
                {{Url('a')}, HashOf("good") + "00", ZnxDownloaderError::kBadHash}};
  for (const auto& [urls, hash, error] : kCases) {
    base::TestFuture<ZnxDownloader::Result> result;
    base::MakeRefCounted<ScriptedDownloader>(nullptr, DownloaderKind::kUrlFetcher,
                                             Path("tmp/download/file"),
                                             std::map<char, int>{{'a', kGoodFile}})
        ->StartDownload(urls, hash, 4, result.GetCallback());
    EXPECT_FALSE(result.IsReady());
    EXPECT_EQ(result.Get().error, ToCode(error)) << hash;
  }
}

}  // namespace
}  // namespace update_client
