#include "components/exe_delta/disassembler.h"

#include "components/exe_delta/disassembler_dex.h"
#include "components/exe_delta/disassembler_elf.h"
#include "components/exe_delta/disassembler_win32.h"

namespace exe_delta {
namespace {

// Returns null if there is no disassembler for `type`.
std::unique_ptr<Disassembler> MakeEmptyDisassembler(ExecutableType type) {
  switch (type) {
    case ExecutableType::kNoOp:
      return std::make_unique<DisassemblerNoOp>();
    case ExecutableType::kWin32X86:
    case ExecutableType::kWin32X64:
      return std::make_unique<DisassemblerWin32>(type);
    case ExecutableType::kElfX86:
    case ExecutableType::kElfX64:
    case ExecutableType::kElfArm32:
    case ExecutableType::kElfArm64:
      return std::make_unique<DisassemblerElf>(type);
    case ExecutableType::kDex:
      return std::make_unique<DisassemblerDex>();
    case ExecutableType::kZtf:
      break;
  }
  return nullptr;
}

}  // namespace

ExecutableType DisassemblerNoOp::GetExecutableType() const { return ExecutableType::kNoOp; }
std::string DisassemblerNoOp::GetDescription() const { return "(Unknown)"; }
std::vector<ReferenceGroup> DisassemblerNoOp::CollectReferenceGroups() { return {}; }
bool DisassemblerNoOp::Parse(ByteView image) {
  image_ = image;
  return true;
}

std::unique_ptr<Disassembler> MakeDisassemblerOfType(ByteView image, ExecutableType type) {
  std::unique_ptr<Disassembler> disassembler = MakeEmptyDisassembler(type);
  return disassembler && disassembler->Parse(image) ? std::move(disassembler) : nullptr;
}

}  // namespace exe_delta
