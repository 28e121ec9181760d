/*
 * Connects the logger, which works on its own sequence, to the uploader on the sequence where the
 * EventLogger was constructed. Each request crosses over as a posted task with a weak pointer to
 * the uploader, and the reply is wrapped so that it returns to the logger's sequence.
 * SerializeEvents needs no such hop, as it reads only constant members and system information.
 */
#include "lumet/updater/event_logging/event_logger.h"

#include <utility>

#include "base/system/sys_info.h"
#include "base/task/bind_post_task.h"
#include "lumet/updater/schemas/usage_stats.pb.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

// A method bound directly to a dead weak pointer would be dropped together with its `reply`, and
// the flush waiting for it would not be answered. A free function runs either way.
void UploadOrFail(base::WeakPtr<LogUploader> uploader, const std::string& body, base::Time now,
                  LogUploadCallback reply) {
  if (!uploader) return std::move(reply).Run(std::nullopt, std::nullopt);
  uploader->Upload(body, now, std::move(reply));
}

}  // namespace

EventLogger::EventLogger(Installation installation, base::TimeDelta minimum_cooldown,
                         base::WeakPtr<LogUploader> uploader, std::unique_ptr<base::Clock> clock)
    : installation_(std::move(installation)),
      minimum_cooldown_(minimum_cooldown),
      uploader_(std::move(uploader)),
      clock_(std::move(clock)) {}

void EventLogger::StoreNextAllowedAttemptTime(base::Time time, base::OnceClosure done) {
  uploader_sequence_->PostTaskAndReply(
      FROM_HERE, base::BindOnce(&LogUploader::StoreNextAllowedAttemptTime, uploader_, time),
      std::move(done));
}

void EventLogger::DoPostRequest(std::string body, LogUploadCallback reply) {
  // These arguments are evaluated on the caller's sequence, so `reply` returns there, and the time
  // is that of the posting, not of the upload.
  uploader_sequence_->PostTask(
      FROM_HERE, base::BindOnce(&UploadOrFail, uploader_, std::move(body), clock_->Now(),
                                base::BindPostTaskToCurrentDefault(std::move(reply))));
}

std::string EventLogger::SerializeEvents(std::span<const proto::Pellam4Metric> events) const {
  proto::Pellam4UsageStatsExtension extension;
  for (const proto::Pellam4Metric& event : events) *extension.add_metrics() = event;
  proto::Pellam4UsageStatsMetadata& metadata = *extension.mutable_metadata();
  metadata.set_platform(base::OperatingSystemName());
  metadata.set_os_version(base::OperatingSystemVersion());
  metadata.set_cpu_architecture(base::OperatingSystemArchitecture());
  metadata.set_p4_pellam_cohort_id(installation_.cohort);
  metadata.set_app_version(GetUpdaterVersion());
  metadata.set_is_machine(installation_.scope == UpdaterScope::kSystem);
  metadata.set_is_cloud_managed(installation_.is_cloud_managed);
  metadata.set_is_managed_device(installation_.is_managed_device);
  return extension.SerializeAsString();
}

}  // namespace updater
