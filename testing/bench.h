#ifndef TESTING_BENCH_H_
#define TESTING_BENCH_H_

#include <functional>

namespace testing {

// Compares our way of doing a piece of work with another one. Both run once to warm up and then
// `rounds` times (at least nine) in turn, so that a busy machine slows both. Prints both medians
// and ends with the line "ratio R", our median divided by the other's. `prepare` runs before
// each of them, off the clock.
void CompareWith(
    const char* other_name, const std::function<void()>& ours, const std::function<void()>& other,
    int rounds = 11, const std::function<void()>& prepare = [] {});

}  // namespace testing

#endif  // TESTING_BENCH_H_
