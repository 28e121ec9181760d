#ifndef BASE_ENVIRONMENT_H_
#define BASE_ENVIRONMENT_H_

#include <memory>
#include <optional>
#include <string>

namespace base {

// The environment variables of the process, behind an interface that tests can replace. The C
// library doesn't protect them: nobody may change them while another thread looks.
class Environment {
 public:
  static std::unique_ptr<Environment> Create();
  virtual ~Environment() = default;

  // When there is no such variable, the name is tried again in the other case: all upper for a name
  // that begins with a lower-case letter, and the reverse.
  virtual std::optional<std::string> GetVar(const std::string& name) = 0;

  // These return whether it worked. Setting replaces an old value.
  virtual bool SetVar(const std::string& name, const std::string& value) = 0;
  virtual bool UnSetVar(const std::string& name) = 0;
};

}  // namespace base

#endif  // BASE_ENVIRONMENT_H_
