#ifndef IPC_CORE_OBJECTS_API_OBJECT_H_
#define IPC_CORE_OBJECTS_API_OBJECT_H_

#include <stdint.h>

#include "base/memory/ref_counted.h"
#include "ipc_core/ipc_core.h"

namespace ipc_core {

class Router;

enum class ObjectKind : uint32_t { kNode = 0, kPortal = 1, kBox = 2, kTransport = 3, kParcel = 4 };

// An object that has a handle. The handle is the object's address and owns one reference to the
// object. Each derived class sets the constant `kKind` to its kind.
class APIObject : public base::RefCountedThreadSafe<APIObject> {
 public:
  // Returns the object of a handle, or null for `kInvalidHandle`. The handle keeps its reference.
  static APIObject* FromHandle(Handle handle) { return reinterpret_cast<APIObject*>(handle); }

  // Takes the reference out of a handle, which must then not be used any more.
  static base::scoped_refptr<APIObject> TakeFromHandle(Handle handle) {
    return base::scoped_refptr<APIObject>::Adopt(FromHandle(handle));
  }
  // Turns the reference `object` into a handle, which then owns the reference.
  static Handle ReleaseAsHandle(base::scoped_refptr<APIObject> object) {
    return reinterpret_cast<Handle>(object.release());
  }

  // Returns the object's handle without adding a reference for it.
  Handle handle() const { return reinterpret_cast<Handle>(this); }
  ObjectKind kind() const { return kind_; }

  // Closes the object for the owner of its handle. The object may continue to exist, because other
  // references keep it alive.
  virtual Result Close() = 0;

  // Returns true if the object may be attached to a parcel that is sent from the portal `sender`.
  virtual bool CanSendFrom(Router& sender) { return false; }

 protected:
  explicit APIObject(ObjectKind kind) : kind_(kind) {}
  virtual ~APIObject() = default;

 private:
  friend class base::RefCountedThreadSafe<APIObject>;

  const ObjectKind kind_;
};

// Returns the object as a `T`. Returns null if there is no object, or if it is of another kind.
template <typename T>
T* ObjectAs(APIObject* object) {
  return object && object->kind() == T::kKind ? static_cast<T*>(object) : nullptr;
}
template <typename T>
T* ObjectAs(Handle handle) {
  return ObjectAs<T>(APIObject::FromHandle(handle));
}

}  // namespace ipc_core

#endif  // IPC_CORE_OBJECTS_API_OBJECT_H_
