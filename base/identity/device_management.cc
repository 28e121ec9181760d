/*
 * Combines two independent signs that a machine is managed: the enrollment text of a command-line
 * tool, and traces of a directory service in the system's files and accounts. Both are fetched
 * through `g_device_management_sources`. `ParseEnrollment` turns the text into a state, while the
 * domain check fills in two flags. The public functions keep their first results in local statics,
 * so a source that is replaced after the first call has no effect.
 */
#include "base/identity/device_management.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

// A machine without the tool gets a text that `ParseEnrollment` reads as `kNotEnrolled`, so a
// missing tool doesn't count as a failed query.
bool ReadEnrollment(std::string* text) {
  constexpr char kTool[] = "/usr/bin/profiles";
  if (PathExists(FilePath(kTool)))
    return GetAppOutput({kTool, "status", "-type", "enrollment"}, text);
  *text = "MDM enrollment: No";
  return true;
}

// Returns whether the machine belongs to a domain. Such a machine has a key for its own account in
// the domain (krb5.keytab), or the settings of a service that looks up the domain's users.
bool HasDomainSettings() {
  constexpr const char* kFiles[] = {"/etc/krb5.keytab", "/etc/sssd/sssd.conf", "/etc/nslcd.conf"};
  return std::ranges::any_of(kFiles, [](const char* file) { return PathExists(FilePath(file)); });
}

// Returns the words of each line of the file. Leaves out comments, which begin with "#".
std::vector<std::vector<std::string>> ReadTable(const char* file, std::string_view separators) {
  std::string text;
  ReadFileToString(FilePath(file), &text);
  std::vector<std::vector<std::string>> rows;
  // A line with nothing but a comment still adds a row, which is empty. That's why callers check
  // `row.empty()` before they read `row[0]`.
  for (const std::string& line :
       SplitString(text, "\n", WhitespaceHandling::kTrim, SplitResult::kNonEmpty))
    rows.push_back(SplitString(line.substr(0, line.find('#')), separators,
                               WhitespaceHandling::kTrim, SplitResult::kNonEmpty));
  return rows;
}

// The line "passwd: files sss" becomes the row "passwd", "files", "sss" and matches. Whole words
// are compared, so "sssd" wouldn't match.
bool LooksUsersUpInDirectory() {
  constexpr std::string_view kServices[] = {"sss", "ldap", "winbind"};
  return std::ranges::any_of(ReadTable("/etc/nsswitch.conf", ": \t"), [&](const auto& row) {
    return !row.empty() && row[0] == "passwd" &&
           std::ranges::find_first_of(row, kServices) != row.end();
  });
}

// Returns whether the user of this process has an account, but not in /etc/passwd.
bool IsDirectoryUser() {
  if (!LooksUsersUpInDirectory()) return false;
  passwd entry, *user = nullptr;
  // `user->pw_name` points into this buffer, so the buffer must live until the comparison below is
  // done.
  std::vector<char> buffer(1 << 16);
  // `getpwuid_r` also returns 0 if there is no such account, but then leaves `user` null. Both
  // must be checked.
  if (getpwuid_r(getuid(), &entry, buffer.data(), buffer.size(), &user) != 0 || !user) return false;
  const auto local_users = ReadTable("/etc/passwd", ":");
  // Without any rows there is nothing to compare with, and `none_of` would be true for every user.
  // The answer is then false.
  return !local_users.empty() && std::ranges::none_of(local_users, [&](const auto& row) {
    return !row.empty() && row[0] == user->pw_name;
  });
}

DomainJoinState ReadDomainJoinState() { return {HasDomainSettings(), IsDirectoryUser()}; }

DeviceManagementState ParseEnrollment(std::string_view text) {
  using enum DeviceManagementState;
  // The pairs are views of `text`, which must outlive them.
  StringViewPairs pairs;
  if (!SplitStringIntoKeyValueViews(text, ':', '\n', &pairs)) return kUnrecognizedOutput;
  bool enrolled = false, approved = false, via_dep = false;
  for (const auto& [key, value] : pairs) {
    const std::string_view name = TrimWhitespaceASCII(key);
    const std::string_view answer = TrimWhitespaceASCII(value);
    const bool is_mdm = name == "MDM enrollment";
    // Other keys are skipped, and "No" leaves its flag unset. So a missing line means the same as
    // "No".
    if ((!is_mdm && name != "Enrolled via DEP") || answer == "No") continue;
    if (answer == "Yes") {
      (is_mdm ? enrolled : via_dep) = true;
    } else if (is_mdm && answer == "Yes (User Approved)") {
      approved = true;
    } else {
      return kUnrecognizedOutput;
    }
  }
  // "Yes" sets `enrolled` and "Yes (User Approved)" sets `approved`, so having both means that the
  // lines contradict each other. Enrollment via DEP is accepted only together with approval: DEP
  // "Yes" with a plain MDM "Yes" gives `kUnrecognizedOutput`.
  if (enrolled) return approved || via_dep ? kUnrecognizedOutput : kEnrolled;
  if (approved) return via_dep ? kEnrolledViaDEP : kEnrolledUserApproved;
  return via_dep ? kUnrecognizedOutput : kNotEnrolled;
}

}  // namespace

constinit DeviceManagementSources g_device_management_sources = {
    .read_enrollment = &ReadEnrollment, .read_domain_join_state = &ReadDomainJoinState};

DeviceManagementState GetDeviceManagementState() {
  // Threads that call this at the same time wait for one query. A failure is kept too, and isn't
  // tried again.
  static const DeviceManagementState state = [] {
    std::string text;
    if (g_device_management_sources.read_enrollment(&text)) return ParseEnrollment(text);
    LOG(WARNING) << "Could not get profiles output.";
    return DeviceManagementState::kQueryFailed;
  }();
  return state;
}

// Relies on the order of the enumeration: the values from 3 up are the enrolled states, while a
// failed query or an unknown text counts as not enrolled.
bool IsMdmEnrolled() { return GetDeviceManagementState() >= DeviceManagementState::kEnrolled; }

DomainJoinState GetDomainJoinState() {
  static const DomainJoinState state = g_device_management_sources.read_domain_join_state();
  return state;
}

bool IsManagedOrDomainJoinedDevice() {
  return IsMdmEnrolled() || GetDomainJoinState().device_joined ||
         GetDomainJoinState().user_in_directory;
}

}  // namespace base
