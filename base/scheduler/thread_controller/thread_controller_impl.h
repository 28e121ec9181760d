#ifndef BASE_SCHEDULER_THREAD_CONTROLLER_THREAD_CONTROLLER_IMPL_H_
#define BASE_SCHEDULER_THREAD_CONTROLLER_THREAD_CONTROLLER_IMPL_H_

#include <memory>
#include <optional>

#include "base/core/lock.h"
#include "base/message_loop/message_pump.h"
#include "base/message_loop/run_loop.h"
#include "base/power_monitor/power_monitor.h"
#include "base/scheduler/sequence_manager/sequenced_task_source.h"
#include "base/scheduler/sequence_manager/thread_controller.h"
#include "base/scheduler/thread_controller/run_level_tracker.h"
#include "base/scheduler/thread_controller/work_deduplicator.h"
#include "base/task/task_annotator.h"
#include "base/threading/sequence_local_storage.h"

namespace base::sequence_manager {

// Runs the tasks of a sequence manager when the thread's message pump asks for work. Also runs the
// pump when a `RunLoop` is run on the thread.
class ThreadControllerImpl : public ThreadController,
                             public MessagePump::Delegate,
                             public RunLoop::Delegate {
 public:
  // If `records_lock_metrics` is true, the calling thread gets a `LockMetricsRecorder`.
  explicit ThreadControllerImpl(const TickClock* clock, bool is_main_thread = false,
                                bool records_lock_metrics = false);

  // ThreadController:
  void SetWorkBatchSize(int batch_size) override { work_batch_size_ = batch_size; }
  void WillQueueTask(PendingTask* task) override;
  void ScheduleWork() override;
  void ScheduleDelayedDoWork(LazyNow& lazy_now, std::optional<WakeUp> wake_up) override;
  void SetTaskSource(SequencedTaskSource* source) override { task_source_ = source; }
  void BindToCurrentThread(std::unique_ptr<MessagePump> pump) override;
  void SetTickClock(const TickClock* clock) override { clock_ = clock; }
  void AllowTasksInNativeNestedLoop(bool allowed) override;
  bool TaskExecutionAllowed() const override { return tasks_allowed_; }
  MessagePump* BoundPump() const override { return pump_.get(); }
  bool ShouldQuitWhenIdle() override;
  void SetDefaultTaskRunner(scoped_refptr<SingleThreadTaskRunner> runner) override;
  scoped_refptr<SingleThreadTaskRunner> DefaultTaskRunner() override;
  bool RunsTasksInCurrentSequence() override;
  void AddNestingObserver(RunLoop::NestingObserver* observer) override;
  void RemoveNestingObserver(RunLoop::NestingObserver* observer) override;

  // MessagePump::Delegate:
  NextWorkInfo DoWork() override;
  void DoIdleWork() override;
  void BeforeWait() override;
  bool MayQuitWhenIdle() override { return !quit_deadline_.is_max() || WillQuitWhenIdle(); }
  void BeginNativeWorkBeforeDoWork() override { in_native_work_ = true; }
  int RunDepth() override { return run_levels_.depth(); }
  void OnBeginWorkItem() override;
  void OnEndWorkItem(int run_level_depth) override;

  // RunLoop::Delegate:
  void Run(bool application_tasks_allowed, TimeDelta timeout) override;
  void Quit() override;
  void EnsureWorkScheduled() override { ScheduleWork(); }

 private:
  void RunTasks();
  void RunTask(const SequencedTaskSource::SelectedTask& selected);
  NextWorkInfo DescribeNextWork(std::optional<WakeUp> wake_up, LazyNow& lazy_now);
  void InstallCurrentDefault();

  raw_ptr<const TickClock> clock_;
  const bool is_main_thread_;
  raw_ptr<SequencedTaskSource> task_source_;
  // This member has a cache line of its own: each batch of tasks changes it, while every thread
  // that posts a task reads the members above.
  alignas(64) WorkDeduplicator work_deduplicator_;
  RunLevelTracker run_levels_;
  TaskAnnotator task_annotator_;

  int work_batch_size_ = 1;
  bool quit_pending_ = false;
  // The time at which the innermost `Run` times out.
  TimeTicks quit_deadline_ = TimeTicks::Max();
  // Whether tasks may run now. False while a task runs, except in nested loops that allow other
  // tasks.
  bool tasks_allowed_ = true;
  bool in_native_work_ = false;

  Lock default_task_runner_lock_;
  scoped_refptr<SingleThreadTaskRunner> default_task_runner_;

  // These members only have values while the controller is bound to a thread. They are destroyed
  // from the last to the first. So the values in `sequence_local_storage_` can still use the
  // default task runner in their destructors.
  std::optional<SingleThreadTaskRunner::CurrentDefaultHandle> current_default_;
  std::optional<SingleThreadTaskRunner::MainThreadDefaultHandle> main_thread_default_;
  ThreadPowerObserver power_observer_;
  SequenceLocalStorageMap sequence_local_storage_;
  std::optional<ScopedSetSequenceLocalStorageMapForCurrentThread> sequence_local_storage_scope_;
  std::unique_ptr<MessagePump> pump_;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_THREAD_CONTROLLER_THREAD_CONTROLLER_IMPL_H_
