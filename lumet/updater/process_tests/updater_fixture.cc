/*
 * Drives the updater of a scratch machine through several processes, as the tests need it. `Call`
 * starts a child process as the client, which makes one call to the service and prints the answer
 * into a temporary file that `Call` reads back. The pref functions skip the service and work on
 * the stored prefs, so a test can compare what the service says with what is on disk. The
 * remaining steps plant scripts in place of programs, kill servers, or hold an uninstall halfway
 * through a file that both sides watch.
 */
#include "lumet/updater/process_tests/updater_fixture.h"

#include <signal.h>
#include <unistd.h>

#include <iostream>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/functional/callback_helpers.h"
#include "base/scheduler/testing/task_environment.h"
#include "base/strings/string_number_conversions.h"
#include "base/values/json_writer.h"
#include "ferry/public/system/ipc_support.h"
#include "lumet/updater/ipc/update_service_internal_proxy.h"
#include "lumet/updater/ipc/update_service_proxy.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "testing/child.h"
#include "testing/eventually.h"

namespace updater {
namespace {

using testing::Eventually;

constexpr base::TimeDelta kPatience = base::Minutes(5);

// Blocks until the service has answered, and prints the bare answer without a newline. The caller
// must pass all arguments of the method, because their number isn't checked. A name without a
// branch of its own ends up in the last one, as `RunInstaller`.
void PrintAnswer(UpdaterScope scope, UpdateService& service, std::span<const std::string> call) {
  const std::string& method = call[0];
  if (method == "GetVersion" || method == "CancelInstalls") {
    // `CancelInstalls` has no answer, but it has arrived when the next call is answered.
    if (method == "CancelInstalls") service.CancelInstalls(call[1]);
    base::TestFuture<const base::Version&> version;
    service.GetVersion(version.GetCallback());
    std::cout << version.Get().GetString();
  } else if (method == "Pester") {
    for (int left = std::stoi(call[1]); left > 0; --left) {
      PrintAnswer(scope, service, call.subspan(2));
      usleep(1000);
    }
  } else if (method == "RunPeriodicTasks") {
    base::TestFuture<> done;
    service.RunPeriodicTasks(done.GetCallback());
    done.Wait();
  } else if (method == "Run") {
    // Changes the version in this child only, so the test's own process keeps its version. It has
    // to come before the proxy is created.
    SetUpdaterVersionForTests(call[1]);
    base::TestFuture<> done;
    CreateUpdateServiceInternalProxy(scope)->Run(done.GetCallback());
    done.Wait();
  } else if (method == "GetAppStates") {
    base::TestFuture<const std::vector<AppState>&> apps;
    service.GetAppStates(apps.GetCallback());
    for (const AppState& app : apps.Get()) std::cout << app.app_id << ' ' << app.version << ';';
  } else if (method == "RegisterApp") {
    base::TestFuture<int> result;
    service.RegisterApp(
        {.app_id = call[1], .version = call[2], .existence_checker_path = base::FilePath(call[3])},
        result.GetCallback());
    std::cout << result.Get();
  } else {
    constexpr auto kPriority = UpdateService_Priority::kForeground;
    base::TestFuture<UpdateService_Result> result;
    if (method == "Update") {
      service.Update(call[1], "", kPriority, UpdateService_PolicySameVersionUpdate::kNotAllowed, "",
                     base::DoNothing(), result.GetCallback());
    } else if (method == "Install") {
      service.Install({.app_id = call[1], .version = "0.0.0.0"}, "", "", kPriority, "",
                      base::DoNothing(), result.GetCallback());
    } else {
      service.RunInstaller(call[1], base::FilePath(call[2]), "", "", "{}", "", base::DoNothing(),
                           result.GetCallback());
    }
    std::cout << result.Get();
  }
  // Writes out each answer of `Pester` as it comes. If the alarm kills the process, nothing else
  // would flush the stream.
  std::cout.flush();
}

// A client in a process of its own. The arguments are the machine's root, the scope and the call.
TEST_CHILD(UpdaterClient) {
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  // Anything other than "System" selects the User scope.
  const UpdaterScope scope = argv[1] == "System" ? UpdaterScope::kSystem : UpdaterScope::kUser;
  alarm(static_cast<unsigned>(kPatience.InSeconds()));  // Kills this process if no answer comes.
  // Both objects have to outlive the proxy, which is a temporary and is gone at the end of the
  // statement below.
  const ferry::IpcSupportThread ipc;
  const base::TaskEnvironment tasks;
  PrintAnswer(scope, *UpdateServiceProxyFerryImpl::Create(scope, base::Seconds(100)),
              std::span(argv).subspan(2));
  return 0;
}

}  // namespace

void UpdaterFixture::InstallWithNotes() {
  machine->PublishApp("notes", "1.0");
  const ScratchMachine::Outcome outcome =
      machine->RunUpdater(machine->MakeBundle("10.0"), {"--install=appguid=notes"});
  EXPECT_EQ(outcome.exit_code, 0) << outcome.errors;
}

void UpdaterFixture::Register(const std::string& app_id, const std::string& version) {
  // The path only has to be passed on here. `Call` leaves the background process running, hence
  // the wait that follows.
  EXPECT_EQ(Call({"RegisterApp", app_id, version, machine->AppPath(app_id).value()}), "0");
  EXPECT_TRUE(machine->WaitUntilQuiet());
}

std::string UpdaterFixture::Call(const Texts& call, std::optional<uid_t> as) {
  // Call({"Update", "notes"}) in the System scope becomes {root, "System", "Update", "notes"}. The
  // child strips the first two again.
  Texts arguments = {machine->root().value(), ToString(machine->scope())};
  arguments.insert(arguments.end(), call.begin(), call.end());
  base::FilePath answer;
  const base::ScopedFD output =
      base::CreateAndOpenFdForTemporaryFileInDir(machine->Path("work"), &answer);
  testing::Child::Options options = {.fds = {{output.get(), STDOUT_FILENO}}};
  // The user is changed only if it differs, since that takes root's rights. The child inherits the
  // open file as its output, so the other user needs no access to the directory.
  if (const uid_t user = as.value_or(machine->user()); user != geteuid()) options.uid = user;
  EXPECT_EQ(testing::Child("UpdaterClient", arguments, options).Wait(), 0);
  return Read(answer);
}

UpdaterFixture::Texts UpdaterFixture::RegisteredApps() {
  Texts registered;
  const base::Value::Dict prefs = machine->Prefs();
  const base::Value* const apps = prefs.FindByDottedPath("updateclientdata.apps");
  // Before anything is registered there may be no such entry, which counts as an empty list.
  // Entries without a "pv" are left out too.
  if (!apps) return {};
  for (const auto& [id, app] : apps->GetDict()) {
    const std::string* const version = app.GetDict().FindString("pv");
    if (version && id != kUpdaterAppId) registered.push_back(id + " " + *version);
  }
  return registered;
}

std::string UpdaterFixture::Pref(std::string_view path) {
  const base::Value::Dict prefs = machine->Prefs();
  const base::Value* const value = prefs.FindByDottedPath(path);
  // A string keeps its JSON quotes, so version 10.0 comes back as "10.0" including the quotes. An
  // empty result therefore means that the value is missing, not that it is an empty string.
  return value ? base::WriteJson(*value).value() : "";
}

std::string UpdaterFixture::UpdatersOwnVersion() {
  return Pref("updateclientdata.apps." + std::string(kUpdaterAppId) + ".pv");
}

// Rewrites the whole file, so a change that a running updater makes in the meantime would be lost.
// Call it when the updater is quiet.
void UpdaterFixture::SetPref(std::string_view path, base::Value value) {
  base::Value::Dict prefs = machine->Prefs();
  prefs.SetByDottedPath(path, std::move(value));
  Put(machine->InstallPath("prefs.json"), base::WriteJson(prefs).value());
}

void UpdaterFixture::Put(const base::FilePath& path, std::string_view content, int mode) {
  // Replaces the old file instead of writing to it. Writing would fail if the file is a program
  // that a process is still running.
  ASSERT_TRUE(base::DeleteFile(path));
  std::vector<base::FilePath> made;
  // Lists what is missing before it is created, from the file upwards. If only /a exists, /a/b/c
  // yields /a/b/c and /a/b. Directories that were there before keep their owner.
  for (base::FilePath step = path; !base::PathExists(step); step = step.DirName())
    made.push_back(step);
  ASSERT_TRUE(base::CreateReadableDirectory(path.DirName()) && base::WriteFile(path, content) &&
              base::SetPosixFilePermissions(path, mode));
  for (const base::FilePath& step : made)
    ASSERT_EQ(chown(step.value().c_str(), machine->user(), static_cast<gid_t>(-1)), 0);
}

// A file that can't be read gives an empty string. `KillServers` and `Says` count on that, for
// processes that have just ended and logs that don't exist yet.
std::string UpdaterFixture::Read(const base::FilePath& path) {
  std::string content;
  base::ReadFileToString(path, &content);
  return content;
}

void UpdaterFixture::PutOtherVersion(const std::string& script) {
  Put(machine->InstallPath("9.0").Append(GetExecutableRelativePath()), "#!/bin/sh\n" + script,
      0755);
}

base::FilePath UpdaterFixture::PutCompanion() {
  const base::FilePath program =
      machine->Path("Library/Application Support/Tarvel/EnterpriseCompanion/EnterpriseCompanion");
  // `Put` would hand the script to the updater's user, so the file is written directly.
  EXPECT_TRUE(
      base::CreateReadableDirectory(program.DirName()) &&
      base::WriteFile(program, "#!/bin/sh\n[ \"$1\" = --uninstall ] && rm \"$0\"\nexit 1\n") &&
      base::SetPosixFilePermissions(program, 0755));
  return program;
}

void UpdaterFixture::KillServers() {
  for (const pid_t process : machine->Processes()) {
    const std::string words =
        Read(base::FilePath("/proc/" + base::NumberToString(process) + "/cmdline"));
    // The arguments in this file are separated by null bytes, and the search runs across them all.
    if (words.find("--server") != std::string::npos) kill(process, SIGKILL);
  }
}

ScratchMachine::Running UpdaterFixture::StartHeldUninstall(const base::FilePath& bundle,
                                                           Texts switches) {
  const base::FilePath hold = machine->Path("tmp/hold");
  // The script creates the file "hold", sleeps until someone deletes it, and then removes itself.
  // The file's appearance thus proves that the uninstall has begun.
  PutOtherVersion("hold='" + hold.value() +
                  R"('; : > "$hold"; while [ -e "$hold" ]; do sleep 0.05; done; rm "$0")");
  auto running = machine->Start(machine->UpdaterCommand(bundle, std::move(switches)));
  EXPECT_TRUE(Eventually([&] { return base::PathExists(hold); }));
  return running;
}

// Doesn't wait for the role to end. The script notices the deletion after its current sleep of
// 0.05 seconds.
void UpdaterFixture::ReleaseUninstall() {
  EXPECT_TRUE(base::DeleteFile(machine->Path("tmp/hold")));
}

// Searches the output from its beginning, so text that was logged before this call counts as well.
bool UpdaterFixture::Says(const ScratchMachine::Running& program, std::string_view text) {
  return Eventually([&] { return Read(program.errors).find(text) != std::string::npos; });
}

}  // namespace updater
