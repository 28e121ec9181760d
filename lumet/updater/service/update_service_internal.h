#ifndef LUMET_UPDATER_SERVICE_UPDATE_SERVICE_INTERNAL_H_
#define LUMET_UPDATER_SERVICE_UPDATE_SERVICE_INTERNAL_H_

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"

namespace updater {

// How the wake job reaches one particular version of the updater; `UpdateService` always leads to
// the active one.
//
// Belongs to one sequence. `callback` runs there exactly once, whatever happens, and possibly
// before the call returns.
class UpdateServiceInternal : public base::RefCountedThreadSafe<UpdateServiceInternal> {
 public:
  // Does this version's hourly work. The active one has the periodic tasks run, a newer one tries
  // whether it could take over, and an older one does nothing.
  virtual void Run(base::OnceClosure callback) = 0;

  // Does nothing. To start the server is the point: that is when a version takes over.
  virtual void Hello(base::OnceClosure callback) = 0;

 protected:
  friend class base::RefCountedThreadSafe<UpdateServiceInternal>;
  virtual ~UpdateServiceInternal() = default;
};

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_UPDATE_SERVICE_INTERNAL_H_
