/*
 * Starts threads through pthreads and sets the names and scheduling policies of running ones.
 * `CreateThread` hands a heap copy of the parameters to `ThreadFunction`, which sets the new
 * thread up, calls the delegate and then undoes the registrations in reverse order. The type of a
 * thread is kept in a thread-local variable, and its full name in `ThreadIdNameManager`, because
 * the kernel may refuse the one and shortens the other.
 */
#include "base/threading/platform_thread.h"

#include <errno.h>
#include <sched.h>
#include <sys/resource.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <memory>

#include "base/allocator/partition_arena/thread_stack_registry.h"
#include "base/core/scoped_blocking_call.h"
#include "base/diagnostics/check_error.h"
#include "base/diagnostics/stack_trace.h"
#include "base/threading/thread_id_name_manager.h"
#include "base/threading/thread_restrictions.h"

namespace base {
namespace {

constexpr size_t kMaxSystemNameLength = 15;
constexpr rlim_t kMinStackSize = 8192;

// Empty until a type is set. A new thread can inherit the policy of its creator, so even a first
// call with `kDefault` has to reach the kernel instead of counting as no change.
constinit thread_local std::optional<ThreadType> t_thread_type;

struct ThreadParameters {
  PlatformThread::Delegate* delegate;
  bool joinable;
  ThreadType type;
};

// Returns the C library's default stack size or the limit for the process (RLIMIT_STACK), whichever
// is larger.
size_t GetDefaultThreadStackSize(const pthread_attr_t& attributes) {
  size_t size = 0;
  if (pthread_attr_getstacksize(&attributes, &size) != 0) return 0;
  rlimit limit;
  // RLIM_INFINITY is the largest `rlim_t`, so the maximum below would pick it as a size. With a
  // library default of 2 MiB and a limit of 8 MiB, the result is 8 MiB.
  if (getrlimit(RLIMIT_STACK, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) return size;
  return std::max({static_cast<rlim_t>(size), limit.rlim_cur, kMinStackSize});
}

void* ThreadFunction(void* argument) {
  const ThreadStackScope stack;
  const std::unique_ptr<ThreadParameters> parameters(static_cast<ThreadParameters*>(argument));
  if (!parameters->joinable) ThreadRestrictions::ForCurrentThread().singletons_disallowed = true;
  auto& stacks = partition_arena::ThreadStackRegistry::Instance();
  stacks.Register(partition_arena::CurrentStackAddress());
  PlatformThread::SetCurrentThreadType(parameters->type);

  ThreadIdNameManager& names = ThreadIdNameManager::GetInstance();
  names.RegisterThread(PlatformThread::CurrentId());
  parameters->delegate->ThreadMain();
  // Done while the thread still exists, because the kernel may give its id to a new thread
  // afterwards.
  names.RemoveThread(PlatformThread::CurrentId());
  stacks.Unregister();
  return nullptr;
}

bool CreateThread(size_t stack_size, pthread_t* handle, ThreadParameters parameters) {
  pthread_attr_t attributes;
  CHECK(pthread_attr_init(&attributes) == 0);
  if (!parameters.joinable) pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  pthread_attr_setstacksize(&attributes,
                            stack_size ? stack_size : GetDefaultThreadStackSize(attributes));

  auto owned_parameters = std::make_unique<ThreadParameters>(parameters);
  // pthread_create returns its error and doesn't set `errno`, from which `PLOG_IF` takes the
  // reason that it logs.
  errno = pthread_create(handle, &attributes, &ThreadFunction, owned_parameters.get());
  const bool created = errno == 0;
  PLOG_IF(ERROR, !created) << "pthread_create";
  // From here on the new thread owns the parameters, and may have deleted them already. After a
  // failure, the unique_ptr deletes them.
  if (created) owned_parameters.release();
  pthread_attr_destroy(&attributes);
  return created;
}

}  // namespace

size_t QueryDefaultThreadStackSize() {
  pthread_attr_t attributes;
  if (pthread_attr_init(&attributes) != 0) return 0;
  const size_t size = GetDefaultThreadStackSize(attributes);
  pthread_attr_destroy(&attributes);
  return size;
}

bool PlatformThread::CreateWithType(size_t stack_size, Delegate* delegate,
                                    PlatformThreadHandle* handle, ThreadType type) {
  pthread_t created = 0;
  const bool ok = CreateThread(stack_size, &created, {delegate, /*joinable=*/true, type});
  *handle = ok ? PlatformThreadHandle(created) : PlatformThreadHandle();
  return ok;
}

bool PlatformThread::CreateNonJoinableWithType(size_t stack_size, Delegate* delegate,
                                               ThreadType type) {
  pthread_t ignored;
  return CreateThread(stack_size, &ignored, {delegate, /*joinable=*/false, type});
}

void PlatformThread::Join(PlatformThreadHandle handle) {
  const ScopedBlockingCallWithBaseSyncPrimitives blocking(FROM_HERE, BlockingType::kMayBlock);
  CHECK(pthread_join(handle.platform_handle(), nullptr) == 0);
}

void PlatformThread::Detach(PlatformThreadHandle handle) {
  CHECK(pthread_detach(handle.platform_handle()) == 0);
}

void PlatformThread::Sleep(TimeDelta duration) {
  // After a signal, nanosleep stores the time that is left in `remaining`, so the loop sleeps for
  // the rest and doesn't start again.
  timespec remaining = duration.ToTimeSpec();
  while (nanosleep(&remaining, &remaining) != 0) CHECK(errno == EINTR);
}

void PlatformThread::YieldCurrentThread() { sched_yield(); }

void PlatformThread::SetName(const std::string& name) {
  ThreadIdNameManager::GetInstance().SetName(name);
  if (CurrentId() == static_cast<PlatformThreadId>(getpid())) return;
  // pthread_setname_np fails for a name of more than 15 bytes and doesn't shorten it, so this is
  // done here.
  pthread_setname_np(pthread_self(), name.substr(0, kMaxSystemNameLength).c_str());
}

const char* PlatformThread::GetName() {
  return ThreadIdNameManager::GetInstance().GetName(CurrentId());
}

void PlatformThread::SetCurrentThreadType(ThreadType type) {
  CHECK(type <= ThreadType::kRealtime);
  if (t_thread_type == type) return;
  t_thread_type = type;

  // Background threads don't get a lower priority (a higher "nice" value): without privileges, a
  // thread couldn't get its old priority back later.
  sched_param parameters = {};
  // Depends on the order of the enumerators: each type up to `kUtility` counts as batch work.
  int policy = type <= ThreadType::kUtility ? SCHED_BATCH : SCHED_OTHER;
  if (type == ThreadType::kRealtime) {
    policy = SCHED_RR;
    // SCHED_RR needs a priority from its own range, while the other two policies accept only 0.
    parameters.sched_priority = sched_get_priority_min(SCHED_RR);
  }
  pthread_setschedparam(pthread_self(), policy, &parameters);
}

ThreadType PlatformThread::GetCurrentThreadType() {
  return t_thread_type.value_or(ThreadType::kDefault);
}

}  // namespace base
