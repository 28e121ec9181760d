/*
 * Turns an application object into a parcel through function pointers that the object carries.
 * `Serialize` calls the serializer up to three times: to ask whether it works at all, to learn the
 * sizes, and to fill the buffers.
 */
#include "ipc_core/objects/application_object.h"

#include <utility>
#include <vector>

#include "ipc_core/objects/parcel.h"

namespace ipc_core {

// The source loses its destructor function, so `object_` is destroyed only once.
ApplicationObject::ApplicationObject(ApplicationObject&& other) noexcept
    : object_(other.object_),
      serializer_(other.serializer_),
      destructor_(std::exchange(other.destructor_, nullptr)) {}

ApplicationObject::~ApplicationObject() {
  if (destructor_) destructor_(object_, 0, nullptr);
}

std::unique_ptr<Parcel> ApplicationObject::Serialize(NodeLinkMemory* memory) const {
  if (!serializer_ || serializer_(object_, 0, nullptr, nullptr, nullptr, nullptr, nullptr) ==
                          Result::kFailedPrecondition) {
    return nullptr;
  }

  auto parcel = std::make_unique<Parcel>();
  size_t num_bytes = 0;
  size_t num_handles = 0;
  const Result sizing =
      serializer_(object_, 0, nullptr, nullptr, &num_bytes, nullptr, &num_handles);
  // Success without any buffers means that there is nothing to write, so the parcel stays empty.
  if (sizing == Result::kOk) return parcel;
  if (sizing != Result::kResourceExhausted) return nullptr;

  parcel->AllocateData(num_bytes, /*allow_partial=*/false, memory);
  std::vector<Handle> handles(num_handles);
  if (serializer_(object_, 0, nullptr, parcel->data().data(), &num_bytes, handles.data(),
                  &num_handles) != Result::kOk) {
    return nullptr;
  }
  parcel->CommitData(num_bytes);

  Parcel::Objects objects;
  // The parcel takes over the reference that each written handle owns.
  for (const Handle handle : std::span(handles).first(num_handles))
    objects.push_back(APIObject::TakeFromHandle(handle));
  parcel->SetObjects(std::move(objects));
  return parcel;
}

}  // namespace ipc_core
