#ifndef TESTING_BENCH_H_
#define TESTING_BENCH_H_

#include <functional>

namespace testing {

// Compares the time of our code with that of other code which does the same work. Each runs once to
// warm up, and then `rounds` times (at least nine). They take turns, so that a busy machine slows
// both down. `prepare` runs before each of them, and isn't measured.
//
// Prints both medians, and at the end the line "ratio R": our median divided by the other one.
void CompareWith(
    const char* other_name, const std::function<void()>& ours, const std::function<void()>& other,
    int rounds = 11, const std::function<void()>& prepare = [] {});

}  // namespace testing

#endif  // TESTING_BENCH_H_
