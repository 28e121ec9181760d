#ifndef BASE_TRACE_EVENT_MEMORY_DUMP_MEMORY_DUMP_MANAGER_H_
#define BASE_TRACE_EVENT_MEMORY_DUMP_MEMORY_DUMP_MANAGER_H_

#include <stdint.h>

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/core/lock.h"
#include "base/core/raw_ptr.h"
#include "base/memory/ref_counted.h"
#include "base/task/sequenced_task_runner.h"

namespace base::trace_event {

class ProcessMemoryDump;

// Describes the memory of one component.
class MemoryDumpProvider {
 public:
  virtual ~MemoryDumpProvider() = default;

  // False when it has failed.
  virtual bool OnMemoryDump(ProcessMemoryDump* dump) = 0;
};

// A registration. The fields that change belong to whoever asks the provider for dumps.
struct MemoryDumpProviderInfo : RefCountedThreadSafe<MemoryDumpProviderInfo> {
  MemoryDumpProviderInfo(MemoryDumpProvider* provider, std::string name,
                         scoped_refptr<SequencedTaskRunner> task_runner, uint8_t options);

  const raw_ptr<MemoryDumpProvider> provider;
  const uint8_t options;
  const std::string name;
  // Where the provider is to be asked; null for anywhere.
  const scoped_refptr<SequencedTaskRunner> task_runner;
  const bool allowed_in_background_mode;

  int consecutive_failures = 0;
  bool disabled = false;
  // The provider, if it is to go with this record.
  std::unique_ptr<MemoryDumpProvider> owned_provider;
};

// Knows the dump providers of the process. Any thread may call anything.
class MemoryDumpManager {
 public:
  static MemoryDumpManager* GetInstance();

  // For the rest of the process, which `provider` must live for. Registering it again with the same
  // runner does nothing.
  void RegisterDumpProvider(MemoryDumpProvider* provider, std::string name,
                            scoped_refptr<SequencedTaskRunner> task_runner, uint8_t options);

  // Those of one runner stand together, and those without any come last.
  std::vector<scoped_refptr<MemoryDumpProviderInfo>> GetDumpProviders() const;

 private:
  struct Order {
    bool operator()(const scoped_refptr<MemoryDumpProviderInfo>& a,
                    const scoped_refptr<MemoryDumpProviderInfo>& b) const;
  };

  MemoryDumpManager() = default;

  mutable Lock lock_;
  std::set<scoped_refptr<MemoryDumpProviderInfo>, Order> providers_;
};

}  // namespace base::trace_event

#endif  // BASE_TRACE_EVENT_MEMORY_DUMP_MEMORY_DUMP_MANAGER_H_
