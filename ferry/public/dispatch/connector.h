#ifndef FERRY_PUBLIC_DISPATCH_CONNECTOR_H_
#define FERRY_PUBLIC_DISPATCH_CONNECTOR_H_

#include <stddef.h>

#include <atomic>
#include <memory>
#include <optional>

#include "base/core/lock.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/task/sequenced_task_runner.h"
#include "ferry/public/message/connection_group.h"
#include "ferry/public/message/message_receiver.h"
#include "ferry/public/message/validation.h"
#include "ferry/public/watchers/simple_watcher.h"
#include "ferry/public/watchers/sync_watchers.h"

namespace ferry {

// Owns one end of a message pipe. `Accept` writes a message to the pipe. When a message arrives and
// its header is valid, the connector passes it to the incoming receiver. Each task passes on only
// one message. So other tasks get their turn even if many messages arrive at once.
//
// The connection ends when the peer has closed the pipe and all its messages were passed on, or
// when a message is invalid or refused. Then the error handler runs once. The error handler and the
// incoming receiver may destroy the connector.
//
// Must be used on one sequence, unless `ConnectorConfig` allows more.
class Connector final : public MessageReceiver {
 public:
  enum class ConnectorConfig {
    kSingleSequenceSend,
    // `Accept` may be called on any sequence.
    kMultiSequenceSend,
  };

  // `interface_name` is a string literal or null.
  Connector(ScopedMessagePipeHandle pipe, ConnectorConfig config, const char* interface_name);
  ~Connector() override;

  // Without a receiver, the first message that arrives is refused, which ends the connection.
  void set_incoming_receiver(MessageReceiver* receiver) { incoming_receiver_ = receiver; }
  void set_connection_error_handler(base::OnceClosure handler) {
    connection_error_handler_ = std::move(handler);
  }

  // Starts to read messages. The connector belongs to the sequence of `task_runner` from now on. If
  // `allow_woken_up_by_others` is true, messages are also passed on while that sequence waits for
  // the reply to a synchronous call.
  void StartReceiving(base::scoped_refptr<base::SequencedTaskRunner> task_runner,
                      bool allow_woken_up_by_others);

  // Writes a message to the pipe. Returns false if the connection has ended or the pipe refuses the
  // message. If the peer has closed the pipe, drops the message but returns true, because the
  // connection ends only when the last messages of the peer have been read.
  bool Accept(Message* message) override;

  // Holds back incoming messages and the error handler until `ResumeIncomingMethodCallProcessing`
  // is called.
  void PauseIncomingMethodCallProcessing();
  void ResumeIncomingMethodCallProcessing();

  // Ends a pause, blocks until a message arrives and passes it on. Returns false if the connection
  // has ended.
  bool WaitForIncomingMessage();

  // Closes the pipe. The error handler doesn't run.
  void CloseMessagePipe();

  // Closes the pipe at once, and lets the error handler run in a later task.
  void RaiseError();

  // From now on, each message that arrives gets a weak reference to `group`. If the connector
  // already had a group, the old group becomes the parent of `group`.
  void SetConnectionGroup(ConnectionGroup::Ref group);

  // Callers may watch this handle, but do nothing else with it. An error can close it at any time.
  FerryHandle pipe() const { return pipe_.get(); }

  // Returns whether the current message is being passed on during a synchronous wait.
  bool during_sync_handle_watcher_callback() const { return sync_callback_count_ > 0; }

 private:
  class ActiveDispatchTracker;

  void WaitToReadMore();
  void CancelWait();
  void OnSyncHandleWatcherHandleReady(FerryResult result);
  void OnWatcherHandleReady(FerryResult result);
  void ReadAllAvailableMessages();
  void ScheduleNextMessages();
  void OnDispatchTask();
  FerryResult ReadMessage(ScopedMessageHandle* message);
  bool DispatchMessage(ScopedMessageHandle object);

  void HandleReadFailure(FerryResult result);
  void HandleError(bool force_pipe_reset, bool force_async_handler);
  void ReplacePipe(ScopedMessagePipeHandle pipe);

  const char* const interface_name_;
  MessageHeaderValidator header_validator_;
  MessageReceiver* incoming_receiver_ = nullptr;
  base::OnceClosure connection_error_handler_;
  base::scoped_refptr<base::SequencedTaskRunner> task_runner_;
  ConnectionGroup::Ref connection_group_;

  // Guards `pipe_` and `drop_writes_`. Exists only if other sequences may call `Accept`.
  std::optional<base::Lock> lock_;
  ScopedMessagePipeHandle pipe_;
  bool drop_writes_ = false;

  std::unique_ptr<SimpleWatcher> handle_watcher_;
  std::unique_ptr<SyncHandleWatcher> sync_watcher_;
  std::atomic<bool> error_ = false;
  bool paused_ = false;
  bool allow_woken_up_by_others_ = false;
  size_t sync_callback_count_ = 0;
  bool has_dispatch_task_ = false;
  // `CloseMessagePipe` invalidates the weak pointers. So tasks that were posted before do nothing,
  // and a running function stops as if the connector had been destroyed.
  base::WeakPtrFactory<Connector> weak_factory_{this};
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_DISPATCH_CONNECTOR_H_
