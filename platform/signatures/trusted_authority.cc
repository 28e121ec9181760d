#include "platform/signatures/code_signature.h"

// The file's bytes, which the build names. An assembler can take them in as they are.
asm(".pushsection .rodata\n"
    "trusted_authority_begin:\n"
    ".incbin \"" TARVEL_AUTHORITY_FILE
    "\"\n"
    "trusted_authority_end:\n"
    ".popsection");

extern const char trusted_authority_begin[] __attribute__((visibility("hidden")));
extern const char trusted_authority_end[] __attribute__((visibility("hidden")));

namespace platform {

std::string_view TrustedAuthority() { return {trusted_authority_begin, trusted_authority_end}; }

}  // namespace platform
