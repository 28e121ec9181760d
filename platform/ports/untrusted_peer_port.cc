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

// For a thread that leaves the process's table and keeps these descriptors.
struct ThreadTask {
  std::vector<int> kept;
  std::function<void()> work;
  std::promise<bool> has_left = {};
};

void* DoWorkApart(void* argument) {
  const std::unique_ptr<ThreadTask> task(static_cast<ThreadTask*>(argument));
  const bool has_left = base::LeaveDescriptorTable(task->kept);
  task->has_left.set_value(has_left);
  if (has_left) task->work();
  return nullptr;
}

// Returns when the thread has copies of the descriptors, which it must close itself. False if it
// can't be had.
bool StartThreadWithOwnTable(std::vector<int> kept, std::function<void()> work) {
  std::unique_ptr<ThreadTask> task(new ThreadTask{std::move(kept), std::move(work)});
  std::future<bool> has_left = task->has_left.get_future();
  pthread_t thread;
  if (pthread_create(&thread, nullptr, &DoWorkApart, task.get()) != 0) return false;
  (void)task.release();
  pthread_detach(thread);
  return has_left.get();
}

// The threads that end to close what an untrusted peer has sent, each with the time when that
// began. A user's oldest comes first.
class Closings {
 public:
  static Closings& Get() {
    static auto& closings = *new Closings;
    return closings;
  }

  // The calling thread is about to end.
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

  // Usually it takes no time, but the machine may be busy.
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

// Passes the next message on, without what could be stuck. False if that was the last one.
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

// Makes the port here, so that the process's table never has its receiving end. The first message
// to the process is the right for the caller.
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
  // The end of the thread closes the rest. By then it has let go of the process's memory, which a
  // call that never returns would keep.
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
  // Until they are so many, each keeps all that it was sent.
  constexpr size_t kSocketsPerThread = 64;
  // Threads and processes that are just being started have copies of this table for a moment. They
  // must not be left with the last ones.
  constexpr unsigned kSecondsForCopies = 3;
  static constinit base::Lock lock;
  static auto& waiting = *new std::vector<base::ScopedFD>;
  const base::AutoLock hold(lock);
  waiting.push_back(std::move(socket));
  if (waiting.size() < kSocketsPerThread) return;
  std::vector<int> descriptors;
  for (const base::ScopedFD& each : waiting) descriptors.push_back(each.get());
  // The end of the thread closes them.
  if (StartThreadWithOwnTable(std::move(descriptors), [] { sleep(kSecondsForCopies); }))
    waiting.clear();
}

}  // namespace platform
