#ifndef FERRY_PUBLIC_WATCHERS_DATA_PIPE_DRAINER_H_
#define FERRY_PUBLIC_WATCHERS_DATA_PIPE_DRAINER_H_

#include <stdint.h>

#include <memory>
#include <span>

#include "base/memory/weak_ptr.h"
#include "ferry/public/system/handle.h"
#include "ferry/public/watchers/simple_watcher.h"

namespace ferry {

// Reads a data pipe to its end, on the sequence on which the drainer was created. The destructor
// closes the pipe.
class DataPipeDrainer {
 public:
  // Gets what the drainer has read. Both `OnDataAvailable` and `OnDataComplete` may destroy the
  // drainer.
  class Client {
   public:
    // `bytes` are valid until this function returns or destroys the drainer. They lie in shared
    // memory. A malicious producer can change them while this function reads them, so copy them
    // before you check them.
    virtual void OnDataAvailable(std::span<const uint8_t> bytes) = 0;

    // Is called when no more bytes will arrive. That doesn't mean that all bytes have arrived: the
    // producer may have died halfway, and the handle may not have been a data pipe at all. So the
    // client must check the completeness of the data in another way.
    virtual void OnDataComplete() = 0;

   protected:
    ~Client() = default;
  };

  // `client` must outlive the drainer. Its functions are called in later tasks.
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
