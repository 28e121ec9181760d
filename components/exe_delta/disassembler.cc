#include "components/exe_delta/disassembler.h"

#include "components/exe_delta/disassembler_dex.h"
#include "components/exe_delta/disassembler_elf.h"
#include "components/exe_delta/disassembler_win32.h"

namespace exe_delta {
namespace {

template <typename Format>
std::unique_ptr<Disassembler> Make() {
  return std::make_unique<Format>();
}

// Every format that can be patched through its references.
constexpr struct {
  ExecutableType type;
  std::unique_ptr<Disassembler> (*make)();
} kFormats[] = {
    {ExecutableType::kNoOp, &Make<DisassemblerNoOp>},
    // Windows PE.
    {ExecutableType::kWin32X86, &Make<DisassemblerWin32X86>},
    {ExecutableType::kWin32X64, &Make<DisassemblerWin32X64>},
    // ELF.
    {ExecutableType::kElfX86, &Make<DisassemblerElfX86>},
    {ExecutableType::kElfX64, &Make<DisassemblerElfX64>},
    {ExecutableType::kElfArm32, &Make<DisassemblerElfArm32>},
    {ExecutableType::kElfArm64, &Make<DisassemblerElfArm64>},
    // Android.
    {ExecutableType::kDex, &Make<DisassemblerDex>},
};

}  // namespace

ExecutableType DisassemblerNoOp::GetExecutableType() const { return ExecutableType::kNoOp; }
std::string DisassemblerNoOp::GetDescription() const { return "(Unknown)"; }
std::vector<ReferenceGroup> DisassemblerNoOp::CollectReferenceGroups() { return {}; }
bool DisassemblerNoOp::Parse(ByteView image) {
  image_ = image;
  return true;
}

std::unique_ptr<Disassembler> MakeDisassemblerOfType(ByteView image, ExecutableType type) {
  for (const auto& format : kFormats) {
    if (format.type != type) continue;
    std::unique_ptr<Disassembler> disassembler = format.make();
    return disassembler->Parse(image) ? std::move(disassembler) : nullptr;
  }
  return nullptr;
}

}  // namespace exe_delta
