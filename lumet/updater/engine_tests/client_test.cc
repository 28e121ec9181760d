// Tests when the update client starts its requests, and when it runs the callbacks.

#include "base/task/bind_post_task.h"
#include "lumet/updater/engine_tests/update_fixture.h"

namespace update_client {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Error = UpdateClientError;

// In these tests, each request first asks for the description of its application. The request
// doesn't go on until the test calls `Finish`.
class ClientTest : public UpdateFixture {
 protected:
  void StartUpdate(const std::string& id) {
    client_->Update({id}, Hold(), nullptr, false, UpdateServerType::kDefault, Done(id));
  }
  void StartCheck(const std::string& id) {
    client_->CheckForUpdate(id, Hold(), nullptr, false, UpdateServerType::kDefault, Done(id));
  }
  base::RepeatingClosure StartInstall(const std::string& id) {
    return client_->Install(id, Hold(), nullptr, /*is_foreground=*/true, Done(id));
  }
  // Returns no description to the request, so that it ends without using the network.
  void Finish(const std::string& id) { std::move(held_.at(id)).Run({std::nullopt}); }

  // Returns what has happened since the last call of this function.
  Names News() {
    base::TaskEnvironment::Flush();
    return std::exchange(news_, {});
  }

  ZnxDataCallback Hold() {
    return base::BindOnce([this](const Names& ids, RecordsCallback answer) {
      news_.push_back(ids[0] + " runs");
      held_[ids[0]] = std::move(answer);
    });
  }
  UpdateClient::Callback Done(const std::string& id) {
    return base::BindOnce([this, id](Error error) {
      news_.push_back(id + " ends with " + std::to_string(ToCode(error)));
    });
  }

  std::map<std::string, RecordsCallback> held_;
  Names news_;
};

TEST_F(ClientTest, UpdatesAndChecksWaitForAllElseButInstallsDoNot) {
  StartUpdate("a");
  StartCheck("b");
  StartUpdate("c");
  StartInstall("d");
  StartInstall("C");
  EXPECT_THAT(news_, IsEmpty());
  EXPECT_THAT(News(), ElementsAre("a runs", "d runs", "C ends with 1"));

  ZnxUpdateItem item;
  EXPECT_TRUE(client_->IsUpdating("B"));
  EXPECT_FALSE(client_->GetUpdateState("b", &item));
  EXPECT_TRUE(client_->GetUpdateState("d", &item));
  EXPECT_EQ(item.id, "d");

  Finish("a");
  EXPECT_THAT(News(), ElementsAre("a ends with 0"));
  EXPECT_FALSE(client_->IsUpdating("a"));
  Finish("d");
  EXPECT_THAT(News(), ElementsAre("d ends with 0", "b runs"));

  // The client stays alive until its last request has ended.
  client_ = nullptr;
  Finish("b");
  EXPECT_THAT(News(), ElementsAre("b ends with 0", "c runs"));
  Finish("c");
  EXPECT_THAT(News(), ElementsAre("c ends with 0"));
}

TEST_F(ClientTest, StopCancelsWhatRunsAndStartsNothingThatWaits) {
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  base::TestFuture<Error> running;
  client_->Update({kNotes}, Hold(), Recorder(), false, UpdateServerType::kDefault,
                  running.GetCallback());
  StartUpdate("dropped");
  StartCheck("check");
  News();

  // `Stop` completes the ping with an error before the ping's task has run. The task then completes
  // the ping a second time, since it has nothing to send for applications of the type
  // `kDefaultLegacy`. The ping's callback must run only once.
  records_[kMail].server_type = UpdateServerType::kDefaultLegacy;
  client_->SendPing(records_[kMail], {}, Done("ping"));
  client_->Stop();
  StartCheck("late check");
  StartUpdate("late");
  EXPECT_THAT(News(), ElementsAre("check ends with 2", "ping ends with 2", "late check ends with 2",
                                  "late ends with 2"));

  std::move(held_[kNotes]).Run({records_[kNotes]});
  EXPECT_EQ(running.Get(), Error::kNone);
  EXPECT_EQ(Last(kNotes).error(), Categorize(ServiceError::kCancelled));
  EXPECT_THAT(News(), IsEmpty());
}

TEST_F(ClientTest, RefusesRequestsThatMakeNoSense) {
  EXPECT_EQ(Update({}), Error::kInvalidArgument);
  EXPECT_EQ(Update({kNotes, ""}), Error::kInvalidArgument);

  StartUpdate("a");
  News();
  std::move(held_["a"]).Run({std::nullopt, std::nullopt});
  EXPECT_THAT(News(), ElementsAre("a ends with 8"));
  ZnxUpdateItem item;
  EXPECT_FALSE(client_->GetUpdateState("a", &item));
}

TEST_F(ClientTest, ObserversHearWhatTheCallerHasHeard) {
  struct Watcher : UpdateClient::Observer {
    void OnItemChanged(const ZnxUpdateItem&) override { heard.push_back(callers_items->size()); }
    const std::vector<ZnxUpdateItem>* callers_items;
    std::vector<size_t> heard;
  } watcher;
  watcher.callers_items = &items_;
  client_->AddObserver(&watcher);
  Update({kNotes});
  client_->RemoveObserver(&watcher);
  Update({kNotes});
  EXPECT_THAT(watcher.heard, ElementsAre(1, 2));
}

TEST_F(ClientTest, DeletesOldDownloadsOnlyWhileIdle) {
  const auto clean_up = [&](base::TimeDelta from_now) {
    base::TestFuture<> done;
    client_->CleanupStaleDownloads(base::Time::Now() + from_now, done.GetCallback());
    done.Wait();
  };
  // Find out how the update client names a download directory.
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  base::TestFuture<Names> during_download;
  server_.Observe([this, report = std::make_shared<base::OnceCallback<void(Names)>>(
                             base::BindPostTaskToCurrentDefault(during_download.GetCallback()))](
                      const ::testing::HttpRequest& request) {
    if (request.method == "GET") std::move(*report).Run(List("tmp"));
  });
  UpdateNotes();
  const std::string stale = during_download.Get().at(0);
  base::CreateDirectory(Path("tmp").Append(stale).Append("content"));
  base::CreateDirectory(Path("tmp/Other_lumet_url_fetcher_abcdef"));

  StartUpdate("a");
  clean_up(base::Hours(1));
  Finish("a");
  News();
  clean_up(base::Hours(-1));
  EXPECT_EQ(List("tmp").size(), 2u);
  clean_up(base::Hours(1));
  EXPECT_THAT(List("tmp"), ElementsAre("Other_lumet_url_fetcher_abcdef"));
  base::DeleteFile(Path("tmp/Other_lumet_url_fetcher_abcdef"));
}

}  // namespace
}  // namespace update_client
