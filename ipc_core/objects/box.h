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

// Contains an object that isn't a portal, so that a parcel can carry the object. May be used by
// only one thread at a time.
class Box final : public APIObject {
 public:
  static constexpr ObjectKind kKind = ObjectKind::kBox;

  explicit Box(DriverObject object) : APIObject(kKind), contents_(std::move(object)) {}
  explicit Box(ApplicationObject object) : APIObject(kKind), contents_(std::move(object)) {}
  explicit Box(base::scoped_refptr<ParcelObject> subparcel)
      : APIObject(kKind), contents_(std::move(subparcel)) {}

  // Each of these functions returns the contents of the box, or null if the box contains something
  // else.
  DriverObject* driver_object() { return std::get_if<DriverObject>(&contents_); }
  ApplicationObject* application_object() { return std::get_if<ApplicationObject>(&contents_); }
  ParcelObject* subparcel();

  // Describes the contents and leaves them in the box. Returns `kInvalidArgument` if the box is
  // empty.
  Result Peek(BoxContents& contents);
  // Describes the contents and gives them to the caller. Returns `kInvalidArgument` if the box is
  // empty.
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
