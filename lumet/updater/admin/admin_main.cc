#include "lumet/updater/admin/admin_main.h"

#include <limits.h>
#include <stdio.h>

#include <algorithm>
#include <utility>

#include "base/at_exit.h"
#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "base/strings/string_util.h"
#include "ferry/public/system/ipc_support.h"
#include "lumet/updater/admin/admin_options.h"
#include "lumet/updater/app/app.h"
#include "lumet/updater/app/thread_pool.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/with_timeout.h"
#include "lumet/updater/ipc/update_service_proxy.h"

namespace updater {
namespace {

// A result in addition to those of `RegisterApp`: the service has stored the registration, but
// without a version, so the application would never be updated.
constexpr int kLacksVersion = INT_MIN;

// Returns whether nothing exists yet at the application's path. Then the registration may lack a
// version, because the application gets its version when it is installed.
bool IsYetToBeInstalled(const RegistrationRequest& request) {
  const auto look = [](const base::FilePath& path) {
    return WalkTo(path, LastLink::kFollow) ? std::optional(true) : std::nullopt;
  };
  return !request.existence_checker_path.empty() &&
         !InspectWithTimeout(request.existence_checker_path, look);
}

// Registers the application. Ends with the result of the service, or with `kLacksVersion`.
class AppRegister : public App {
 public:
  explicit AppRegister(AdminOptions options)
      : options_(std::move(options)),
        needs_earlier_version_(options_.registration.version.empty() &&
                               !IsYetToBeInstalled(options_.registration)) {}

 private:
  ~AppRegister() override = default;

  void FirstTaskRun() override {
    service_->RegisterApp(options_.registration, base::BindOnce(&AppRegister::OnAnswer, this));
  }

  void OnAnswer(int answer) {
    if (answer != kRegistrationSuccess || !needs_earlier_version_) return Shutdown(answer);
    service_->GetAppStates(base::BindOnce(&AppRegister::OnAppStates, this));
  }

  void OnAppStates(const std::vector<AppState>& apps) {
    const std::string app_id = base::ToLowerASCII(options_.registration.app_id);
    Shutdown(std::ranges::count(apps, app_id, &AppState::app_id) ? kRegistrationSuccess
                                                                 : kLacksVersion);
  }

  const AdminOptions options_;
  const bool needs_earlier_version_;
  const base::scoped_refptr<UpdateService> service_ =
      UpdateServiceProxyFerryImpl::Create(options_.scope);
};

int Register(const AdminOptions& options) {
  const ScopedThreadPool thread_pool("vdadmin");
  const ferry::IpcSupportThread ipc_thread;
  const base::SingleThreadTaskExecutor main_thread_tasks;
  return base::MakeRefCounted<AppRegister>(options)->Run();
}

std::string Describe(int answer, const std::string& app_id) {
  if (answer == kLacksVersion)
    return app_id + " gets no updates until it is registered with a version";
  if (answer == kRegisteredElsewhere) return app_id + " is already registered with another path";
  if (answer == kRegistrationNotStored) return "the disk is full, or can't be written";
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
  // The command line is left empty. Otherwise values that begin with dashes would be taken for
  // switches of the updater.
  base::CommandLine::Init(1, argv);
  base::InitLogging({.destination = base::kLogToSystemLog});

  std::string error;
  const std::optional<AdminOptions> options = AdminOptions::Parse({argv + 1, argv + argc}, &error);
  if (!options) return Fail(error);
  const int answer = Register(*options);
  return answer == kRegistrationSuccess ? 0 : Fail(Describe(answer, options->registration.app_id));
}

}  // namespace updater
