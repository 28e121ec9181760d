/*
 * Tests what goes into a memory dump: which names are allowed, how dumps and ownership edges are
 * kept unique, how resident pages are counted, and in which order the providers are listed. The
 * page test works on a real mapping, and the last test registers its providers with the manager of
 * the whole process.
 */
#include <gtest/gtest.h>
#include <sys/mman.h>

#include "base/hash/hash.h"
#include "base/system/sys_info.h"
#include "base/task/fake_task_runner.h"
#include "base/trace_event/memory_dump/allow_lists.h"
#include "base/trace_event/memory_dump/memory_dump_manager.h"
#include "base/trace_event/memory_dump/process_memory_dump.h"

namespace base::trace_event {
namespace {

TEST(MemoryDumpTest, AllowsNamesThatAreMereIds) {
  constexpr struct {
    const char* name;
    // "global/" passes because an empty id contains no wrong character. "global" lacks the slash,
    // so it matches no prefix and is looked up in the list.
    bool allowed;
  } kCases[] = {{"global/0123abcdef", true}, {"shared_memory/FF", true}, {"global/", true},
                {"global/12g4", false},      {"global", false},          {"a/global/1", false}};
  for (const auto& [name, allowed] : kCases)
    EXPECT_EQ(IsMemoryAllocatorDumpNameInAllowList(name), allowed) << name;
  // Only a lower-case "0x" counts, so "0X1" stays. It also counts without digits after it, as in
  // "0xg", and in the middle of a word, as in "10x".
  EXPECT_EQ(NormalizeAllocatorDumpName("a/0x1A2b/0X1/0xg/10x"), "a/0x?/0X1/0x?g/10x?");
}

TEST(MemoryDumpTest, ANameHasOneDumpAndASourceOneEdge) {
  ProcessMemoryDump dump(Token(0xA, 0xB), MemoryDumpLevelOfDetail::kDetailed);
  MemoryAllocatorDump* const heap = dump.CreateAllocatorDump("heap");
  // The id is the hash of the token as 32 upper-case digits, a colon and the name.
  EXPECT_EQ(heap->id(), HashStringToUint64("000000000000000A000000000000000B:heap"));
  EXPECT_EQ(dump.CreateAllocatorDump("heap"), heap);

  EXPECT_EQ(dump.GetSharedGlobalAllocatorDump(0xAB), nullptr);
  dump.CreateSharedGlobalAllocatorDump(0xAB)->set_flags(MemoryAllocatorDump::kWeak);
  // The name has the id in lower-case digits. This second call also clears the flag that was set
  // above.
  EXPECT_EQ(dump.CreateSharedGlobalAllocatorDump(0xAB), dump.GetAllocatorDump("global/ab"));
  EXPECT_EQ(dump.GetSharedGlobalAllocatorDump(0xAB)->flags(), 0u);

  dump.AddOverridableOwnershipEdge(1, 2, 3);
  // Source 1 already has an edge, so this one is dropped.
  dump.AddOverridableOwnershipEdge(1, 4, 5);
  EXPECT_EQ(dump.edges().at(1), (ProcessMemoryDump::OwnershipEdge{1, 2, 3, true}));
}

TEST(MemoryDumpTest, TheBackgroundDiscardsOtherNames) {
  ProcessMemoryDump dump(Token(1, 2), MemoryDumpLevelOfDetail::kBackground);
  MemoryAllocatorDump* const discarded = dump.CreateAllocatorDump("home/alice");
  EXPECT_EQ(discarded->absolute_name(), "discarded");
  EXPECT_EQ(dump.CreateAllocatorDump("home/bob"), discarded);
  EXPECT_NE(dump.CreateAllocatorDump("shared_memory/1"), discarded);
  // Only "shared_memory/1" is counted, since the replacement dump is kept elsewhere.
  EXPECT_EQ(dump.allocator_dumps().size(), 1u);
}

TEST(MemoryDumpTest, CountsTheResidentPagesThatTheBytesLieOn) {
  const size_t page = GetPageSize(), size = 1500 * page;
  char* const memory = static_cast<char*>(
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  // With huge pages, one write could make many neighboring pages resident and spoil the counts.
  madvise(memory, size, MADV_NOHUGEPAGE);
  // A page of this mapping becomes resident when it is first touched, so exactly four are.
  for (const int index : {1, 2, 3, 1499}) memory[index * page] = 1;
  const auto count = &ProcessMemoryDump::CountResidentBytesInSharedMemory;
  EXPECT_EQ(count(memory, size), 4 * page);
  EXPECT_EQ(count(memory, size), 4 * page) << "counting has touched pages";
  // Six of the ten bytes lie at the end of page 1 and four at the start of page 2, so both pages
  // count in full.
  EXPECT_EQ(count(memory + 2 * page - 6, 10), 2 * page);
  // Ends exactly where page 2 begins, so that page isn't counted although it is resident.
  EXPECT_EQ(count(memory + page, page), page);
  munmap(memory, size);
  EXPECT_EQ(count(memory, page), 0u);
  EXPECT_EQ(count(memory, SIZE_MAX), std::nullopt);
}

TEST(MemoryDumpTest, ProvidersWithARunnerComeFirstAndEachOnce) {
  // Static because the manager keeps pointers to the providers after the test has ended.
  static struct : MemoryDumpProvider {
    bool OnMemoryDump(ProcessMemoryDump*) override { return true; }
  } providers[3];
  static const auto& runner = *new scoped_refptr(MakeRefCounted<FakeTaskRunner>());
  MemoryDumpManager* const manager = MemoryDumpManager::GetInstance();
  manager->RegisterDumpProvider(&providers[1], "SharedMemoryTracker", nullptr, 1);
  // Has the same provider and task runner as the line above, so the name "again" never appears.
  manager->RegisterDumpProvider(&providers[1], "again", nullptr, 1);
  manager->RegisterDumpProvider(&providers[2], "higher", nullptr, 1);
  manager->RegisterDumpProvider(&providers[0], "with runner", runner, 1);

  std::string order;
  for (const auto& info : manager->GetDumpProviders())
    order += info->name + (info->allowed_in_background_mode ? "+" : "-");
  // The provider with a runner comes first despite its lowest address. The others follow by
  // descending address, and only the listed name gets a "+".
  EXPECT_EQ(order, "with runner-higher-SharedMemoryTracker+");
}

}  // namespace
}  // namespace base::trace_event
