/*
 * Checks how the global and local prefs reach the disk, how the global prefs hold their lock, and
 * how they recover from a lost, damaged or blocked file. The tests plant or damage files in the
 * install directory, open the prefs with `CreateGlobalPrefsInternal`, and compare the values or
 * the files' exact text. Changes are written later, so a test calls `PrefsCommitPendingWrites` or
 * `Flush` before it relies on the disk. Since open global prefs hold the lock, a test drops its
 * last reference before it opens them again.
 */
#include "lumet/updater/state/prefs.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <thread>

#include "base/files/file_util.h"
#include "base/scheduler/thread_pool/thread_pool_impl.h"
#include "base/threading/platform_thread.h"
#include "lumet/updater/bundle/tree_entry.h"
#include "lumet/updater/testing/test_machine.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

class PrefsTest : public testing::Test, public TestMachine {
 protected:
  // Returns whether no process holds the lock of the global prefs. Its name is written out here,
  // since it must be the same in all versions of the updater.
  static bool IsLockFree() {
    const std::string name = std::string("com.tarvel.BrowserUpdater") +
                             "{D18835E3-7FE5-4B25-BDAC-3839E70EB35E}" + ToString(scope()) + ".lock";
    // The zero timeout makes this one try without waiting. A lock that it gets is a temporary,
    // released when the statement ends, so the check itself doesn't keep it.
    return named_system_lock::ScopedLock::Create(name, base::TimeDelta()) != nullptr;
  }
};

TEST_F(PrefsTest, KeepTheirValuesInTwoFiles) {
  auto global = CreateGlobalPrefsInternal(scope());
  auto local = CreateLocalPrefs(scope());
  EXPECT_EQ(global->GetActiveVersion(), "0");
  EXPECT_FALSE(global->GetSwapping() || global->GetMigratedLegacyUpdaters() ||
               local->GetQualified());

  global->SetActiveVersion("1.2");
  global->SetSwapping(true);
  global->SetMigratedLegacyUpdaters();
  // The counter stops at 25: the starts 25, 26 and 27 all return 25, which is also the number in
  // the file below.
  for (int start = 1; start <= 27; ++start)
    EXPECT_EQ(global->CountServerStarts(), std::min(start, 25));
  local->SetQualified(true);
  PrefsCommitPendingWrites(global->GetPrefService());
  PrefsCommitPendingWrites(local->GetPrefService());
  // The whole text is compared, so this also fixes the key names and their sorted order, and shows
  // that "qualified" isn't among the global values.
  EXPECT_EQ(Read(InstallPath("prefs.json")),
            R"({"active_version":"1.2","converted_legacy_updaters":true,)"
            R"("server_starts":25,"swapping":true})");
  EXPECT_EQ(Read(InstallPath(GetUpdaterVersion() + "/prefs.json")), R"({"qualified":true})");

  int mode = 0;
  ASSERT_TRUE(base::GetPosixFilePermissions(InstallPath("prefs.json"), &mode));
  // As root, other users must be able to read the file; otherwise it belongs to its user alone.
  EXPECT_EQ(mode, IsRoot() ? 0644 : 0600);
}

TEST_F(PrefsTest, HoldTheLockUntilTheirLastChangeIsWritten) {
  auto prefs = CreateGlobalPrefsInternal(scope());
  // With a second reference, the reset below destroys nothing, so the lock must stay held.
  auto last_reference = prefs;
  prefs.reset();
  EXPECT_FALSE(IsLockFree());

  auto* pool = static_cast<base::ThreadPoolImpl*>(base::ThreadPoolInstance::Get());
  // Work from the opening must end before the fence, so that only the write of "7" is held back.
  pool->FlushForTesting();
  pool->BeginFence();
  last_reference->SetActiveVersion("7");
  last_reference.reset();
  // No reference is left, but the write can't run behind the fence. A lock freed now would let
  // another process read the old version.
  EXPECT_FALSE(IsLockFree());
  pool->EndFence();
  EXPECT_EQ(CreateGlobalPrefsInternal(scope())->GetActiveVersion(), "7");
}

TEST_F(PrefsTest, AreThoseOfTheLastCopyWhereTheirFileIsLostOrDamaged) {
  // In each case, the prefs file and the copy first say "1.2", and then `damage` changes the file.
  // The two last files are sound, so their own content counts and not the copy: "{}" gives "0",
  // and the file with a comment gives "1.3".
  const struct {
    const char* what;
    // Without root, `chown` fails and `chmod` sets an ordinary mode, so in these two cases the
    // file stays sound and gives "1.2" itself.
    std::function<void(const base::FilePath&)> damage;
    const char* version;
  } kCases[] = {
      {"lost", [](auto& file) { base::DeleteFile(file); }, "1.2"},
      {"empty", [](auto& file) { Put(file, ""); }, "1.2"},
      {"no dictionary", [](auto& file) { Put(file, "[]"); }, "1.2"},
      {"a directory",
       [](auto& file) { ASSERT_TRUE(base::DeleteFile(file) && base::CreateDirectory(file)); },
       "1.2"},
      // This file can be opened, but not read, like one on a damaged part of a disk.
      {"unreadable",
       [](auto& file) {
         // Reading from the start of this file fails, since no memory is mapped at address 0.
         ASSERT_TRUE(base::DeleteFile(file) &&
                     base::CreateSymbolicLink(base::FilePath("/proc/self/mem"), file));
       },
       "1.2"},
      {"another user's",
       [](auto& file) { EXPECT_EQ(chown(file.value().c_str(), 12345, 12345), IsRoot() ? 0 : -1); },
       "1.2"},
      {"marked by `ReclaimFolders`",
       [](auto& file) { EXPECT_EQ(chmod(file.value().c_str(), IsRoot() ? 01644 : 0600), 0); },
       "1.2"},
      {"empty on purpose", [](auto& file) { Put(file, "{}"); }, "0"},
      {"sound, with a comment",
       [](auto& file) { Put(file, R"({"active_version":"1.3"} // by hand)"); }, "1.3"}};
  const base::FilePath file = InstallPath("prefs.json");
  // Both versions that a case can yield get an executable, so that they look installed.
  for (const char* const version : {"1.2", "1.3"})
    Put(InstallPath(version).Append(GetExecutableRelativePath()), "");
  for (const auto& [what, damage, version] : kCases) {
    SCOPED_TRACE(what);
    Put(file, R"({"active_version":"1.2"})");
    CreateGlobalPrefsInternal(scope())->KeepCopy();
    // Tasks left by the prefs must end before the damage, or a late write could undo it.
    base::TaskEnvironment::Flush();
    int mode = 0;
    EXPECT_TRUE(base::GetPosixFilePermissions(InstallPath("prefs.copy"), &mode));
    EXPECT_EQ(mode, 0600);
    damage(file);
    // This read comes first, while the file is still damaged, because opening the prefs repairs
    // it.
    EXPECT_EQ(ReadActiveVersion(scope()).version.GetString(), version);
    EXPECT_EQ(CreateGlobalPrefsInternal(scope())->GetActiveVersion(), version);
    base::TaskEnvironment::Flush();
    // After the repair, the file must belong to this process's user and have lost the sticky bit,
    // whichever case changed them.
    EXPECT_EQ(TreeEntry::Open(file)->owner, geteuid());
    EXPECT_FALSE(TreeEntry::Open(file)->mode & S_ISVTX);
    // The values must be in the prefs file again, so that they survive without the copy.
    ASSERT_TRUE(base::DeleteFile(InstallPath("prefs.copy")));
    EXPECT_EQ(CreateGlobalPrefsInternal(scope())->GetActiveVersion(), version);
    base::TaskEnvironment::Flush();
  }
}

TEST_F(PrefsTest, WaitForAFileThatCannotBeReadForAMoment) {
  const base::FilePath file = InstallPath("prefs.json"), sound = InstallPath("sound");
  Put(sound, R"({"active_version":"1.2"})");
  ASSERT_TRUE(base::CreateSymbolicLink(base::FilePath("/proc/self/mem"), file));
  // There is no copy here, so prefs that gave up at the first failed read would start with "0".
  // The thread is joined before `file` and `sound`, which it uses by reference, are destroyed.
  const std::jthread repair([&] {
    base::PlatformThread::Sleep(base::Milliseconds(100));
    EXPECT_TRUE(base::Move(sound, file));
  });
  EXPECT_EQ(CreateGlobalPrefsInternal(scope())->GetActiveVersion(), "1.2");
}

TEST_F(PrefsTest, BeginAnewAfterADamagedFile) {
  // The first text is cut off; the other two are valid JSON, but no dictionaries.
  for (const char* const damaged : {R"({"active_version":"1.)", "[]", "null"}) {
    SCOPED_TRACE(damaged);
    Put(InstallPath("prefs.json"), damaged);
    const auto prefs = CreateGlobalPrefsInternal(scope());
    ASSERT_TRUE(prefs);
    EXPECT_EQ(prefs->GetActiveVersion(), "0");
    // From the second round on, this file must replace the one that the previous round left.
    EXPECT_EQ(Read(InstallPath("prefs.bad")), damaged);

    prefs->SetActiveVersion("2");
    PrefsCommitPendingWrites(prefs->GetPrefService());
    EXPECT_EQ(Read(InstallPath("prefs.json")), R"({"active_version":"2"})");
    int mode = 0;
    ASSERT_TRUE(base::GetPosixFilePermissions(InstallPath("prefs.json"), &mode));
    EXPECT_EQ(mode, IsRoot() ? 0644 : 0600);
  }
}

TEST_F(PrefsTest, BeginAnewWhereADirectoryIsInTheirWay) {
  // The file inside makes the directory non-empty, so it can't be removed or replaced like an
  // empty one.
  Put(InstallPath("prefs.json/file"), "");
  auto prefs = CreateGlobalPrefsInternal(scope());
  ASSERT_TRUE(prefs);
  prefs->SetActiveVersion("2");
  EXPECT_TRUE(PrefsCommitPendingWrites(prefs->GetPrefService()));
  EXPECT_EQ(Read(InstallPath("prefs.json")), R"({"active_version":"2"})");
  prefs = nullptr;
  base::TaskEnvironment::Flush();

  // The directory is now at the path "prefs.bad", to which the next damaged file is renamed.
  Put(InstallPath("prefs.json"), "{");
  // A plain rename of a file onto a directory fails, so the old "prefs.bad" has to make way first.
  EXPECT_TRUE(CreateGlobalPrefsInternal(scope()));
  EXPECT_EQ(Read(InstallPath("prefs.bad")), "{");
}

TEST_F(PrefsTest, WithoutADirectoryThereAreNoneAndTheLockIsFree) {
  const base::FilePath directory = *GetInstallDirectory(scope());
  ASSERT_TRUE(base::DeletePathRecursively(directory));
  // A file in the directory's place keeps even root from creating the directory.
  Put(directory, "");
  EXPECT_FALSE(CreateGlobalPrefsInternal(scope()));
  EXPECT_TRUE(IsLockFree());
}

TEST_F(PrefsTest, OfTheOtherScopeAreRefused) {
  EXPECT_FALSE(CreateGlobalPrefsInternal(IsRoot() ? UpdaterScope::kUser : UpdaterScope::kSystem));
}

}  // namespace
}  // namespace updater
