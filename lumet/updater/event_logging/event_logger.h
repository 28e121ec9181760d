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

// The updater's delegate for a `TelemetryLogger`. Adds information about the updater and the
// machine to each batch of statistics, and passes the batch to the `LogUploader`, which lives on
// another sequence. Once the `LogUploader` is destroyed, all uploads fail.
class EventLogger final : public TelemetryLogger::Delegate {
 public:
  // What the event-logging server is told about this installation, besides the updater's version
  // and the operating system.
  struct Installation {
    UpdaterScope scope = UpdaterScope::kUser;
    std::string cohort;
    bool is_cloud_managed = false;
    bool is_managed_device = false;
  };

  // Must be called on the sequence of `uploader`. `clock` decides when cookies expire.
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
