#include "lumet/updater/util/version.h"

namespace updater {

const char kUpdaterVersion[] = TARVEL_VERSION;

}  // namespace updater
