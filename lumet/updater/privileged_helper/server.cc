/*
 * Carries out the browsers' setup requests one at a time, and ends the helper once they stop. A
 * caller that has passed the listener's check is posted to the main thread, where a connection
 * welcomes it. Its requests run on a separate sequence that may block, and each result comes back
 * to the main thread to be answered. The connections, the task count and the leaving flag are used
 * only on the main thread, so they need no lock.
 */
#include "lumet/updater/privileged_helper/server.h"

#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/task/thread_pool.h"
#include "lumet/updater/bundle/with_timeout.h"
#include "lumet/updater/privileged_helper/protocol.h"
#include "lumet/updater/privileged_helper/system_setup.h"
#include "platform/launch_jobs/launch_jobs.h"

namespace updater {
namespace {

constexpr base::TimeDelta kAcknowledgementDelay = base::Seconds(1);
constexpr base::TimeDelta kSetupTimeout = base::Minutes(15);

// Calls `SetupSystemUpdater` with a timeout, because the browser may lie on an untrusted user's
// file system (FUSE), which may never respond.
int SetUpWithTimeout(const base::FilePath& browser_path, uid_t caller) {
  const auto set_up = [caller](const base::FilePath& path) {
    return std::optional(SetupSystemUpdater(path, caller));
  };
  // Without a result after 15 minutes, the caller gets -7, as for an unreadable bundle, and the
  // next request has its turn.
  return RunWithTimeout(browser_path, kSetupTimeout, set_up).value_or(kFailedToReadBrowserInfo);
}

void RemoveInstallation() {
  platform::RemoveJob(platform::JobDomain::kSystem, kPrivilegedHelperName,
                      platform::JobTrigger::kSocket);
  const base::FilePath program = base::GetLocalDirectory(base::StandardDirectory::kLibrary)
                                     .Append("PrivilegedHelperTools")
                                     .Append(kPrivilegedHelperName);
  // Linux lets the file of a running program be deleted. The process keeps its code until it ends.
  base::DeleteFile(program);
  base::DeleteFile(base::FilePath(program.value() + ".seal"));
}

}  // namespace

PrivilegedHelperServer::PrivilegedHelperServer(base::ScopedMachReceiveRight port)
    : main_task_runner_(base::SequencedTaskRunner::GetCurrentDefault()),
      setup_task_runner_(base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()})),
      port_(std::move(port)) {}

PrivilegedHelperServer::~PrivilegedHelperServer() = default;

int PrivilegedHelperServer::Initialize() {
  if (!port_.is_valid()) {
    const auto result = platform::BootstrapCheckIn(kPrivilegedHelperName, &port_);
    if (result != platform::BootstrapResult::kSuccess) {
      LOG(ERROR) << "Cannot publish the port " << kPrivilegedHelperName << ": " << result;
      return 1;
    }
  }
  listener_.emplace(std::move(port_),
                    base::BindRepeating(&PrivilegedHelperServer::OnCallerChecked, this));
  return 0;
}

void PrivilegedHelperServer::OnCallerChecked(platform::BootstrapClient caller) {
  main_task_runner_->PostTask(
      FROM_HERE, base::BindOnce(&PrivilegedHelperServer::OnBrowser, this, std::move(caller)));
}

void PrivilegedHelperServer::OnBrowser(platform::BootstrapClient caller) {
  // The listener works until `Uninitialize`, so a checked caller can still arrive after the
  // decision to leave.
  if (is_leaving_) return;
  Delegate* const delegate = this;
  connections_.emplace_back(std::make_unique<HelperConnection>(std::move(caller), delegate))
      ->Welcome();
}

void PrivilegedHelperServer::OnRequest(HelperConnection* connection, base::FilePath browser_path) {
  // Counts before the setup is posted, so that the delayed task of an earlier answer can't bring
  // the count to zero meanwhile.
  TaskStarted();
  // The reply holds a bare pointer, so the connection must stay in `connections_` until its answer
  // is sent.
  setup_task_runner_->PostTaskAndReplyWithResult(
      FROM_HERE, base::BindOnce(&SetUpWithTimeout, std::move(browser_path), connection->user()),
      base::BindOnce(&PrivilegedHelperServer::OnSetupComplete, this, base::Unretained(connection)));
}

void PrivilegedHelperServer::OnSetupComplete(HelperConnection* connection, int result) {
  VLOG(0) << "SetupSystemUpdaterWithUpdaterPath complete. Result: " << result;
  connection->Answer(result);
  TaskCompleted();
}

void PrivilegedHelperServer::OnClosed(HelperConnection* connection) {
  // Destroys the connection, which must not use its own members after this call.
  std::erase_if(connections_, [&](const auto& each) { return each.get() == connection; });
}

void PrivilegedHelperServer::TaskStarted() { ++running_tasks_; }

void PrivilegedHelperServer::TaskCompleted() {
  main_task_runner_->PostDelayedTask(
      FROM_HERE, base::BindOnce(&PrivilegedHelperServer::AcknowledgeTaskCompletion, this),
      kAcknowledgementDelay);
}

void PrivilegedHelperServer::AcknowledgeTaskCompletion() {
  // Example: one request is answered at 0 s, and another arrives at 0.5 s and is answered at 2.5
  // s. The count falls from 2 to 1 at 1 s, and to 0 at 3.5 s.
  if (--running_tasks_ == 0) ShutdownIfIdle();
}

void PrivilegedHelperServer::ShutdownIfIdle() {
  // A request may have arrived that the message loop hasn't reported yet. `ReadRequest` may remove
  // its connection from the vector, so this loop starts at the end.
  for (size_t i = connections_.size(); i > 0; --i) connections_[i - 1]->ReadRequest();
  // A request found by the loop has raised the count. Its own acknowledgement leads here again
  // later.
  if (running_tasks_ > 0) return;
  is_leaving_ = true;
  connections_.clear();
  Shutdown(0);
}

void PrivilegedHelperServer::Uninitialize() {
  RemoveInstallation();
  // May wait for a check that is under way.
  listener_.reset();
}

}  // namespace updater
