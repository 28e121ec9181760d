#ifndef LUMET_UPDATER_APP_APP_H_
#define LUMET_UPDATER_APP_APP_H_

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// A role of the updater's program, such as server or installer. A process has one, as a rule, and
// ends with its exit code.
//
//   class AppNothing : public App {
//     void FirstTaskRun() override { Shutdown(0); }
//   };
//
// Everything happens on the main thread, where a role must not block: work that does goes to the
// thread pool. Tasks anywhere may refer to the role.
class App : public base::RefCountedThreadSafe<App> {
 public:
  // Runs the role until it shuts down, and returns its exit code. The thread needs a task executor.
  int Run();

 protected:
  friend class base::RefCountedThreadSafe<App>;

  App() = default;
  virtual ~App() = default;

  UpdaterScope updater_scope() const { return scope_; }

  // Ends the role as soon as the tasks that are ready have run. Only the first exit code counts.
  void Shutdown(int exit_code);

 private:
  // What must be there before any task runs. May block. Anything but 0 is the exit code, and then
  // nothing else runs.
  virtual int Initialize() { return 0; }
  // Starts the role's work.
  virtual void FirstTaskRun() = 0;
  // Runs after the last task. May block.
  virtual void Uninitialize() {}

  int RunTasks();

  const UpdaterScope scope_ = GetUpdaterScope();
  base::OnceClosure quit_;
  int exit_code_ = 0;
};

}  // namespace updater

#endif  // LUMET_UPDATER_APP_APP_H_
