// Measures how long it takes to download 200 MB over HTTP into a file, compared with `curl`.

#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"
#include "base/functional/callback_helpers.h"
#include "base/process/launch.h"
#include "base/scheduler/testing/task_environment.h"
#include "base/system/random.h"
#include "lumet/updater/net/network.h"
#include "testing/bench.h"
#include "testing/update_server/update_server.h"

int main() {
  // Declared first and so destroyed last, because the fetcher and the run loops below depend on
  // it.
  base::TaskEnvironment tasks;
  base::ScopedTempDir directory;
  CHECK(directory.CreateUniqueTempDir());
  const base::FilePath path = directory.GetPath().Append("download");
  testing::UpdateServer server;
  // Random bytes can't be compressed, so both sides have to transfer the full 200,000,000 bytes.
  const testing::Operation file = server.Host("large", base::RandBytesAsString(200'000'000));
  const auto factory = updater::MakeNetworkFetcherFactory(updater::ExternalConstants());

  const auto download = [&] {
    // A `RunLoop` runs only once, so each round needs its own. The callback may capture it by
    // reference, because `Run` doesn't return before the callback has called `Quit`.
    base::RunLoop loop;
    const auto fetcher = factory->Create();
    fetcher->DownloadToFile(GURL(file.urls[0]), path, file.size, base::DoNothing(),
                            base::DoNothing(), base::BindOnce([&](int error, int64_t) {
                              CHECK(error == 0);
                              loop.Quit();
                            }));
    loop.Run();
  };
  const auto download_with_curl = [&] {
    std::string output;
    CHECK(base::GetAppOutput(
        std::vector<std::string>{"curl", "--silent", "--output", path.value(), file.urls[0]},
        &output));
  };
  // Deletes the file after each round, since a real download creates a new file.
  const auto check_and_delete = [&] {
    // `curl` without `--fail` exits with 0 even if the server answers with an HTTP error.
    // Comparing the size catches an error page that was saved instead of the file.
    CHECK(base::GetFileSize(path) == file.size && base::DeleteFile(path));
  };
  testing::CompareWith(
      "curl",
      [&] {
        download();
        check_and_delete();
      },
      [&] {
        download_with_curl();
        check_and_delete();
      });
}
