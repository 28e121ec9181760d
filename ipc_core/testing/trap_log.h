#ifndef IPC_CORE_TESTING_TRAP_LOG_H_
#define IPC_CORE_TESTING_TRAP_LOG_H_

#include <algorithm>
#include <deque>
#include <functional>
#include <string>
#include <utility>

#include "ipc_core/ipc_core.h"
#include "ipc_core/testing/test_api.h"

namespace ipc_core {

// Installs traps. For each trap that fires, writes its name and its event's flags to a log, for
// example "closed:2 ". This object must outlive the portals.
class TrapLog {
 public:
  Result Add(Handle portal, std::string name, const TrapConditions& conditions,
             std::function<void()> then = nullptr) {
    Trap& trap = traps_.emplace_back(Trap{this, std::move(name), std::move(then)});
    return Api().Trap(portal, &conditions, &OnEvent, reinterpret_cast<uint64_t>(&trap), 0, nullptr,
                      nullptr, nullptr);
  }

  Result TakeBack(Handle portal, const std::string& name) {
    const auto trap = std::ranges::find(traps_, name, &Trap::name);
    const TrapConditions none;
    return Api().Trap(portal, &none, &OnEvent, reinterpret_cast<uint64_t>(&*trap), kTakeTrapBack,
                      nullptr, nullptr, nullptr);
  }

  // Returns what was written to the log since the last call.
  std::string Take() { return std::exchange(text_, {}); }

 private:
  struct Trap {
    TrapLog* log;
    std::string name;
    std::function<void()> then;
  };

  static void OnEvent(const TrapEvent* event) {
    const Trap& trap = *reinterpret_cast<Trap*>(event->context);
    trap.log->text_ += trap.name + ":" + std::to_string(event->condition_flags) + " ";
    if (trap.then) trap.then();
  }

  std::deque<Trap> traps_;
  std::string text_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_TESTING_TRAP_LOG_H_
