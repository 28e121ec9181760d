#include "lumet/updater/roles/app_worker.h"

#include "ferry/platform/platform_channel.h"
#include "ferry/public/system/invitation.h"

namespace updater {
namespace {

constexpr int kNoConnection = 76;

}  // namespace

int AppWorker::Initialize() {
  channel_ = ferry::PlatformChannel::RecoverPassedEndpointFromCommandLine(
      *base::CommandLine::ForCurrentProcess());
  return channel_.is_valid() ? 0 : kNoConnection;
}

void AppWorker::FirstTaskRun() {
  ferry::ScopedMessagePipeHandle pipe =
      ferry::IncomingInvitation::AcceptIsolated(std::move(channel_));
  if (!pipe.is_valid()) return Shutdown(kNoConnection);
  Serve(std::move(pipe));
}

}  // namespace updater
