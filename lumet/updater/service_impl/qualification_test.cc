#include <gtest/gtest.h>

#include "base/files/file_util.h"
#include "lumet/updater/testing/in_process_updater.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

constexpr char kWorkingLauncher[] = "#!/bin/sh\ntest \"$*\" = --test\n";

struct Case {
  const char* name;
  const char* launcher;   // Null if the launcher is missing.
  const char* installer;  // Null if the update server offers no update.
  const char* policies;
  size_t checks;
  bool qualifies;
};

constexpr Case kCases[] = {
    {"Updated", kWorkingLauncher, "exit 0", R"({"update_default":0})", 1, true},
    {"NoOffer", kWorkingLauncher, nullptr, "{}", 1, false},
    {"FailingInstaller", kWorkingLauncher, "exit 1", "{}", 1, false},
    {"NoPeriodicChecks", kWorkingLauncher, nullptr, R"({"auto_update_check_period_minutes":0})", 0,
     true},
    {"FailingLauncher", "#!/bin/sh\nexit 1\n", "exit 0", "{}", 0, false},
    {"NoLauncher", nullptr, "exit 0", "{}", 0, false}};

class QualificationTest : public testing::TestWithParam<Case>, public InProcessUpdater {};

TEST_P(QualificationTest, DecidesOnceAndLeavesTheActiveUpdaterAlone) {
  const Case& row = GetParam();
  Start(row.policies);
  base::TaskEnvironment::Flush();
  // A package that the active updater has just moved into its cache, and hasn't yet entered in the
  // list of cached packages. The candidate version must not delete it.
  const base::FilePath arriving_package = Put(InstallPath("znx_cache/" + std::string(64, 'a')), "");
  if (row.launcher)
    Put(GetUpdaterAppBundlePath(scope())->Append("Contents/Helpers/launcher"), row.launcher, 0755);
  const std::string hash =
      row.installer ? Publish(kQualificationAppId, "0.2", row.installer).sha256() : "none";

  const auto local_prefs = CreateLocalPrefs(scope());
  bool has_failed = false;
  const auto internal =
      MakeQualifyingInternalService(MakeConfigurator(local_prefs, scope()), local_prefs,
                                    Migration(), base::BindOnce([&] { has_failed = true; }));
  Await([&](auto done) { internal->Hello(std::move(done)); });
  for (int run = 0; run < 2; ++run) Await([&](auto done) { internal->Run(std::move(done)); });

  const auto ends = History("QUALIFY", "END");
  ASSERT_EQ(ends.size(), 1u);
  EXPECT_EQ(ends[0].FindBool("qualified"), row.qualifies);
  EXPECT_EQ(*ends[0].Find("eventId"), *History("QUALIFY", "START").at(0).Find("eventId"));
  EXPECT_EQ(CreateLocalPrefs(scope())->GetQualified(), row.qualifies);
  EXPECT_NE(has_failed, row.qualifies);
  EXPECT_EQ(server.checks().size(), row.checks);
  if (row.qualifies) {
    EXPECT_FALSE(base::PathExists(InstallPath(GetUpdaterVersion() + "/znx_cache/" + hash)));
  }
  EXPECT_TRUE(base::PathExists(arriving_package));
  EXPECT_TRUE(data().GetAppIds().empty());
}

INSTANTIATE_TEST_SUITE_P(, QualificationTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace updater
