// Makes signed packages, and runs an update server for people who try the updater by hand.

#include <signal.h>

#include <iostream>

#include "base/diagnostics/command_line.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"
#include "base/values/json_writer.h"
#include "testing/update_server/update_server.h"

namespace testing {
namespace {

// Dispatches on the first word of the command line: `main` hands the remaining words to `Pack` or
// `Serve`. Both modes get their keys as `TestKey` objects and their packages from `MakePackage`,
// unless an offer names a finished package file. Errors that the helpers detect go to `Fail`,
// which ends the process with status 1, so the helpers return plain values. `Serve` prepares all
// offers before it starts the server, and prints the settings only after it has published them.
constexpr char kUsage[] = R"(Usage:
  test_publisher pack DIRECTORY PACKAGE DEVELOPER_KEY [FURTHER_KEY...]
      Makes a package of the directory's content, and signs it with each key. Prints the package's
      size and SHA-256.

  test_publisher serve [--port=N] [--https[=IDENTITY]] [--proof-key=KEY] [--publisher-key=KEY]
                       APP_ID,VERSION,PACKAGE[,INSTALLER[,ARGUMENTS]]...
      Runs an update server that offers the packages, until it is interrupted. PACKAGE can also be a
      directory, which is then packed and signed with the publisher's key. Missing keys are
      generated. First prints the settings that "test_settings.json" needs besides "root", and then
      a line for each request. IDENTITY is a PEM file with a key and its certificate for 127.0.0.1.

Keys are PEM files. This creates one:
  openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -out KEY
)";

// Doesn't return, so callers need no error path after a failed check: `ReadKey` can dereference
// its optional directly afterwards.
[[noreturn]] void Fail(std::string_view message) {
  std::cerr << message << std::endl;
  _exit(1);
}

std::string Read(const std::string& path) {
  std::string content;
  if (!base::ReadFileToString(base::MakeAbsoluteFilePath(base::FilePath(path)), &content))
    Fail("Cannot read " + path);
  return content;
}

TestKey ReadKey(const std::string& path) {
  const std::optional<TestKey> key = TestKey::FromPem(Read(path));
  if (!key) Fail("No private RSA or EC key: " + path);
  return *key;
}

// The presence of the switch decides, not its value: a switch with an empty value is still taken
// as a path to read.
TestKey ChosenKey(const base::CommandLine& command_line, std::string_view name) {
  return command_line.HasSwitch(name) ? ReadKey(command_line.GetSwitchValueNative(name))
                                      : TestKey::Ec();
}

void Pack(std::span<const std::string> arguments) {
  // The minimum is a directory, a package and one key. Two words alone would give a package
  // without a signer, so they lead to the usage text.
  if (arguments.size() < 3) Fail(kUsage);
  const base::FilePath directory(arguments[0]);
  if (base::IsDirectoryEmpty(directory)) Fail("Nothing to pack in " + arguments[0]);
  // The list starts out empty, so only the keys from the command line sign the package.
  PackageOptions options = {.signers = {}};
  for (const std::string& path : arguments.subspan(2)) options.signers.push_back(ReadKey(path));
  const Package package = MakePackage(directory, options);
  if (!base::WriteFile(base::FilePath(arguments[1]), package.bytes))
    Fail("Cannot write " + arguments[1]);
  std::cout << package.size() << " " << package.sha256() << std::endl;
}

struct Offer {
  std::string app_id;
  std::string version;
  Package package;
  std::string installer;
  std::string arguments;
};

Offer ReadOffer(const std::string& text, const TestKey& publisher) {
  // Empty parts are kept, so that each position keeps its meaning: "app,1.0,dir,,--x" has an empty
  // installer, and "--x" remains the fifth part.
  std::vector<std::string> parts =
      base::SplitString(text, ",", base::WhitespaceHandling::kKeep, base::SplitResult::kAll);
  if (parts.size() < 3 || parts.size() > 5) Fail(kUsage);
  // Fills up omitted parts with empty strings: "app,1.0,dir" has three parts, and `parts[3]` and
  // `parts[4]` can still be read below.
  parts.resize(5);
  const base::FilePath path(parts[2]);
  // Only a directory is signed with `publisher`. The bytes of a package file are offered as they
  // are, with whatever signatures they contain.
  return {parts[0], parts[1],
          base::DirectoryExists(path) ? MakePackage(path, {.signers = {publisher}})
                                      : Package{Read(parts[2])},
          parts[3], parts[4]};
}

// Returns 0 without the switch. The number is parsed into 32 bits, so that 65536 is still seen as
// too large; a cast to 16 bits before the check would turn it into 0.
uint16_t ChosenPort(const base::CommandLine& command_line) {
  uint32_t port = 0;
  if (command_line.HasSwitch("port") &&
      (!base::StringToUint(command_line.GetSwitchValueASCII("port"), &port) || port > UINT16_MAX))
    Fail(kUsage);
  return static_cast<uint16_t>(port);
}

void Serve(const base::CommandLine& command_line, std::span<const std::string> arguments) {
  // The same key signs the packed directories and supplies `publisher_key_hash` below, so the
  // printed settings match these packages.
  const TestKey publisher = ChosenKey(command_line, "publisher-key");
  std::vector<Offer> offers;
  for (const std::string& text : arguments) offers.push_back(ReadOffer(text, publisher));

  // Block these signals before the server starts its threads. New threads inherit the blocked
  // signals, so only `sigwait` below receives them.
  sigset_t interruptions;
  // A signal that arrives between the blocking and `sigwait` stays pending, and ends the wait at
  // once instead of killing the process.
  sigemptyset(&interruptions);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&interruptions, signal);
  pthread_sigmask(SIG_BLOCK, &interruptions, nullptr);

  UpdateServer server({.https = command_line.HasSwitch("https"),
                       .port = ChosenPort(command_line),
                       .identity_file = command_line.GetSwitchValueNative("https")},
                      ChosenKey(command_line, "proof-key"));
  for (const Offer& offer : offers)
    server.Publish(offer.app_id, offer.version, offer.package, offer.installer, offer.arguments);
  server.Observe([](const HttpRequest& request) {
    // Method, path and line break are written as one string, so output from another thread can't
    // come between them. The flush makes the line appear immediately even in a pipe.
    std::cout << request.method + " " + request.path() + "\n" << std::flush;
  });
  const base::Value::Dict settings = server.SettingsForTestUpdater().Set(
      "publisher_key_hash", base::HexEncodeLower(publisher.hash()));
  std::cout << base::WriteJson(settings).value() << std::endl;

  // `sigwait` needs a place for the signal's number, but any of the three signals has the same
  // effect: `Serve` returns, and `server` is destroyed.
  int signal = 0;
  sigwait(&interruptions, &signal);
}

}  // namespace
}  // namespace testing

int main(int argc, char** argv) {
  const base::CommandLine command_line(argc, argv);
  const std::span<const std::string> words = command_line.arguments();
  // `front` must not be called on an empty span, hence the check before each comparison.
  if (!words.empty() && words.front() == "pack")
    testing::Pack(words.subspan(1));
  else if (!words.empty() && words.front() == "serve")
    testing::Serve(command_line, words.subspan(1));
  else
    testing::Fail(testing::kUsage);
  return 0;
}
