#ifndef LUMET_UPDATER_SERVICE_UPDATE_SERVICE_INTERNAL_H_
#define LUMET_UPDATER_SERVICE_UPDATE_SERVICE_INTERNAL_H_

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"

namespace updater {

// Calls one particular version of the updater, even if it isn't the active version. The hourly job
// uses this interface for each installed version. `UpdateService`, in contrast, always calls the
// active version.
//
// Use the service on one sequence. `callback` runs there exactly once, even if the call fails, and
// possibly before the function returns.
class UpdateServiceInternal : public base::RefCountedThreadSafe<UpdateServiceInternal> {
 public:
  // Does the hourly work of this version. The active version runs the periodic tasks. A newer
  // version tests whether it works on this machine, so that it can become the active one. An older
  // version does nothing.
  virtual void Run(base::OnceClosure callback) = 0;

  // Does nothing, but makes sure that the background process of this version is running. When that
  // process starts, the version becomes the active one if it is ready for that.
  virtual void Hello(base::OnceClosure callback) = 0;

 protected:
  friend class base::RefCountedThreadSafe<UpdateServiceInternal>;
  virtual ~UpdateServiceInternal() = default;
};

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_UPDATE_SERVICE_INTERNAL_H_
