#ifndef IPC_CORE_OBJECTS_BOX_H_
#define IPC_CORE_OBJECTS_BOX_H_

#include <utility>
#include <variant>

#include "base/memory/ref_counted.h"
#include "ipc_core/driver/driver_object.h"
#include "ipc_core/objects/api_object.h"
#include "ipc_core/objects/application_object.h"
#include "ipc_core/objects/parcel_object.h"

namespace ipc_core {

// Lets something that isn't a portal be attached to a parcel. Used by one thread at a time.
class Box final : public APIObject {
 public:
  static constexpr ObjectKind kKind = ObjectKind::kBox;

  explicit Box(DriverObject object) : APIObject(kKind), contents_(std::move(object)) {}
  explicit Box(ApplicationObject object) : APIObject(kKind), contents_(std::move(object)) {}
  explicit Box(base::scoped_refptr<ParcelObject> subparcel)
      : APIObject(kKind), contents_(std::move(subparcel)) {}

  // Each is null unless that is what the box holds.
  DriverObject* driver_object() { return std::get_if<DriverObject>(&contents_); }
  ApplicationObject* application_object() { return std::get_if<ApplicationObject>(&contents_); }
  ParcelObject* subparcel();

  // Describes the contents, which stay in the box. `kInvalidArgument` if it is empty.
  Result Peek(BoxContents& contents);
  // The same, but they pass to the caller.
  Result Unbox(BoxContents& contents);

  // Destroys the contents.
  Result Close() override;
  bool CanSendFrom(Router& sender) override;

 private:
  ~Box() override = default;

  std::variant<std::monostate, DriverObject, ApplicationObject, base::scoped_refptr<ParcelObject>>
      contents_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_OBJECTS_BOX_H_
