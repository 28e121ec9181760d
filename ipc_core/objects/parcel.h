#ifndef IPC_CORE_OBJECTS_PARCEL_H_
#define IPC_CORE_OBJECTS_PARCEL_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <utility>
#include <vector>

#include "base/memory/ref_counted.h"
#include "ipc_core/driver/driver_object.h"
#include "ipc_core/memory/fragment.h"
#include "ipc_core/node/untrusted_peer_budget.h"
#include "ipc_core/objects/api_object.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

class NodeLink;
class NodeLinkMemory;

// One message that travels along a route: bytes and attached objects. A parcel has one owner at a
// time.
//
// The bytes are stored where they have to be copied least: in a block of the shared memory of a
// node link, in the message that brought them, or on the heap. A block is freed by the node that
// destroys the parcel, even if the other node has allocated the block.
//
// Destroying a parcel closes the objects that are still in it, which may call handlers of the
// application. So no parcel may be destroyed while a lock is held.
class Parcel {
 public:
  // An entry is null while the object hasn't arrived on this node.
  using Objects = std::vector<base::scoped_refptr<APIObject>>;

  explicit Parcel(SequenceNumber sequence_number = 0);
  Parcel(const Parcel&) = delete;
  Parcel& operator=(const Parcel&) = delete;
  ~Parcel();

  SequenceNumber sequence_number() const { return sequence_number_; }
  void set_sequence_number(SequenceNumber number) { sequence_number_ = number; }

  // A parcel with boxes that contain application objects or parcels crosses a node link in several
  // parts. Part 0 is the parcel itself, and the others are its subparcels. `num_subparcels` is the
  // number of all parts, including part 0.
  uint64_t num_subparcels() const { return num_subparcels_; }
  void set_num_subparcels(uint64_t count) { num_subparcels_ = count; }
  uint64_t subparcel_index() const { return subparcel_index_; }
  void set_subparcel_index(uint64_t index) { subparcel_index_ = index; }

  // The node link over which the parcel came, or null if the parcel was made on this node.
  NodeLink* remote_source() const { return remote_source_.get(); }
  void set_remote_source(base::scoped_refptr<NodeLink> link);

  // `SetEnvelope` sets the envelope of the message that brought the parcel (see
  // `TransportActivityOptions`). `SetCharge` sets what the parcel counts toward an untrusted peer's
  // limits. The parcel keeps both until it is destroyed.
  void SetEnvelope(DriverObject envelope) { envelope_ = std::move(envelope); }
  void SetCharge(UntrustedPeerCharge charge) { charge_ = std::move(charge); }

  // ---- The bytes. Each function that sets them drops the previous ones. ----

  std::span<uint8_t> data() const { return data_; }

  // Allocates room for `size` bytes: a block in `memory`, or zeros on the heap if `memory` is null
  // or has no free block. With `allow_partial`, the block may be smaller than `size`.
  void AllocateData(size_t size, bool allow_partial, NodeLinkMemory* memory);

  // Must be called after the allocated bytes were written. From then on, the parcel's data consists
  // of the first `size` bytes.
  void CommitData(size_t size);

  // Takes ownership of a received message. `data` is the part of `message` that contains the
  // parcel's bytes.
  void SetInlinedData(std::vector<uint8_t> message, std::span<const uint8_t> data);

  // Takes ownership of a block that the other node has filled. Returns false and changes nothing if
  // the block's buffer hasn't arrived or if the block is malformed.
  [[nodiscard]] bool SetDataFromFragment(base::scoped_refptr<NodeLinkMemory> memory,
                                         const Fragment& fragment);

  // If the bytes are in the shared memory of a node link, `data_memory` returns this memory, and
  // `data_fragment` the block that contains the bytes. Otherwise, `data_memory` returns null.
  NodeLinkMemory* data_memory() const { return memory_.get(); }
  const Fragment& data_fragment() const { return fragment_; }

  // Drops the block without freeing it, because it now belongs to the other node.
  void ReleaseDataFragment();

  // ---- The objects ----

  // The attached objects that `ConsumeHandles` hasn't taken yet.
  std::span<base::scoped_refptr<APIObject>> objects() {
    return std::span(objects_).subspan(num_objects_taken_);
  }

  // Replaces the attached objects. The previous ones are released without being closed.
  void SetObjects(Objects objects);

  // Moves the first `handles.size()` objects out of the parcel, and writes their handles to
  // `handles`.
  void ConsumeHandles(std::span<Handle> handles);

  // ---- Helpers for `IpcCoreApi::Get` and `BeginGet` ----

  // Returns true if a caller passes a size above 0 but no buffer.
  static bool LacksBuffer(const void* buffer, const size_t* count) {
    return !buffer && count && *count > 0;
  }

  // Identifies the parcel between the two phases of a get or a put.
  Transaction transaction() const { return reinterpret_cast<Transaction>(this); }

  // `Read` copies the bytes to `data`, and `ReadInPlace` writes the address of the bytes to `data`.
  // Both functions also take the handles out of the parcel. If a function doesn't return `kOk`, it
  // has taken nothing.
  Result Read(bool partial, void* data, size_t* num_bytes, Handle* handles, size_t* num_handles);
  Result ReadInPlace(bool partial, const void** data, size_t* num_bytes, Handle* handles,
                     size_t* num_handles);

 private:
  void DropData();

  SequenceNumber sequence_number_;
  uint64_t num_subparcels_ = 1;
  uint64_t subparcel_index_ = 0;
  base::scoped_refptr<NodeLink> remote_source_;
  DriverObject envelope_;
  UntrustedPeerCharge charge_;

  // The parcel's bytes. They are in `fragment_` if `memory_` isn't null, and otherwise in
  // `buffer_`.
  std::span<uint8_t> data_;
  base::scoped_refptr<NodeLinkMemory> memory_;
  Fragment fragment_;
  std::vector<uint8_t> buffer_;

  Objects objects_;
  size_t num_objects_taken_ = 0;
};

}  // namespace ipc_core

#endif  // IPC_CORE_OBJECTS_PARCEL_H_
