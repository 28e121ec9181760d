#include "lumet/updater/privileged_helper/listener.h"

#include <string>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "lumet/updater/bundle/with_timeout.h"

namespace updater {
namespace {

// How long the thread sleeps after it has failed to accept a connection. The connection stays in
// the queue and keeps the port readable, so without this pause the thread would try again all the
// time.
constexpr base::TimeDelta kPauseAfterFailure = base::Milliseconds(100);
constexpr base::TimeDelta kCheckTimeout = base::Seconds(20);

std::optional<base::ProcessRequirement> BuildBrowserRequirement() {
  return base::ProcessRequirement::Builder()
      .Identifiers({"com.tarvel.browser", "com.tarvel.browser.beta", "com.tarvel.browser.dev",
                    "com.tarvel.browser.canary"})
      .HasSameTeamIdentifier()
      .HasSameCertificateType()
      .Build();
}

// Returns whether the program of the process `caller` meets the requirement. The check has a
// timeout, because the program may lie on an untrusted user's file system (FUSE), which may never
// respond.
bool Meets(const base::ProcessRequirement& requirement, const platform::AuditToken& caller) {
  const auto check = [=](const base::FilePath&) {
    return std::optional(base::ProcessIsSignedAndFulfillsRequirement(requirement, caller));
  };
  const base::FilePath program("/proc/" + std::to_string(caller.pid()) + "/exe");
  return RunWithTimeout(program, kCheckTimeout, check).value_or(false);
}

}  // namespace

HelperListener::HelperListener(base::ScopedMachReceiveRight port, BrowserCallback on_browser)
    : port_(std::move(port)),
      on_browser_(std::move(on_browser)),
      requirement_(BuildBrowserRequirement()) {
  LOG_IF(ERROR, !requirement_) << "The helper has no valid signature, and refuses all callers.";
  source_.emplace("HelperListener", port_.get(),
                  base::BindRepeating(&HelperListener::TakeCall, base::Unretained(this)));
  source_->Resume();
}

HelperListener::~HelperListener() {
  source_.reset();
  platform::BootstrapRelease(std::move(port_));
}

void HelperListener::TakeCall() {
  platform::BootstrapClient caller;
  const platform::MachResult result = platform::BootstrapAccept(port_, &caller);
  if (result == platform::MachResult::kTimedOut) return;
  if (result != platform::MachResult::kSuccess)
    return base::PlatformThread::Sleep(kPauseAfterFailure);
  if (requirement_ && Meets(*requirement_, caller.identity)) on_browser_.Run(std::move(caller));
}

}  // namespace updater
