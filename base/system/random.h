#ifndef BASE_SYSTEM_RANDOM_H_
#define BASE_SYSTEM_RANDOM_H_

#include <stdint.h>

#include <span>
#include <string>

namespace base {

// Fills `output` with random bytes that nobody can predict. There is no failure: without a source
// of such bytes the process ends. All functions below draw from here.
void RandBytes(std::span<uint8_t> output);
std::string RandBytesAsString(size_t length);

// The random device, from which the bytes come where the system call for them is forbidden. Opened
// on first use and never closed; a failure ends the process.
int GetUrandomFD();
uint64_t RandUint64();

// Each number from 0 below `range`, which must not be 0, is equally likely.
uint64_t RandGenerator(uint64_t range);
// The same from `min` to `max`, both included.
int RandInt(int min, int max);
// From 0 and below 1.
double RandDouble();

// Much faster, but whoever has seen some of its numbers knows the others.
class InsecureRandomGenerator {
 public:
  InsecureRandomGenerator() : a_(base::RandUint64()), b_(base::RandUint64()) {}
  // With a state of one's own the sequence is always the same.
  InsecureRandomGenerator(uint64_t a, uint64_t b) : a_(a), b_(b) {}

  uint64_t RandUint64();
  double RandDouble();

 private:
  uint64_t a_, b_;
};

// Selects the few events that are worth recording. Used by one thread at a time.
class MetricsSubSampler {
 public:
  // True with this probability.
  bool ShouldSample(double probability) { return generator_.RandDouble() < probability; }

 private:
  InsecureRandomGenerator generator_;
};

// The same with a sampler of the calling thread.
bool ShouldRecordSubsampledMetric(double probability);

}  // namespace base

#endif  // BASE_SYSTEM_RANDOM_H_
