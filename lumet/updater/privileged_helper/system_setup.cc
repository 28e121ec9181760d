#include "lumet/updater/privileged_helper/system_setup.h"

#include <errno.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <optional>
#include <string>
#include <vector>

#include "base/core/scoped_blocking_call.h"
#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/places.h"
#include "base/files/scoped_temp_dir.h"
#include "base/process/launch.h"
#include "base/strings/string_util.h"
#include "lumet/updater/bundle/copy_dir.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/privileged_helper/protocol.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/installed_versions.h"
#include "platform/property_list/property_list.h"

namespace updater {
namespace {

// Paths in the browser's bundle.
constexpr char kInfoFile[] = "Contents/Info.plist";
constexpr char kUpdaterFolder[] =
    "Contents/Frameworks/Tarvel Secure Browser Framework.framework/Helpers";
constexpr char kUpdaterBundle[] = "TarvelBrowserUpdater.app";

// Paths in the updater's bundle.
constexpr char kUpdaterProgram[] = "Contents/MacOS/TarvelBrowserUpdater";
constexpr char kAdminTool[] =
    "Contents/Helpers/TarvelBrowserUpdate.bundle/Contents/Helpers/vdadmin";

// The largest updater that is copied out of a browser, in bytes. The copy is made before any
// signature is checked, so without a limit an untrusted user could fill root's disk. Real updaters
// are much smaller.
constexpr int64_t kMaxUpdaterSize = int64_t{1} << 30;
// The maximum number of bytes that `HandOverToRoot` copies.
constexpr int64_t kMaxBrowserSize = int64_t{4} << 30;

constexpr char kVersionKey[] = "VDVersion";

struct BrowserInfo {
  std::string product_id;
  std::string version;
};

// Returns whether the id belongs to the updater itself, or to one of the programs that come with
// it. If a caller could register such an id with a very high version, that program would never be
// updated again.
bool IsOfUpdaterFamily(const std::string& product_id) {
  return IsUpdaterOrCompanionOrHelperApp(product_id) ||
         base::EqualsCaseInsensitiveASCII(product_id, kQualificationAppId);
}

std::optional<BrowserInfo> ReadBrowserInfo(const TreeEntry& browser) {
  const std::optional<TreeEntry> file = browser.Find(base::FilePath(kInfoFile));
  if (!file || !S_ISREG(file->mode)) return std::nullopt;
  const base::FilePath path(file->ProcPath());
  const std::optional<std::string> product_id = platform::ReadValueFromPlist(path, "VDProductID");
  const std::optional<std::string> version = platform::ReadValueFromPlist(path, kVersionKey);
  // `vdadmin` gets the id as an argument, which ends at the first NUL character. If the id
  // contained one, `vdadmin` would register a shorter id than the one that is checked here.
  if (!product_id || !version || product_id->find('\0') != std::string::npos ||
      IsOfUpdaterFamily(*product_id)) {
    return std::nullopt;
  }
  return BrowserInfo{*product_id, *version};
}

bool CopyUpdater(const TreeEntry& browser, const base::FilePath& destination) {
  const std::optional<TreeEntry> from =
      browser.Find(base::FilePath(kUpdaterFolder).Append(kUpdaterBundle));
  const std::optional<TreeEntry> to = TreeEntry::Open(destination);
  return from && S_ISDIR(from->mode) && to &&
         CopyDirAt(from->fd.get(), to->fd.get(), kUpdaterBundle, /*world_readable=*/false,
                   kMaxUpdaterSize);
}

base::CommandLine InstallCommand(const base::FilePath& updater) {
  base::CommandLine command = MakeUpdaterCommandLine(updater.Append(kUpdaterProgram),
                                                     kInstallSwitch, UpdaterScope::kSystem);
  command.AppendSwitchASCII(
      "vmodule",
      "*/components/update_client/*=2,*/lumet/enterprise_companion/*=2,*/lumet/updater/*=2");
  return command;
}

base::CommandLine RegisterCommand(const base::FilePath& updater, const BrowserInfo& info,
                                  const base::FilePath& place) {
  const std::string info_file = place.Append(kInfoFile).value();
  const base::FilePath brand_file = base::GetLocalDirectory(base::StandardDirectory::kLibrary)
                                        .Append("Tarvel/Tarvel Secure Browser Brand.plist");
  const std::pair<const char*, std::string> options[] = {{"--productid", info.product_id},
                                                         {"--tag-key", "VDChannelID"},
                                                         {"--tag-path", info_file},
                                                         {"--version", info.version},
                                                         {"--version-key", kVersionKey},
                                                         {"--version-path", info_file},
                                                         {"--brand-path", brand_file.value()},
                                                         {"--brand-key", "VDBrandID"},
                                                         {"--xcpath", place.value()}};
  base::CommandLine command(updater.Append(kAdminTool).value());
  command.AppendArg("--register");
  for (const auto& [name, value] : options) {
    command.AppendArg(name);
    command.AppendArg(value);
  }
  command.AppendArg("--system-store");
  command.AppendArg("--keep-place");
  return command;
}

// Runs a program and returns its exit code, or `not_run` if the program couldn't be run. `purpose`
// is only used in the log.
//
// Waits until all processes that write to the program's output have ended. The updater's background
// process may run for longer than the program that has started it. But its output goes to
// /dev/null, so this function doesn't wait for it.
int Run(const base::CommandLine& command, const char* purpose, SystemSetupResult not_run) {
  std::string output;
  int exit_code = 0;
  if (!base::GetAppOutputWithExitCode(command, &output, &exit_code)) return not_run;
  if (exit_code != 0) {
    VLOG(0) << "Output from attempting to " << purpose << ": " << output;
    VLOG(0) << "Exit code: " << exit_code;
  }
  return exit_code;
}

// Returns whether the bundle belongs to `caller` or to root. Folders of root in which everybody may
// write, such as /tmp, are not accepted as bundles.
bool IsBundleOf(uid_t caller, const TreeEntry& browser) {
  return browser.owner == caller || (browser.owner == 0 && !(browser.mode & S_IWOTH));
}

// Gives a bundle to root, in one walk over its tree. The owner of a directory changes before its
// contents are looked at. From then on the caller can't exchange them any more.
class Handover {
 public:
  Handover(uid_t caller, const passwd& root)
      : caller_(caller), root_user_(root.pw_uid), root_group_(root.pw_gid) {}

  // Makes root the owner of `entry` and of the files and folders in it, and sets the modes.
  // `is_fixed` says whether only root can move `entry`. If other users can move `entry`, its owner
  // stays the same. Otherwise those users could move a file of root to a place where root's
  // programs trust such files.
  int Take(const TreeEntry& entry, bool is_fixed, const base::FilePath& path, int depth) {
    const bool is_callers = entry.owner == caller_;
    if (!is_callers && entry.owner != root_user_) {
      errno = EPERM;
      return FailAt(path);
    }
    // The owner has to change before the mode: the owner of a directory can set its mode at any
    // time.
    if (is_callers && is_fixed && S_ISDIR(entry.mode) &&
        fchownat(entry.fd.get(), "", root_user_, root_group_, AT_EMPTY_PATH) != 0) {
      return FailAt(path);
    }
    if (is_callers && !entry.SetStandardMode()) {
      VPLOG(2) << "Couldn't set file permissions for: " << path;
      return kFailedToSetPermissions;
    }
    if (!S_ISDIR(entry.mode)) return kSystemSetupSucceeded;
    const bool is_closed = is_callers || !(entry.mode & (S_IWGRP | S_IWOTH));
    return TakeContents(entry, is_fixed && is_closed, path, depth);
  }

 private:
  int TakeContents(const TreeEntry& directory, bool are_fixed, const base::FilePath& path,
                   int depth) {
    int result = kSystemSetupSucceeded;
    if (are_fixed && !base::DeleteRecursivelyAt(directory.fd.get(), kSpareCopyName))
      return FailAt(path);
    const bool is_complete =
        ForEachEntry(directory.fd.get(), depth, [&](const char* name, const TreeEntry& entry) {
          // The caller may have the file open. If root became the owner of this very file, the
          // caller could still create a hard link to it in another folder, where it would count as
          // root's. So the file is replaced by a copy that belongs to root.
          if (are_fixed && S_ISREG(entry.mode) && entry.owner == caller_)
            return CopyFileOver(entry, directory.fd.get(), name, room_);
          result = Take(entry, are_fixed, path.Append(name), depth + 1);
          return result == kSystemSetupSucceeded;
        });
    return is_complete || result != kSystemSetupSucceeded ? result : FailAt(path);
  }

  static int FailAt(const base::FilePath& path) {
    PLOG(ERROR) << "Could not alter ownership of " << path;
    return kFailedToChangeOwner;
  }

  const uid_t caller_;
  const uid_t root_user_;
  const gid_t root_group_;
  int64_t room_ = kMaxBrowserSize;
};

}  // namespace

int SetupSystemUpdater(const base::FilePath& browser_path, uid_t caller) {
  const base::ScopedBlockingCall blocking_call(FROM_HERE, base::BlockingType::kWillBlock);
  const std::optional<TreeEntry> browser = WalkTo(browser_path, LastLink::kFollow);
  const base::FilePath place = browser ? browser->CurrentPath() : base::FilePath();
  if (!place.IsAbsolute()) return kFailedToReadBrowserInfo;
  if (!IsBundleOf(caller, *browser)) {
    LOG(ERROR) << "The bundle must belong to user " << caller << " or to root: " << place;
    return kFailedToChangeOwner;
  }
  if (const int error = InstallUpdaterFromBrowser(*browser, place)) return error;
  return HandOverToRoot(*browser, place, caller);
}

int InstallUpdaterFromBrowser(const TreeEntry& browser, const base::FilePath& place) {
  const std::optional<BrowserInfo> info = ReadBrowserInfo(browser);
  if (!info) return kFailedToReadBrowserInfo;
  base::ScopedTempDir private_directory;
  if (!private_directory.CreateUniqueTempDir()) return kFailedToCreateTempDir;
  if (!CopyUpdater(browser, private_directory.GetPath())) return kFailedToCopyUpdater;
  const base::FilePath updater = private_directory.GetPath().Append(kUpdaterBundle);
  if (!VerifyUpdaterSignature(updater)) return kFailedToVerifyUpdater;
  if (const int error =
          Run(InstallCommand(updater), "install system-level updater", kFailedToRunUpdater)) {
    return error;
  }
  return Run(RegisterCommand(updater, *info, place), "register the browser", kFailedToRunAdminTool);
}

int HandOverToRoot(const TreeEntry& browser, const base::FilePath& place, uid_t caller) {
  passwd record, *root = nullptr;
  std::vector<char> texts(16 << 10);
  errno = getpwnam_r("root", &record, texts.data(), texts.size(), &root);
  if (!root) {
    PLOG(ERROR) << "Could not find root user.";
    return kFailedToChangeOwner;
  }
  return Handover(caller, *root).Take(browser, browser.is_fixed, place, 0);
}

}  // namespace updater
