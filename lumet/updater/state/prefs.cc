#include "lumet/updater/state/prefs.h"

#include <sys/stat.h>

#include <optional>
#include <utility>

#include "base/core/time_ticks.h"
#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/important_file_writer/important_file_writer.h"
#include "base/synchronization/waitable_event.h"
#include "base/task/bind_post_task.h"
#include "base/threading/platform_thread.h"
#include "base/values/json_writer.h"
#include "lumet/updater/bundle/tree_entry.h"
#include "lumet/updater/state/persisted_data.h"
#include "lumet/updater/util/lock.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

constexpr char kLockName[] = "{D18835E3-7FE5-4B25-BDAC-3839E70EB35E}";
constexpr base::TimeDelta kOpenTimeout = base::Minutes(2);
constexpr base::TimeDelta kOpenRetryInterval = base::Milliseconds(10);

constexpr char kActiveVersion[] = "active_version";
constexpr char kSwapping[] = "swapping";
constexpr char kMigratedLegacyUpdaters[] = "converted_legacy_updaters";
constexpr char kServerStarts[] = "server_starts";
constexpr char kHourOfLastServer[] = "hour_of_last_server";
constexpr char kQualified[] = "qualified";

constexpr int kMaxServerStarts = 25;

base::scoped_refptr<prefs::PrefRegistry> MakeRegistryForPersistedData() {
  auto registry = base::MakeRefCounted<prefs::PrefRegistry>();
  update_client::RegisterPersistedDataPrefs(*registry);
  PersistedData::RegisterPrefs(*registry);
  return registry;
}

// Lets all users read the prefs file, and makes sure that only root can write to it.
//
// Creates the file first if it doesn't exist: `JsonPrefStore` copies the old file's mode to each
// new file that it writes.
//
// Replaces the file if another user owns it or may have written to it, since that user may still
// have it open and could change it later. `ReclaimFolders` marks such files with the sticky bit
// when it makes root their owner.
void LetEverybodyRead(const base::FilePath& file, prefs::JsonPrefStore& store,
                      prefs::PrefService& service) {
  const std::optional<TreeEntry> entry = TreeEntry::Open(file);
  const bool is_roots = entry && entry->IsRootsAlone() && !(entry->mode & S_ISVTX);
  if (store.read_error() != prefs::PrefReadError::kNone || !is_roots) {
    store.ReportValueChanged("");
    PrefsCommitPendingWrites(&service);
  }
  if (!base::SetPosixFilePermissions(file, 0644))
    VPLOG(1) << "Failed to set permissions on " << file;
}

// Returns the values in "prefs.copy". Returns std::nullopt if this file is missing or damaged. Only
// the global prefs have such a copy.
std::optional<base::Value::Dict> ReadCopy(const base::FilePath& directory) {
  return prefs::ReadPrefFile(directory.Append(kPrefsCopyName));
}

void TakeCopy(const base::FilePath& directory, prefs::JsonPrefStore& store) {
  std::optional<base::Value::Dict> copy = ReadCopy(directory);
  if (!copy) return;
  LOG(ERROR) << "The prefs in " << directory << " are lost, and their copy takes their place";
  store.ReplaceValuesSilently(std::move(*copy));
}

void WriteCopy(const base::FilePath& directory, const base::Value::Dict& values) {
  if (const std::optional<std::string> json = base::WriteJson(values))
    base::ImportantFileWriter::WriteFileAtomically(directory.Append(kPrefsCopyName), *json);
}

// Returns whether further attempts to read `file` would fail as well. A temporary error, such as
// that of a disk that doesn't respond, would also affect the copy in the same directory. So if the
// copy can be read, the file itself is damaged.
bool IsDamaged(const base::FilePath& file, prefs::PrefReadError error) {
  return error == prefs::PrefReadError::kNotAnObject || base::DirectoryExists(file) ||
         (error == prefs::PrefReadError::kUnreadable && ReadCopy(file.DirName()));
}

std::optional<UpdaterPrefs::Store> OpenStore(
    UpdaterScope scope, const base::FilePath& directory,
    const base::scoped_refptr<prefs::PrefRegistry>& registry, base::TimeTicks deadline) {
  const base::FilePath file = directory.Append(kPrefsFileName);
  auto file_task_runner = prefs::JsonPrefStore::CreateFileTaskRunner();
  do {
    auto store = base::MakeRefCounted<prefs::JsonPrefStore>(file, file_task_runner);
    auto service = std::make_unique<prefs::PrefService>(store, registry);
    const prefs::PrefInitializationStatus status = service->GetInitializationStatus();
    if (status == prefs::PrefInitializationStatus::kCreatedNewStore) TakeCopy(directory, *store);
    if (status == prefs::PrefInitializationStatus::kSuccess ||
        status == prefs::PrefInitializationStatus::kCreatedNewStore) {
      if (scope == UpdaterScope::kSystem) LetEverybodyRead(file, *store, *service);
      return UpdaterPrefs::Store{
          directory, std::move(file_task_runner), std::move(store), std::move(service), {}};
    }
    // Logs this only once, since the loop can run thousands of times.
    if (base::IsNewInLog(file.value()))
      VLOG(1) << "pref service init failed: " << static_cast<int>(status);
    // `JsonPrefStore` itself renames only a file that isn't valid JSON. Any other damaged file has
    // to be renamed here, because each later attempt to read it would fail as well.
    if (IsDamaged(file, store->read_error()))
      prefs::SetPrefFileAside(file, "can't be read, or holds no object");
    base::PlatformThread::Sleep(kOpenRetryInterval);
  } while (base::TimeTicks::Now() < deadline);
  LOG(ERROR) << "Cannot read " << file;
  return std::nullopt;
}

base::scoped_refptr<GlobalPrefs> OpenGlobalPrefs(UpdaterScope scope, bool needs_own_program) {
  VLOG(2) << "CreateGlobalPrefsInternal";
  if (WrongUser(scope)) {
    LOG(INFO) << "Current user is incompatible with scope " << scope
              << "; GlobalPrefs will not be created.";
    return nullptr;
  }
  const base::TimeTicks deadline = base::TimeTicks::Now() + kOpenTimeout;
  auto lock = CreateScopedLock(kLockName, scope, kOpenTimeout);
  if (!lock) {
    LOG(ERROR) << "Failed to acquire GlobalPrefs";
    return nullptr;
  }
  if (needs_own_program && base::GetExecutablePath().empty()) {
    VLOG(1) << "This program has been uninstalled or replaced meanwhile.";
    return nullptr;
  }
  if (!CreateInstallDirectory(scope)) return nullptr;

  const auto registry = MakeRegistryForPersistedData();
  registry->RegisterPref(kActiveVersion, "0");
  registry->RegisterPref(kSwapping, false);
  registry->RegisterPref(kMigratedLegacyUpdaters, false);
  registry->RegisterPref(kServerStarts, 0);
  registry->RegisterPref(kHourOfLastServer, 0);
  auto store = OpenStore(scope, *GetInstallDirectory(scope), registry, deadline);
  if (!store) return nullptr;
  store->lock = std::move(lock);
  return base::MakeRefCounted<GlobalPrefs>(std::move(*store));
}

}  // namespace

UpdaterPrefs::UpdaterPrefs(Store store) : store_(std::move(store)) {
  VLOG(1) << "UpdaterPrefsImpl" << (store_.lock ? " (global): " : " (local): ") << directory();
}

UpdaterPrefs::~UpdaterPrefs() {
  VLOG(1) << "~UpdaterPrefsImpl: " << directory();
  // When `service` is destroyed, the last change is still written on the file's sequence. The lock
  // must be released after that. Otherwise the next process could read the old file, and one of the
  // two processes would undo the changes of the other.
  store_.service.reset();
  store_.values = nullptr;
  if (store_.lock) store_.file_task_runner->DeleteSoon(FROM_HERE, std::move(store_.lock));
}

void UpdaterPrefs::Clear() { store_.values->ReplaceValuesSilently({}); }

bool LocalPrefs::GetQualified() const { return GetPrefService()->GetBoolean(kQualified); }

void LocalPrefs::SetQualified(bool qualified) { GetPrefService()->Set(kQualified, qualified); }

std::string GlobalPrefs::GetActiveVersion() const {
  return GetPrefService()->GetString(kActiveVersion);
}

void GlobalPrefs::SetActiveVersion(const std::string& version) {
  GetPrefService()->Set(kActiveVersion, version);
}

bool GlobalPrefs::GetSwapping() const { return GetPrefService()->GetBoolean(kSwapping); }

void GlobalPrefs::SetSwapping(bool swapping) { GetPrefService()->Set(kSwapping, swapping); }

bool GlobalPrefs::GetMigratedLegacyUpdaters() const {
  return GetPrefService()->GetBoolean(kMigratedLegacyUpdaters);
}

void GlobalPrefs::SetMigratedLegacyUpdaters() {
  GetPrefService()->Set(kMigratedLegacyUpdaters, true);
}

int GlobalPrefs::CountServerStarts() {
  int starts = GetPrefService()->GetInteger(kServerStarts);
  if (starts < kMaxServerStarts) GetPrefService()->Set(kServerStarts, ++starts);
  return starts;
}

bool GlobalPrefs::IsFirstServerOfHour() {
  const int hour = static_cast<int>((base::Time::Now() - base::Time()) / base::Hours(1));
  if (GetPrefService()->GetInteger(kHourOfLastServer) == hour) return false;
  GetPrefService()->Set(kHourOfLastServer, hour);
  return true;
}

void GlobalPrefs::KeepCopy() {
  store().file_task_runner->PostTask(
      FROM_HERE, base::BindOnce(&WriteCopy, directory(), store().values->values().Clone()));
}

void GlobalPrefs::NotifyWhenWanted(base::OnceClosure on_wanted) {
  store().lock->NotifyWhenWanted(base::BindPostTaskToCurrentDefault(std::move(on_wanted)));
}

base::scoped_refptr<GlobalPrefs> CreateGlobalPrefsInternal(UpdaterScope scope) {
  return OpenGlobalPrefs(scope, /*needs_own_program=*/false);
}

base::scoped_refptr<GlobalPrefs> CreateGlobalPrefsUnlessUninstalled(UpdaterScope scope) {
  return OpenGlobalPrefs(scope, /*needs_own_program=*/true);
}

base::scoped_refptr<LocalPrefs> CreateLocalPrefs(UpdaterScope scope) {
  VLOG(2) << "CreateLocalPrefs";
  const std::optional<base::FilePath> directory = GetVersionedInstallDirectory(scope);
  if (!directory || !CreateDirectoryForScope(scope, *directory)) return nullptr;

  const auto registry = MakeRegistryForPersistedData();
  registry->RegisterPref(kQualified, false);
  auto store = OpenStore(scope, *directory, registry, base::TimeTicks::Now() + kOpenTimeout);
  if (!store) return nullptr;
  return base::MakeRefCounted<LocalPrefs>(std::move(*store));
}

bool PrefsCommitPendingWrites(prefs::PrefService* pref_service) {
  base::WaitableEvent committed;
  pref_service->CommitPendingWrite(nullptr, base::BindOnce([&committed] {
                                     VLOG(1) << "Prefs committed.";
                                     committed.Signal();
                                   }));
  committed.Wait();
  return !pref_service->HasLastWriteFailed();
}

ActiveVersion ReadActiveVersion(UpdaterScope scope) {
  const std::optional<base::FilePath> directory = GetInstallDirectory(scope);
  if (!directory) return {};
  std::optional<base::Value::Dict> values = prefs::ReadPrefFile(directory->Append(kPrefsFileName));
  if (!values) values = ReadCopy(*directory);
  const std::string* const name = values ? values->FindString(kActiveVersion) : nullptr;
  if (!name || !base::Version(*name).IsValid()) return {};

  const base::FilePath home = directory->Append(*name);
  const base::FilePath program = home.Append(GetExecutableRelativePath());
  if (!base::PathExists(program)) return {};
  return {.version = base::Version(*name),
          .program = program,
          .is_settled = !values->FindBool(kSwapping).value_or(false) &&
                        base::MakeAbsoluteFilePath(*GetCurrentLinkPath(scope)) ==
                            base::MakeAbsoluteFilePath(home),
          .needs_eula = values->FindBool(kEulaRequired).value_or(false)};
}

}  // namespace updater
