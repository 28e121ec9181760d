#ifndef LUMET_UPDATER_TESTING_TEST_SETTINGS_H_
#define LUMET_UPDATER_TESTING_TEST_SETTINGS_H_

// What sets the test twin of a program apart from the one that is shipped: it reads
// "test_settings.json", which lies beside it or, if it is part of the updater's bundle, beside the
// updater. So the processes that it starts know the settings as well.
//
//   "root"                      stands for "/"; the only key that must be there. A user's home is
//                               "root" followed by their registered home
//   "version"                   the updater's, in place of the build's; 9 or higher
//   "update_server"             a URL
//   "proof_key"                 the server's public key, in hexadecimal digits
//   "publisher_key_hash"        likewise
//   "tls_authority"             a PEM file, in place of the machine's authorities
//   "policies"                  the policy dictionary
//   "network_timeout_ms"        for all limits on connections to servers
//   "look_timeout_ms"           in place of the 5 s of with_timeout.h
//   "startup_delay_ms"          in place of 1 s
//   "task_completion_delay_ms"  in place of 10 s
//   "idle_timeout_ms"           in place of 300 s
//   "connection_timeout_ms"     in place of the 120 s and 180 s that a client waits for a server
//
// A number in the file "days_passed" in the root puts the date forward by so many days.
//
// Servers have no standard error, so sanitizers write to "sanitizer_report.PID": in "tmp" below the
// root if there is such a folder, else in the root itself or the user's home.
namespace updater {

// The first thing that the twin's main function does. Ends the process if the file is unusable.
void ApplyTestSettings();

}  // namespace updater

#endif  // LUMET_UPDATER_TESTING_TEST_SETTINGS_H_
