#include "base/system/random.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

#include <limits>

#include "base/core/check.h"
#include "base/files/file_util.h"

namespace base {
namespace {

// Turns the highest 53 bits of `value` into a number that is at least 0 and less than 1.
double ToUnitInterval(uint64_t value) { return static_cast<double>(value >> 11) * 0x1p-53; }

}  // namespace

void RandBytes(std::span<uint8_t> output) {
  while (!output.empty()) {
    const ssize_t count = getrandom(output.data(), output.size(), 0);
    if (count > 0) {
      output = output.subspan(count);
    } else if (errno != EINTR) {
      CHECK(ReadFromFD(GetUrandomFD(), reinterpret_cast<char*>(output.data()), output.size()));
      return;
    }
  }
}

int GetUrandomFD() {
  static const int fd = TEMP_FAILURE_RETRY(open("/dev/urandom", O_RDONLY | O_CLOEXEC));
  CHECK(fd >= 0);
  return fd;
}

std::string RandBytesAsString(size_t length) {
  std::string bytes(length, '\0');
  RandBytes({reinterpret_cast<uint8_t*>(bytes.data()), length});
  return bytes;
}

uint64_t RandUint64() {
  uint64_t value = 0;
  RandBytes({reinterpret_cast<uint8_t*>(&value), sizeof(value)});
  return value;
}

uint64_t RandGenerator(uint64_t range) {
  CHECK(range > 0);
  // Values above `last_fair` are discarded. Otherwise small results would be more likely than large
  // ones, since 2^64 is rarely a multiple of `range`.
  constexpr uint64_t kMax = std::numeric_limits<uint64_t>::max();
  const uint64_t last_fair = kMax - kMax % range - 1;
  uint64_t value = RandUint64();
  while (value > last_fair) value = RandUint64();
  return value % range;
}

int RandInt(int min, int max) {
  CHECK(min <= max);
  const uint64_t range = static_cast<uint64_t>(int64_t{max} - min) + 1;
  return static_cast<int>(min + static_cast<int64_t>(RandGenerator(range)));
}

double RandDouble() { return ToUnitInterval(RandUint64()); }

uint64_t InsecureRandomGenerator::RandUint64() {
  // The algorithm is xorshift128+.
  uint64_t t = a_;
  const uint64_t s = b_;
  a_ = s;
  t ^= t << 23;
  t ^= t >> 17;
  t ^= s ^ (s >> 26);
  b_ = t;
  return t + s;
}

double InsecureRandomGenerator::RandDouble() { return ToUnitInterval(RandUint64()); }

bool ShouldRecordSubsampledMetric(double probability) {
  thread_local MetricsSubSampler sampler;
  return sampler.ShouldSample(probability);
}

}  // namespace base
