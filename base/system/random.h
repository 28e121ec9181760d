#ifndef BASE_SYSTEM_RANDOM_H_
#define BASE_SYSTEM_RANDOM_H_

#include <stdint.h>

#include <span>
#include <string>

namespace base {

// Fills `output` with random bytes that can't be predicted, so they are fit for cryptography. If
// the kernel provides none, the process ends.
void RandBytes(std::span<uint8_t> output);
std::string RandBytesAsString(size_t length);

// Returns the file descriptor of /dev/urandom, which `RandBytes` reads if the system call
// `getrandom` is forbidden. It is opened on first use and never closed. If that fails, the process
// ends.
int GetUrandomFD();
uint64_t RandUint64();

// Returns a number from 0 to `range` - 1. All are equally likely. `range` must not be 0.
uint64_t RandGenerator(uint64_t range);
// Returns a number from `min` to `max`, including both.
int RandInt(int min, int max);
// Returns a number that is at least 0 and less than 1.
double RandDouble();

// A random number generator that is much faster than `base::RandUint64`. Its numbers can be
// predicted from a few earlier ones, so it isn't fit for cryptography.
class InsecureRandomGenerator {
 public:
  InsecureRandomGenerator() : a_(base::RandUint64()), b_(base::RandUint64()) {}
  // Two generators with the same `a` and `b` return the same numbers.
  InsecureRandomGenerator(uint64_t a, uint64_t b) : a_(a), b_(b) {}

  uint64_t RandUint64();
  double RandDouble();

 private:
  uint64_t a_, b_;
};

// Selects a random part of many events, so that only that part is recorded. An object may be used
// by one thread at a time.
class MetricsSubSampler {
 public:
  // Returns true with the given probability.
  bool ShouldSample(double probability) { return generator_.RandDouble() < probability; }

 private:
  InsecureRandomGenerator generator_;
};

// Returns true with the given probability. Uses a `MetricsSubSampler` of the calling thread.
bool ShouldRecordSubsampledMetric(double probability);

}  // namespace base

#endif  // BASE_SYSTEM_RANDOM_H_
