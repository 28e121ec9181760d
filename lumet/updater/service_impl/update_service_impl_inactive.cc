#include <utility>

#include "base/diagnostics/logging.h"
#include "lumet/updater/service_impl/post_reply.h"
#include "lumet/updater/service_impl/services.h"

namespace updater {
namespace {

// What functions return if their result is a plain number and not an `UpdateService_Result`.
constexpr int kInactiveCode = -1;

class UpdateServiceImplInactive final : public UpdateService {
 public:
  void GetVersion(base::OnceCallback<void(const base::Version&)> callback) override {
    VLOG(1) << "GetVersion (Inactive)";
    PostReply(FROM_HERE, std::move(callback), base::Version());
  }

  void FetchPolicies(PolicyFetchReason reason, base::OnceCallback<void(int)> callback) override {
    VLOG(1) << "FetchPolicies (Inactive)";
    std::move(callback).Run(kInactiveCode);
  }

  void RegisterApp(const RegistrationRequest& request,
                   base::OnceCallback<void(int)> callback) override {
    VLOG(1) << "RegisterApp (Inactive)";
    PostReply(FROM_HERE, std::move(callback), kInactiveCode);
  }

  void GetAppStates(base::OnceCallback<void(const std::vector<AppState>&)> callback) override {
    VLOG(1) << "GetAppStates (Inactive)";
    PostReply(FROM_HERE, std::move(callback), std::vector<AppState>());
  }

  void RunPeriodicTasks(base::OnceClosure callback) override {
    VLOG(1) << "RunPeriodicTasks (Inactive)";
    std::move(callback).Run();
  }

  void CheckForUpdate(const std::string& app_id, UpdateService_Priority priority,
                      UpdateService_PolicySameVersionUpdate policy_same_version_update,
                      const std::string& language, StateChangeCallback state_update,
                      Callback callback) override {
    VLOG(1) << "CheckForUpdate (Inactive)";
    PostReply(FROM_HERE, std::move(callback), UpdateService_Result::kInactive);
  }

  void Update(const std::string& app_id, const std::string& install_data_index,
              UpdateService_Priority priority,
              UpdateService_PolicySameVersionUpdate policy_same_version_update,
              const std::string& language, StateChangeCallback state_update,
              Callback callback) override {
    VLOG(1) << "Update (Inactive)";
    PostReply(FROM_HERE, std::move(callback), UpdateService_Result::kInactive);
  }

  void UpdateAll(StateChangeCallback state_update, Callback callback) override {
    VLOG(1) << "UpdateAll (Inactive)";
    PostReply(FROM_HERE, std::move(callback), UpdateService_Result::kInactive);
  }

  void Install(const RegistrationRequest& registration, const std::string& client_install_data,
               const std::string& install_data_index, UpdateService_Priority priority,
               const std::string& language, StateChangeCallback state_update,
               Callback callback) override {
    VLOG(1) << "Install (Inactive)";
    PostReply(FROM_HERE, std::move(callback), UpdateService_Result::kInactive);
  }

  void CancelInstalls(const std::string& app_id) override {
    VLOG(1) << "CancelInstalls (Inactive)";
  }

  void RunInstaller(const std::string& app_id, const base::FilePath& installer_path,
                    const std::string& install_args, const std::string& install_data,
                    const std::string& install_settings, const std::string& language,
                    StateChangeCallback state_update, Callback callback) override {
    VLOG(1) << "RunInstaller (Inactive)";
    PostReply(FROM_HERE, std::move(callback), UpdateService_Result::kInactive);
  }

  void GetUpdaterState(base::OnceCallback<void(const UpdaterState&)> callback) override {
    VLOG(1) << "GetUpdaterState (Inactive)";
    PostReply(FROM_HERE, std::move(callback), UpdaterState());
  }

  void GetPoliciesJson(base::OnceCallback<void(const std::string&)> callback) override {
    VLOG(1) << "GetPoliciesJson (Inactive)";
    PostReply(FROM_HERE, std::move(callback), std::string());
  }
};

}  // namespace

base::scoped_refptr<UpdateService> MakeInactiveUpdateService() {
  return base::MakeRefCounted<UpdateServiceImplInactive>();
}

}  // namespace updater
