#include "platform/ports/untrusted_peer_port.h"

#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <functional>
#include <future>
#include <iterator>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "base/core/descriptor_table.h"
#include "base/core/lock.h"
#include "base/core/time_ticks.h"
#include "platform/ports/message_port.h"
#include "platform/ports/packet.h"
#include "platform/ports/port_socket.h"

namespace platform {
namespace {

// The arguments of `RunWithOwnDescriptors`, which runs `work` on a thread with its own table of
// descriptors. This table contains copies of `kept`. `has_left` tells the starting thread whether
// the table could be created.
struct ThreadTask {
  std::vector<int> kept;
  std::function<void()> work;
  std::promise<bool> has_left = {};
};

// The main function of a thread with its own table of descriptors. cmake/thread_sanitizer.cc refers
// to this function by its name.
void* RunWithOwnDescriptors(void* argument) {
  const std::unique_ptr<ThreadTask> task(static_cast<ThreadTask*>(argument));
  const bool has_left = base::LeaveDescriptorTable(task->kept);
  task->has_left.set_value(has_left);
  if (has_left) task->work();
  return nullptr;
}

// Starts a thread with its own table of descriptors, and waits until the table contains copies of
// `kept`. `work` runs on the thread and owns these copies. Returns false if the thread or its table
// can't be created.
bool StartThreadWithOwnTable(std::vector<int> kept, std::function<void()> work) {
  std::unique_ptr<ThreadTask> task(new ThreadTask{std::move(kept), std::move(work)});
  std::future<bool> has_left = task->has_left.get_future();
  pthread_t thread;
  if (pthread_create(&thread, nullptr, &RunWithOwnDescriptors, task.get()) != 0) return false;
  (void)task.release();
  pthread_detach(thread);
  return has_left.get();
}

// The threads that received messages from untrusted users and are now ending. When such a thread
// ends, the kernel closes the files that the user has sent to it, which can block for ever. The
// entries of each user are sorted by the time at which the thread began to end.
class Closings {
 public:
  static Closings& Get() {
    static auto& closings = *new Closings;
    return closings;
  }

  // Records that the calling thread begins to end now, and has received messages from `user`. The
  // thread must end right after this call.
  void Begin(uid_t user) {
    const base::AutoLock lock(lock_);
    ForgetWhatHasEnded();
    begun_.emplace(user, Closing{gettid(), base::TimeTicks::Now()});
  }

  bool AreHeldUpBy(uid_t user) {
    const base::AutoLock lock(lock_);
    ForgetWhatHasEnded();
    const auto [first, last] = begun_.equal_range(user);
    return begun_.size() >= kMostTogether || std::distance(first, last) >= kMostOfOneUser ||
           (first != last && base::TimeTicks::Now() - first->second.begin > kMaxClosingTime);
  }

 private:
  struct Closing {
    pid_t thread;
    base::TimeTicks begin;
  };

  // The time that a thread may take to end, counted from `Closing::begin`. While a thread takes
  // longer, the user whose messages it received can't open new connections. Usually a thread ends
  // at once, but it may take a while on a busy machine.
  static constexpr base::TimeDelta kMaxClosingTime = base::Seconds(3);
  static constexpr int kMostOfOneUser = 64;
  static constexpr size_t kMostTogether = 256;

  void ForgetWhatHasEnded() {
    std::erase_if(begun_, [](const auto& closing) {
      return tgkill(getpid(), closing.second.thread, 0) != 0;
    });
  }

  base::Lock lock_;
  std::multimap<uid_t, Closing> begun_;
};

// Waits for the client's next message and passes it on through `to`, without the handles that
// aren't memory files. Returns false if the port has to be closed, for example because such a
// handle was left out, or because another process has sent the message. In that case, `packet`
// contains the descriptors of the last message.
bool PassOn(const base::ScopedMachReceiveRight& from, const base::ScopedMachSendRight& to,
            const AuditToken& caller, Packet* packet) {
  pollfd ends[] = {{from.get(), POLLIN, 0}, {to.get(), 0, 0}};
  if (TEMP_FAILURE_RETRY(poll(ends, std::size(ends), -1)) < 0 || ends[1].revents) return false;
  uint8_t bytes[kMaxPacketBytes];
  iovec data = {bytes, sizeof(bytes)};
  *packet = {};
  if (ReceivePacket(from.get(), {&data, 1}, base::TimeDelta(), packet) != MachResult::kSuccess ||
      !packet->has_sender || packet->sender != caller) {
    return false;
  }
  std::vector<int> memory;
  for (const base::ScopedFD& descriptor : packet->descriptors)
    if (IsMemoryFile(descriptor.get())) memory.push_back(descriptor.get());
  data.iov_len = packet->size;
  return SendPacket(to.get(), {&data, 1}, memory, std::nullopt, base::TimeDelta::Max()) ==
             MachResult::kSuccess &&
         memory.size() == packet->descriptors.size();
}

// Runs on a thread with its own table of descriptors. Creates the port to which the client sends,
// and passes the client's messages on to the process's other threads. The first message to them
// contains the send right for the client. The port is created here, so that its receive right is
// never in the table that the other threads share.
void ServeCaller(const AuditToken& caller, base::ScopedMachSendRight to_process) {
  base::ScopedMachReceiveRight from_caller;
  base::ScopedMachSendRight for_caller;
  if (!CreateMachPort(&from_caller, &for_caller)) return;
  MachHandle right = std::move(for_caller);
  if (SendMachMessage(to_process, 0, {}, {&right, 1}) != MachResult::kSuccess) return;

  Packet packet;
  while (PassOn(from_caller, to_process, caller, &packet)) {
  }
  to_process.reset();
  // Don't close the remaining descriptors here, since this thread could block for ever and keep the
  // process's memory in use. The kernel closes them when the thread ends, and by then the thread
  // has released the memory.
  for (base::ScopedFD& descriptor : packet.descriptors) (void)descriptor.release();
  (void)from_caller.release();
  Closings::Get().Begin(caller.effective_uid());
}

}  // namespace

bool CreateMachPortForUntrustedPeer(const base::ScopedMachSendRight& caller,
                                    base::ScopedMachReceiveRight* receive,
                                    base::ScopedMachSendRight* send) {
  base::ScopedMachReceiveRight from_thread;
  base::ScopedMachSendRight for_thread;
  if (!CreateMachPort(&from_thread, &for_thread)) return false;
  if (!StartThreadWithOwnTable({for_thread.get()},
                               [who = GetPeer(caller.get()), to = for_thread.get()] {
                                 ServeCaller(who, base::ScopedMachSendRight(to));
                               })) {
    return false;
  }
  for_thread.reset();
  MachMessage first;
  if (ReceiveMachMessage(from_thread, &first) != MachResult::kSuccess) return false;
  *receive = std::move(from_thread);
  *send = std::get<base::ScopedMachSendRight>(std::move(first.handles.at(0)));
  return true;
}

bool IsUntrustedUser(uid_t user) { return user != 0 && user != geteuid(); }

bool HoldsUpClosing(uid_t untrusted_peer) { return Closings::Get().AreHeldUpBy(untrusted_peer); }

void CloseOnOwnThread(base::ScopedFD socket) {
  // Sockets are collected in `waiting`. When there are this many, a new thread closes all of them.
  // Until then, the kernel keeps everything that was sent to them.
  constexpr size_t kSocketsPerThread = 64;
  // A new child process, and a new thread with its own table of descriptors, begin with copies of
  // all descriptors of this process, and close them a moment later. If one of them closed the last
  // copy of a socket, it could block for ever. So the closing thread waits for some seconds, until
  // these copies are gone.
  constexpr unsigned kSecondsForCopies = 3;
  static constinit base::Lock lock;
  static auto& waiting = *new std::vector<base::ScopedFD>;
  const base::AutoLock hold(lock);
  waiting.push_back(std::move(socket));
  if (waiting.size() < kSocketsPerThread) return;
  std::vector<int> descriptors;
  for (const base::ScopedFD& each : waiting) descriptors.push_back(each.get());
  // The new thread has its own table of file descriptors, with copies of the sockets. It only
  // waits. When it ends, the kernel closes the sockets in this table. If that blocks, it blocks no
  // other thread.
  if (StartThreadWithOwnTable(std::move(descriptors), [] { sleep(kSecondsForCopies); }))
    waiting.clear();
}

}  // namespace platform
