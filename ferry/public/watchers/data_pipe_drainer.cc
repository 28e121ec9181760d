/*
 * Lends the client the pipe's bytes in place, one stretch for each readable notice, and then marks
 * that stretch as read. The watcher arms itself again between notices. When a read fails for good,
 * `Complete` stops the watcher and tells the client.
 */
#include "ferry/public/watchers/data_pipe_drainer.h"

#include <utility>

#include "base/allocator/partition_arena/pointer_checks.h"
#include "base/functional/bind.h"

namespace ferry {

DataPipeDrainer::DataPipeDrainer(Client* client, ScopedDataPipeConsumerHandle source)
    : client_(client),
      source_(std::move(source)),
      watcher_(FROM_HERE, SimpleWatcher::ArmingPolicy::kAutomatic) {
  const FerryResult result =
      watcher_.Watch(source_.get(), kSignalReadable,
                     base::BindRepeating(&DataPipeDrainer::OnReadable, weak_factory_.GetWeakPtr()));
  if (result != FerryResult::kOk) {
    // Posted, so that the client isn't called before the constructor has returned.
    base::SequencedTaskRunner::GetCurrentDefault()->PostTask(
        FROM_HERE, base::BindOnce(&DataPipeDrainer::Complete, weak_factory_.GetWeakPtr()));
  }
}

void DataPipeDrainer::OnReadable(FerryResult) {
  const void* bytes;
  uint32_t count;
  const FerryResult result = FerryBeginReadData(source_.get(), nullptr, &bytes, &count);
  if (result == FerryResult::kOk) {
    CHECK(!partition_arena::IsOutsideAllocation(bytes, count));
    const auto self = weak_factory_.GetWeakPtr();
    client_->OnDataAvailable({static_cast<const uint8_t*>(bytes), count});
    // The client may have destroyed the drainer, and then `source_` is gone too.
    if (self) FerryEndReadData(source_.get(), count, nullptr);
  } else if (result != FerryResult::kShouldWait && result != FerryResult::kBusy) {
    Complete();
  }
}

void DataPipeDrainer::Complete() {
  watcher_.Cancel();
  client_->OnDataComplete();
}

}  // namespace ferry
