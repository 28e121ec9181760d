#ifndef IPC_CORE_NODE_PARCEL_ASSEMBLER_H_
#define IPC_CORE_NODE_PARCEL_ASSEMBLER_H_

#include <stdint.h>

#include <map>
#include <memory>
#include <utility>

#include "base/core/lock.h"
#include "ipc_core/ids.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

class Parcel;

// Assembles parcels that arrive in pieces, which means in several messages of one node link. The
// pieces may arrive in any order. May be used on any thread. No parcel is destroyed while the
// assembler holds its lock.
class ParcelAssembler {
 public:
  // The two messages of a parcel whose driver objects were sent through the broker.
  enum class Half {
    // The parcel, with a null pointer in place of each box that contains a driver object.
    kMain,
    // The boxes that contain driver objects.
    kDriverObjects,
  };

  struct Outcome {
    // False if the new piece contradicts the earlier ones.
    bool is_valid = true;
    // The complete parcel, or null while pieces are missing.
    std::unique_ptr<Parcel> whole;
  };

  ParcelAssembler();
  ~ParcelAssembler();

  Outcome AddHalf(SublinkId sublink, Half half, std::unique_ptr<Parcel> parcel);

  // Adds one part of a parcel. Part 0 contains an empty box for each of the other parts. When all
  // parts have arrived, the other parts are put into these boxes in order.
  Outcome AddSubparcel(SublinkId sublink, std::unique_ptr<Parcel> parcel);

  // Destroys the parts that have arrived on `sublink` and wait for the other parts of their parcel.
  void DropSubparcels(SublinkId sublink);

  // Destroys all pieces that wait for others. From now on, also destroys every piece that is added.
  void ShutDown();

 private:
  using Key = std::pair<SublinkId, SequenceNumber>;
  // The pieces of one parcel by their index. This is a map and not an array, because the other node
  // could announce a huge number of pieces to make this process allocate memory.
  using Pieces = std::map<size_t, std::unique_ptr<Parcel>>;

  base::Lock lock_;
  bool is_shut_down_ = false;
  std::map<Key, Pieces> halves_;
  std::map<Key, Pieces> subparcels_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_PARCEL_ASSEMBLER_H_
