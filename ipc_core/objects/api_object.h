#ifndef IPC_CORE_OBJECTS_API_OBJECT_H_
#define IPC_CORE_OBJECTS_API_OBJECT_H_

#include <stdint.h>

#include "base/memory/ref_counted.h"
#include "ipc_core/ipc_core.h"

namespace ipc_core {

class Router;

enum class ObjectKind : uint32_t { kNode = 0, kPortal = 1, kBox = 2, kTransport = 3, kParcel = 4 };

// What a handle names. The handle is the object's address and stands for one reference to it.
// Each derived class says its kind in `static constexpr ObjectKind kKind`.
class APIObject : public base::RefCountedThreadSafe<APIObject> {
 public:
  // Null for the invalid handle. The reference stays with the handle.
  static APIObject* FromHandle(Handle handle) { return reinterpret_cast<APIObject*>(handle); }

  // These two turn a handle into its reference and back.
  static base::scoped_refptr<APIObject> TakeFromHandle(Handle handle) {
    return base::scoped_refptr<APIObject>::Adopt(FromHandle(handle));
  }
  static Handle ReleaseAsHandle(base::scoped_refptr<APIObject> object) {
    return reinterpret_cast<Handle>(object.release());
  }

  // Adds no reference.
  Handle handle() const { return reinterpret_cast<Handle>(this); }
  ObjectKind kind() const { return kind_; }

  // The handle's owner is done with the object, which may live on for others.
  virtual Result Close() = 0;

  // Whether the object may be attached to a parcel that is put on `sender`.
  virtual bool CanSendFrom(Router& sender) { return false; }

 protected:
  explicit APIObject(ObjectKind kind) : kind_(kind) {}
  virtual ~APIObject() = default;

 private:
  friend class base::RefCountedThreadSafe<APIObject>;

  const ObjectKind kind_;
};

// The object as a `T`, or null if there is none or it is of another kind.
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
