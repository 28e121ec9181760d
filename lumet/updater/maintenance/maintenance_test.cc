/*
 * Tests the maintenance tasks with an updater that runs inside this process and works on real
 * files. A typical test registers applications, brings files into the state that a user or a
 * killed process could leave behind, waits for a task in `Await`, and then checks registrations,
 * history or files. Some tests change data after a task was started but before its result is
 * handled, so that outdated findings must be discarded. Replaced C library functions simulate file
 * ages and a disk that can't be mounted. Their settings are global to the process, so a test that
 * changes them must set them back.
 */
#include <errno.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <limits.h>
#include <stdarg.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <atomic>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/scheduler/thread_pool/thread_pool_impl.h"
#include "base/values/json_writer.h"
#include "lumet/updater/bundle/with_timeout.h"
#include "lumet/updater/maintenance/change_owners_task.h"
#include "lumet/updater/maintenance/check_for_updates_task.h"
#include "lumet/updater/maintenance/cleanup_task.h"
#include "lumet/updater/maintenance/remove_uninstalled_apps_task.h"
#include "lumet/updater/testing/in_process_updater.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "testing/output.h"

// The path of a disk that should be mounted on demand, but can't be mounted at the moment. Empty if
// there is no such disk.
static std::string g_late_disk;
// How often this process has tried to open the path `g_late_disk`. Each attempt would make the
// kernel ask systemd to mount the disk.
static std::atomic<int> g_demands;

// Looks up where the descriptor really leads, so the disk is also recognized if it was opened by a
// relative path or through a symbolic link. Directories below the disk don't match, because the
// whole path is compared.
static bool IsLateDisk(int fd) {
  char place[PATH_MAX];
  const std::string link = "/proc/thread-self/fd/" + std::to_string(fd);
  // `readlink` doesn't terminate the string, so only `length` tells where it ends. An error gives
  // -1, which counts as no match.
  const ssize_t length = g_late_disk.empty() ? 0 : readlink(link.c_str(), place, sizeof(place));
  return length > 0 && g_late_disk == std::string_view(place, static_cast<size_t>(length));
}

// `openat`, `fstatfs` and `statx` replace the functions of the C library. They simulate the disk
// `g_late_disk`, since not every kernel can mount disks on demand.
extern "C" int openat(int parent, const char* path, int flags, ...) {
  va_list more;
  va_start(more, flags);
  // Goes to the kernel directly, since a call of `openat` would end up in this function again.
  const int fd = static_cast<int>(syscall(SYS_openat, parent, path, flags, va_arg(more, mode_t)));
  va_end(more);
  // Only opening with `O_DIRECTORY` counts as a demand. With other flags, the caller gets a real
  // descriptor, which it can pass to `fstatfs` and `statx` without raising `g_demands`.
  if (fd < 0 || !(flags & O_DIRECTORY) || !IsLateDisk(fd)) return fd;
  // The caller sees a failure and so won't close the descriptor. `errno` is set only afterwards,
  // because `close` may change it.
  close(fd);
  ++g_demands;
  errno = ENODEV;
  return -1;
}

extern "C" int fstatfs(int fd, struct statfs* info) noexcept {
  const long result = syscall(SYS_fstatfs, fd, info);
  // Replaces only the type of the file system. All other fields stay as the kernel has filled them
  // in.
  if (IsLateDisk(fd)) info->f_type = 0x187;
  return static_cast<int>(result);
}

// How many hours older a file looks if its name has none of the special endings below. Atomic,
// because tasks call `statx` on pool threads while the test sets the value.
static std::atomic<int> g_hours_slept = 0;

// A test can't set the time at which a file was created. So this function derives it from the
// file's name: 25 hours ago for "*.old", 23 hours ago for "*.new", and 25 hours from now for
// "*.ahead".
extern "C" int statx(int parent, const char* path, int flags, unsigned mask,
                     struct statx* info) noexcept {
  const long result = syscall(SYS_statx, parent, path, flags, mask, info);
  const std::string_view name = path;
  // The hours lie just on either side of the one-day limit in `CleanupTask`. A positive number
  // moves the times into the past: 25 subtracts 90000 seconds, and -25 adds as many.
  const int hours = name.ends_with(".old")     ? 25
                    : name.ends_with(".new")   ? 23
                    : name.ends_with(".ahead") ? -25
                                               : g_hours_slept.load();
  // With `AT_EMPTY_PATH`, the call can ask about the descriptor `parent` itself, which is how the
  // simulated disk is recognized here.
  if ((flags & AT_EMPTY_PATH) && IsLateDisk(parent)) info->stx_attributes |= STATX_ATTR_MOUNT_ROOT;
  // Shifts the creation time and the time of the last status change alike. The modification time
  // stays real, since a test can set that with `utimes`.
  for (statx_timestamp* time : {&info->stx_btime, &info->stx_ctime}) time->tv_sec -= hours * 3600;
  return static_cast<int>(result);
}

namespace updater {
namespace {

using base::FilePath;
using Ids = std::vector<std::string>;

// Some user and group other than root's. `lchown` and `setfsuid` take plain numbers, so no such
// account has to exist on the machine.
constexpr uid_t kUser = 501;
constexpr gid_t kGroup = 20;

IsAppBusy NoneIsBusy() {
  return base::BindRepeating([](const std::string&) { return false; });
}

// Wraps the tasks so that a call returns only when the task is complete. Tests that must interfere
// in the middle call the task themselves inside `Await`, and make their change right after it has
// returned.
class MaintenanceTest : public testing::Test, public InProcessUpdater {
 protected:
  void HandleInconsistentApps() {
    Await([&](auto done) { HandleInconsistentAppsTask(config, Migration(), std::move(done)); });
  }
  void RemoveUninstalledApps() {
    Await([&](auto done) { RemoveUninstalledAppsTask(config, NoneIsBusy(), std::move(done)); });
  }
  void CleanUp() {
    Await([&](auto done) { CleanupTask(config, /*is_at_work=*/false, std::move(done)); });
  }

  // Returns a path in a directory to which only root can write, unlike those from `Path`. Can only
  // be called by root.
  FilePath RootsPath(std::string_view relative) {
    // Created on first use, so tests that don't need this directory can also run without root's
    // rights.
    if (!roots_.IsValid()) CHECK(roots_.CreateUniqueTempDirUnderPath(FilePath("/var/lib")));
    return roots_.GetPath().Append(relative);
  }

  static FilePath GiveToUser(const FilePath& path) {
    // `lchown` changes a symbolic link itself, not its target. The path is returned so that calls
    // can be nested.
    EXPECT_EQ(lchown(path.value().c_str(), kUser, kGroup), 0);
    return path;
  }
  static FilePath Link(const FilePath& link, const FilePath& target) {
    // The target needn't exist. Some tests rely on that, for example for a link that points to
    // itself.
    EXPECT_TRUE(base::CreateSymbolicLink(target, link));
    return link;
  }
  static std::pair<uid_t, gid_t> OwnerOf(const FilePath& path) {
    struct stat info = {};
    // `lstat` reports the owner of a link, where `stat` would report that of its target.
    EXPECT_EQ(lstat(path.value().c_str(), &info), 0);
    return {info.st_uid, info.st_gid};
  }

 private:
  base::ScopedTempDir roots_;
};

TEST_F(MaintenanceTest, ChecksOnlyWhenItIsDue) {
  constexpr char kNever[] = R"({"auto_update_check_period_minutes":0})";
  constexpr char kHalfHourly[] = R"({"auto_update_check_period_minutes":30})";
  // 1440 minutes are a whole day, so the result doesn't depend on the time at which the test runs.
  constexpr char kSuppressed[] =
      R"({"updates_suppressed":{"start_hour":0,"start_minute":0,"duration_minutes":1440}})";
  // The check delay is sometimes 1.2 times as long, and the hours leave room for that: 30 minutes
  // become at most 36, so a check is due after one hour in either case. A period of 0 stays 0, so
  // even 1000 hours don't suffice. With -1, the last check lies in the future, which makes a new
  // one due.
  const struct {
    const char* policies;
    std::optional<int> hours_since_check;
    bool checks;
  } kCases[] = {{"{}", std::nullopt, true}, {"{}", 4, false},       {"{}", 7, true},
                {"{}", -1, true},           {kHalfHourly, 1, true}, {kNever, 1000, false},
                {kSuppressed, 7, false}};
  for (const auto& [policies, hours_since_check, checks] : kCases) {
    Start(policies);
    // A null time means that there has never been a check.
    data().SetLastChecked(hours_since_check ? base::Time::Now() - base::Hours(*hours_since_check)
                                            : base::Time());
    bool has_checked = false;
    UpdateChecker checker = base::BindOnce([&](UpdateService::Callback done) {
      has_checked = true;
      // Even a failed check must lead to `done`, otherwise `Await` would not return.
      std::move(done).Run(UpdateService_Result::kUpdateCheckFailed);
    });
    Await([&](auto done) {
      CheckForUpdatesTask(*config, "Check", std::move(checker), std::move(done));
    });
    EXPECT_EQ(has_checked, checks) << policies << " " << hours_since_check.value_or(0);
  }
}

TEST_F(MaintenanceTest, DropsApplicationsThatAreGone) {
  Start();
  Register("here", "1.0", Put(Path("here"), ""));
  Register("unchecked", "1.0");
  Register("gone", "2.0", Path("gone"));
  // "here" is a file, so nothing can exist below it. This counts as gone, just like a missing
  // file.
  Register("below.a.file", "2.0", Path("here/app"));
  // The link points to itself, so the lookup fails with an error that doesn't prove the
  // application is missing. It must therefore stay registered.
  Register("unreachable", "1.0", Link(Path("loop"), Path("loop")));
  // The updater's own registration must survive even if its path doesn't exist.
  Register(kUpdaterAppId, "1.0", Path("gone"));
  RemoveUninstalledApps();
  EXPECT_EQ(data().GetAppIds(), (Ids{"here", "unchecked", "unreachable", kUpdaterAppId}));

  const auto starts = History("UNINSTALL", "START");
  // One event each for "gone" and "below.a.file". Both had version 2.0, so the checks below hold
  // in whichever order they were dropped.
  ASSERT_EQ(starts.size(), 2u);
  EXPECT_EQ(*starts[0].FindString("version"), "2.0");
  EXPECT_EQ(*starts[0].FindString("reason"), "UNINSTALLED");
  EXPECT_EQ(History("UNINSTALL", "END").size(), 2u);
}

TEST_F(MaintenanceTest, NeitherDropsNorUpdatesAnApplicationWhoseDiskIsNotMounted) {
  Start();
  Register("notes", "1.0", Path("disk/notes"));
  // This application is on the disk too, but its registered path only leads there through a link.
  // The link's target has to be examined as well.
  Register("linked", "1.0", Link(IsRoot() ? RootsPath("link") : Path("link"), Path("disk/linked")));
  // Declares the directory a mount point, although nothing is mounted there. A missing file then
  // doesn't mean that the application was uninstalled.
  Put(Path("etc/fstab"), "UUID=1-2 " + Path("disk").value() + " ext4 nofail 0 2\n");
  EXPECT_THAT(testing::StderrOf([&] { RemoveUninstalledApps(); }),
              testing::HasSubstr("isn't mounted"));
  for (const char* const id : {"notes", "linked"}) {
    Publish(id, "2.0");
    // The update must fail. Otherwise it would install into the empty mount point, where the files
    // would be hidden once the disk is mounted.
    EXPECT_EQ(Update(id).last_state().state, UpdateState_State::kUpdateError) << id;
    EXPECT_EQ(VersionOf(id), "1.0");
  }
}

// After five failed attempts, systemd no longer tries to mount a disk on demand. So the updater
// must not try again for each application on the disk.
TEST_F(MaintenanceTest, AnHourlyJobAsksOnceForADiskThatCannotBeMountedOnDemand) {
  constexpr const char* kIds[] = {"calendar", "maps", "notes"};
  Start();
  for (const char* const id : kIds) {
    // The files are created before `g_late_disk` is set, so that the directory can still be opened
    // normally.
    Register(id, "1.0", Put(Path("disk").Append(id), ""));
    Publish(id, "2.0");
  }
  g_demands = 0;
  g_late_disk = Path("disk").value();
  RunPeriodicTasks();
  // One attempt for three applications, although the job both looks for uninstalled applications
  // and tries to update them.
  EXPECT_EQ(g_demands, 1);
  for (const char* const id : kIds) EXPECT_EQ(VersionOf(id), "1.0");

  // From here on, the real directory is visible again. This also keeps the simulated disk out of
  // later tests.
  g_late_disk.clear();
  UpdateAll();
  for (const char* const id : kIds) EXPECT_EQ(VersionOf(id), "2.0") << "The disk is back.";
}

TEST_F(MaintenanceTest, NotesThatAnApplicationWasDroppedByAnotherMeanwhile) {
  Start();
  Register("gone", "1.0", Path("gone"));
  Await([&](auto done) {
    RemoveUninstalledAppsTask(config, NoneIsBusy(), std::move(done));
    // Runs after the task was started, but before its result is handled on this sequence. The task
    // then finds nothing left to remove.
    data().RemoveApp("gone");
  });
  const auto ends = History("UNINSTALL", "END");
  ASSERT_EQ(ends.size(), 1u);
  // Equal IDs tie the two events together: the event that was begun is closed with an error
  // instead of staying open.
  EXPECT_EQ(*ends[0].Find("eventId"), *History("UNINSTALL", "START").at(0).Find("eventId"));
  EXPECT_EQ(base::WriteJson(*ends[0].Find("errors")),
            R"([{"category":0,"code":1,"extracode1":0}])");
}

TEST_F(MaintenanceTest, KeepsAnApplicationThatRegistersItsNewPlaceMeanwhile) {
  Start();
  Register("moved", "1.0", Path("old"));
  Await([&](auto done) {
    RemoveUninstalledAppsTask(config, NoneIsBusy(), std::move(done));
    // The task has found that "old" is missing, but that says nothing about "new". So it must
    // compare the registered path again before it drops the application.
    data().SetExistenceCheckerPath("moved", Put(Path("new"), ""));
  });
  EXPECT_EQ(VersionOf("moved"), "1.0");
}

TEST_F(MaintenanceTest, KeepsAnApplicationThatIsBackAfterTheLookAtIt) {
  Start();
  Register("notes", "1.0", Path("notes"));
  Await([&](auto done) {
    RemoveUninstalledAppsTask(config, NoneIsBusy(), std::move(done));
    // Waits until the pool has looked for the file and found nothing. The reply can't run yet,
    // since this sequence is still busy, so the file appears exactly between the look and the
    // removal.
    static_cast<base::ThreadPoolImpl*>(base::ThreadPoolInstance::Get())->FlushForTesting();
    Put(Path("notes"), "");
  });
  EXPECT_EQ(VersionOf("notes"), "1.0");
}

TEST_F(MaintenanceTest, PutsBackABundleThatWasOutOfTheWayWhenAProcessWasKilled) {
  Start();
  Register("notes", "1.0", Path("Notes.app"));
  const FilePath staging_directory = Path(".tarvel-install-1");
  ASSERT_TRUE(base::CreateDirectory(staging_directory.Append("bundle")));
  // The state in the middle of a replacement: the old bundle has been moved into the staging
  // directory, and the new one isn't in place yet. The task must move it back before it decides
  // whether the application is gone.
  Put(staging_directory.Append("old/Notes.app/file"), "");
  RemoveUninstalledApps();
  EXPECT_EQ(VersionOf("notes"), "1.0");
  EXPECT_TRUE(base::PathExists(Path("Notes.app/file")));
}

TEST_F(MaintenanceTest, KeepsAnApplicationWhoseRepairTakesTooLong) {
  Start();
  Register("notes", "1.0", Path("Notes.app"));
  // Static, because the repair goes on after `RunWithTimeout` has given up, and because a lambda
  // without captures can't use local variables.
  static std::atomic<bool> is_repaired;
  // Needed if the test runs repeatedly in one process, since the static variable keeps its value.
  is_repaired = false;
  const auto repair = [](const FilePath&) {
    is_repaired.wait(false);
    return std::optional(true);
  };
  // The timeout is zero and the repair is blocked, so this returns without a result while the
  // repair is still pending.
  EXPECT_FALSE(RunWithTimeout(Path("Notes.app"), base::TimeDelta(), repair));
  RemoveUninstalledApps();
  EXPECT_EQ(VersionOf("notes"), "1.0");
  // Releases the blocked repair, which would otherwise wait forever.
  is_repaired = true;
  is_repaired.notify_all();
}

TEST_F(MaintenanceTest, AUserDropsWhatIsRootsAndKeepsWhatTheyCannotSee) {
  // "/usr" belongs to root. For a user's updater, that means the application is no longer the
  // user's own, whereas the system's updater keeps it.
  EXPECT_EQ(GetUninstallPingReason(UpdaterScope::kUser, FilePath("/usr")),
            UninstallReason::kUserNotAnOwner);
  EXPECT_EQ(GetUninstallPingReason(UpdaterScope::kSystem, FilePath("/usr")), std::nullopt);
  const FilePath own_link = Link(Path("link"), FilePath("/usr"));
  // If root runs the test, the link belongs to root at first. What counts is the owner of the
  // link, not that of "/usr".
  if (IsRoot()) GiveToUser(own_link);
  EXPECT_EQ(GetUninstallPingReason(UpdaterScope::kUser, own_link), std::nullopt);

  const FilePath app = Put(Path("closed/app"), "");
  ASSERT_TRUE(base::SetPosixFilePermissions(app.DirName(), 0));
  // Changes the user only for this thread's access to files. Root needs this, because the
  // permissions of "closed" wouldn't stop root. Other users pass their own ID, which changes
  // nothing.
  const int previous_user = setfsuid(IsRoot() ? kUser : geteuid());
  struct stat info;
  // Makes sure that access is really denied. Otherwise the next check would also pass for a file
  // that can be seen.
  EXPECT_TRUE(stat(app.value().c_str(), &info) != 0 && errno == EACCES);
  EXPECT_EQ(GetUninstallPingReason(UpdaterScope::kUser, app), std::nullopt);
  setfsuid(static_cast<uid_t>(previous_user));
  // Without these permissions, the files below the directory couldn't be deleted after the test.
  ASSERT_TRUE(base::SetPosixFilePermissions(app.DirName(), 0700));
}

TEST_F(MaintenanceTest, ImportsTicketsThatAreNewValidAndStillInstalled) {
  Start();
  Register("known", "5.0");
  const FilePath app = Put(Path("app"), "");
  // "KNOWN" must be recognized as the registered "known", so its version 5.0 stays. "New" is
  // registered in lower case, and "../evil" isn't a valid ID.
  for (const char* id : {"KNOWN", "New", "", "../evil"}) {
    RegistrationRequest& ticket = legacy_tickets.emplace_back();
    ticket.app_id = id;
    ticket.version = "1.0";
    ticket.existence_checker_path = app;
  }
  HandleInconsistentApps();
  EXPECT_EQ(data().GetAppIds(), (Ids{"known", "new"}));
  EXPECT_EQ(VersionOf("known"), "5.0");

  // The ticket for "New" still exists. The second import must skip it, or the application would be
  // dropped and registered again in turn.
  ASSERT_TRUE(base::DeleteFile(app));
  RemoveUninstalledApps();
  HandleInconsistentApps();
  EXPECT_EQ(data().GetAppIds(), Ids{"known"});
}

TEST_F(MaintenanceTest, TakesOverVersionsThatWereInstalledByHand) {
  Start();
  // Opening a pipe for reading normally blocks until somebody writes to it. The task must neither
  // hang on it nor change the version.
  ASSERT_EQ(mkfifo(Path("pipe").value().c_str(), 0600), 0);
  Put(Path("newer"), PropertyList("v", "3.0"));
  Put(Path("older"), PropertyList("v", "1.0"));
  Put(Path("no.version"), PropertyList("v", "three"));
  // Each application is registered with version 2.0. That is also the result if the file is
  // missing, can't be read or contains no version.
  const std::map<std::string, std::string> kVersionAfterwards = {
      {"newer", "3.0"}, {"older", "1.0"}, {"no.version", "2.0"}, {"pipe", "2.0"}, {"none", "2.0"}};
  for (const auto& [id, version] : kVersionAfterwards) {
    RegistrationRequest request;
    request.app_id = id;
    request.version = "2.0";
    request.version_path = Path(id);
    request.version_key = "v";
    Register(request);
  }
  HandleInconsistentApps();
  for (const auto& [id, version] : kVersionAfterwards) EXPECT_EQ(VersionOf(id), version) << id;

  // Changes that are made while the version files are read must not be overwritten.
  Put(Path("newer"), PropertyList("v", "4.0"));
  Await([&](auto done) {
    HandleInconsistentAppsTask(config, Migration(), std::move(done));
    // The task has already copied the records, and its result arrives later. Storing the version
    // without another look would bring the application back.
    data().RemoveApp("newer");
  });
  EXPECT_FALSE(data().HasApp("newer"));
  Put(Path("older"), PropertyList("v", "4.0"));
  Await([&](auto done) {
    HandleInconsistentAppsTask(config, Migration(), std::move(done));
    // The task began with 1.0 on record and finds 4.0 in the file. The 5.0 that is recorded
    // meanwhile is newer knowledge and must win.
    data().SetProductVersion("older", base::Version("5.0"));
  });
  EXPECT_EQ(VersionOf("older"), "5.0");
}

// An example of an attack: a user registers a directory, waits until it belongs to root, and moves
// it to "/tmp/tmux-0". Root's `tmux` would trust this directory and use the user's socket in it.
TEST_F(MaintenanceTest, GivesToRootOnlyWhatNobodyElseCanMove) {
  if (!IsRoot()) GTEST_SKIP() << "Only root can give files away.";
  Start();
  // Each row describes the folder two levels above the application. Whoever can write to it can
  // move "inner" and the application with it. The sticky bit doesn't make such a folder acceptable
  // either.
  constexpr struct {
    const char* folder;
    uid_t owner;
    mode_t mode;
    bool gives;
  } kFolders[] = {{"roots", 0, 0755, true},
                  {"users", kUser, 0755, false},
                  {"groups", 0, 0775, false},
                  {"sticky", 0, 01777, false}};
  for (const auto& [folder, owner, mode, gives] : kFolders) {
    const FilePath app = RootsPath(folder).Append("inner/app");
    ASSERT_TRUE(base::CreateReadableDirectory(app));
    ASSERT_EQ(chmod(GiveToUser(app).value().c_str(), 0770), 0);
    ASSERT_EQ(chown(RootsPath(folder).value().c_str(), owner, kGroup), 0);
    ASSERT_EQ(chmod(RootsPath(folder).value().c_str(), mode), 0);
    Register(folder, "1", app);
  }
  // The owner of a file must not change, since a user may have created other hard links to it.
  const FilePath file = GiveToUser(Put(RootsPath("roots/file"), ""));
  // The target is relative to the link's own directory, so it leads to "roots/victim", which is
  // created below.
  const FilePath link = GiveToUser(Link(RootsPath("roots/link"), FilePath("victim")));
  const FilePath victim = RootsPath("roots/victim");
  ASSERT_TRUE(base::CreateDirectory(victim));
  GiveToUser(victim);
  Register("file", "1", file);
  // The slash at the end makes the system follow the link. Without it, the path would mean the
  // link itself.
  Register("link", "1", FilePath(link.value() + "/"));
  Register("missing", "1", Path("missing"));
  const auto change_owners = [&](UpdaterScope scope) {
    Await([&](auto done) { ChangeOwners(config->UpdaterPersistedData(), scope, std::move(done)); });
  };

  // In the user's scope, nothing may change. "roots" is the folder to check, since its application
  // does change owners in the system's scope.
  change_owners(UpdaterScope::kUser);
  EXPECT_EQ(OwnerOf(RootsPath("roots/inner/app")).first, kUser);
  change_owners(UpdaterScope::kSystem);
  for (const auto& row : kFolders) {
    // Only the user changes. The group stays `kGroup` even where the application is given to root.
    EXPECT_EQ(OwnerOf(RootsPath(row.folder).Append("inner/app")),
              std::pair(row.gives ? uid_t{0} : kUser, kGroup))
        << row.folder;
  }
  for (const FilePath& path : {file, link, victim}) EXPECT_EQ(OwnerOf(path).first, kUser) << path;
}

TEST_F(MaintenanceTest, DoesNotFollowALinkOfRootsThatAUserCanHaveMovedThere) {
  if (!IsRoot()) GTEST_SKIP() << "Only root can give files away.";
  Start();
  // In the "below" rows, the link is in a directory of root's that others can't write to. But they
  // can write to the directory above and could have moved "roots" there, link included.
  constexpr struct {
    const char* name;
    uid_t owner;  // The owner of the directory `name`.
    mode_t mode;
    const char* link;  // The path of the link in this directory.
    bool is_followed;
  } kCases[] = {{"roots", 0, 0755, "link", true},
                {"users", kUser, 0755, "link", false},
                {"below.users", kUser, 0755, "roots/link", false},
                {"below.groups", 0, 0775, "roots/link", false},
                {"sticky", 0, 01777, "link", false},
                {"below.sticky", 0, 01777, "roots/link", false}};
  for (const auto& [name, owner, mode, link, is_followed] : kCases) {
    const FilePath directory = RootsPath(name);
    ASSERT_TRUE(base::CreateReadableDirectory(directory.Append("roots")));
    ASSERT_EQ(chown(directory.value().c_str(), owner, kGroup), 0);
    ASSERT_EQ(chmod(directory.value().c_str(), mode), 0);
    // The targets are alike in all rows and lie where only root can write. So the place of the
    // link alone decides the result.
    ASSERT_TRUE(base::CreateDirectory(RootsPath("targets").Append(name)));
    GiveToUser(RootsPath("targets").Append(name));
    // Registers a path that passes through the link, for example "roots/link/roots", which leads
    // to "targets/roots".
    Register(name, "1", Link(directory.Append(link), RootsPath("targets")).Append(name));
  }
  Await([&](auto done) { ChangeOwners(config->UpdaterPersistedData(), scope(), std::move(done)); });
  for (const auto& row : kCases) {
    EXPECT_EQ(OwnerOf(RootsPath("targets").Append(row.name)).first, row.is_followed ? 0 : kUser)
        << row.name;
  }
}

TEST_F(MaintenanceTest, RemovesVersionsThatHaveFallenFarBehindOrCannotDoItThemselves) {
  const std::string own_version = GetUpdaterVersion();
  // The limit is 151 - 8 = 143. So "143" is deleted for its age alone, while "143.0.1" is just
  // above the limit and stays as long as it can be started.
  SetUpdaterVersionForTests("151.0.1");
  Start();
  // This program records its arguments and then fails. The directory must be deleted all the same,
  // because a failed uninstallation is only logged.
  Put(InstallPath("100.0.0.1").Append(GetExecutableRelativePath()),
      "#!/bin/sh\necho \"$@\" > '" + Path("arguments").value() + "'\nexit 1\n", 0755);
  const auto put_version = [&](const char* name, const char* program, const char* launcher) {
    Put(InstallPath(name).Append(GetLauncherRelativePath()), launcher, 0755);
    Put(InstallPath(name).Append(GetExecutableRelativePath()), program, 0755);
  };
  constexpr char kSound[] = "#!/bin/sh\n";
  for (const char* name : {"143", "143.0.1", "150.0.1.2", "150.0.1.4"})
    put_version(name, kSound, kSound);
  ASSERT_TRUE(base::DeleteFile(InstallPath("150.0.1.4").Append(GetLauncherRelativePath())));
  for (const char* name : {"150.0.1.5", "201"})  // These programs lack a library.
    put_version(name, "#!/bin/sh\nexit 127\n", kSound);
  // This launcher reports that its bundle is damaged.
  put_version("150.0.1.6", kSound, "#!/bin/sh\nexit 78\n");
  // These have no program at all. "200" stays because it is newer, and "Current" because it isn't
  // a version number.
  for (const char* name : {"150.0.1.3", "200", "Current"})
    Put(InstallPath(name).Append("file"), "");
  CleanUp();
  EXPECT_EQ(Read(Path("arguments")),
            IsRoot() ? "--uninstall-self --system\n" : "--uninstall-self\n");
  for (const char* name : {"100.0.0.1", "143", "150.0.1.3", "150.0.1.4", "150.0.1.5", "150.0.1.6"})
    EXPECT_FALSE(base::PathExists(InstallPath(name))) << name;
  for (const char* name : {"143.0.1", "150.0.1.2", "200", "201", "Current"})
    EXPECT_TRUE(base::PathExists(InstallPath(name))) << name;
  SetUpdaterVersionForTests("7.0");  // No version can be far behind this one.
  CleanUp();
  // The limit is 7 - min(7, 8) = 0. Without the minimum, the unsigned subtraction would wrap
  // around to a huge limit, and this version would be deleted.
  EXPECT_TRUE(base::PathExists(InstallPath("143.0.1")));
  Stop();
  SetUpdaterVersionForTests(own_version);
}

TEST_F(MaintenanceTest, DeletesOnlyItsOwnTemporaryDirectoriesThatAreOld) {
  // A creation time in the future counts as old, because a wrong clock must have caused it.
  // Otherwise such a directory could stay for a very long time.
  constexpr struct {
    const char* name;
    bool stays;
  } kCases[] = {{"x.TarvelBrowserUpdater_lumet_url_fetcher_.old", false},
                {"x.TarvelBrowserUpdater_lumet_Unpacker_BeginUnzipping.old", false},
                {"x.TarvelBrowserUpdater_lumet_BITS_.old", false},
                {"x.TarvelBrowserUpdater_lumet_BITS_.ahead", false},
                {"x.TarvelBrowserUpdater_lumet_url_fetcher_.new", true},
                {"x.Another_lumet_url_fetcher_.old", true}};
  base::FilePath temp;
  ASSERT_TRUE(base::GetTempDir(&temp));
  // Puts a file into each directory, so that deleting must also work for directories that aren't
  // empty.
  for (const auto& [name, stays] : kCases) Put(temp.Append(name).Append("file"), "");
  std::vector<FilePath> images;
  for (const char* name : {"disk_image.old", "disk_image.ahead"})
    images.push_back(temp.Append(base::FormatTemporaryFileName(name, false)));
  for (const FilePath& image : images) ASSERT_TRUE(base::CreateDirectory(image));
  Start();
  CleanUp();
  for (const FilePath& image : images) EXPECT_FALSE(base::PathExists(image)) << image;
  for (const auto& [name, stays] : kCases)
    EXPECT_EQ(base::PathExists(temp.Append(name)), stays) << name;
}

TEST_F(MaintenanceTest, DeletesOnlyTemporaryFilesThatAreOld) {
  Start();
  FilePath temp;
  ASSERT_TRUE(base::GetTempDir(&temp));
  const std::string file = base::FormatTemporaryFileName("", /*hidden=*/true);
  // Covers the install directory, this version's directory in it, and the temporary directory, the
  // latter also with the prefix of temporary directories.
  const FilePath kStems[] = {InstallPath(file), InstallPath(GetUpdaterVersion()).Append(file),
                             temp.Append(file),
                             temp.Append(base::FormatTemporaryFileName("scoped_dir.", false))};
  // The names of real temporary files end in exactly six random characters. "longer.old" has more
  // than six, so a file with this ending isn't a temporary file and must stay.
  constexpr std::pair<const char*, bool> kEnds[] = {
      {"ab.old", false}, {"ab.new", true}, {"longer.old", true}};
  for (const FilePath& stem : kStems)
    for (const auto& [end, stays] : kEnds) Put(FilePath(stem.value() + end), "");
  CleanUp();
  for (const FilePath& stem : kStems) {
    for (const auto& [end, stays] : kEnds)
      EXPECT_EQ(base::PathExists(FilePath(stem.value() + end)), stays) << stem << end;
  }
}

TEST_F(MaintenanceTest, DeletesTheCopiesThatKilledSetupsOfThisVersionHadBegun) {
  Start();
  const FilePath copy = InstallPath(GetUpdaterVersion()).Append(".tarvel-install-1");
  Put(copy.Append("bundle/file"), "");
  // Only 1000 seconds after the epoch. The time must be set after the file was put there, since
  // creating an entry updates the directory's modification time.
  const timeval long_ago[] = {{1000, 0}, {1000, 0}};
  ASSERT_TRUE(chmod(copy.value().c_str(), 0700) == 0 &&
              utimes(copy.value().c_str(), long_ago) == 0);
  CleanUp();
  EXPECT_FALSE(base::PathExists(copy));
}

TEST_F(MaintenanceTest, DeletesNothingByItsAgeWhileAnInstallerIsAtWork) {
  Start();
  // Keeps the hourly job below from checking for updates, so that only its cleanup meets the
  // running installation.
  data().SetLastChecked(base::Time::Now() - base::Minutes(1));
  // The installer waits for the file "go" and then reads from its unpacked package. It fails if
  // the cleanup has deleted the package in the meantime.
  Publish(
      "notes", "2.0",
      "until [ -e '" + Path("go").value() + "' ]; do sleep 0.01; done; cat \"$UNPACK_DIR/about\"");
  RegistrationRequest first_install;
  first_install.app_id = "notes";
  Call install;
  base::RunLoop until_installer;
  install.react = [&](const UpdateState& state) {
    if (state.state == UpdateState_State::kInstalling) until_installer.Quit();
  };
  service->Install(first_install, "", "", UpdateService_Priority::kForeground, "",
                   install.OnState(), install.OnResult());
  until_installer.Run();
  // Makes the files of the running installation look two days old, as after a long sleep. Going by
  // age alone, the cleanup would delete them.
  g_hours_slept = 48;
  RunPeriodicTasks();
  g_hours_slept = 0;
  Put(Path("go"), "");
  install.Wait();
  EXPECT_EQ(install.last_state().state, UpdateState_State::kUpdated);

  // If the background process has been killed during an installation, only the application lock
  // shows that the installer is still running.
  base::FilePath temp;
  ASSERT_TRUE(base::GetTempDir(&temp));
  const FilePath package =
      Put(temp.Append("TarvelBrowserUpdater_lumet_Unpacker_BeginUnzipping.old"), "");
  // Stands for an installer that has outlived its updater: the updater itself knows of no
  // installation, but the application is locked.
  std::unique_ptr<AppLock> lock = AppLock::TryTake(scope(), "notes");
  RunPeriodicTasks();
  EXPECT_TRUE(base::PathExists(package));
  lock = nullptr;
  RunPeriodicTasks();
  EXPECT_FALSE(base::PathExists(package));
}

TEST_F(MaintenanceTest, CleansUpWithoutDisturbingADownload) {
  Start();
  std::map<std::string, FilePath> cached;
  for (const char* id : {"kept", "dropped"}) {
    Register(id, "1.0");
    cached[id] = InstallPath("znx_cache").Append(Publish(id, "2.0").sha256());
    Update(id);
  }
  // Makes sure that the package was cached at all. Otherwise its absence at the end would prove
  // nothing.
  ASSERT_TRUE(base::PathExists(cached["dropped"]));
  data().RemoveApp("dropped");
  data().SetBrandCode("", "NONE");

  Register("busy", "1.0");
  Publish("busy", "2.0");
  // The server stops in the middle of the package, so the cleanup runs while the download is
  // incomplete.
  server.SpoilNextDownload(testing::Fault::kHeldMidway);
  base::RunLoop until_download;
  server.Observe([quit = until_download.QuitClosure()](const testing::HttpRequest& request) {
    if (request.method == "GET") quit.Run();
  });
  Call update;
  service->Update("busy", "", UpdateService_Priority::kForeground, {}, "", update.OnState(),
                  update.OnResult());
  until_download.Run();
  CleanUp();
  // Lets the server send the rest. The update can succeed only if the cleanup has left the partial
  // download alone.
  server.http().Release();
  update.Wait();

  EXPECT_EQ(VersionOf("busy"), "2.0");
  EXPECT_TRUE(base::PathExists(cached["kept"]));
  EXPECT_FALSE(base::PathExists(cached["dropped"]));
  EXPECT_FALSE(data().HasApp(""));
}

}  // namespace
}  // namespace updater
