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
// the functions, calling the function again completes the change. The functions block, and log the
// reason of a failure.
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
// - The minute of the hour is chosen at random when the label is new on this machine, so that not
//   all machines contact the update server at the same time. A copy of a machine's image gets a new
//   minute.
// - If the machine was off or the user wasn't logged in, the job runs within minutes after the next
//   boot or login. After a change of the clock, it can take two hours until the next run.
// - Processes that the command leaves running aren't killed when it ends.
// - If somebody has disabled or masked the job with systemctl, it stays disabled, and the function
//   returns true.
bool InstallHourlyJob(JobDomain domain, std::string_view label,
                      const std::vector<std::string>& command);

// Returns whether the files of such a job exist, run `command`, and were written on this machine,
// not copied with a machine's image. Also returns true if somebody has edited or disabled the job.
// Returns false if the timer's file is damaged.
bool HasHourlyJob(JobDomain domain, std::string_view label,
                  const std::vector<std::string>& command);

// Makes systemd no longer start the job. If the job is running at this moment, it continues to run,
// and so do the processes that it has started.
bool StopJob(JobDomain domain, std::string_view label, JobTrigger trigger);

// Stops the job like `StopJob`, and deletes all of its files. Returns true if there is no such job.
//
// If the job is running at this moment, systemd forgets the settings of that run. When the run
// ends, systemd therefore kills the processes that it has started. A process that may have been
// started by the job should call `StopJob` first, do its other work, and call `RemoveJob` last.
bool RemoveJob(JobDomain domain, std::string_view label, JobTrigger trigger);

// Returns whether the machine is shutting down. During a shutdown, processes that a job has left
// running continue to run until all services have ended, and may see disks being unmounted.
//
// Also returns true if systemd doesn't respond within a few seconds. Returns false if systemd isn't
// running or can't be asked.
bool IsMachineGoingDown();

}  // namespace platform

#endif  // PLATFORM_LAUNCH_JOBS_LAUNCH_JOBS_H_
