#ifndef IPC_CORE_OBJECTS_APPLICATION_OBJECT_H_
#define IPC_CORE_OBJECTS_APPLICATION_OBJECT_H_

#include <stdint.h>

#include <memory>

#include "ipc_core/ipc_core.h"

namespace ipc_core {

class NodeLinkMemory;
class Parcel;

// Owns a value of the application, which stays as it is until it has to leave its node.
class ApplicationObject {
 public:
  // Either function may be null.
  ApplicationObject(uint64_t object, ApplicationObjectSerializer serializer,
                    ApplicationObjectDestructor destructor)
      : object_(object), serializer_(serializer), destructor_(destructor) {}
  ApplicationObject(ApplicationObject&& other) noexcept;
  ApplicationObject& operator=(ApplicationObject&&) = delete;
  ~ApplicationObject();

  uint64_t object() const { return object_; }
  ApplicationObjectSerializer serializer() const { return serializer_; }
  ApplicationObjectDestructor destructor() const { return destructor_; }

  // The value is the application's again: its destructor won't be called.
  void Disown() { destructor_ = nullptr; }

  // A new parcel with the object's bytes, in `memory` if there is room, and its handles. Null if
  // the object can't be serialized.
  std::unique_ptr<Parcel> Serialize(NodeLinkMemory* memory) const;

 private:
  const uint64_t object_;
  const ApplicationObjectSerializer serializer_;
  ApplicationObjectDestructor destructor_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_OBJECTS_APPLICATION_OBJECT_H_
