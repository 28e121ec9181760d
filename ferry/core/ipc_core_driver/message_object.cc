#include "ferry/core/ipc_core_driver/message_object.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/features.h"
#include "ferry/core/ipc_core_driver/data_pipe.h"
#include "ferry/core/ipc_core_driver/driver.h"
#include "ferry/core/ipc_core_driver/node.h"

namespace ferry::core {
namespace {

using ipc_core::Result;

constexpr size_t kMinCapacity = 32;
constexpr size_t kMaxCapacity = UINT32_MAX;

// Translates a result of the core into the one that the C API returns for message pipes.
FerryResult ToPipeResult(Result result) {
  switch (result) {
    case Result::kNotFound:
      return FerryResult::kFailedPrecondition;
    case Result::kUnavailable:
    case Result::kResourceExhausted:
      return FerryResult::kShouldWait;
    default:
      return ToFerryResult(result);
  }
}

std::vector<base::scoped_refptr<DataPipeEnd>> FindDataPipeEnds(
    std::span<const ipc_core::Handle> handles) {
  std::vector<base::scoped_refptr<DataPipeEnd>> ends;
  for (const ipc_core::Handle handle : handles)
    if (auto end = DataPipeEnd::FromBox(handle)) ends.push_back(std::move(end));
  return ends;
}

}  // namespace

MessageObject::~MessageObject() {
  CloseHandles();
  if (context_ && destructor_) destructor_(context_);
  CloseHandle(parcel_);
}

void MessageObject::CloseHandles() {
  for (const ipc_core::Handle handle : std::exchange(handles_, {})) CloseHandle(handle);
}

// ---- Bytes and handles ----

FerryResult MessageObject::ReserveCapacity(uint32_t payload_size, uint32_t* capacity) {
  if (context_ || committed_ || size_ > 0) return FerryResult::kFailedPrecondition;
  capacity_ = 0;
  Reallocate(std::max<size_t>(payload_size, kMinCapacity));
  if (capacity) *capacity = capacity_;
  return FerryResult::kOk;
}

FerryResult MessageObject::AppendData(uint32_t additional_bytes,
                                      std::span<const FerryHandle> handles, bool commit,
                                      void** buffer, uint32_t* capacity) {
  if (context_ || committed_) return FerryResult::kFailedPrecondition;
  if (additional_bytes > kMaxCapacity - size_) return FerryResult::kResourceExhausted;
  const size_t needed = std::max(size_ + additional_bytes, kMinCapacity);
  if (capacity_ < needed) {
    static const bool doubles_capacity =
        base::FeatureList::IsEnabled(base::kFerryFixGeometricBufferGrowth);
    Reallocate(std::clamp(2 * (doubles_capacity ? capacity_ : size_), needed, kMaxCapacity));
  }
  size_ += additional_bytes;
  handles_.insert(handles_.end(), handles.begin(), handles.end());
  committed_ = commit;
  if (buffer) *buffer = buffer_.get();
  if (capacity) *capacity = capacity_;
  return FerryResult::kOk;
}

void MessageObject::Reallocate(size_t capacity) {
  auto buffer = std::make_unique_for_overwrite<uint8_t[]>(capacity);
  // Copy the whole buffer and not only the payload: a caller may fill the buffer first, and make
  // the payload longer afterwards.
  std::copy_n(buffer_.get(), capacity_, buffer.get());
  buffer_ = std::move(buffer);
  capacity_ = capacity;
}

FerryResult MessageObject::GetData(void** buffer, uint32_t* size) {
  if (context_ || (!parcel_ && !committed_)) return FerryResult::kFailedPrecondition;
  if (buffer) *buffer = buffer_.get();
  if (size) *size = size_;
  return FerryResult::kOk;
}

FerryResult MessageObject::GetDataAndHandles(void** buffer, uint32_t* size, FerryHandle* handles,
                                             uint32_t* handle_count) {
  if (handles_taken_) return FerryResult::kNotFound;
  if (const FerryResult result = GetData(buffer, size); result != FerryResult::kOk) return result;
  const size_t room = handle_count ? std::exchange(*handle_count, handles_.size()) : 0;
  if (handles_.empty()) return FerryResult::kOk;
  if (!handles || room < handles_.size()) return FerryResult::kResourceExhausted;
  std::ranges::copy(std::exchange(handles_, {}), handles);
  handles_taken_ = true;
  return FerryResult::kOk;
}

// ---- Contexts ----

FerryResult MessageObject::SetContext(uintptr_t context, MessageContextSerializer serializer,
                                      MessageContextDestructor destructor) {
  if (context && context_) return FerryResult::kAlreadyExists;
  if (HasContents()) return FerryResult::kFailedPrecondition;
  context_ = context;
  serializer_ = serializer;
  destructor_ = destructor;
  return FerryResult::kOk;
}

FerryResult MessageObject::Serialize() {
  if (HasContents()) return FerryResult::kFailedPrecondition;
  if (!serializer_) return FerryResult::kNotFound;
  const uintptr_t context = std::exchange(context_, 0);
  const MessageContextDestructor destructor = std::exchange(destructor_, nullptr);
  std::exchange(serializer_, nullptr)(reinterpret_cast<FerryMessageHandle>(this), context);
  if (destructor) destructor(context);
  // The core calls `SerializeForBox` several times, but only the first call may serialize the
  // message. If there is a buffer, the later calls know that the message is already serialized. So
  // even an empty message needs a buffer.
  if (!buffer_) Reallocate(kMinCapacity);
  return FerryResult::kOk;
}

// ---- Writing ----

FerryResult MessageObject::Write(ipc_core::Handle portal, std::unique_ptr<MessageObject> message) {
  return ToPipeResult(message->context_ ? PutBoxed(portal, std::move(message))
                                        : message->PutContents(portal));
}

Result MessageObject::PutContents(ipc_core::Handle portal) {
  DetachControlPortals();
  const Result result = GetIpcCoreApi().Put(portal, buffer_.get(), size_, handles_.data(),
                                            handles_.size(), 0, nullptr);
  if (result == Result::kOk) handles_.clear();
  return result;
}

Result MessageObject::PutBoxed(ipc_core::Handle portal, std::unique_ptr<MessageObject> message) {
  const ipc_core::BoxContents contents = {
      .type = ipc_core::BoxType::kApplicationObject,
      .object = reinterpret_cast<uintptr_t>(message.release()),
      .serializer =
          [](uint64_t object, uint32_t, const void*, void* data, size_t* size,
             ipc_core::Handle* handles, size_t* handle_count) {
            return reinterpret_cast<MessageObject*>(object)->SerializeForBox(data, size, handles,
                                                                             handle_count);
          },
      .destructor = [](uint64_t object, uint32_t,
                       const void*) { delete reinterpret_cast<MessageObject*>(object); }};
  ipc_core::Handle box;
  CHECK(GetIpcCoreApi().Box(GetIpcCoreNode(), &contents, 0, nullptr, &box) == Result::kOk);
  const Result result = GetIpcCoreApi().Put(portal, nullptr, 0, &box, 1, 0, nullptr);
  if (result != Result::kOk) CloseHandle(box);
  return result;
}

Result MessageObject::SerializeForBox(void* data, size_t* size, ipc_core::Handle* handles,
                                      size_t* handle_count) {
  if (Serialize() == FerryResult::kNotFound) return Result::kFailedPrecondition;
  DetachControlPortals();
  const bool bytes_fit = RequestRoom(size, size_);
  const bool handles_fit = RequestRoom(handle_count, handles_.size());
  if (!bytes_fit || !handles_fit) return Result::kResourceExhausted;
  if ((size_ > 0 && !data) || (!handles_.empty() && !handles)) return Result::kInvalidArgument;
  std::copy_n(buffer_.get(), size_, static_cast<uint8_t*>(data));
  std::ranges::copy(std::exchange(handles_, {}), handles);
  return Result::kOk;
}

void MessageObject::DetachControlPortals() {
  if (std::exchange(control_portals_detached_, true)) return;
  for (const auto& end : FindDataPipeEnds(handles_)) handles_.push_back(end->TakeControlPortal());
}

// ---- Reading ----

FerryResult MessageObject::Read(ipc_core::Handle portal, std::unique_ptr<MessageObject>* result) {
  ipc_core::Handle parcel;
  const Result got = GetIpcCoreApi().Get(portal, ipc_core::kGetPartial, nullptr, nullptr, nullptr,
                                         nullptr, nullptr, &parcel);
  if (got != Result::kOk) return ToPipeResult(got);
  auto message = std::make_unique<MessageObject>();
  message->TakeContents(parcel);
  *result = Unbox(std::move(message));
  (*result)->ReattachControlPortals();
  return FerryResult::kOk;
}

void MessageObject::TakeContents(ipc_core::Handle parcel) {
  CloseHandle(std::exchange(parcel_, parcel));
  size_t size = 0, handle_count = 0;
  GetIpcCoreApi().Get(parcel, 0, nullptr, nullptr, &size, nullptr, &handle_count, nullptr);
  Reallocate(size);
  handles_.resize(handle_count);
  CHECK(GetIpcCoreApi().Get(parcel, 0, nullptr, buffer_.get(), &size, handles_.data(),
                            &handle_count, nullptr) == Result::kOk);
  size_ = size;
  control_portals_detached_ = true;
}

std::unique_ptr<MessageObject> MessageObject::Unbox(std::unique_ptr<MessageObject> message) {
  if (message->size_ > 0 || message->handles_.size() != 1) return message;
  const ipc_core::Handle box = message->handles_.front();
  ipc_core::BoxContents contents;
  if (GetIpcCoreApi().Unbox(box, ipc_core::kUnboxPeek, nullptr, &contents) != Result::kOk ||
      contents.type == ipc_core::BoxType::kDriverObject) {
    return message;
  }
  message->handles_.clear();
  CHECK(GetIpcCoreApi().Unbox(box, 0, nullptr, &contents) == Result::kOk);
  if (contents.type == ipc_core::BoxType::kApplicationObject)
    return std::unique_ptr<MessageObject>(reinterpret_cast<MessageObject*>(contents.object));
  message->TakeContents(contents.object);
  message->committed_ = true;
  return message;
}

void MessageObject::ReattachControlPortals() {
  if (!std::exchange(control_portals_detached_, false)) return;
  const auto ends = FindDataPipeEnds(handles_);
  if (handles_.size() < 2 * ends.size()) return CloseHandles();
  for (auto end = ends.rbegin(); end != ends.rend(); ++end) {
    if (!(*end)->SetControlPortal(handles_.back())) return CloseHandles();
    handles_.pop_back();
  }
}

void MessageObject::NotifyBadMessage(std::string_view error) const {
  auto text = std::make_unique<std::string>("Received bad user message: ");
  text->append(error);
  const auto context = reinterpret_cast<uintptr_t>(text.get());
  if (!parcel_ || GetIpcCoreApi().Reject(parcel_, context, 0, nullptr) != Result::kOk)
    return ReportToDefaultProcessErrorHandler(error);
  // `ReportBadTransportActivity` in driver.cc has already deleted the text.
  (void)text.release();
}

}  // namespace ferry::core
