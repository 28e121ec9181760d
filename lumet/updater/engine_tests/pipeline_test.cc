// Tests how the update client runs pipelines. A pipeline is a list of steps in the update server's
// response, such as "download a patch, apply it, install the result".

#include <errno.h>

#include "base/functional/callback_helpers.h"
#include "components/puff/testing/patch_maker.h"
#include "components/update_client/downloads/znx_downloader.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/pipeline/operations.h"
#include "lumet/updater/engine_tests/update_fixture.h"

namespace update_client {
namespace {

using ::testing::ElementsAre;
using ::testing::Fault;
using Step = ::testing::Operation;

constexpr CategorizedError kMalformed = Categorize(ProtocolError::kMalformedPipeline);

// Offers updates for `kNotes`, with pipelines built from ready-made steps. The order of the
// members matters: `download_` hosts the bytes of `package_`, and `install_` names its hash, so
// `package_` must come first.
class PipelineTest : public UpdateFixture {
 protected:
  // Publishes version 2.0 with the given pipelines and returns the error of the update. The
  // package cache carries over to the next call in the same test, so several tests call this once
  // just to fill it.
  CategorizedError Run(std::vector<::testing::Pipeline> pipelines) {
    server_.Publish(kNotes, {.version = "2.0", .pipelines = std::move(pipelines)});
    return UpdateNotes();
  }

  const ::testing::Package package_ = PackageOf("2.0");
  const Step download_ = server_.Host("package", package_.bytes);
  const Step install_ = {.type = "znx3", .in = package_.sha256()};
};

TEST_F(PipelineTest, APipelineThatFailsSaysWhyAndLeavesNothing) {
  // This package stays in the cache, as the previous file for the patch rows. `package_` must not
  // get there, or rows that install it would skip the steps before the installation and succeed.
  const ::testing::Package old = PackageOf("1.0");
  ASSERT_EQ(Run({server_.FullPipeline(old)}), CategorizedError());
  installer_->TakeCalls();
  data().SetProductVersion(kNotes, base::Version("1.0"));

  const auto changed = [&](auto change) {
    Step step = download_;
    change(step);
    return step;
  };
  const auto patch = [&](const char* type, const std::string& previous) {
    return Step{.type = type, .out = package_.sha256(), .previous = previous};
  };
  // Rows with `kUpdateCheck` expect no `p:14`, even where `download_` comes first, since the whole
  // pipeline is checked before its first step runs. A lone `install_` passes that check and fails
  // only when it runs. In the events, 14 goes with downloads, 60 with `xz`, 61 with `zucc`, 62
  // with `puff`, 63 with `znx3` and 42 with `run`. 64 goes with an unknown step or a pipeline that
  // doesn't end with an installation.
  const struct {
    std::vector<Step> steps;
    ErrorCategory category;
    Names events;  // The expected events of the ping. The last one contains the error code.
  } kCases[] = {
      {{}, ErrorCategory::kUpdateCheck, {"p:64!-10017"}},
      {{download_, {.type = "foo"}, install_}, ErrorCategory::kUpdateCheck, {"p:64!-10014"}},
      {{changed([](Step& s) { s.urls.clear(); })}, ErrorCategory::kUpdateCheck, {"p:14!-10017"}},
      {{changed([](Step& s) { s.size = 0; })}, ErrorCategory::kUpdateCheck, {"p:14!-10017"}},
      {{changed([](Step& s) { s.out = ""; })}, ErrorCategory::kUpdateCheck, {"p:14!-10017"}},
      {{download_, patch("puff", ""), install_}, ErrorCategory::kUpdateCheck, {"p:62!-10017"}},
      {{download_, {.type = "znx3"}}, ErrorCategory::kUpdateCheck, {"p:63!-10017"}},
      {{{.type = "run"}}, ErrorCategory::kUpdateCheck, {"p:42!-10017"}},
      // Pipelines that don't end with an installation.
      {{download_}, ErrorCategory::kUpdateCheck, {"p:64!-10017"}},
      {{download_, {.type = "run", .path = "tool"}}, ErrorCategory::kUpdateCheck, {"p:64!-10017"}},
      {{download_, install_, download_}, ErrorCategory::kUpdateCheck, {"p:64!-10017"}},
      // Steps without an input file.
      {{{.type = "xz"}, install_}, ErrorCategory::kUpdateCheck, {"p:60!-10017"}},
      {{patch("zucc", old.sha256()), install_}, ErrorCategory::kUpdateCheck, {"p:61!-10017"}},
      {{install_}, ErrorCategory::kUnpack, {"p:63!1"}},
      // Steps with a wrong input file.
      {{changed([](Step& s) { s.out = HashOf("other"); }), install_},
       ErrorCategory::kDownload,
       {"p:14!12"}},
      {{changed([](Step& s) { --s.size; }), install_}, ErrorCategory::kDownload, {"p:14!200"}},
      {{changed([](Step& s) { s.urls[0] += "-gone"; }), install_},
       ErrorCategory::kDownload,
       {"p:14!404"}},
      {{download_, {.type = "xz"}, install_}, ErrorCategory::kUnpack, {"p:14", "p:60!27"}},
      {{download_, patch("puff", old.sha256()), install_},
       ErrorCategory::kUnpack,
       {"p:14", "p:62!14"}},
      {{download_, patch("zucc", old.sha256()), install_},
       ErrorCategory::kUnpack,
       {"p:14", "p:61!14"}},
      {{download_, patch("puff", HashOf("other")), install_},
       ErrorCategory::kUnpack,
       {"p:14", "p:62!23"}},
      {{download_, patch("puff", "../prefs.json"), install_},
       ErrorCategory::kUnpack,
       {"p:14", "p:62!23"}},
  };
  for (const auto& [steps, category, events] : kCases) {
    SCOPED_TRACE(events.back());
    const CategorizedError error = Run({{"p", steps}});
    EXPECT_EQ(error.category, category);
    Names expected = events;
    // The update's own event repeats the error of the pipeline's last event. For example,
    // `p:62!23` gives `!23`, so `3!23` must follow it.
    expected.push_back("3" + events.back().substr(events.back().find('!')));
    EXPECT_EQ(Events(), expected);
  }
  EXPECT_EQ(Run({}), kMalformed);
  EXPECT_TRUE(installer_->TakeCalls().empty());
  EXPECT_EQ(data().GetProductVersion(kNotes), base::Version("1.0"));
  EXPECT_TRUE(base::PathExists(Path("cache").Append(old.sha256())));
}

TEST_F(PipelineTest, APatchMustGiveThePromisedFile) {
  ASSERT_EQ(Run({{"full", {download_, install_}}}), CategorizedError());
  // This patch really turns `package_` into the package 6.6. Only the hash in `out` is wrong, so
  // the error must come from checking the result, not from applying the patch.
  const auto patch = puff::testing::MakePuffPatch(base::AsByteSpan(package_.bytes),
                                                  base::AsByteSpan(PackageOf("6.6").bytes));
  EXPECT_EQ(Run({{"p",
                  {server_.Host("patch", {patch.begin(), patch.end()}),
                   {.type = "puff", .out = HashOf("other"), .previous = package_.sha256()},
                   {.type = "znx3", .in = HashOf("other")}}}}),
            Categorize(UnpackerError::kPatchedHashMismatch));
}

TEST_F(PipelineTest, ARefusedPackageLeavesTheCachedOneAlone) {
  ASSERT_EQ(Run({{"full", {download_, install_}}}), CategorizedError());
  // Only the developer's key signs this package, while the configurator accepts only the
  // publisher's key.
  const ::testing::Package refused = PackageOf("3.0", {.signers = {::testing::DeveloperKey()}});
  EXPECT_EQ(Run({server_.FullPipeline(refused)}), Categorize(UnpackerError::kInvalidPackage, 8));
  base::TaskEnvironment::Flush();
  EXPECT_THAT(List("cache"), ::testing::UnorderedElementsAre("metadata.json", package_.sha256()));
}

TEST_F(PipelineTest, ASignedPackageThatCannotBeUnpackedIsNotFetchedAgain) {
  // The signature is good, but the signed content is no archive. The package enters the cache
  // before unpacking fails, so the second attempt finds it there and the server sees only one
  // download.
  const ::testing::Pipeline pipeline = server_.FullPipeline(::testing::SignArchive("no archive"));
  for (int attempt = 0; attempt < 2; ++attempt)
    EXPECT_EQ(Run({pipeline}), Categorize(UnpackerError::kUnzipFailed));
  EXPECT_EQ(server_.downloads().size(), 1u);
}

TEST_F(PipelineTest, FallsBackFromAddressToAddressAndFromPipelineToPipeline) {
  Step mirrored = download_;
  mirrored.urls = {::testing::kUnreachableUrl, download_.urls[0], download_.urls[0],
                   download_.urls[0]};
  const Step forged = server_.Host("forged", "forged");
  // Downloads that reach the server use up these answers in order. Pipeline `b` takes the first,
  // which equals the hosted bytes. Pipeline `c` takes the error 500 and then the reply that is cut
  // off, which still has status 200. Its last address works. The unreachable address uses up none.
  server_.ReplaceNextDownload({.body = "forged"});
  server_.SpoilNextDownload(Fault::kServerError);
  server_.SpoilNextDownload(Fault::kCutOff);
  EXPECT_EQ(Run({{"a", {{.type = "foo"}}},
                 {"b", {forged, {.type = "znx3", .in = forged.out}}},
                 {"c", {mirrored, install_}},
                 {"d", {download_, install_}}}),
            CategorizedError());
  // Each address that fails leaves its own event. Pipeline `d` leaves none, because `c` has
  // succeeded, and the final `3` carries no error from the pipelines before.
  EXPECT_THAT(Events(), ElementsAre("a:64!-10014", "b:14", "b:63!2", "c:14!-1007", "c:14!500",
                                    "c:14!200", "c:14", "c:63", "3"));
}

TEST_F(PipelineTest, TheServerChoosesNoPath) {
  // The first URL ends in a slash and so gives no file name. The second gives one of 300
  // characters, where macOS allows 255. A download named after its URL would fail both times.
  for (const std::string& name : {std::string(), std::string(300, 'n')}) {
    Step step = download_;
    step.urls[0] = server_.http().Url("/files/" + name);
    server_.ReplaceNextDownload({.body = package_.bytes});
    // If `in` were used as a file name in the cache, `cache/../escaped` would put the package
    // beside the cache directory.
    EXPECT_EQ(Run({{"p", {step, {.type = "znx3", .in = "../escaped"}}}}), CategorizedError());
    EXPECT_FALSE(base::PathExists(Path("escaped")));
  }
}

TEST_F(PipelineTest, SkipsAllThatLeadsToACachedPackage) {
  ASSERT_EQ(Run({{"full", {download_, install_}}}), CategorizedError());
  // The two middle steps could not work: the package is no `xz` file, and nothing is cached under
  // `b`. The update succeeds only because the package for `install_` is looked up first.
  EXPECT_EQ(
      Run({{"p",
            {download_, {.type = "xz"}, {.type = "puff", .out = "a", .previous = "b"}, install_}}}),
      CategorizedError());
  EXPECT_THAT(Events(), ElementsAre("p:63", "3"));
  EXPECT_TRUE(base::PathExists(Path("cache").Append(package_.sha256())));
}

TEST_F(PipelineTest, SaysWhichFileOrDirectoryCouldNotBeMade) {
  ASSERT_EQ(Run({{"full", {download_, install_}}}), CategorizedError());
  installer_->TakeCalls();

  // During the download, puts a directory where the patcher wants to write its output file. By
  // then, `tmp` contains the download's own directory, so `at(0)` finds it. The observer stays
  // set, but the later runs fail before they send a GET request.
  server_.Observe([this](const ::testing::HttpRequest& request) {
    if (request.method == "GET")
      base::CreateDirectory(Path("tmp").Append(List("tmp").at(0)).Append("delta_patch_out"));
  });
  EXPECT_EQ(Run({{"p",
                  {download_,
                   {.type = "puff", .out = HashOf("other"), .previous = package_.sha256()},
                   {.type = "znx3", .in = HashOf("other")}}}}),
            Categorize(UnpackerError::kPatchFailed, 2));

  // Without `tmp`, no temporary directory can be made. The next run has its package in the cache,
  // so the first thing it misses is the directory for unpacking.
  ASSERT_TRUE(base::DeleteFile(Path("tmp")));
  EXPECT_EQ(Run({{"cached", {download_, install_}}}),
            Categorize(UnpackerError::kNoUnpackDirectory, ENOENT));
  EXPECT_TRUE(installer_->TakeCalls().empty());
  // A hash that isn't in the cache forces a download, so this run already fails at the download
  // directory.
  Step not_cached = download_;
  not_cached.out = HashOf("other");
  EXPECT_EQ(Run({{"p", {not_cached, {.type = "znx3", .in = HashOf("other")}}}}),
            Categorize(ZnxDownloaderError::kNoDownloadDirectory));

  base::TestFuture<ZnxDownloader::Result> result;
  config_->downloaders->MakeZnxDownloader("Test", /*background_allowed=*/false)
      ->StartDownload({GURL(download_.urls[0])}, download_.out, package_.size(),
                      result.GetCallback());
  EXPECT_EQ(result.Get().error, ToCode(ZnxDownloaderError::kNoDownloadDirectory));
}

TEST_F(PipelineTest, AnActionIsReportedButNeverFailsAnUpdate) {
  struct FailingHandler : ActionHandler {
    void Handle(const base::FilePath& action, const std::string&, Callback done) override {
      actions.push_back(action.value());
      std::move(done).Run(false, 5, 0);
    }
    Names actions;
  };
  const std::vector<Step> steps = {
      download_, install_, {.type = "run", .path = "missing"}, {.type = "run", .path = "tool"}};
  EXPECT_EQ(Run({{"p", steps}}), CategorizedError());
  EXPECT_THAT(Events(), ElementsAre("p:14", "p:63", "3"));

  const auto handler = base::MakeRefCounted<FailingHandler>();
  records_[kNotes].action_handler = handler;
  EXPECT_EQ(Run({{"p", steps}}), CategorizedError());
  // The package now comes from the cache, hence no `p:14`. Only `tool` reaches the handler, as a
  // path below `/installed`. Its code 5 shows up in `p:42!5`, but not in the final `3`.
  EXPECT_THAT(Events(), ElementsAre("p:63", "p:42!5", "3"));
  EXPECT_THAT(handler->actions, ElementsAre("/installed/tool"));
}

TEST_F(PipelineTest, ActionsAloneAreNoUpdate) {
  // This step has a path, so it is well formed, unlike the `run` step in the first test. But it
  // installs nothing, so version 2.0 must not be recorded.
  server_.Publish(kNotes, {.version = "2.0", .pipelines = {{"p", {{.type = "run", .path = "x"}}}}});
  EXPECT_EQ(Update({kNotes}), UpdateClientError::kNone);
  EXPECT_EQ(Last(kNotes).state, ComponentStatus::kUpToDate);
  EXPECT_EQ(Last(kNotes).next_version, base::Version("1.0"));
  EXPECT_FALSE(data().GetProductVersion(kNotes).IsValid());
}

TEST_F(PipelineTest, ActionsDoNotMakeUpForAPackageThatFailed) {
  const ::testing::Pipeline actions = {"actions", {{.type = "run", .path = "x"}}};
  Step gone = server_.Host("second", PackageOf("3.0").bytes);
  gone.urls[0] += "-gone";
  const Step install_second = {.type = "znx3", .in = gone.out};
  // The download fails once at the start, and once after the steps of the first package. Both
  // times its error must outlast the pipeline `actions`, and no version is stored for a pipeline
  // that is only half done.
  for (const std::vector<Step>& steps :
       {std::vector{gone, install_second}, {download_, install_, gone, install_second}}) {
    EXPECT_EQ(Run({{"p", steps}, actions}), (CategorizedError{ErrorCategory::kDownload, 404}));
    EXPECT_FALSE(data().GetProductVersion(kNotes).IsValid());
  }
}

TEST_F(PipelineTest, InstallsEachPackageThatItNames) {
  const ::testing::Package second = PackageOf("3.0");
  std::vector<Step> steps = {download_, install_};
  for (const Step& step : server_.FullPipeline(second).operations) steps.push_back(step);
  // Install only the first package, as if the process had been killed before it could install the
  // second one.
  ASSERT_EQ(Run({{"first", {download_, install_}}}), CategorizedError());
  installer_->TakeCalls();
  EXPECT_EQ(Run({{"p", steps}}), CategorizedError());
  // The first package is cached and leaves only `p:63`, while the second one needs both steps. A
  // single `3` ends the update for both.
  EXPECT_THAT(Events(), ElementsAre("p:63", "p:14", "p:63", "3"));
  const std::vector<RecordingInstaller::Call> calls = installer_->TakeCalls();
  ASSERT_EQ(calls.size(), 2u);
  EXPECT_EQ(calls[0].version + " " + calls[1].version, "2.0 3.0");

  // This pipeline doesn't download the second package. The first package must not be installed in
  // its place.
  EXPECT_EQ(Run({{"p", {download_, install_, {.type = "znx3", .in = second.sha256()}}}}),
            Categorize(UnpackerError::kNoPackage));
}

TEST_F(PipelineTest, DownloadsOnlyWithRoomToSpareAndInTheBackgroundOnlyWhatIsLarge) {
  struct WatchingFactory : ZnxDownloaderFactory {
    base::scoped_refptr<ZnxDownloader> MakeZnxDownloader(const std::string& prefix,
                                                         bool background_allowed) const override {
      ways.push_back(background_allowed ? "background" : "direct");
      return real->MakeZnxDownloader(prefix, background_allowed);
    }
    base::scoped_refptr<ZnxDownloaderFactory> real;
    mutable Names ways;
  };
  const auto factory = base::MakeRefCounted<WatchingFactory>();
  // The configurator gets the watching factory, which passes its calls on to the one that was
  // there before.
  factory->real = std::exchange(config_->downloaders, factory);

  constexpr int64_t kLarge = 10'000'000;
  // The values lie on the limits. For 10,000,000 bytes, 20,000,001 free bytes are too few and
  // 20,000,002 are enough. A free space of -1 also counts as too little. The background needs at
  // least 10,000,000 bytes, an update that isn't in the foreground, and the configurator's
  // consent. Empty `ways` mean that no downloader may be made at all.
  const struct {
    int64_t size, available;
    bool is_foreground, enabled;
    Names ways;
  } kCases[] = {{kLarge, 2 * kLarge + 1, false, true, {}},
                {kLarge, -1, false, true, {}},
                {kLarge, 2 * kLarge + 2, false, true, {"background"}},
                {kLarge - 1, 3 * kLarge, false, true, {"direct"}},
                {kLarge, 3 * kLarge, true, true, {"direct"}},
                {kLarge, 3 * kLarge, false, false, {"direct"}}};
  for (const auto& [size, available, is_foreground, enabled, ways] : kCases) {
    config_->background_downloads = enabled;
    // Runs the operation without the update client, so that the test can make up the free space.
    // The hosted file is the same for each row; only the stated size differs.
    OperationResult step;
    step.sha256_out = download_.out;
    step.size = size;
    step.urls = {GURL(download_.urls[0])};
    const OperationContext context = {
        .config = config_,
        .get_available_space = base::BindRepeating(
            [](int64_t bytes, const base::FilePath&) { return bytes; }, available),
        .is_foreground = is_foreground,
        .track_state = base::DoNothing(),
        .add_event = base::DoNothing(),
        .download_progress = base::DoNothing()};

    base::TestFuture<OperationOutcome> done;
    DownloadOperation(context, step, base::FilePath(), done.GetCallback());
    const OperationOutcome outcome = done.Get();
    EXPECT_EQ(outcome.has_value() ? CategorizedError() : outcome.error(),
              ways.empty() ? Categorize(ZnxDownloaderError::kDiskFull) : CategorizedError());
    // The operation leaves the downloaded file to its caller, so the test has to remove it and its
    // directory.
    if (outcome.has_value()) DeleteFileAndEmptyParent(outcome.value());
    EXPECT_EQ(std::exchange(factory->ways, {}), ways);
  }
}

}  // namespace
}  // namespace update_client
