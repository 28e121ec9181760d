#ifndef LUMET_UPDATER_TESTING_SCRATCH_MACHINE_H_
#define LUMET_UPDATER_TESTING_SCRATCH_MACHINE_H_

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file_path.h"
#include "base/files/scoped_temp_dir.h"
#include "base/process/process.h"
#include "base/values/values.h"
#include "lumet/updater/util/scope.h"
#include "testing/update_server/update_server.h"

namespace updater {

// An empty machine on which the updater's real processes run, with an update server of its own:
//
//   ScratchMachine machine(UpdaterScope::kSystem);
//   machine.PublishApp("notes", "1.0");
//   machine.RunUpdater(machine.MakeBundle("10.0"), {"--install=appguid=notes"});
//   machine.PublishApp("notes", "2.0");
//   machine.Wake();
//   ... machine.AppVersion("notes") is "2.0" ...
//
// It is a directory that stands for "/", below /var/lib for root. Nothing changes in this process,
// so there may be several. Everything blocks, and ends the process if the tree can't be prepared.
// Tests use it through scratch_machine_fixture.h.
class ScratchMachine {
 public:
  static constexpr uid_t kNobody = 65534;
  // The exit code of what had to be killed since it didn't end in five minutes.
  static constexpr int kTimedOut = -2;

  // A program that was started. Its standard output and error go to files.
  struct Running {
    base::Process process;
    base::FilePath output;
    base::FilePath errors;
  };
  struct Outcome {
    int exit_code = 0;  // -1 when a signal ended it.
    std::string output;
    std::string errors;  // The updater's log lines are among them.
  };

  // Only root can have a machine for the System scope. Root's User scope is that of nobody. There
  // is none at all in a build with a real authority, or whose signer this user can't read.
  static bool CanServe(UpdaterScope scope);
  explicit ScratchMachine(UpdaterScope scope);
  // Kills what still runs, and deletes the tree.
  ~ScratchMachine();

  UpdaterScope scope() const { return scope_; }
  uid_t user() const { return user_; }  // Who serves the scope.
  testing::UpdateServer& server() { return server_; }
  // For the bundles that are made from now on; see test_settings.h.
  base::Value::Dict& settings() { return settings_; }

  // Places.

  const base::FilePath& root() const { return root_.GetPath(); }
  base::FilePath Path(std::string_view relative) const { return root().Append(relative); }
  // There is one for this process's user and, if that is root, for nobody.
  base::FilePath Home(uid_t user) const;
  // Below the scope's "Library", and below its install directory.
  base::FilePath LibraryPath(std::string_view relative) const;
  base::FilePath InstallPath(std::string_view relative = "") const;
  // The scope's wake job: ".timer" or ".service".
  base::FilePath WakeUnit(std::string_view suffix) const;
  // Stands in for `MakeBundle`'s result where the installed version is meant.
  base::FilePath Current() const { return InstallPath("Current"); }

  // Bundles and packages.

  // A new directory with a signed "TarvelBrowserUpdater.app" of this version, and the ".install"
  // that makes the two a package. Everybody can read it.
  base::FilePath MakeBundle(const std::string& version);
  // Offers that as the updater's own update, and with it the application by which it qualifies.
  void PublishUpdater(const std::string& version);
  // Offers an application whose installer makes `AppPath(app_id)`, a directory, with the version in
  // it. `then` is further text of that shell script.
  void PublishApp(const std::string& app_id, const std::string& version,
                  const std::string& then = "");
  base::FilePath AppPath(const std::string& app_id) const;
  std::string AppVersion(const std::string& app_id) const;  // Empty if it isn't there.

  // Programs. They run as `user()` unless another is named, with little in their environment.

  Running Start(const std::vector<std::string>& argv, std::optional<uid_t> as = std::nullopt);
  static Outcome Finish(const Running& running);
  Outcome Run(const std::vector<std::string>& argv, std::optional<uid_t> as = std::nullopt);

  // The command line of the updater in `bundle`, with "--system" if that is the scope.
  std::vector<std::string> UpdaterCommand(const base::FilePath& bundle,
                                          std::vector<std::string> switches) const;
  // Runs that, and then waits until all is quiet. If it doesn't become so, the exit code is
  // kTimedOut.
  Outcome RunUpdater(const base::FilePath& bundle, std::vector<std::string> switches);
  // The same for what the wake job runs, with a check due. The machine must be quiet.
  Outcome Wake();

  // The processes that run a program below the root, also a deleted one.
  std::vector<pid_t> Processes() const;
  // Waits until there are none. False after five minutes.
  bool WaitUntilQuiet() const;
  // With SIGKILL. Returns when all is quiet.
  void KillAll() const;
  // For the programs that start from now on, the date is so many days after the true one.
  void LetDaysPass(int days) const;

  // What the updater has written.

  base::Value::Dict Prefs() const;  // The global ones; empty if there are none.
  // Only while all is quiet. Does nothing if there are no prefs.
  void MakeCheckDue() const;
  std::string CurrentVersion() const;                  // Empty if there is no such link.
  std::vector<std::string> InstalledVersions() const;  // Sorted as text.
  std::string Log() const;
  std::string SanitizerReports() const;
  // The files and links in the scope's "Library", among its units and, for the System scope, in
  // root's own "Library", but for the names of ports. After an uninstall there should be none.
  std::vector<std::string> Leftovers() const;

 private:
  base::FilePath ScopeRoot() const;
  base::FilePath NewName(std::string_view prefix);

  const UpdaterScope scope_;
  const uid_t user_;
  base::ScopedTempDir root_;
  testing::UpdateServer server_;
  base::Value::Dict settings_;
  int names_ = 0;
};

}  // namespace updater

#endif  // LUMET_UPDATER_TESTING_SCRATCH_MACHINE_H_
