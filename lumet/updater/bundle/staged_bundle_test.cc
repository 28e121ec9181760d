#include "lumet/updater/bundle/staged_bundle.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/magic.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/vfs.h>

#include <filesystem>
#include <random>

#include "base/process/launch.h"
#include "lumet/updater/bundle/replace_with_link.h"
#include "testing/child.h"
#include "testing/file_fixture.h"
#include "testing/flush_watcher.h"
#include "testing/output.h"
#include "testing/silent_disk.h"

static bool g_can_exchange = true;
// If this is false, changes of the owner fail.
static bool g_can_give_away = true;
static int g_steps_before_kill = -1;
// If set, this function is called just before an entry is renamed to a name that is free. It
// returns 0, or the errno value with which the renaming fails.
static std::function<int()> g_before_move;
// If set, `g_after_making` is called just after a directory was created, and `g_after_giving` just
// after an owner was changed.
static std::function<void(int parent, const char* name)> g_after_making;
static std::function<void()> g_after_giving;

// Makes a system call that changes a name, an owner or a mode. Kills the process instead if it has
// already made `g_steps_before_kill` of these calls.
template <typename... Arguments>
static int Step(long system_call, Arguments... arguments) {
  if (g_steps_before_kill-- == 0) raise(SIGKILL);
  return static_cast<int>(syscall(system_call, arguments...));
}

// The functions below replace those of the C library. If `g_can_exchange` is false, `renameat2`
// fails if it gets any flag, as on many network file systems.
extern "C" int renameat2(int from_parent, const char* from, int to_parent, const char* to,
                         unsigned flags) noexcept {
  errno = flags != 0 ? (g_can_exchange ? 0 : EINVAL) : g_before_move ? g_before_move() : 0;
  return errno == 0 ? Step(SYS_renameat2, from_parent, from, to_parent, to, flags) : -1;
}
extern "C" int renameat(int from_parent, const char* from, int to_parent, const char* to) noexcept {
  return Step(SYS_renameat2, from_parent, from, to_parent, to, 0);
}
extern "C" int unlinkat(int parent, const char* name, int flags) noexcept {
  return Step(SYS_unlinkat, parent, name, flags);
}
extern "C" int fchownat(int parent, const char* name, uid_t user, gid_t group, int flags) noexcept {
  errno = g_can_give_away ? 0 : EDQUOT;
  const int result = errno == 0 ? Step(SYS_fchownat, parent, name, user, group, flags) : -1;
  if (g_after_giving) g_after_giving();
  return result;
}
extern "C" int mkdirat(int parent, const char* name, mode_t mode) noexcept {
  const int result = static_cast<int>(syscall(SYS_mkdirat, parent, name, mode));
  if (g_after_making) g_after_making(parent, name);
  return result;
}
extern "C" int chmod(const char* path, mode_t mode) noexcept {
  return Step(SYS_fchmodat, AT_FDCWD, path, mode);
}

namespace updater {
namespace {

using base::FilePath;
using testing::ElementsAre;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;

constexpr int kFiles = 5;
constexpr uid_t kUser = 501;
constexpr gid_t kGroup = 20;

std::pair<uid_t, gid_t> OwnerOf(const FilePath& path) {
  struct stat info = {};
  EXPECT_EQ(lstat(path.value().c_str(), &info), 0) << path;
  return {info.st_uid, info.st_gid};
}

bool Replace(const FilePath& source, const FilePath& destination) {
  StagedBundle bundle;
  return bundle.CopyFrom(source, destination, true) && bundle.PutInPlace();
}

// Replaces the bundle at the path `argv[2]` by copies of `argv[0]` and `argv[1]` in turn, until the
// process is killed. Writes a byte to standard output before it begins.
TEST_CHILD(ReplaceForEver) {
  if (write(STDOUT_FILENO, "!", 1) != 1) return 1;
  for (int i = 0; Replace(FilePath(argv[i]), FilePath(argv[2])); i = 1 - i) {
  }
  return 1;
}

TEST_CHILD(ReplaceUntilKilled) {
  g_can_exchange = false;
  g_steps_before_kill = std::stoi(argv[2]);
  return Replace(FilePath(argv[0]), FilePath(argv[1])) ? 0 : 1;
}

class StagedBundleTest : public testing::FileFixture {
 protected:
  StagedBundleTest() {
    g_can_exchange = true;
    g_before_move = nullptr;
    EXPECT_TRUE(base::CreateDirectory(Path("apps")));
    for (const std::string version : {"one", "two"}) {
      EXPECT_TRUE(base::CreateDirectory(Path(version)));
      for (int i = 0; i < kFiles; ++i) Write(version + "/" + std::to_string(i), version);
    }
  }

  // Returns the version of the installed bundle. The test fails if not all of its files have this
  // version.
  std::string InstalledVersion() {
    const std::string version = Read("apps/A.app/0");
    for (int i = 1; i < kFiles; ++i) EXPECT_EQ(Read("apps/A.app/" + std::to_string(i)), version);
    return version;
  }

  // Starts processes that replace version "one" by version "two". The first process is killed
  // before its first change of a name, an owner or a mode, the next one before its second change,
  // and so on. After each kill, version "one" or version "two" has to be whole. `install_one`
  // installs version "one".
  void KillAtEachStep(const std::function<void()>& install_one) {
    install_one();
    const uid_t owner = OwnerOf(app_.Append("0")).first;
    int exit_code = -SIGKILL;
    for (int step = 0; exit_code == -SIGKILL && !HasFailure(); ++step) {
      SCOPED_TRACE(step);
      install_one();
      exit_code = testing::Child("ReplaceUntilKilled",
                                 {Path("two").value(), app_.value(), std::to_string(step)})
                      .Wait();
      EXPECT_TRUE(FinishInterruptedReplacement(app_));
      EXPECT_EQ(OwnerOf(app_.Append("0")).first, owner);
      if (const FilePath roots = app_.Append("root's"); base::PathExists(roots)) {
        EXPECT_EQ(OwnerOf(roots).first, 0u);
      }
      EXPECT_THAT(InstalledVersion(), testing::AnyOf("one", "two"));
      EXPECT_TRUE(Replace(Path("two"), app_));
      EXPECT_EQ(InstalledVersion(), "two");
    }
    EXPECT_EQ(exit_code, 0);
  }

  std::vector<std::string> ListApps() {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(Path("apps").value()))
      names.push_back(entry.path().filename());
    return names;
  }

  const FilePath app_ = Path("apps/A.app");
};

TEST_F(StagedBundleTest, InstallsAndReplacesWithoutLeavingAnything) {
  Write("one/dropped", "");
  ASSERT_TRUE(Replace(Path("one"), app_));
  EXPECT_EQ(InstalledVersion(), "one");
  {
    StagedBundle bundle;
    ASSERT_TRUE(bundle.CopyFrom(Path("two"), app_, true));
    EXPECT_TRUE(base::WriteFile(bundle.path().Append("added"), "later"));
    EXPECT_EQ(InstalledVersion(), "one");
    EXPECT_TRUE(bundle.PutInPlace());
  }
  EXPECT_EQ(InstalledVersion(), "two");
  EXPECT_EQ(Read("apps/A.app/added"), "later");
  EXPECT_FALSE(base::PathExists(Path("apps/A.app/dropped")));
  EXPECT_THAT(ListApps(), UnorderedElementsAre("A.app"));
}

TEST_F(StagedBundleTest, AFailureLeavesWhatWasThere) {
  ASSERT_TRUE(Replace(Path("one"), app_));
  ASSERT_TRUE(base::CreateSymbolicLink(app_, Path("apps/Link.app")));
  EXPECT_FALSE(Replace(Path("two"), Path("apps/Link.app")));
  ASSERT_EQ(mkfifo(Path("two/pipe").value().c_str(), 0600), 0);
  EXPECT_FALSE(Replace(Path("two"), app_));
  EXPECT_EQ(InstalledVersion(), "one");
  EXPECT_THAT(ListApps(), UnorderedElementsAre("A.app", "Link.app"));
}

TEST_F(StagedBundleTest, ReplacesWhereNothingCanBeExchangedAndSurvivesEveryKill) {
  g_can_exchange = false;
  EXPECT_TRUE(Replace(Path("one"), app_));
  EXPECT_TRUE(Replace(Path("two"), app_));
  EXPECT_EQ(InstalledVersion(), "two");
  EXPECT_TRUE(ReplaceWithLink(app_, Path("one")));
  g_can_exchange = true;
  EXPECT_EQ(InstalledVersion(), "one");
  EXPECT_THAT(ListApps(), UnorderedElementsAre("A.app"));
  ASSERT_TRUE(base::DeleteFile(app_));
  KillAtEachStep([this] { ASSERT_TRUE(Replace(Path("one"), app_)); });
}

TEST_F(StagedBundleTest, PutsTheOldBundleBackIfTheNewOneCannotTakeItsPlace) {
  ASSERT_TRUE(Replace(Path("one"), app_));
  g_can_exchange = false;
  g_before_move = [] { return ENOSPC; };
  EXPECT_FALSE(Replace(Path("two"), app_));
  EXPECT_EQ(InstalledVersion(), "one");
  EXPECT_THAT(ListApps(), UnorderedElementsAre("A.app"));
}

// `FinishInterruptedReplacement` can be called while another process is replacing a bundle in the
// same folder. It must not regard this replacement as interrupted, and must not put the old bundle
// back.
TEST_F(StagedBundleTest, PutsNothingBackWhileAnotherProcessReplacesIt) {
  ASSERT_TRUE(Replace(Path("one"), app_));
  g_can_exchange = false;
  g_before_move = [this] { return FinishInterruptedReplacement(Path("apps/B.app")) ? 0 : EIO; };
  EXPECT_TRUE(Replace(Path("two"), app_));
  EXPECT_EQ(InstalledVersion(), "two");
}

TEST_F(StagedBundleTest, BringsNothingBackThatAKilledProcessWasDeleting) {
  ASSERT_TRUE(base::CreateDirectory(Path("apps/.tarvel-install-1/old/A.app")));
  EXPECT_TRUE(FinishInterruptedReplacement(app_));
  EXPECT_FALSE(base::PathExists(app_));
}

// If a container was started from an image that contains the bundle, the bundle lies in the lower
// layer of an overlay file system. Such a bundle can't be moved.
TEST_F(StagedBundleTest, ReplacesWhatLiesInALowerLayerAndSurvivesEveryKill) {
  ASSERT_TRUE(base::CreateDirectory(Path("layers")));
  const std::string layers = Path("layers").value();
  const std::string options =
      "lowerdir=" + layers + "/lower,upperdir=" + layers + "/upper,workdir=" + layers + "/work";
  const auto mount_layers = [&] {
    umount(Path("apps").value().c_str());
    for (const char* name : {"layers/upper", "layers/work"})
      ASSERT_TRUE(base::DeletePathRecursively(Path(name)) && base::CreateDirectory(Path(name)));
    ASSERT_EQ(mount("overlay", Path("apps").value().c_str(), "overlay", 0, options.c_str()), 0);
    ASSERT_EQ(InstalledVersion(), "one");
  };
  if (mount("none", layers.c_str(), "tmpfs", 0, nullptr) != 0)
    GTEST_SKIP() << "mounting is forbidden here";
  EXPECT_TRUE(base::CreateDirectory(Path("layers/lower")));
  EXPECT_TRUE(Replace(Path("one"), Path("layers/lower/A.app")));
  for (const char* const name : {"layers/lower/A.app", "layers/lower/A.app/0"})
    ASSERT_EQ(chown(Path(name).value().c_str(), kUser, kGroup), 0);
  // This file belongs to root, although the bundle belongs to a user. `StagedBundle` must never
  // copy it, because the copy would belong to the user, who could then read it.
  Write("layers/lower/A.app/root's", "secret");
  mount_layers();
  {
    const testing::FlushWatcher failing(
        [](const std::string& path) { return !path.ends_with("/old"); });
    EXPECT_FALSE(Replace(Path("two"), app_));
    EXPECT_EQ(InstalledVersion(), "one");
  }
  {
    // A container may have a volume that is mounted in a bundle. Such a bundle can't be deleted, so
    // it must stay as it is.
    const testing::SmallDisk disk(app_.Append("data"));
    EXPECT_FALSE(Replace(Path("two"), app_));
    EXPECT_EQ(InstalledVersion(), "one");
  }
  EXPECT_TRUE(Replace(Path("two"), app_));
  EXPECT_EQ(InstalledVersion(), "two");
  EXPECT_THAT(ListApps(), UnorderedElementsAre("A.app"));
  KillAtEachStep(mount_layers);
  for (const char* name : {"apps", "layers"}) EXPECT_TRUE(testing::Unmount(Path(name).value()));
}

// A user's bundle can contain read-only directories, for example if `tar` has extracted it. The
// user must still be able to replace the bundle.
TEST_F(StagedBundleTest, LetsAnOrdinaryUserReplaceReadOnlyDirectories) {
  const bool is_root = geteuid() == 0;
  const std::string commands =
      "cd \"$0\"; mkdir -p apps/A.app/inner; touch apps/A.app/inner/file; "
      "chmod 555 apps/A.app apps/A.app/inner; " +
      std::string(is_root ? "chown -R 65534:65534 ." : "");
  std::string output;
  ASSERT_TRUE(base::GetAppOutput({"sh", "-ec", commands, Path("").value()}, &output));
  testing::Child::Options options;
  if (is_root) options.uid = 65534;
  EXPECT_EQ(testing::Child("ReplaceUntilKilled", {Path("two").value(), app_.value(), "-1"}, options)
                .Wait(),
            0);
  EXPECT_EQ(InstalledVersion(), "two");
  EXPECT_THAT(ListApps(), UnorderedElementsAre("A.app"));
}

TEST_F(StagedBundleTest, DeletesNothingThatIsMountedInTheOldBundle) {
  ASSERT_TRUE(Replace(Path("one"), app_));
  const FilePath mount_point = app_.Append("data");
  ASSERT_TRUE(base::CreateDirectory(mount_point));
  // A bind mount can have the same device number as the directory around it. So comparing device
  // numbers isn't enough to find mounts.
  if (mount(Path("one").value().c_str(), mount_point.value().c_str(), nullptr, MS_BIND, nullptr))
    GTEST_SKIP() << "mounting is forbidden here";
  const std::string log = testing::StderrOf([&] { EXPECT_TRUE(Replace(Path("two"), app_)); });
  EXPECT_EQ(InstalledVersion(), "two");
  EXPECT_EQ(Read("one/0"), "one");
  ASSERT_THAT(ListApps(), testing::SizeIs(2));
  for (const std::string& name : ListApps()) {
    if (name == "A.app") continue;
    EXPECT_THAT(log, testing::HasSubstr(Path("apps/" + name).value() + ": "));
    umount(Path("apps/" + name + "/bundle/data").value().c_str());
  }
}

TEST_F(StagedBundleTest, BelongsToTheOldOnesOwnerUnlessOnlyRootCanMoveIt) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give files away.";
  base::ScopedTempDir roots;
  ASSERT_TRUE(roots.CreateUniqueTempDirUnderPath(FilePath("/var/lib")));
  const FilePath users = roots.GetPath().Append("users");
  ASSERT_TRUE(base::CreateDirectory(Path("two/inner")) && base::CreateDirectory(users) &&
              base::CreateSymbolicLink(FilePath("0"), Path("two/inner/link")));
  ASSERT_EQ(chown(users.value().c_str(), kUser, kGroup), 0);
  for (const FilePath& folder : {roots.GetPath(), users, Path("apps")}) {
    const FilePath app = folder.Append("A.app");
    ASSERT_TRUE(Replace(Path("one"), app));
    ASSERT_EQ(chown(app.value().c_str(), kUser, kGroup), 0);
    ASSERT_TRUE(Replace(Path("two"), app));
    const auto expected = folder == roots.GetPath() ? std::pair(0u, 0u) : std::pair(kUser, kGroup);
    for (const char* const name : {"", "0", "inner", "inner/link"})
      EXPECT_EQ(OwnerOf(app.Append(name)), expected) << folder << " " << name;
  }
  // If there was no bundle, or if it belonged to root, the new one belongs to the owner of the
  // folder.
  for (const bool was_roots : {false, true}) {
    const FilePath app = users.Append("B.app");
    ASSERT_TRUE(!was_roots || chown(app.value().c_str(), 0, 0) == 0);
    ASSERT_TRUE(Replace(Path("two"), app));
    EXPECT_EQ(OwnerOf(app), std::pair(kUser, kGroup)) << was_roots;
  }

  ASSERT_TRUE(Replace(Path("two"), app_));
  ASSERT_EQ(chown(app_.value().c_str(), kUser, kGroup), 0);
  g_can_give_away = false;
  EXPECT_FALSE(Replace(Path("one"), app_));
  g_can_give_away = true;
  EXPECT_EQ(InstalledVersion(), "two");
}

// A user tries to become the owner of root's file "secret", which lies in the user's folder "apps".
// Root creates a staging directory in "apps", which only root can enter. The user exchanges it for
// the directory "root's", which everybody can enter, so root copies the new bundle there. While
// root makes the user the owner of the copied files one by one, the user moves "secret" among them.
// Root must not make the user the owner of "secret".
TEST_F(StagedBundleTest, GivesAUserNothingThatTheySlipIn) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give files away.";
  ASSERT_TRUE(base::CreateReadableDirectory(Path("apps/root's")));
  Write("apps/secret", "");
  ASSERT_EQ(chown(Path("apps").value().c_str(), kUser, kGroup), 0);
  const base::ScopedFD apps(open(Path("apps").value().c_str(), O_PATH | O_CLOEXEC));
  const auto rename_as_user = [&](const char* from, const std::string& to, unsigned flags) {
    syscall(SYS_setresuid, -1, kUser, -1);
    const auto result = syscall(SYS_renameat2, apps.get(), from, apps.get(), to.c_str(), flags);
    syscall(SYS_setresuid, -1, 0, -1);
    return result == 0;
  };
  std::string staging;
  g_after_making = [&](int, const char* name) {
    if (!staging.empty()) return;
    staging = name;
    EXPECT_TRUE(rename_as_user("root's", staging, RENAME_EXCHANGE));
  };
  g_after_giving = [&] { rename_as_user("secret", staging + "/bundle/0", 0); };
  EXPECT_TRUE(Replace(Path("one"), app_));
  g_after_making = nullptr;
  g_after_giving = nullptr;
  EXPECT_EQ(OwnerOf(Path("apps/A.app/1")).first, kUser);
  EXPECT_EQ(OwnerOf(Path("apps/A.app/0")).first, 0u);  // This is the file "secret".
}

TEST_F(StagedBundleTest, FlushesTheCopyBeforeTheExchangeAndTheParentAfterIt) {
  ASSERT_TRUE(Replace(Path("one"), app_));
  {
    const testing::FlushWatcher failing([](const std::string&) { return false; });
    EXPECT_FALSE(Replace(Path("two"), app_));
  }
  std::vector<std::string> flushes;
  size_t failing_flush = 0;
  const testing::FlushWatcher watcher([&](const std::string& path) {
    flushes.push_back(FilePath(path).BaseName().value() + " with " + InstalledVersion());
    return flushes.size() != failing_flush;
  });
  ASSERT_TRUE(Replace(Path("two"), app_));
  struct statfs info;
  ASSERT_EQ(statfs(app_.value().c_str(), &info), 0);
  if (info.f_type == OVERLAYFS_SUPER_MAGIC) {  // Most containers have such a file system.
    EXPECT_THAT(flushes, testing::Contains("0 with one"));
    EXPECT_EQ(flushes.back(), "apps with two");
    return;
  }
  EXPECT_THAT(flushes, ElementsAre(MatchesRegex("\\.tarvel-install-.* with one"), "apps with two"));

  // If the whole file system can't be flushed, a file outside of the copy may be the reason. So
  // each file of the copy is flushed instead.
  flushes.clear();
  failing_flush = 1;
  ASSERT_TRUE(Replace(Path("one"), app_));
  EXPECT_THAT(flushes, UnorderedElementsAre(MatchesRegex("\\.tarvel-install-.* with two"),
                                            "0 with two", "1 with two", "2 with two", "3 with two",
                                            "4 with two", "bundle with two", "apps with one"));
}

TEST_F(StagedBundleTest, StaysInItsDirectoryWhenThatIsExchangedForALink) {
  StagedBundle bundle;
  ASSERT_TRUE(bundle.CopyFrom(Path("one"), app_, true));
  ASSERT_TRUE(base::Move(Path("apps"), Path("moved")));
  ASSERT_TRUE(base::CreateSymbolicLink(Path("two"), Path("apps")));
  EXPECT_TRUE(bundle.PutInPlace());
  EXPECT_EQ(Read("moved/A.app/0"), "one");
  EXPECT_FALSE(base::PathExists(Path("two/A.app")));
}

// This test installs the bundle in the folder for temporary files, where every user can create a
// link. So root must not follow the link.
TEST_F(StagedBundleTest, LetsNobodyLeadRootToAnotherBundle) {
  ASSERT_TRUE(Replace(Path("one"), app_));
  ASSERT_TRUE(base::CreateSymbolicLink(Path("apps"), Path("link")));
  const bool is_root = geteuid() == 0;
  EXPECT_EQ(Replace(Path("two"), Path("link/A.app")), !is_root);
  EXPECT_EQ(InstalledVersion(), is_root ? "one" : "two");
  EXPECT_THAT(ListApps(), UnorderedElementsAre("A.app"));
}

TEST_F(StagedBundleTest, DeletesOnlyItsOwnOldLeftovers) {
  for (const auto& [name, hours] : {std::pair("apps/.tarvel-install-old", 25),
                                    {"apps/.tarvel-install-from-the-future", -25},
                                    {"apps/.tarvel-install-young", 23},
                                    {"apps/other", 25}}) {
    ASSERT_TRUE(base::CreateDirectory(Path(name).Append("bundle/Contents")));
    const timeval then = (base::Time::Now() - base::Hours(hours)).ToTimeVal();
    const timeval times[] = {then, then};
    ASSERT_EQ(utimes(Path(name).value().c_str(), times), 0);
  }
  ASSERT_TRUE(base::CreateSymbolicLink(Path("apps/other"), Path("apps/.tarvel-install-link")));
  ASSERT_TRUE(Replace(Path("one"), app_));
  EXPECT_THAT(ListApps(), UnorderedElementsAre("A.app", ".tarvel-install-young",
                                               ".tarvel-install-link", "other"));
  EXPECT_TRUE(base::PathExists(Path("apps/other/bundle")));
}

// The owner of the folder can rename any directory in it, so that it looks like a staging
// directory. `StagedBundle` must not delete such a directory.
TEST_F(StagedBundleTest, TakesNoOtherDirectoryForALeftover) {
  const auto leave = [&](const char* name, mode_t mode, uid_t owner, const char* content) {
    const FilePath leftover = Path(name);
    EXPECT_TRUE(base::CreateDirectory(leftover.Append(content)));
    EXPECT_EQ(chmod(leftover.value().c_str(), mode), 0);
    const timeval long_ago[2] = {{1000, 0}, {1000, 0}};
    EXPECT_EQ(utimes(leftover.value().c_str(), long_ago), 0);
    return chown(leftover.value().c_str(), owner, -1) == 0;
  };
  ASSERT_TRUE(leave("apps/.tarvel-install-open", 0770, geteuid(), "bundle"));
  ASSERT_TRUE(leave("apps/.tarvel-install-private", 0700, geteuid(), "letters"));
  const bool could_give_away = leave("apps/.tarvel-install-foreign", 0700, geteuid() + 1, "bundle");
  ASSERT_TRUE(Replace(Path("one"), app_));
  EXPECT_TRUE(base::PathExists(Path("apps/.tarvel-install-open/bundle")));
  EXPECT_TRUE(base::PathExists(Path("apps/.tarvel-install-private/letters")));
  EXPECT_EQ(base::PathExists(Path("apps/.tarvel-install-foreign/bundle")), could_give_away);
}

TEST_F(StagedBundleTest, WaitsForNoDiskThatLooksLikeALeftover) {
  ASSERT_TRUE(base::CreateDirectory(Path("apps/.tarvel-install-1")));
  const testing::SilentDisk disk(Path("apps/.tarvel-install-1"),
                                 testing::SilentDisk::Requests::kIgnored);
  if (!disk.is_mounted()) GTEST_SKIP() << "No disk may hang here.";
  EXPECT_TRUE(Replace(Path("one"), app_));
}

// The staging directory says that a process was killed while it replaced "shared". But "shared" has
// the mode of a folder for all users, such as /tmp, and not that of a partly deleted bundle. So it
// must not be deleted.
TEST_F(StagedBundleTest, TakesNoSharedFolderForAPartlyDeletedBundle) {
  ASSERT_TRUE(base::CreateDirectory(Path("apps/shared")));
  ASSERT_EQ(chmod(Path("apps/shared").value().c_str(), 01777), 0);
  Write("apps/shared/file", "everybody's");
  for (const char* name : {"bundle", "old/shared"})
    ASSERT_TRUE(base::CreateDirectory(Path("apps/.tarvel-install-1").Append(name)));
  EXPECT_TRUE(FinishInterruptedReplacement(app_));
  EXPECT_EQ(Read("apps/shared/file"), "everybody's");
}

TEST_F(StagedBundleTest, NeitherSucceedsNorDropsTheOldBundleWhileTheExchangeMayNotBeOnTheDisk) {
  ASSERT_TRUE(Replace(Path("one"), app_));
  const testing::FlushWatcher watcher(
      [](const std::string& path) { return !path.ends_with("/apps"); });
  EXPECT_FALSE(Replace(Path("two"), app_));
  EXPECT_EQ(InstalledVersion(), "two");
  std::vector<std::string> others = ListApps();
  std::erase(others, "A.app");
  ASSERT_EQ(others.size(), 1u);
  EXPECT_EQ(Read("apps/" + others[0] + "/bundle/0"), "one");
}

// A user can nest the directories of their bundle very deep. Deleting them takes a file descriptor
// for each level, so this process could run out of descriptors. So the deletion has to stop at a
// certain depth, and the old bundle is left in the staging directory.
TEST_F(StagedBundleTest, LeavesAnOldBundleThatIsTooDeepToDelete) {
  rlimit descriptors;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &descriptors), 0);
  descriptors.rlim_cur = descriptors.rlim_max;
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &descriptors), 0);
  ASSERT_TRUE(Replace(Path("one"), app_));
  base::ScopedFD directory(open(app_.value().c_str(), O_PATH));
  for (int depth = 0; depth < 2100; ++depth) {
    ASSERT_EQ(mkdirat(directory.get(), "d", 0700), 0);
    directory.reset(openat(directory.get(), "d", O_PATH));
  }
  directory.reset();
  EXPECT_TRUE(Replace(Path("two"), app_));
  EXPECT_EQ(InstalledVersion(), "two");
  EXPECT_EQ(ListApps().size(), 2u);
  std::string output;
  EXPECT_TRUE(base::GetAppOutput({"rm", "-rf", Path("apps").value()}, &output));
}

TEST_F(StagedBundleTest, AKillLeavesOneOfTheBundlesWhole) {
  const base::TimeTicks start = base::TimeTicks::Now();
  ASSERT_TRUE(Replace(Path("one"), app_));
  const int64_t duration = (base::TimeTicks::Now() - start).InMicroseconds();
  std::mt19937 random(1);
  for (int round = 0; round < 60; ++round) {
    base::Pipe started;
    testing::Child child("ReplaceForEver", {Path("two").value(), Path("one").value(), app_.value()},
                         {.fds = {{started.write_end.get(), STDOUT_FILENO}}});
    started.write_end.reset();
    char byte;
    ASSERT_EQ(read(started.read_end.get(), &byte, 1), 1);
    usleep(random() % std::min<int64_t>(3 * duration + 1, 200'000));
    child.Kill();
    ASSERT_EQ(child.Wait(), -SIGKILL);
    EXPECT_THAT(InstalledVersion(), testing::AnyOf("one", "two"));
  }
}

}  // namespace
}  // namespace updater
