/*
 * Takes a role through its life: initialization, a task loop on the calling thread, and cleanup.
 * `Shutdown` ends the loop through a closure that exists only while the loop is wanted.
 */
#include "lumet/updater/app/app.h"

#include <utility>

#include "base/diagnostics/logging.h"
#include "base/message_loop/run_loop.h"
#include "base/threading/thread_restrictions.h"

namespace updater {

int App::Run() {
  if (const int error = Initialize()) return error;
  const int exit_code = RunTasks();
  Uninitialize();
  return exit_code;
}

int App::RunTasks() {
  const base::ScopedDisallowBlocking disallow_blocking;
  base::RunLoop run_loop;
  // Must be set before `FirstTaskRun`, which may already call `Shutdown`.
  quit_ = run_loop.QuitWhenIdleClosure();
  FirstTaskRun();
  run_loop.Run();
  return exit_code_;
}

void App::Shutdown(int exit_code) {
  VLOG(1) << "Shutdown: " << exit_code;
  // The closure is empty before `RunTasks` and after the first effective call, so such calls leave
  // the exit code alone.
  if (!quit_) return;
  exit_code_ = exit_code;
  std::move(quit_).Run();
}

}  // namespace updater
