// Tests whole updates, from the update check to the ping.

#include "base/core/histogram_functions.h"
#include "base/process/launch.h"
#include "base/scheduler/executor/current_thread.h"
#include "base/strings/base64.h"
#include "base/threading/platform_thread.h"
#include "base/trace_event/trace_recording.h"
#include "components/exe_delta/testing/patch_maker.h"
#include "components/puff/testing/patch_maker.h"
#include "components/update_client/znx/znx_verifier.h"
#include "lumet/updater/engine_tests/update_fixture.h"

namespace update_client {
namespace {

using base::Version;
using ::testing::ElementsAre;
using ::testing::Package;
using ::testing::UnorderedElementsAre;
using enum ComponentStatus;

// Adds the two helpers that the tests share. `ExpectInstalled` checks an update and also moves the
// fixture on: it empties the list of recorded calls and sets the installed version, so its calls
// must follow the order of the updates.
class UpdateTest : public UpdateFixture {
 protected:
  // Runs a command-line tool on a file in the directory of the test and returns what it writes to
  // its standard output. The file "plain" is replaced by each call. Nested calls still work,
  // because the inner result is already in memory when the outer call writes the file.
  std::string Compress(std::string_view content, const char* tool = "xz") {
    Write("plain", content);
    std::string compressed;
    EXPECT_TRUE(base::GetAppOutput({tool, "-1c", Path("plain").value()}, &compressed));
    return compressed;
  }

  // Checks that the last update has installed `version`. In the next update, `version` is the
  // installed version.
  void ExpectInstalled(const std::string& version, const Package& package) {
    // Taking the calls also empties the list, so the count below covers only what has happened
    // since the last call of `TakeCalls`.
    const std::vector<RecordingInstaller::Call> calls = installer_->TakeCalls();
    // A failed ASSERT leaves only this helper, not the test that called it. It is needed here
    // because `calls[0]` doesn't exist if nothing was installed.
    ASSERT_EQ(calls.size(), 1u);
    EXPECT_EQ(calls[0].version, version);
    EXPECT_EQ(data().GetProductVersion(kNotes), Version(version));
    // At this point, the record still has the version from before the update, for example 1.0
    // after the update to 2.0. That's why the record is changed only in the last line.
    EXPECT_EQ(data().GetMaxPreviousProductVersion(kNotes), records_[kNotes].version);
    // Lets the tasks that are still pending finish before the directory is listed.
    base::TaskEnvironment::Flush();
    // The cache has exactly one package, named after its hash. After a patch, the package that was
    // its base must therefore be gone.
    EXPECT_THAT(List("cache"), UnorderedElementsAre("metadata.json", package.sha256()));
    records_[kNotes].version = Version(version);
  }
};

// Goes through a chain of updates in which each one needs the result of the previous one: the
// patches for 3.0 and 4.0 apply to the package that the preceding update has left in the cache.
// The order of the steps can't be changed.
TEST_F(UpdateTest, InstallsAFullPackageAndThenPatchesIt) {
  const Package two = PackageOf("2.0"), three = PackageOf("3.0"), four = PackageOf("4.0"),
                five = PackageOf("5.0");
  server_.Publish(kNotes, "2.0", two);
  EXPECT_EQ(Update({kNotes}, UpdateServerType::kDefaultLegacy), UpdateClientError::kNone);
  EXPECT_THAT(States(kNotes),
              ElementsAre(kChecking, kCanUpdate, kDownloading, kUpdating, kUpdated));
  EXPECT_EQ(Last(kNotes).downloaded_bytes, two.size());
  EXPECT_EQ(Last(kNotes).total_bytes, two.size());
  // The installer reports 40, then 150, and 99 only after its result. Neither the value above 100
  // nor the late one may replace the 40.
  EXPECT_EQ(Last(kNotes).install_progress, 40);
  EXPECT_EQ(Last(kNotes).component->version, Version("2.0"));
  // With `kDefaultLegacy`, the update ends without a ping. The count at the end of this test
  // relies on that.
  EXPECT_TRUE(server_.pings().empty());
  ExpectInstalled("2.0", two);

  // The patch leads from one whole package file to the other, not between their contents. The
  // client can thus check the result by the hash of the package and then unpack it like a
  // download.
  const auto puff =
      puff::testing::MakePuffPatch(base::AsByteSpan(two.bytes), base::AsByteSpan(three.bytes));
  // The output of each operation is the input of the next: the downloaded patch, then the package
  // built from it and from the cached one with the hash `previous`, then the installation. `out`
  // and the following `in` are the same hash because they describe the same file.
  server_.Publish(
      kNotes, {.version = "3.0",
               .pipelines = {{"p",
                              {server_.Host("3.puff", {puff.begin(), puff.end()}),
                               {.type = "puff", .out = three.sha256(), .previous = two.sha256()},
                               {.type = "znx3", .in = three.sha256()}}}}});
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  // The client tells the server which package it has in its cache, here that of version 2.0, which
  // is the one that the patch needs.
  EXPECT_EQ(Json(AppOf(server_.checks().back()).Find("cached_items")),
            R"([{"sha256":")" + two.sha256() + R"("}])");
  // Each operation leaves an event with the name of its pipeline, in the order in which they ran.
  // The last event is about the update as a whole and has no pipeline.
  EXPECT_THAT(Events(), ElementsAre("p:14", "p:62", "p:63", "3"));
  ExpectInstalled("3.0", three);

  // The packages aren't executables, so the patch is made with `kNoOp`.
  const auto zucc = exe_delta::testing::MakePatch(
      exe_delta::ByteView(base::AsByteSpan(three.bytes)),
      exe_delta::ByteView(base::AsByteSpan(four.bytes)), exe_delta::ExecutableType::kNoOp);
  // The patch itself is compressed here, so an operation "xz" must come before "zucc". It's one
  // operation more than in the previous update, and there is one event more.
  server_.Publish(
      kNotes, {.version = "4.0",
               .pipelines = {{"z",
                              {server_.Host("4.xz", Compress(base::AsStringView(zucc))),
                               {.type = "xz"},
                               {.type = "zucc", .out = four.sha256(), .previous = three.sha256()},
                               {.type = "znx3", .in = four.sha256()}}}}});
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  EXPECT_THAT(Events(), ElementsAre("z:14", "z:60", "z:61", "z:63", "3"));
  ExpectInstalled("4.0", four);

  // This pipeline has no `previous`: the download is the whole package in compressed form, and the
  // cached version 4.0 isn't used.
  server_.Publish(kNotes, {.version = "5.0",
                           .pipelines = {{"x",
                                          {server_.Host("5.xz", Compress(five.bytes)),
                                           {.type = "xz"},
                                           {.type = "znx3", .in = five.sha256()}}}}});
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  ExpectInstalled("5.0", five);

  // `ExpectInstalled` has set the record to 5.0, which is also the published version, so nothing
  // is left to install.
  EXPECT_EQ(Update({kNotes}), UpdateClientError::kNone);
  EXPECT_THAT(States(kNotes), ElementsAre(kChecking, kUpToDate));
  EXPECT_EQ(Last(kNotes).next_version, Version("5.0"));
  // The pings are those for 3.0, 4.0 and 5.0. The first update and the last check, which found
  // nothing new, have sent none.
  EXPECT_EQ(server_.pings().size(), 3u);
}

// Two operations of the same type follow each other here, and the downloads have names that an
// operation could also give to its output. If an operation opened its output under the name of its
// input, it would destroy what it still has to read.
TEST_F(UpdateTest, NoStepWritesOverItsInput) {
  const Package two = PackageOf("2.0"), three = PackageOf("3.0");
  // The base is version 2.0 in each case, whatever the content is. Both patches below therefore
  // have the same `previous`.
  const auto patch_to = [&](std::string_view content) {
    return std::string(base::AsStringView(
        puff::testing::MakePuffPatch(base::AsByteSpan(two.bytes), base::AsByteSpan(content))));
  };
  // The package is compressed twice. The first "xz" turns the download into another xz file, and
  // the second one turns that into the package.
  server_.Publish(kNotes,
                  {.version = "2.0",
                   .pipelines = {{"x",
                                  {server_.Host("decoded_xz", Compress(Compress(two.bytes))),
                                   {.type = "xz"},
                                   {.type = "xz"},
                                   {.type = "znx3", .in = two.sha256()}}}}});
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  ExpectInstalled("2.0", two);

  // `inner` is a patch from 2.0 to 3.0, and the download is a patch from 2.0 to `inner`. The first
  // "puff" thus produces a patch, which is checked against `HashOf(inner)`, and the second one
  // applies that patch to 2.0 again and gets the package of 3.0.
  const std::string inner = patch_to(three.bytes);
  server_.Publish(
      kNotes, {.version = "3.0",
               .pipelines = {{"p",
                              {server_.Host("delta_patch_out", patch_to(inner)),
                               {.type = "puff", .out = HashOf(inner), .previous = two.sha256()},
                               {.type = "puff", .out = three.sha256(), .previous = two.sha256()},
                               {.type = "znx3", .in = three.sha256()}}}}});
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  ExpectInstalled("3.0", three);
}

TEST_F(UpdateTest, AFirstInstallGetsWhatTheServerSentAndIsReportedInFull) {
  ZnxComponent& record = records_[kNotes];
  // A version without a value isn't valid, which stands for an application that isn't installed
  // yet.
  record.version = Version();
  record.fingerprint = "fp";
  // Selects one of the entries of `install_data` below. With "b", the installer must get "right"
  // and not "wrong".
  record.install_data_index = "b";
  data().SetInstallId(kNotes, "iid");
  // The header of the package has this content compressed. The installer must find it
  // uncompressed, as "{}".
  const Package package = PackageOf("2.0", {.verified_contents = Compress("{}", "gzip")});
  server_.Publish(kNotes, {.version = "2.0",
                           .pipelines = {server_.FullPipeline(package, "Notes.dmg", "--quiet")},
                           .offered_to_all = true,
                           .install_data = {{"a", "wrong"}, {"b", "right"}},
                           .custom_attributes = {{"_note", "hello"}}});
  installer_->result = {.installer_text = "done"};

  base::TestFuture<UpdateClientError> result;
  // `Install` is called directly, because the helper `Update` covers only updates. The fixture's
  // `items_` is still empty at the start of a test and needs no clearing.
  client_->Install(kNotes, Records(), Recorder(), /*is_foreground=*/true, result.GetCallback());
  EXPECT_EQ(result.Get(), UpdateClientError::kNone);

  const std::vector<RecordingInstaller::Call> calls = installer_->TakeCalls();
  ASSERT_EQ(calls.size(), 1u);
  EXPECT_EQ(calls[0].params, (InstallParams{"Notes.dmg", "--quiet", "right"}));
  EXPECT_EQ(calls[0].public_key, base::Base64Encode(::testing::DeveloperKey().public_der()));
  EXPECT_EQ(calls[0].verified_contents, "{}");
  EXPECT_EQ(Last(kNotes).installer_result, installer_->result);
  EXPECT_EQ(Last(kNotes).custom_updatecheck_data.at("_note"), "hello");
  EXPECT_EQ(data().GetFingerprint(kNotes), "fp");

  EXPECT_EQ(Json(AppOf(server_.checks().back()).Find("installsource")), R"("ondemand")");
  const base::Value::Dict app = AppOf(server_.pings().back());
  // The check and the ping of one installation have the same session, so that the server can
  // relate them to each other.
  EXPECT_EQ(Json(server_.pings().back().Find("sessionid")),
            Json(server_.checks().back().Find("sessionid")));
  EXPECT_EQ(Json(app.Find("iid")), R"("iid")");
  const base::Value::List& events = *app.FindList("events");
  // The full pipeline accounts for two events, one for the download and one for the package. The
  // third is about the installation as a whole.
  ASSERT_EQ(events.size(), 3u);
  const base::Value::Dict& download = events[0].GetDict();
  EXPECT_EQ(Json(download.Find("downloader")), R"("direct")");
  EXPECT_EQ(download.FindDouble("downloaded"), package.size());
  EXPECT_EQ(download.FindDouble("total"), package.size());
  // The comparison is with the whole event, so an additional field would fail as well. The type is
  // 2, where the updates in the first test end with 3, and there is no previous version, only the
  // previous fingerprint.
  EXPECT_EQ(Json(&events[2]), R"({"eventresult":1,"eventtype":2,"nextversion":"2.0",)"
                              R"("previousfp":{"fingerprint":"fp"}})");
}

// Each package fails before the installer is called. The number after `kInvalidPackage` tells the
// reasons apart: 7 for changed content, 8 if a required signature is absent, and 1 for a wrong
// start of the file. The last package has valid signatures, but they are for something that isn't
// an archive, so it fails only when it is unpacked.
TEST_F(UpdateTest, NoInstallerSeesAPackageWithoutTheRightSignatures) {
  Package changed = PackageOf("2.0");
  // Flips one bit near the end. The size and the header stay as they were, but the content no
  // longer matches what was signed.
  changed.bytes[changed.bytes.size() - 100] ^= 1;
  const auto other_key = ::testing::TestKey::Ec().hash();
  const struct {
    Package package;
    std::vector<uint8_t> required_key;
    CategorizedError error;
  } kCases[] = {
      {changed, {}, Categorize(UnpackerError::kInvalidPackage, 7)},
      {PackageOf("2.0", {.signers = {::testing::DeveloperKey()}}),
       {},
       Categorize(UnpackerError::kInvalidPackage, 8)},
      {PackageOf("2.0"),
       {other_key.begin(), other_key.end()},
       Categorize(UnpackerError::kInvalidPackage, 8)},
      {PackageOf("2.0", {.magic = "ZnOD"}), {}, Categorize(UnpackerError::kInvalidPackage, 1)},
      {::testing::SignArchive("no archive"), {}, Categorize(UnpackerError::kUnzipFailed)},
  };
  for (const auto& [package, required_key, error] : kCases) {
    // Assigned in each pass, also if it's empty, so that no case inherits the key of the one
    // before it.
    records_[kNotes].required_key_hash = required_key;
    server_.Publish(kNotes, "2.0", package);
    EXPECT_EQ(UpdateNotes(), error);
    // The installer hasn't run, but the item has an installer result nevertheless, with the same
    // error.
    EXPECT_EQ(Last(kNotes).installer_result, InstallerResult{error});
  }
  EXPECT_TRUE(installer_->TakeCalls().empty());
  EXPECT_FALSE(data().GetProductVersion(kNotes).IsValid());
}

// The previous test shows that a package signed only by the developer is rejected by default.
// Here, the format in the record lifts the demand for the publisher's signature, while the
// developer's key is still required.
TEST_F(UpdateTest, TheRecordSaysWhetherThePublisherMustHaveSigned) {
  const Package package = PackageOf("2.0", {.signers = {::testing::DeveloperKey()}});
  const auto developer = ::testing::DeveloperKey().hash();
  records_[kNotes].package_format = ToCode(VerifierFormat::kNoPublisherProof);
  records_[kNotes].required_key_hash = {developer.begin(), developer.end()};
  server_.Publish(kNotes, "2.0", package);
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  ExpectInstalled("2.0", package);
}

// The file "verified_contents.json" can be in a package's archive, which is signed, and also in the
// package's header, which isn't signed. The file in the header must not replace the one in the
// archive. If the file in the header is damaged, the update succeeds without it.
TEST_F(UpdateTest, VerifiedContentsNeitherReplaceThoseOfTheArchiveNorFailAnUpdate) {
  // In the second case, the archive has no such file. The read in `RecordingInstaller` then leaves
  // the string empty, which is the expected value.
  const std::pair<Package, const char*> kCases[] = {
      {::testing::MakePackage({{"version", "2.0"}, {"_metadata/verified_contents.json", "signed"}},
                              {.verified_contents = Compress("unsigned", "gzip")}),
       "signed"},
      {PackageOf("2.0", {.verified_contents = "not compressed"}), ""}};
  for (const auto& [package, contents] : kCases) {
    // The record stays at version 1.0 because this test doesn't call `ExpectInstalled`. Version
    // 2.0 is therefore offered again in the second pass.
    server_.Publish(kNotes, "2.0", package);
    EXPECT_EQ(UpdateNotes(), CategorizedError());
    EXPECT_EQ(installer_->TakeCalls().at(0).verified_contents, contents);
  }
}

// The first attempt downloads the package and fails in the installer. The second one calls the
// installer again with the cached package, so there are two calls but one download.
TEST_F(UpdateTest, AFailedInstallIsRepeatedFromTheCacheUnlessThatIsDamaged) {
  const Package package = PackageOf("2.0");
  server_.Publish(kNotes, "2.0", package);
  // An error of the installer must arrive unchanged, with its category, its code and its extra
  // code.
  installer_->result = {{ErrorCategory::kInstall, 74103, 3}};
  EXPECT_EQ(UpdateNotes(), installer_->result.error);
  EXPECT_EQ(UpdateNotes(), installer_->result.error);
  EXPECT_EQ(server_.downloads().size(), 1u);
  EXPECT_FALSE(data().GetProductVersion(kNotes).IsValid());
  EXPECT_EQ(installer_->TakeCalls().size(), 2u);

  // The name of the file is the hash of the package, which this content no longer matches. The
  // client must notice that and download the package a second time instead of failing.
  Write("cache/" + package.sha256(), "damaged");
  installer_->result = {};
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  EXPECT_EQ(server_.downloads().size(), 2u);
  ExpectInstalled("2.0", package);
}

TEST_F(UpdateTest, InstallsWithoutKeepingThePackage) {
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  records_[kNotes].allow_cached_copies = false;
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  base::TaskEnvironment::Flush();
  // Only the metadata is left. The package was needed for the installation, but isn't kept.
  EXPECT_THAT(List("cache"), ElementsAre("metadata.json"));

  // A cache that was created with `std::nullopt` must not prevent an update either. The record
  // still has version 1.0, so the same package is installed a second time.
  config_->cache = base::MakeRefCounted<ZnxCache>(std::nullopt);
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  EXPECT_EQ(installer_->TakeCalls().size(), 2u);
}

// The updater passes no installer for an application that it can't reach at the moment, for example
// because its disk isn't mounted. The user must find out nevertheless that there is an update.
TEST_F(UpdateTest, AnOfferFailsWhereThereIsNoInstaller) {
  records_[kNotes].installer = nullptr;
  // An entry without a version offers nothing. The absence of an installer isn't an error as long
  // as there is nothing to install.
  server_.Publish(kNotes, {});
  EXPECT_EQ(Update({kNotes}), UpdateClientError::kNone);
  EXPECT_EQ(Last(kNotes).state, ComponentStatus::kUpToDate);
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  // Now there is an offer, and the same record leads to an error. The client finds this out before
  // it downloads anything.
  EXPECT_EQ(UpdateNotes(), Categorize(ServiceError::kUpdateDisabled));
  EXPECT_TRUE(server_.downloads().empty());

  // Only `Update` clears the items. Without this line, `Last` could return a state from the
  // updates above.
  items_.clear();
  base::TestFuture<UpdateClientError> check;
  client_->CheckForUpdate(kNotes, Records(), Recorder(), /*is_foreground=*/true,
                          UpdateServerType::kDefault, check.GetCallback());
  EXPECT_EQ(check.Get(), UpdateClientError::kNone);
  EXPECT_EQ(Last(kNotes).state, ComponentStatus::kCanUpdate) << "A check needs no installer.";
}

TEST_F(UpdateTest, AnOfferIsNotTakenWhereUpdatesAreNotAllowed) {
  server_.Publish(kNotes, {.version = "2.0",
                           .pipelines = {server_.FullPipeline(PackageOf("2.0"))},
                           .offered_to_all = true});
  // The setting for metered connections matters only on such a connection: the third case doesn't
  // allow them, but updates because the connection isn't metered.
  const struct {
    bool enabled, allow_metered, is_metered, updates;
  } kCases[] = {{false, true, false, false},
                {true, false, true, false},
                {true, false, false, true},
                {true, true, true, true}};
  for (const auto& [enabled, allow_metered, is_metered, updates] : kCases) {
    records_[kNotes].updates_enabled = enabled;
    records_[kNotes].allow_updates_on_metered_connection = allow_metered;
    config_->is_metered = is_metered;
    // `UpdateNotes` accepts only `kUpdated` or `kUpdateError` as the last state. A refused offer
    // must therefore end with an error and not as up to date.
    EXPECT_EQ(UpdateNotes(),
              updates ? CategorizedError() : Categorize(ServiceError::kUpdateDisabled));
    EXPECT_EQ(installer_->TakeCalls().size(), updates ? 1u : 0u);
    // The server learns about the refusal already in the check, before the client acts on the
    // answer.
    EXPECT_EQ(Json(AppOf(server_.checks().back()).Find("updatecheck")),
              updates ? "{}" : R"({"updatedisabled":true})");
  }
}

// Four spellings meet here: the server's, the record's and two in the call. `Records` compares ids
// exactly and would find nothing for "com.example.notes", so the client has to drop the repetition
// before it asks for the data. The items have the first spelling from the call, which `Last`
// relies on.
TEST_F(UpdateTest, AnIdIsTheSameInEverySpelling) {
  server_.Publish("COM.Example.notes", "2.0", PackageOf("2.0"));
  records_[kNotes].app_id = "com.example.nOtEs";
  EXPECT_EQ(Update({kNotes, "com.example.notes"}), UpdateClientError::kNone);
  EXPECT_EQ(Last(kNotes).state, kUpdated);
  EXPECT_EQ(installer_->TakeCalls().size(), 1u);
  const base::Value::Dict check = server_.checks().at(0).Clone();
  EXPECT_EQ(check.FindList("apps")->size(), 1u);
  EXPECT_EQ(*AppOf(check).FindString("appid"), "com.example.nOtEs") << "as it is registered";
}

TEST_F(UpdateTest, UpdatesOneApplicationAfterTheOther) {
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  server_.Publish(kMail, "3.0", PackageOf("3.0"));
  // This record is found under "impostor", but its `app_id` is that of `kMail`. The client must
  // not accept data whose id differs from the one it asked for.
  records_["impostor"] = records_[kMail];
  EXPECT_EQ(Update({kMail, "unknown", kNotes, kMail, "impostor"}), UpdateClientError::kNone);

  Names ended;
  for (const ZnxUpdateItem& item : items_) {
    if (item.state == kUpdated || item.state == kUpdateError) ended.push_back(item.id);
  }
  // Ids without usable data fail first, before the check. The others follow in the order of the
  // call, and the repeated `kMail` is updated once.
  EXPECT_THAT(ended, ElementsAre("unknown", "impostor", kMail, kNotes));
  EXPECT_EQ(Last("impostor").error(), Categorize(ServiceError::kComponentDataMissing));
  EXPECT_EQ(installer_->TakeCalls().size(), 2u);
  // One check covers both applications, but each of them has a ping of its own. The two ids that
  // failed have none.
  EXPECT_EQ(server_.checks().size(), 1u);
  EXPECT_EQ(server_.pings().size(), 2u);
}

TEST_F(UpdateTest, RestsAsLongAsAnUpdateTookBeforeTheNextOne) {
  static constexpr base::TimeDelta kDownloadTime = base::Milliseconds(200);
  // The hour is far more than the update takes. If the client waited for the whole delay, the test
  // would not finish in a reasonable time.
  config_->update_delay = base::Hours(1);
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  server_.Publish(kMail, "3.0", PackageOf("3.0"));
  // Slows down the downloads but not requests with other methods. The update of `kNotes` thus
  // takes at least 200 ms, and so must the pause after it.
  server_.Observe([](const ::testing::HttpRequest& request) {
    if (request.method == "GET") base::PlatformThread::Sleep(kDownloadTime);
  });

  // The time when each state was first reported.
  std::map<std::pair<std::string, ComponentStatus>, base::TimeTicks> times;
  base::TestFuture<UpdateClientError> result;
  client_->Update({kNotes, kMail}, Records(), base::BindRepeating([&](const ZnxUpdateItem& item) {
                    // `try_emplace` leaves an existing entry alone, so repeated reports of a
                    // state, for example with the progress of a download, don't change its time.
                    times.try_emplace({item.id, item.state}, base::TimeTicks::Now());
                  }),
                  /*is_foreground=*/false, UpdateServerType::kDefault, result.GetCallback());
  result.Wait();
  // The pause is between the end of the first update and the start of the second download. It may
  // be longer than 200 ms, since the first update consists of more than its download.
  EXPECT_GE(times.at({kMail, kDownloading}) - times.at({kNotes, kUpdated}), kDownloadTime);
}

TEST_F(UpdateTest, LeavesHistogramsAndTraceEvents) {
  // The recorder is a function without captures, so it can reach only static variables. The lock
  // is needed because samples can come from several threads.
  static std::mutex mutex;
  static Names histograms;
  // The compressed contents in the header are needed for the two trace events about verified
  // contents below.
  server_.Publish(kNotes, "2.0", PackageOf("2.0", {.verified_contents = Compress("{}", "gzip")}));
  const base::HistogramRecorder previous =
      base::SetHistogramRecorder([](const base::NamedSample& sample) {
        const std::lock_guard lock(mutex);
        if (sample.name.starts_with("UpdateClient.")) histograms.emplace_back(sample.name);
      });
  base::trace_event::TraceRecording recording({"update_client"});
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  // Some samples may come from tasks that outlast the result. They must be recorded before the
  // previous recorder is set again.
  base::TaskEnvironment::Flush();
  base::SetHistogramRecorder(previous);

  // The comparison also counts repetitions: each histogram must have exactly one sample. The
  // exchange leaves the static list empty for a repeated run in the same process.
  EXPECT_THAT(
      std::exchange(histograms, {}),
      UnorderedElementsAre("UpdateClient.CupFallbackToEtag2", "UpdateClient.DownloadTime2",
                           "UpdateClient.DownloadTime2.com.example.Notes", "UpdateClient.UnzipTime",
                           "UpdateClient.UnzipTime.com.example.Notes"));
  const std::string trace = recording.Stop();
  for (const char* name :
       {"ZnxDownloader::StartDownload", "ZnxDownloader::OnDownloadComplete", "Unpacker::Verify",
        "Unpacker::Unpack", "Unpacker::EndUnzipping", "Unpacker::UncompressVerifiedContents",
        "Unpacker::StoreVerifiedContentsInExtensionDir", "Unpacker::EndUnpacking"})
    EXPECT_NE(trace.find(name), trace.npos) << name;
}

TEST_F(UpdateTest, EachApplicationHasItsOwnCachedPackage) {
  const Package notes = PackageOf("2.0"), mail = PackageOf("3.0");
  server_.Publish(kNotes, "2.0", notes);
  server_.Publish(kMail, "3.0", mail);
  Update({kNotes, kMail});
  // Only this second check can name cached packages, as the first update has just put them there.
  // That's why the checks with the index 1 are examined below.
  Update({kNotes, kMail});
  EXPECT_EQ(Json(AppOf(server_.checks().at(1), 0).Find("cached_items")),
            R"([{"sha256":")" + notes.sha256() + R"("}])");
  EXPECT_EQ(Json(AppOf(server_.checks().at(1), 1).Find("cached_items")),
            R"([{"sha256":")" + mail.sha256() + R"("}])");
}

// Runs a closure after this thread has run `tasks` more tasks.
class TaskCountdown : public base::sequence_manager::TaskObserver {
 public:
  TaskCountdown(int tasks, base::OnceClosure closure) : left_(tasks), closure_(std::move(closure)) {
    base::CurrentThread::Get()->AddTaskObserver(this);
    // The constructor counts as well, so with 0 tasks the closure runs at once, before the thread
    // gets to another task.
    CountDown();
  }
  ~TaskCountdown() override { base::CurrentThread::Get()->RemoveTaskObserver(this); }

  // Running a `OnceClosure` leaves it empty, so no separate flag is needed.
  bool has_run() const { return !closure_; }

 private:
  void WillProcessTask(const base::PendingTask&, bool) override {}
  // The count goes down after a task, so the closure runs between two tasks and never in the
  // middle of one.
  void DidProcessTask(const base::PendingTask&) override { CountDown(); }
  void CountDown() {
    // The count is compared before it is lowered. With 2 tasks, the constructor sees 2, the first
    // task 1 and the second task 0, which runs the closure. Later calls see negative numbers, so
    // it can't run twice.
    if (left_-- == 0) std::move(closure_).Run();
  }

  int left_;
  base::OnceClosure closure_;
};

// Repeats the same installation and cancels it after 0 tasks, after 1 task and so on, until the
// installation ends before the countdown does. In this way, each gap between two tasks of this
// thread gets its turn.
TEST_F(UpdateTest, ACancelAtAnyMomentEndsAnInstallCleanly) {
  const Package package = PackageOf("2.0");
  // The first pipeline includes a decompression, so that a cancel can also hit that state. The
  // second one would succeed if the client took a cancel for an ordinary failure and went on to
  // it.
  server_.Publish(kNotes, {.version = "2.0",
                           .pipelines = {{"first",
                                          {server_.Host("2.xz", Compress(package.bytes)),
                                           {.type = "xz"},
                                           {.type = "znx3", .in = package.sha256()}}},
                                         server_.FullPipeline(package)}});
  // With a cached package, later passes would skip the download and the decompression.
  records_[kNotes].allow_cached_copies = false;
  std::set<ComponentStatus> interrupted;
  for (int tasks = 0;; ++tasks) {
    SCOPED_TRACE(tasks);
    items_.clear();
    base::TestFuture<UpdateClientError> result;
    const base::RepeatingClosure cancel = client_->Install(
        kNotes, Records(), Recorder(), /*is_foreground=*/true, result.GetCallback());
    // Stays true if the countdown never ends: the installation has then run without a cancel.
    bool is_too_late = true;
    const TaskCountdown countdown(tasks, base::BindOnce([&] {
                                    ZnxUpdateItem item;
                                    // If the client doesn't know the installation, it has either
                                    // not begun or already ended. The list of items tells which,
                                    // as it's empty only before the start. Otherwise the state
                                    // decides, which relies on the order of the enumerators.
                                    const bool runs = client_->GetUpdateState(kNotes, &item);
                                    is_too_late =
                                        runs ? item.state >= kUpdating && item.downloaded_bytes > 0
                                             : !items_.empty();
                                    interrupted.insert(item.state);
                                    cancel.Run();
                                    // The second call must have no effect.
                                    cancel.Run();
                                  }));
    // A cancel before the first task prevents the installation from starting, and the call itself
    // reports that. Later, the call succeeds, and the cancel appears as the error of the item.
    EXPECT_EQ(result.Get(), tasks ? UpdateClientError::kNone : UpdateClientError::kUpdateCanceled);
    EXPECT_EQ(List("tmp"), Names());
    EXPECT_EQ(installer_->TakeCalls().size(), is_too_late ? 1u : 0u);
    if (is_too_late) {
      EXPECT_EQ(Last(kNotes).state, kUpdated);
    } else if (tasks) {
      // A cancel during the decompression can also surface as a failure of that step.
      EXPECT_THAT(Last(kNotes).error(), ::testing::AnyOf(Categorize(ServiceError::kCancelled),
                                                         Categorize(UnpackerError::kXzFailed)));
    }
    // The countdown has outlasted the installation, so a larger number would test nothing new.
    if (!countdown.has_run()) break;
  }
  // Makes sure that the loop has really hit each of these states and didn't pass because it missed
  // some.
  EXPECT_THAT(interrupted, UnorderedElementsAre(kNew, kChecking, kCanUpdate, kDownloading,
                                                kDecompressing, kUpdating, kUpdated));
  EXPECT_THAT(server_.downloads(), ::testing::Each("2.xz")) << "fell back after a cancel";
}

TEST_F(UpdateTest, ACancelFromACallbackCounts) {
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  // `kNew` stands for the data callback, which runs before a state is reported. `kUpdating` isn't
  // in the list, because a cancel no longer stops a package once the installer has it.
  for (const ComponentStatus moment : {kNew, kChecking, kCanUpdate, kDownloading}) {
    items_.clear();
    base::TestFuture<UpdateClientError> result;
    base::RepeatingClosure cancel;
    const auto reach = [&](ComponentStatus state) {
      if (state == moment) cancel.Run();
    };
    // The callbacks use `cancel`, which gets its value only when `Install` returns. This works
    // because `Install` doesn't run them before it returns.
    cancel = client_->Install(kNotes, base::BindOnce([&](const Names&, RecordsCallback answer) {
                                reach(kNew);
                                std::move(answer).Run({records_[kNotes]});
                              }),
                              base::BindRepeating([&](const ZnxUpdateItem& item) {
                                items_.push_back(item);
                                reach(item.state);
                              }),
                              /*is_foreground=*/true, result.GetCallback());
    result.Wait();
    EXPECT_EQ(Last(kNotes).error(), Categorize(ServiceError::kCancelled)) << ToCode(moment);
  }
  EXPECT_TRUE(installer_->TakeCalls().empty());
}

// Here, the state callback keeps the closure alive that cancels the installation. The closure must
// not keep the callback alive in turn: neither of them would ever be destroyed, and the destructor
// of the fixture would report that.
TEST_F(UpdateTest, AStateCallbackMayOwnTheClosureThatCancels) {
  // The callback needs the closure that `Install` returns, but has to be passed to `Install`
  // first. The shared pointer lets it hold a place that is filled afterwards.
  const auto cancel = std::make_shared<base::RepeatingClosure>();
  base::TestFuture<UpdateClientError> result;
  *cancel =
      client_->Install(kNotes, Records(),
                       base::BindRepeating([](const std::shared_ptr<base::RepeatingClosure>& cancel,
                                              const ZnxUpdateItem&) { EXPECT_TRUE(*cancel); },
                                           cancel),
                       /*is_foreground=*/true, result.GetCallback());
  result.Wait();
}

// The cancel comes while the installer has the package. If another package would follow, the
// update is incomplete and no version is recorded. If only an action would follow, the new version
// is already in place, so it is recorded, and the action is skipped.
TEST_F(UpdateTest, ACancelDuringTheInstallRecordsTheVersionUnlessMorePackagesFollow) {
  struct ForbiddenHandler : ActionHandler {
    void Handle(const base::FilePath& action, const std::string&, Callback done) override {
      ADD_FAILURE() << action;
      // The callback is run even here, so that an unwanted call fails the test without leaving the
      // update waiting.
      std::move(done).Run(true, 0, 0);
    }
  };
  records_[kNotes].action_handler = base::MakeRefCounted<ForbiddenHandler>();
  const Package package = PackageOf("2.0");
  const ::testing::Operation action = {.type = "run", .path = "tool"};
  const ::testing::Operation more = {.type = "znx3", .in = package.sha256()};
  // The case without a recorded version must come first, since the other one leaves a valid
  // version in the persisted data.
  for (const auto& [next, last_state] :
       {std::pair(more, ComponentStatus::kUpdateError), std::pair(action, kUpdated)}) {
    // Drops the call from the previous pass. `ExpectInstalled` at the end expects exactly one.
    installer_->TakeCalls();
    ::testing::Pipeline pipeline = server_.FullPipeline(package);
    pipeline.operations.push_back(next);
    server_.Publish(kNotes, {.version = "2.0", .pipelines = {pipeline}});

    base::TestFuture<UpdateClientError> result;
    base::RepeatingClosure cancel;
    cancel =
        client_->Install(kNotes, Records(), base::BindRepeating([&](const ZnxUpdateItem& item) {
                           items_.push_back(item);
                           if (item.state == kUpdating) cancel.Run();
                         }),
                         /*is_foreground=*/true, result.GetCallback());
    result.Wait();
    EXPECT_EQ(Last(kNotes).state, last_state);
    EXPECT_EQ(data().GetProductVersion(kNotes).IsValid(), last_state == kUpdated);
  }
  ExpectInstalled("2.0", package);
}

TEST_F(UpdateTest, ACancelEndsATransferThatWouldGoOn) {
  const Package package = PackageOf("2.0");
  ::testing::Pipeline pipeline = server_.FullPipeline(package);
  std::vector<std::string>& urls = pipeline.operations[0].urls;
  // Gives the client a second address for the same file, which it would try after an ordinary
  // failure. The single download below shows that it doesn't after a cancel.
  urls.push_back(urls[0]);
  server_.Publish(kNotes, {.version = "2.0", .pipelines = {pipeline}});
  // The answer stops partway and doesn't end by itself, so the cancel is certain to come during
  // the transfer.
  server_.SpoilNextDownload(::testing::Fault::kHeldMidway);

  base::TestFuture<UpdateClientError> result;
  base::RepeatingClosure cancel;
  cancel = client_->Install(kNotes, Records(), base::BindRepeating([&](const ZnxUpdateItem& item) {
                              items_.push_back(item);
                              // The first bytes have arrived, so the transfer is under way. The
                              // callback can meet this condition again later and then cancels once
                              // more.
                              if (item.downloaded_bytes > 0) cancel.Run();
                            }),
                            /*is_foreground=*/true, result.GetCallback());
  result.Wait();
  EXPECT_EQ(Last(kNotes).error(), Categorize(ServiceError::kCancelled));
  EXPECT_LT(Last(kNotes).downloaded_bytes, package.size());
  EXPECT_EQ(Last(kNotes).total_bytes, package.size());
  const base::Value::Dict ping = AppOf(server_.pings().at(0));
  const base::Value::Dict& download = (*ping.FindList("events"))[0].GetDict();
  EXPECT_EQ(download.FindDouble("total"), package.size());
  // The ping has the expected size, but leaves out the number of bytes received, although the item
  // above has it.
  EXPECT_FALSE(download.contains("downloaded"));
  EXPECT_EQ(server_.downloads().size(), 1u);
  // The server has to see that the client gave up the connection. This is waited for, as the
  // server may notice it later than the client reports its result.
  EXPECT_TRUE(server_.http().WaitForAbandonedAnswers(1));
  // The error code of an interrupted transfer: the client didn't wait for the rest of the file.
  EXPECT_THAT(Json(AppOf(server_.pings().back()).Find("events")),
              ::testing::HasSubstr(R"("extracode1":-1042)"));
}

}  // namespace
}  // namespace update_client
