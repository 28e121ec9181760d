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

// An empty machine on which real processes of the updater run, with a test server:
//
//   ScratchMachine machine(UpdaterScope::kSystem);
//   machine.PublishApp("notes", "1.0");
//   machine.RunUpdater(machine.MakeBundle("10.0"), {"--install=appguid=notes"});
//   machine.PublishApp("notes", "2.0");
//   machine.Wake();
//   ... machine.AppVersion("notes") is "2.0" ...
//
// The machine is a temporary directory, which its processes use in place of "/". If root runs the
// test, this directory is in /var/lib. The test process itself doesn't change, so there can be
// several machines at the same time. All functions block. They crash the test if they can't prepare
// the directory.
//
// Tests use this class through scratch_machine_fixture.h.
class ScratchMachine {
 public:
  static constexpr uid_t kNobody = 65534;
  // The exit code of a program that was killed because it was still running after five minutes.
  static constexpr int kTimedOut = -2;

  // A running program. Its standard output and its standard error are written to these files.
  struct Running {
    base::Process process;
    base::FilePath output;
    base::FilePath errors;
  };
  struct Outcome {
    int exit_code = 0;  // -1 if the program was killed by a signal.
    std::string output;
    std::string errors;  // Also contains the updater's log messages.
  };

  // Returns whether this process can create a machine for the scope. Only root can create a machine
  // for the System scope. If root creates a machine for the User scope, the updater on it belongs
  // to the user "nobody".
  //
  // Returns false for both scopes if this process can't sign test bundles. Then the build is for a
  // real deployment, or this user can't read the signer's key.
  static bool CanServe(UpdaterScope scope);
  explicit ScratchMachine(UpdaterScope scope);
  // Kills all processes of the machine, and deletes its directory.
  ~ScratchMachine();

  UpdaterScope scope() const { return scope_; }
  uid_t user() const { return user_; }  // The user who runs the updater.
  testing::UpdateServer& server() { return server_; }
  // The settings for all bundles that are created from now on. See test_settings.h.
  base::Value::Dict& settings() { return settings_; }

  // The following functions return paths on this machine.

  const base::FilePath& root() const { return root_.GetPath(); }
  base::FilePath Path(std::string_view relative) const { return root().Append(relative); }
  // Returns the home directory of `user` on this machine. The directory exists for the user of this
  // process. If this process runs as root, it also exists for "nobody".
  base::FilePath Home(uid_t user) const;
  // These functions return a path in the scope's "Library" directory, and a path in the updater's
  // install directory.
  base::FilePath LibraryPath(std::string_view relative) const;
  base::FilePath InstallPath(std::string_view relative = "") const;
  // Returns the path of the systemd unit for the hourly job. `suffix` is ".timer" or ".service".
  base::FilePath WakeUnit(std::string_view suffix) const;
  // Returns the directory of the active version. Functions that take the result of `MakeBundle`
  // also take this path.
  base::FilePath Current() const { return InstallPath("Current"); }

  // The following functions create and publish versions of the updater and of applications.

  // Creates a directory with the contents of an updater package: a signed
  // "TarvelBrowserUpdater.app" of this version, and its script ".install". All users can read the
  // directory.
  base::FilePath MakeBundle(const std::string& version);
  // Publishes a version of the updater. Also publishes the application that a new version of the
  // updater has to update before it can become active.
  void PublishUpdater(const std::string& version);
  // Publishes an application. Its installer creates the directory `AppPath(app_id)` with a file
  // that contains the version, and then runs the shell commands `then`.
  void PublishApp(const std::string& app_id, const std::string& version,
                  const std::string& then = "");
  base::FilePath AppPath(const std::string& app_id) const;
  // Returns the installed version, or an empty string if the application isn't installed.
  std::string AppVersion(const std::string& app_id) const;

  // These functions run programs, by default as `user()`. The programs get only a few environment
  // variables.

  Running Start(const std::vector<std::string>& argv, std::optional<uid_t> as = std::nullopt);
  static Outcome Finish(const Running& running);
  Outcome Run(const std::vector<std::string>& argv, std::optional<uid_t> as = std::nullopt);

  // Returns the command line of the updater in `bundle`. Adds "--system" in the System scope.
  std::vector<std::string> UpdaterCommand(const base::FilePath& bundle,
                                          std::vector<std::string> switches) const;
  // Runs the updater, and then waits until no process of the machine is left. If some are still
  // running after five minutes, the exit code is kTimedOut.
  Outcome RunUpdater(const base::FilePath& bundle, std::vector<std::string> switches);
  // Runs the updater with "--wake-all", as the hourly job does, and makes sure that it checks for
  // updates. No process of the machine may be running before this call.
  Outcome Wake();

  // Returns the processes of this machine. These are all processes whose program is in the
  // machine's directory, even if the program's file has been deleted.
  std::vector<pid_t> Processes() const;
  // Returns the target of a symbolic link in /proc/`process`, for example "exe" or "fd/3", or an
  // empty string if the link can't be read. If root calls this function, it can read the links of
  // the processes of root and "nobody". There is one exception: in a container, root can't read the
  // links of a set-user-id program that "nobody" has started.
  static std::string ReadProcessLink(pid_t process, const std::string& name);
  // Waits until the machine has no processes. Returns false if there are still some after five
  // minutes.
  bool WaitUntilQuiet() const;
  // Kills the machine's processes with SIGKILL, and returns when none is left.
  void KillAll() const;
  // Programs that start from now on use a date that is `days` after the real one.
  void LetDaysPass(int days) const;

  // The following functions read and change files that the updater has written.

  base::Value::Dict Prefs() const;  // The global prefs. Empty if there are none.
  // Makes the next hourly job check for updates. Does nothing if there are no prefs. No process of
  // the machine may be running, since it could overwrite the change.
  void MakeCheckDue() const;
  std::string CurrentVersion() const;                  // Empty if no version is active.
  std::vector<std::string> InstalledVersions() const;  // Sorted as strings.
  std::string Log() const;
  std::string SanitizerReports() const;
  // Returns the files and symbolic links that are left in the scope's "Library" directory, among
  // its systemd units and, in the System scope, in the "Library" directory of root's home. Ignores
  // the files of named ports. After the updater was uninstalled, the result should be empty.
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
