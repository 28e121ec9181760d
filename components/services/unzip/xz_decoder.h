#ifndef COMPONENTS_SERVICES_UNZIP_XZ_DECODER_H_
#define COMPONENTS_SERVICES_UNZIP_XZ_DECODER_H_

#include "base/files/file.h"

namespace unzip {

// Decodes one or more xz streams, from and to the files' current positions. True only if the input
// ends with the end of a stream; otherwise `output` has what was decoded so far. Blocks.
//
// Memory grows with the output, up to the dictionary that the stream names (the format allows
// 4 GiB). Nothing but the disk limits the output.
bool DecodeXz(base::File input, base::File output);

}  // namespace unzip

#endif  // COMPONENTS_SERVICES_UNZIP_XZ_DECODER_H_
