#include "lumet/updater/ipc/update_service_stub.h"

#include <unistd.h>

#include <utility>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "components/named_ferry_ipc_server/typed_ferry_ipc_server.h"
#include "ferry/public/bindings/remote.h"
#include "lumet/updater/ipc/interfaces.h"
#include "lumet/updater/ipc/running_calls.h"
#include "lumet/updater/ipc/server_address.h"

namespace updater {
namespace {

using Interface = idl::UpdateService;
using Observer = idl::StateChangeObserver;
using ObserverReply = base::OnceCallback<void(ferry::PendingReceiver<Observer>)>;
using Language = std::optional<std::string>;

constexpr auto kRefused = UpdateService_Result::kPermissionDenied;
constexpr auto kNoRoom = UpdateService_Result::kRetryLater;

// Reports the states and the result of an operation to the client. `call` is null if the operation
// wasn't accepted.
class Reporter : public base::RefCountedThreadSafe<Reporter> {
 public:
  Reporter(ObserverReply reply, base::scoped_refptr<RunningCalls::Call> call)
      : call_(std::move(call)) {
    std::move(reply).Run(observer_.BindNewPipeAndPassReceiver());
  }

  // Runs an operation, or queues it if the caller is an untrusted peer. When this process should
  // exit soon (`Retirement::kSoon`), it only waits for an untrusted peer's operation if an
  // installer is running. In all other cases it exits, and the peer's proxy repeats the call with
  // the next background process.
  void RunOrQueue(base::OnceClosure operation) {
    call_->SetDroppable(true);
    call_->RunOrQueue(std::move(operation));
  }

  UpdateService::StateChangeCallback StateCallback() {
    return base::BindRepeating(&Reporter::ReportState, this);
  }
  UpdateService::Callback Completion() { return base::BindOnce(&Reporter::Complete, this); }

  void Complete(UpdateService_Result result) {
    observer_.Call<Observer::OnComplete>(result);
    observer_.reset();
    if (call_) call_->End();
  }

 private:
  friend class base::RefCountedThreadSafe<Reporter>;
  ~Reporter() = default;

  void ReportState(const UpdateState& state) {
    // In the state kInstalling, the progress is negative until the first installer starts. Before
    // that, the package is being unpacked, or the update is waiting for the application lock. Both
    // may be interrupted, but a running installer may not.
    call_->SetDroppable(state.state != UpdateState_State::kInstalling ||
                        state.install_progress < 0);
    if (observer_) observer_.Call<Observer::OnStateChange>(state);
  }

  ferry::Remote<Observer> observer_;
  const base::scoped_refptr<RunningCalls::Call> call_;
};

}  // namespace

class UpdateServiceStub::Dispatch {
 public:
  Dispatch(base::scoped_refptr<UpdateService> service, UpdaterScope scope,
           base::RepeatingClosure task_started, base::RepeatingClosure task_ended,
           base::ScopedMachReceiveRight port)
      : service_(std::move(service)),
        calls_(std::move(task_started), std::move(task_ended)),
        server_({.server_name = ServerAddress{scope, ServerAddress::Service::kPublic}.Name(),
                 .port = std::move(port)},
                base::BindRepeating([this](const ferry::PeerConnectionInfo&) {
                  return ferry::Implementation<Interface>(this);
                })) {
    server_.StartServer();
  }

  void Retire(Retirement how, base::OnceClosure done) { calls_.Retire(how, std::move(done)); }

  void On(Interface::GetVersion, Interface::GetVersion::Callback reply) {
    const auto as_text = [](base::OnceCallback<void(std::string)> reply,
                            const base::Version& version) {
      std::move(reply).Run(version.GetString());
    };
    service_->GetVersion(base::BindOnce(as_text, StartTask<std::string>(CallKind::kCheap, reply)));
  }

  void On(Interface::FetchPolicies, PolicyFetchReason reason,
          Interface::FetchPolicies::Callback reply) {
    auto done = StartTask<int>(CallKind::kOperation, reply);
    if (!done) return std::move(reply).Run(static_cast<int>(kNoRoom));
    service_->FetchPolicies(reason, std::move(done));
  }

  void On(Interface::RegisterApp, RegistrationRequest request, bool keeps_place,
          Interface::RegisterApp::Callback reply) {
    request.keeps_place = keeps_place;
    auto done = StartTask<int>(CallKind::kCheap, reply);
    if (!Admit("RegisterApp")) return std::move(done).Run(static_cast<int>(kRefused));
    service_->RegisterApp(request, std::move(done));
  }

  void On(Interface::GetAppStates, Interface::GetAppStates::Callback reply) {
    if (auto done = StartTask<const std::vector<AppState>&>(CallKind::kQuestion, reply))
      service_->GetAppStates(std::move(done));
  }

  void On(Interface::RunPeriodicTasks, Interface::RunPeriodicTasks::Callback reply) {
    const auto call = calls_.Start(caller(), CallKind::kOperation);
    if (!call) return std::move(reply).Run();
    call->RunOrQueue(base::BindOnce(&UpdateService::RunPeriodicTasks, service_,
                                    call->EndAfter(std::move(reply))));
  }

  void On(Interface::UpdateAll, ObserverReply reply) {
    const auto reporter = StartOperation(std::move(reply));
    if (!reporter) return;
    reporter->RunOrQueue(base::BindOnce(&UpdateService::UpdateAll, service_,
                                        reporter->StateCallback(), reporter->Completion()));
  }

  void On(Interface::Update, const std::string& app_id, const std::string& install_data_index,
          Interface::Priority priority, Interface::SameVersion same_version, bool check_only,
          const Language& language, ObserverReply reply) {
    if (check_only) {
      return On(Interface::CheckForUpdate(), app_id, priority, same_version, language,
                std::move(reply));
    }
    const auto reporter = StartOperation(std::move(reply));
    if (!reporter) return;
    reporter->RunOrQueue(base::BindOnce(
        &UpdateService::Update, service_, app_id, install_data_index, priority, same_version,
        language.value_or(""), reporter->StateCallback(), reporter->Completion()));
  }

  void On(Interface::Install, const RegistrationRequest& registration,
          const std::string& client_install_data, const std::string& install_data_index,
          Interface::Priority priority, const Language& language, ObserverReply reply) {
    const auto reporter = StartTrustedOperation("Install", std::move(reply));
    if (!reporter) return;
    service_->Install(registration, client_install_data, install_data_index, priority,
                      language.value_or(""), reporter->StateCallback(), reporter->Completion());
  }

  void On(Interface::CancelInstalls, const std::string& app_id) {
    const auto call = calls_.Start(caller(), CallKind::kCheap);
    if (Admit("CancelInstalls")) service_->CancelInstalls(app_id);
    call->End();
  }

  void On(Interface::RunInstaller, const std::string& app_id, const base::FilePath& installer_path,
          const std::string& install_args, const std::string& install_data,
          const std::string& install_settings, const Language& language, ObserverReply reply) {
    const auto reporter = StartTrustedOperation("RunInstaller", std::move(reply));
    if (!reporter) return;
    service_->RunInstaller(app_id, installer_path, install_args, install_data, install_settings,
                           language.value_or(""), reporter->StateCallback(),
                           reporter->Completion());
  }

  void On(Interface::CheckForUpdate, const std::string& app_id, Interface::Priority priority,
          Interface::SameVersion same_version, const Language& language, ObserverReply reply) {
    const auto reporter = StartOperation(std::move(reply));
    if (!reporter) return;
    reporter->RunOrQueue(base::BindOnce(&UpdateService::CheckForUpdate, service_, app_id, priority,
                                        same_version, language.value_or(""),
                                        reporter->StateCallback(), reporter->Completion()));
  }

  void On(Interface::GetUpdaterState, Interface::GetUpdaterState::Callback reply) {
    if (auto done = StartTask<const UpdaterState&>(CallKind::kQuestion, reply))
      service_->GetUpdaterState(std::move(done));
  }

  void On(Interface::GetPoliciesJson, Interface::GetPoliciesJson::Callback reply) {
    if (auto done = StartTask<const std::string&>(CallKind::kQuestion, reply))
      service_->GetPoliciesJson(std::move(done));
  }

 private:
  const ferry::PeerConnectionInfo& caller() const { return server_.CurrentContext().peer; }

  // Registers a new call. Returns a callback for the service, which sends the reply and then ends
  // the call.
  //
  // If the client has reached its limit, returns null and doesn't use `reply`. The calling method
  // can then run `reply` with an error. If its reply can't express an error, the method just
  // destroys `reply`. This closes the connection, and the client's proxy connects again and repeats
  // the call.
  template <typename... Answer>
  base::OnceCallback<void(Answer...)> StartTask(
      CallKind kind, base::OnceCallback<void(std::decay_t<Answer>...)>& reply) {
    auto call = calls_.Start(caller(), kind);
    if (!call) return nullptr;
    const auto complete = [](base::OnceCallback<void(std::decay_t<Answer>...)> reply,
                             base::scoped_refptr<RunningCalls::Call> call, Answer... answer) {
      std::move(reply).Run(answer...);
      call->End();
    };
    return base::BindOnce(complete, std::move(reply), std::move(call));
  }

  // Registers a new operation, and sends the client the pipe for its states and its result. If the
  // client has reached its limit, reports kRetryLater and returns null.
  base::scoped_refptr<Reporter> StartOperation(ObserverReply reply) {
    auto call = calls_.Start(caller(), CallKind::kOperation);
    const bool has_room = call != nullptr;
    auto reporter = base::MakeRefCounted<Reporter>(std::move(reply), std::move(call));
    if (has_room) return reporter;
    reporter->Complete(kNoRoom);
    return nullptr;
  }

  // Registers an operation that only trusted clients may start, and sends the client the pipe for
  // its states and its result. For other clients, reports kPermissionDenied and returns null.
  base::scoped_refptr<Reporter> StartTrustedOperation(const char* method, ObserverReply reply) {
    auto reporter =
        base::MakeRefCounted<Reporter>(std::move(reply), calls_.Start(caller(), CallKind::kCheap));
    if (Admit(method)) return reporter;
    reporter->Complete(kRefused);
    return nullptr;
  }

  // Returns whether the client may call `method`, which changes what is installed. If the client
  // may not, logs that the call was rejected.
  bool Admit(const char* method) const {
    const bool is_trusted = caller().audit_token.effective_uid() == geteuid();
    if (!is_trusted && base::IsWithinLogLimit())
      VLOG(1) << method << " rejected (untrusted caller)";
    return is_trusted;
  }

  const base::scoped_refptr<UpdateService> service_;
  RunningCalls calls_;
  ferry::TypedFerryIpcServer<Interface> server_;
};

UpdateServiceStub::UpdateServiceStub(base::scoped_refptr<UpdateService> service, UpdaterScope scope,
                                     base::RepeatingClosure task_started,
                                     base::RepeatingClosure task_ended,
                                     base::ScopedMachReceiveRight port)
    : dispatch_(std::make_unique<Dispatch>(std::move(service), scope, std::move(task_started),
                                           std::move(task_ended), std::move(port))) {}

UpdateServiceStub::~UpdateServiceStub() = default;

void UpdateServiceStub::Retire(Retirement how, base::OnceClosure done) {
  dispatch_->Retire(how, std::move(done));
}

}  // namespace updater
