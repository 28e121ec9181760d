#ifndef IPC_CORE_SEQUENCE_NUMBER_H_
#define IPC_CORE_SEQUENCE_NUMBER_H_

#include <stdint.h>

namespace ipc_core {

// The number of a parcel among all parcels that one end of a route has sent. The first has number
// 0. A `SequenceNumber` can also be the length of such a sequence, which is the number that the
// next parcel gets.
using SequenceNumber = uint64_t;

}  // namespace ipc_core

#endif  // IPC_CORE_SEQUENCE_NUMBER_H_
