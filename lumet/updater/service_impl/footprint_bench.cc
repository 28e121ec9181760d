// Measures the peak memory of a whole update, once with a package of 400 MB and once with a package
// of 4 MB. Each update runs in a process of its own, since the test server keeps the packages in
// its memory.

#include <stdio.h>
#include <stdlib.h>

#include <string>
#include <vector>

#include "base/process/launch.h"
#include "base/strings/string_number_conversions.h"
#include "base/system/random.h"
#include "lumet/updater/testing/in_process_updater.h"

namespace updater {
namespace {

constexpr char kApp[] = "com.example.notes";
constexpr size_t kMegabyte = 1000 * 1000;

// Runs an update from the server that the parameters describe. Prints the peak memory of this
// process in KiB.
void UpdateAndPrintPeak(const std::string& url, const std::string& proof_key_file,
                        const std::string& publisher_hash_file) {
  InProcessUpdater machine;
  const std::string proof_key = machine.Read(base::FilePath(proof_key_file));
  machine.constants.update_server_urls = {GURL(url)};
  machine.constants.proof_keys = {{1, {proof_key.begin(), proof_key.end()}}};
  std::ranges::copy(machine.Read(base::FilePath(publisher_hash_file)),
                    machine.constants.publisher_key_hashes[0].begin());
  machine.Start();
  machine.Register(kApp, "1.0");
  CHECK(machine.Update(kApp).last_state().state == UpdateState_State::kUpdated);

  // `getrusage` can't be used here: its peak value starts with that of the parent process.
  const std::string status = machine.Read(base::FilePath("/proc/self/status"));
  printf("%ld", strtol(&status[status.find("VmHWM:") + 6], nullptr, 10));
}

double MeasurePeak(size_t megabytes) {
  InProcessUpdater machine;
  const size_t size = megabytes * kMegabyte;
  machine.server.Publish(
      kApp, "2.0",
      testing::MakePackage(
          {{".install", "#!/bin/sh\ntest $(wc -c < content) = " + std::to_string(size) + "\n",
            0755},
           {"content", base::RandBytesAsString(size)}}));
  const auto put = [&](const char* name, const auto& bytes) {
    return machine.Put(machine.Path(name), std::string(bytes.begin(), bytes.end())).value();
  };
  std::string peak;
  CHECK(base::GetAppOutput(
      std::vector<std::string>{"/proc/self/exe", machine.server.url(),
                               put("proof_key", machine.server.proof_key().public_der()),
                               put("publisher", testing::PublisherKey().hash())},
      &peak));
  printf("package of %zu MB: peak %s KiB\n", megabytes, peak.c_str());
  return std::stod(peak);
}

}  // namespace
}  // namespace updater

int main(int argc, char** argv) {
  if (argc == 4) {
    updater::UpdateAndPrintPeak(argv[1], argv[2], argv[3]);
    return 0;
  }
  const double small = updater::MeasurePeak(4);
  const double large = updater::MeasurePeak(400);
  printf("ratio %.2f\n", large / small);
}
