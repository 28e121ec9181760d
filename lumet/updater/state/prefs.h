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

// The updater stores its data in "prefs.json" files. There are two kinds, local and global prefs.
// Both can contain what `PersistedData` stores.
//
// Use prefs on the sequence that has opened them. They need the thread pool. A change is written to
// the disk within seconds. It is written earlier when the prefs are closed, or when
// `PrefsCommitPendingWrites` is called.
//
// If the global prefs were lost, all applications would be forgotten and never updated again. So
// there is a copy of them, "prefs.copy", which is used when "prefs.json" is missing or damaged. (A
// "prefs.json" that contains an empty dictionary isn't damaged.) The copy is deleted when the
// updater is uninstalled.
namespace updater {

class UpdaterPrefs : public base::RefCountedThreadSafe<UpdaterPrefs> {
 public:
  // An open prefs file.
  struct Store {
    base::FilePath directory;
    base::scoped_refptr<base::SequencedTaskRunner> file_task_runner;
    base::scoped_refptr<prefs::JsonPrefStore> values;
    std::unique_ptr<prefs::PrefService> service;
    std::unique_ptr<named_system_lock::ScopedLock> lock;  // Null for local prefs.
  };

  explicit UpdaterPrefs(Store store);

  // The result is valid as long as this object exists.
  prefs::PrefService* GetPrefService() const { return store_.service.get(); }

  // Deletes all stored values, including those that only other versions of the updater know.
  void Clear();

  // The directory that contains the prefs file.
  const base::FilePath& directory() const { return store_.directory; }

 protected:
  friend class base::RefCountedThreadSafe<UpdaterPrefs>;
  virtual ~UpdaterPrefs();

  const Store& store() const { return store_; }

 private:
  Store store_;
};

// The prefs of a single version of the updater, in the directory of that version.
class LocalPrefs final : public UpdaterPrefs {
 public:
  using UpdaterPrefs::UpdaterPrefs;

  // Whether this version has been tested on this machine with success, and may become the active
  // version.
  bool GetQualified() const;
  void SetQualified(bool qualified);
};

// The prefs that all versions of the updater share, in the scope's install directory. Only one
// process at a time can have them open: it holds a lock until the last reference to this object is
// gone and the last change has been written.
class GlobalPrefs final : public UpdaterPrefs {
 public:
  using UpdaterPrefs::UpdaterPrefs;

  // The active version, which serves the applications. "0" if there is none yet.
  std::string GetActiveVersion() const;
  void SetActiveVersion(const std::string& version);

  // True while a new version replaces the active version. Stays true if the process that does this
  // is killed.
  bool GetSwapping() const;
  void SetSwapping(bool swapping);

  // Whether the legacy updater's registrations have been imported.
  bool GetMigratedLegacyUpdaters() const;
  void SetMigratedLegacyUpdaters();

  // Counts a start of the background process. Returns the number of starts so far, but at most 25.
  int CountServerStarts();
  // Returns whether this is the first call in the current hour of the clock. The hour is stored in
  // the prefs, so calls in other processes count as well.
  bool IsFirstServerOfHour();

  // Writes the current values to "prefs.copy". The copy reaches the disk before any later change of
  // "prefs.json" does.
  void KeepCopy();

  // Calls `on_wanted` on this sequence when another process waits for these prefs. That process
  // gives up after two minutes. Call this function only once.
  void NotifyWhenWanted(base::OnceClosure on_wanted);
};

// These functions open the prefs of `scope`, and create their directory if it doesn't exist. They
// block for up to two minutes, and return null if the prefs can't be opened in this time.
// `CreateGlobalPrefsInternal` returns null at once if `WrongUser(scope)` is true.
//
// In the System scope, all users can read the prefs file. A file that another user could have
// written is replaced by a new one with the same values. A damaged file, or a directory at its
// path, is renamed to "prefs.bad". The prefs then contain the values of the copy, or nothing if
// there is no copy.
base::scoped_refptr<GlobalPrefs> CreateGlobalPrefsInternal(UpdaterScope scope);
base::scoped_refptr<LocalPrefs> CreateLocalPrefs(UpdaterScope scope);

// Opens the global prefs like `CreateGlobalPrefsInternal`. But if the running program's file has
// been deleted or replaced before this process gets the lock, returns null and creates nothing.
// Otherwise, a process that waits for the lock while the updater is uninstalled would create the
// install directory again.
base::scoped_refptr<GlobalPrefs> CreateGlobalPrefsUnlessUninstalled(UpdaterScope scope);

// Blocks until all changes have been written to the disk. Returns false if that fails.
bool PrefsCommitPendingWrites(prefs::PrefService* pref_service);

// The active version, according to the global prefs.
struct ActiveVersion {
  // "0" if there is no active version. Also "0" if its program doesn't exist, for example because
  // an old backup of the prefs was restored.
  base::Version version{"0"};
  base::FilePath program;  // Empty if `version` is "0".
  // False while another version becomes the active version. Also false if the link "Current"
  // doesn't point to the active version.
  bool is_settled = false;
  // Whether a user must accept a license agreement before the updater may use the network.
  bool needs_eula = false;
};

// Reads the prefs file without waiting for the lock. This is safe, since the file is always
// replaced as a whole. But another process may change the active version at any time. So before you
// change anything because of the result, open the global prefs and call this function again.
ActiveVersion ReadActiveVersion(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_STATE_PREFS_H_
