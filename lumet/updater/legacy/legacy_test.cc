/*
 * Checks the ticket parser and the shims, both on strings in memory and on real files below the
 * scope's Library folder. The helpers at the top assemble property lists as text, so that a test
 * can write references and values that no proper archive would contain. The parser tests pass this
 * text straight to `ParseTicketStore`. The `LegacyTest` cases put files on the test machine and
 * then call the migration or the shim functions, and their steps build on each other: each one
 * changes what the step before has left on disk.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <random>
#include <string>
#include <utility>
#include <vector>

#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "lumet/updater/legacy/shims.h"
#include "lumet/updater/legacy/tickets.h"
#include "lumet/updater/testing/test_machine.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

std::string Text(const std::string& text) { return "<string>" + text + "</string>"; }
// Takes a long, so that tests can also write positions that are negative or don't fit into an int.
std::string Ref(long position) {
  return "<dict><key>CF$UID</key><integer>" + std::to_string(position) + "</integer></dict>";
}

// The values must already be markup, made by `Text` or `Ref`. This lets a test give a member the
// wrong type.
std::string Ticket(const std::vector<std::pair<std::string, std::string>>& members) {
  std::string ticket = "<dict>";
  for (const auto& [name, value] : members) ticket += "<key>" + name + "</key>" + value;
  return ticket + "</dict>";
}

// Returns the text of a "Vordell.ticketstore" file, in the format that tickets.h describes.
// `tickets` contains references to the tickets. `objects` contains the tickets themselves and their
// strings. The first of these objects has position 2 in the file's list of objects.
std::string Store(const std::string& tickets, const std::string& objects, long root = 1) {
  // "$null" takes position 0 and the dictionary with "NS.objects" position 1, which is why `root`
  // is 1 by default.
  return "<plist><dict><key>$top</key><dict><key>root</key>" + Ref(root) +
         "</dict><key>$objects</key><array>" + Text("$null") +
         "<dict><key>NS.objects</key><array>" + tickets + "</array></dict>" + objects +
         "</array></dict></plist>";
}

std::string FullStore() {
  // The positions are 2 and 3 for the tickets, 4 for "notes" and 5 for "1.2". Both tickets share
  // the version at position 5, while their other strings are mostly inline, so both forms are
  // covered.
  return Store(Ref(2) + Ref(3), Ticket({{"productid", Ref(4)},
                                        {"version", Ref(5)},
                                        {"xcpath", Text("/Notes.app")},
                                        {"tag-path", Text("/tag.plist")},
                                        {"tag-key", Text("Channel")},
                                        {"version-path", Text("/version.plist")},
                                        {"version-key", Text("Version")},
                                        {"brand-path", Text("/brand.plist")},
                                        {"brand-key", Text("VDBrandID")}}) +
                                    Ticket({{"productid", Text("mail")},
                                            {"version", Ref(5)},
                                            {"tag-path", Ref(0)},
                                            {"brand-path", Text("/brand.plist")},
                                            {"brand-key", Text("Other")}}) +
                                    Text("notes") + Text("1.2"));
}

TEST(TicketStoreTest, TurnsTicketsIntoRegistrations) {
  const std::vector<RegistrationRequest> tickets = ParseTicketStore(FullStore()).value();
  ASSERT_EQ(tickets.size(), 2u);
  const RegistrationRequest& notes = tickets[0];
  EXPECT_EQ(notes.app_id, "notes");
  EXPECT_EQ(notes.version, "1.2");
  EXPECT_EQ(notes.existence_checker_path.value(), "/Notes.app");
  EXPECT_EQ(notes.ap_path, base::FilePath("/tag.plist"));
  EXPECT_EQ(notes.ap_key, "Channel");
  EXPECT_EQ(notes.version_path, base::FilePath("/version.plist"));
  EXPECT_EQ(notes.version_key, "Version");
  EXPECT_EQ(notes.brand_path.value(), "/brand.plist");

  const RegistrationRequest& mail = tickets[1];
  EXPECT_EQ(mail.app_id, "mail");
  EXPECT_EQ(mail.version, "1.2");
  // "tag-path" refers to position 0, which means that the value is absent. It doesn't make the
  // ticket damaged.
  EXPECT_FALSE(mail.ap_path || mail.ap_key);
  // The ticket has a brand path, but its key is "Other" instead of "VDBrandID", so the path is
  // dropped.
  EXPECT_TRUE(mail.brand_path.empty());
}

TEST(TicketStoreTest, ApplicationOfUnknownVersionCountsAsOutOfDate) {
  // The first two count as absent, and the third is a string that isn't a valid version. None of
  // them may cost the application its registration.
  for (const std::string& version : {Ref(0), Text(""), Text("1.0 beta")}) {
    const auto tickets =
        ParseTicketStore(Store(Ref(2), Ticket({{"productid", Text("a")}, {"version", version}})));
    EXPECT_EQ(tickets.value().at(0).version, "0.0.0.0") << version;
  }
}

TEST(TicketStoreTest, LeavesOutADamagedTicketAndKeepsTheOthers) {
  // This ID is valid, so a ticket that contains it can only be left out because of its other
  // member.
  const std::pair<std::string, std::string> id = {"productid", Text("damaged")};
  // Each of these becomes the object at position 2, and the sound ticket follows at 3. So position
  // 4 is the first one past the end. Cut to 32 bits, 1L << 32 would be 0, and the ticket would
  // wrongly pass as one without a version. The last text is one byte above the limit of 4096.
  const std::string kDamaged[] = {
      Text("no ticket"),
      Ticket({}),
      Ticket({{"productid", Text("../escape")}}),
      Ticket({{"productid", Ref(2)}}),  // Refers to the ticket itself.
      Ticket({id, {"version", Ref(4)}}),
      Ticket({id, {"version", Ref(-1)}}),
      Ticket({id, {"version", Ref(1L << 32)}}),
      Ticket({id, {"version", "<integer>1</integer>"}}),
      Ticket({id, {"xcpath", Text("relative")}}),
      Ticket({id, {"tag-key", Text(std::string(4097, 'k'))}}),
  };
  for (const std::string& damaged : kDamaged) {
    // Position 99 doesn't exist. This reference stands before the sound one, to show that the
    // parser goes on after it.
    const auto tickets = ParseTicketStore(
        Store(Ref(2) + Ref(99) + Ref(3), damaged + Ticket({{"productid", Text("sound")}})));
    ASSERT_TRUE(tickets) << damaged;
    ASSERT_EQ(tickets->size(), 1u) << damaged;
    EXPECT_EQ(tickets->front().app_id, "sound");
  }
}

TEST(TicketStoreTest, RefusesWhatIsNoStore) {
  std::string too_many;
  // The limit applies to references, not to objects: all 1001 lead to the same ticket.
  for (int i = 0; i < 1001; ++i) too_many += Ref(2);
  const std::string kStores[] = {
      "",
      "<plist><array/></plist>",
      "<plist><dict/></plist>",
      Store("", "", /*root=*/0),
      Store("", "", /*root=*/2),
      Store("", Ticket({}), /*root=*/2),
      Store(too_many, Ticket({{"productid", Text("a")}})),
  };
  for (const std::string& store : kStores)
    EXPECT_FALSE(ParseTicketStore(store)) << store.substr(0, 300);
  // A store without tickets is still a store, so the result is an empty list instead of
  // std::nullopt.
  EXPECT_TRUE(ParseTicketStore(Store("", "")).value().empty());
}

TEST(TicketStoreTest, SurvivesMutation) {
  const std::string sound = FullStore();
  // These bytes can alter positions, make them negative, or break tags and paths.
  constexpr std::string_view kBytes = "0123456789-/.<a";
  // The fixed seed makes each run try the same mutations, so a failure can be reproduced.
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    std::string store = sound;
    store[random() % store.size()] = kBytes[random() % kBytes.size()];
    for (const auto& ticket : ParseTicketStore(store).value_or(std::vector<RegistrationRequest>()))
      ASSERT_TRUE(IsValidAppId(ticket.app_id)) << store;
  }
}

class LegacyTest : public testing::Test, public TestMachine {
 protected:
  static base::FilePath Library(std::string_view name) {
    return GetLibraryDirectory(scope())->Append(name);
  }

  // Returns the IDs of the registered applications, followed by "failed" if the migration returned
  // false.
  static std::string Migrate() {
    std::string ids;
    const auto add = [](std::string* ids, const RegistrationRequest& app) {
      *ids += app.app_id + " ";
    };
    // `add` may keep a pointer to the local `ids`, because all registrations happen before the
    // call returns.
    const bool is_read = MigrateLegacyUpdaters(scope(), base::BindRepeating(add, &ids));
    return is_read ? ids : ids + "failed";
  }

  const base::FilePath store_ = Library("Tarvel/TarvelBrowserUpdate/Vordell.ticketstore");
  const base::FilePath shim_ = Library("Tarvel/TarvelBrowserUpdate/TarvelBrowserUpdate.bundle");
  const base::FilePath job_ = Library("LaunchAgents/com.tarvel.Vordell.agent.plist");
};

TEST_F(LegacyTest, MigratesWhatIsSoundAndFailsOnlyWithoutAccess) {
  EXPECT_EQ(Migrate(), "");
  Put(store_, FullStore());
  EXPECT_EQ(Migrate(), "notes mail ");
  // The text ends in the middle, so it can't be parsed. A damaged store doesn't count as a
  // failure, since trying again wouldn't help.
  Put(store_, FullStore().substr(0, 300));
  EXPECT_EQ(Migrate(), "");
  ASSERT_TRUE(base::DeleteFile(store_));
  // Opening a FIFO for reading normally waits for a writer, so this would hang if the store
  // weren't required to be a regular file.
  ASSERT_EQ(mkfifo(store_.value().c_str(), 0644), 0);
  EXPECT_EQ(Migrate(), "");
  // A link to itself fails with ELOOP, even for root, whom missing permissions wouldn't stop.
  ASSERT_TRUE(base::DeleteFile(store_) && base::CreateSymbolicLink(store_, store_));
  EXPECT_EQ(Migrate(), "failed");
}

TEST_F(LegacyTest, RootBelievesNoStoreThatOthersCouldWrite) {
  if (!IsRoot()) GTEST_SKIP() << "Only root serves the System scope";
  Put(store_, FullStore(), 0666);
  EXPECT_EQ(Migrate(), "");
  Put(store_, FullStore());
  ASSERT_EQ(chown(store_.value().c_str(), 65534, 0), 0);
  EXPECT_EQ(Migrate(), "");
}

TEST_F(LegacyTest, ShimsReplaceTheLegacyUpdaterAndFollowCurrent) {
  // This makes the bundle a real folder, which the installation must replace by a link.
  Put(*GetVordellAdminPath(scope()), "legacy");
  const base::FilePath precious = Put(Path("precious"), "kept");
  // The job file is a link to `precious`. Emptying it in place would destroy the content of
  // `precious`.
  ASSERT_TRUE(base::CreateDirectory(job_.DirName()) && base::CreateSymbolicLink(precious, job_));
  Put(store_, "tickets");

  for (const std::string version : {"9.0", "10.0"}) {
    Put(InstallPath(version + "/TarvelBrowserUpdater.app/Contents/Helpers/"
                              "TarvelBrowserUpdate.bundle/Contents/Helpers/vdadmin"),
        version);
    ASSERT_TRUE(base::DeleteFile(InstallPath("Current")) &&
                base::CreateSymbolicLink(base::FilePath(version), InstallPath("Current")));
    // The shims are installed only in the first round. In the second, only "Current" changes, and
    // `vdadmin` must still lead to version 10.0.
    if (version == "9.0") InstallLegacyShims(scope());
    EXPECT_EQ(Read(*GetVordellAdminPath(scope())), version);
  }
  EXPECT_EQ(Read(precious), "kept");
  for (const base::FilePath& job : {job_, Library("LaunchDaemons/com.tarvel.Vordell.daemon.plist"),
                                    Library("LaunchAgents/com.tarvel.Vordell.xpcservice.plist")})
    EXPECT_EQ(base::GetFileSize(job), 0) << job;

  // Simulates what is left if a process is killed while it replaces the symbolic link to the shims.
  ASSERT_TRUE(base::CreateSymbolicLink(
      precious, shim_.DirName().Append(".TarvelBrowserUpdate.bundle.spare")));
  RemoveLegacyShims(scope());
  EXPECT_TRUE(base::IsDirectoryEmpty(job_.DirName()));
  EXPECT_EQ(Read(store_), "tickets");
  ASSERT_TRUE(base::DeleteFile(store_));
  // With the store gone, a remaining entry could only be the link to the shims or its spare.
  EXPECT_TRUE(base::IsDirectoryEmpty(shim_.DirName()));
}

}  // namespace
}  // namespace updater
