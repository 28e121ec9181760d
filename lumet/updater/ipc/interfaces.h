#ifndef LUMET_UPDATER_IPC_INTERFACES_H_
#define LUMET_UPDATER_IPC_INTERFACES_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <vector>

#include "ferry/public/wire/base_types.h"
#include "ferry/public/wire/interface.h"
#include "lumet/updater/service/registration_wire.h"
#include "lumet/updater/service/update_service.h"

// The IPC interfaces of the updater's services, with the format of their messages. Browsers and
// updaters of different versions exchange these messages. So never change what exists here. New
// methods, parameters and values can be added in the way that ferry/public/bindings/bindings.h
// describes.
namespace ferry {

template <>
struct Enum<updater::UpdateService_Result>
    : Values<
          updater::UpdateService_Result::kSuccess, updater::UpdateService_Result::kUpdateInProgress,
          updater::UpdateService_Result::kUpdateCanceled,
          updater::UpdateService_Result::kRetryLater, updater::UpdateService_Result::kServiceFailed,
          updater::UpdateService_Result::kUpdateCheckFailed,
          updater::UpdateService_Result::kAppNotFound,
          updater::UpdateService_Result::kInvalidArgument, updater::UpdateService_Result::kInactive,
          updater::UpdateService_Result::kIPCConnectionFailed,
          updater::UpdateService_Result::kInstallFailed,
          updater::UpdateService_Result::kPermissionDenied, updater::UpdateService_Result::kUnknown,
          updater::UpdateService_Result::kServiceStopped,
          updater::UpdateService_Result::kEulaRequiredOrOemMode,
          updater::UpdateService_Result::kFetchPoliciesFailed>,
      OrElse<updater::UpdateService_Result::kUnknown> {};

template <>
struct Enum<updater::UpdateState_State>
    : Values<updater::UpdateState_State::kUnknown, updater::UpdateState_State::kNotStarted,
             updater::UpdateState_State::kCheckingForUpdates,
             updater::UpdateState_State::kUpdateAvailable, updater::UpdateState_State::kDownloading,
             updater::UpdateState_State::kInstalling, updater::UpdateState_State::kUpdated,
             updater::UpdateState_State::kNoUpdate, updater::UpdateState_State::kUpdateError,
             updater::UpdateState_State::kDecompressing, updater::UpdateState_State::kPatching>,
      OrElse<updater::UpdateState_State::kUnknown> {};

template <>
struct Enum<updater::UpdateService_Priority> : Values<updater::UpdateService_Priority::kUnknown,
                                                      updater::UpdateService_Priority::kBackground,
                                                      updater::UpdateService_Priority::kForeground>,
                                               OrElse<updater::UpdateService_Priority::kUnknown> {};

template <>
struct Enum<updater::UpdateService_PolicySameVersionUpdate>
    : Values<updater::UpdateService_PolicySameVersionUpdate::kNotAllowed,
             updater::UpdateService_PolicySameVersionUpdate::kAllowed>,
      OrElse<updater::UpdateService_PolicySameVersionUpdate::kNotAllowed> {};

template <>
struct Enum<updater::PolicyFetchReason>
    : Values<updater::PolicyFetchReason::kUnspecified, updater::PolicyFetchReason::kUserRequest,
             updater::PolicyFetchReason::kScheduled>,
      OrElse<updater::PolicyFetchReason::kUnspecified> {};

template <>
struct Record<updater::AppState>
    : Fields<&updater::AppState::app_id, &updater::AppState::version, &updater::AppState::ap,
             &updater::AppState::brand_code, &updater::AppState::brand_path,
             &updater::AppState::existence_checker_path, &updater::AppState::ap_path,
             &updater::AppState::ap_key, &updater::AppState::version_path,
             &updater::AppState::version_key, &updater::AppState::cohort> {};

template <>
struct Record<updater::UpdateState>
    : Fields<&updater::UpdateState::app_id, &updater::UpdateState::state,
             &updater::UpdateState::next_version, &updater::UpdateState::downloaded_bytes,
             &updater::UpdateState::total_bytes, &updater::UpdateState::install_progress,
             &updater::UpdateState::error_category, &updater::UpdateState::error_code,
             &updater::UpdateState::extra_code1, &updater::UpdateState::installer_text,
             &updater::UpdateState::installer_cmd_line> {};

template <>
struct Record<updater::UpdaterState>
    : Fields<&updater::UpdaterState::updater_version, &updater::UpdaterState::executable_dir_names,
             &updater::UpdaterState::last_checked, &updater::UpdaterState::last_started> {};

}  // namespace ferry

namespace updater::idl {

// Receives the states of one operation and, at the end, its result.
struct StateChangeObserver {
  static constexpr char kName[] = "updater.idl.StateChangeObserver";
  using OnStateChange = ferry::Method<0, "OnStateChange", void(UpdateState)>;
  using OnComplete = ferry::Method<1, "OnComplete", void(UpdateService_Result)>;
  using All = ferry::Methods<OnStateChange, OnComplete>;
};

// The methods correspond to those of `updater::UpdateService`, which explains them.
struct UpdateService {
  static constexpr char kName[] = "updater.idl.UpdateService";

  // The reply of methods that report their progress. It is sent before the operation starts, and
  // contains one end of a new pipe. The client reads the states and the result from that pipe.
  using Observed = ferry::Reply<ferry::PendingReceiver<StateChangeObserver>>;
  using Language = ferry::Since<3, std::optional<std::string>>;
  using Priority = UpdateService_Priority;
  using SameVersion = UpdateService_PolicySameVersionUpdate;
  using Text = std::string;

  // Returns the text "invalid" if the updater isn't the active version.
  using GetVersion = ferry::Method<0, "GetVersion", ferry::Reply<Text>()>;
  using FetchPolicies =
      ferry::Method<1, "FetchPolicies", ferry::Reply<int32_t>(ferry::Since<4, PolicyFetchReason>)>;
  // The last parameter is `RegistrationRequest::keeps_place`.
  using RegisterApp =
      ferry::Method<2, "RegisterApp",
                    ferry::Reply<int32_t>(RegistrationRequest, ferry::Since<5, bool>)>;
  using GetAppStates = ferry::Method<3, "GetAppStates", ferry::Reply<std::vector<AppState>>()>;
  using RunPeriodicTasks = ferry::Method<4, "RunPeriodicTasks", ferry::Reply<>()>;
  using UpdateAll = ferry::Method<5, "UpdateAll", Observed()>;
  // If the `bool` is true, the updater only checks for an update, as in `CheckForUpdate`. Clients
  // that are too old to know `CheckForUpdate` call `Update` in this way.
  using Update =
      ferry::Method<6, "Update",
                    Observed(Text, Text, Priority, SameVersion, ferry::Since<1, bool>, Language)>;
  using Install =
      ferry::Method<7, "Install", Observed(RegistrationRequest, Text, Text, Priority, Language)>;
  using CancelInstalls = ferry::Method<8, "CancelInstalls", void(Text)>;
  using RunInstaller =
      ferry::Method<9, "RunInstaller", Observed(Text, base::FilePath, Text, Text, Text, Language)>;
  using CheckForUpdate =
      ferry::Method<10, "CheckForUpdate", Observed(Text, Priority, SameVersion, Language)>;
  using GetUpdaterState = ferry::Method<11, "GetUpdaterState", ferry::Reply<UpdaterState>()>;
  using GetPoliciesJson = ferry::Method<12, "GetPoliciesJson", ferry::Reply<Text>()>;

  using All = ferry::Methods<GetVersion, FetchPolicies, RegisterApp, GetAppStates, RunPeriodicTasks,
                             UpdateAll, Update, Install, CancelInstalls, RunInstaller,
                             CheckForUpdate, GetUpdaterState, GetPoliciesJson>;
};

struct UpdateServiceInternal {
  static constexpr char kName[] = "updater.idl.UpdateServiceInternal";
  using Run = ferry::Method<0, "Run", ferry::Reply<>()>;
  using Hello = ferry::Method<1, "Hello", ferry::Reply<>()>;
  using All = ferry::Methods<Run, Hello>;
};

}  // namespace updater::idl

#endif  // LUMET_UPDATER_IPC_INTERFACES_H_
