// Tests the fetchers that `MakeNetworkFetcherFactory` makes, with real worker processes.

#include <gmock/gmock.h>
#include <grp.h>
#include <pwd.h>
#include <signal.h>
#include <sys/prctl.h>

#include <atomic>

#include "base/diagnostics/command_line.h"
#include "base/files/file_enumerator.h"
#include "base/files/places.h"
#include "base/strings/stringprintf.h"
#include "ferry/platform/platform_channel.h"
#include "ferry/public/bindings/bindings.h"
#include "ferry/public/system/invitation.h"
#include "lumet/updater/net/fetch_service.h"
#include "lumet/updater/net/fetcher_fixture.h"
#include "lumet/updater/net/network.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/workers/testing/worker_program.h"
#include "platform/http/http_transfer.h"
#include "testing/child.h"
#include "testing/update_server/http_server.h"

namespace updater {
namespace {

using testing::Delivery;
using testing::HasSubstr;
using testing::HttpAnswer;
using testing::HttpServer;

// Returns a handler that closes the connection of the first request without a response. That
// request comes from the test's own process. The second request comes from a worker process and
// gets `answer`.
HttpServer::Handler OnlyAtTheSecondAttempt(HttpAnswer answer,
                                           base::RepeatingClosure on_second = base::DoNothing()) {
  // Copies of the handler share the counter through the pointer. It is atomic, so requests may be
  // counted from several threads. Requests after the second get `answer` too.
  return [=, count = std::make_shared<std::atomic<int>>()](const testing::HttpRequest&) {
    if (++*count == 1) return HttpAnswer{.delivery = Delivery::kHangUp};
    on_second.Run();
    return answer;
  };
}

class NetWorkerTest : public FetcherFixture {
 protected:
  static std::unique_ptr<NetworkFetcher> MakeFetcher() {
    return MakeNetworkFetcherFactory({})->Create();
  }

  WorkerProgram program_{machine_};
};

// The server hangs up on the parent's own attempt, so the result comes from the worker. That
// attempt succeeds only if the worker trusts the server's authority too, which it has to learn
// from its parent.
TEST_F(NetWorkerTest, PostsWithTheSettingsOfItsParentAndLeavesOnePairOfEvents) {
  HttpServer server(OnlyAtTheSecondAttempt({.headers = {{"ETag", "tag"}, {"X-Retry-After", "5"}},
                                            .body = std::string(3'000'000, 'a')}),
                    {.https = true});
  const auto factory = MakeNetworkFetcherFactory({.tls_authority_pem = server.authority_pem()});
  const update_client::PostRequestResult result = Post(*factory->Create(), server.Url());
  EXPECT_EQ(result.net_error, 0);
  EXPECT_TRUE(result.body == std::string(3'000'000, 'a'));
  EXPECT_EQ(result.etag, "tag");
  EXPECT_EQ(result.retry_after_sec, 5);
  EXPECT_EQ(server.requests().at(1).body, "request");
  // Request 0 is the parent's and request 1 the worker's, so equal headers show that the worker
  // sends what the parent would.
  EXPECT_EQ(server.requests().at(1).headers, server.requests().at(0).headers);
  EXPECT_EQ(program_.starts().size(), 1u);
  EXPECT_EQ(machine_.History("POST_REQUEST", "START").size(), 1u);
  const auto ends = machine_.History("POST_REQUEST", "END");
  ASSERT_EQ(ends.size(), 1u);
  EXPECT_EQ(*ends[0].FindString("response"), "(not recorded: 3000000 bytes)");
}

TEST_F(NetWorkerTest, DownloadsIntoAFileThatOnlyItsParentCanOpen) {
  HttpServer server(OnlyAtTheSecondAttempt({.body = "content"}));
  EXPECT_EQ(Download(*MakeFetcher(), server.Url(), "file"), Downloaded(200, 0, 7));
  EXPECT_EQ(Read("file"), "content");

  // Needs its own server, because the handler's counter has to start at zero again. The body never
  // ends, so the size limit has to end the download. Element 1 of the outcome is the error.
  HttpServer endless(OnlyAtTheSecondAttempt({.delivery = Delivery::kEndless}));
  EXPECT_EQ(std::get<1>(Download(*MakeFetcher(), endless.Url(), "file")),
            platform::kHttpErrorTooLarge);
}

// Loses the worker in three ways: killed during its request, exiting at once, and not started
// because the program is missing. Each time the caller gets the error of the first attempt, not
// `kErrorTransportLost`.
TEST_F(NetWorkerTest, LeavesTheFirstErrorStandingWhenItIsLostOrMissing) {
  constexpr int kEmptyReply = -1052;
  base::RunLoop asked;
  HttpServer server(OnlyAtTheSecondAttempt({.delivery = Delivery::kSilence}, asked.QuitClosure()));
  const auto fetcher = MakeFetcher();
  base::TestFuture<Downloaded> outcome;
  StartDownload(*fetcher, server.Url(), "file", outcome.GetCallback());
  // Waits until the worker's request has reached the server, so that the kill hits a request in
  // progress.
  asked.Run();
  kill(program_.starts().at(0).pid, SIGKILL);
  // Neither attempt got a response, hence the status -1 and the size 0. The error comes from the
  // attempt on which the server hung up.
  EXPECT_EQ(outcome.Get(), Downloaded(-1, kEmptyReply, 0));

  program_.ReplaceBy("exit 1");
  EXPECT_EQ(Post(*MakeFetcher(), testing::kUnreachableUrl).net_error,
            platform::kHttpErrorCannotConnect);
  ASSERT_TRUE(base::DeleteFile(*GetUpdaterExecutablePath(machine_.scope())));
  EXPECT_EQ(Post(*MakeFetcher(), testing::kUnreachableUrl).net_error,
            platform::kHttpErrorCannotConnect);
}

TEST_F(NetWorkerTest, AUrlThatIsTooLongForAMessageOnlyFailsTheRequest) {
  const std::string url = testing::kUnreachableUrl + std::string(ferry::kMaxUrlChars, 'a');
  EXPECT_EQ(Post(*MakeFetcher(), url).net_error, platform::kHttpErrorMalformedUrl);
}

// A network worker that doesn't make the request. It only reports an event for each letter of
// `says`: "s" for the start of the response, "p" for progress, and "c" for the completed request.
class DisorderlyWorker {
 public:
  explicit DisorderlyWorker(std::string says) : says_(std::move(says)) {}

  void On(FetchService::PostRequest, const GURL&, const std::string&, const platform::HttpHeaders&,
          int64_t, const platform::HttpSettings&,
          ferry::PendingRemote<PostRequestObserver> observer) {
    // The member keeps the observer's pipe open after this method returns. If it closed early, the
    // parent would see a lost worker.
    observer_.Bind(std::move(observer));
    for (const char event : says_) {
      if (event == 's') observer_.Call<PostRequestObserver::OnResponseStarted>(200, 0);
      if (event == 'p') observer_.Call<PostRequestObserver::OnProgress>(1);
      if (event == 'c') observer_.Call<PostRequestObserver::OnComplete>(platform::HttpResult());
    }
  }
  void On(FetchService::DownloadToFile, const GURL&, base::File, int64_t,
          const platform::HttpSettings&, ferry::PendingRemote<FileDownloadObserver>) {}

 private:
  const std::string says_;
  ferry::Remote<PostRequestObserver> observer_;
};

// Runs in the process that takes the worker's place. The first argument is the root of the test
// machine and the second the letters for `DisorderlyWorker`. The rest come from the updater and
// contain the endpoint of the pipe.
TEST_CHILD(BeDisorderly) {
  base::SetBaseBundleID("com.tarvel.BrowserUpdater");
  base::SetMachineRootForTests(base::FilePath(argv.at(0)));
  const base::TaskEnvironment tasks;
  const ferry::IpcSupportThread ipc;
  base::CommandLine command_line;
  command_line.InitFromArgv(argv);
  DisorderlyWorker worker(argv.at(1));
  ferry::Receiver<FetchService> receiver(
      &worker, ferry::PendingReceiver<FetchService>(ferry::IncomingInvitation::AcceptIsolated(
                   ferry::PlatformChannel::RecoverPassedEndpointFromCommandLine(command_line))));
  // Stays alive until the parent closes the pipe, so that an early exit isn't mistaken for the
  // disorder under test.
  base::RunLoop loop;
  receiver.set_disconnect_handler(loop.QuitClosure());
  loop.Run();
  return 0;
}

TEST_F(NetWorkerTest, IsLostWhenItSaysThingsOutOfOrder) {
  // Builds a shell command that runs the test's own binary as the child. For process 42 and "spc"
  // it begins with `exec /proc/42/exe` and ends with `spc "$@"`, which passes on the updater's
  // arguments. `exec` keeps the process ID, so the updater still controls the right process.
  const std::string program = base::StringPrintf(
      "exec /proc/%d/exe %s '%s' ", getpid(), testing::ChildCommandLine("BeDisorderly")[1].c_str(),
      machine_.Path("").value().c_str());
  // Only "spc" is a possible order. "ssc" starts twice, "psc" has progress before the start, and
  // "c" succeeds without a response. `WorkerTransfer` treats these three as a lost worker, so the
  // error of the first attempt stands.
  for (const auto& [says, error] : {std::pair("spc", 0),
                                    {"ssc", platform::kHttpErrorCannotConnect},
                                    {"psc", platform::kHttpErrorCannotConnect},
                                    {"c", platform::kHttpErrorCannotConnect}}) {
    program_.ReplaceBy(program + says + " \"$@\"");
    EXPECT_EQ(Post(*MakeFetcher(), testing::kUnreachableUrl).net_error, error) << says;
  }
}

TEST_F(NetWorkerTest, IsNobodyInEveryThreadAndEndsWhenCancelled) {
  constexpr gid_t kGroupToLose = 1234;
  // Gives the parent a supplementary group, so that the empty group list below shows that the
  // worker has dropped it.
  ASSERT_TRUE(!machine_.IsRoot() || setgroups(1, &kGroupToLose) == 0);
  base::RunLoop asked;
  HttpServer server(OnlyAtTheSecondAttempt({.delivery = Delivery::kSilence}, asked.QuitClosure()));
  const auto fetcher = MakeFetcher();
  base::TestFuture<Downloaded> outcome;
  base::OnceClosure cancel = StartDownload(*fetcher, server.Url(), "file", outcome.GetCallback());
  asked.Run();

  if (machine_.IsRoot()) {
    const passwd nobody = *getpwnam("nobody");
    // Linux lists the real, effective, saved and file system ID. For ID 65534 the result is this
    // number four times, each after a tab.
    const auto four_times = [](unsigned id) {
      return base::StringPrintf("\t%u\t%u\t%u\t%u\n", id, id, id, id);
    };
    // Linux keeps credentials for each thread, so looking at the main thread alone would prove too
    // little.
    const base::FilePath threads(base::StringPrintf("/proc/%d/task", program_.starts().at(0).pid));
    int count = 0;
    base::FileEnumerator(threads, false, base::FileEnumerator::DIRECTORIES)
        .ForEach([&](const base::FilePath& thread) {
          const std::string status = machine_.Read(thread.Append("status"));
          if (status.empty()) return;  // This thread has just exited.
          EXPECT_THAT(status, HasSubstr("Uid:" + four_times(nobody.pw_uid)));
          EXPECT_THAT(status, HasSubstr("Gid:" + four_times(nobody.pw_gid)));
          EXPECT_THAT(status, testing::ContainsRegex("Groups:[\t ]*\n"));
          EXPECT_THAT(status, HasSubstr("CapPrm:\t0000000000000000"));
          ++count;
        });
    EXPECT_GE(count, 3);
  }

  std::move(cancel).Run();
  // Unlike a lost worker, cancelling replaces the error of the first attempt.
  EXPECT_EQ(outcome.Get(), Downloaded(-1, platform::kHttpErrorCancelled, 0));
  EXPECT_TRUE(server.WaitForAbandonedAnswers(1));
}

constexpr int kCannotPrepare = 100;

TEST_CHILD(ExecUnableToChangeUser) {
  constexpr int kSetUidCapability = 7;
  // Root can't regain a capability through exec once it is gone from the bounding set. So the
  // program starts as root but can't change its user. Dropping it needs privileges itself, hence
  // the separate exit code.
  if (prctl(PR_CAPBSET_DROP, kSetUidCapability) != 0) return kCannotPrepare;
  execl(argv[0].c_str(), argv[0].c_str(), "--net-worker", "--system", nullptr);
  return 1;
}

TEST_F(NetWorkerTest, DoesNotWorkAsRoot) {
  const int exit_code = testing::Child("ExecUnableToChangeUser",
                                       {GetUpdaterExecutablePath(machine_.scope())->value()})
                            .Wait();
  if (exit_code == kCannotPrepare) GTEST_SKIP() << "Needs root.";
  // The exact code tells a refusal by the program from a failed `execl`, which gives 1.
  EXPECT_EQ(exit_code, 85);
}

}  // namespace
}  // namespace updater
