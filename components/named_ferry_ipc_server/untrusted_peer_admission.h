#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_UNTRUSTED_PEER_ADMISSION_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_UNTRUSTED_PEER_ADMISSION_H_

#include <sys/types.h>

#include <map>
#include <memory>
#include <utility>

#include "base/core/lock.h"
#include "base/memory/ref_counted.h"
#include "platform/ports/untrusted_peer_port.h"

namespace ferry {

using platform::IsUntrustedUser;

// Limits the number of connections that untrusted users can have to a server. Can also limit other
// things, such as the number of calls that a server handles for untrusted users at the same time.
// Thread-safe.
class UntrustedPeerAdmission : public base::RefCountedThreadSafe<UntrustedPeerAdmission> {
 public:
  // The limits for connections: of one untrusted user, and of all untrusted users together.
  static constexpr int kMaxPerUser = 16;
  static constexpr int kMaxTogether = 128;

  // Counts as one connection of `user` until it is destroyed.
  class Place {
   public:
    Place(base::scoped_refptr<UntrustedPeerAdmission> admission, uid_t user)
        : admission_(std::move(admission)), user_(user) {}
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;
    ~Place() { admission_->Leave(user_); }

   private:
    const base::scoped_refptr<UntrustedPeerAdmission> admission_;
    const uid_t user_;
  };

  // `what` names the limited things in log messages, for example "connections".
  explicit UntrustedPeerAdmission(const char* what = "connections", int max_per_user = kMaxPerUser,
                                  int max_together = kMaxTogether)
      : what_(what), max_per_user_(max_per_user), max_together_(max_together) {}

  // Counts one more connection of `user`, until the returned object is destroyed. Returns null if a
  // limit is reached. Logs only the first refusal, until one of the counted connections has ended.
  std::unique_ptr<Place> Admit(uid_t user);

 private:
  struct Count {
    int places = 0;
    bool refusal_logged = false;
  };

  void Leave(uid_t user);

  const char* const what_;
  const int max_per_user_;
  const int max_together_;
  base::Lock lock_;
  Count together_;
  // Contains only users who have connections.
  std::map<uid_t, Count> by_user_;
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_UNTRUSTED_PEER_ADMISSION_H_
