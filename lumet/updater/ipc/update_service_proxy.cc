/*
 * Turns `UpdateService` calls into messages to the background process. Methods with a single
 * answer use `Ask`, which also gets the answer to give on failure. Methods that report states go
 * through `Proxy::Start`, which submits an `Operation`: it sends the message, gets a pipe as the
 * reply, and listens there until the result arrives or the pipe is lost. `CancelInstalls` submits
 * a `Cancellation`, which is finished once it is sent. Both kinds of call object use `Leave` to
 * take over their own ownership from the connection.
 */
#include "lumet/updater/ipc/update_service_proxy.h"

#include <memory>
#include <utility>

#include "base/diagnostics/check_error.h"
#include "base/task/sequenced_task_runner.h"
#include "base/task/thread_pool_instance.h"
#include "ferry/public/bindings/receiver.h"
#include "ferry/public/c/system/thunks.h"
#include "lumet/updater/ipc/interfaces.h"
#include "lumet/updater/ipc/server_connection.h"

namespace updater {
namespace {

using Interface = idl::UpdateService;
using Observer = idl::StateChangeObserver;
using Connection = ServerConnection<Interface>;
using Remote = ferry::Remote<Interface>;

constexpr auto kFailed = UpdateService_Result::kIPCConnectionFailed;

// A call that reports states and a result. The background process first replies with one end of a
// new pipe, and then sends the states and the result over that pipe. Once the reply has arrived,
// the connection over which the call was sent isn't needed any more: the background process may
// close it before this process has read the result.
class Operation final : public Connection::Call {
 public:
  using OnObserver = base::OnceCallback<void(ferry::PendingReceiver<Observer>)>;
  using Sender = base::RepeatingCallback<void(Remote*, OnObserver)>;

  Operation(Sender send, UpdateService::StateChangeCallback state_update,
            UpdateService::Callback done)
      : send_(std::move(send)), state_update_(std::move(state_update)), done_(std::move(done)) {}

 private:
  friend ferry::Dispatcher;

  // Runs once per attempt. The unretained pointer requires this object to exist for as long as the
  // reply can still arrive; from then on, `Observe` keeps it alive.
  void Send(Remote& remote) override {
    send_.Run(&remote, base::BindOnce(&Operation::Observe, base::Unretained(this)));
  }

  void Observe(ferry::PendingReceiver<Observer> pending) {
    // From here on the object owns itself, so it survives when the connection closes. This cycle
    // must be broken by `OnComplete` or `OnLost`, or the object would leak.
    self_ = Leave();
    observer_.Bind(std::move(pending));
    observer_.set_disconnect_handler(base::BindOnce(&Operation::OnLost, base::Unretained(this)));
  }

  void On(Observer::OnStateChange, const UpdateState& state) { state_update_.Run(state); }

  void On(Observer::OnComplete, UpdateService_Result result) {
    // The local variable takes over the ownership, so the object lives until this function returns
    // and is then deleted. `done_` can therefore still be used below.
    const auto self = std::move(self_);
    // Closing the pipe before the callback runs ensures that a later disconnect can't reach
    // `OnLost` and submit a finished operation again.
    observer_.reset();
    std::move(done_).Run(result);
  }

  // The pipe closed before a result came. For example, if this happens in the first attempt,
  // `self_` goes back to the connection, `Send` runs `send_` a second time, and `Observe` binds
  // `observer_` to the new pipe. `done_` hasn't run yet, so the caller still gets one result.
  void OnLost() {
    // The receiver must be unbound before the next attempt can bind it in `Observe`.
    observer_.reset();
    // This gives the ownership away, so no member may be used after this line.
    Resubmit(std::move(self_));
  }

  // Takes the place of `OnComplete` when there are no attempts left, so `done_` runs in one of the
  // two.
  void GiveUp() override { std::move(done_).Run(kFailed); }

  // Repeating, because a later attempt sends the same message with the same parameters.
  const Sender send_;
  const UpdateService::StateChangeCallback state_update_;
  UpdateService::Callback done_;
  ferry::Receiver<Observer> observer_{this};
  std::unique_ptr<Call> self_;  // Set while this object waits for the result.
};

// A call of `CancelInstalls`. This method has no reply, so the proxy doesn't find out whether the
// call has arrived.
class Cancellation final : public Connection::Call {
 public:
  explicit Cancellation(std::string app_id) : app_id_(std::move(app_id)) {}

 private:
  void Send(Remote& remote) override {
    // Without a reply, nothing would remove this object from the connection later. The local
    // variable keeps `app_id_` valid during the call below and deletes the object afterwards. A
    // cancellation that has been sent isn't repeated, even if the connection is then lost.
    const auto self = Leave();
    remote.Call<Interface::CancelInstalls>(app_id_);
  }
  // There is no callback to inform, so a cancellation that can't be delivered is dropped silently.
  void GiveUp() override {}

  const std::string app_id_;
};

class Proxy final : public UpdateServiceProxyFerryImpl {
 public:
  Proxy(UpdaterScope scope, base::TimeDelta timeout)
      : connection_(base::MakeRefCounted<Connection>(
            ServerAddress{scope, ServerAddress::Service::kPublic}, timeout)) {}

  void GetVersion(base::OnceCallback<void(const base::Version&)> callback) override {
    const auto parse = [](decltype(callback) callback, const std::string& text) {
      std::move(callback).Run(base::Version(text));
    };
    // On failure, `parse` runs too, with the default text from `{}`. This is how the caller gets
    // an invalid version.
    connection_->Ask<Interface::GetVersion>(base::BindOnce(parse, std::move(callback)), {});
  }

  void FetchPolicies(PolicyFetchReason reason, base::OnceCallback<void(int)> callback) override {
    connection_->Ask<Interface::FetchPolicies>(std::move(callback), {static_cast<int>(kFailed)},
                                               reason);
  }

  void RegisterApp(const RegistrationRequest& request,
                   base::OnceCallback<void(int)> callback) override {
    // `keeps_place` travels as a separate argument, which the stub assigns to the request that it
    // has received. Both sides must keep this order of arguments.
    connection_->Ask<Interface::RegisterApp>(std::move(callback), {static_cast<int>(kFailed)},
                                             request, request.keeps_place);
  }

  void GetAppStates(base::OnceCallback<void(const std::vector<AppState>&)> callback) override {
    connection_->Ask<Interface::GetAppStates>(std::move(callback), {});
  }

  void RunPeriodicTasks(base::OnceClosure callback) override {
    // The callback doesn't prove that the tasks ran: the stub also replies when the client has too
    // many unfinished calls.
    connection_->Ask<Interface::RunPeriodicTasks>(std::move(callback), {});
  }

  void CheckForUpdate(const std::string& app_id, UpdateService_Priority priority,
                      UpdateService_PolicySameVersionUpdate policy_same_version_update,
                      const std::string& language, StateChangeCallback state_update,
                      Callback callback) override {
    Start<Interface::CheckForUpdate>(std::move(state_update), std::move(callback), app_id, priority,
                                     policy_same_version_update, language);
  }

  void Update(const std::string& app_id, const std::string& install_data_index,
              UpdateService_Priority priority,
              UpdateService_PolicySameVersionUpdate policy_same_version_update,
              const std::string& language, StateChangeCallback state_update,
              Callback callback) override {
    // If `check_only` were true, the stub would handle the message as `CheckForUpdate`, for which
    // this class has a method of its own.
    Start<Interface::Update>(std::move(state_update), std::move(callback), app_id,
                             install_data_index, priority, policy_same_version_update,
                             /*check_only=*/false, language);
  }

  void UpdateAll(StateChangeCallback state_update, Callback callback) override {
    Start<Interface::UpdateAll>(std::move(state_update), std::move(callback));
  }

  void Install(const RegistrationRequest& registration, const std::string& client_install_data,
               const std::string& install_data_index, UpdateService_Priority priority,
               const std::string& language, StateChangeCallback state_update,
               Callback callback) override {
    Start<Interface::Install>(std::move(state_update), std::move(callback), registration,
                              client_install_data, install_data_index, priority, language);
  }

  void CancelInstalls(const std::string& app_id) override {
    connection_->Submit(std::make_unique<Cancellation>(app_id));
  }

  void RunInstaller(const std::string& app_id, const base::FilePath& installer_path,
                    const std::string& install_args, const std::string& install_data,
                    const std::string& install_settings, const std::string& language,
                    StateChangeCallback state_update, Callback callback) override {
    Start<Interface::RunInstaller>(std::move(state_update), std::move(callback), app_id,
                                   installer_path, install_args, install_data, install_settings,
                                   language);
  }

  void GetUpdaterState(base::OnceCallback<void(const UpdaterState&)> callback) override {
    connection_->Ask<Interface::GetUpdaterState>(std::move(callback), {UpdaterState()});
  }

  void GetPoliciesJson(base::OnceCallback<void(const std::string&)> callback) override {
    connection_->Ask<Interface::GetPoliciesJson>(std::move(callback), {});
  }

 private:
  // Submits an `Operation` that sends the message `M`. The arguments must be in the order that the
  // stub's `On` overload for `M` expects, without the final reply callback, which is added here.
  template <typename M, typename... Params>
  void Start(StateChangeCallback state_update, Callback callback, const Params&... params) {
    // The parameters are captured by copy: the message may be sent after the caller's references
    // have become invalid, and sent again in a later attempt.
    const auto send = [params...](Remote* remote, Operation::OnObserver on_observer) {
      remote->Call<M>(params..., std::move(on_observer));
    };
    connection_->Submit(std::make_unique<Operation>(base::BindRepeating(send),
                                                    std::move(state_update), std::move(callback)));
  }

  const base::scoped_refptr<Connection> connection_;
};

}  // namespace

base::scoped_refptr<UpdateService> UpdateServiceProxyFerryImpl::Create(UpdaterScope scope,
                                                                       base::TimeDelta timeout) {
  CHECK_LOGGED(base::ThreadPoolInstance::Get()) << "This process needs a thread pool.";
  // This examines the calling thread, so `Create` has to be called where the proxy will be used.
  CHECK_LOGGED(base::SequencedTaskRunner::HasCurrentDefault()) << "This thread runs no tasks.";
  ferry::CheckSystemThunksInitialized();
  return base::MakeRefCounted<Proxy>(scope, timeout);
}

}  // namespace updater
