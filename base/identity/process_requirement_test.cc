/*
 * Checks the decision about other processes, the text form of a requirement and the builder, with
 * fake identify functions instead of real signatures. The fakes are installed in a global variable
 * that all tests in the process share, so what one test leaves there is what the next one finds.
 */
#include "base/identity/process_requirement.h"

#include <gtest/gtest.h>

#include <utility>

namespace base {
namespace {

TEST(ProcessRequirementTest, AdmitsOnlyWhatIsRequired) {
  const platform::AuditToken process(6, 0, 0);
  const ProcessRequirement good = {{"com.a", "com.b"}, "TEAM", 6};
  // This must run before the fake is installed. The default function returns the status -1, so
  // even a fitting requirement is refused.
  EXPECT_FALSE(ProcessIsSignedAndFulfillsRequirement(good, process)) << "There is nobody to ask";

  // Process 0 has an invalid signature. The category of every other process is the same number as
  // its process id.
  g_identify_process_function = [](pid_t process) {
    return CodeIdentity{process == 0 ? 5 : 0, "com.b", "TEAM", process};
  };
  // The refused cases differ from an accepted one in few places: an invalid signature, category 3
  // instead of 6, another identifier, or a team in lower case. In the cases of kind 1 and 10,
  // signature and category do match, and the refusal comes from the list of acceptable categories
  // alone.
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

TEST(ProcessRequirementTest, CanBeSaidInTheLanguageOfSignatures) {
  const std::string store =
      "(anchor apple generic and certificate leaf[field.1.2.840.113635.100.6.1.9] exists)";
  // One identifier stands without parentheses, two are joined by "or" inside them. Category 10 has
  // no text, even with an identifier and a team.
  const struct {
    ProcessRequirement requirement;
    std::optional<std::string> text;
  } kCases[] = {
      {{{}, "", 4}, store},
      {{{"a"}, "", 4}, R"(identifier "a" and )" + store},
      {{{"a", "b"}, "T", 4},
       R"((identifier "a" or identifier "b") and certificate leaf[subject.OU] = "T" and )" + store},
      {{{"a"}, "T", 10}, std::nullopt},
  };
  for (const auto& [requirement, text] : kCases) EXPECT_EQ(requirement.AsSecRequirement(), text);
  // If the quote were let through, the text would accept the identifier "b" as well.
  const ProcessRequirement smuggled = {{"a\" or identifier \"b"}, "", 4};
  EXPECT_DEATH(smuggled.AsSecRequirement(), "");
}

TEST(ProcessRequirementTest, IsBuiltOnlyByAProcessWhoseOwnSignatureProvesSomething) {
  // It is static so that the lambda can read it without a capture, which a plain function pointer
  // doesn't allow.
  static CodeIdentity own;
  const IdentifyProcessFunction before =
      std::exchange(g_identify_process_function, [](pid_t) { return own; });
  // The cases that fail lack a team, have a category outside 3, 4 and 6, or have the status 5. The
  // last one would be accepted if its status were ignored.
  const std::pair<CodeIdentity, bool> kCases[] = {
      {{0, "a", "TEAM", 3}, true},  {{0, "a", "TEAM", 6}, true},   {{0, "a", "", 6}, false},
      {{0, "a", "", 10}, false},    {{0, "a", "TEAM", 10}, false}, {{0, "a", "TEAM", 2}, false},
      {{5, "a", "TEAM", 6}, false},
  };
  for (const auto& [identity, is_built] : kCases) {
    own = identity;
    const std::optional<ProcessRequirement> built = ProcessRequirement::Builder()
                                                        .Identifiers({"b"})
                                                        .HasSameTeamIdentifier()
                                                        .HasSameCertificateType()
                                                        .Build();
    ASSERT_EQ(built.has_value(), is_built) << own.team_identifier << own.validation_category;
    if (!built) continue;
    // The identifier is the one given to the builder, not the process's own "a". Team and category
    // are taken from the process.
    EXPECT_EQ(built->identifiers, std::vector<std::string>{"b"});
    EXPECT_EQ(built->team_identifier, "TEAM");
    EXPECT_EQ(built->validation_category, own.validation_category);
  }
  // Puts back the function that was there before, since the fake would otherwise stay for later
  // tests.
  g_identify_process_function = before;
}

}  // namespace
}  // namespace base
