#ifndef COMPONENTS_SERVICES_UNZIP_XZ_DECODER_H_
#define COMPONENTS_SERVICES_UNZIP_XZ_DECODER_H_

#include "base/files/file.h"

namespace unzip {

// Decodes one or more xz streams, from and to the files' current positions. True only if the input
// ends with the end of a stream; otherwise `output` has what was decoded so far. Blocks.
bool DecodeXz(base::File input, base::File output);

}  // namespace unzip

#endif  // COMPONENTS_SERVICES_UNZIP_XZ_DECODER_H_
