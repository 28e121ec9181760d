/*
 * Queues events and sends them as one batch. The queue, the count of events in transit and the
 * timer are used only on the logger's own sequence, where Log and Flush post their tasks, so no
 * lock is needed. Transmit checks whether it may send, marks the queue as in transit and hands a
 * request to the delegate. OnResponseReceived then removes or keeps the sent events and sets the
 * cooldown, whose end may trigger the next Transmit.
 */
#include "lumet/updater/event_logging/telemetry_logger.h"

#include <algorithm>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/callback_helpers.h"
#include "base/task/bind_post_task.h"
#include "base/task/thread_pool.h"
#include "lumet/updater/schemas/telemetry_logger.pb.h"
#include "lumet/updater/schemas/usage_stats.pb.h"

namespace updater {
namespace {

namespace wire = enterprise_companion::telemetry_logger::proto;

// Returns whether the server has accepted or refused the upload. In both cases there is no point in
// sending it again.
bool IsTakenOrRefused(int http_status) { return http_status / 100 == 2 || http_status / 100 == 4; }

}  // namespace

base::scoped_refptr<TelemetryLogger> TelemetryLogger::Create(
    std::unique_ptr<Delegate> delegate, std::optional<base::Time> next_allowed_attempt_time,
    bool flush_when_cooldown_ends) {
  base::scoped_refptr<TelemetryLogger> logger(
      new TelemetryLogger(std::move(delegate), flush_when_cooldown_ends));
  // Posted before the logger is returned, so it runs ahead of the tasks of any Log or Flush call,
  // and no upload can precede the initial cooldown.
  logger->owning_task_runner()->PostTask(
      FROM_HERE, base::BindOnce(&TelemetryLogger::SetInitialCooldownIfExists, logger,
                                next_allowed_attempt_time));
  return logger;
}

TelemetryLogger::TelemetryLogger(std::unique_ptr<Delegate> delegate, bool flush_when_cooldown_ends)
    : RefCountedDeleteOnSequence(base::ThreadPool::CreateSequencedTaskRunner(
          {base::MayBlock(), base::WithBaseSyncPrimitives()})),
      delegate_(std::move(delegate)),
      flush_when_cooldown_ends_(flush_when_cooldown_ends) {}

TelemetryLogger::~TelemetryLogger() { VLOG(1) << "~TelemetryLogger"; }

void TelemetryLogger::SetInitialCooldownIfExists(
    std::optional<base::Time> next_allowed_attempt_time) {
  if (!next_allowed_attempt_time) return;
  VLOG(2) << "SetInitialCooldownIfExists: next allowed attempt time: "
          << *next_allowed_attempt_time;
  // A time in the past gives a negative duration, for which SetCooldown starts no timer.
  SetCooldown(*next_allowed_attempt_time - base::Time::Now());
}

void TelemetryLogger::Log(const proto::Pellam4Metric& metric) {
  VLOG(2) << "Log";
  owning_task_runner()->PostTask(FROM_HERE, base::BindOnce(&TelemetryLogger::DoLog, this, metric));
}

void TelemetryLogger::DoLog(proto::Pellam4Metric metric) {
  VLOG(2) << "DoLog";
  events_.push_back(std::move(metric));
}

void TelemetryLogger::Flush(base::OnceClosure done) {
  VLOG(2) << "Flush";
  // Holds a reference to the logger until the upload has ended, so that the reply still finds it
  // if the caller has released its own. `done` is bound to the caller's sequence here, before the
  // task moves to the logger's.
  auto keep_logger_until_done = [](base::scoped_refptr<TelemetryLogger>, base::OnceClosure done) {
    std::move(done).Run();
  };
  owning_task_runner()->PostTask(
      FROM_HERE,
      base::BindOnce(&TelemetryLogger::Transmit, this,
                     base::BindOnce(keep_logger_until_done, base::scoped_refptr(this),
                                    base::BindPostTaskToCurrentDefault(std::move(done)))));
}

void TelemetryLogger::Transmit(base::OnceClosure done) {
  if (const char* reason = ReasonNotToTransmit()) {
    VLOG(2) << reason;
    return std::move(done).Run();
  }
  const base::Time now = base::Time::Now();
  events_in_transit_ = events_.size();
  VLOG(2) << "Transmitting " << events_in_transit_ << " events at " << now;
  // The callback gets no reference to this object, since the last reference may already have been
  // released. Then a task on this sequence destroys this object, whether or not there are new
  // references. Until that task runs, `cooldown_timer_` can still call this function.
  delegate_->DoPostRequest(BuildRequest(now),
                           base::BindOnce(&TelemetryLogger::OnResponseReceived,
                                          weak_factory_.GetWeakPtr(), std::move(done)));
}

const char* TelemetryLogger::ReasonNotToTransmit() const {
  // A nonzero count can stand for a running upload because an empty queue is never transmitted.
  if (events_in_transit_ > 0) return "Transmit skipped when there's an active one.";
  if (cooldown_timer_.IsRunning()) return "Transmit skipped in cool down period.";
  if (events_.empty()) return "No events to transmit.";
  return nullptr;
}

std::string TelemetryLogger::BuildRequest(base::Time now) const {
  const int64_t now_ms = now.ToRoundedDownMillisecondsSinceUnixEpoch();
  wire::LogRequest request;
  request.mutable_client_info()->set_client_type(wire::ClientInfo::UPDATER);
  request.set_log_source_id(delegate_->LogSourceId());
  request.set_request_time_ms(now_ms);
  wire::LogEvent* event = request.add_log_events();
  event->set_event_time_ms(now_ms);
  event->set_payload(delegate_->SerializeEvents(events_));
  return request.SerializeAsString();
}

void TelemetryLogger::OnResponseReceived(base::OnceClosure done, std::optional<int> http_status,
                                         std::optional<std::string> body) {
  VLOG(1) << "OnResponseReceived: status=" << http_status.value_or(0);
  // Events logged during the upload were appended behind the sent ones. If 3 were sent and 2 came
  // later, a 200 erases the first 3, while a 503 or a missing status keeps all 5 for the next
  // batch.
  const size_t sent = std::exchange(events_in_transit_, 0);
  if (http_status && IsTakenOrRefused(*http_status)) {
    VLOG(2) << "Clearing the upload queue.";
    events_.erase(events_.begin(), events_.begin() + static_cast<ptrdiff_t>(sent));
  }

  wire::LogResponse response;
  // The body counts whatever the status is, so a 503 can also bring a cooldown from the server.
  if (body && response.ParseFromString(*body)) {
    VLOG(1) << "Cooldown time received from server: " << response.cooldown_ms() << " ms";
    const base::TimeDelta cooldown =
        std::max(delegate_->MinimumCooldown(), base::Milliseconds(response.cooldown_ms()));
    SetCooldown(cooldown);
    // Requested before `done` runs, so that with the EventLogger a caller that flushes from the
    // uploader's sequence finds the time stored when the flush ends. The fallback below isn't
    // stored and binds only this logger.
    delegate_->StoreNextAllowedAttemptTime(base::Time::Now() + cooldown, base::DoNothing());
  } else {
    VLOG(1) << "Failed to parse log response proto";
    SetCooldown(delegate_->MinimumCooldown());
  }
  std::move(done).Run();
}

void TelemetryLogger::SetCooldown(base::TimeDelta duration) {
  // Holds because Transmit sends nothing while the timer runs and allows one upload at a time.
  CHECK(!cooldown_timer_.IsRunning());
  // Zero still starts the timer, so OnCooldownEnded runs. After a negative duration it doesn't,
  // and nothing is flushed automatically.
  if (duration < base::TimeDelta()) return;
  VLOG(2) << "Set cool down time: " << duration.InMilliseconds() << "ms, "
          << base::Time::Now() + duration;
  cooldown_timer_.Start(FROM_HERE, duration,
                        base::BindOnce(&TelemetryLogger::OnCooldownEnded, base::Unretained(this)));
}

void TelemetryLogger::OnCooldownEnded() {
  // If no events are waiting, Transmit returns without an upload and thus without a new cooldown.
  // Events logged later then wait for the next Flush.
  if (flush_when_cooldown_ends_) Transmit(base::DoNothing());
}

}  // namespace updater
