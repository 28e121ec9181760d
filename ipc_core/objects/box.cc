/*
 * Lets a caller look into a box, take the contents out, and ask whether the box may be sent. The
 * variant `contents_` holds one alternative at a time, so the functions try the typed accessors in
 * turn and treat the box as empty if all return null. `Unbox` builds on `Peek` and `Close`.
 */
#include "ipc_core/objects/box.h"

#include <algorithm>

namespace ipc_core {

ParcelObject* Box::subparcel() {
  const auto* subparcel = std::get_if<base::scoped_refptr<ParcelObject>>(&contents_);
  return subparcel ? subparcel->get() : nullptr;
}

Result Box::Peek(BoxContents& contents) {
  if (const DriverObject* object = driver_object()) {
    contents.type = BoxType::kDriverObject;
    contents.object = object->handle();
  } else if (const ApplicationObject* object = application_object()) {
    contents.type = BoxType::kApplicationObject;
    contents.object = object->object();
    contents.serializer = object->serializer();
    contents.destructor = object->destructor();
  } else if (const ParcelObject* object = subparcel()) {
    contents.type = BoxType::kSubparcel;
    contents.object = object->handle();
  } else {
    return Result::kInvalidArgument;
  }
  return Result::kOk;
}

Result Box::Unbox(BoxContents& contents) {
  const Result result = Peek(contents);
  // Ownership must leave the box before `Close` destroys what is still in it. For an empty box,
  // none of the three conditions holds, and the error from `Peek` is returned.
  if (DriverObject* object = driver_object()) contents.object = object->release();
  if (ApplicationObject* object = application_object()) object->Disown();
  if (ParcelObject* object = subparcel()) contents.object = ReleaseAsHandle(object);
  Close();
  return result;
}

Result Box::Close() {
  contents_.emplace<std::monostate>();
  return Result::kOk;
}

bool Box::CanSendFrom(Router& sender) {
  if (const DriverObject* object = driver_object()) return object->IsSerializable();
  if (const ParcelObject* object = subparcel()) {
    // An attached object that hasn't arrived is null and makes the whole parcel unsendable.
    return std::ranges::all_of(object->parcel()->objects(), [&](const auto& attached) {
      return attached && attached->CanSendFrom(sender);
    });
  }
  return application_object() != nullptr;
}

}  // namespace ipc_core
