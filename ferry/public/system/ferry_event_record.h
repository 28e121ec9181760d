#ifndef FERRY_PUBLIC_SYSTEM_FERRY_EVENT_RECORD_H_
#define FERRY_PUBLIC_SYSTEM_FERRY_EVENT_RECORD_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>

#include "base/core/trace_event.h"

namespace ferry {

// An argument for trace events: it adds the watcher, the interface or the method call that the
// event is about. Members that aren't set are left out of the trace.
struct FerryEventRecord {
  // The numbers are the field numbers of `FerryEvent` in platform/trace/trace.proto.
  void operator()(base::TraceEventContext& event) const {
    base::TrackEventSubRecord record(event, base::TraceSubRecordNumber::kFerryEvent);
    record.AddText(1, watcher_tag);
    if (ipc_hash) record.AddInteger(2, ipc_hash);
    record.AddText(3, interface_name);
    if (method_address) record.AddCodeAddress(4, method_address);
    if (payload_size) record.AddInteger(6, *payload_size);
    if (data_size) record.AddInteger(7, *data_size);
  }

  const char* watcher_tag = nullptr;
  const char* interface_name = nullptr;
  uint32_t ipc_hash = 0;
  // The address of the method's `MethodInfo`.
  uintptr_t method_address = 0;
  std::optional<size_t> payload_size;
  std::optional<size_t> data_size;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_FERRY_EVENT_RECORD_H_
