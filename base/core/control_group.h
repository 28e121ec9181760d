#ifndef BASE_CORE_CONTROL_GROUP_H_
#define BASE_CORE_CONTROL_GROUP_H_

namespace base {

// Takes this process out of the control group in which somebody else has started it, so that nobody
// can hold it up by that, or waits for it there. Its children stay where they are. Only root may do
// it, and in some containers nobody may: then nothing happens.
void JoinTopmostControlGroup();

}  // namespace base

#endif  // BASE_CORE_CONTROL_GROUP_H_
