#ifndef LUMET_UPDATER_EVENT_LOGGING_TELEMETRY_LOGGER_H_
#define LUMET_UPDATER_EVENT_LOGGING_TELEMETRY_LOGGER_H_

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/task/ref_counted_delete_on_sequence.h"
#include "base/time/time.h"
#include "base/timer/timer.h"

namespace updater {

namespace proto {
class Pellam4Metric;  // lumet/updater/schemas/usage_stats.pb.h
}

// Gets the status and the body of the answer to an upload, as far as there is one.
using LogUploadCallback =
    base::OnceCallback<void(std::optional<int> http_status, std::optional<std::string> body)>;

// Collects usage statistics and uploads them in one batch when it is flushed. After each upload it
// cools down, for as long as the server asks and at least for the delegate's minimum. A batch that
// the server has neither taken (2xx) nor refused (4xx) goes out again with the next. What hasn't
// been sent when the logger goes is lost.
//
// May be used on any sequence. It works on one of the thread pool.
class TelemetryLogger : public base::RefCountedDeleteOnSequence<TelemetryLogger> {
 public:
  // Called and destroyed on the logger's sequence, where its callbacks are to run, each once.
  class Delegate {
   public:
    virtual ~Delegate() = default;

    // For the next process's logger.
    virtual void StoreNextAllowedAttemptTime(base::Time time, base::OnceClosure done) = 0;
    virtual void DoPostRequest(std::string body, LogUploadCallback reply) = 0;
    virtual int32_t LogSourceId() const = 0;
    virtual std::string SerializeEvents(std::span<const proto::Pellam4Metric> events) const = 0;
    virtual base::TimeDelta MinimumCooldown() const = 0;
  };

  // The logger cools down until `next_allowed_attempt_time`.
  static base::scoped_refptr<TelemetryLogger> Create(
      std::unique_ptr<Delegate> delegate, std::optional<base::Time> next_allowed_attempt_time,
      bool flush_when_cooldown_ends);

  void Log(const proto::Pellam4Metric& metric);

  // Uploads what was logged, unless the logger cools down or is uploading already. `done` is posted
  // to the calling sequence afterwards in any case.
  void Flush(base::OnceClosure done);

 private:
  friend class base::RefCountedDeleteOnSequence<TelemetryLogger>;

  TelemetryLogger(std::unique_ptr<Delegate> delegate, bool flush_when_cooldown_ends);
  ~TelemetryLogger();

  void SetInitialCooldownIfExists(std::optional<base::Time> next_allowed_attempt_time);
  void DoLog(proto::Pellam4Metric metric);
  void Transmit(base::OnceClosure done);
  const char* ReasonNotToTransmit() const;
  std::string BuildRequest(base::Time now) const;
  void OnResponseReceived(base::OnceClosure done, std::optional<int> http_status,
                          std::optional<std::string> body);
  void SetCooldown(base::TimeDelta duration);
  void OnCooldownEnded();

  const std::unique_ptr<Delegate> delegate_;
  const bool flush_when_cooldown_ends_;
  // In the order in which they were logged.
  std::vector<proto::Pellam4Metric> events_;
  // How many of the first of them are being uploaded.
  size_t events_in_transit_ = 0;
  base::OneShotTimer cooldown_timer_;
  base::WeakPtrFactory<TelemetryLogger> weak_factory_{this};
};

}  // namespace updater

#endif  // LUMET_UPDATER_EVENT_LOGGING_TELEMETRY_LOGGER_H_
