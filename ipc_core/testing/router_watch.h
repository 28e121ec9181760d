#ifndef IPC_CORE_TESTING_ROUTER_WATCH_H_
#define IPC_CORE_TESTING_ROUTER_WATCH_H_

#include <stddef.h>

#include <map>

#include "base/memory/ref_counted.h"
#include "ipc_core/objects/api_object.h"

namespace ipc_core {

// Checks whether the routers of portals are released when they are no longer needed. This class
// holds one reference to each router. A router is unused when no other reference to it is left. Not
// thread-safe.
class RouterWatch {
 public:
  // Adds the router of `portal`, and returns `portal`.
  Handle Add(Handle portal) {
    routers_.emplace(portal, APIObject::FromHandle(portal));
    return portal;
  }

  // Destroys the unused routers, which also closes the portals in their parcels. Returns true if
  // there were any unused routers.
  bool ForgetUnused() {
    return std::erase_if(routers_, [](const auto& entry) { return entry.second->HasOneRef(); }) > 0;
  }

  size_t size() const { return routers_.size(); }

 private:
  std::map<Handle, base::scoped_refptr<APIObject>> routers_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_TESTING_ROUTER_WATCH_H_
