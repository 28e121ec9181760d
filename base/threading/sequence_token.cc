/*
 * Hands out tokens from a process-wide counter and keeps the current one per thread. A task scope
 * replaces the token and the synchronous flag, and restores both at its end, so scopes can be
 * nested.
 */
#include "base/threading/sequence_token.h"

#include <atomic>

namespace base {
namespace {

constinit std::atomic<int32_t> g_next_token = 0;
constinit thread_local SequenceToken t_token;
constinit thread_local bool t_running_synchronously = false;

}  // namespace

SequenceToken SequenceToken::Create() {
  return SequenceToken(g_next_token.fetch_add(1, std::memory_order_relaxed));
}

SequenceToken SequenceToken::GetForCurrentThread() {
  // Made on demand, so a thread without tasks keeps one token from its first call on.
  if (!t_token.IsValid()) t_token = Create();
  return t_token;
}

TaskScope::TaskScope(SequenceToken token, bool running_synchronously)
    : previous_token_(SequenceToken::GetForCurrentThread()),
      previous_running_synchronously_(t_running_synchronously) {
  t_token = token;
  t_running_synchronously = running_synchronously;
}

TaskScope::~TaskScope() {
  t_token = previous_token_;
  t_running_synchronously = previous_running_synchronously_;
}

bool CurrentTaskIsRunningSynchronously() { return t_running_synchronously; }

}  // namespace base
