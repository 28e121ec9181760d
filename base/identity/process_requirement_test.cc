#include "base/identity/process_requirement.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(ProcessRequirementTest, AdmitsOnlyWhatIsRequired) {
  const platform::AuditToken process(6, 0, 0);
  const ProcessRequirement good = {{"com.a", "com.b"}, "TEAM", 6};
  EXPECT_FALSE(ProcessIsSignedAndFulfillsRequirement(good, process)) << "There is nobody to ask";

  // Process 0 has an invalid signature, and the others are of the category with their number.
  g_identify_process_function = [](pid_t process) {
    return CodeIdentity{process == 0 ? 5 : 0, "com.b", "TEAM", process};
  };
  const struct {
    ProcessRequirement requirement;
    pid_t process;
    bool admitted;
  } kCases[] = {
      {good, 6, true},
      {good, 0, false},
      {good, 3, false},
      {{{}, "", 4}, 4, true},
      {{{"com.a"}, "TEAM", 6}, 6, false},
      {{{"com.b"}, "team", 6}, 6, false},
      {{{}, "", 0}, 0, false},
      {{{}, "", 1}, 1, false},
      {{{}, "", 10}, 10, false},
  };
  for (const auto& [requirement, pid, admitted] : kCases) {
    EXPECT_EQ(ProcessIsSignedAndFulfillsRequirement(requirement, platform::AuditToken(pid, 0, 0)),
              admitted)
        << "Category " << requirement.validation_category << ", process " << pid;
  }
}

}  // namespace
}  // namespace base
