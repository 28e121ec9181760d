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

// Describes the memory of one component in memory dumps.
class MemoryDumpProvider {
 public:
  virtual ~MemoryDumpProvider() = default;

  // Adds the component's memory to `dump`. Returns false after an error.
  virtual bool OnMemoryDump(ProcessMemoryDump* dump) = 0;
};

// The registration of a provider. The fields that aren't constant are for the code that requests
// memory dumps from the providers.
struct MemoryDumpProviderInfo : RefCountedThreadSafe<MemoryDumpProviderInfo> {
  MemoryDumpProviderInfo(MemoryDumpProvider* provider, std::string name,
                         scoped_refptr<SequencedTaskRunner> task_runner, uint8_t options);

  const raw_ptr<MemoryDumpProvider> provider;
  const uint8_t options;
  const std::string name;
  // The sequence on which the provider must be called. Null if any thread may call it.
  const scoped_refptr<SequencedTaskRunner> task_runner;
  const bool allowed_in_background_mode;

  int consecutive_failures = 0;
  bool disabled = false;
  // Holds the provider if it has to be destroyed together with this registration, and is null
  // otherwise.
  std::unique_ptr<MemoryDumpProvider> owned_provider;
};

// The list of all dump providers in the process. Thread-safe.
class MemoryDumpManager {
 public:
  static MemoryDumpManager* GetInstance();

  // Registers `provider`, which must live until the process ends. Does nothing if the provider is
  // already registered with the same task runner.
  void RegisterDumpProvider(MemoryDumpProvider* provider, std::string name,
                            scoped_refptr<SequencedTaskRunner> task_runner, uint8_t options);

  // Returns the registrations of all providers. Those with the same task runner stand together, and
  // those without a task runner come last.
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
