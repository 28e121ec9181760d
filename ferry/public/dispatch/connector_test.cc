/*
 * Feeds one-letter messages to a connector and records the events in a string, so that a test can
 * compare their whole order at once. `Send` writes to the far end of the pipe, `Accept` adds the
 * letter of each message that is passed on, and "!" stands for the error handler. The letter "x"
 * also runs an action that the test has chosen.
 */
#include "ferry/public/dispatch/connector.h"

#include <functional>
#include <string>

#include "ferry/public/message/test_support.h"
#include "testing/output.h"

namespace ferry::test {
namespace {

class ConnectorTest : public IpcTest, private MessageReceiver {
 protected:
  ConnectorTest() {
    connector_->set_incoming_receiver(this);
    connector_->set_connection_error_handler(base::BindOnce([this] { events_ += "!"; }));
    connector_->StartReceiving(base::SequencedTaskRunner::GetCurrentDefault(), false);
  }

  // Sends a message for each letter. The letter is the name of the message.
  void Send(std::string_view names) {
    for (const char name : names) WriteWords(pipe_.handle1, Header(name) + Words{8, 0});
  }

  MessagePipe pipe_;
  std::unique_ptr<Connector> connector_ = std::make_unique<Connector>(
      std::move(pipe_.handle0), Connector::ConnectorConfig::kSingleSequenceSend, "Test");
  // Runs when the message "x" arrives.
  std::function<void()> on_x_;
  std::string events_;

 private:
  // Refuses the message "n", and accepts all others.
  bool Accept(Message* message) override {
    events_ += static_cast<char>(message->name());
    // A test that sends "x" must set `on_x_` first, because calling an empty `std::function`
    // throws.
    if (message->name() == 'x') on_x_();
    return message->name() != 'n';
  }
};

TEST_F(ConnectorTest, ABurstLeavesRoomForOtherTasksAndComesBeforeTheEnd) {
  on_x_ = [&] {
    // This task is posted while "x" is being dispatched, before the connector posts its own task
    // for "b". So "-" lands between the two.
    base::SequencedTaskRunner::GetCurrentDefault()->PostTask(
        FROM_HERE, base::BindOnce([&] { events_ += "-"; }));
  };
  Send("axbc");
  pipe_.handle1.reset();
  Message unheard(1, 0);
  // The peer is gone but its messages are still unread, so the write is dropped and counts as a
  // success.
  EXPECT_TRUE(connector_->Accept(&unheard));
  RunUntilIdle();
  EXPECT_EQ(events_, "ax-bc!");
  Message too_late(1, 0);
  EXPECT_FALSE(connector_->Accept(&too_late));
}

TEST_F(ConnectorTest, AHandlerMayDestroyIt) {
  on_x_ = [&] { connector_.reset(); };
  Send("axbc");
  RunUntilIdle();
  EXPECT_EQ(events_, "ax");
  EXPECT_TRUE(IsPeerClosed(pipe_.handle1));
}

TEST_F(ConnectorTest, AHandlerMayCloseItWithoutAnError) {
  on_x_ = [&] { connector_->CloseMessagePipe(); };
  Send("axbc");
  RunUntilIdle();
  EXPECT_EQ(events_, "ax");
  EXPECT_TRUE(IsPeerClosed(pipe_.handle1));
}

TEST_F(ConnectorTest, APauseHoldsMessagesAndErrorsBack) {
  on_x_ = [&] { connector_->PauseIncomingMethodCallProcessing(); };
  Send("axbxc");
  RunUntilIdle();
  EXPECT_EQ(events_, "ax");
  // Ends the pause and passes on just "b". The second "x" then pauses again, so "c" is still
  // unread when `RaiseError` closes the pipe.
  EXPECT_TRUE(connector_->WaitForIncomingMessage());
  EXPECT_EQ(events_, "axb");
  RunUntilIdle();
  connector_->RaiseError();
  RunUntilIdle();
  EXPECT_EQ(events_, "axbx");
  connector_->ResumeIncomingMethodCallProcessing();
  // Resuming only starts the watcher again. The error handler follows in a later task.
  EXPECT_EQ(events_, "axbx");
  RunUntilIdle();
  EXPECT_EQ(events_, "axbx!");
}

TEST_F(ConnectorTest, AHandlersOwnLoopGetsTheNextMessages) {
  on_x_ = [&] {
    RunUntilIdle();
    events_ += ")";
  };
  Send("xbxc");
  RunUntilIdle();
  Send("d");
  RunUntilIdle();
  // The second "x" runs a loop inside the first one's loop, so both ")" come after "c". The "d"
  // shows that reading goes on once the loops have ended.
  EXPECT_EQ(events_, "xbxc))d");
}

TEST_F(ConnectorTest, ARefusedMessageBreaksThePipe) {
  Send("anb");
  RunUntilIdle();
  // "n" is recorded before it is refused, and "b" is lost with the pipe.
  EXPECT_EQ(events_, "an!");
  EXPECT_TRUE(IsPeerClosed(pipe_.handle1));
}

TEST_F(ConnectorTest, ABadHeaderBreaksThePipe) {
  WriteWords(pipe_.handle1, {1, 2});
  Send("a");
  testing::StderrOf(RunUntilIdle);
  EXPECT_EQ(events_, "!");
  EXPECT_TRUE(IsPeerClosed(pipe_.handle1));
}

}  // namespace
}  // namespace ferry::test
