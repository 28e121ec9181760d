#ifndef LUMET_UPDATER_PROCESS_TESTS_UPDATER_FIXTURE_H_
#define LUMET_UPDATER_PROCESS_TESTS_UPDATER_FIXTURE_H_

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lumet/updater/testing/scratch_machine_fixture.h"

namespace updater {

// Steps that the tests of the roles have in common. Unless a function's comment says otherwise, the
// function returns when all processes of the updater have ended.
class UpdaterFixture : public ScratchMachineFixture {
 protected:
  using Texts = std::vector<std::string>;

  // Installs version "10.0" of the updater, and version "1.0" of the application "notes".
  void InstallWithNotes();

  // Registers an application whose path is `AppPath(app_id)`.
  void Register(const std::string& app_id, const std::string& version);

  // Makes one call to the update service from a separate process, as a browser would. Returns the
  // answer as text. Doesn't wait until the background process has ended. The calls are:
  //
  //   GetVersion
  //   GetAppStates
  //   RegisterApp ID VERSION PATH
  //   Update ID
  //   Install ID
  //   RunInstaller ID PATH
  //   CancelInstalls ID
  //   RunPeriodicTasks
  //   Run VERSION       calls the internal service of that version
  //   Pester N CALL     makes another call N times, a millisecond apart
  std::string Call(const Texts& call, std::optional<uid_t> as = std::nullopt);

  // Returns the registered applications as "ID VERSION", without the updater itself.
  Texts RegisteredApps();
  // Returns the value at this dotted path of the global prefs as JSON, or an empty string.
  std::string Pref(std::string_view path);
  std::string UpdatersOwnVersion();  // The updater's registered version, as JSON.
  void SetPref(std::string_view path, base::Value value);

  // Writes a file. The file, and the directories that have to be created for it, belong to the user
  // who runs the scope's updater.
  void Put(const base::FilePath& path, std::string_view content, int mode = 0644);
  static std::string Read(const base::FilePath& path);

  // Kills the background processes, but not the processes that they have started.
  void KillServers();

  // Installs a version "9.0" whose program is this shell script.
  void PutOtherVersion(const std::string& script);

  // Installs a script in place of the enterprise companion. When the script is run with
  // "--uninstall", it deletes itself, but reports a failure. The script belongs to the user of this
  // process, who is normally root. The updater would ignore a script of another user.
  base::FilePath PutCompanion();

  // Starts a role that uninstalls other versions. Returns when the role holds its locks and has
  // begun to uninstall version "9.0". The role then waits until `ReleaseUninstall` is called. It
  // may have deleted some of the other versions by then, because the file system decides on the
  // order.
  ScratchMachine::Running StartHeldUninstall(const base::FilePath& bundle, Texts switches);
  void ReleaseUninstall();

  // Waits until the program has logged `text`. Returns false after five minutes.
  static bool Says(const ScratchMachine::Running& program, std::string_view text);
};

}  // namespace updater

#endif  // LUMET_UPDATER_PROCESS_TESTS_UPDATER_FIXTURE_H_
