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

// Owns one end of a message pipe. It writes the messages that it accepts, and hands those that
// arrive, once their header is found sound, to its incoming receiver: one in each task, so that a
// burst leaves room for other work.
//
// The connection breaks when the peer is closed and all its messages are dispatched, or when a
// message is bad or refused. The error handler then runs, once. Both it and the receiver may
// destroy the connector. Used on one sequence, except as `ConnectorConfig` says.
class Connector final : public MessageReceiver {
 public:
  enum class ConnectorConfig {
    kSingleSequenceSend,
    // `Accept` may be called on any sequence.
    kMultiSequenceSend,
  };

  // `interface_name` is a constant text, or null.
  Connector(ScopedMessagePipeHandle pipe, ConnectorConfig config, const char* interface_name);
  ~Connector() override;

  // Without a receiver all messages are refused.
  void set_incoming_receiver(MessageReceiver* receiver) { incoming_receiver_ = receiver; }
  void set_connection_error_handler(base::OnceClosure handler) {
    connection_error_handler_ = std::move(handler);
  }

  // Makes the sequence of `task_runner` the connector's. With `allow_woken_up_by_others`, messages
  // are also dispatched while that sequence waits for a synchronous reply.
  void StartReceiving(base::scoped_refptr<base::SequencedTaskRunner> task_runner,
                      bool allow_woken_up_by_others);

  // False when the connection is broken or the pipe refuses the message. That the peer is closed is
  // no failure here: its last messages are still to be read.
  bool Accept(Message* message) override;

  // While paused nothing is dispatched, and the error handler waits too.
  void PauseIncomingMethodCallProcessing();
  void ResumeIncomingMethodCallProcessing();

  // Resumes, blocks until a message is there and dispatches it. False when the connection is
  // broken.
  bool WaitForIncomingMessage();

  // Ends the connection without the error handler.
  void CloseMessagePipe();

  // Closes the pipe now; the error handler runs in a later task.
  void RaiseError();

  // Later messages carry this group. An earlier one becomes its parent.
  void SetConnectionGroup(ConnectionGroup::Ref group);

  // For watching only. An error may close it at any time.
  FerryHandle pipe() const { return pipe_.get(); }

  // Whether a synchronous wait is what dispatches the current message.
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

  // Keeps the next two still for those who send from other sequences.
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
  // Also invalidated when the pipe is closed.
  base::WeakPtrFactory<Connector> weak_factory_{this};
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_DISPATCH_CONNECTOR_H_
