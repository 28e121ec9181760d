#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>

#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "lumet/updater/util/paths.h"
#include "testing/child.h"
#include "testing/eventually.h"

namespace updater {
namespace {

using testing::ElementsAre;
using testing::Eventually;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

constexpr uid_t kNobody = ScratchMachine::kNobody;

class ServerTest : public UpdaterFixture {
 protected:
  // Runs a background process that no client calls, and returns its exit code.
  int RunServer(const base::FilePath& bundle, const std::string& service) {
    return machine->RunUpdater(bundle, {"--server", "--service=" + service}).exit_code;
  }

  // Installs version "11.0" beside the active one, and returns its directory. Also makes all
  // background processes end after a millisecond without a call, because no client calls them in
  // these tests.
  base::FilePath InstallCandidate() {
    machine->settings().Set("idle_timeout_ms", 1);
    EXPECT_EQ(machine->RunUpdater(machine->MakeBundle("11.0"), {"--update"}).exit_code, 0);
    return machine->InstallPath("11.0");
  }

  base::FilePath TicketStore() {
    return machine->LibraryPath("Tarvel/TarvelBrowserUpdate/Vordell.ticketstore");
  }

  void PutTicketOfNotes(const std::map<std::string, std::string>& members) {
    const auto reference = [](const std::string& position) {
      return "<dict><key>CF$UID</key><integer>" + position + "</integer></dict>";
    };
    std::string store = "<plist version=\"1.0\"><dict><key>$top</key><dict><key>root</key>";
    store += reference("1") + "</dict><key>$objects</key><array><string>$null</string>";
    store += "<dict><key>NS.objects</key><array>" + reference("2") + "</array></dict>";
    store += "<dict><key>productid</key><string>notes</string>";
    for (const auto& [key, text] : members)
      store += "<key>" + key + "</key><string>" + text + "</string>";
    Put(TicketStore(), store + "</dict></array></dict></plist>");
  }

  // Replaces the file that contains the tickets by a symbolic link to itself, which even root can't
  // read.
  void MakeTicketsUnreadable() {
    Put(TicketStore(), "");
    ASSERT_TRUE(base::DeleteFile(TicketStore()) &&
                base::CreateSymbolicLink(TicketStore(), TicketStore()));
  }

  // Starts "--update-apps", and returns when half of the package of "notes" has been downloaded.
  // The download then stops until the update server is released.
  ScratchMachine::Running StartHeldUpdate(std::optional<uid_t> as = std::nullopt) {
    machine->PublishApp("notes", "2.0");
    machine->server().SpoilNextDownload(testing::Fault::kHeldMidway);
    auto client =
        machine->Start(machine->UpdaterCommand(machine->Current(), {"--update-apps"}), as);
    EXPECT_TRUE(Eventually([&] { return machine->server().downloads().size() == 2; }));
    return client;
  }

  // Starts a client that repeats the same call until it is killed. It writes the answers to the
  // file "answers".
  testing::Child StartPestering(uid_t user, const char* call) {
    const base::ScopedFD answers(
        open(machine->Path("answers").value().c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600));
    testing::Child::Options options = {.fds = {{answers.get(), STDOUT_FILENO}}};
    if (user != geteuid()) options.uid = user;
    return testing::Child(
        "UpdaterClient",
        {machine->root().value(), ToString(machine->scope()), "Pester", "1000000000", call},
        options);
  }

  // Returns how often the log, or another file in the install directory, contains `text`.
  int Count(const std::string& text, const char* file = "updater.log") {
    const std::string all = Read(machine->InstallPath(file));
    int count = 0;
    for (size_t at = 0; (at = all.find(text, at)) != std::string::npos; ++at) ++count;
    return count;
  }
};
INSTANTIATE_IN_BOTH_SCOPES(ServerTest);

TEST_P(ServerTest, GoesThroughTheProxyThatTheMachineHasForEverybody) {
  // The update server plays the proxy here. The host name doesn't exist, but only the proxy has to
  // know it.
  machine->settings().Set("update_server", "http://updates.invalid/update");
  const std::string proxy = machine->server().http().Url("");
  Put(machine->Path("etc/environment"), "LANG=C\nhttp_proxy=nowhere\nexport HTTP_PROXY= \"" +
                                            proxy + "\"  # For all\n#http_proxy=nowhere\n");
  InstallWithNotes();
  ASSERT_EQ(machine->AppVersion("notes"), "1.0");
  EXPECT_EQ(machine->server().http().requests().front().header("host"), "updates.invalid");
}

TEST_P(ServerTest, OlderVersionGoesOnlyOnceTheActiveOneServes) {
  machine->settings().Set("idle_timeout_ms", 2000);
  InstallWithNotes();
  const base::FilePath older = machine->InstallPath("10.0");
  // Prefs from the backup of another machine may name a version that isn't installed here.
  SetPref("active_version", "12.0");
  EXPECT_EQ(Call({"GetVersion"}), "10.0");
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_EQ(Pref("active_version"), "\"10.0\"");

  const base::FilePath candidate = InstallCandidate();
  SetPref("active_version", "11.0");
  EXPECT_EQ(RunServer(older, "update-internal"), 45);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0", "11.0"));

  EXPECT_EQ(RunServer(candidate, "update-internal"), 45);
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
  EXPECT_EQ(RunServer(older, "update-internal"), 45);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("11.0"));
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));
}

TEST_P(ServerTest, NewerVersionLeavesTheWorkToTheActiveOneUntilItHasQualified) {
  InstallWithNotes();
  machine->PublishApp("notes", "2.0");
  const base::FilePath candidate = InstallCandidate();
  ASSERT_TRUE(base::DeleteFile(machine->Current()) &&
              base::CreateSymbolicLink(base::FilePath("11.0"), machine->Current()));
  EXPECT_EQ(Call({"Update", "notes"}), "kSuccess");
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 2.0"));
  EXPECT_EQ(machine->CurrentVersion(), "10.0");

  Put(candidate.Append("prefs.json"), R"({"qualified": true})");
  EXPECT_EQ(RunServer(candidate, "update"), 45);
  EXPECT_EQ(Pref("active_version"), "\"11.0\"");
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
  EXPECT_THAT(Read(candidate.Append("prefs.json")), Not(HasSubstr("true")));
}

TEST_P(ServerTest, AnswersAsInactiveOnlyForAWhileHoweverOftenItIsCalled) {
  InstallWithNotes();
  ASSERT_EQ(machine->RunUpdater(machine->MakeBundle("11.0"), {"--update"}).exit_code, 0);
  // Makes the program of the active version unusable. Otherwise version 11.0 would start that
  // program, instead of serving the client itself.
  ASSERT_TRUE(base::SetPosixFilePermissions(
      machine->InstallPath("10.0").Append(GetExecutableRelativePath()), 0644));
  const testing::Child caller = StartPestering(machine->user(), "GetAppStates");
  EXPECT_EQ(
      machine->Run(machine->UpdaterCommand(machine->InstallPath("11.0"), {"--server"})).exit_code,
      0);
}

TEST_P(ServerTest, TakesNothingBackFromANewerVersionThatWasFaster) {
  InstallWithNotes();
  const ScratchMachine::Running faster = StartHeldUninstall(machine->Current(), {"--uninstall"});
  // Installs version 11.0 only now, while the uninstaller is held. The uninstaller deletes the
  // versions in the order in which the file system lists them. So if version 11.0 had been
  // installed earlier, it might be deleted already.
  const Texts install = machine->UpdaterCommand(machine->MakeBundle("11.0"), {"--update"});
  ASSERT_EQ(machine->Run(install).exit_code, 0);
  SetPref("swapping", true);
  std::vector<ScratchMachine::Running> servers;
  for (const char* const service : {"--service=update", "--service=update-internal"}) {
    servers.push_back(machine->Start(
        machine->UpdaterCommand(machine->InstallPath("10.0"), {"--server", service})));
    ASSERT_TRUE(Says(servers.back(), "CreateGlobalPrefsInternal"));
  }

  SetPref("active_version", "11.0");
  SetPref("swapping", false);
  ASSERT_TRUE(base::DeleteFile(machine->Current()) &&
              base::CreateSymbolicLink(base::FilePath("11.0"), machine->Current()));
  kill(faster.process.Pid(), SIGKILL);
  ReleaseUninstall();
  const std::string starts = Pref("server_starts");
  for (const ScratchMachine::Running& server : servers)
    EXPECT_EQ(ScratchMachine::Finish(server).exit_code, 45);
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
  // If one of the processes had served as the active version, it would have counted its start.
  EXPECT_EQ(Pref("server_starts"), starts);
}

TEST_P(ServerTest, VersionThatIsNotInstalledDoesNotTakeOver) {
  EXPECT_EQ(RunServer(machine->MakeBundle("10.0"), "update"), 2);
  EXPECT_EQ(machine->CurrentVersion(), "");
}

TEST_P(ServerTest, FailedSwapIsTriedAgain) {
  InstallWithNotes();
  const base::FilePath candidate = InstallCandidate();
  Put(candidate.Append("prefs.json"), R"({"qualified": true})");
  SetPref("converted_legacy_updaters", false);
  MakeTicketsUnreadable();
  EXPECT_EQ(RunServer(candidate, "update-internal"), 2);
  EXPECT_EQ(Pref("swapping"), "true");
  EXPECT_EQ(Pref("active_version"), "\"10.0\"");
  EXPECT_EQ(machine->CurrentVersion(), "10.0");

  ASSERT_TRUE(base::DeleteFile(TicketStore()));
  EXPECT_EQ(RunServer(candidate, "update-internal"), 45);
  EXPECT_NE(Pref("swapping"), "true");
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
}

TEST_P(ServerTest, ClientDoesNotWaitForAServerThatCannotServe) {
  // The test fails if anything waits for one of these two timeouts.
  machine->settings().Set("connection_timeout_ms", 600'000);
  machine->settings().Set("task_completion_delay_ms", 600'000);
  MakeTicketsUnreadable();
  const base::FilePath bundle = machine->MakeBundle("10.0");
  EXPECT_EQ(machine->Run(machine->UpdaterCommand(bundle, {"--install"})).exit_code, 3);
  EXPECT_TRUE(Eventually(
      [&] { return machine->Log().find("(--server) returned 2.") != std::string::npos; }));
}

TEST_P(ServerTest, DamagedTicketsKeepNobodyFromServing) {
  Put(TicketStore(), "no archive");
  EXPECT_EQ(RunServer(InstallCandidate(), "update"), 45);
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
  EXPECT_THAT(machine->Log(), HasSubstr("tickets are damaged"));
}

TEST_P(ServerTest, OnlyTheFirstSwapImportsTheLegacyTickets) {
  const base::FilePath candidate = InstallCandidate();
  PutTicketOfNotes({{"version", "2.0"}});
  EXPECT_EQ(RunServer(candidate, "update-internal"), 45);
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 2.0"));

  // A recovery deletes the entry which says that the tickets have been imported, so they are
  // imported again. By then the versions in the tickets are old, and must not replace the
  // registered ones.
  PutTicketOfNotes({{"version", "1.0"}});
  SetPref("converted_legacy_updaters", false);
  SetPref("swapping", true);
  EXPECT_EQ(RunServer(candidate, "update-internal"), 45);
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 2.0"));

  SetPref("updateclientdata", base::Value::Dict());
  SetPref("swapping", true);
  EXPECT_EQ(RunServer(candidate, "update-internal"), 45);
  EXPECT_NE(Pref("swapping"), "true");
  EXPECT_THAT(RegisteredApps(), IsEmpty());

  // This ticket describes an application that has been deleted. If the ticket were imported, the
  // next update would install the application again.
  PutTicketOfNotes({{"version", "1.0"}, {"xcpath", machine->AppPath("notes").value()}});
  SetPref("converted_legacy_updaters", false);
  SetPref("swapping", true);
  EXPECT_EQ(RunServer(candidate, "update-internal"), 45);
  EXPECT_EQ(Pref("converted_legacy_updaters"), "true");
  EXPECT_THAT(RegisteredApps(), IsEmpty());
}

TEST_P(ServerTest, TicketCompletesABrowserThatARecoveryHadToRegister) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  const base::FilePath place = machine->AppPath("notes"), other = machine->AppPath("other");
  for (const base::FilePath& app : {place, other}) Put(app.Append("version"), "");
  // Runs a recovery while there is a ticket for `app`. Returns what is registered for "notes"
  // afterwards: the version, the path, and the key of the channel tag.
  const auto recover_with_ticket_for = [&](const base::FilePath& app) {
    PutTicketOfNotes(
        {{"version", "1.0"}, {"xcpath", app.value()}, {"tag-key", app.BaseName().value()}});
    const Texts recover = {"--recover", "--appguid=notes", "--browser-version=2.0"};
    EXPECT_EQ(machine->RunUpdater(bundle, recover).exit_code, 0);
    const std::string notes = "updateclientdata.apps.notes.";
    return Texts{Pref(notes + "pv"), Pref(notes + "ecp"), Pref(notes + "ap_key")};
  };
  const std::string quoted = '"' + place.value() + '"';
  EXPECT_THAT(recover_with_ticket_for(machine->AppPath("gone")), ElementsAre("\"2.0\"", "", ""));
  EXPECT_THAT(recover_with_ticket_for(place), ElementsAre("\"2.0\"", quoted, "\"notes\""));
  EXPECT_THAT(recover_with_ticket_for(other), ElementsAre("\"2.0\"", quoted, "\"notes\""));
}

TEST_P(ServerTest, FirstVersionEverNeedsNoQualification) {
  const base::FilePath candidate = InstallCandidate();
  EXPECT_EQ(RunServer(candidate, "update"), 45);
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
  EXPECT_EQ(UpdatersOwnVersion(), "\"11.0\"");
  EXPECT_EQ(Pref("server_starts"), "1");
  EXPECT_EQ(RunServer(candidate, "update-internal"), 45);
  EXPECT_EQ(Pref("server_starts"), "1");

  // Without any application, the updater uninstalls itself at its 25th start.
  SetPref("server_starts", 23);
  machine->LetDaysPass(1);
  EXPECT_EQ(RunServer(candidate, "update"), 45);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("11.0"));
  machine->LetDaysPass(2);
  EXPECT_EQ(RunServer(candidate, "update"), 45);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(ServerTest, WaitsForItsFirstApplicationHoweverOftenItIsStarted) {
  ASSERT_EQ(machine->RunUpdater(machine->MakeBundle("10.0"), {"--install"}).exit_code, 0);
  SetPref("server_starts", 23);
  const uid_t caller = IsSystem() ? kNobody : machine->user();
  for (const Texts& call : {Texts{"GetVersion"}, {"GetVersion"}, {"Run", "10.0"}}) {
    Call(call, caller);
    ASSERT_TRUE(machine->WaitUntilQuiet());
  }
  // Only the first background process that starts in an hour is counted, and the installation has
  // already started one. So the calls above add at most one start, and only if a new hour has begun
  // during the test.
  EXPECT_LE(std::stoi(Pref("server_starts")), 24);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0"));
}

TEST_P(ServerTest, UpdateGoesOnAfterItsServerIsKilled) {
  InstallWithNotes();
  const ScratchMachine::Running client = StartHeldUpdate();
  KillServers();
  const ScratchMachine::Outcome outcome = ScratchMachine::Finish(client);
  // The installation has downloaded the package, and so has each of the two background processes.
  EXPECT_EQ(machine->server().downloads().size(), 3u);
  EXPECT_THAT(outcome.output, HasSubstr("\"notes\": update completed successfully"));
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
}

TEST_P(ServerTest, FinishesTheUpdateOfAKilledClientHoweverLongItTakesAndEnds) {
  machine->settings().Set("idle_timeout_ms", 2000);
  InstallWithNotes();
  const ScratchMachine::Running client = StartHeldUpdate();
  kill(client.process.Pid(), SIGKILL);
  ScratchMachine::Finish(client);
  // Runs another background process, which ends after its timeout, since nobody calls it. By then,
  // the process that updates "notes" has run for longer than that timeout.
  const Texts idle_server =
      machine->UpdaterCommand(machine->Current(), {"--server", "--service=update-internal"});
  EXPECT_EQ(machine->Run(idle_server).exit_code, 45);
  machine->server().http().Release();
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 2.0"));
}

TEST_P(ServerTest, CallsThatMeetAnEndingServerAreAnsweredByTheNext) {
  machine->settings().Set("task_completion_delay_ms", 0);
  InstallWithNotes();
  Register("paint", "0.0.0.0");
  machine->PublishApp("notes", "2.0");
  machine->PublishApp("paint", "2.0");
  // Each background process ends right after its answer, so the next call may reach a process that
  // is just ending.
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--update-apps"}).exit_code, 0);
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 2.0", "paint 2.0"));
}

TEST_P(ServerTest, CallerWhoKeepsItAliveDoesNotFillTheDisk) {
  machine->settings().Set("task_completion_delay_ms", 600'000);
  ASSERT_EQ(
      machine->Run(machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install"})).exit_code,
      0);
  ASSERT_TRUE(Eventually(
      [&] { return machine->Log().find("(--crash-handler) returned") != std::string::npos; }));
  const char* const files[] = {"updater.log", "updater_history.jsonl"};
  // Simulates log files that have grown through many calls.
  for (const char* const file : files) Put(machine->InstallPath(file), std::string(2 << 20, '\n'));
  Call({"Pester", "100", "GetVersion"});
  for (const char* const file : files) {
    EXPECT_TRUE(Eventually([&] {
      return base::GetFileSize(machine->InstallPath(file)).value_or(1 << 20) < 1 << 20;
    })) << file;
  }
}

TEST_P(ServerTest, MakesRoomWithoutAnOrdinaryUsersDownload) {
  if (!IsSystem()) GTEST_SKIP() << "Other users can only call the System scope's updater";
  InstallWithNotes();
  const ScratchMachine::Running client = StartHeldUpdate(kNobody);
  const ScratchMachine::Running uninstall = StartHeldUninstall(machine->Current(), {"--uninstall"});
  // If the background process had finished the download before it ended, the history would also
  // contain the end of the update.
  EXPECT_EQ(Count(R"("UPDATE")", "updater_history.jsonl"), 1);
  ReleaseUninstall();
  EXPECT_EQ(ScratchMachine::Finish(uninstall).exit_code, 0);
  ScratchMachine::Finish(client);
}

TEST_P(ServerTest, LeavesWhenItIsOldHoweverOftenItIsCalledAndNobodyNotices) {
  // With this delay, a background process doesn't end when the client pauses between two calls. It
  // only ends because it is old.
  machine->settings().Set("task_completion_delay_ms", 600'000);
  machine->settings().Set("idle_timeout_ms", 2000);
  InstallWithNotes();
  const int starts = std::stoi(Pref("server_starts"));
  const auto count_servers = [&] { return Count("--server", "updater_history.jsonl"); };
  const int servers = count_servers();
  testing::Child caller = StartPestering(IsSystem() ? kNobody : machine->user(), "GetVersion");
  EXPECT_TRUE(Eventually([&] { return count_servers() >= servers + 2; }));
  caller.Kill();
  caller.Wait();
  const std::string answers = Read(machine->Path("answers"));
  std::string expected;
  while (expected.size() < answers.size()) expected += "10.0";
  EXPECT_EQ(answers, expected);
  ASSERT_TRUE(machine->WaitUntilQuiet());
  // After 25 starts without any application, the updater uninstalls itself. A user must not be able
  // to cause that by calling again and again.
  EXPECT_LE(std::stoi(Pref("server_starts")), starts + 1);
}

TEST_P(ServerTest, InstallWaitsForWhoeverHasTheApplicationUpdated) {
  InstallWithNotes();
  const ScratchMachine::Running update =
      StartHeldUpdate(IsSystem() ? std::optional(kNobody) : std::nullopt);
  const ScratchMachine::Running install =
      machine->Start(machine->UpdaterCommand(machine->Current(), {"--install=appguid=notes"}));
  EXPECT_TRUE(Eventually([&] { return Count(R"("INSTALL")", "updater_history.jsonl") >= 3; }));
  // Installs another application, "paint". When that is done, the installation of "notes", which
  // was started earlier, has begun as well, and is waiting for the update.
  machine->PublishApp("paint", "1.0");
  EXPECT_EQ(Call({"Install", "paint"}), "kSuccess");
  machine->server().http().Release();
  const ScratchMachine::Outcome outcome = ScratchMachine::Finish(install);
  EXPECT_EQ(outcome.exit_code, 0) << outcome.errors;
  EXPECT_THAT(ScratchMachine::Finish(update).output, HasSubstr("completed successfully"));
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
}

// The installer of "notes" tries to install "notes". The updater must refuse that at once.
// Otherwise there would be a deadlock: the new installation would wait until the running installer
// has ended, and the installer would wait for the new installation.
TEST_P(ServerTest, InstallerIsToldAtOnceThatItCannotInstallItsOwnApplication) {
  InstallWithNotes();
  std::string install;
  for (const std::string& word :
       machine->UpdaterCommand(machine->Current(), {"--install=appguid=notes"})) {
    install += "'" + word + "' ";
  }
  const std::string codes = machine->Path("tmp/codes").value();
  machine->PublishApp("notes", "2.0", install + "|| echo $? > '" + codes + "'");
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--update-apps"}).exit_code, 0);
  EXPECT_EQ(Read(base::FilePath(codes)), "1\n");
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
}

TEST_P(ServerTest, WaitsForTheInstallerOfAKilledOneButHoldsNobodyUp) {
  const std::string log = machine->Path("tmp/installers").value();
  const base::FilePath hold = machine->Path("tmp/hold_installer");
  InstallWithNotes();
  machine->PublishApp("notes", "2.0",
                      "echo begin >> '" + log + "'; while [ -e '" + hold.value() +
                          "' ]; do sleep 0.05; done; echo end >> '" + log + "'");
  const auto start_and_kill = [&] {
    Put(hold, "");
    ScratchMachine::Running client =
        machine->Start(machine->UpdaterCommand(machine->Current(), {"--update-apps"}));
    EXPECT_TRUE(Eventually([&] { return Read(base::FilePath(log)).ends_with("begin\n"); }));
    const int waits = Count("has to wait for another installer");
    KillServers();
    EXPECT_TRUE(Eventually([&] { return Count("has to wait for another installer") > waits; }));
    return client;
  };
  const ScratchMachine::Running client = start_and_kill();
  EXPECT_EQ(Read(base::FilePath(log)), "begin\n");
  ASSERT_TRUE(base::DeleteFile(hold));
  EXPECT_EQ(ScratchMachine::Finish(client).exit_code, 0);
  EXPECT_EQ(Read(base::FilePath(log)), "begin\nend\nbegin\nend\n");

  ASSERT_TRUE(machine->WaitUntilQuiet());
  machine->PublishApp(
      "notes", "3.0",
      "echo begin >> '" + log + "'; while [ -e '" + hold.value() + "' ]; do sleep 0.05; done");
  const ScratchMachine::Running disappointed = start_and_kill();
  EXPECT_EQ(machine->Run(machine->UpdaterCommand(machine->Current(), {"--uninstall"})).exit_code,
            0);
  ASSERT_TRUE(base::DeleteFile(hold));
  ScratchMachine::Finish(disappointed);
}

TEST_P(ServerTest, OrdinaryUserCanHaveUpdatedButInstallsNothing) {
  if (!IsSystem()) GTEST_SKIP() << "Other users can only call the System scope's updater";
  InstallWithNotes();
  machine->PublishApp("notes", "2.0");
  machine->PublishApp("paint", "1.0");
  const base::FilePath installer = machine->Path("work/installer/.install");
  Put(installer, "#!/bin/sh\ntouch '" + machine->Path("work/ran").value() + "'\n", 0755);

  EXPECT_EQ(Call({"RegisterApp", "paint", "0.1", "/"}, kNobody), "11");
  EXPECT_EQ(Call({"Install", "paint"}, kNobody), "kPermissionDenied");
  EXPECT_EQ(Call({"RunInstaller", "notes", installer.DirName().value()}, kNobody),
            "kPermissionDenied");
  // `CancelInstalls` has no answer. If the call reaches a background process that is about to end,
  // the call is lost, and the client doesn't notice that. So the test repeats the call.
  EXPECT_TRUE(Eventually([&] {
    Call({"CancelInstalls", "notes"}, kNobody);
    return machine->Log().find("CancelInstalls rejected (untrusted caller)") != std::string::npos;
  }));
  EXPECT_THAT(Call({"GetAppStates"}, kNobody), testing::StartsWith("notes 1.0;{"));
  EXPECT_EQ(Call({"Update", "notes\n[1:1:ERROR] forged"}, kNobody), "kInvalidArgument");
  EXPECT_THAT(machine->Log(), Not(HasSubstr("\n[1:1:ERROR]")));
  EXPECT_EQ(Call({"Update", "notes"}, kNobody), "kSuccess");

  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 2.0"));
  EXPECT_FALSE(base::PathExists(machine->Path("work/ran")));
  EXPECT_EQ(
      machine->Run(machine->UpdaterCommand(machine->Current(), {"--server"}), kNobody).exit_code,
      1);
}

TEST_P(ServerTest, OrdinaryUserDoesNotWaitForALauncherThatCannotBecomeRoot) {
  if (!IsSystem()) GTEST_SKIP() << "A user's launcher needs no other rights";
  machine->settings().Set("connection_timeout_ms", 600'000);
  InstallWithNotes();
  const auto expect_no_wait = [&](Texts command) {
    for (const std::string& word : machine->UpdaterCommand(machine->Current(), {"--update-apps"}))
      command.push_back(word);
    const ScratchMachine::Outcome outcome = machine->Run(command);
    EXPECT_EQ(outcome.output, "No updater answers.\n");
    EXPECT_THAT(outcome.errors, HasSubstr("would not get the rights of the System scope"));
  };
  const std::string as_nobody = "--reuid=" + base::NumberToString(kNobody);
  expect_no_wait({"/usr/bin/setpriv", as_nobody, "--no-new-privs"});

  const std::string launcher =
      machine->Current().Append("TarvelBrowserUpdater.app/Contents/Helpers/launcher").value();
  const auto give_launcher = [&](uid_t owner, mode_t mode) {
    ASSERT_EQ(chown(launcher.c_str(), owner, 0), 0);
    ASSERT_EQ(chmod(launcher.c_str(), mode), 0);
  };
  for (const auto& [owner, mode] : {std::pair(uid_t{0}, 0755), {kNobody, 04755}}) {
    give_launcher(owner, mode);
    expect_no_wait({"/usr/bin/setpriv", as_nobody});
  }
  give_launcher(0, 04755);

  Texts on_nosuid_mount = {"/usr/bin/unshare",
                           "--mount",
                           "/bin/sh",
                           "-c",
                           R"(mount --bind -o nosuid "$0" "$0" && exec "$@")",
                           machine->root().value(),
                           "/usr/bin/setpriv",
                           as_nobody,
                           "/usr/bin/env"};
  if (machine->Run(on_nosuid_mount).exit_code != 0) GTEST_SKIP() << "mounting is forbidden here";
  expect_no_wait(on_nosuid_mount);
}

}  // namespace
}  // namespace updater
