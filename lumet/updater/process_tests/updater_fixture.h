#ifndef LUMET_UPDATER_PROCESS_TESTS_UPDATER_FIXTURE_H_
#define LUMET_UPDATER_PROCESS_TESTS_UPDATER_FIXTURE_H_

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lumet/updater/testing/scratch_machine_fixture.h"

namespace updater {

// The steps that tests of the roles share. Unless said otherwise, each returns when all is quiet.
class UpdaterFixture : public ScratchMachineFixture {
 protected:
  using Texts = std::vector<std::string>;

  // Installs version "10.0" of the updater, and with it version "1.0" of "notes".
  void InstallWithNotes();

  // Registers an application with `AppPath` as its existence checker.
  void Register(const std::string& app_id, const std::string& version);

  // Makes one call from a process of its own, as a browser would, and returns the answer as text
  // without waiting for the server's end. The calls are
  //
  //   GetVersion    GetAppStates    RegisterApp ID VERSION PATH
  //   Update ID     Install ID      RunInstaller ID PATH          CancelInstalls ID
  //   RunPeriodicTasks                 Run VERSION, of that version's internal service
  //   Pester N CALL, which makes another one N times, with a millisecond between them
  std::string Call(const Texts& call, std::optional<uid_t> as = std::nullopt);

  // What the prefs say: each application as "ID VERSION", without the updater itself; and one value
  // by its dotted path, as JSON. Empty if there is none.
  Texts RegisteredApps();
  std::string Pref(std::string_view path);
  std::string UpdatersOwnVersion();  // As it is registered, in JSON.
  void SetPref(std::string_view path, base::Value value);

  // Writes a file that belongs to the scope's user, as do the directories that it needs.
  void Put(const base::FilePath& path, std::string_view content, int mode = 0644);
  static std::string Read(const base::FilePath& path);

  // Only the servers themselves, and not what they have started.
  void KillServers();

  // Puts in a version "9.0" whose program is this shell script.
  void PutOtherVersion(const std::string& script);

  // Puts in a companion that leaves when it is told to, and reports a failure. It is root's, if
  // root runs this: no other is believed.
  base::FilePath PutCompanion();

  // Starts a role that uninstalls, and returns when that holds its locks and has deleted nothing
  // yet. There it stays until `ReleaseUninstall`.
  ScratchMachine::Running StartHeldUninstall(const base::FilePath& bundle, Texts switches);
  void ReleaseUninstall();

  // Waits until the program has logged `text`. False after five minutes.
  static bool Says(const ScratchMachine::Running& program, std::string_view text);
};

}  // namespace updater

#endif  // LUMET_UPDATER_PROCESS_TESTS_UPDATER_FIXTURE_H_
