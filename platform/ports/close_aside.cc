/*
 * Closes handles on separate threads, so that a close that blocks doesn't normally hold up the
 * caller. Jobs go through one locked queue to at most 256 detached threads, which retire when it
 * is empty. While a thread closes handles, a timer keeps interrupting it, and the job's callback
 * runs afterwards on the same thread.
 */
#include "platform/ports/close_aside.h"

#include <pthread.h>
#include <signal.h>
#include <time.h>
#include <unistd.h>

#include <deque>
#include <optional>
#include <utility>

#include "base/core/lock.h"

namespace platform {
namespace {

constexpr int kMaxThreads = 256;

// A socket stops lingering when a signal comes. While this object lives, its thread gets one every
// few milliseconds.
class ScopedImpatience {
 public:
  ScopedImpatience() {
    // Nothing else uses this signal, and by default it is ignored.
    struct sigaction wake_up = {};
    // The handler does nothing but must exist, because an ignored signal wouldn't interrupt a
    // wait.
    wake_up.sa_handler = [](int) {};
    wake_up.sa_flags = SA_RESTART;
    sigaction(SIGURG, &wake_up, nullptr);
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGURG);
    // A thread inherits the signal mask of its creator, which may block the signal.
    pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);

    sigevent event = {};
    event.sigev_notify = SIGEV_THREAD_ID;
    event.sigev_signo = SIGURG;
    event._sigev_un._tid = gettid();
    timer_t timer;
    if (timer_create(CLOCK_MONOTONIC, &event, &timer) != 0) return;
    timer_ = timer;
    constexpr timespec kPatience = {.tv_nsec = 10'000'000};
    // Repeats, because one job can contain several sockets that linger one after the other.
    constexpr itimerspec kAgainAndAgain = {.it_interval = kPatience, .it_value = kPatience};
    timer_settime(timer, 0, &kAgainAndAgain, nullptr);
  }
  ScopedImpatience(const ScopedImpatience&) = delete;
  ScopedImpatience& operator=(const ScopedImpatience&) = delete;
  ~ScopedImpatience() {
    if (timer_) timer_delete(*timer_);
  }

 private:
  std::optional<timer_t> timer_;
};

struct Job {
  std::vector<MachHandle> handles;
  std::function<void()> on_closed;
};

// Starts a thread for each job, since any job may get stuck. Threads end when no job is left.
class Closer {
 public:
  static Closer& Get() {
    static auto& closer = *new Closer;
    return closer;
  }

  void Add(Job job) {
    {
      const base::AutoLock lock(lock_);
      jobs_.push_back(std::move(job));
      // At the limit, the job just waits in the queue. Threads retire under the same lock and only
      // when the queue is empty, so one of them will take it.
      if (threads_ == kMaxThreads) return;
      ++threads_;
    }
    pthread_t thread;
    if (pthread_create(&thread, nullptr, &Work, this) == 0) {
      pthread_detach(thread);
    } else {
      // Without a new thread, the caller does the work itself and may block.
      Work(this);
    }
  }

  bool IsBackedUp() {
    const base::AutoLock lock(lock_);
    return threads_ == kMaxThreads;
  }

 private:
  static void* Work(void* closer) {
    while (std::optional<Job> job = static_cast<Closer*>(closer)->TakeJobOrRetire()) {
      {
        const ScopedImpatience impatience;
        job->handles.clear();
      }
      if (job->on_closed) job->on_closed();
    }
    return nullptr;
  }

  std::optional<Job> TakeJobOrRetire() {
    const base::AutoLock lock(lock_);
    if (jobs_.empty()) {
      --threads_;
      return std::nullopt;
    }
    Job job = std::move(jobs_.front());
    jobs_.pop_front();
    return job;
  }

  base::Lock lock_;
  std::deque<Job> jobs_;
  int threads_ = 0;
};

}  // namespace

void CloseAside(std::vector<MachHandle> handles, std::function<void()> on_closed) {
  if (!handles.empty() || on_closed) Closer::Get().Add({std::move(handles), std::move(on_closed)});
}

void CloseAside(MachHandle handle) {
  std::vector<MachHandle> handles;
  handles.push_back(std::move(handle));
  CloseAside(std::move(handles));
}

bool IsClosingBackedUp() { return Closer::Get().IsBackedUp(); }

}  // namespace platform
