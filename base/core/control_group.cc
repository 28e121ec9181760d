#include "base/core/control_group.h"

#include <fcntl.h>
#include <glob.h>
#include <unistd.h>

#include "base/core/scoped_fd.h"

namespace base {
namespace {

void Join(const char* members) {
  const ScopedFD file(open(members, O_WRONLY | O_CLOEXEC));
  if (file.is_valid()) (void)!write(file.get(), "0", 1);
}

}  // namespace

// With version 2 of control groups there is one hierarchy. With version 1 there are several, and
// the process joins the topmost group of each.
void JoinTopmostControlGroup() {
  constexpr char kOnly[] = "/sys/fs/cgroup/cgroup.procs";
  if (access(kOnly, F_OK) == 0) return Join(kOnly);
  glob_t groups;
  glob("/sys/fs/cgroup/*/cgroup.procs", 0, nullptr, &groups);
  for (size_t i = 0; i < groups.gl_pathc; ++i) Join(groups.gl_pathv[i]);
  globfree(&groups);
}

}  // namespace base
