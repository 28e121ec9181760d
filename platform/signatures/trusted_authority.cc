#include "platform/signatures/code_signature.h"

// Embeds the authority's certificate in the program. The build sets the path of the certificate's
// file.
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
