#ifndef LUMET_UPDATER_EVENT_LOGGING_EVENT_LOGGER_H_
#define LUMET_UPDATER_EVENT_LOGGING_EVENT_LOGGER_H_

#include <memory>
#include <string>

#include "base/memory/weak_ptr.h"
#include "base/task/sequenced_task_runner.h"
#include "base/time/clock.h"
#include "lumet/updater/event_logging/log_uploader.h"
#include "lumet/updater/event_logging/telemetry_logger.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The updater's delegate of a `TelemetryLogger`: says with each batch who sends it, and carries it
// over to the uploader's sequence. Once the uploader is gone, all uploads fail.
class EventLogger final : public TelemetryLogger::Delegate {
 public:
  // What is told about the updater, beside its version and the machine's system.
  struct Installation {
    UpdaterScope scope = UpdaterScope::kUser;
    std::string cohort;
    bool is_cloud_managed = false;
    bool is_managed_device = false;
  };

  // Made on the uploader's sequence. By `clock` cookies expire.
  EventLogger(Installation installation, base::TimeDelta minimum_cooldown,
              base::WeakPtr<LogUploader> uploader,
              std::unique_ptr<base::Clock> clock = std::make_unique<base::DefaultClock>());

  void StoreNextAllowedAttemptTime(base::Time time, base::OnceClosure done) override;
  void DoPostRequest(std::string body, LogUploadCallback reply) override;
  int32_t LogSourceId() const override { return 2545; }
  std::string SerializeEvents(std::span<const proto::Pellam4Metric> events) const override;
  base::TimeDelta MinimumCooldown() const override { return minimum_cooldown_; }

 private:
  const Installation installation_;
  const base::TimeDelta minimum_cooldown_;
  const base::WeakPtr<LogUploader> uploader_;
  const std::unique_ptr<base::Clock> clock_;
  const base::scoped_refptr<base::SequencedTaskRunner> uploader_sequence_ =
      base::SequencedTaskRunner::GetCurrentDefault();
};

}  // namespace updater

#endif  // LUMET_UPDATER_EVENT_LOGGING_EVENT_LOGGER_H_
