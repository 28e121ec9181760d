// Applications and home directories in places that another user controls, or whose file system
// doesn't respond.

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>

#include "base/files/file_util.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "testing/silent_disk.h"

namespace updater {
namespace {

namespace fs = std::filesystem;
using base::FilePath;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr char kActives[] = "Library/Tarvel/TarvelBrowserUpdate/Actives";

class PlacesTest : public UpdaterFixture {
 protected:
  // Creates a home directory that belongs to an ordinary user.
  FilePath MakeHome(const std::string& name) {
    const FilePath home = machine->Path("home").Append(name);
    EXPECT_TRUE(base::CreateReadableDirectory(home));
    GiveToUser(home);
    return home;
  }

  void PutAsUser(const FilePath& path, std::string_view content) {
    for (FilePath step = path; !base::PathExists(step); step = step.DirName())
      made_.push_back(step);
    ASSERT_TRUE(base::CreateReadableDirectory(path.DirName()) && base::WriteFile(path, content));
    for (const FilePath& step : made_) GiveToUser(step);
    made_.clear();
  }

  void GiveToUser(const FilePath& path) {
    const uid_t user = IsSystem() ? ScratchMachine::kNobody : machine->user();
    ASSERT_EQ(lchown(path.value().c_str(), user, /*group=*/-1), 0);
  }

  void LinkAsUser(const FilePath& target, const FilePath& link) {
    ASSERT_TRUE(base::CreateSymbolicLink(target, link)) << link;
    GiveToUser(link);
  }

  void RegisterAt(const FilePath& place, const std::string& app_id) {
    EXPECT_EQ(Call({"RegisterApp", app_id, "1.0", place.value()}), "0");
    EXPECT_TRUE(machine->WaitUntilQuiet());
  }

  // Returns the number of processes that can't end completely, because one of their threads is
  // stuck in a system call. May only be called when all other processes of the updater have ended.
  size_t CountStuckProcesses() {
    size_t count = 0;
    for (const auto& process : fs::directory_iterator("/proc")) {
      std::error_code gone;
      for (const auto& thread : fs::directory_iterator(process.path() / "task", gone)) {
        const std::string program = fs::read_symlink(thread.path() / "exe", gone);
        if (!program.starts_with(machine->root().value())) continue;
        ++count;
        break;
      }
    }
    return count;
  }

  // Publishes version 2.0 as a bundle without an install script. The updater itself puts such a
  // bundle in place.
  void PublishBundle(const std::string& app_id) {
    machine->server().Publish(app_id, "2.0",
                              testing::MakePackage({{app_id + ".app/version", "2.0"}}));
  }

 private:
  std::vector<FilePath> made_;
};
INSTANTIATE_IN_BOTH_SCOPES(PlacesTest);

TEST_P(PlacesTest, AUsersFolderLeadsRootNowhereElse) {
  if (!IsSystem()) GTEST_SKIP() << "A user's own updater follows their links.";
  InstallWithNotes();
  const FilePath ann = MakeHome("ann"), eve = MakeHome("eve");
  const FilePath secret = machine->Path("secret.plist");
  Put(secret, "<plist><dict><key>v</key><string>6.6</string></dict></plist>", 0600);
  const FilePath roots_bundle = machine->Path("roots/eves.app");
  Put(roots_bundle.Append("version"), "root's");

  // Ann has an application in her home directory, and has used it.
  PutAsUser(ann.Append("apps/anns.app/version"), "1.0");
  PutAsUser(ann.Append(kActives).Append("anns"), "");
  RegisterAt(ann.Append("apps/anns.app"), "anns");
  // Eve had an application, too. Now she replaces the folder that contained it with a link to a
  // folder that belongs to root. She also creates links in place of the file that contains a
  // version, and of the folder that records which applications are used.
  PutAsUser(eve.Append("apps/eves.app/version"), "1.0");
  PutAsUser(eve.Append("Library/Tarvel/TarvelBrowserUpdate/x"), "");
  RegisterAt(eve.Append("apps/eves.app"), "eves");
  ASSERT_TRUE(base::DeletePathRecursively(eve.Append("apps")));
  LinkAsUser(machine->Path("roots"), eve.Append("apps"));
  LinkAsUser(secret, eve.Append("info.plist"));
  SetPref("updateclientdata.apps.notes.pv_path", base::Value(eve.Append("info.plist").value()));
  SetPref("updateclientdata.apps.notes.pv_key", base::Value("v"));
  const FilePath roots_file = machine->Path("roots/notes");
  Put(roots_file, "");
  LinkAsUser(machine->Path("roots"), eve.Append(kActives));
  // A folder beside the home directories that belongs to root, like the file in it. The updater
  // must not take it for the home directory of a user, and delete the file.
  const FilePath shared = machine->Path("home/shared");
  ASSERT_TRUE(base::CreateReadableDirectory(shared.Append(kActives)));
  ASSERT_TRUE(base::WriteFile(shared.Append(kActives).Append("notes"), ""));
  for (const char* id : {"anns", "eves"}) PublishBundle(id);

  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_THAT(RegisteredApps(), ElementsAre("anns 2.0", "eves 1.0", "notes 1.0"));
  EXPECT_EQ(Read(ann.Append("apps/anns.app/version")), "2.0");
  // Everything in Ann's home directory still belongs to her.
  EXPECT_EQ(machine->Run({"/usr/bin/find", ann.value(), "!", "-user", "nobody"}).output, "");
  EXPECT_FALSE(base::PathExists(ann.Append(kActives).Append("anns")));
  EXPECT_EQ(Read(roots_bundle.Append("version")), "root's");
  // The updater has downloaded "notes" and Ann's application. It can't install Eve's application,
  // so it must not download it either.
  EXPECT_EQ(machine->server().downloads().size(), 2u);
  EXPECT_TRUE(base::PathExists(roots_file));
  EXPECT_TRUE(base::PathExists(shared.Append(kActives).Append("notes")));
  for (const char* place : {"eve/apps/eves.app", "eve/info.plist", "eve/Library"}) {
    EXPECT_THAT(machine->Log(), HasSubstr("Left alone, since a user could lead the way there "
                                          "elsewhere: " +
                                          machine->Path("home").Append(place).value()));
  }

  // Eve's application isn't reported as up to date, but as an error.
  EXPECT_THAT(Read(machine->InstallPath("updater_history.jsonl")),
              HasSubstr(R"("errors":[{"category":4,"code":2,)"));
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--install=appguid=eves"}).exit_code, 10);
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--install=appguid=anns"}).exit_code, 0);
}

TEST_P(PlacesTest, FollowsTheLinksOfItsOwnUser) {
  InstallWithNotes();
  const FilePath disk = machine->Path("disk/bob"), home = machine->Path("home/bob");
  PutAsUser(disk.Append("apps/bobs.app/version"), "1.0");
  PutAsUser(disk.Append(kActives).Append("bobs"), "");
  ASSERT_TRUE(base::CreateReadableDirectory(home.DirName()) &&
              base::CreateSymbolicLink(disk, home));
  if (!IsSystem()) GiveToUser(home);
  RegisterAt(home.Append("apps/bobs.app"), "bobs");
  PublishBundle("bobs");
  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_THAT(RegisteredApps(), ElementsAre("bobs 2.0", "notes 1.0"));
  EXPECT_EQ(Read(disk.Append("apps/bobs.app/version")), "2.0");
  // The machine's updater looks into all home directories, and has deleted this file after reading
  // it. A user's updater only looks into the home directory of its user.
  EXPECT_EQ(base::PathExists(disk.Append(kActives).Append("bobs")), !IsSystem());
}

TEST_P(PlacesTest, ADiskThatDoesNotAnswerHoldsUpNothingElse) {
  machine->settings().Set("look_timeout_ms", 500);
  InstallWithNotes();
  const FilePath eve = MakeHome("eve");
  const Texts ids = {"a", "b", "c", "d", "z"};
  for (const std::string& id : ids) {
    PutAsUser(eve.Append(id).Append("version"), "1.0");
    RegisterAt(eve.Append(id), id);
  }
  const testing::SilentDisk disk(eve, testing::SilentDisk::Requests::kTaken);
  if (!disk.is_mounted()) GTEST_SKIP() << "No disk may hang here.";

  size_t stuck_processes = 0;
  for (const std::string version : {"2.0", "3.0"}) {
    machine->PublishApp("notes", version);
    ASSERT_EQ(machine->Wake().exit_code, 0);
    EXPECT_THAT(RegisteredApps(),
                ElementsAre("a 1.0", "b 1.0", "c 1.0", "d 1.0", "notes " + version, "z 1.0"));
    if (stuck_processes == 0) stuck_processes = CountStuckProcesses();
  }
  EXPECT_GT(stuck_processes, 0u);
  EXPECT_EQ(CountStuckProcesses(), stuck_processes);
  EXPECT_THAT(machine->Log(), HasSubstr("Passed over, since nothing answers there: "));
}

}  // namespace
}  // namespace updater
