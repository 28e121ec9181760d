/*
 * Counts the open scopes of each thread separately, so that the end of a nested scope leaves the
 * outer one active.
 */
#include "base/task/scoped_fizzle_block_shutdown_tasks.h"

namespace base {
namespace {

constinit thread_local int t_scopes = 0;

}  // namespace

ScopedFizzleBlockShutdownTasks::ScopedFizzleBlockShutdownTasks() { ++t_scopes; }

ScopedFizzleBlockShutdownTasks::~ScopedFizzleBlockShutdownTasks() { --t_scopes; }

bool ScopedFizzleBlockShutdownTasks::IsActive() { return t_scopes > 0; }

}  // namespace base
