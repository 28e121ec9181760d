/*
 * Signs small programs and bundles in a temporary folder, alters them or their certificates, and
 * compares the status that a check reports with the expected one. Where the cases of a table alter
 * a bundle, it is built afresh for each case, so that one change can't affect the next. An
 * authority and a signer issued by it are created once and shared by the tests. For running
 * programs, a child process is kept waiting on a pipe, and a replacement for `lstat` lets a test
 * act while a check is under way.
 */
#include "platform/signatures/code_signature.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <utility>

#include "base/core/scoped_fd.h"
#include "platform/signatures/signer.h"
#include "testing/child.h"
#include "testing/scoped_dir.h"

namespace {
// If set, the next check of a signature calls this function once, when it looks for a seal with
// `lstat`.
std::function<void()> g_in_the_middle_of_a_check;
}  // namespace

// Having this symbol in the test program makes calls to `lstat` come here instead of to the C
// library.
extern "C" int lstat(const char* path, struct stat* status) {
  // The hook is cleared before it runs, so an `lstat` call made by the hook itself can't start it
  // again. Any `lstat` call uses it up, so a test has to set it directly before the check.
  if (g_in_the_middle_of_a_check) std::exchange(g_in_the_middle_of_a_check, nullptr)();
  // With AT_SYMLINK_NOFOLLOW this does the same as the real `lstat`, which can't be called by its
  // name here without endless recursion.
  return fstatat(AT_FDCWD, path, status, AT_SYMLINK_NOFOLLOW);
}

namespace platform {

// Tells GoogleTest how to print a status.
void PrintTo(SignatureStatus status, std::ostream* out) { *out << static_cast<int>(status); }

namespace {

namespace fs = std::filesystem;
using testing::ReadFile;
using testing::WriteFile;
using enum SignatureStatus;

// The whole period lies in the past. So every kValid result for these certificates also shows that
// a signature outlives them.
constexpr time_t kFrom = 1'000'000'000;
constexpr time_t kUntil = 1'100'000'000;
constexpr time_t kSigned = 1'050'000'000;

// A signature is of the kind kDeveloperId only if the issuer has the first extension and the
// signer the second. One of them alone gives kNone.
constexpr char kDeveloperIdIssuer[] = "1.2.840.113635.100.6.2.6";
constexpr char kDeveloperIdLeaf[] = "1.2.840.113635.100.6.1.13";

// Created on first use and deliberately not destroyed, so other static objects can't outlive it.
// All callers get the same key, which matters because `Check` trusts exactly this authority.
const SigningIdentity& Authority() {
  static const auto& authority =
      *new SigningIdentity(IssueCertificate({"ROOT", {kDeveloperIdIssuer}, kFrom, kUntil}));
  return authority;
}

const SigningIdentity& Signer() {
  static const auto& signer = *new SigningIdentity(
      IssueCertificate({"TEAM", {kDeveloperIdLeaf}, kFrom, kUntil}, &Authority()));
  return signer;
}

class CodeSignatureTest : public testing::Test {
 protected:
  // Creates a signed bundle with a program, symbolic links, and another signed bundle inside.
  // Replaces the bundle of an earlier call.
  void MakeBundle(const SigningIdentity& signer = Signer(), time_t time = kSigned,
                  const std::string& identifier = "com.example.app") {
    // Removes what an earlier case has changed or added, which would otherwise be signed as part
    // of the new bundle.
    fs::remove_all(bundle_);
    WriteFile(bundle_ / "Contents/MacOS/App", "program");
    // The program must be executable when it is signed, because losing that mode later counts as a
    // change.
    fs::permissions(bundle_ / "Contents/MacOS/App", fs::perms::owner_all);
    WriteFile(bundle_ / "Contents/Resources/text", "text");
    // Has the same content as "text", so a link that is moved from one to the other still reads
    // the same bytes. Only its target gives the change away.
    WriteFile(bundle_ / "Contents/Resources/other", "text");
    fs::create_symlink("../Resources/text", bundle_ / "Contents/MacOS/link");
    fs::create_directory_symlink("Resources", bundle_ / "Contents/Current");
    const fs::path inner = bundle_ / "Contents/Helpers/Inner.bundle";
    WriteFile(inner / "Contents/MacOS/Inner", "inner program");
    // The inner bundle must be signed first. Its seal is one of the files that the outer seal
    // covers, so creating it afterwards would make the outer bundle kChanged.
    ASSERT_TRUE(SignCode(inner, "com.example.inner", signer, time));
    ASSERT_TRUE(SignCode(bundle_, identifier, signer, time));
  }

  static CheckedCode Check(const fs::path& path) {
    return CheckCode(path, Authority().certificates);
  }

  // The order of these members matters, since each path is built from the member before it.
  const testing::ScopedDir dir_;
  const fs::path folder_ = dir_.path();
  const fs::path bundle_ = folder_ / "App.app";
};

TEST_F(CodeSignatureTest, ABundleIsValidOnlyAsItWasSigned) {
  const struct {
    const char* name;
    SignatureStatus expected;
    std::function<void(const fs::path& contents)> change;
  } kCases[] = {
      {"nothing", kValid, [](const fs::path&) {}},
      {"an empty directory", kValid, [](auto& in) { fs::create_directory(in / "empty"); }},
      {"content", kChanged, [](auto& in) { WriteFile(in / "Resources/text", "next"); }},
      {"added file", kChanged, [](auto& in) { WriteFile(in / "Resources/new", ""); }},
      {"missing file", kChanged, [](auto& in) { fs::remove(in / "Resources/text"); }},
      {"renamed file", kChanged,
       [](auto& in) { fs::rename(in / "Resources/text", in / "Resources/text2"); }},
      {"one mode for all", kValid,
       [](auto& in) { fs::permissions(in / "Resources/text", fs::perms::owner_all); }},
      {"a program that doesn't run", kChanged,
       [](auto& in) { fs::permissions(in / "MacOS/App", fs::perms::owner_read); }},
      {"other link target", kChanged,
       [](auto& in) {
         fs::remove(in / "MacOS/link");
         fs::create_symlink("../Resources/other", in / "MacOS/link");
       }},
      {"file instead of link", kChanged,
       [](auto& in) {
         // Reading "MacOS/link" gives the same bytes as before. Only the type of the entry
         // differs.
         fs::remove(in / "MacOS/link");
         fs::copy(in / "Resources/text", in / "MacOS/link");
       }},
      {"link instead of directory", kChanged,
       [](auto& in) {
         // "../../moved" is a sibling of the bundle. All files can still be reached under their
         // old names with their old content, but through a link that leads out of the bundle.
         fs::rename(in / "Resources", in / "../../moved");
         fs::create_directory_symlink("../../moved", in / "Resources");
       }},
      {"pipe instead of file", kChanged,
       [](auto& in) {
         // Opening a pipe for reading normally blocks until someone writes to it, so a check that
         // simply opened each entry would hang here.
         fs::remove(in / "Resources/text");
         ASSERT_EQ(mkfifo((in / "Resources/text").c_str(), 0600), 0);
       }},
      {"seal of the inner bundle", kChanged,
       [](auto& in) { fs::remove(in / "Helpers/Inner.bundle/Contents/Code.seal"); }},
      {"no seal", kUnsigned, [](auto& in) { fs::remove(in / "Code.seal"); }},
      {"pipe instead of seal", kUnsigned,
       [](auto& in) {
         fs::remove(in / "Code.seal");
         ASSERT_EQ(mkfifo((in / "Code.seal").c_str(), 0600), 0);
       }},
      {"no bundle", kNoSuchCode, [](auto& in) { fs::remove_all(in.parent_path()); }},
  };
  for (const auto& [name, expected, change] : kCases) {
    MakeBundle();
    change(bundle_ / "Contents");
    EXPECT_EQ(Check(bundle_).status, expected) << name;
    // This directory lies outside the bundle, so `MakeBundle` doesn't remove it.
    fs::remove_all(folder_ / "moved");
  }
}

// The targets are relative to Contents/Resources. "../../../outside" climbs through Contents and
// App.app and ends beside the bundle. "../MacOS/.." is refused although it leads to Contents: it
// has ".." after a name, while "./../../Contents" has it only before the first name.
TEST_F(CodeSignatureTest, LinksOutOfABundleCannotBeSealed) {
  constexpr struct {
    const char* target;
    bool inside;
  } kCases[] = {
      {"text", true},         {"../MacOS/App", true},      {"./../../Contents", true},
      {"/etc/passwd", false}, {"../../../outside", false}, {"../Current/../../..", false},
      {"../MacOS/..", false},
  };
  for (const auto& [target, inside] : kCases) {
    MakeBundle();
    fs::create_symlink(target, bundle_ / "Contents/Resources/new");
    EXPECT_EQ(SignCode(bundle_, "x", Signer(), kSigned), inside) << target;
  }
}

TEST_F(CodeSignatureTest, CodeMayBeNamedInAnyWay) {
  MakeBundle();
  WriteFile(folder_ / "tool", "tool");
  fs::create_symlink("tool", folder_ / "link");
  // These are a trailing slash, a path that leads back to the bundle, and a link to a program.
  // Signing and checking must both resolve them to the same code, or the check would not find the
  // new seal.
  const fs::path paths[] = {bundle_ / "", bundle_ / "Contents/..", folder_ / "link"};
  for (const fs::path& path : paths) {
    ASSERT_TRUE(SignCode(path, "new", Signer(), kSigned)) << path;
    EXPECT_EQ(Check(path).signature.identifier, "new") << path;
  }
}

TEST_F(CodeSignatureTest, OnlyTheAuthoritysSignersAreBelieved) {
  // Has the same name as the trusted authority but another key, so the case "foreign" fails if
  // certificates are matched by name alone.
  const SigningIdentity foreign_authority = IssueCertificate({"ROOT", {}, kFrom, kUntil});
  // In the case "after the authority's", the signer's certificate is valid until kUntil + 100, so
  // at kUntil + 1 only the authority's has expired. The last case signs with a key that doesn't
  // belong to the certificate. This makes the seal itself wrong, hence kBadSeal and not
  // kUntrusted.
  const struct {
    const char* name;
    SigningIdentity signer;
    time_t time;
    SignatureStatus expected;
  } kCases[] = {
      {"its own", Signer(), kSigned, kValid},
      {"before the certificate", Signer(), kFrom - 1, kUntrusted},
      {"after the certificate", Signer(), kUntil + 1, kUntrusted},
      {"after the authority's", IssueCertificate({"TEAM", {}, kFrom, kUntil + 100}, &Authority()),
       kUntil + 1, kUntrusted},
      {"foreign", IssueCertificate({"TEAM", {}, kFrom, kUntil}, &foreign_authority), kSigned,
       kUntrusted},
      {"issued by a signer", IssueCertificate({"TEAM", {}, kFrom, kUntil}, &Signer()), kSigned,
       kUntrusted},
      {"for another purpose",
       IssueCertificate({"TEAM", {}, kFrom, kUntil, "P-256", "serverAuth"}, &Authority()), kSigned,
       kUntrusted},
      {"with a weak key", IssueCertificate({"TEAM", {}, kFrom, kUntil, "P-192"}, &Authority()),
       kSigned, kUntrusted},
      {"the authority itself", Authority(), kSigned, kUntrusted},
      {"another's certificate",
       {foreign_authority.private_key, Signer().certificates},
       kSigned,
       kBadSeal},
  };
  for (const auto& [name, signer, time, expected] : kCases) {
    MakeBundle(signer, time);
    EXPECT_EQ(Check(bundle_).status, expected) << name;
    // A program inside the bundle is judged by the same seal, so it must get the same status as
    // the whole bundle.
    EXPECT_EQ(Check(bundle_ / "Contents/MacOS/App").status, expected) << name;
  }
}

TEST_F(CodeSignatureTest, ADamagedSealIsNeverValid) {
  const fs::path program = folder_ / "tool";
  WriteFile(program, "tool");
  ASSERT_TRUE(SignCode(program, "com.example.tool", Signer(), kSigned));
  // Shows that the seal is good to begin with, so the failures below come from the damage.
  ASSERT_EQ(Check(program).status, kValid);
  const fs::path seal = folder_ / "tool.seal";
  const std::string whole = ReadFile(seal);
  for (size_t i = 0; i < whole.size(); ++i) {
    WriteFile(seal, whole.substr(0, i));
    EXPECT_NE(Check(program).status, kValid) << "cut at " << i;
    std::string damaged = whole;
    // Flips the highest and the lowest bit, so the byte always differs and an ASCII character
    // stops being ASCII. For example, 0x61 becomes 0xE0.
    damaged[i] ^= 0x81;
    WriteFile(seal, damaged);
    EXPECT_NE(Check(program).status, kValid) << "damaged at " << i;
  }
}

TEST_F(CodeSignatureTest, AProgramIsCoveredByTheInnermostSealedBundle) {
  MakeBundle();
  WriteFile(bundle_ / "Contents/Resources/text", "changed");
  // The identifier is filled in only for a valid signature. So this also shows that checking one
  // program ignores changes to other files of its bundle.
  EXPECT_EQ(Check(bundle_ / "Contents/MacOS/App").signature.identifier, "com.example.app");
  // The link leads to the changed text file, and the file it leads to is what gets checked.
  EXPECT_EQ(Check(bundle_ / "Contents/MacOS/link").status, kChanged);
  const fs::path inner = bundle_ / "Contents/Helpers/Inner.bundle/Contents";
  EXPECT_EQ(Check(inner / "MacOS/Inner").signature.identifier, "com.example.inner");
  fs::remove(inner / "Code.seal");
  // Without its own seal, the inner program falls to the outer bundle, whose seal lists it as an
  // ordinary file.
  EXPECT_EQ(Check(inner / "MacOS/Inner").signature.identifier, "com.example.app");
  WriteFile(bundle_ / "Contents/MacOS/New", "program");
  // The new program lies in a sealed bundle that doesn't list it, so it counts as added and not as
  // unsigned.
  EXPECT_EQ(Check(bundle_ / "Contents/MacOS/New").status, kChanged);
}

TEST_F(CodeSignatureTest, TeamAndCategoryComeFromTheCertificates) {
  const struct {
    std::vector<std::string> issuer;
    std::vector<std::string> leaf;
    ValidationCategory expected;
  } kCases[] = {
      {{kDeveloperIdIssuer}, {kDeveloperIdLeaf}, ValidationCategory::kDeveloperId},
      {{kDeveloperIdIssuer}, {}, ValidationCategory::kNone},
      {{}, {kDeveloperIdLeaf}, ValidationCategory::kNone},
      {{"1.2.840.113635.100.6.2.1"}, {}, ValidationCategory::kDevelopment},
      {{}, {"1.2.840.113635.100.6.1.9"}, ValidationCategory::kAppStore},
  };
  WriteFile(folder_ / "tool", "tool");
  for (const auto& [issuer, leaf, expected] : kCases) {
    // Each case needs its own authority, because the issuer's extensions are part of what is
    // tested. The check below must therefore be given this one and not `Authority()`.
    const SigningIdentity authority = IssueCertificate({"ROOT", issuer, kFrom, kUntil});
    const SigningIdentity signer = IssueCertificate({"UNIT", leaf, kFrom, kUntil}, &authority);
    ASSERT_TRUE(SignCode(folder_ / "tool", "tool", signer, kSigned));
    const CheckedCode checked = CheckCode(folder_ / "tool", authority.certificates);
    EXPECT_EQ(checked.status, kValid);
    EXPECT_EQ(checked.signature.team, "UNIT");
    EXPECT_EQ(checked.signature.category, expected);
  }
}

TEST(RequirementTest, HoldsForTheDescribedCodeOnly) {
  const CheckedCode code = {kValid,
                            {.identifier = "com.example.app",
                             .certificates = {{"TEAM", {"1.2.3"}}, {"", {"1.2.4", "1.2.5"}}}}};
  // A value that no check returns, so that malformed texts fit into the same column as the real
  // results.
  constexpr auto kMalformed = SignatureStatus{-1};
  // "and" binds tighter, so the fifth text means true or (false and false), which holds. With
  // parentheses it is (true or false) and false, which doesn't. An empty unit never matches, not
  // even "", and a field must match in full, so 1.2 doesn't find 1.2.3. A certificate beyond the
  // end of the chain makes a condition false, not malformed.
  constexpr struct {
    const char* text;
    SignatureStatus expected;
  } kCases[] = {
      {"anchor apple generic", kValid},
      {"identifier \"com.example.app\"", kValid},
      {"identifier \"com.example\"", kRequirementNotMet},
      {"( identifier \"a\" or identifier \"com.example.app\") and anchor apple generic", kValid},
      {"anchor apple generic or identifier \"a\" and identifier \"b\"", kValid},
      {"(anchor apple generic or identifier \"a\") and identifier \"b\"", kRequirementNotMet},
      {"certificate leaf[subject.OU] = \"TEAM\"", kValid},
      {"certificate 0[subject.OU]=\"TEAM\"", kValid},
      {"certificate 1[subject.OU] = \"TEAM\"", kRequirementNotMet},
      {"certificate 1[subject.OU] = \"\"", kRequirementNotMet},
      {"certificate leaf[field.1.2.3]", kValid},
      {"certificate leaf[field.1.2]", kRequirementNotMet},
      {"certificate 1[field.1.2.5] exists and certificate 0[field.1.2.3] exists", kValid},
      {"certificate 2[field.1.2.5] exists", kRequirementNotMet},
      {"", kMalformed},
      {"identifier", kMalformed},
      {"identifier app", kMalformed},
      {"identifier \"app", kMalformed},
      {"anchor apple", kMalformed},
      {"(anchor apple generic", kMalformed},
      {"anchor apple generic)", kMalformed},
      {"anchor apple generic and", kMalformed},
      {"anchor apple generic identifier \"a\"", kMalformed},
      {"certificate root[field.1.2.3]", kMalformed},
      {"certificate leaf[subject.CN] = \"TEAM\"", kMalformed},
      {"certificate leaf[subject.OU] exists", kMalformed},
  };
  for (const auto& [text, expected] : kCases) {
    const auto requirement = Requirement::FromText(text);
    EXPECT_EQ(requirement ? code.StatusUnder(*requirement) : kMalformed, expected) << text;
  }
  // The parser gives up at the 51st open parenthesis. Without that limit, a million nested calls
  // could overflow the stack.
  EXPECT_FALSE(Requirement::FromText(std::string(1'000'000, '(')));
  // A requirement is applied only to valid code. Any other status is passed on, even if the
  // requirement would hold for every signature.
  EXPECT_EQ(CheckedCode().StatusUnder(*Requirement::FromText("anchor apple generic")), kNoSuchCode);
}

// Runs the program at `path`, which has to answer each input with one byte.
class RunningProgram {
 public:
  explicit RunningProgram(const fs::path& path, std::string_view input = "x")
      : child_("Exec", {path},
               {.fds = {{input_.read_end.get(), 0}, {output_.write_end.get(), 1}}}) {
    input_.read_end.reset();
    // If the child dies, `read` in `Ask` can report the end of the output only when no write end
    // is left open. With this one open it would wait forever.
    output_.write_end.reset();
    // Wait until the child process runs the program at `path`. Only this program answers.
    Ask(input);
  }

  // Reads exactly one byte and ignores its value. If a program answered with more, the rest would
  // satisfy the next call too early.
  void Ask(std::string_view input) {
    char answer;
    EXPECT_EQ(write(input_.write_end.get(), input.data(), input.size()), ssize_t(input.size()));
    EXPECT_EQ(read(output_.read_end.get(), &answer, 1), 1);
  }

  CheckedCode Check() const { return CheckProcess(child_.pid(), Authority().certificates); }

  void End() {
    child_.Kill();
    // A killed process keeps its id until it is waited for. Only after this is the process really
    // gone.
    child_.Wait();
  }

 private:
  // The pipes must be declared before the child, whose constructor needs their descriptors.
  base::Pipe input_, output_;
  testing::Child child_;
};

TEST_F(CodeSignatureTest, AProcessIsCheckedByTheFileThatItRuns) {
  const fs::path program = folder_ / "program";
  fs::copy_file("/bin/cat", program);
  const RunningProgram running(program);
  EXPECT_EQ(running.Check().status, kUnsigned);
  // The seal goes into a file beside the program, so a program can be signed while it runs, and
  // the running process becomes valid.
  ASSERT_TRUE(SignCode(program, "com.example.cat", Signer(), kSigned));
  EXPECT_EQ(running.Check().status, kValid);
  EXPECT_EQ(running.Check().signature.identifier, "com.example.cat");

  // The new file has the same content and a valid seal, but the process was started from the old
  // file.
  fs::copy_file(program, folder_ / "new");
  // The name now refers to another file, while the process still runs the old one, which no longer
  // has a name.
  fs::rename(folder_ / "new", program);
  ASSERT_EQ(Check(program).status, kValid);
  EXPECT_EQ(running.Check().status, kChanged);
  fs::remove(program);
  EXPECT_EQ(running.Check().status, kChanged);
}

// If the process ends during the check, another process may get its id, and the result could be
// about that process.
TEST_F(CodeSignatureTest, AProcessThatEndsDuringTheCheckIsNotValid) {
  const fs::path program = folder_ / "program";
  fs::copy_file("/bin/cat", program);
  ASSERT_TRUE(SignCode(program, "com.example.cat", Signer(), kSigned));
  RunningProgram running(program);
  // The file and its seal stay valid throughout, so the check can fail only by noticing that the
  // process has gone.
  g_in_the_middle_of_a_check = [&] { running.End(); };
  EXPECT_EQ(running.Check().status, kNoSuchCode);
}

TEST_F(CodeSignatureTest, AProcessThatStartsAnotherProgramDuringTheCheckIsNotValid) {
  const fs::path program = folder_ / "program";
  fs::copy_file("/bin/sh", program);
  ASSERT_TRUE(SignCode(program, "com.example.sh", Signer(), kSigned));
  RunningProgram running(program, "printf x\n");
  ASSERT_EQ(running.Check().status, kValid);
  // `exec` keeps the process id, so finding the process still alive at the end isn't enough. The
  // printed byte proves that the other program has started, and `read end` keeps it waiting for
  // input until the check is over.
  g_in_the_middle_of_a_check = [&] { running.Ask("exec /bin/sh -c 'printf x; read end'\n"); };
  EXPECT_EQ(running.Check().status, kNoSuchCode);
}

TEST_F(CodeSignatureTest, TheLastByteOfALargeProgramCounts) {
  // The two versions have the same size and share their first 3,145,728 bytes, so a hash that left
  // out the end of the file would miss the change.
  const std::string beginning(3 << 20, 'x');
  WriteFile(folder_ / "tool", beginning + "a");
  ASSERT_TRUE(SignCode(folder_ / "tool", "tool", Signer(), kSigned));
  WriteFile(folder_ / "tool", beginning + "b");
  EXPECT_EQ(Check(folder_ / "tool").status, kChanged);
}

// Any user can make a service check a program, and reading a large program takes long. So a program
// must not be read unless a trusted seal lists it.
TEST_F(CodeSignatureTest, AProgramIsReadOnlyIfATrustedSealNamesIt) {
  // The first line of this file looks like "rchar: 1234", and `stoll` stops at the line break. The
  // number counts the bytes that this thread has got from read calls, cached data included.
  const auto count_read_bytes = [] {
    return std::stoll(ReadFile("/proc/thread-self/io").substr(std::string_view("rchar: ").size()));
  };
  constexpr int64_t kSize = 100 << 20;
  MakeBundle();
  // No seal exists for the first program. The second lies in a bundle with a good seal that
  // doesn't list it.
  const fs::path programs[] = {folder_ / "unsigned", bundle_ / "Contents/not in the seal"};
  for (const fs::path& program : programs) {
    WriteFile(program, "");
    // Extending the empty file leaves a hole, so the 104,857,600 bytes usually take up no disk
    // space.
    fs::resize_file(program, kSize);
    const int64_t before = count_read_bytes();
    EXPECT_NE(Check(program).status, kValid) << program;
    EXPECT_LT(count_read_bytes() - before, kSize) << program;
  }
}

TEST_F(CodeSignatureTest, AProgramUnderAnothersSealIsRefused) {
  const fs::path program = folder_ / "program";
  WriteFile(program, "the real one");
  ASSERT_TRUE(SignCode(program, "com.example.cat", Signer(), kSigned));
  fs::copy_file("/bin/cat", program, fs::copy_options::overwrite_existing);
  // Lets the program run. Gaining this mode doesn't count as a change, so the status below is due
  // to the content.
  fs::permissions(program, fs::perms::owner_all);
  EXPECT_EQ(RunningProgram(program).Check().status, kChanged);
}

TEST(CheckProcessTest, RefusesWhatIsNotThere) {
  testing::Child child("Exec", {"/bin/true"});
  const pid_t gone = child.pid();
  EXPECT_EQ(child.Wait(), 0);
  // The ids 0 and -1 name no single process. System calls such as `kill` take them to mean a group
  // or all processes, so they must be refused.
  for (const pid_t process : {gone, pid_t{0}, pid_t{-1}})
    EXPECT_EQ(CheckProcess(process).status, kNoSuchCode) << process;
}

}  // namespace
}  // namespace platform
