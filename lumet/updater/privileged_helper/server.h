#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_SERVER_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_SERVER_H_

#include <memory>
#include <optional>
#include <vector>

#include "base/task/sequenced_task_runner.h"
#include "lumet/updater/app/app.h"
#include "lumet/updater/privileged_helper/connection.h"
#include "lumet/updater/privileged_helper/listener.h"

namespace updater {

// The role of the privileged helper. It accepts connections of browsers, carries out their
// requests, and removes the helper from the machine after the last request. helper_main.h describes
// all steps. The main thread needs a message pump of type kIO.
class PrivilegedHelperServer : public App, private HelperConnection::Delegate {
 public:
  // `port` is the port that systemd has passed to the process. If it is invalid, the server
  // publishes a port of its own under the helper's name.
  explicit PrivilegedHelperServer(base::ScopedMachReceiveRight port);

 private:
  ~PrivilegedHelperServer() override;

  int Initialize() override;
  void FirstTaskRun() override {}
  void OnCallerChecked(platform::BootstrapClient caller);  // Runs on the listener's thread.
  void OnBrowser(platform::BootstrapClient caller);
  void OnRequest(HelperConnection* connection, base::FilePath browser_path) override;
  void OnSetupComplete(HelperConnection* connection, int result);
  void OnClosed(HelperConnection* connection) override;
  void TaskStarted();
  void TaskCompleted();
  void AcknowledgeTaskCompletion();
  void ShutdownIfIdle();
  void Uninitialize() override;

  const base::scoped_refptr<base::SequencedTaskRunner> main_task_runner_;
  const base::scoped_refptr<base::SequencedTaskRunner> setup_task_runner_;
  base::ScopedMachReceiveRight port_;  // Invalid once the listener has taken it.
  std::optional<HelperListener> listener_;
  std::vector<std::unique_ptr<HelperConnection>> connections_;
  // The number of requests that keep the helper running. Each counts from its arrival until one
  // second after its answer, in case the browser has another request.
  int running_tasks_ = 0;
  bool is_leaving_ = false;
};

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_SERVER_H_
