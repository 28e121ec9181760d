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

// A process can give a port a name, so that other processes can connect to it. Such a port is a
// listening Unix socket, and its name is the file of this socket. The receive right of the port is
// the descriptor of the socket. So if the right is sent to another process, that process owns the
// name, and when the right is closed, the name is free.
//
// Closing the socket doesn't delete its file. The next call of `BootstrapCheckIn` deletes such
// files.
namespace platform {
namespace {

constexpr char kLockFile[] = "lock";
constexpr int kMaxWaitingClients = 128;
constexpr timeval kConnectTimeout = {.tv_sec = 10};

// A directory that contains the files of port names, with its owner and its permissions.
struct Place {
  std::string path;
  uid_t owner;
  mode_t mode;
};

// The prefix of all paths. Empty except in tests.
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

// Returns the directories in which processes of the effective user publish the names of their
// ports. New names are put into the last directory that is available. /run/user/UID only exists
// while the user is logged in, so a process that was started at another time has published its name
// in the home directory.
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

// Locks a directory of port names, so that no other process can publish a name there. Creates the
// directory if it doesn't exist.
class LockedDirectory {
 public:
  explicit LockedDirectory(const Place& place) {
    const std::string parent = place.path.substr(0, place.path.rfind('/'));
    if (mkdir(parent.c_str(), place.mode) == 0) chmod(parent.c_str(), place.mode);
    mkdir(place.path.c_str(), place.mode);
    directory_ = Open(place);
    // The umask may have removed some permissions when the directory was created.
    if (!directory_.is_valid() || fchmod(directory_.get(), place.mode) != 0) return;
    lock_.reset(openat(get(), kLockFile, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
    while (lock_.is_valid() && flock(lock_.get(), LOCK_EX) != 0) {
      if (errno != EINTR) lock_.reset();
    }
  }
  LockedDirectory(LockedDirectory&&) = default;
  // Unlocks the file explicitly. Closing the descriptor wouldn't be enough: a child process that is
  // just being started has a copy of the descriptor, and would keep the lock.
  ~LockedDirectory() {
    if (lock_.is_valid()) flock(lock_.get(), LOCK_UN);
  }

  bool is_valid() const { return lock_.is_valid(); }
  int get() const { return directory_.get(); }

 private:
  base::ScopedFD directory_;
  base::ScopedFD lock_;
};

// Returns the name of the file for a port's name. A port's name can contain slashes and be longer
// than a file name may be, so the file name contains a hash. It begins with readable text to help
// people who look at the directory.
std::string FileNameOf(std::string_view name) {
  uint64_t hash = 0xcbf29ce484222325;
  for (const char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * 0x100000001b3;
  char suffix[18];
  snprintf(suffix, sizeof(suffix), "-%016llx", static_cast<unsigned long long>(hash));
  std::string file_name(name.substr(0, 60));
  std::ranges::replace(file_name, '/', '_');
  return file_name + suffix;
}

// Returns the address of a socket's file. An address has room for only 107 bytes, so it contains a
// short path that leads through the directory's descriptor.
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
  // `Connect` fails with ECONNREFUSED if no process has the socket any more. If the socket still
  // exists, `Connect` fails with another error and its owner notices nothing: ports are
  // SOCK_SEQPACKET sockets, to which a SOCK_DGRAM socket can't connect.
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
  // Clients can't connect before `listen`, so the permissions are set in time.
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

// Returns whether a client has sent something over a new connection. Only hostile clients do that.
// Also makes sure that the client can't send anything from now on.
bool HasSentSomething(const base::ScopedFD& connection) {
  PrepareToSend(connection.get());
  // `PrepareToSend` has shut down the connection for reading. So if there is no message, `recvmsg`
  // returns 0 instead of failing with EAGAIN. But it also returns 0 for an empty message. To tell
  // the two cases apart, this makes the kernel add the sender's credentials to each message.
  // `message` has no room for credentials, so if there is a message, `recvmsg` sets MSG_CTRUNC in
  // `msg_flags`.
  PrepareToReceive(connection.get());
  msghdr message = {};
  return recvmsg(connection.get(), &message, MSG_PEEK | MSG_DONTWAIT) != 0 ||
         message.msg_flags != 0;
}

// Accepts the next client. Returns false and sets errno if that fails, for example because no
// client is waiting. If the client has already sent something, closes the connection, returns true,
// and leaves `*connection` empty.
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

// Returns the value of an environment variable, and deletes the variable, because this process's
// children must not see it.
std::string TakeVariable(const char* name) {
  const char* const found = secure_getenv(name);
  const std::string value = found ? found : "";
  unsetenv(name);
  return value;
}

// Returns the value of a socket option, or 0 if `socket` isn't a socket.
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
  // A name can stay in use for a moment after its owner has closed the port: if the owner is just
  // starting a child process, the child has a copy of the receive right until it executes its own
  // program. So try for 50 ms.
  for (int attempt = 0; attempt < 50 && result == BootstrapResult::kNameInUse; ++attempt) {
    usleep(1000);
    result = TryToCheckIn(file_name, callers, port);
  }
  return result;
}

base::ScopedMachReceiveRight BootstrapAdopt() {
  // systemd passes descriptors from number 3 on.
  constexpr int kPassed = 3;
  const bool is_ours =
      TakeVariable("LISTEN_PID") == std::to_string(getpid()) && TakeVariable("LISTEN_FDS") == "1";
  if (!is_ours || SocketOption(kPassed, SO_TYPE) != SOCK_SEQPACKET ||
      !SocketOption(kPassed, SO_ACCEPTCONN)) {
    return base::ScopedMachReceiveRight();
  }
  // The socket that systemd passes is blocking, and child processes would inherit it.
  CHECK(fcntl(kPassed, F_SETFL, O_NONBLOCK) == 0 && fcntl(kPassed, F_SETFD, FD_CLOEXEC) == 0);
  return base::ScopedMachReceiveRight(kPassed);
}

void BootstrapRelease(base::ScopedMachReceiveRight port) {
  if (!port.is_valid()) return;
  // Stop further clients from connecting. Then accept the clients that are already waiting.
  // Otherwise, closing the port would also close their connections on this thread, which could
  // block for ever (see untrusted_peer_port.h).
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
