#ifndef FERRY_PUBLIC_WATCHERS_DATA_PIPE_DRAINER_H_
#define FERRY_PUBLIC_WATCHERS_DATA_PIPE_DRAINER_H_

#include <stdint.h>

#include <memory>
#include <span>

#include "base/memory/weak_ptr.h"
#include "ferry/public/system/handle.h"
#include "ferry/public/watchers/simple_watcher.h"

namespace ferry {

// Reads a data pipe to its end, on the sequence that makes it. To destroy it closes the pipe.
class DataPipeDrainer {
 public:
  // Both calls may destroy the drainer.
  class Client {
   public:
    // The bytes are gone when the call returns, or the drainer is destroyed. They lie in shared
    // memory, where a hostile producer can change them while they are read: copy before checking.
    virtual void OnDataAvailable(std::span<const uint8_t> bytes) = 0;

    // Nothing more will come. That is also so when the producer has died halfway, or the handle was
    // no data pipe: whether all has arrived must be learned in another way.
    virtual void OnDataComplete() = 0;

   protected:
    ~Client() = default;
  };

  // `client` outlives the drainer, and is called from later tasks.
  DataPipeDrainer(Client* client, ScopedDataPipeConsumerHandle source);

 private:
  void OnReadable(FerryResult);
  void Complete();

  Client* const client_;
  const ScopedDataPipeConsumerHandle source_;
  SimpleWatcher watcher_;
  base::WeakPtrFactory<DataPipeDrainer> weak_factory_{this};
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WATCHERS_DATA_PIPE_DRAINER_H_
