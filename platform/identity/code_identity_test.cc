/*
 * Signs a copy of a system program, runs it, and checks that a requirement admits only this copy,
 * and only for the right team. The verdict is reached in two ways that must agree: by applying the
 * compiled requirement to the process's signature, and through `base`, which relies on the
 * function that `ProvideCodeIdentities` installs. A second test checks the log messages.
 */
#include "platform/identity/code_identity.h"

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/identity/process_requirement.h"
#include "base/process/launch.h"
#include "platform/signatures/code_signature.h"
#include "platform/signatures/signer.h"
#include "testing/file_fixture.h"

namespace platform {
namespace {

using CodeIdentityTest = ::testing::FileFixture;

TEST_F(CodeIdentityTest, TellsASignedProgramFromOthers) {
  const base::FilePath program = Path("sleep");
  // Signing changes the program, so it is done on a copy in the test's directory.
  ASSERT_TRUE(base::CopyFile(base::FilePath("/bin/sleep"), program));
  ASSERT_TRUE(base::SetPosixFilePermissions(program, 0700));
  std::string signer;
  ASSERT_TRUE(base::ReadFileToString(base::FilePath(SIGNER), &signer));
  ASSERT_TRUE(SignCode(program.value(), "com.example.sleep", {signer, signer}));
  ProvideCodeIdentities();

  // The second case has the right program but the wrong team, the third the unsigned original.
  const struct {
    std::string program;
    const char* team;
    bool admitted;
  } kCases[] = {{program.value(), "TRVL", true},
                {program.value(), "OTHER", false},
                {"/bin/sleep", "TRVL", false}};
  for (const auto& [path, team, admitted] : kCases) {
    // The process has to be alive while it is checked, so it sleeps for 1000 seconds and is killed
    // afterwards.
    const base::Process process = base::LaunchProcess({path, "1000"});
    const base::ProcessRequirement requirement = {{"com.example.sleep"}, team, 6};
    const Requirement compiled = Requirement::FromText(*requirement.AsSecRequirement()).value();
    EXPECT_EQ(compiled.IsMetBy(CheckProcess(process.Pid()).signature), admitted);
    EXPECT_EQ(base::ProcessIsSignedAndFulfillsRequirement(
                  requirement, AuditToken(process.Pid(), geteuid(), getegid())),
              admitted)
        << path << " " << team;
    kill(process.Pid(), SIGKILL);
    process.WaitForExit(nullptr);
  }
}

TEST(CodeIdentityLogTest, SaysWhatWentWrong) {
  ::testing::internal::CaptureStderr();
  EXPECT_TRUE(RequirementFromString("identifier \"good\""));
  EXPECT_FALSE(RequirementFromString("identifier and"));
  LOG(ERROR) << CheckCode("/bin/sleep").status;
  const std::string log = ::testing::internal::GetCapturedStderr();
  // A well-formed requirement must not be logged.
  EXPECT_EQ(log.find("good"), std::string::npos) << log;
  EXPECT_NE(log.find("SecRequirementCreateWithString: identifier and"), std::string::npos) << log;
  EXPECT_NE(log.find("not signed (2)"), std::string::npos) << log;
}

}  // namespace
}  // namespace platform
