// Tests whole updates through the update service, with real worker processes.

#include <gmock/gmock.h>

#include <random>

#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "base/strings/string_util.h"
#include "components/exe_delta/testing/patch_maker.h"
#include "components/puff/testing/patch_maker.h"
#include "lumet/updater/testing/in_process_updater.h"
#include "lumet/updater/workers/testing/worker_program.h"

namespace updater {
namespace {

using base::AsByteSpan;
using testing::_;
using testing::ElementsAre;
using testing::Operation;
using testing::Package;
using enum UpdateState_State;

constexpr char kApp[] = "com.example.notes";

// The fixed seed gives all versions the same digits after the version itself. So the programs of
// "2" and "3" differ in their first character only, and a patch between them has much to reuse.
std::string ProgramOf(const std::string& version) {
  std::mt19937 random(1);
  std::string text = version;
  while (text.size() < 200'000) text += std::to_string(random() % 1000) + " ";
  return text;
}

Package PackageOf(const std::string& version) {
  return testing::MakePackage({{"Notes.app/program", ProgramOf(version), 0755}});
}

std::string PuffPatch(const Package& from, const Package& to) {
  return std::string(base::AsStringView(
      puff::testing::MakePuffPatch(AsByteSpan(from.bytes), AsByteSpan(to.bytes))));
}

std::string ExeDeltaPatch(const Package& from, const Package& to) {
  return std::string(base::AsStringView(exe_delta::testing::MakePatch(
      AsByteSpan(from.bytes), AsByteSpan(to.bytes), exe_delta::ExecutableType::kNoOp)));
}

// When a test starts, the application has version 2, which the server offered in protocol 3.1. The
// server offers all further versions in protocol 4.0.
class DifferentialUpdateTest : public testing::Test, public InProcessUpdater {
 protected:
  // Registers version 1 and then really updates to version 2, because the first patch of a test
  // needs the package of version 2 as its old file.
  void SetUp() override {
    config =
        base::MakeRefCounted<Configurator>(CreateGlobalPrefsInternal(scope()), constants, scope());
    service = MakeUpdateService(config, Migration());
    Put(program_path_, "1");
    ASSERT_EQ(Register(kApp, "1", program_path_.DirName()), 0);
    server.AnswerIn(testing::Layout::kProtocol31);
    server.Publish(kApp, "2", installed_);
    ASSERT_EQ(Update(kApp).last_state().state, kUpdated);
    // Compares with == inside of EXPECT_TRUE style macros, so that a failure doesn't print two
    // texts of 200,000 characters.
    ASSERT_TRUE(Read(program_path_) == ProgramOf("2"));
    server.AnswerIn(testing::Layout::kProtocol40);
  }

  // `previous` names the old package by its hash, and `out` is the hash that the patched package
  // must have.
  Operation Patching(const char* type, const Package& to) const {
    return {.type = type, .out = to.sha256(), .previous = installed_.sha256()};
  }

  std::string Xz(const std::string& content) {
    std::string stream;
    EXPECT_TRUE(base::GetAppOutput({"xz", "-0c", Put(Path("plain"), content).value()}, &stream));
    return stream;
  }

  // Offers an update with two pipelines, and installs it. The first pipeline consists of `steps`
  // and the installation. The second one downloads the whole package.
  void UpdateBy(std::vector<Operation> steps, const std::string& version, const Package& package) {
    // The installation takes the whole package as its input, whichever steps have produced it.
    steps.push_back({.type = "znx3", .in = package.sha256()});
    server.Publish(kApp,
                   {.version = version,
                    .pipelines = {{"small", std::move(steps)}, server.FullPipeline(package)}});
    // These checks pass with either pipeline. Only the list of downloads tells which one did the
    // work, so the tests check it at their end.
    EXPECT_EQ(Update(kApp).last_state().state, kUpdated);
    EXPECT_EQ(VersionOf(kApp), version);
    EXPECT_TRUE(Read(program_path_) == ProgramOf(version));
    // The next patch must start from this package.
    installed_ = package;
  }

  WorkerProgram workers_{*this};
  const base::FilePath program_path_ = Path("Applications/Notes.app/program");
  Package installed_ = PackageOf("2");
};

TEST_F(DifferentialUpdateTest, EachUpdatePatchesThePackageOfTheOneBefore) {
  Package next = PackageOf("3");
  UpdateBy({server.Host("3.puff", PuffPatch(installed_, next)), Patching("puff", next)}, "3", next);

  next = PackageOf("4");
  // This update has no patch, only the compressed package. The patch to version 5 then shows that
  // a decoded package can serve as the old file as well.
  UpdateBy({server.Host("4.xz", Xz(next.bytes)), {.type = "xz"}}, "4", next);

  next = PackageOf("5");
  UpdateBy({server.Host("5.zucc.xz", Xz(ExeDeltaPatch(installed_, next))),
            {.type = "xz"},
            Patching("zucc", next)},
           "5", next);

  // The first download is the package of version 2 from `SetUp`. No other whole package follows,
  // so no small pipeline has failed.
  EXPECT_THAT(server.downloads(), ElementsAre(_, "3.puff", "4.xz", "5.zucc.xz"));
  // One worker for version 3, one for version 4, and two for version 5, which is decoded and then
  // patched.
  EXPECT_EQ(workers_.starts().size(), 4u);
}

TEST_F(DifferentialUpdateTest, TheWholePackageFollowsAPatchThatFails) {
  Package next = PackageOf("3");
  // This patch was made from another package than the installed one, so it can't be applied.
  UpdateBy({server.Host("foreign", PuffPatch(PackageOf("other"), next)), Patching("puff", next)},
           "3", next);

  next = PackageOf("4");
  // From here on, a worker records its start and then kills itself, so the patch gets no reply at
  // all.
  workers_.ReplaceBy("kill -9 $$");
  UpdateBy({server.Host("lost", ExeDeltaPatch(installed_, next)), Patching("zucc", next)}, "4",
           next);

  EXPECT_THAT(server.downloads(), ElementsAre(_, "foreign", _, "lost", _));
  // One worker for each patch. Installing the whole package starts none.
  EXPECT_EQ(workers_.starts().size(), 2u);
}

}  // namespace
}  // namespace updater
