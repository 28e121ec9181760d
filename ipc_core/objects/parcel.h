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

// One unit that travels along a route: bytes and attached objects. It has one owner at a time.
//
// The bytes lie where they need the fewest copies: in a block of a node link's shared memory, which
// is freed by whichever node destroys the parcel, in the message that brought them, or on the heap.
//
// Destroying a parcel closes the objects that are still in it, and that runs handlers of the
// application: never do it under a lock.
class Parcel {
 public:
  // Entries may be null.
  using Objects = std::vector<base::scoped_refptr<APIObject>>;

  explicit Parcel(SequenceNumber sequence_number = 0);
  Parcel(const Parcel&) = delete;
  Parcel& operator=(const Parcel&) = delete;
  ~Parcel();

  SequenceNumber sequence_number() const { return sequence_number_; }
  void set_sequence_number(SequenceNumber number) { sequence_number_ = number; }

  // A parcel that carries others crosses a node link in parts, of which it is itself part 0.
  uint64_t num_subparcels() const { return num_subparcels_; }
  void set_num_subparcels(uint64_t count) { num_subparcels_ = count; }
  uint64_t subparcel_index() const { return subparcel_index_; }
  void set_subparcel_index(uint64_t index) { subparcel_index_ = index; }

  // The link over which it came, or null if it was made on this node.
  NodeLink* remote_source() const { return remote_source_.get(); }
  void set_remote_source(base::scoped_refptr<NodeLink> link);

  // Both are kept until the parcel is destroyed.
  void SetEnvelope(DriverObject envelope) { envelope_ = std::move(envelope); }
  void SetCharge(UntrustedPeerCharge charge) { charge_ = std::move(charge); }

  // ---- The bytes. Whatever sets them drops the previous ones. ----

  std::span<uint8_t> data() const { return data_; }

  // Room for `size` bytes, in `memory` if that is given and has a block, else zeros on the heap.
  // With `allow_partial` a block may be smaller.
  void AllocateData(size_t size, bool allow_partial, NodeLinkMemory* memory);

  // The first `size` of the allocated bytes have been written, and the others don't count.
  void CommitData(size_t size);

  // `data` lies within `message`.
  void SetInlinedData(std::vector<uint8_t> message, std::span<const uint8_t> data);

  // Takes over a block that the other node has filled. False, and nothing changes, if it is pending
  // or malformed.
  [[nodiscard]] bool SetDataFromFragment(base::scoped_refptr<NodeLinkMemory> memory,
                                         const Fragment& fragment);

  // Null unless the bytes lie in a block, which is then `data_fragment`.
  NodeLinkMemory* data_memory() const { return memory_.get(); }
  const Fragment& data_fragment() const { return fragment_; }

  // Forgets the block without freeing it, since the other node takes it over.
  void ReleaseDataFragment();

  // ---- The objects ----

  // Those that haven't been taken.
  std::span<base::scoped_refptr<APIObject>> objects() {
    return std::span(objects_).subspan(num_objects_taken_);
  }

  // The previous ones are let go without being closed.
  void SetObjects(Objects objects);

  // Takes the first `handles.size()` objects.
  void ConsumeHandles(std::span<Handle> handles);

  // ---- What `IpcCoreApi::Get` and `BeginGet` do with their arguments ----

  // Whether a caller says that there is room and gives no buffer.
  static bool LacksBuffer(const void* buffer, const size_t* count) {
    return !buffer && count && *count > 0;
  }

  // Stands for the parcel between the two phases of a get or a put.
  Transaction transaction() const { return reinterpret_cast<Transaction>(this); }

  // Both take nothing unless they answer `kOk`. The first copies the bytes, the second shows them.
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

  // `data_` lies in `fragment_` if there is a `memory_`, else in `buffer_`.
  std::span<uint8_t> data_;
  base::scoped_refptr<NodeLinkMemory> memory_;
  Fragment fragment_;
  std::vector<uint8_t> buffer_;

  Objects objects_;
  size_t num_objects_taken_ = 0;
};

}  // namespace ipc_core

#endif  // IPC_CORE_OBJECTS_PARCEL_H_
