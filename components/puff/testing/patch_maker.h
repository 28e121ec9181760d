#ifndef COMPONENTS_PUFF_TESTING_PATCH_MAKER_H_
#define COMPONENTS_PUFF_TESTING_PATCH_MAKER_H_

#include <vector>

#include "components/puff/puff_patch.h"

namespace puff::testing {

// A patch from one package, or zip archive, to the other. It expands the deflated entries that
// differ between them. Any other files are patched as they are; neither may be empty.
Bytes MakePuffPatch(ByteSpan old_file, ByteSpan new_file);

// Compresses an `exe_delta` patch as it stands at the end of a puff patch.
Bytes Compress(ByteSpan bytes);

// The deflated entries of an archive that come back bit for bit when expanded and packed.
std::vector<Stream> FindStreams(ByteSpan archive);

}  // namespace puff::testing

#endif  // COMPONENTS_PUFF_TESTING_PATCH_MAKER_H_
