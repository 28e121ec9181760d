#ifndef TESTING_CHILD_H_
#define TESTING_CHILD_H_

#include <signal.h>
#include <sys/types.h>

#include <optional>
#include <string>
#include <utility>
#include <vector>

// Real second processes for tests. A test program names what a child does, and starts itself
// again in that role:
//
//   TEST_CHILD(Echo) { return argv.size() == 2 ? 0 : 1; }
//
//   TEST(EchoTest, Works) {
//     testing::Child child("Echo", {"one", "two"});
//     EXPECT_EQ(child.Wait(), 0);
//   }
//
// The child's main function gets the given arguments as `argv` and returns the exit code. Every
// test program also has the child "Exec", which becomes the program that its arguments start with.
#define TEST_CHILD(name)                                            \
  static int TestChild##name(const std::vector<std::string>& argv); \
  [[maybe_unused]] static const bool test_child_registered_##name = \
      ::testing::RegisterChildMain(#name, &TestChild##name);        \
  static int TestChild##name([[maybe_unused]] const std::vector<std::string>& argv)

namespace testing {

using ChildMain = int (*)(const std::vector<std::string>& argv);
bool RegisterChildMain(const char* name, ChildMain main);

// The command line of such a child, for code that starts programs itself.
std::vector<std::string> ChildCommandLine(const std::string& name,
                                          const std::vector<std::string>& arguments = {});

// A running child. It is killed and reaped when the object goes.
class Child {
 public:
  struct Options {
    // Pairs of a descriptor of this process and the number that the child gets it under.
    std::vector<std::pair<int, int>> fds;
    // "NAME=value" settings added to the environment.
    std::vector<std::string> environment;
    // Runs as this user and group; only root can ask for that.
    std::optional<uid_t> uid;
    // The effective ones, when they differ from the real ones.
    std::optional<uid_t> effective_uid;
    // The effective group, when its number is not the effective user's.
    std::optional<gid_t> effective_gid;
  };

  explicit Child(const std::string& name, const std::vector<std::string>& arguments = {})
      : Child(name, arguments, Options()) {}
  Child(const std::string& name, const std::vector<std::string>& arguments, const Options& options);
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;
  ~Child();

  pid_t pid() const { return pid_; }
  void Kill(int signal = SIGKILL);

  // The exit code, or minus the number of the signal that ended it.
  int Wait();

 private:
  pid_t pid_ = -1;
};

}  // namespace testing

#endif  // TESTING_CHILD_H_
