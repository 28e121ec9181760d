/*
 * Starts, fences, flushes and shuts down the pool, while the groups, the single-thread workers and
 * the shutdown tracker belong to a `TaskRouter`. Posted tasks go straight to the router. A change
 * of fences or the start of shutdown first sets a policy in the tracker and then wakes the groups
 * and workers, so that they look at it again. Flushing has no event to wait for and polls instead.
 */
#include "base/scheduler/thread_pool/thread_pool_impl.h"

#include <algorithm>
#include <utility>

#include "base/diagnostics/check_error.h"
#include "base/diagnostics/command_line.h"
#include "base/functional/bind.h"
#include "base/scheduler/thread_pool/keep_frame.h"
#include "base/scheduler/thread_pool/pooled_sequenced_task_runner.h"

namespace base {
namespace {

constexpr size_t kMaxBestEffortTasks = 2;
constexpr TimeDelta kFlushPollPeriod = Milliseconds(1);

}  // namespace

void ThreadPoolInstance::Create(std::string_view name) {
  Set(std::make_unique<ThreadPoolImpl>(std::string(name)));
}

void ThreadPoolImpl::ServiceThread::Run(RunLoop* run_loop) {
  Thread::Run(run_loop);
  // Because a call follows `Thread::Run`, that one can't become a tail call, and the frame of this
  // function stays on the stack while the thread runs.
  KeepFrame(0);
}

ThreadPoolImpl::ThreadPoolImpl(const std::string& name)
    : router_(MakeRefCounted<TaskRouter>(name)) {
  const CommandLine* command_line = CommandLine::ForCurrentProcess();
  // Nothing in this class ends this fence. It counts on top of the fences of callers, so their
  // `EndBestEffortFence` calls don't lift it.
  if (command_line && command_line->HasSwitch("disable-best-effort-tasks")) BeginBestEffortFence();
}

ThreadPoolImpl::~ThreadPoolImpl() {
  Shutdown();
  // Task runners and jobs hold references to the router, so it can outlive the pool.
  router_->Close();
}

void ThreadPoolImpl::Start(const InitParams& params, WorkerThreadObserver* observer) {
  // The service thread has to run first, because the delayed tasks and each group receive its task
  // runner.
  CHECK_LOGGED(service_thread_.StartWithOptions({.message_pump_type = MessagePumpType::kIO}));
  const auto& service_runner = service_thread_.task_runner();
  router_->delayed_tasks().Start(service_runner);

  // With one foreground thread this is min(1, 2) = 1, with four it is 2. The background group uses
  // the same number as its whole limit.
  const size_t max_best_effort = std::min(params.max_foreground_threads, kMaxBestEffortTasks);
  const struct {
    ThreadType type;
    size_t max_tasks;
    size_t max_best_effort_tasks;
  } kLimits[] = {
      {ThreadType::kDefault, params.max_foreground_threads, max_best_effort},
      {ThreadType::kUtility, params.max_utility_threads, max_best_effort},
      {ThreadType::kPresentation, params.max_foreground_threads, 0},
      {ThreadType::kAudio, params.max_background_threads, 0},
      {ThreadType::kBackground, max_best_effort, max_best_effort},
  };
  for (const auto& [type, max_tasks, max_best_effort_tasks] : kLimits)
    if (const auto& group = router_->groups()[static_cast<size_t>(type)])
      group->Start({max_tasks, max_best_effort_tasks, params.suggested_reclaim_time, service_runner,
                    observer});
  router_->single_thread_workers().Start(observer);
  // Callbacks that were registered before the start are still waiting, because `PollAsyncFlushes`
  // only repeats itself once this flag is set. The call below gets them going.
  started_ = true;
  PollAsyncFlushes();
}

void ThreadPoolImpl::Shutdown() {
  // The destructor comes here again after an explicit `Shutdown` or `JoinForTesting`, and must
  // find nothing left to do.
  if (router_->tracker().HasShutdownStarted()) return;
  service_thread_.Stop();
  ShutdownBlocker until_groups_know = router_->tracker().StartShutdown();
  // Shutdown has started now, so this ignores all fences. Otherwise, `kBlockShutdown` tasks behind
  // a fence would keep shutdown waiting for ever.
  UpdateCanRunPolicy();
  for (const auto& group : router_->groups()) {
    if (!group) continue;
    group->OnShutdownStarted();
    if (!started_) group->Join();
  }
  for (const auto& worker : router_->single_thread_workers().workers()) worker->OnShutdownStarted();
  if (!started_) router_->single_thread_workers().Join();
  // The blocker is held until each group and worker has been told of the shutdown.
  until_groups_know.reset();
  // If the kernel has refused to start a worker thread, `AdjustMaxTasks` tries again. Usually the
  // service thread calls this function, but that thread has ended.
  while (!router_->tracker().CompleteShutdown(Seconds(1))) {
    for (const auto& group : router_->groups())
      if (group) group->AdjustMaxTasks();
  }
  // `IsFlushed` is true once shutdown is complete, so the callbacks that still wait run here, in
  // place of the service thread.
  PollAsyncFlushes();
}

bool ThreadPoolImpl::PostDelayedTask(const Location& from_here, const TaskTraits& traits,
                                     OnceClosure task, TimeDelta delay) {
  return router_->PostTask(PooledTask(MakePendingTask(from_here, std::move(task), delay), traits));
}

scoped_refptr<SequencedTaskRunner> ThreadPoolImpl::CreateSequencedTaskRunner(
    const TaskTraits& traits) {
  return MakeRefCounted<PooledSequencedTaskRunner>(traits, router_);
}

size_t ThreadPoolImpl::GetMaxConcurrentNonBlockedTasksDeprecated(const TaskTraits&) const {
  return router_->groups()[static_cast<size_t>(ThreadType::kDefault)]->initial_max_tasks();
}

void ThreadPoolImpl::BeginRestrictedTasks() {
  for (const auto& group : router_->groups())
    if (group) group->SetMaxTasks(group->type() == ThreadType::kDefault ? 2 : 1);
}

void ThreadPoolImpl::EndRestrictedTasks() {
  // Unlike fences, restrictions aren't counted: one call ends them, however often they were begun.
  for (const auto& group : router_->groups())
    if (group) group->SetMaxTasks(group->initial_max_tasks());
}

void ThreadPoolImpl::FlushForTesting() {
  // Asks about the least important type, so the answer is the same for both kinds of fence. Tasks
  // behind a fence would never end, so the fence is lifted for the flush and then restored from
  // the counts.
  const bool is_fenced = !router_->tracker().CanRunPriority(ThreadType::kBackground);
  if (is_fenced) ApplyCanRunPolicy(CanRunPolicy::kAll);
  while (!IsFlushed()) PlatformThread::Sleep(kFlushPollPeriod);
  if (is_fenced) UpdateCanRunPolicy();
}

void ThreadPoolImpl::FlushAsyncForTesting(OnceClosure done) {
  {
    const AutoLock hold(flush_lock_);
    flush_callbacks_.push_back(std::move(done));
  }
  // Called without the lock, because `PollAsyncFlushes` takes it too.
  PollAsyncFlushes();
}

void ThreadPoolImpl::JoinForTesting() {
  Shutdown();
  for (const auto& group : router_->groups())
    if (group) group->Join();
  router_->single_thread_workers().Join();
}

bool ThreadPoolImpl::IsFlushed() const {
  // Tasks that shutdown left behind mustn't hold up a flush.
  if (router_->tracker().IsShutdownComplete()) return true;
  const auto is_idle = [](const auto& threads) { return !threads || threads->IsIdleForTesting(); };
  // While this function looks at one group, a task of another group may post a new task to a group
  // that was already found idle. In that case, the number of posted tasks changes.
  const int32_t posted_tasks = router_->tracker().posted_tasks();
  return std::ranges::all_of(router_->groups(), is_idle) &&
         std::ranges::all_of(router_->single_thread_workers().workers(), is_idle) &&
         router_->tracker().posted_tasks() == posted_tasks;
}

// Checks again and again whether all tasks have ended. This is slow, but only tests use it. A
// counter of unfinished tasks would slow down real programs, because all threads would write to it.
void ThreadPoolImpl::PollAsyncFlushes() {
  std::vector<OnceClosure> due;
  {
    const AutoLock hold(flush_lock_);
    if (flush_callbacks_.empty()) return;
    if (IsFlushed()) due.swap(flush_callbacks_);
  }
  // Before the start, nobody polls, and the callbacks wait for `Start` or `Shutdown`. `Unretained`
  // is enough, because `Shutdown` stops the service thread before the pool is gone.
  if (due.empty() && started_) {
    service_thread_.task_runner()->PostDelayedTask(
        FROM_HERE, BindOnce(&ThreadPoolImpl::PollAsyncFlushes, Unretained(this)), kFlushPollPeriod);
  }
  // Runs without the lock, so that a callback may ask for another flush.
  for (OnceClosure& done : due) std::move(done).Run();
}

// Fences nest, and the counts have no lock, so two threads mustn't change them at the same time.
void ThreadPoolImpl::ChangeFences(int* fences, int change) {
  *fences += change;
  UpdateCanRunPolicy();
}

void ThreadPoolImpl::UpdateCanRunPolicy() {
  CanRunPolicy policy = CanRunPolicy::kAll;
  if (!router_->tracker().HasShutdownStarted()) {
    if (best_effort_fences_ > 0) policy = CanRunPolicy::kAllButBestEffort;
    // Checked last, so that `kNone` wins if both kinds of fence are up.
    if (fences_ > 0) policy = CanRunPolicy::kNone;
  }
  ApplyCanRunPolicy(policy);
}

void ThreadPoolImpl::ApplyCanRunPolicy(CanRunPolicy policy) {
  // The policy must be set before anyone is woken. A worker that looked too early would see the
  // old one and sleep on.
  router_->tracker().SetCanRunPolicy(policy);
  for (const auto& group : router_->groups())
    if (group) group->OnCanRunPolicyChanged();
  for (const auto& worker : router_->single_thread_workers().workers()) worker->WakeUp();
}

}  // namespace base
