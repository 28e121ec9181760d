#ifndef PLATFORM_LAUNCH_JOBS_LAUNCH_JOBS_H_
#define PLATFORM_LAUNCH_JOBS_LAUNCH_JOBS_H_

#include <string>
#include <string_view>
#include <vector>

// Jobs that systemd starts, either every hour or when a client connects to a socket. A job consists
// of two systemd units, which are named after its label: a service, and the timer or socket that
// starts this service. The unit files lie in "/etc/systemd/system" or "~/.config/systemd/user".
//
// If systemd isn't running, these functions only change the files, and count this as success. The
// same holds for a user's jobs while the user isn't logged in. If a process is killed inside one of
// the functions, calling the function again completes the change. The functions block. If one
// fails, it logs the reason.
namespace platform {

enum class JobDomain {
  kSystem,  // The job runs as root.
  kUser,    // The job runs as this process's user, while that user is logged in.
};

// The type of the unit that starts the job's service.
enum class JobTrigger { kTimer, kSocket };

// Makes systemd run `command` once in every hour, also after a reboot. The first word of `command`
// must be an absolute path.
//
// - The job runs at a random minute of the hour, so that not all machines contact the update server
//   at the same time. Later calls keep the minute. But if the disk was copied to another machine, a
//   call on that machine chooses a new one.
// - If the machine was off or the user wasn't logged in, the job runs within minutes after the next
//   boot or login. After a change of the clock, it can take two hours until the next run.
// - Processes that the command leaves running aren't killed when the command ends.
// - If somebody has disabled or masked the job with systemctl, it stays disabled, and the function
//   returns true.
bool InstallHourlyJob(JobDomain domain, std::string_view label,
                      const std::vector<std::string>& command);

// Returns whether the files of this job are in place, with this `command`. Returns false if they
// are damaged or were copied from another machine. Still returns true if somebody has edited the
// timer or disabled the job.
bool HasHourlyJob(JobDomain domain, std::string_view label,
                  const std::vector<std::string>& command);

// Makes systemd no longer start the job. If the job is running at this moment, the job and the
// processes that it has started continue to run.
bool StopJob(JobDomain domain, std::string_view label, JobTrigger trigger);

// Stops the job like `StopJob`, and deletes all of its files. If there is no such job, does nothing
// and returns true.
//
// If the job is running at this moment, its processes may be killed: systemd forgets that they are
// allowed to outlast the job's command, and kills them when the command ends. So a process that may
// have been started by the job should call `StopJob` first, do its other work, and call `RemoveJob`
// last.
bool RemoveJob(JobDomain domain, std::string_view label, JobTrigger trigger);

// Returns whether the machine is shutting down. During a shutdown, disks can be unmounted while a
// process that a job has started is still running. So if such a process finds that files are gone,
// it should call this function before it concludes that somebody has deleted them.
//
// Also returns true if systemd doesn't respond within a few seconds. Returns false if systemd isn't
// running or can't be asked.
bool IsMachineGoingDown();

}  // namespace platform

#endif  // PLATFORM_LAUNCH_JOBS_LAUNCH_JOBS_H_
