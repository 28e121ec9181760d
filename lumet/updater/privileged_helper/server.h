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

// The life that helper_main.h describes. The main thread needs a message pump of type kIO.
class PrivilegedHelperServer : public App, private HelperConnection::Delegate {
 public:
  // Without a `port` it publishes its name itself.
  explicit PrivilegedHelperServer(base::ScopedMachReceiveRight port);

 private:
  ~PrivilegedHelperServer() override;

  int Initialize() override;
  void FirstTaskRun() override {}
  void OnCallerChecked(platform::BootstrapClient caller);  // On the listener's thread.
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
  base::ScopedMachReceiveRight port_;  // Until the listener has it.
  std::optional<HelperListener> listener_;
  std::vector<std::unique_ptr<HelperConnection>> connections_;
  // Requests count from their arrival until a second after their answer.
  int running_tasks_ = 0;
  bool is_leaving_ = false;
};

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_SERVER_H_
