#ifndef FERRY_PUBLIC_SYSTEM_IPC_SUPPORT_H_
#define FERRY_PUBLIC_SYSTEM_IPC_SUPPORT_H_

#include <stdint.h>

#include <optional>

#include "base/scheduler/executor/thread.h"
#include "base/task/single_thread_task_runner.h"

// Functions that prepare a process for IPC. Programs and tests only have to keep an
// `IpcSupportThread`.
namespace ferry {

struct IpcConfiguration {
  // A broker process depends on no other process. A process that isn't a broker joins the broker
  // that invites it.
  bool is_broker_process = false;
  // Must be false, because IPC doesn't work without the IPC core. If it is true, `core::Init` ends
  // the process.
  bool disable_ipc_core = false;
  // Whether a process that isn't a broker creates its shared memory itself. Otherwise, the broker
  // creates the memory for it.
  bool allocates_shared_memory = false;
};

namespace core {

// Initializes the Ferry C API in this process. Must be called once, before any function of the API.
void Init(const IpcConfiguration& configuration);

}  // namespace core

// Makes new connections to other processes receive their messages on the thread of
// `io_task_runner`. That thread must have a message pump of type kIO. Existing connections stay on
// their thread.
//
// Connections end by themselves, at the latest when their thread ends. So there is nothing for a
// destructor to undo.
class ScopedIPCSupport {
 public:
  // Both values have the same effect.
  enum class ShutdownPolicy : uint32_t { kClean = 0, kFast = 1 };

  ScopedIPCSupport(base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner,
                   ShutdownPolicy policy);
};

// Initializes the C API, starts the thread "ipc!" and makes new connections receive their messages
// on it.
//
// The destructor ends all connections. First it waits, for one second at most, until unfinished
// work is done: connections that are still being made, pipes that have just been closed or sent to
// another process, and messages for which other processes have no room yet.
//
// A process can have several such objects, one after the other. All of them use the configuration
// of the first one.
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
