#include "lumet/updater/state/activity.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "lumet/updater/testing/test_machine.h"

namespace updater {
namespace {

using Ids = std::set<std::string>;

class ActivityTest : public testing::Test, public TestMachine {
 protected:
  static base::FilePath Actives(const base::FilePath& home) {
    return home.Append("Library/Tarvel/TarvelBrowserUpdate/Actives");
  }
  static Ids Get(UpdaterScope scope, const std::vector<std::string>& ids) {
    return AwaitValue<const Ids&>(
        [&](auto done) { ActivityDataService(scope).GetActiveBits(ids, std::move(done)); });
  }
  static Ids GetAndClear(UpdaterScope scope, const std::vector<std::string>& ids) {
    return AwaitValue<const Ids&>(
        [&](auto done) { ActivityDataService(scope).GetAndClearActiveBits(ids, std::move(done)); });
  }
};

TEST_F(ActivityTest, FindsFilesInAnyCaseAndClearsOnlyThoseAskedFor) {
  const base::FilePath actives = Actives(base::GetHomeDir());
  for (const char* name : {"Com.Example.Notes", "other", "sub/file"}) Put(actives.Append(name), "");
  const base::FilePath outside = Put(actives.DirName().Append("outside"), "");
  Put(actives.Append("read.only"), "", 0444);
  const std::vector<std::string> ids = {"com.example.notes", "idle",     "sub/file",
                                        "../outside",        ".",        "",
                                        "COM.example.notes", "read.only"};
  Ids active = {"com.example.notes", "COM.example.notes"};
  if (IsRoot()) active.insert("read.only");  // He can write to it.
  EXPECT_EQ(Get(UpdaterScope::kUser, ids), active);
  EXPECT_EQ(GetAndClear(UpdaterScope::kUser, ids), active);
  EXPECT_EQ(Get(UpdaterScope::kUser, ids), Ids());
  EXPECT_EQ(Get(UpdaterScope::kUser, {"other"}), Ids{"other"});
  EXPECT_TRUE(base::PathExists(outside));
}

TEST_F(ActivityTest, LooksIntoAllHomesAndIsNotHeldUpByANamedPipe) {
  Put(Actives(Path("home/ann")).Append("a"), "");
  Put(Actives(Path("home/bob")).Append("b"), "");
  ASSERT_TRUE(base::CreateDirectory(Actives(Path("home/eve")).DirName()));
  ASSERT_EQ(mkfifo(Actives(Path("home/eve")).value().c_str(), 0600), 0);
  EXPECT_EQ(GetAndClear(UpdaterScope::kSystem, {"a", "b", "c"}), (Ids{"a", "b"}));
  EXPECT_EQ(Get(UpdaterScope::kSystem, {"a", "b", "c"}), Ids());
}

TEST_F(ActivityTest, RootDeletesOnlyWhatBelongsToTheOwnerOfTheHome) {
  if (!IsRoot()) GTEST_SKIP() << "Only root can give files away.";
  const base::FilePath roots_file = Put(Path("etc/roots"), "");
  const base::FilePath own_link = Path("etc/own");
  const base::FilePath actives = Actives(Path("home/eve"));
  ASSERT_TRUE(base::CreateDirectory(actives.DirName()));
  ASSERT_TRUE(base::CreateSymbolicLink(Path("etc"), actives));
  ASSERT_TRUE(base::CreateSymbolicLink(roots_file, own_link));
  for (const base::FilePath& path : {Path("home/eve"), own_link})
    ASSERT_EQ(lchown(path.value().c_str(), 501, 20), 0);

  EXPECT_EQ(GetAndClear(UpdaterScope::kSystem, {"roots", "own"}), (Ids{"roots", "own"}));
  EXPECT_TRUE(base::PathExists(roots_file));
  EXPECT_FALSE(base::IsLink(own_link));
}

}  // namespace
}  // namespace updater
