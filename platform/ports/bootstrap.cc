#include "platform/ports/bootstrap.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <pwd.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "base/core/check.h"
#include "base/core/scoped_fd.h"
#include "platform/ports/port_socket.h"
#include "platform/ports/untrusted_peer_port.h"

// A name is the file of a listening socket, and it is taken while that socket lives. So it needs no
// upkeep, goes where the receive right goes, and cannot outlive it. What a dead owner leaves behind
// is a file without a socket, which the next check-in in the same directory removes.
namespace platform {
namespace {

constexpr char kLockFile[] = "lock";
constexpr int kMaxWaitingClients = 128;
constexpr timeval kConnectTimeout = {.tv_sec = 10};

// A directory of names and the user to whom it must belong.
struct Place {
  std::string path;
  uid_t owner;
  mode_t mode;
};

// What stands before every path; empty but in tests.
std::string& Root() {
  static auto& root = *new std::string;
  return root;
}

Place PlaceOfRoot() { return {Root() + "/run/tarvel", 0, 0755}; }

std::string HomeDirectory(uid_t user) {
  passwd entry, *found = nullptr;
  std::vector<char> buffer(16 << 10);
  if (getpwuid_r(user, &entry, buffer.data(), buffer.size(), &found) != 0 || !found) return "";
  return found->pw_dir;
}

// Where the effective user keeps names, the best place last. The best one comes and goes with the
// user's sessions, so a process without a session may have taken a name in the other.
std::vector<Place> OwnPlaces() {
  const uid_t user = geteuid();
  if (user == 0) return {PlaceOfRoot()};
  return {{Root() + HomeDirectory(user) + "/Library/tarvel-ports", user, 0700},
          {Root() + "/run/user/" + std::to_string(user) + "/tarvel", user, 0700}};
}

base::ScopedFD Open(const Place& place) {
  base::ScopedFD directory(
      open(place.path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (!directory.is_valid() || fstat(directory.get(), &status) != 0) return base::ScopedFD();
  if (status.st_uid == place.owner) return directory;
  errno = EPERM;
  return base::ScopedFD();
}

// A directory to which nobody else can check in meanwhile, made if need be.
class LockedDirectory {
 public:
  explicit LockedDirectory(const Place& place) {
    const std::string parent = place.path.substr(0, place.path.rfind('/'));
    if (mkdir(parent.c_str(), place.mode) == 0) chmod(parent.c_str(), place.mode);
    mkdir(place.path.c_str(), place.mode);
    directory_ = Open(place);
    // The process's file mode mask may have taken too much away.
    if (!directory_.is_valid() || fchmod(directory_.get(), place.mode) != 0) return;
    lock_.reset(openat(get(), kLockFile, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
    while (lock_.is_valid() && flock(lock_.get(), LOCK_EX) != 0) {
      if (errno != EINTR) lock_.reset();
    }
  }
  LockedDirectory(LockedDirectory&&) = default;
  // Closing would not do: a child that is just being started has a copy of the descriptor.
  ~LockedDirectory() {
    if (lock_.is_valid()) flock(lock_.get(), LOCK_UN);
  }

  bool is_valid() const { return lock_.is_valid(); }
  int get() const { return directory_.get(); }

 private:
  base::ScopedFD directory_;
  base::ScopedFD lock_;
};

// Names may be longer than file names, or hold slashes. The readable beginning is for people.
std::string FileNameOf(std::string_view name) {
  uint64_t hash = 0xcbf29ce484222325;
  for (const char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * 0x100000001b3;
  char suffix[18];
  snprintf(suffix, sizeof(suffix), "-%016llx", static_cast<unsigned long long>(hash));
  std::string file_name(name.substr(0, 60));
  std::ranges::replace(file_name, '/', '_');
  return file_name + suffix;
}

// Addresses a file through its directory's descriptor, since a socket's path may hold only 107
// bytes.
sockaddr_un AddressOf(int directory, const std::string& file_name) {
  sockaddr_un address = {.sun_family = AF_UNIX};
  snprintf(address.sun_path, sizeof(address.sun_path), "/proc/self/fd/%d/%s", directory,
           file_name.c_str());
  return address;
}

base::ScopedFD NewSocket(int type) {
  return base::ScopedFD(socket(AF_UNIX, type | SOCK_CLOEXEC, 0));
}

bool Connect(const base::ScopedFD& socket, int directory, const std::string& file_name) {
  const sockaddr_un address = AddressOf(directory, file_name);
  return TEMP_FAILURE_RETRY(connect(socket.get(), reinterpret_cast<const sockaddr*>(&address),
                                    sizeof(address))) == 0;
}

void RemoveFilesOfDeadPorts(const LockedDirectory& directory) {
  // Of the wrong type, so that owners who live don't notice.
  const base::ScopedFD probe = NewSocket(SOCK_DGRAM);
  DIR* files = fdopendir(fcntl(directory.get(), F_DUPFD_CLOEXEC, 0));
  if (!files) return;
  while (const dirent* file = readdir(files)) {
    const std::string name = file->d_name;
    if (name == "." || name == ".." || name == kLockFile) continue;
    if (!Connect(probe, directory.get(), name) && errno == ECONNREFUSED)
      unlinkat(directory.get(), file->d_name, 0);
  }
  closedir(files);
}

BootstrapResult Publish(int directory, const std::string& file_name, BootstrapCallers callers,
                        base::ScopedMachReceiveRight* port) {
  base::ScopedFD socket = NewSocket(SOCK_SEQPACKET | SOCK_NONBLOCK);
  if (!socket.is_valid()) return static_cast<BootstrapResult>(errno);
  const sockaddr_un address = AddressOf(directory, file_name);
  const mode_t mode = callers == BootstrapCallers::kEverybody ? 0666 : 0600;
  // Nobody can call before it listens.
  if (bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0 ||
      fchmodat(directory, file_name.c_str(), mode, 0) != 0 ||
      listen(socket.get(), kMaxWaitingClients) != 0) {
    return static_cast<BootstrapResult>(errno);
  }
  port->reset(socket.release());
  return BootstrapResult::kSuccess;
}

BootstrapResult TryToCheckIn(const std::string& file_name, BootstrapCallers callers,
                             base::ScopedMachReceiveRight* port) {
  std::vector<LockedDirectory> directories;
  for (const Place& place : OwnPlaces()) {
    LockedDirectory directory(place);
    if (!directory.is_valid()) continue;
    RemoveFilesOfDeadPorts(directory);
    struct stat file;
    if (fstatat(directory.get(), file_name.c_str(), &file, AT_SYMLINK_NOFOLLOW) == 0)
      return BootstrapResult::kNameInUse;
    directories.push_back(std::move(directory));
  }
  if (directories.empty()) return static_cast<BootstrapResult>(errno);
  return Publish(directories.back().get(), file_name, callers, port);
}

// Callers are answered and say nothing themselves, and from now on none can. One that already has
// means harm.
bool HasSentSomething(const base::ScopedFD& connection) {
  PrepareToSend(connection.get());
  // Says whose each message is, so even an empty one has something for which there is no room here.
  PrepareToReceive(connection.get());
  msghdr message = {};
  return recvmsg(connection.get(), &message, MSG_PEEK | MSG_DONTWAIT) != 0 ||
         message.msg_flags != 0;
}

// None, with errno set, if no call waits. `*call` is also none if it was dropped.
bool AcceptClient(const base::ScopedMachReceiveRight& port, base::ScopedMachSendRight* connection) {
  base::ScopedFD taken(TEMP_FAILURE_RETRY(accept4(port.get(), nullptr, nullptr, SOCK_CLOEXEC)));
  if (!taken.is_valid()) return false;
  if (HasSentSomething(taken)) {
    CloseOnOwnThread(std::move(taken));
  } else {
    connection->reset(taken.release());
  }
  return true;
}

// What was meant for this process is not passed on to its children.
std::string TakeVariable(const char* name) {
  const char* const found = secure_getenv(name);
  const std::string value = found ? found : "";
  unsetenv(name);
  return value;
}

// 0 for what is no socket.
int SocketOption(int socket, int option) {
  int value = 0;
  socklen_t size = sizeof(value);
  getsockopt(socket, SOL_SOCKET, option, &value, &size);
  return value;
}

}  // namespace

BootstrapResult BootstrapCheckIn(std::string_view name, base::ScopedMachReceiveRight* port,
                                 BootstrapCallers callers) {
  const std::string file_name = FileNameOf(name);
  BootstrapResult result = TryToCheckIn(file_name, callers, port);
  // A child that the last owner was just starting has a copy of the right, until it gets its own
  // program.
  for (int attempt = 0; attempt < 50 && result == BootstrapResult::kNameInUse; ++attempt) {
    usleep(1000);
    result = TryToCheckIn(file_name, callers, port);
  }
  return result;
}

base::ScopedMachReceiveRight BootstrapAdopt() {
  constexpr int kPassed = 3;
  const bool is_ours =
      TakeVariable("LISTEN_PID") == std::to_string(getpid()) && TakeVariable("LISTEN_FDS") == "1";
  if (!is_ours || SocketOption(kPassed, SO_TYPE) != SOCK_SEQPACKET ||
      !SocketOption(kPassed, SO_ACCEPTCONN)) {
    return base::ScopedMachReceiveRight();
  }
  // It arrives blocking and inheritable.
  CHECK(fcntl(kPassed, F_SETFL, O_NONBLOCK) == 0 && fcntl(kPassed, F_SETFD, FD_CLOEXEC) == 0);
  return base::ScopedMachReceiveRight(kPassed);
}

void BootstrapRelease(base::ScopedMachReceiveRight port) {
  if (!port.is_valid()) return;
  // No further call can come, and those that wait aren't closed with the port.
  shutdown(port.get(), SHUT_RDWR);
  base::ScopedMachSendRight connection;
  while (AcceptClient(port, &connection)) {
  }
}

BootstrapResult BootstrapLookUp(std::string_view name, base::ScopedMachReceiveRight* answers) {
  const std::string file_name = FileNameOf(name);
  base::ScopedFD socket = NewSocket(SOCK_SEQPACKET);
  if (!socket.is_valid()) return static_cast<BootstrapResult>(errno);
  PrepareToReceive(socket.get());
  setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &kConnectTimeout, sizeof(kConnectTimeout));
  std::vector<Place> places = OwnPlaces();
  if (geteuid() != 0) places.push_back(PlaceOfRoot());
  for (const Place& place : places) {
    const base::ScopedFD directory = Open(place);
    if (!directory.is_valid()) continue;
    if (Connect(socket, directory.get(), file_name)) {
      answers->reset(socket.release());
      return BootstrapResult::kSuccess;
    }
    if (errno == EAGAIN) return static_cast<BootstrapResult>(errno);
  }
  return BootstrapResult::kUnknownName;
}

MachResult BootstrapAccept(const base::ScopedMachReceiveRight& port, BootstrapClient* client) {
  base::ScopedMachSendRight connection;
  if (!AcceptClient(port, &connection)) return static_cast<MachResult>(errno);
  if (!connection.is_valid()) return MachResult::kTimedOut;
  const AuditToken identity = GetPeer(connection.get());
  const uid_t user = identity.effective_uid();
  if (IsUntrustedUser(user) && HoldsUpClosing(user)) return MachResult::kTimedOut;
  *client = {std::move(connection), identity};
  return MachResult::kSuccess;
}

void MoveNamesForTests(std::string root) { Root() = std::move(root); }

}  // namespace platform
