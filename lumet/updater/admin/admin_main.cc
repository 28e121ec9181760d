#include "lumet/updater/admin/admin_main.h"

#include <stdio.h>

#include <algorithm>
#include <utility>

#include "base/at_exit.h"
#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "ferry/public/system/ipc_support.h"
#include "lumet/updater/admin/admin_options.h"
#include "lumet/updater/app/app.h"
#include "lumet/updater/app/thread_pool.h"
#include "lumet/updater/ipc/update_service_proxy.h"

namespace updater {
namespace {

// Shuts down with the service's answer.
class AppRegister : public App {
 public:
  explicit AppRegister(AdminOptions options) : options_(std::move(options)) {}

 private:
  ~AppRegister() override = default;

  void FirstTaskRun() override {
    UpdateServiceProxyFerryImpl::Create(options_.scope)
        ->RegisterApp(options_.registration, base::BindOnce(&AppRegister::Shutdown, this));
  }

  const AdminOptions options_;
};

int Register(const AdminOptions& options) {
  const ScopedThreadPool thread_pool("vdadmin");
  const ferry::IpcSupportThread ipc_thread;
  const base::SingleThreadTaskExecutor main_thread_tasks;
  return base::MakeRefCounted<AppRegister>(options)->Run();
}

std::string Describe(int answer) {
  switch (static_cast<UpdateService_Result>(answer)) {
    case UpdateService_Result::kIPCConnectionFailed:
      return "the updater can't be reached";
    case UpdateService_Result::kPermissionDenied:
      return "permission denied";
    default:
      return "the updater refused the registration: " + std::to_string(answer);
  }
}

int Fail(std::string reason) {
  std::ranges::replace(reason, '\n', ' ');
  fprintf(stderr, "vdadmin: %s\n", reason.c_str());
  return 1;
}

}  // namespace

int AdminMain(int argc, const char* const* argv) {
  const base::AtExitManager at_exit;
  // Values that begin with dashes must not be taken for switches.
  base::CommandLine::Init(1, argv);
  base::InitLogging({.destination = base::kLogToSystemLog});

  std::string error;
  const std::optional<AdminOptions> options = AdminOptions::Parse({argv + 1, argv + argc}, &error);
  if (!options) return Fail(error);
  const int answer = Register(*options);
  return answer == kRegistrationSuccess ? 0 : Fail(Describe(answer));
}

}  // namespace updater
