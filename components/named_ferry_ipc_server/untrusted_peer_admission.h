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

// Limits the connections that untrusted users can have to one server. Can also limit other things,
// such as the number of their calls that a server handles at the same time. May be used on any
// thread.
class UntrustedPeerAdmission : public base::RefCountedThreadSafe<UntrustedPeerAdmission> {
 public:
  // The limits for connections.
  static constexpr int kMaxPerUser = 16;
  static constexpr int kMaxTogether = 128;

  // Occupies the place of one connection until it is destroyed.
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

  // `what` is the word for the limited things in log messages.
  explicit UntrustedPeerAdmission(const char* what = "connections", int max_per_user = kMaxPerUser,
                                  int max_together = kMaxTogether)
      : what_(what), max_per_user_(max_per_user), max_together_(max_together) {}

  // Returns null if a limit is reached. Logs that once, and again only if there was room in
  // between.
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
  // Contains only users who have places.
  std::map<uid_t, Count> by_user_;
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_UNTRUSTED_PEER_ADMISSION_H_
