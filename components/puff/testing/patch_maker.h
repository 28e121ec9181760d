#ifndef COMPONENTS_PUFF_TESTING_PATCH_MAKER_H_
#define COMPONENTS_PUFF_TESTING_PATCH_MAKER_H_

#include <vector>

#include "components/puff/puff_patch.h"

namespace puff::testing {

// Makes a patch from `old_file` to `new_file`. If they are packages or zip archives, the patch
// expands the deflated entries that only one of them contains. Other files can be patched as well,
// but neither file may be empty.
Bytes MakePuffPatch(ByteSpan old_file, ByteSpan new_file);

// Compresses an `exe_delta` patch with brotli, because puff patches contain it in this form.
Bytes Compress(ByteSpan bytes);

// Returns the deflate streams of all entries in a package or zip archive. Leaves out streams that
// expanding and packing would change.
std::vector<Stream> FindStreams(ByteSpan archive);

}  // namespace puff::testing

#endif  // COMPONENTS_PUFF_TESTING_PATCH_MAKER_H_
