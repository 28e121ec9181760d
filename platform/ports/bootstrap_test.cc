/*
 * Checks named ports against real sockets, with one process usually playing both server and
 * client. The first tests work in the current user's own directories, where unique names keep them
 * apart. Tests about killed owners start real child processes, and tests about several users run
 * in a forked child with its own /run. `IsFree` and `LeadsTo` are built on check-in, look-up and
 * accept, so calling them publishes a name or uses up a waiting client.
 */
#include "platform/ports/bootstrap.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sched.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/core/check.h"
#include "platform/ports/message_port.h"
#include "testing/child.h"

namespace platform {
namespace {

// The process ID separates test processes that run at the same time, and the counter separates
// calls within one. In process 812, the first two names are test.ports.812.1 and test.ports.812.2.
// The counter isn't synchronized, so call this from one thread at a time.
std::string UniqueName() {
  static int count = 0;
  return "test.ports." + std::to_string(getpid()) + "." + std::to_string(++count);
}

// Finds out by taking the name. The local right is closed on return, so a free name is free again
// afterwards. If the name is in use, this takes at least 50 ms, because `BootstrapCheckIn` keeps
// trying.
bool IsFree(const std::string& name) {
  base::ScopedMachReceiveRight port;
  return BootstrapCheckIn(name, &port) == BootstrapResult::kSuccess;
}

// Connects to the port with this name. Returns true if the connection arrives at `port`, and an
// answer from `port` arrives at the client.
bool LeadsTo(const std::string& name, const base::ScopedMachReceiveRight& port) {
  base::ScopedMachReceiveRight answers;
  BootstrapClient client;
  MachMessage answer;
  // One thread can play both sides because the look-up returns before the server accepts. No other
  // client may be waiting at `port`, or `BootstrapAccept` would take that one first.
  return BootstrapLookUp(name, &answers) == BootstrapResult::kSuccess &&
         BootstrapAccept(port, &client) == MachResult::kSuccess &&
         client.identity == AuditToken(getpid(), geteuid(), getegid()) &&
         SendMachMessage(client.answer_to, 1, {}) == MachResult::kSuccess &&
         ReceiveMachMessage(answers, &answer) == MachResult::kSuccess;
}

TEST(BootstrapTest, NameLeadsToItsPortUntilTheRightGoes) {
  const std::string name = UniqueName();
  base::ScopedMachReceiveRight answers;
  EXPECT_EQ(BootstrapLookUp(name, &answers), BootstrapResult::kUnknownName);
  base::ScopedMachReceiveRight port, second;
  ASSERT_EQ(BootstrapCheckIn(name, &port), BootstrapResult::kSuccess);
  EXPECT_EQ(BootstrapCheckIn(name, &second), BootstrapResult::kNameInUse);
  BootstrapClient client;
  // The failed check-in above has probed this port's socket. The probe must not show up as a
  // client.
  EXPECT_EQ(BootstrapAccept(port, &client), MachResult::kTimedOut);
  EXPECT_TRUE(LeadsTo(name, port));

  port.reset();
  // The socket's file still exists here, but connecting to it is refused, which counts as an
  // unknown name. The check-in in `IsFree` then deletes the file.
  EXPECT_EQ(BootstrapLookUp(name, &answers), BootstrapResult::kUnknownName);
  EXPECT_TRUE(IsFree(name));
}

// When a process starts a child process, the child has a copy of the receive right for a moment.
// The thread in this test imitates such a child.
TEST(BootstrapTest, NameIsFreeThoughACopyOfTheRightLivesForAMoment) {
  const std::string name = UniqueName();
  base::ScopedMachReceiveRight port;
  ASSERT_EQ(BootstrapCheckIn(name, &port), BootstrapResult::kSuccess);
  // The duplicate refers to the same listening socket, so the name stays in use until both
  // descriptors are closed. One millisecond is well within the 50 ms for which a check-in tries
  // again.
  std::thread child([copy = base::ScopedFD(dup(port.get()))]() mutable {
    usleep(1000);
    copy.reset();
  });
  port.reset();
  EXPECT_TRUE(IsFree(name));
  child.join();
}

TEST(BootstrapTest, AnswersEndWhenTheOwnerHangsUpOrDies) {
  const std::string name = UniqueName();
  base::ScopedMachReceiveRight port;
  ASSERT_EQ(BootstrapCheckIn(name, &port), BootstrapResult::kSuccess);
  base::ScopedMachReceiveRight taken, waiting;
  ASSERT_EQ(BootstrapLookUp(name, &taken), BootstrapResult::kSuccess);
  ASSERT_EQ(BootstrapLookUp(name, &waiting), BootstrapResult::kSuccess);
  BootstrapClient client;
  ASSERT_EQ(BootstrapAccept(port, &client), MachResult::kSuccess);
  MachMessage message;
  // Neither client has an answer yet, whether it was accepted or not, and both connections must
  // still count as alive.
  for (const auto* answers : {&taken, &waiting})
    EXPECT_EQ(ReceiveMachMessage(*answers, &message, base::TimeDelta()), MachResult::kTimedOut);
  client.answer_to.reset();
  EXPECT_EQ(ReceiveMachMessage(taken, &message), MachResult::kPeerGone);
  // This client was never accepted, so no right to answer it exists. Its connection ends with the
  // listening socket.
  port.reset();
  EXPECT_EQ(ReceiveMachMessage(waiting, &message), MachResult::kPeerGone);
}

TEST(BootstrapTest, CallersWhoSpeakFirstAreDropped) {
  const std::string name = UniqueName();
  base::ScopedMachReceiveRight port;
  ASSERT_EQ(BootstrapCheckIn(name, &port), BootstrapResult::kSuccess);
  // Size 0 sends an empty message. `recvmsg` returns 0 for it, just as for no message at all, so
  // only the message flags give this client away.
  for (const size_t size : {0, 1}) {
    base::ScopedMachReceiveRight answers;
    BootstrapClient client;
    ASSERT_EQ(BootstrapLookUp(name, &answers), BootstrapResult::kSuccess);
    ASSERT_EQ(send(answers.get(), "x", size, 0), static_cast<ssize_t>(size));
    EXPECT_EQ(BootstrapAccept(port, &client), MachResult::kTimedOut);
    EXPECT_TRUE(LeadsTo(name, port));
  }
}

TEST(BootstrapTest, LongNamesAndSlashesAreToldApart) {
  // Both names begin with the same 60 characters, so the readable parts of their file names are
  // equal and only the hashes differ. The 300 extra characters also make the names longer than a
  // file name may be.
  const std::string start = UniqueName() + std::string(300, 'x');
  base::ScopedMachReceiveRight port;
  ASSERT_EQ(BootstrapCheckIn(start + "/a", &port), BootstrapResult::kSuccess);
  EXPECT_TRUE(LeadsTo(start + "/a", port));
  EXPECT_TRUE(IsFree(start + "/b"));
}

TEST(BootstrapTest, NameMovesWithTheReceiveRight) {
  const std::string name = UniqueName();
  base::ScopedMachReceiveRight port, carrier;
  base::ScopedMachSendRight to_carrier;
  ASSERT_EQ(BootstrapCheckIn(name, &port), BootstrapResult::kSuccess);
  ASSERT_TRUE(CreateMachPort(&carrier, &to_carrier));
  MachHandle handles[] = {std::move(port)};
  ASSERT_EQ(SendMachMessage(to_carrier, 0, {}, handles), MachResult::kSuccess);
  // Nobody has received the message yet, but the name must stay taken while the right is on its
  // way.
  EXPECT_FALSE(IsFree(name));
  MachMessage message;
  ASSERT_EQ(ReceiveMachMessage(carrier, &message), MachResult::kSuccess);
  EXPECT_TRUE(LeadsTo(name, std::get<base::ScopedMachReceiveRight>(message.handles.at(0))));
  message.handles.clear();
  EXPECT_TRUE(IsFree(name));
}

TEST(BootstrapTest, ClientsWaitWhileTheOwnerIsBusy) {
  // Far more than the 128 clients that can wait at a port. So look-ups block in `connect` until
  // the loop below has accepted others, and none of them may fail.
  constexpr int kClients = 1000;
  const std::string name = UniqueName();
  base::ScopedMachReceiveRight port;
  ASSERT_EQ(BootstrapCheckIn(name, &port), BootstrapResult::kSuccess);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      std::vector<base::ScopedMachReceiveRight> answers(kClients / 4);
      for (base::ScopedMachReceiveRight& right : answers)
        EXPECT_EQ(BootstrapLookUp(name, &right), BootstrapResult::kSuccess);
      MachMessage message;
      for (const base::ScopedMachReceiveRight& right : answers)
        EXPECT_EQ(ReceiveMachMessage(right, &message), MachResult::kSuccess);
    });
  }
  for (int i = 0; i < kClients; ++i) {
    pollfd call = {port.get(), POLLIN, 0};
    ASSERT_EQ(poll(&call, 1, -1), 1);
    BootstrapClient client;
    ASSERT_EQ(BootstrapAccept(port, &client), MachResult::kSuccess);
    // The right to answer is closed at the end of each round, often before the client reads. The
    // answer must still arrive.
    EXPECT_EQ(SendMachMessage(client.answer_to, 1, {}), MachResult::kSuccess);
  }
  for (std::thread& thread : threads) thread.join();
}

// The descriptor numbers under which the child processes below find the rights that are passed to
// them.
constexpr int kReady = 3, kStay = 4;

// The message through `kReady` tells the test that this program is running. Then it waits for a
// message or for the end of all senders. Either may end it, so the result is ignored.
TEST_CHILD(StayUntilNobodySends) {
  if (SendMachMessage(base::ScopedMachSendRight(kReady), 0, {}) != MachResult::kSuccess) return 1;
  MachMessage message;
  (void)ReceiveMachMessage(base::ScopedMachReceiveRight(kStay), &message);
  return 0;
}

TEST_CHILD(HoldNameAndHaveChild) {
  base::ScopedMachReceiveRight port;
  if (BootstrapCheckIn(argv[0], &port) != BootstrapResult::kSuccess) return 1;
  // The new child gets only the two listed descriptors. Its copy of `port` disappears when it
  // executes its program, because the socket is close-on-exec.
  return testing::Child("StayUntilNobodySends", {}, {.fds = {{kReady, kReady}, {kStay, kStay}}})
      .Wait();
}

TEST(BootstrapTest, NameOfKilledHolderIsFreeAtOnceThoughItsChildLives) {
  const std::string name = UniqueName();
  base::ScopedMachReceiveRight ready, stay;
  base::ScopedMachSendRight send_ready, send_stay;
  ASSERT_TRUE(CreateMachPort(&ready, &send_ready));
  ASSERT_TRUE(CreateMachPort(&stay, &send_stay));
  testing::Child holder("HoldNameAndHaveChild", {name},
                        {.fds = {{send_ready.get(), kReady}, {stay.get(), kStay}}});
  // From now on only the child processes hold this right. Otherwise the last line of the test
  // would prove nothing about the grandchild.
  stay.reset();
  MachMessage message;
  // This message comes from the grandchild, so the holder has already checked in, and the
  // grandchild has already executed its own program.
  ASSERT_EQ(ReceiveMachMessage(ready, &message, base::Seconds(60)), MachResult::kSuccess);
  EXPECT_FALSE(IsFree(name));
  holder.Kill();
  holder.Wait();
  EXPECT_TRUE(IsFree(name));
  // The child of the killed process is still running, and receives this message.
  EXPECT_EQ(SendMachMessage(send_stay, 0, {}), MachResult::kSuccess);
}

// The only user in the /etc/passwd of `RunOnMachineOfItsOwn`.
constexpr uid_t kUser = 12345;

// Runs `body` in a child process that has its own /run and /etc/passwd. Returns false if this
// process isn't allowed to mount file systems.
bool RunOnMachineOfItsOwn(const std::function<void()>& body) {
  const pid_t child = fork();
  if (child == 0) {
    // Making all mounts private comes before the new mounts, so that these don't spread to the
    // real machine.
    if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, "") != 0 ||
        mount("tmpfs", "/run", "tmpfs", 0, "mode=755") != 0) {
      _exit(2);
    }
    CHECK(mkdir("/run/home", 0700) == 0 && chown("/run/home", kUser, kUser) == 0);
    // The temporary stream is destroyed at the end of this statement, so the file is completely
    // written before it is mounted over /etc/passwd.
    std::ofstream("/run/passwd") << "someone:x:" << kUser << ":" << kUser << "::/run/home:/bin/sh";
    CHECK(mount("/run/passwd", "/etc/passwd", "", MS_BIND, "") == 0);
    MoveNamesForTests("");
    body();
    _exit(testing::Test::HasFailure());
  }
  int status = 0;
  CHECK(waitpid(child, &status, 0) == child);
  // A wait status has the exit code in its second byte. Code 2, for forbidden mounts, gives 512. A
  // failure in `body` gives 256, and a crash gives a signal number, so both fail here.
  EXPECT_TRUE(status == 0 || status == 2 << 8);
  return status == 0;
}

// Creates what a login would create. Must run as root. Until then, /run/user is missing, so a
// check-in of the user can't create its directory there and uses the home directory.
void StartSession() {
  const std::string directory = "/run/user/" + std::to_string(kUser);
  ASSERT_EQ(mkdir("/run/user", 0755), 0);
  ASSERT_EQ(mkdir(directory.c_str(), 0700), 0);
  ASSERT_EQ(chown(directory.c_str(), kUser, kUser), 0);
}

TEST(BootstrapTest, UsersNamesComeFirstAndOnlyForThem) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be several users";
  const bool ran = RunOnMachineOfItsOwn([] {
    base::ScopedMachReceiveRight of_root, of_user, before_session;
    ASSERT_EQ(BootstrapCheckIn("shared", &of_root), BootstrapResult::kSuccess);
    // Changes only the effective user. The real user remains root, which allows the way back
    // below.
    ASSERT_EQ(seteuid(kUser), 0);
    EXPECT_TRUE(LeadsTo("shared", of_root));
    ASSERT_EQ(BootstrapCheckIn("shared", &of_user), BootstrapResult::kSuccess);
    EXPECT_TRUE(LeadsTo("shared", of_user));
    ASSERT_EQ(BootstrapCheckIn("before session", &before_session), BootstrapResult::kSuccess);

    ASSERT_EQ(seteuid(0), 0);
    EXPECT_TRUE(LeadsTo("shared", of_root));
    EXPECT_TRUE(IsFree("before session"));
    StartSession();

    ASSERT_EQ(seteuid(kUser), 0);
    // New names now go to /run/user/12345/tarvel, but a check-in still looks for the name in the
    // home directory too.
    EXPECT_FALSE(IsFree("before session"));
    EXPECT_TRUE(LeadsTo("before session", before_session));
    base::ScopedMachReceiveRight in_session;
    ASSERT_EQ(BootstrapCheckIn("in session", &in_session), BootstrapResult::kSuccess);
    EXPECT_TRUE(LeadsTo("in session", in_session));
  });
  if (!ran) GTEST_SKIP() << "mounting is forbidden here";
}

TEST(BootstrapTest, CheckInsTakeTurnsUnderALockThatNoOtherUserCanHold) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be several users";
  const bool ran = RunOnMachineOfItsOwn([] {
    ASSERT_TRUE(IsFree("first"));
    EXPECT_EQ(std::filesystem::status("/run/tarvel/lock").permissions(),
              std::filesystem::perms(0600));
    // `BootstrapCheckIn` must not delete subdirectories of /run/tarvel, because the updater keeps
    // its locks in one of them.
    ASSERT_EQ(mkdir("/run/tarvel/others", 0755), 0);
    // Opening the file again gives a lock owner of its own, so this lock conflicts with that of
    // `BootstrapCheckIn` even within one process.
    base::ScopedFD lock(open("/run/tarvel/lock", O_RDONLY));
    ASSERT_EQ(flock(lock.get(), LOCK_SH), 0);
    std::atomic<bool> checked_in = false;
    std::thread other([&] { checked_in = IsFree("second"); });
    // Longer than the 50 ms of repeated attempts, so a check-in that ignored the lock would have
    // finished by now.
    usleep(100'000);
    EXPECT_FALSE(checked_in);
    ASSERT_EQ(flock(lock.get(), LOCK_UN), 0);
    other.join();
    EXPECT_TRUE(checked_in);
    EXPECT_TRUE(std::filesystem::exists("/run/tarvel/others"));
  });
  if (!ran) GTEST_SKIP() << "mounting is forbidden here";
}

TEST(BootstrapTest, NamesBelowAnotherRootAreOthers) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be several users";
  const bool ran = RunOnMachineOfItsOwn([] {
    base::ScopedMachReceiveRight of_machine, of_tree, answers;
    ASSERT_EQ(BootstrapCheckIn("name", &of_machine), BootstrapResult::kSuccess);
    // A check-in creates only the last two directories of a path, here run/tarvel, so the new root
    // must exist.
    ASSERT_EQ(mkdir("/run/tree", 0755), 0);
    MoveNamesForTests("/run/tree");
    EXPECT_EQ(BootstrapLookUp("name", &answers), BootstrapResult::kUnknownName);
    ASSERT_EQ(BootstrapCheckIn("name", &of_tree), BootstrapResult::kSuccess);
    ASSERT_EQ(seteuid(kUser), 0);
    // The user has no directories below the new root, so the look-up goes on to root's names
    // there.
    EXPECT_TRUE(LeadsTo("name", of_tree));
  });
  if (!ran) GTEST_SKIP() << "mounting is forbidden here";
}

TEST(BootstrapTest, PlacesOfOthersAreRefused) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be several users";
  const bool ran = RunOnMachineOfItsOwn([] {
    ASSERT_EQ(mkdir("/run/tarvel", 0755), 0);
    ASSERT_EQ(chown("/run/tarvel", kUser, kUser), 0);
    base::ScopedMachReceiveRight port;
    // Root could open this directory in spite of its owner. The comparison of owners in `Open`
    // refuses it, and its error reaches the caller.
    EXPECT_EQ(BootstrapCheckIn("name", &port), static_cast<BootstrapResult>(EPERM));
  });
  if (!ran) GTEST_SKIP() << "mounting is forbidden here";
}

}  // namespace
}  // namespace platform
