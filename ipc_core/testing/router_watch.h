#ifndef IPC_CORE_TESTING_ROUTER_WATCH_H_
#define IPC_CORE_TESTING_ROUTER_WATCH_H_

#include <stddef.h>

#include <map>

#include "base/memory/ref_counted.h"
#include "ipc_core/objects/api_object.h"

namespace ipc_core {

// Tells whether the routers behind portals are ever let go, by holding a reference to each and
// looking whether that has become the last. Not thread-safe.
class RouterWatch {
 public:
  // Returns `portal`.
  Handle Add(Handle portal) {
    routers_.emplace(portal, APIObject::FromHandle(portal));
    return portal;
  }

  // Destroys the routers that nobody else refers to, which closes the portals in their parcels.
  // True if there were any.
  bool ForgetUnused() {
    return std::erase_if(routers_, [](const auto& entry) { return entry.second->HasOneRef(); }) > 0;
  }

  size_t size() const { return routers_.size(); }

 private:
  std::map<Handle, base::scoped_refptr<APIObject>> routers_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_TESTING_ROUTER_WATCH_H_
