#ifndef LUMET_UPDATER_TESTING_TEST_SETTINGS_H_
#define LUMET_UPDATER_TESTING_TEST_SETTINGS_H_

// Each program of the updater has a variant for tests, which reads the file "test_settings.json".
// The file is in the directory of the program. Some programs, such as `vdadmin`, are in other
// directories of an updater's bundle. They read the file in the directory of the main updater
// program. So the updater and its child processes read the same file.
//
//   "root"                      the directory that is used in place of "/". This value is required.
//                               A user's home directory is "root" followed by its real path
//   "version"                   the version of the updater; 9 or higher
//   "update_server"             the URL of the update server
//   "proof_key"                 the update server's public key, as a hexadecimal number
//   "publisher_key_hash"        the hash of the publisher's key, as a hexadecimal number
//   "tls_authority"             a PEM file that replaces the machine's certificate authorities
//   "policies"                  the policy dictionary
//   "network_timeout_ms"        the timeout for all network connections
//   "look_timeout_ms"           the timeout of `InspectWithTimeout`, instead of 5 s
//   "startup_delay_ms"          ExternalConstants::startup_delay
//   "task_completion_delay_ms"  ExternalConstants::server_task_completion_delay
//   "idle_timeout_ms"           ExternalConstants::server_idle_timeout
//   "connection_timeout_ms"     ExternalConstants::connection_timeout and
//                               ExternalConstants::install_server_connection_timeout
//
// If the root directory has a file "days_passed" that contains a number, the programs use a date
// that is so many days after the real one.
//
// Background processes have no standard error. So sanitizers write their reports to files
// "sanitizer_report.PID" in the root directory's folder "tmp". If there is no such folder, programs
// of root write the reports to the root directory itself, and programs of other users to the user's
// home directory.
namespace updater {

// Reads "test_settings.json" and applies the settings. A program's test variant must call this
// function before anything else. Crashes if the file is missing or invalid. But if the program has
// been deleted as well, ends the process silently.
void ApplyTestSettings();

}  // namespace updater

#endif  // LUMET_UPDATER_TESTING_TEST_SETTINGS_H_
