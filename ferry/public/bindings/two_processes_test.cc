/*
 * Tests calls between two real processes. Each test starts a child that serves `Worker`, and the
 * fixture itself implements `Progress`, so the child can call back over pipes that travel in
 * messages. The child runs until its pipe is disconnected, so a test that checks its exit status
 * first closes the pipe or kills the child.
 */
#include <signal.h>
#include <sys/mman.h>

#include <string>

#include "base/functional/callback_helpers.h"
#include "ferry/public/bindings/bindings.h"
#include "ferry/public/message/test_support.h"
#include "ferry/public/wire/test_types.h"
#include "ferry/testing/pipes.h"

namespace ferry::test {
namespace {

struct Progress {
  static constexpr char kName[] = "test.Progress";
  using Step = Method<0, "Step", void(int32_t)>;
  using Confirm = Method<1, "Confirm", SyncReply<int32_t>()>;
  using All = Methods<Step, Confirm>;
};

struct Worker {
  static constexpr char kName[] = "test.Worker";
  using Echo = Method<0, "Echo", SyncReply<Everything>(Everything)>;
  using Start = Method<1, "Start", Reply<base::File, PendingReceiver<Progress>>(std::string)>;
  using AskBack = Method<2, "AskBack", SyncReply<int32_t>(PendingRemote<Progress>)>;
  using Ignore = Method<3, "Ignore", Reply<>()>;
  using Die = Method<4, "Die", SyncReply<>()>;
  using All = Methods<Echo, Start, AskBack, Ignore, Die>;
};

class WorkerImpl {
 public:
  void On(Worker::Echo, Everything value, Worker::Echo::Callback reply) {
    std::move(reply).Run(std::move(value));
  }
  // Replies with a file that contains `text`, and with a pipe. Makes a hundred calls over that pipe
  // before the test can bind its other end.
  void On(Worker::Start, const std::string& text, Worker::Start::Callback reply) {
    base::File file(memfd_create("text", MFD_CLOEXEC));
    // The explicit offset matters: the parent reads from the file's current position and expects
    // the text there, so that position must still be 0 when the file is sent.
    file.Write(0, text.data(), text.size());
    Remote<Progress> progress;
    std::move(reply).Run(std::move(file), progress.BindNewPipeAndPassReceiver());
    // `progress` is destroyed when this function returns, which closes the pipe behind the last
    // step. The test takes that disconnect as the sign that the steps are complete.
    for (int i = 0; i < 100; ++i) progress.Call<Progress::Step>(i);
  }
  void On(Worker::AskBack, PendingRemote<Progress> pending, Worker::AskBack::Callback reply) {
    // An answer of 41 gives 42, and a failed call gives -1 + 1 = 0, which the test can't mistake
    // for success.
    std::move(reply).Run(Remote(std::move(pending)).CallSync<Progress::Confirm>().value_or(-1) + 1);
  }
  void On(Worker::Ignore, Worker::Ignore::Callback reply) { ignored_.push_back(std::move(reply)); }
  void On(Worker::Die, Worker::Die::Callback) { raise(SIGKILL); }

 private:
  std::vector<Worker::Ignore::Callback> ignored_;
};

// Handles calls until the parent closes the pipe.
TEST_CHILD(ServeWorker) {
  const IpcSupportThread ipc;
  const base::SingleThreadTaskExecutor executor;
  base::RunLoop loop;
  SelfOwningReceiver<Worker>::Create(std::make_unique<WorkerImpl>(),
                                     PendingReceiver<Worker>(ConnectToParent()))
      ->set_disconnect_handler(loop.QuitClosure());
  loop.Run();
  return 0;
}

class TwoProcessesTest : public IpcTest {
 public:
  // Step i must arrive when exactly i steps came before it, so a gap, a repeat or a wrong order
  // fails the test.
  void On(Progress::Step, int32_t step) { EXPECT_EQ(step, steps_++); }
  void On(Progress::Confirm, Progress::Confirm::Callback reply) { std::move(reply).Run(41); }

 protected:
  Peer child_{"ServeWorker"};
  Remote<Worker> worker_{PendingRemote<Worker>(child_.Connect())};
  Receiver<Progress> progress_{this};
  int steps_ = 0;
  base::RunLoop loop_;
};

TEST_F(TwoProcessesTest, AReplyBringsAFileAndANewPipe) {
  std::string text(5, ' ');
  worker_.Call<Worker::Start>(
      "hello", base::BindOnce([&](base::File file, PendingReceiver<Progress> pending) {
        file.ReadAtCurrentPos(text.data(), text.size());
        progress_.Bind(std::move(pending));
        progress_.set_disconnect_handler(loop_.QuitClosure());
      }));
  loop_.Run();
  EXPECT_EQ(text, "hello");
  EXPECT_EQ(steps_, 100);
  // Without this, the child's loop would go on and `Wait` would block.
  worker_.reset();
  EXPECT_EQ(child_->Wait(), 0);
}

TEST_F(TwoProcessesTest, SynchronousCallsGoBothWaysAtOnce) {
  Everything large = Sample();
  large.text.assign(3'000'000, 'x');
  EXPECT_TRUE(worker_.CallSync<Worker::Echo>(Sample()) == Sample());
  EXPECT_TRUE(worker_.CallSync<Worker::Echo>(large) == large);
  // The child replies only after its own synchronous call to `Confirm`, which this thread has to
  // serve while it's blocked here: 41 + 1 = 42.
  EXPECT_EQ(worker_.CallSync<Worker::AskBack>(progress_.BindNewPipeAndPassRemote()), 42);
}

TEST_F(TwoProcessesTest, ThePeersDeathEndsAllCalls) {
  int disconnects = 0;
  worker_.set_disconnect_handler(Count(&disconnects));
  // The closure runner is bound to the callback, so the loop ends when the unanswered callback is
  // destroyed. Running the callback counts as a failure.
  worker_.Call<Worker::Ignore>(base::BindOnce([](base::ScopedClosureRunner) { ADD_FAILURE(); },
                                              base::ScopedClosureRunner(loop_.QuitClosure())));
  EXPECT_FALSE(worker_.CallSync<Worker::Die>());
  loop_.Run();
  RunUntilIdle();
  EXPECT_EQ(disconnects, 1);
  EXPECT_EQ(child_->Wait(), -SIGKILL);
}

TEST_F(TwoProcessesTest, AReceiverLearnsThatItsCallerWasKilled) {
  ASSERT_TRUE(worker_.CallSync<Worker::Echo>(Everything()));
  // A stopped child can't read the next message, so its end of the `Progress` pipe is still in
  // transit when the child is killed.
  child_->Kill(SIGSTOP);
  worker_.Call<Worker::AskBack>(progress_.BindNewPipeAndPassRemote(), base::DoNothing());
  progress_.set_disconnect_handler(loop_.QuitClosure());
  child_->Kill();
  loop_.Run();
  EXPECT_EQ(child_->Wait(), -SIGKILL);
}

}  // namespace
}  // namespace ferry::test
