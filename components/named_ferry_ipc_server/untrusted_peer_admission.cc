/*
 * Keeps a total and a count for each user under one lock, and hands out a `Place` only while both
 * are below their limits. Destroying the `Place` calls `Leave`, which lowers both counts again.
 */
#include "components/named_ferry_ipc_server/untrusted_peer_admission.h"

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"

namespace ferry {

std::unique_ptr<UntrustedPeerAdmission::Place> UntrustedPeerAdmission::Admit(uid_t user) {
  const base::AutoLock lock(lock_);
  // Checked before `by_user_` is touched, so a refusal for this reason adds no entry for the user.
  if (together_.places == max_together_) {
    // The flag is set even if the log limit then suppresses the message.
    LOG_IF(WARNING, !std::exchange(together_.refusal_logged, true) && base::IsWithinLogLimit())
        << "Other users have " << max_together_ << " " << what_ << ". Further ones are refused.";
    return nullptr;
  }
  Count& count = by_user_[user];
  if (count.places == max_per_user_) {
    LOG_IF(WARNING, !std::exchange(count.refusal_logged, true) && base::IsWithinLogLimit())
        << "User " << user << " has " << max_per_user_ << " " << what_
        << ". Further ones are refused.";
    return nullptr;
  }
  ++together_.places;
  ++count.places;
  return std::make_unique<Place>(this, user);
}

void UntrustedPeerAdmission::Leave(uid_t user) {
  const base::AutoLock lock(lock_);
  // Assigning a new `Count` also clears `refusal_logged`, so the next refusal is logged again.
  together_ = {.places = together_.places - 1};
  Count& count = by_user_[user];
  count = {.places = count.places - 1};
  if (count.places == 0) by_user_.erase(user);
}

}  // namespace ferry
