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

// Counts the connections that untrusted peers have to one server, or something else that they can
// keep there. May be used on any thread.
class UntrustedPeerAdmission : public base::RefCountedThreadSafe<UntrustedPeerAdmission> {
 public:
  // Of connections.
  static constexpr int kMaxPerUser = 16;
  static constexpr int kMaxTogether = 128;

  // The place of one of them, which is free again when this goes.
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

  // `what` is how the log calls them.
  explicit UntrustedPeerAdmission(const char* what = "connections", int max_per_user = kMaxPerUser,
                                  int max_together = kMaxTogether)
      : what_(what), max_per_user_(max_per_user), max_together_(max_together) {}

  // Null when there is no room. The log says so once, until there is room again.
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
  // Only users who have places.
  std::map<uid_t, Count> by_user_;
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_UNTRUSTED_PEER_ADMISSION_H_
