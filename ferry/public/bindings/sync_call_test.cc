/*
 * Checks what a synchronous call does while its caller waits: which messages are handled
 * meanwhile, what it returns and when it gives up. Except in the last test, remotes and servers
 * share one sequence, so a call to a `Server` can only finish because the waiting `CallSync`
 * itself dispatches the request. The tests steer this through `on_next`, which runs in the middle
 * of the wait and may make further calls, keep the reply or break the connection. Some tests hold
 * one end of a pipe as a raw handle and write the message words themselves.
 */
#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <thread>

#include "base/scheduler/thread_pool/thread_pool_impl.h"
#include "base/task/thread_pool.h"
#include "base/threading/platform_thread.h"
#include "ferry/public/bindings/bindings.h"
#include "ferry/public/message/test_support.h"
#include "testing/output.h"

namespace ferry::test {
namespace {

// The method numbers recur as the first argument of `Header` in the handwritten messages below, so
// both must change together.
struct Counter {
  static constexpr char kName[] = "test.Counter";
  using Next = Method<0, "Next", SyncReply<int32_t>(int32_t)>;
  using NextAlone = Method<1, "NextAlone", ExclusiveSyncReply<int32_t, bool>(int32_t)>;
  using Poke = Method<2, "Poke", void()>;
  using All = Methods<Next, NextAlone, Poke>;
};

// Replies to `Next` with the next number, unless `on_next` has taken the callback `reply`.
struct Server {
  void On(Counter::Next, int32_t number, Counter::Next::Callback reply) {
    // `on_next` gets a reference, so it can run the callback or move it away. Either leaves
    // `reply` null, and no second reply is sent.
    if (on_next) on_next(number, reply);
    if (reply) std::move(reply).Run(number + 1);
  }
  void On(Counter::NextAlone, int32_t number, Counter::NextAlone::Callback reply) {
    std::move(reply).Run(number + 1, true);
  }
  void On(Counter::Poke) { ++pokes; }

  std::function<void(int32_t, Counter::Next::Callback&)> on_next;
  int pokes = 0;
  // The last member is destroyed first, so the pipe is closed while `on_next` and `pokes` still
  // exist.
  Receiver<Counter> receiver{this};
};

class SyncCallTest : public IpcTest {
 protected:
  Server outer_server_, inner_server_;
  Remote<Counter> outer_{outer_server_.receiver.BindNewPipeAndPassRemote()};
  Remote<Counter> inner_{inner_server_.receiver.BindNewPipeAndPassRemote()};
};

TEST_F(SyncCallTest, OnlySynchronousMessagesAreDispatchedMeanwhile) {
  int async_result = 0;
  // These two calls are asynchronous. The synchronous ones overtake them on the same pipe, and 10
  // + 1 = 11 arrives only once tasks run.
  outer_.Call<Counter::Poke>();
  outer_.Call<Counter::Next>(10, base::BindOnce([&](int32_t result) { async_result = result; }));
  EXPECT_EQ(outer_.CallSync<Counter::Next>(1), 2);
  EXPECT_EQ(outer_.CallSync<Counter::Next>(2), 3);
  EXPECT_EQ(outer_server_.pokes, 0);
  RunUntilIdle();
  EXPECT_EQ(outer_server_.pokes, 1);
  EXPECT_EQ(async_result, 11);
}

TEST_F(SyncCallTest, AnExclusiveCallServesNobodyMeanwhile) {
  // Rebinding disconnects `inner_`. `caller` now plays the client, and its synchronous request
  // with the number 1 is waiting before the exclusive call begins.
  const ScopedHandle caller = inner_server_.receiver.BindNewPipeAndPassRemote().PassPipe();
  WriteWords(caller, Header(0, kFlagIsSync | kFlagExpectsResponse, 1) + Words{16, 0, 1, 0});
  const ScopedHandle server = outer_.BindNewPipeAndPassReceiver().PassPipe();
  // The call below blocks this thread, so another one must answer. It is declared after `server`
  // and therefore joined before that handle is closed.
  std::jthread answer([&] {
    // `inner_server_` must not answer `caller` during the exclusive call. Give it the time to do so
    // by mistake.
    base::PlatformThread::Sleep(base::Milliseconds(20));
    WriteWords(server, Header(1, kFlagIsResponse | kFlagIsSync, 1) + Words{16, 0, 7, 1});
  });
  EXPECT_EQ(outer_.CallSync<Counter::NextAlone>(0), std::tuple(7, true));
  EXPECT_EQ(ReadWords(caller), Words());
  RunUntilIdle();
  EXPECT_EQ(ReadWords(caller), (Header(0, kFlagIsResponse | kFlagIsSync, 1) + Words{16, 0, 2, 0}));
}

TEST_F(SyncCallTest, CallsNestOverTheSameRemotes) {
  const auto count_down_over = [](Remote<Counter>& remote) {
    return [&remote](int32_t number, Counter::Next::Callback& reply) {
      if (number > 0) std::move(reply).Run(remote.CallSync<Counter::Next>(number - 1).value() + 10);
    };
  };
  outer_server_.on_next = count_down_over(inner_);
  inner_server_.on_next = count_down_over(outer_);
  // `outer_` carries 5, 3 and 1, `inner_` carries 4, 2 and 0. For 0, `Server` itself replies 1,
  // and each of the five levels above adds 10, which makes 51.
  EXPECT_EQ(outer_.CallSync<Counter::Next>(5), 51);
}

TEST_F(SyncCallTest, AReplyThatComesDuringAnInnerCallIsNotLost) {
  Counter::Next::Callback outer_reply;
  outer_server_.on_next = [&](int32_t, Counter::Next::Callback& reply) {
    outer_reply = std::move(reply);
    EXPECT_EQ(inner_.CallSync<Counter::Next>(1), 2);
  };
  // Answers the outer call while the inner one still waits for its own reply. The 7 must be kept
  // until the outer wait resumes.
  inner_server_.on_next = [&](int32_t, auto&) { std::move(outer_reply).Run(7); };
  EXPECT_EQ(outer_.CallSync<Counter::Next>(0), 7);
}

TEST_F(SyncCallTest, EveryCallReturnsWhateverBecomesOfTheOuterOne) {
  Counter::Next::Callback outer_reply;
  // Each mishap ends the outer call without a value, in the middle of the inner call, which must
  // still return 2.
  const std::function<void()> kMishaps[] = {
      [&] { outer_server_.receiver.reset(); },
      [&] { outer_server_.receiver.ResetWithReason(1, "bye"); },
      [&] { outer_.reset(); },
      [&] { outer_reply = nullptr; },
  };
  outer_server_.on_next = [&](int32_t, Counter::Next::Callback& reply) {
    outer_reply = std::move(reply);
    EXPECT_EQ(inner_.CallSync<Counter::Next>(1), 2);
  };
  for (const auto& mishap : kMishaps) {
    outer_.Bind(outer_server_.receiver.BindNewPipeAndPassRemote());
    inner_server_.on_next = [&](int32_t, auto&) { mishap(); };
    EXPECT_EQ(outer_.CallSync<Counter::Next>(0), std::nullopt);
  }
}

TEST_F(SyncCallTest, TheDisconnectHandlerWaitsForATask) {
  int disconnects = 0;
  outer_.set_disconnect_handler(Count(&disconnects));
  outer_server_.on_next = [&](int32_t number, Counter::Next::Callback& reply) {
    // The reply is sent before the pipe is closed, so the first call still returns 4. Only the
    // later ones fail.
    std::move(reply).Run(number);
    outer_server_.receiver.reset();
  };
  EXPECT_EQ(outer_.CallSync<Counter::Next>(4), 4);
  EXPECT_EQ(outer_.CallSync<Counter::Next>(5), std::nullopt);
  EXPECT_EQ(outer_.CallSync<Counter::NextAlone>(6), std::nullopt);
  EXPECT_EQ(disconnects, 0);
  RunUntilIdle();
  EXPECT_EQ(disconnects, 1);
}

TEST_F(SyncCallTest, AReplyUnderAnotherNameIsNeverRead) {
  // `Next` has the number 0. A reply with the name 1 is validated as a reply of `NextAlone`, and a
  // reply with the name `kControlRunName` isn't validated at all. So neither may be used as a reply
  // of `Next`.
  for (const uint32_t name : {1u, kControlRunName}) {
    const ScopedHandle peer = outer_.BindNewPipeAndPassReceiver().PassPipe();
    // The reply is in the pipe before the call is made.
    WriteWords(peer, Header(name, kFlagIsResponse | kFlagIsSync, 1) + Words{16, 0, 7, 0});
    testing::StderrOf([&] { EXPECT_EQ(outer_.CallSync<Counter::Next>(0), std::nullopt); });
    EXPECT_TRUE(IsPeerClosed(peer));
  }
}

TEST_F(SyncCallTest, ASecondReplyBreaksThePipeAndChangesNothing) {
  const ScopedHandle peer = outer_.BindNewPipeAndPassReceiver().PassPipe();
  // Both replies are dispatched before the caller looks at the first one.
  for (const uint32_t result : {7, 8})
    WriteWords(peer, Header(0, kFlagIsResponse | kFlagIsSync, 1) + Words{16, 0, result, 0});
  EXPECT_THAT(testing::StderrOf([&] { EXPECT_EQ(outer_.CallSync<Counter::Next>(0), 7); }),
              testing::HasSubstr("Message 0 rejected by interface test.Counter"));
  EXPECT_TRUE(IsPeerClosed(peer));
}

TEST_F(SyncCallTest, ASequenceOfThePoolCallsTheMainThread) {
  base::ThreadPoolInstance::Set(std::make_unique<base::ThreadPoolImpl>("test"));
  base::ThreadPoolInstance::Get()->Start(base::ThreadPoolInstance::InitParams(2));
  base::RunLoop loop;
  Server server;
  base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()})
      ->PostTask(FROM_HERE, base::BindOnce(
                                [](PendingRemote<Counter> pending) {
                                  Remote<Counter> remote(std::move(pending));
                                  for (int i = 0; i < 300; ++i) {
                                    // A failed assertion only leaves this lambda. That destroys
                                    // `remote` and closes the pipe, so the main thread's loop
                                    // still ends.
                                    ASSERT_EQ(remote.CallSync<Counter::Next>(i), i + 1);
                                    ASSERT_EQ(remote.CallSync<Counter::NextAlone>(i),
                                              std::tuple(i + 1, true));
                                  }
                                  remote.Call<Counter::Poke>();
                                },
                                server.receiver.BindNewPipeAndPassRemote()));
  // Runs after all calls that had arrived, so `Poke` has been counted when the loop quits.
  server.receiver.set_disconnect_handler(loop.QuitClosure());
  loop.Run();
  EXPECT_EQ(server.pokes, 1);
  base::ThreadPoolInstance::Set(nullptr);
}

}  // namespace
}  // namespace ferry::test
