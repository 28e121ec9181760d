// Stands in for the updater in tests, and reports how it was started, with one fact per line, such
// as "nice 0". The report goes to the named pipe "report", beside the "Library" folder in which
// this program is installed.

#include <fcntl.h>
#include <sched.h>
#include <stdio.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace {

// Prints the lines of the file /proc/self/`file` that begin with one of `names`.
void PrintLines(FILE* out, const char* file, std::initializer_list<const char*> names) {
  std::ifstream lines(std::string("/proc/self/") + file);
  for (std::string line; std::getline(lines, line);)
    for (const char* name : names)
      if (line.starts_with(name)) fprintf(out, "%s\n", line.c_str());
}

}  // namespace

int main(int argc, char** argv, char** environment) {
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  const std::string root = program.substr(0, program.rfind("/Library/Application Support/"));
  const int report = open((root + "/report").c_str(), O_WRONLY);
  if (report < 0) return 1;
  FILE* const out = fdopen(report, "w");

  for (int i = 0; i < argc; ++i) fprintf(out, "argument %s\n", argv[i]);
  for (char** setting = environment; *setting; ++setting)
    fprintf(out, "environment %s\n", *setting);
  for (int fd = 0; fd < 1024; ++fd) {
    char target[4096] = {};
    const std::string link = "/proc/self/fd/" + std::to_string(fd);
    if (fd != report && readlink(link.c_str(), target, sizeof(target) - 1) > 0)
      fprintf(out, "descriptor %d %s\n", fd, target);
  }
  fprintf(out, "directory %s\n", std::filesystem::current_path().c_str());
  fprintf(out, "session %s\n", getsid(0) == getpid() ? "own" : "the caller's");
  PrintLines(out, "status", {"Umask", "Uid", "Gid", "Groups", "SigBlk", "SigIgn"});

  for (int resource = 0; resource < RLIM_NLIMITS; ++resource) {
    rlimit limit;
    getrlimit(static_cast<__rlimit_resource>(resource), &limit);
    fprintf(out, "limit %d %lld %lld\n", resource, static_cast<long long>(limit.rlim_cur),
            static_cast<long long>(limit.rlim_max));
  }
  cpu_set_t cpus;
  sched_getaffinity(0, sizeof(cpus), &cpus);
  fprintf(out, "processors %d\n", CPU_COUNT(&cpus));
  fprintf(out, "nice %d\n", getpriority(PRIO_PROCESS, 0));
  fprintf(out, "scheduling %d\n", sched_getscheduler(0));
  fprintf(out, "disk priority %ld\n", syscall(SYS_ioprio_get, 1, 0));
  fprintf(out, "small pages only %d\n", prctl(PR_GET_THP_DISABLE, 0, 0, 0, 0));
  for (const char* file : {"oom_score_adj", "loginuid"}) {
    std::string line;
    std::getline(std::ifstream(std::string("/proc/self/") + file), line);
    fprintf(out, "%s %s\n", file, line.c_str());
  }
  char keyring[256] = {};
  syscall(SYS_keyctl, /*KEYCTL_DESCRIBE*/ 6, /*KEY_SPEC_SESSION_KEYRING*/ -3, keyring,
          sizeof(keyring) - 1);
  fprintf(out, "session keyring %s\n", keyring);
  PrintLines(out, "cgroup", {""});
  return fclose(out);
}
