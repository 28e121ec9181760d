/*
 * Holds the version in one string, which tests can replace.
 */
#include "lumet/updater/util/version.h"

#include <utility>

namespace updater {
namespace {

std::string& UpdaterVersion() {
  // Never deleted, so references to it stay valid even during exit.
  static auto* const version = new std::string(TARVEL_VERSION);
  return *version;
}

}  // namespace

const std::string& GetUpdaterVersion() { return UpdaterVersion(); }

void SetUpdaterVersionForTests(std::string version) { UpdaterVersion() = std::move(version); }

}  // namespace updater
