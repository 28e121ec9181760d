/*
 * Checks address look-up against the images that are really loaded, then with made-up modules
 * whose ranges are known, and finally feeds hand-written ELF notes to the parser of build ids.
 */
#include "base/profiler/module_cache.h"

#include <dlfcn.h>
#include <elf.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <vector>

#include "base/profiler/native_module.h"

namespace base {
namespace {

std::unique_ptr<NativeModule> MakeModule(uintptr_t base_address, size_t size) {
  return std::make_unique<NativeModule>(base_address, "made", FilePath("made"), size);
}

TEST(ModuleCacheTest, FindsTheImagesOfThisProcess) {
  ModuleCache cache;
  // One address lies in the image that contains this test. `RTLD_NEXT` searches only the objects
  // after that one, so the other address comes from a different image.
  for (void* const code : {reinterpret_cast<void*>(&MakeModule), dlsym(RTLD_NEXT, "getppid")}) {
    Dl_info image;
    ASSERT_TRUE(dladdr(code, &image));
    const ModuleCache::Module* module =
        cache.GetModuleForAddress(reinterpret_cast<uintptr_t>(code));
    ASSERT_TRUE(module);
    const uintptr_t begin = module->GetBaseAddress(), end = begin + module->GetSize();
    EXPECT_EQ(begin, reinterpret_cast<uintptr_t>(image.dli_fbase));
    EXPECT_EQ(module->GetDebugBasename(), FilePath(image.dli_fname).BaseName());
    // An id has 32 digits for 16 bytes and the "0" at the end.
    EXPECT_EQ(module->GetId().size(), 33u);
    EXPECT_EQ(cache.GetModuleForAddress(begin), module);
    EXPECT_EQ(cache.GetModuleForAddress(end - 1), module);
    // The addresses just outside may belong to another image or to none, so the test only demands
    // a different result.
    EXPECT_NE(cache.GetModuleForAddress(end), module);
    EXPECT_NE(cache.GetModuleForAddress(begin - 1), module);
  }
  // `cache` is on the stack, which no image covers, and there is no provider to ask.
  EXPECT_EQ(cache.GetModuleForAddress(reinterpret_cast<uintptr_t>(&cache)), nullptr);
}

TEST(ModuleCacheTest, KnowsOtherCodeFromWhoeverMadeIt) {
  struct : ModuleCache::AuxiliaryModuleProvider {
    std::unique_ptr<const ModuleCache::Module> TryCreateModuleForAddress(uintptr_t at) override {
      ++calls;
      return at / 100 == 1 ? MakeModule(100, 100) : nullptr;
    }
    int calls = 0;
  } provider;
  ModuleCache cache;
  cache.set_auxiliary_module_provider(&provider);
  // 150 makes the provider create the module for 100 to 199, and 199 is then found in the cache.
  // Both look-ups of 200 reach the provider, because failures aren't cached. That makes 3 calls.
  for (const uintptr_t address : {150, 199, 200, 200})
    EXPECT_EQ(cache.GetModuleForAddress(address) != nullptr, address < 200);
  EXPECT_EQ(provider.calls, 3);

  // The new module covers 140 to 159, so 150 is now in both modules, and the generated one must
  // win.
  cache.AddNonNativeModule(MakeModule(140, 20));
  EXPECT_EQ(cache.GetModuleForAddress(150)->GetBaseAddress(), 140u);
}

TEST(ModuleCacheTest, TheIdIsTheStartOfAWellFormedBuildId) {
  constexpr uint32_t kOwner = 0x554E47, kType = NT_GNU_BUILD_ID;
  constexpr uint32_t a = 0x03020100, b = 0x07060504, c = 0x0B0A0908, d = 0x0F0E0D0C;
  constexpr char kId[] = "000102030405060708090A0B0C0D0E0F0";
  // Each note starts with three words: the size of the name, the size of the content, and the
  // type. The expected ids assume little-endian words: `a` is stored as the bytes 00 01 02 03.
  const struct {
    const char* what;
    std::vector<uint32_t> notes;
    const char* id;
  } kCases[] = {
      {"20 bytes", {4, 20, kType, kOwner, a, b, c, d, 0xFF}, kId},
      {"behind another note", {4, 1, 1, kOwner, 0, 4, 16, kType, kOwner, a, b, c, d}, kId},
      {"8 bytes", {4, 8, kType, kOwner, a, b}, "000102030405060700000000000000000"},
      {"no bytes", {4, 0, kType, kOwner}, ""},
      {"another owner", {4, 16, kType, kOwner + 1, a, b, c, d}, ""},
      {"a shorter owner", {3, 16, kType, kOwner, a, b, c, d}, ""},
      {"cut off", {4, 16, kType, kOwner, a, b, c}, ""},
      {"huge name", {UINT32_MAX, 16, kType, kOwner, a, b, c, d}, ""},
  };
  for (const auto& [what, notes, id] : kCases)
    EXPECT_EQ(ReadModuleId({reinterpret_cast<const uint8_t*>(notes.data()), notes.size() * 4}, 4),
              id)
        << what;
}

}  // namespace
}  // namespace base
