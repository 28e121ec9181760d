#include "lumet/updater/ipc/update_service_stub.h"

#include <unistd.h>

#include <utility>

#include "base/diagnostics/logging.h"
#include "components/named_ferry_ipc_server/typed_ferry_ipc_server.h"
#include "ferry/public/bindings/remote.h"
#include "lumet/updater/ipc/interfaces.h"
#include "lumet/updater/ipc/server_address.h"

namespace updater {
namespace {

using Interface = idl::UpdateService;
using Observer = idl::StateChangeObserver;
using ObserverReply = base::OnceCallback<void(ferry::PendingReceiver<Observer>)>;
using Language = std::optional<std::string>;

constexpr auto kRefused = UpdateService_Result::kPermissionDenied;

// Tells a caller how his operation goes.
class Reporter : public base::RefCountedThreadSafe<Reporter> {
 public:
  Reporter(ObserverReply reply, base::OnceClosure task_ended) : task_ended_(std::move(task_ended)) {
    std::move(reply).Run(observer_.BindNewPipeAndPassReceiver());
  }

  UpdateService::StateChangeCallback StateCallback() {
    return base::BindRepeating(&Reporter::ReportState, this);
  }
  UpdateService::Callback Completion() { return base::BindOnce(&Reporter::Complete, this); }

  void Complete(UpdateService_Result result) {
    observer_.Call<Observer::OnComplete>(result);
    observer_.reset();
    std::move(task_ended_).Run();
  }

 private:
  friend class base::RefCountedThreadSafe<Reporter>;
  ~Reporter() = default;

  void ReportState(const UpdateState& state) {
    if (observer_) observer_.Call<Observer::OnStateChange>(state);
  }

  ferry::Remote<Observer> observer_;
  base::OnceClosure task_ended_;
};

}  // namespace

class UpdateServiceStub::Dispatch {
 public:
  Dispatch(base::scoped_refptr<UpdateService> service, UpdaterScope scope,
           base::RepeatingClosure task_started, base::RepeatingClosure task_ended)
      : service_(std::move(service)),
        task_started_(std::move(task_started)),
        task_ended_(std::move(task_ended)),
        server_({.server_name = ServerAddress{scope, ServerAddress::Service::kPublic}.Name()},
                base::BindRepeating([this](const ferry::PeerConnectionInfo&) {
                  return ferry::Implementation<Interface>(this);
                })) {
    server_.StartServer();
  }

  void On(Interface::GetVersion, Interface::GetVersion::Callback reply) {
    const auto as_text = [](base::OnceCallback<void(std::string)> reply,
                            const base::Version& version) {
      std::move(reply).Run(version.GetString());
    };
    service_->GetVersion(base::BindOnce(as_text, StartTask<std::string>(std::move(reply))));
  }

  void On(Interface::FetchPolicies, PolicyFetchReason reason,
          Interface::FetchPolicies::Callback reply) {
    service_->FetchPolicies(reason, StartTask<int>(std::move(reply)));
  }

  void On(Interface::RegisterApp, const RegistrationRequest& request,
          Interface::RegisterApp::Callback reply) {
    auto done = StartTask<int>(std::move(reply));
    if (!Admit("RegisterApp")) return std::move(done).Run(static_cast<int>(kRefused));
    service_->RegisterApp(request, std::move(done));
  }

  void On(Interface::GetAppStates, Interface::GetAppStates::Callback reply) {
    service_->GetAppStates(StartTask<const std::vector<AppState>&>(std::move(reply)));
  }

  void On(Interface::RunPeriodicTasks, Interface::RunPeriodicTasks::Callback reply) {
    service_->RunPeriodicTasks(StartTask<>(std::move(reply)));
  }

  void On(Interface::UpdateAll, ObserverReply reply) {
    const auto reporter = StartOperation(std::move(reply));
    service_->UpdateAll(reporter->StateCallback(), reporter->Completion());
  }

  void On(Interface::Update, const std::string& app_id, const std::string& install_data_index,
          Interface::Priority priority, Interface::SameVersion same_version, bool check_only,
          const Language& language, ObserverReply reply) {
    if (check_only) {
      return On(Interface::CheckForUpdate(), app_id, priority, same_version, language,
                std::move(reply));
    }
    const auto reporter = StartOperation(std::move(reply));
    service_->Update(app_id, install_data_index, priority, same_version, language.value_or(""),
                     reporter->StateCallback(), reporter->Completion());
  }

  void On(Interface::Install, const RegistrationRequest& registration,
          const std::string& client_install_data, const std::string& install_data_index,
          Interface::Priority priority, const Language& language, ObserverReply reply) {
    const auto reporter = StartOperation(std::move(reply));
    if (!Admit("Install")) return reporter->Complete(kRefused);
    service_->Install(registration, client_install_data, install_data_index, priority,
                      language.value_or(""), reporter->StateCallback(), reporter->Completion());
  }

  void On(Interface::CancelInstalls, const std::string& app_id) {
    task_started_.Run();
    if (Admit("CancelInstalls")) service_->CancelInstalls(app_id);
    task_ended_.Run();
  }

  void On(Interface::RunInstaller, const std::string& app_id, const base::FilePath& installer_path,
          const std::string& install_args, const std::string& install_data,
          const std::string& install_settings, const Language& language, ObserverReply reply) {
    const auto reporter = StartOperation(std::move(reply));
    if (!Admit("RunInstaller")) return reporter->Complete(kRefused);
    service_->RunInstaller(app_id, installer_path, install_args, install_data, install_settings,
                           language.value_or(""), reporter->StateCallback(),
                           reporter->Completion());
  }

  void On(Interface::CheckForUpdate, const std::string& app_id, Interface::Priority priority,
          Interface::SameVersion same_version, const Language& language, ObserverReply reply) {
    const auto reporter = StartOperation(std::move(reply));
    service_->CheckForUpdate(app_id, priority, same_version, language.value_or(""),
                             reporter->StateCallback(), reporter->Completion());
  }

  void On(Interface::GetUpdaterState, Interface::GetUpdaterState::Callback reply) {
    service_->GetUpdaterState(StartTask<const UpdaterState&>(std::move(reply)));
  }

  void On(Interface::GetPoliciesJson, Interface::GetPoliciesJson::Callback reply) {
    service_->GetPoliciesJson(StartTask<const std::string&>(std::move(reply)));
  }

 private:
  // Returns the completion for the service, which replies and then ends the task.
  template <typename... Answer>
  base::OnceCallback<void(Answer...)> StartTask(
      base::OnceCallback<void(std::decay_t<Answer>...)> reply) {
    task_started_.Run();
    const auto complete = [task_ended = task_ended_](decltype(reply) reply, Answer... answer) {
      std::move(reply).Run(answer...);
      task_ended.Run();
    };
    return base::BindOnce(complete, std::move(reply));
  }

  base::scoped_refptr<Reporter> StartOperation(ObserverReply reply) {
    task_started_.Run();
    return base::MakeRefCounted<Reporter>(std::move(reply), task_ended_);
  }

  // Whether the current caller may change what is installed.
  bool Admit(const char* method) const {
    const bool is_trusted = server_.CurrentContext().peer.audit_token.effective_uid() == geteuid();
    if (!is_trusted) VLOG(1) << method << " rejected (untrusted caller)";
    return is_trusted;
  }

  const base::scoped_refptr<UpdateService> service_;
  const base::RepeatingClosure task_started_;
  const base::RepeatingClosure task_ended_;
  ferry::TypedFerryIpcServer<Interface> server_;
};

UpdateServiceStub::UpdateServiceStub(base::scoped_refptr<UpdateService> service, UpdaterScope scope,
                                     base::RepeatingClosure task_started,
                                     base::RepeatingClosure task_ended)
    : dispatch_(std::make_unique<Dispatch>(std::move(service), scope, std::move(task_started),
                                           std::move(task_ended))) {}

UpdateServiceStub::~UpdateServiceStub() = default;

}  // namespace updater
