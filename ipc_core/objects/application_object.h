#ifndef IPC_CORE_OBJECTS_APPLICATION_OBJECT_H_
#define IPC_CORE_OBJECTS_APPLICATION_OBJECT_H_

#include <stdint.h>

#include <memory>

#include "ipc_core/ipc_core.h"

namespace ipc_core {

class NodeLinkMemory;
class Parcel;

// Owns an object of the application that is in a box. The object is serialized only when it has to
// move to another node.
class ApplicationObject {
 public:
  // `serializer` and `destructor` may be null.
  ApplicationObject(uint64_t object, ApplicationObjectSerializer serializer,
                    ApplicationObjectDestructor destructor)
      : object_(object), serializer_(serializer), destructor_(destructor) {}
  ApplicationObject(ApplicationObject&& other) noexcept;
  ApplicationObject& operator=(ApplicationObject&&) = delete;
  ~ApplicationObject();

  uint64_t object() const { return object_; }
  ApplicationObjectSerializer serializer() const { return serializer_; }
  ApplicationObjectDestructor destructor() const { return destructor_; }

  // Gives the object back to the application, so that `destructor` won't be called.
  void Disown() { destructor_ = nullptr; }

  // Returns a new parcel with the serialized object. The bytes are in `memory` if it has a free
  // block. Returns null if the object can't be serialized.
  std::unique_ptr<Parcel> Serialize(NodeLinkMemory* memory) const;

 private:
  const uint64_t object_;
  const ApplicationObjectSerializer serializer_;
  ApplicationObjectDestructor destructor_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_OBJECTS_APPLICATION_OBJECT_H_
