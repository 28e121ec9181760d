// Allocates memory in the way the updater does. Runs so long that the time to start the process
// hardly matters.

#include <stdlib.h>
#include <string.h>

#include <string>
#include <thread>

#include "base/core/check.h"
#include "base/values/json_reader.h"

namespace {

void ReadAndDropJson() {
  std::string json = R"({"apps": [{})";
  for (int i = 0; json.size() < 500'000; ++i) {
    const std::string number = std::to_string(i);
    json += R"(, {"appid": "{8A69D345-D564-463C-AFF1-)" + number +
            R"(}", "status": "ok", "updatecheck": {"nextversion": "151.0.)" + number +
            R"(.1", "size": )" + number + R"(, "urls": [{"url": "https://dl.example.com/release/)" +
            number + R"(/package"}], "enabled": true}})";
  }
  json += "]}";
  for (int i = 0; i < 100; ++i) CHECK(base::JSONReader::ReadDict(json, base::kJsonParseStrict));
}

void FillAndFreeBuffers() {
  constexpr size_t kSize = 256 << 10;
  for (int i = 0; i < 40'000; ++i) {
    void* const buffer = memset(malloc(kSize), i, kSize);
    asm volatile("" : : "r"(buffer) : "memory");
    free(buffer);
  }
}

}  // namespace

int main(int argc, char** argv) {
  CHECK(argc == 2);
  // Starts a thread first, because the updater has threads too. The C library's heap takes no locks
  // until the process starts its first thread. Without this thread, it would seem faster here than
  // it is in the updater.
  std::thread([] {}).join();
  strcmp(argv[1], "json") == 0 ? ReadAndDropJson() : FillAndFreeBuffers();
}
