#ifndef IPC_CORE_SEQUENCE_NUMBER_H_
#define IPC_CORE_SEQUENCE_NUMBER_H_

#include <stdint.h>

namespace ipc_core {

// The place of a parcel among those that one end of a route has sent, from 0 on. Also the length
// of such a sequence.
using SequenceNumber = uint64_t;

}  // namespace ipc_core

#endif  // IPC_CORE_SEQUENCE_NUMBER_H_
