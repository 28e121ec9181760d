/*
 * Runs a process with one role, which either has a single product updated or launches the wake job
 * in both scopes. For an update, the system service is first asked for its apps, and the answer
 * decides which of the two service proxies gets the request. State changes are then gathered in
 * two fields, until the completion callback turns them into the printed result and the exit code.
 * The callbacks hold references to the role, and the role ends through `Shutdown`.
 */
#include "lumet/updater/agent/agent_main.h"

#include <fcntl.h>
#include <stdint.h>
#include <unistd.h>

#include <algorithm>
#include <iostream>
#include <string>
#include <utility>
#include <vector>

#include "base/at_exit.h"
#include "base/core/scoped_fd.h"
#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/metrics/statistics_recorder.h"
#include "base/process/launch.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "ferry/public/system/ipc_support.h"
#include "lumet/updater/agent/agent_arguments.h"
#include "lumet/updater/app/app.h"
#include "lumet/updater/app/logging.h"
#include "lumet/updater/app/thread_pool.h"
#include "lumet/updater/ipc/update_service_proxy.h"
#include "lumet/updater/setup/setup.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

// Starts the work of the hourly job in both scopes. The output of the started processes goes to
// /dev/null. If they inherited the agent's output, a program that reads this output would have to
// wait until all of them have ended.
void WakeUpdaters() {
  // Has to stay open until both launches are done. The started processes get copies of it as their
  // standard output and error output.
  const base::ScopedFD nowhere(open("/dev/null", O_RDWR | O_CLOEXEC));
  for (const UpdaterScope scope : {UpdaterScope::kSystem, UpdaterScope::kUser}) {
    // A scope without an install directory is skipped, and the other one is still woken.
    if (!GetInstallDirectory(scope)) continue;
    const std::vector<std::string> command = WakeJobCommand(scope);
    VLOG(0) << "Launching " << base::JoinString(command, " ");
    base::LaunchOptions options;
    options.fds_to_remap = {{nowhere.get(), STDOUT_FILENO}, {nowhere.get(), STDERR_FILENO}};
    const base::Process process = base::LaunchProcess(command, std::move(options));
    // Nothing waits for the process, and a failed launch doesn't change the exit code, which is 0
    // on this path.
    if (process.IsValid()) VLOG(0) << "Launched " << process.Pid();
  }
}

class AppAgent : public App {
 public:
  explicit AppAgent(AgentArguments arguments) : arguments_(std::move(arguments)) {}

 private:
  ~AppAgent() override = default;

  void FirstTaskRun() override {
    // `operator[]` adds an empty value for a missing key, so a missing key and an empty value are
    // treated alike. The reference stays valid while the next lookups insert keys, because a
    // `std::map` doesn't move its elements.
    const std::string& product_id = arguments_["productIDToUpdate"];
    // The comparison is exact: "-printResults yes" leads to the wake jobs, not to an update.
    if (product_id.empty() || arguments_["printResults"] != "YES" ||
        arguments_["userInitiated"] != "YES") {
      // Opening a file and launching processes may block, which `App::RunTasks` forbids on the
      // main thread. The reply runs on the main thread again, after both launches have been tried.
      base::ThreadPool::PostTaskAndReply(FROM_HERE, {base::MayBlock()},
                                         base::BindOnce(&WakeUpdaters),
                                         base::BindOnce(&AppAgent::Shutdown, this, 0));
      return;
    }
    // The scope isn't part of the command line, so the system service is asked first, whoever runs
    // the agent.
    system_service_->GetAppStates(base::BindOnce(&AppAgent::OnAppStates, this, product_id));
  }

  // Chooses the scope for the update. The requested ID is compared in lower case, so "NOTES" finds
  // a registered "notes", but it is passed on as it was given. An empty list leads to the user
  // scope.
  void OnAppStates(const std::string& product_id, const std::vector<AppState>& system_apps) {
    const bool is_system_app =
        std::ranges::count(system_apps, base::ToLowerASCII(product_id), &AppState::app_id) > 0;
    UpdateProduct(product_id, is_system_app ? UpdaterScope::kSystem : UpdaterScope::kUser);
  }

  void UpdateProduct(const std::string& product_id, UpdaterScope scope) {
    const bool is_system = scope == UpdaterScope::kSystem;
    VLOG(0) << "Updating " << product_id << " at " << (is_system ? "system" : "user") << " scope.";
    (is_system ? system_service_ : user_service_)
        ->Update(product_id, /*install_data_index=*/"", UpdateService_Priority::kForeground,
                 UpdateService_PolicySameVersionUpdate::kNotAllowed, /*language=*/"",
                 base::BindRepeating(&AppAgent::OnStateChange, this),
                 base::BindOnce(&AppAgent::OnUpdateComplete, this));
  }

  // Can be called several times during one update. An error is remembered even if other states
  // follow, and states other than the two below change nothing.
  void OnStateChange(const UpdateState& update) {
    if (update.state == UpdateState_State::kUpdateError) {
      VLOG(1) << "Update error: " << update.error_code << ", extra_code1: " << update.extra_code1;
      update_successful_ = false;
    } else if (update.state == UpdateState_State::kUpdated) {
      VLOG(0) << "An app update is installed successfully.";
      ++successful_install_count_;
    }
  }

  // The result alone isn't enough. If an installer fails, `result` can be `kSuccess` while
  // `update_successful_` is false; then the agent prints "NO" and a count of 0, and returns 1.
  void OnUpdateComplete(UpdateService_Result result) {
    const bool succeeded = result == UpdateService_Result::kSuccess && update_successful_;
    std::cout << "updateCheckSuccessful_=" << (succeeded ? "YES" : "NO") << std::endl;
    std::cout << "successfulInstallCount_=" << successful_install_count_ << std::endl;
    Shutdown(succeeded ? 0 : 1);
  }

  AgentArguments arguments_;
  // Both proxies are created together with the role, before it is known which one the update
  // needs. So the role must be created after the IPC thread has started.
  const base::scoped_refptr<UpdateService> system_service_ =
      UpdateServiceProxyFerryImpl::Create(UpdaterScope::kSystem);
  const base::scoped_refptr<UpdateService> user_service_ =
      UpdateServiceProxyFerryImpl::Create(UpdaterScope::kUser);
  // Starts as true, so an update that reports no error counts as successful even if there was
  // nothing to install. The output is then "YES" with a count of 0.
  bool update_successful_ = true;
  uint32_t successful_install_count_ = 0;
};

}  // namespace

int AgentMain(int argc, const char* const* argv) {
  // The objects in this function are destroyed in reverse order, so this one outlives the thread
  // pool, the IPC thread and the task executor.
  const base::AtExitManager at_exit;
  base::CommandLine::Init(argc, argv);
  // The log belongs to the scope of the account that runs the agent. It can differ from the scope
  // of the update, which is chosen later.
  InitLogging(geteuid() == 0 ? UpdaterScope::kSystem : UpdaterScope::kUser);
  base::StatisticsRecorder::Install();
  const ScopedThreadPool thread_pool("vordell");
  // Declared before `main_thread_tasks`, so that it is destroyed later. Tasks that have never run
  // are destroyed with `main_thread_tasks`. They may contain IPC clients, whose destructors still
  // need `ipc_thread`.
  const ferry::IpcSupportThread ipc_thread;
  const base::SingleThreadTaskExecutor main_thread_tasks;
  // The name of the program is skipped, so `argc` must be at least 1. If it is exactly 1, the map
  // is empty and the agent wakes the updaters. The temporary reference keeps the role alive until
  // `Run` returns.
  return base::MakeRefCounted<AppAgent>(ParseAgentArguments({argv + 1, argv + argc}))->Run();
}

}  // namespace updater
