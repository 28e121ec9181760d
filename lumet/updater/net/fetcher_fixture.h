#ifndef LUMET_UPDATER_NET_FETCHER_FIXTURE_H_
#define LUMET_UPDATER_NET_FETCHER_FIXTURE_H_

#include <memory>
#include <string>
#include <tuple>

#include "base/functional/callback_helpers.h"
#include "base/scheduler/testing/task_environment.h"
#include "components/update_client/net/network_fetcher.h"
#include "lumet/updater/testing/test_machine.h"
#include "testing/file_fixture.h"

namespace updater {

// A fixture for tests of network fetchers. `Post` and `Download` wait until the request is
// complete.
class FetcherFixture : public testing::FileFixture {
 protected:
  using NetworkFetcher = update_client::NetworkFetcher;
  // The result of a download: the HTTP status (-1 if no response has started), the network error,
  // and the number of bytes that were received.
  using Downloaded = std::tuple<int, int, int64_t>;

  static constexpr int64_t kMaxDownloadSize = 1 << 20;

  static update_client::PostRequestResult Post(NetworkFetcher& fetcher, const std::string& url) {
    base::TestFuture<update_client::PostRequestResult> result;
    fetcher.PostRequest(GURL(url), "request", "text/plain", {{"Cookie", "secret"}},
                        base::DoNothing(), base::DoNothing(), result.GetCallback());
    return result.Get();
  }

  base::OnceClosure StartDownload(NetworkFetcher& fetcher, const std::string& url,
                                  std::string_view name,
                                  base::OnceCallback<void(Downloaded)> done) {
    const auto status = std::make_shared<int>(-1);
    return fetcher.DownloadToFile(
        GURL(url), Path(name), kMaxDownloadSize,
        base::BindOnce([status](int code, int64_t) { *status = code; }), base::DoNothing(),
        base::BindOnce(
            [status](base::OnceCallback<void(Downloaded)> done, int error, int64_t size) {
              std::move(done).Run({*status, error, size});
            },
            std::move(done)));
  }

  Downloaded Download(NetworkFetcher& fetcher, const std::string& url, std::string_view name) {
    base::TestFuture<Downloaded> outcome;
    StartDownload(fetcher, url, name, outcome.GetCallback());
    return outcome.Get();
  }

  TestMachine machine_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_NET_FETCHER_FIXTURE_H_
