#ifndef LUMET_UPDATER_ROLES_FINAL_STATE_H_
#define LUMET_UPDATER_ROLES_FINAL_STATE_H_

#include "lumet/updater/service/records.h"

namespace updater {

// Finds out whether an application was installed or updated. The result that the update service
// returns doesn't show this: it is kSuccess even if the download or the installer has failed. But
// the last state that the service has reported contains the failure.
class FinalState {
 public:
  // Has to be called with each state that the service reports.
  void Note(const UpdateState& state) { last_ = state; }

  // The last state. After a failure it contains the error codes.
  const UpdateState& last() const { return last_; }

  // Returns `result`, which the service has returned. But if `result` is kSuccess although the last
  // state is an error, returns kInstallFailed instead.
  UpdateService_Result Judge(UpdateService_Result result) const {
    const bool has_failed = last_.state == UpdateState_State::kUpdateError;
    return has_failed && result == UpdateService_Result::kSuccess
               ? UpdateService_Result::kInstallFailed
               : result;
  }

 private:
  UpdateState last_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_FINAL_STATE_H_
