#ifndef FERRY_PUBLIC_SYSTEM_DATA_PIPE_H_
#define FERRY_PUBLIC_SYSTEM_DATA_PIPE_H_

#include "ferry/public/system/handle.h"

namespace ferry {

// The two ends of a new data pipe. Both are empty when the options make no sense, or when the
// system has no room for the ring.
struct DataPipe {
  explicit DataPipe(const DataPipeOptions& options = {}) {
    FerryHandle writing_end, reading_end;
    if (FerryCreateDataPipe(&options, &writing_end, &reading_end) != FerryResult::kOk) return;
    producer.reset(writing_end);
    consumer.reset(reading_end);
  }

  ScopedDataPipeProducerHandle producer;
  ScopedDataPipeConsumerHandle consumer;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_DATA_PIPE_H_
