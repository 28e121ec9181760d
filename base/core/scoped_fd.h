#ifndef BASE_CORE_SCOPED_FD_H_
#define BASE_CORE_SCOPED_FD_H_

#include <stdint.h>

#include <span>
#include <utility>

namespace base {

// Owns a file descriptor, and closes it when reset or destroyed. -1 means that there is none. If
// other code has already closed the descriptor, closing it here ends the process, because the
// number may belong to another file by then. Leaves errno unchanged.
class ScopedFD {
 public:
  ScopedFD() = default;
  explicit ScopedFD(int fd) : fd_(fd) {}
  ScopedFD(ScopedFD&& other) noexcept : fd_(other.release()) {}
  ScopedFD& operator=(ScopedFD&& other) noexcept {
    reset(other.release());
    return *this;
  }
  ~ScopedFD() { reset(); }

  int get() const { return fd_; }
  bool is_valid() const { return fd_ >= 0; }

  // Returns the descriptor without closing it. The caller now owns it.
  [[nodiscard]] int release() { return std::exchange(fd_, -1); }

  // Closes the descriptor and takes ownership of `fd`. Ends the process if this object already
  // holds `fd`.
  void reset(int fd = -1);

 private:
  int fd_ = -1;
};

// A new pipe, which child processes don't inherit. If it can't be created, both ends are empty and
// errno is set.
struct Pipe {
  Pipe();

  ScopedFD read_end;
  ScopedFD write_end;
};

// Writes all bytes, with a single system call if the kernel takes them all at once. Returns false
// and sets errno on failure; a part of the bytes may have been written then.
bool WriteAll(int fd, std::span<const uint8_t> bytes);

}  // namespace base

#endif  // BASE_CORE_SCOPED_FD_H_
