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

// Gets the HTTP status and the body of the response to an upload. A part that hasn't arrived is
// std::nullopt.
using LogUploadCallback =
    base::OnceCallback<void(std::optional<int> http_status, std::optional<std::string> body)>;

// Collects usage statistics, and uploads them in one batch when `Flush` is called. After each
// upload there is a cooldown, in which nothing is uploaded. The server chooses how long it lasts,
// but it is never shorter than the delegate's `MinimumCooldown`.
//
// If the server has accepted the batch (HTTP status 2xx) or refused it (4xx), its events are
// deleted. Otherwise they are sent again in the next batch. Events that haven't been sent when the
// logger is destroyed are lost.
//
// Thread-safe. The logger does its work on a sequence of the thread pool.
class TelemetryLogger : public base::RefCountedDeleteOnSequence<TelemetryLogger> {
 public:
  // The logger calls and destroys its delegate on the logger's sequence. The delegate must run each
  // callback exactly once, and on that sequence.
  class Delegate {
   public:
    virtual ~Delegate() = default;

    // Stores the time when the cooldown ends. The next process passes this time to `Create`.
    virtual void StoreNextAllowedAttemptTime(base::Time time, base::OnceClosure done) = 0;
    virtual void DoPostRequest(std::string body, LogUploadCallback reply) = 0;
    virtual int32_t LogSourceId() const = 0;
    virtual std::string SerializeEvents(std::span<const proto::Pellam4Metric> events) const = 0;
    virtual base::TimeDelta MinimumCooldown() const = 0;
  };

  // Creates a logger that uploads nothing before `next_allowed_attempt_time`. If
  // `flush_when_cooldown_ends` is true, it also uploads the collected events by itself after each
  // cooldown.
  static base::scoped_refptr<TelemetryLogger> Create(
      std::unique_ptr<Delegate> delegate, std::optional<base::Time> next_allowed_attempt_time,
      bool flush_when_cooldown_ends);

  void Log(const proto::Pellam4Metric& metric);

  // Uploads the collected events, unless there is a cooldown or another upload is running. Posts
  // `done` to the calling sequence when the upload has ended, or immediately if there is none.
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
  // The collected events, in the order of the `Log` calls.
  std::vector<proto::Pellam4Metric> events_;
  // The number of events that are being uploaded. These are the first ones in `events_`.
  size_t events_in_transit_ = 0;
  base::OneShotTimer cooldown_timer_;
  base::WeakPtrFactory<TelemetryLogger> weak_factory_{this};
};

}  // namespace updater

#endif  // LUMET_UPDATER_EVENT_LOGGING_TELEMETRY_LOGGER_H_
