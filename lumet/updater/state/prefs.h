#ifndef LUMET_UPDATER_STATE_PREFS_H_
#define LUMET_UPDATER_STATE_PREFS_H_

#include <memory>
#include <string>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/task/sequenced_task_runner.h"
#include "base/values/version.h"
#include "components/named_system_lock/scoped_lock.h"
#include "components/prefs/pref_service.h"
#include "lumet/updater/util/scope.h"

// The two files "prefs.json" in which the updater remembers things. Both can hold what
// `PersistedData` keeps.
//
// Prefs belong to the sequence that opened them, and need the thread pool. A change reaches the
// disk within seconds, when the prefs go, or when `PrefsCommitPendingWrites` asks for it.
//
// Without the global ones all applications would be forgotten, and never updated again. So there is
// a copy, "prefs.copy", which whoever opens or reads them finds where their file is lost or
// damaged. A file with an empty dictionary is neither. An uninstall takes the copy away.
namespace updater {

class UpdaterPrefs : public base::RefCountedThreadSafe<UpdaterPrefs> {
 public:
  // An opened file.
  struct Store {
    base::FilePath directory;
    base::scoped_refptr<base::SequencedTaskRunner> file_task_runner;
    base::scoped_refptr<prefs::JsonPrefStore> values;
    std::unique_ptr<prefs::PrefService> service;
    std::unique_ptr<named_system_lock::ScopedLock> lock;  // Null for local prefs.
  };

  explicit UpdaterPrefs(Store store);

  // Valid as long as this object.
  prefs::PrefService* GetPrefService() const { return store_.service.get(); }

  // Forgets all that is stored, also what this version doesn't know.
  void Clear();

  // Where the file lies.
  const base::FilePath& directory() const { return store_.directory; }

 protected:
  friend class base::RefCountedThreadSafe<UpdaterPrefs>;
  virtual ~UpdaterPrefs();

  const Store& store() const { return store_; }

 private:
  Store store_;
};

// What one version of the updater knows about itself, in its own directory.
class LocalPrefs final : public UpdaterPrefs {
 public:
  using UpdaterPrefs::UpdaterPrefs;

  // Whether this version has shown that it works here, and may take over.
  bool GetQualified() const;
  void SetQualified(bool qualified);
};

// What all versions of a scope share, in the install directory. Only one process at a time has
// them: it holds a lock until its last reference has gone and its last change is written.
class GlobalPrefs final : public UpdaterPrefs {
 public:
  using UpdaterPrefs::UpdaterPrefs;

  // The version that serves applications; "0" before there is one.
  std::string GetActiveVersion() const;
  void SetActiveVersion(const std::string& version);

  // Whether a version has begun to take over, and not finished.
  bool GetSwapping() const;
  void SetSwapping(bool swapping);

  // Whether the legacy updater's registrations have been imported.
  bool GetMigratedLegacyUpdaters() const;
  void SetMigratedLegacyUpdaters();

  // Counts one more start of the server, up to 25, and returns the count.
  int CountServerStarts();
  // True for the first caller in each hour of the clock. The prefs keep which hour that was.
  bool IsFirstServerOfHour();

  // Makes the copy anew. It is on the disk before any later change of the prefs.
  void KeepCopy();

  // Has `on_wanted` run on this sequence once another process waits for these prefs, which it does
  // for two minutes at most. Call this once.
  void NotifyWhenWanted(base::OnceClosure on_wanted);
};

// These make the directory if need be, and block for up to two minutes. Null if the lock or the
// file couldn't be had by then, and for global prefs at once if `WrongUser(scope)`. Everybody may
// read the files of the System scope, and one that is somebody else's is written anew. A damaged
// file, or a directory in its place, becomes "prefs.bad". Without a copy they begin anew.
base::scoped_refptr<GlobalPrefs> CreateGlobalPrefsInternal(UpdaterScope scope);
base::scoped_refptr<LocalPrefs> CreateLocalPrefs(UpdaterScope scope);

// The global ones, but null and with nothing made if this program has been deleted by the time that
// it has the lock: it may have waited for an uninstall.
base::scoped_refptr<GlobalPrefs> CreateGlobalPrefsUnlessUninstalled(UpdaterScope scope);

// Blocks until all changes made so far are on the disk, or their write has failed: then false.
bool PrefsCommitPendingWrites(prefs::PrefService* pref_service);

// The version that serves applications, as the global prefs say.
struct ActiveVersion {
  // "0" if there is none, or if its program isn't there, as after the return of an old backup.
  base::Version version{"0"};
  base::FilePath program;  // Empty then.
  // False while a version is taking over, and when "Current" leads elsewhere.
  bool is_settled = false;
};

// Never waits for the lock, since the file is replaced in one step. Whoever wants to change what
// they have read must look again when they have it.
ActiveVersion ReadActiveVersion(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_STATE_PREFS_H_
