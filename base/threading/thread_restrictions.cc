/*
 * Gives each thread its own restrictions, which start with everything allowed.
 */
#include "base/threading/thread_restrictions.h"

namespace base {

ThreadRestrictions& ThreadRestrictions::ForCurrentThread() {
  constinit static thread_local ThreadRestrictions restrictions;
  return restrictions;
}

}  // namespace base
