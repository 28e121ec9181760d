/*
 * Sends 14 calls and starts 6 updater processes at about the same time on a machine with one
 * installed updater, then checks their answers, the registered versions and how often each
 * installer ran. Each call blocks a thread of its own, while the processes run in the background
 * until the test collects their output. Two counts reveal duplicate work: the lines in an
 * application's file "runs", and the downloads that the server has seen.
 */
#include <gmock/gmock.h>

#include <future>

#include "lumet/updater/process_tests/updater_fixture.h"
#include "testing/eventually.h"

namespace updater {
namespace {

using testing::Eventually;
using testing::HasSubstr;

class CrowdTest : public UpdaterFixture {
 protected:
  // Publishes version 2.0 of an application. Its installer adds a line to the application's file
  // "runs" each time it runs.
  void Publish(const std::string& app_id) {
    machine->PublishApp(app_id, "2.0", "echo installed >> \"$app/runs\"");
  }
};
INSTANTIATE_IN_BOTH_SCOPES(CrowdTest);

TEST_P(CrowdTest, TwentyClientsAtOnceAreAnsweredAndEachApplicationIsInstalledOnce) {
  const Texts kOldApps = {"notes", "paint", "sheets"};
  const Texts kNewApps = {"chess", "mail"};
  constexpr size_t kUpdatersOfAll = 6;
  std::vector<std::pair<Texts, testing::Matcher<std::string>>> calls;
  for (const std::string& id : kOldApps) calls.insert(calls.end(), 3, {{"Update", id}, "kSuccess"});
  for (const std::string& id : kNewApps) calls.push_back({{"Install", id}, "kSuccess"});
  calls.insert(calls.end(), 2, {{"GetAppStates"}, HasSubstr("sheets ")});
  calls.push_back({{"GetVersion"}, "10.0"});
  // Three old applications with three updates each make 9 calls. With 2 installations, 2 queries
  // for the states and 1 for the version there are 14, and the 6 processes make 20.
  ASSERT_EQ(calls.size() + kUpdatersOfAll, 20u);

  machine->settings().Set("connection_timeout_ms", 100'000);
  InstallWithNotes();
  for (const char* id : {"paint", "sheets"}) {
    Put(machine->AppPath(id).Append("version"), "1.0");
    Register(id, "1.0");
  }
  for (const Texts& ids : {kOldApps, kNewApps})
    for (const std::string& id : ids) Publish(id);
  // The set-up above may already have downloaded something, so only the difference counts at the
  // end.
  const size_t earlier_downloads = machine->server().downloads().size();
  ASSERT_THAT(machine->Processes(), testing::IsEmpty());

  std::vector<std::future<std::string>> answers;
  std::vector<ScratchMachine::Running> programs;
  // The lambda refers to an element of `calls`, so the vector must not change until the last
  // answer is in.
  for (const auto& [call, answer] : calls)
    answers.push_back(std::async(std::launch::async, [this, &call = call] { return Call(call); }));
  for (size_t i = 0; i < kUpdatersOfAll; ++i)
    programs.push_back(
        machine->Start(machine->UpdaterCommand(machine->Current(), {"--update-apps"})));

  for (size_t i = 0; i < calls.size(); ++i)
    EXPECT_THAT(answers[i].get(), calls[i].second) << calls[i].first.front();
  for (const ScratchMachine::Running& program : programs) {
    const ScratchMachine::Outcome outcome = ScratchMachine::Finish(program);
    EXPECT_EQ(outcome.exit_code, 0);
    // Each process has to report success for all three old applications, even if another client
    // had the installer run.
    for (const std::string& id : kOldApps)
      EXPECT_THAT(outcome.output, HasSubstr("\"" + id + "\": update completed successfully"));
  }

  // The test doesn't wait until all processes have ended, which takes much longer. Some background
  // processes start only after the last client has gone, and wait for calls until their timeout.
  const Texts kAllNew = {"chess 2.0", "mail 2.0", "notes 2.0", "paint 2.0", "sheets 2.0"};
  EXPECT_TRUE(Eventually([&] { return RegisteredApps() == kAllNew; }))
      << testing::PrintToString(RegisteredApps());
  for (const Texts& ids : {kOldApps, kNewApps}) {
    for (const std::string& id : ids)
      EXPECT_EQ(Read(machine->AppPath(id).Append("runs")), "installed\n") << id;
  }
  EXPECT_EQ(machine->server().downloads().size() - earlier_downloads, 5u);
}

}  // namespace
}  // namespace updater
