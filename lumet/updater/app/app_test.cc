/*
 * Checks the order in which `App::Run` calls the functions of a role, and which exit code it
 * returns. `RecordingApp` writes each call and each posted task into one string, so a case can
 * compare the whole sequence at once. What the role does in its first task is supplied by the
 * case.
 */
#include "lumet/updater/app/app.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <utility>

#include "base/diagnostics/command_line.h"
#include "base/functional/bind.h"
#include "base/scheduler/executor/single_thread_task_executor.h"

namespace updater {
namespace {

// Records which of its functions are called.
class RecordingApp : public App {
 public:
  // `first_task` may be empty if `initialize_result` isn't 0, because `Run` then returns before it
  // would be called.
  RecordingApp(int initialize_result, std::function<void(RecordingApp&)> first_task)
      : initialize_result_(initialize_result), first_task_(std::move(first_task)) {}

  // Posts a task that records `name` and then runs `task`. The name comes first, so it stands
  // before whatever `task` posts. The task holds a reference to the role.
  void Post(
      std::string name, std::function<void()> task = [] {}) {
    base::SingleThreadTaskRunner::GetCurrentDefault()->PostTask(
        FROM_HERE, base::BindOnce(
                       [](base::scoped_refptr<RecordingApp> app, std::string name,
                          const std::function<void()>& task) {
                         app->calls_ += name + " ";
                         task();
                       },
                       base::scoped_refptr<RecordingApp>(this), std::move(name), std::move(task)));
  }

  using App::Shutdown;
  const std::string& calls() const { return calls_; }

 private:
  ~RecordingApp() override = default;

  int Initialize() override {
    calls_ += "initialize ";
    return initialize_result_;
  }
  void FirstTaskRun() override { first_task_(*this); }
  void Uninitialize() override { calls_ += "uninitialize "; }

  const int initialize_result_;
  const std::function<void(RecordingApp&)> first_task_;
  std::string calls_;
};

TEST(AppTest, EndsWithTheFirstExitCode) {
  const char* const argv[] = {"updater"};
  base::CommandLine::Init(1, argv);
  // `Run` and `Post` both need a task executor on this thread.
  const base::SingleThreadTaskExecutor executor;
  const struct {
    const char* name;
    int initialize_result;
    std::function<void(RecordingApp&)> first_task;
    int exit_code;
    const char* calls;
  } kCases[] = {
      {"can't be initialized", 2, nullptr, 2, "initialize "},
      {"shuts down at once", 0,
       [](RecordingApp& app) {
         // Posted before the shutdown, but not yet run when it is requested. It must still run,
         // because the loop ends only when it is idle.
         app.Post("posted");
         app.Shutdown(0);
       },
       0, "initialize posted uninitialize "},
      {"shuts down twice, later", 0,
       [](RecordingApp& app) {
         // "second" is still waiting when `Shutdown(45)` is called, and must run before
         // `Uninitialize`. The call with 0 comes too late, so the exit code stays 45.
         app.Post("first", [&app] {
           app.Post("second");
           app.Shutdown(45);
           app.Shutdown(0);
         });
       },
       45, "initialize first second uninitialize "},
  };
  for (const auto& expected : kCases) {
    // Each case gets a new role, because the recorded calls and the exit code stay in the object.
    const auto app =
        base::MakeRefCounted<RecordingApp>(expected.initialize_result, expected.first_task);
    app->Shutdown(7);  // Has no effect before `Run`.
    EXPECT_EQ(app->Run(), expected.exit_code) << expected.name;
    EXPECT_EQ(app->calls(), expected.calls) << expected.name;
  }
}

}  // namespace
}  // namespace updater
