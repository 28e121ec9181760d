/*
 * Descriptors that would block whoever closes them are handed to `CloseAside` directly, or left
 * unreceived in a named port by `CallAndLeave`, and the test then has to get past them. The port
 * tests check in a name, leave such a socket there, and then release the name or accept the
 * caller. The last test occupies the closing threads with callbacks instead, to see calls refused
 * and later taken again.
 */
#include "platform/ports/close_aside.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>
#include <latch>
#include <memory>

#include "platform/ports/bootstrap.h"
#include "testing/lingering_socket.h"

// Most of these tests fail by never ending.
namespace platform {
namespace {

// A name as older systems have it, which can't refuse descriptors.
base::ScopedMachReceiveRight CheckInDefenceless(const char* name) {
  base::ScopedMachReceiveRight port;
  EXPECT_EQ(BootstrapCheckIn(name, &port), BootstrapResult::kSuccess);
  constexpr int kPassRights = 83, kOn = 1;
  (void)setsockopt(port.get(), SOL_SOCKET, kPassRights, &kOn, sizeof(kOn));
  return port;
}

// A failed ASSERT leaves only this function, so the calling test goes on and can still restore its
// user.
void CallAndLeave(const char* name, base::ScopedFD socket) {
  base::ScopedMachReceiveRight answers;
  ASSERT_EQ(BootstrapLookUp(name, &answers), BootstrapResult::kSuccess);
  MachHandle handles[] = {std::move(socket)};
  // The looked-up socket also carries the call. The temporary send right closes it after sending,
  // so the caller is gone while its message stays queued.
  ASSERT_EQ(SendMachMessage(base::ScopedMachSendRight(answers.release()), 0, {}, handles),
            MachResult::kSuccess);
}

TEST(CloseAsideTest, DoesNotPutUpWithLingering) {
  testing::LingeringSocket first, second;
  std::vector<MachHandle> handles;
  handles.push_back(std::move(first.socket));
  handles.push_back(std::move(second.socket));
  // Shared, because `std::function` needs a copyable callable and a promise can only be moved.
  const auto closed = std::make_shared<std::promise<pid_t>>();
  CloseAside(std::move(handles), [closed] { closed->set_value(gettid()); });
  EXPECT_NE(closed->get_future().get(), gettid());
}

TEST(CloseAsideTest, ANameIsReleasedAtOnceWhateverItsCallersLeft) {
  testing::LingeringSocket trap;
  base::ScopedMachReceiveRight port = CheckInDefenceless("released");
  CallAndLeave("released", std::move(trap.socket));
  BootstrapRelease(std::move(port));
  EXPECT_EQ(BootstrapCheckIn("released", &port), BootstrapResult::kSuccess);
}

TEST(CloseAsideTest, AStrangerIsDroppedAtOnceWhateverHeLeft) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be several users";
  testing::LingeringSocket trap;
  const base::ScopedMachReceiveRight port = CheckInDefenceless("called");
  // Only the effective user changes. The real one stays root, which permits the way back below.
  ASSERT_EQ(seteuid(65534), 0);
  CallAndLeave("called", std::move(trap.socket));
  ASSERT_EQ(seteuid(0), 0);
  BootstrapClient client;
  ASSERT_EQ(BootstrapAccept(port, &client), MachResult::kSuccess);
  EXPECT_EQ(client.identity.effective_uid(), 65534u);
}

TEST(CloseAsideTest, NoCallIsTakenWhileAllThreadsAreStuck) {
  base::ScopedMachReceiveRight port, answers;
  ASSERT_EQ(BootstrapCheckIn("busy", &port), BootstrapResult::kSuccess);
  ASSERT_EQ(BootstrapLookUp("busy", &answers), BootstrapResult::kSuccess);
  // With 256 threads, 256 callbacks block and the other 44 wait for a thread.
  constexpr int kMoreThanThreads = 300;
  const auto go_on = std::make_shared<std::latch>(1);
  const auto done = std::make_shared<std::latch>(kMoreThanThreads);
  for (int i = 0; i < kMoreThanThreads; ++i) {
    CloseAside({}, [go_on, done] {
      go_on->wait();
      done->count_down();
    });
  }
  BootstrapClient client;
  EXPECT_EQ(BootstrapAccept(port, &client), static_cast<MachResult>(ENOBUFS));

  go_on->count_down();
  // The last callback has counted down, but its thread may not be free yet, hence the polling.
  done->wait();
  while (IsClosingBackedUp()) usleep(1000);
  EXPECT_EQ(BootstrapAccept(port, &client), MachResult::kSuccess);
}

}  // namespace
}  // namespace platform
