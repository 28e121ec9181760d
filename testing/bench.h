#ifndef TESTING_BENCH_H_
#define TESTING_BENCH_H_

#include <functional>

namespace testing {

// Compares the time of our code (`ours`) with that of other code which does the same work
// (`other`). Runs both once to warm up. Then runs them in turn, `rounds` times each (at least
// nine), so that a busy machine slows both down. Runs `prepare` before each run, without measuring
// it.
//
// Prints the median time of both, and at the end the line "ratio R": our median divided by the
// other one.
void CompareWith(
    const char* other_name, const std::function<void()>& ours, const std::function<void()>& other,
    int rounds = 11, const std::function<void()>& prepare = [] {});

}  // namespace testing

#endif  // TESTING_BENCH_H_
