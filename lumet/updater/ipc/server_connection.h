#ifndef LUMET_UPDATER_IPC_SERVER_CONNECTION_H_
#define LUMET_UPDATER_IPC_SERVER_CONNECTION_H_

#include <algorithm>
#include <memory>
#include <tuple>
#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/memory/ref_counted.h"
#include "base/task/sequenced_task_runner.h"
#include "ferry/public/bindings/remote.h"
#include "lumet/updater/ipc/dialer.h"

namespace updater {

// Sends the calls of a proxy to a background process of the updater. Connects when there is a call
// to send. The background process may exit at any time. If it exits before it has replied to a
// call, this class connects again, which starts a new background process, and repeats the call.
//
// Use this object on one sequence.
template <typename Interface>
class ServerConnection : public base::RefCountedThreadSafe<ServerConnection<Interface>> {
 public:
  // A call that can be sent several times. Keeps the `ServerConnection` alive.
  class Call {
   public:
    virtual ~Call() = default;

   protected:
    // Removes this call from the connection, and makes the caller its owner. Must be called when
    // the reply has arrived, or when a call without a reply is sent.
    std::unique_ptr<Call> Leave() { return connection_->Remove(this); }

    // Gives a call back to the connection, which sends it again. This is for operations: the
    // background process replies when an operation starts, and may exit before it has sent the
    // result.
    static void Resubmit(std::unique_ptr<Call> call) {
      const base::scoped_refptr<ServerConnection> connection = call->connection_;
      connection->OnCallLost(std::move(call));
    }

   private:
    friend class ServerConnection;

    // Sends the call over `remote`. The callback for the reply may refer to this object without
    // owning it, because the connection drops the callback before it destroys this object. But if
    // `Send` calls `Leave`, the connection no longer owns this object, and the callback must not
    // refer to it.
    virtual void Send(ferry::Remote<Interface>& remote) = 0;
    // Called when the last attempt has failed. Reports the failure to the caller.
    virtual void GiveUp() = 0;

    base::scoped_refptr<ServerConnection> connection_;
    int failures_ = 0;
    int sent_over_pipe_ = 0;
  };

  ServerConnection(ServerAddress address, base::TimeDelta timeout)
      : address_(address), timeout_(timeout) {}

  void Submit(std::unique_ptr<Call> call) {
    call->connection_ = this;
    Call* const added = calls_.emplace_back(std::move(call)).get();
    if (remote_) return Send(added);
    if (!std::exchange(is_dialing_, true)) Dial();
  }

  // Calls the method `M`. `done` gets the reply or, if all attempts fail, the values in `failure`.
  template <typename M, typename... Results, typename... Params>
  void Ask(base::OnceCallback<void(Results...)> done, std::tuple<std::decay_t<Results>...> failure,
           Params... params) {
    class Question final : public Call {
     public:
      Question(decltype(done) done, decltype(failure) failure, Params... params)
          : done_(std::move(done)), failure_(std::move(failure)), params_(std::move(params)...) {}

     private:
      void Send(ferry::Remote<Interface>& remote) override {
        const auto send = [&](const Params&... params) {
          remote.template Call<M>(params...,
                                  base::BindOnce(&Question::OnReply, base::Unretained(this)));
        };
        std::apply(send, params_);
      }
      void OnReply(std::decay_t<Results>... results) {
        const auto self = this->Leave();
        std::move(done_).Run(std::move(results)...);
      }
      void GiveUp() override {
        // There is no need to log the failure of a method that returns something: its caller gets
        // the values in `failure`.
        LOG_IF(ERROR, sizeof...(Results) == 0)
            << M::kInfo.name
            << " has not been done: the updater's background process does not respond.";
        std::apply([this](auto&... results) { std::move(done_).Run(results...); }, failure_);
      }

      base::OnceCallback<void(Results...)> done_;
      std::tuple<std::decay_t<Results>...> failure_;
      const std::tuple<Params...> params_;
    };
    Submit(std::make_unique<Question>(std::move(done), std::move(failure), std::move(params)...));
  }

 private:
  friend class base::RefCountedThreadSafe<ServerConnection>;
  using Calls = std::vector<std::unique_ptr<Call>>;

  static constexpr int kMaxAttempts = 3;
  // The pause before the next attempt after a connection was lost. A background process that exits
  // closes its connections a moment before it releases its port's name. Without the pause, all
  // attempts could reach that same process.
  static constexpr base::TimeDelta kPauseAfterLoss = base::Milliseconds(250);

  ~ServerConnection() = default;

  void Dial() {
    DialUpdater(address_, timeout_, base::BindOnce(&ServerConnection::OnDialed, this));
  }

  void OnDialed(ferry::ScopedMessagePipeHandle pipe) {
    is_dialing_ = false;
    if (!pipe.is_valid()) return TryAgain(base::TimeDelta());
    ++pipe_number_;
    remote_.Bind(ferry::PendingRemote<Interface>(std::move(pipe)));
    remote_.set_disconnect_handler(
        base::BindOnce(&ServerConnection::OnDisconnected, base::Unretained(this)));
    // Sending a call that has no reply removes it from `calls_`. So this loop uses a copy.
    std::vector<Call*> waiting;
    for (const auto& call : calls_) waiting.push_back(call.get());
    for (Call* const call : waiting) Send(call);
  }

  void Send(Call* call) {
    call->sent_over_pipe_ = pipe_number_;
    call->Send(remote_);
  }

  std::unique_ptr<Call> Remove(Call* call) {
    const auto place = std::ranges::find(calls_, call, &std::unique_ptr<Call>::get);
    std::unique_ptr<Call> removed = std::move(*place);
    calls_.erase(place);
    return removed;
  }

  void OnCallLost(std::unique_ptr<Call> call) {
    if (remote_ && call->sent_over_pipe_ == pipe_number_) {
      // The call was sent over the current connection. So this connection has been lost, although
      // its disconnect handler hasn't run yet.
      calls_.insert(calls_.begin(), std::move(call));
      return OnDisconnected();
    }
    if (++call->failures_ == kMaxAttempts) return call->GiveUp();
    Call* const added = calls_.emplace_back(std::move(call)).get();
    if (remote_) return Send(added);
    DialAfter(kPauseAfterLoss);
  }

  void OnDisconnected() {
    if (!calls_.empty()) VLOG(1) << "Lost the connection to " << address_.Name() << ".";
    remote_.reset();
    TryAgain(kPauseAfterLoss);
  }

  // Counts a failed attempt for each call, and connects again if some calls have attempts left.
  // Calls `GiveUp` for all other calls. This comes last, because `GiveUp` runs callbacks, which may
  // make new calls or release this object.
  void TryAgain(base::TimeDelta pause) {
    Calls exhausted;
    for (auto& call : std::exchange(calls_, {}))
      (++call->failures_ == kMaxAttempts ? exhausted : calls_).push_back(std::move(call));
    if (!calls_.empty()) DialAfter(pause);
    for (const auto& call : exhausted) call->GiveUp();
  }

  void DialAfter(base::TimeDelta pause) {
    if (std::exchange(is_dialing_, true)) return;
    base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
        FROM_HERE, base::BindOnce(&ServerConnection::Dial, this), pause);
  }

  const ServerAddress address_;
  const base::TimeDelta timeout_;
  // The calls that have no reply yet, in the order in which they were made. While `remote_` is
  // bound, all of them have been sent. Otherwise none has been sent.
  Calls calls_;
  ferry::Remote<Interface> remote_;
  int pipe_number_ = 0;
  bool is_dialing_ = false;
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_SERVER_CONNECTION_H_
