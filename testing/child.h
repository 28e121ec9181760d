#ifndef TESTING_CHILD_H_
#define TESTING_CHILD_H_

#include <signal.h>
#include <sys/types.h>

#include <optional>
#include <string>
#include <utility>
#include <vector>

// Starts real child processes in tests. TEST_CHILD defines a function for a child process. `Child`
// starts the test program again, which then runs only this function:
//
//   TEST_CHILD(Echo) { return argv.size() == 2 ? 0 : 1; }
//
//   TEST(EchoTest, Works) {
//     testing::Child child("Echo", {"one", "two"});
//     EXPECT_EQ(child.Wait(), 0);
//   }
//
// The function gets the arguments as `argv` and returns the exit code.
//
// Every test program also has the child "Exec", which executes another program. Its first argument
// is the path of that program, and the others are that program's arguments.
#define TEST_CHILD(name)                                            \
  static int TestChild##name(const std::vector<std::string>& argv); \
  [[maybe_unused]] static const bool test_child_registered_##name = \
      ::testing::RegisterChildMain(#name, &TestChild##name);        \
  static int TestChild##name([[maybe_unused]] const std::vector<std::string>& argv)

namespace testing {

// The signal that ends a process when a check fails.
#if defined(__x86_64__)
inline constexpr int kFailedCheckSignal = SIGILL;
#else
inline constexpr int kFailedCheckSignal = SIGTRAP;
#endif

using ChildMain = int (*)(const std::vector<std::string>& argv);
bool RegisterChildMain(const char* name, ChildMain main);

// Returns the command line of a child process that runs `TEST_CHILD(name)`. With this, tests can
// check code that starts programs itself.
std::vector<std::string> ChildCommandLine(const std::string& name,
                                          const std::vector<std::string>& arguments = {});

// A running child process. The destructor kills it and waits until it has ended.
class Child {
 public:
  struct Options {
    // The file descriptors that the child gets. Each pair has the number in this process, and the
    // number in the child.
    std::vector<std::pair<int, int>> fds;
    // Variables in the form "NAME=value", which are added to the environment.
    std::vector<std::string> environment;
    // The child runs as this user, and as the group with the same id. Only root can set this.
    std::optional<uid_t> uid;
    // The effective user, if it isn't the real one.
    std::optional<uid_t> effective_uid;
    // The effective group, if its id isn't that of the effective user.
    std::optional<gid_t> effective_gid;
  };

  explicit Child(const std::string& name, const std::vector<std::string>& arguments = {})
      : Child(name, arguments, Options()) {}
  Child(const std::string& name, const std::vector<std::string>& arguments, const Options& options);
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;
  ~Child();

  pid_t pid() const { return pid_; }
  void Kill(int signal = SIGKILL);  // Must not be called after `Wait`.

  // Waits until the child has ended. Returns its exit code, or the negative number of the signal
  // that has killed it.
  int Wait();

 private:
  pid_t pid_ = -1;
};

}  // namespace testing

#endif  // TESTING_CHILD_H_
