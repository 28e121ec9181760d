/*
 * Runs the state functions in child processes with replaced sources, and checks the exit code that
 * sums up their answers. The text of a case goes to the child as an argument, and the two fake
 * sources derive their results from it.
 */
#include "base/identity/device_management.h"

#include <gtest/gtest.h>

#include "testing/child.h"

namespace base {
namespace {

// The sources are plain function pointers, so their lambdas can't capture the text and reach it
// through this function. The string is never destroyed.
std::string& Text() {
  static auto& text = *new std::string;
  return text;
}

// Returns the value of `GetDeviceManagementState`, plus 10 if `IsManagedOrDomainJoinedDevice`
// returns true. Each case runs in a new process, because both functions keep their first result.
TEST_CHILD(TellState) {
  Text() = argv.at(0);
  g_device_management_sources = {
      .read_enrollment =
          [](std::string* text) {
            *text = Text();
            return Text() != "failure";
          },
      .read_domain_join_state =
          [] {
            return DomainJoinState{Text() == "failure", Text() == "user: remote"};
          }};
  const DeviceManagementState state = GetDeviceManagementState();
  const int answer = static_cast<int>(state) + (IsManagedOrDomainJoinedDevice() ? 10 : 0);
  // A second query would now return `kEnrolled`. The call below must still give the first state,
  // otherwise the child returns -1.
  Text() = "MDM enrollment: Yes";
  return GetDeviceManagementState() == state ? answer : -1;
}

TEST(DeviceManagementTest, UnderstandsTheAgent) {
  // For "failure" the state is 0, and the joined device adds 10. "user: remote" has an unknown
  // key, so the state is 2, and the directory user makes it 12.
  const struct {
    const char* text;
    int answer;
  } kCases[] = {
      {"failure", 10},
      {"user: remote", 12},
      {"", 2},
      {"Enrolled via DEP: No\nMDM enrollment: No\n", 2},
      {"Enrolled via DEP: No\n MDM enrollment : Yes \n", 13},
      {"MDM enrollment: Yes (User Approved)\nMDM server: https://example.com/\n", 14},
      {"Enrolled via DEP: Yes\nMDM enrollment: Yes (User Approved)", 15},
      {"Enrolled via DEP: Yes\nMDM enrollment: Yes", 1},
      {"Enrolled via DEP: Yes\nMDM enrollment: No", 1},
      {"Enrolled via DEP: Yes (User Approved)", 1},
      {"MDM enrollment: yes", 1},
      {"MDM enrollment", 1},
  };
  for (const auto& [text, answer] : kCases)
    EXPECT_EQ(testing::Child("TellState", {text}).Wait(), answer) << text;
}

}  // namespace
}  // namespace base
