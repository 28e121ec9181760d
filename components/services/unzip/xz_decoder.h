#ifndef COMPONENTS_SERVICES_UNZIP_XZ_DECODER_H_
#define COMPONENTS_SERVICES_UNZIP_XZ_DECODER_H_

#include "base/files/file.h"

namespace unzip {

// Decodes one or more xz streams from `input` to `output`, starting at the current positions of the
// files. Returns true only if the input ends with the end of a stream. Otherwise `output` has what
// was decoded before the error. Blocks.
//
// Memory use grows with the output up to the dictionary size that the stream states, which may be 4
// GiB. The size of the output isn't limited.
bool DecodeXz(base::File input, base::File output);

}  // namespace unzip

#endif  // COMPONENTS_SERVICES_UNZIP_XZ_DECODER_H_
