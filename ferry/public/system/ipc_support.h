#ifndef FERRY_PUBLIC_SYSTEM_IPC_SUPPORT_H_
#define FERRY_PUBLIC_SYSTEM_IPC_SUPPORT_H_

#include <stdint.h>

#include <optional>

#include "base/scheduler/executor/thread.h"
#include "base/task/single_thread_task_runner.h"

// Setting a process up for IPC. Programs and tests just keep an `IpcSupportThread`.
namespace ferry {

struct IpcConfiguration {
  // A broker needs no other process. One that isn't joins the broker that invites it.
  bool is_broker_process = false;
  // Not supported: ends the process.
  bool disable_ipc_core = false;
  // For a process that is no broker: it makes its shared memory itself instead of asking for it.
  bool allocates_shared_memory = false;
};

namespace core {

// Makes the C API work within this process. Once, before any of its functions is called.
void Init(const IpcConfiguration& configuration);

}  // namespace core

// Names the thread, with a message pump of type kIO, on which connections made from now on receive.
// They last until they fail or that thread ends, so there is nothing to undo.
class ScopedIPCSupport {
 public:
  // Makes no difference.
  enum class ShutdownPolicy : uint32_t { kClean = 0, kFast = 1 };

  ScopedIPCSupport(base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner,
                   ShutdownPolicy policy);
};

// All of the above, with the thread "ipc!". When the object goes, connections that are still being
// made, pipes that have just been closed or sent away and what other processes haven't taken yet
// get one more second, and all connections end. A later one carries on with the configuration of
// the first.
class IpcSupportThread {
 public:
  explicit IpcSupportThread(const IpcConfiguration& configuration = {.is_broker_process = true});
  ~IpcSupportThread();

 private:
  base::Thread thread_{"ipc!"};
  std::optional<ScopedIPCSupport> support_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_IPC_SUPPORT_H_
