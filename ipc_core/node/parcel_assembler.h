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

// Puts together the parcels that reach a link in several messages, in any order. May be used on
// any thread; no parcel is destroyed under its lock.
class ParcelAssembler {
 public:
  // The two halves of a parcel whose driver objects went through the broker.
  enum class Half {
    // Has an empty attachment for each driver object.
    kMain,
    // Has nothing but their boxes.
    kDriverObjects,
  };

  struct Outcome {
    // False if the piece doesn't fit those before it.
    bool is_valid = true;
    // Null while pieces are missing.
    std::unique_ptr<Parcel> whole;
  };

  ParcelAssembler();
  ~ParcelAssembler();

  Outcome AddHalf(SublinkId sublink, Half half, std::unique_ptr<Parcel> parcel);

  // Part 0 has one placeholder for each of the other parts, which fill them in order.
  Outcome AddSubparcel(SublinkId sublink, std::unique_ptr<Parcel> parcel);

  // Destroys the subparcels that wait on a route that is gone.
  void DropSubparcels(SublinkId sublink);

  // Destroys the pieces that wait, and every one that comes later.
  void ShutDown();

 private:
  using Key = std::pair<SublinkId, SequenceNumber>;
  // By their index. The number that a peer announces reserves nothing.
  using Pieces = std::map<size_t, std::unique_ptr<Parcel>>;

  base::Lock lock_;
  bool is_shut_down_ = false;
  std::map<Key, Pieces> halves_;
  std::map<Key, Pieces> subparcels_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_PARCEL_ASSEMBLER_H_
