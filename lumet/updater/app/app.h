#ifndef LUMET_UPDATER_APP_APP_H_
#define LUMET_UPDATER_APP_APP_H_

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The base class of the roles. A role is what a process of the updater does, for example install a
// version or serve clients. Usually a process has one role, and ends with the role's exit code.
//
//   class AppNothing : public App {
//     void FirstTaskRun() override { Shutdown(0); }
//   };
//
// All functions of a role run on the main thread. `Initialize` and `Uninitialize` may block. All
// other functions must post blocking work to the thread pool. Tasks on any thread may hold
// references to the role.
class App : public base::RefCountedThreadSafe<App> {
 public:
  // Runs the role until it calls `Shutdown`, and returns its exit code. The calling thread has to
  // have a task executor.
  int Run();

 protected:
  friend class base::RefCountedThreadSafe<App>;

  App() = default;
  virtual ~App() = default;

  UpdaterScope updater_scope() const { return scope_; }

  // Ends the role as soon as no task is ready to run. If this function is called several times, the
  // first exit code counts.
  void Shutdown(int exit_code);

 private:
  // Prepares the role before any task runs. May block. If the result isn't 0, `Run` returns it at
  // once, and calls none of the other functions.
  virtual int Initialize() { return 0; }
  // Starts the role's work, as the first task.
  virtual void FirstTaskRun() = 0;
  // Called after the last task. May block.
  virtual void Uninitialize() {}

  int RunTasks();

  const UpdaterScope scope_ = GetUpdaterScope();
  base::OnceClosure quit_;
  int exit_code_ = 0;
};

}  // namespace updater

#endif  // LUMET_UPDATER_APP_APP_H_
