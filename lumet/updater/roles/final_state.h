#ifndef LUMET_UPDATER_ROLES_FINAL_STATE_H_
#define LUMET_UPDATER_ROLES_FINAL_STATE_H_

#include "lumet/updater/service/records.h"

namespace updater {

// Tells whether an operation on one application has worked. The service's result alone doesn't: it
// is kSuccess also after a download or an installer has failed.
class FinalState {
 public:
  void Note(const UpdateState& state) { last_ = state; }

  // The last that was noted, with what went wrong.
  const UpdateState& last() const { return last_; }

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
