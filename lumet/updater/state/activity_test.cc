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
  // If this process runs as root, makes an ordinary user the owner of `entry`, `home` and all
  // folders between them. Returns `entry`.
  static base::FilePath GiveToUser(const base::FilePath& home, const base::FilePath& entry) {
    for (base::FilePath path = entry; IsRoot(); path = path.DirName()) {
      EXPECT_EQ(lchown(path.value().c_str(), 501, 20), 0);
      if (path == home) break;
    }
    return entry;
  }
  static base::FilePath PutActive(const base::FilePath& home, const char* name, int mode = 0644) {
    return GiveToUser(home, Put(Actives(home).Append(name), "", mode));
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
  const base::FilePath home = base::GetHomeDir();
  for (const char* name : {"Com.Example.Notes", "other", "sub/file"}) PutActive(home, name);
  const base::FilePath outside = PutActive(home, "../outside");
  PutActive(home, "read.only", 0444);
  const std::vector<std::string> ids = {"com.example.notes", "idle",     "sub/file",
                                        "../outside",        ".",        "",
                                        "COM.example.notes", "read.only"};
  Ids active = {"com.example.notes", "COM.example.notes"};
  if (IsRoot()) active.insert("read.only");  // Root can write to read-only files.
  EXPECT_EQ(Get(UpdaterScope::kUser, ids), active);
  EXPECT_EQ(GetAndClear(UpdaterScope::kUser, ids), active);
  EXPECT_EQ(Get(UpdaterScope::kUser, ids), Ids());
  EXPECT_EQ(Get(UpdaterScope::kUser, {"other"}), Ids{"other"});
  EXPECT_TRUE(base::PathExists(outside));
}

TEST_F(ActivityTest, LooksIntoAllHomesAndIsNotHeldUpByANamedPipe) {
  PutActive(Path("home/ann"), "a");
  PutActive(Path("home/bob"), "b");
  ASSERT_TRUE(base::CreateDirectory(Actives(Path("home/eve")).DirName()));
  ASSERT_EQ(mkfifo(Actives(Path("home/eve")).value().c_str(), 0600), 0);
  EXPECT_EQ(GetAndClear(UpdaterScope::kSystem, {"a", "b", "c"}), (Ids{"a", "b"}));
  EXPECT_EQ(Get(UpdaterScope::kSystem, {"a", "b", "c"}), Ids());
}

TEST_F(ActivityTest, RootDeletesOnlyWhatBelongsToTheOwnerOfTheHome) {
  if (!IsRoot()) GTEST_SKIP() << "Only root can give files away.";
  const base::FilePath eve = Path("home/eve"), shared = Path("home/shared");
  PutActive(eve, "hers");
  const base::FilePath roots_file = Put(Actives(eve).Append("roots"), "");
  const base::FilePath link = Actives(eve).Append("link");
  ASSERT_TRUE(base::CreateSymbolicLink(roots_file, link));
  GiveToUser(eve, link);
  const base::FilePath in_roots_home = Put(Actives(shared).Append("shared"), "");

  const Ids all = {"hers", "link", "roots", "shared"};
  EXPECT_EQ(GetAndClear(UpdaterScope::kSystem, {all.begin(), all.end()}), all);
  EXPECT_EQ(Get(UpdaterScope::kSystem, {all.begin(), all.end()}), (Ids{"roots", "shared"}));
  EXPECT_TRUE(base::PathExists(roots_file) && base::PathExists(in_roots_home));
}

TEST_F(ActivityTest, OnlyAnOrdinaryUsersOwnUpdaterFollowsTheirLinks) {
  const base::FilePath home = IsRoot() ? Path("home/eve") : base::GetHomeDir();
  const base::FilePath file = PutActive(Path("elsewhere"), "a");
  const base::FilePath link = home.Append("Library/Tarvel");
  ASSERT_TRUE(base::CreateDirectory(link.DirName()));
  ASSERT_TRUE(base::CreateSymbolicLink(Path("elsewhere/Library/Tarvel"), link));
  GiveToUser(home, link);
  EXPECT_EQ(GetAndClear(scope(), {"a"}), IsRoot() ? Ids() : Ids{"a"});
  EXPECT_EQ(base::PathExists(file), IsRoot());
}

}  // namespace
}  // namespace updater
