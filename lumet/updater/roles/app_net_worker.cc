#include "lumet/updater/roles/app_net_worker.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include "base/diagnostics/logging.h"
#include "base/process/mach_port_rendezvous.h"
#include "lumet/updater/net/fetch_service_impl.h"
#include "lumet/updater/roles/app_serving.h"

namespace updater {
namespace {

constexpr int kStillPrivileged = 85;

bool Become(uid_t user, gid_t group) {
  return setgroups(0, nullptr) == 0 && setresgid(group, group, group) == 0 &&
         setresuid(user, user, user) == 0;
}

bool CanBecomeRoot() { return setuid(0) == 0 || setgid(0) == 0; }

}  // namespace

base::scoped_refptr<App> MakeAppNetWorker() {
  return base::MakeRefCounted<AppServing<FetchServiceImpl>>();
}

int DropNetWorkerPrivileges() {
  if (getuid() != 0 && geteuid() != 0) return 0;
  // Receives the IPC channel from the parent while this process still runs as root. The parent
  // gives the channel only to a process that runs as the parent's user.
  base::MachPortRendezvousClient::GetInstance();

  const passwd* const nobody = getpwnam("nobody");
  if (nobody && Become(nobody->pw_uid, nobody->pw_gid) && !CanBecomeRoot()) return 0;
  PLOG(ERROR) << "Cannot become the user nobody";
  return kStillPrivileged;
}

}  // namespace updater
