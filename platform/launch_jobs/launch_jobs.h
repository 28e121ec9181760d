#ifndef PLATFORM_LAUNCH_JOBS_LAUNCH_JOBS_H_
#define PLATFORM_LAUNCH_JOBS_LAUNCH_JOBS_H_

#include <string>
#include <string_view>
#include <vector>

// Jobs that the machine starts by itself. Each is a pair of systemd units named after its label: a
// service, and the timer or socket that starts it. They lie in "/etc/systemd/system" or
// "~/.config/systemd/user", below the machine's root.
//
// Where systemd doesn't run, for users also while they aren't logged in, only the files change, and
// that counts as success. All functions can be repeated after a process was killed in them. They
// block, and log why they fail.
namespace platform {

enum class JobDomain {
  kSystem,  // The job runs as root.
  kUser,    // As this process's user, while they are logged in.
};

// What starts a job.
enum class JobTrigger { kTimer, kSocket };

// Has `command`, whose first word is an absolute path, run once in every hour, from now on and
// after every boot. The minute is drawn when the label is new on this machine, so that not all call
// at once, not even copies of one image. An hour that was missed is made up for within minutes of
// the next boot, or of the user's login. After a change of the clock it can take two hours. What
// the command leaves running is left alone.
//
// A job that somebody has told systemd to disable or to mask stays so. That counts as success.
bool InstallHourlyJob(JobDomain domain, std::string_view label,
                      const std::vector<std::string>& command);

// Whether the files of such a job are there, run `command`, and don't come from another machine.
// One that somebody has changed otherwise, or has told systemd to disable, is there. One whose
// timer is damaged isn't.
bool HasHourlyJob(JobDomain domain, std::string_view label,
                  const std::vector<std::string>& command);

// The job isn't started any more. A run that is under way goes on, with all that it leaves running.
bool StopJob(JobDomain domain, std::string_view label, JobTrigger trigger);

// The same, and nothing is left of the job. One that isn't there counts as removed. systemd then
// forgets what it was told of a run that is under way, and when that ends, kills what it leaves
// running. So whoever may have been started by the job stops it first, and removes it last.
bool RemoveJob(JobDomain domain, std::string_view label, JobTrigger trigger);

// Whether the machine is shutting down. What a job leaves running goes on meanwhile, for as long as
// others need to end, and sees the disks go. True as well if systemd doesn't answer within seconds,
// and false where it doesn't run or can't be asked.
bool IsMachineGoingDown();

}  // namespace platform

#endif  // PLATFORM_LAUNCH_JOBS_LAUNCH_JOBS_H_
