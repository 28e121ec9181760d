#ifndef FERRY_PUBLIC_SYSTEM_DATA_PIPE_H_
#define FERRY_PUBLIC_SYSTEM_DATA_PIPE_H_

#include "ferry/public/system/handle.h"

namespace ferry {

// Creates a data pipe and owns its two ends. Both ends are invalid handles if `options` are
// invalid, or if there is no shared memory for the pipe.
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
