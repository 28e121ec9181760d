#include "ferry/public/system/ipc_support.h"

#include <mutex>

#include "base/functional/bind.h"
#include "base/threading/platform_thread.h"
#include "ferry/core/channel/channel.h"
#include "ferry/core/ferry_core.h"
#include "ferry/core/ipc_core_driver/node.h"
#include "ferry/core/ipc_core_driver/transport.h"
#include "ferry/public/c/system/thunks.h"

namespace ferry {

void core::Init(const IpcConfiguration& configuration) {
  CHECK(!configuration.disable_ipc_core);
  const bool is_broker = configuration.is_broker_process;
  CHECK(InitializeIpcCoreNode(
      {.is_broker = is_broker,
       .allocates_shared_memory = is_broker || configuration.allocates_shared_memory}));
  SetSystemThunks(GetSystemThunks());
}

ScopedIPCSupport::ScopedIPCSupport(base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner,
                                   ShutdownPolicy policy) {
  core::SetIpcIoTaskRunner(std::move(io_task_runner));
}

IpcSupportThread::IpcSupportThread(const IpcConfiguration& configuration) {
  static constinit std::once_flag initialized;
  std::call_once(initialized, &core::Init, configuration);
  CHECK(thread_.StartWithOptions({.message_pump_type = base::MessagePumpType::kIO}));
  support_.emplace(thread_.task_runner(), ScopedIPCSupport::ShutdownPolicy::kClean);
}

IpcSupportThread::~IpcSupportThread() {
  const base::TimeTicks deadline = base::TimeTicks::Now() + core::Channel::kShutDownGrace;
  // Wait until no pipe is changing its route any more. Two processes may use a pipe that a third
  // process has made. At first the messages pass through the third process. Then the pipe's route
  // is shortened, and during that change the last messages may be on the old route and on the new
  // one. If either route ended now, the peer would believe that the pipe is closed, and would lose
  // messages.
  while (ipc_core::HasUnfinishedRoutes() && base::TimeTicks::Now() < deadline)
    base::PlatformThread::Sleep(base::Milliseconds(1));

  // `thread_` ends as soon as it is idle. But it is never idle while a peer keeps sending. So its
  // connections are shut down first.
  core::SetIpcIoTaskRunner(nullptr);
  thread_.task_runner()->PostTask(
      FROM_HERE, base::BindOnce(&core::Channel::ShutDownAllOfCurrentThread, deadline));
}

}  // namespace ferry
