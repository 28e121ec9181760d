/*
 * Times two pieces of work in turn with a monotonic clock, and prints the median of each and their
 * ratio.
 */
#include "testing/bench.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

namespace testing {
namespace {

double MillisecondsOf(const std::function<void()>& work, const std::function<void()>& prepare) {
  prepare();
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
      .count();
}

// Sorts its own copy, which must not be empty. For an even count it returns the upper of the two
// middle values: with 10 times, index 5.
double Median(std::vector<double> times) {
  std::ranges::sort(times);
  return times[times.size() / 2];
}

}  // namespace

void CompareWith(const char* other_name, const std::function<void()>& ours,
                 const std::function<void()>& other, int rounds,
                 const std::function<void()>& prepare) {
  MillisecondsOf(ours, prepare);
  MillisecondsOf(other, prepare);
  std::vector<double> our_times, other_times;
  // Zero or negative `rounds` also become nine, so `Median` never gets an empty vector.
  for (int round = 0; round < std::max(rounds, 9); ++round) {
    our_times.push_back(MillisecondsOf(ours, prepare));
    other_times.push_back(MillisecondsOf(other, prepare));
  }
  const double our_median = Median(our_times), other_median = Median(other_times);
  // Below 1, ours is faster: 2 ms against 4 ms prints "ratio 0.50".
  std::printf("ours: %.3f ms\n%s: %.3f ms\nratio %.2f\n", our_median, other_name, other_median,
              our_median / other_median);
}

}  // namespace testing
