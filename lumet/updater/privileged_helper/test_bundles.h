#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_TEST_BUNDLES_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_TEST_BUNDLES_H_

#include <sys/types.h>

#include <filesystem>
#include <string>

// Browser bundles for tests of the privileged helper. All functions need root's rights.
namespace updater {

inline constexpr uid_t kBrowserUser = 65534;

// Signs a program or a bundle with a new certificate, which the development authority issues to
// `team`.
void SignAs(const std::filesystem::path& code, const std::string& identifier,
            const std::string& team = "TRVL");

// Returns the owner's id and the mode of a file, for example "0 644", or "missing". Doesn't follow
// a symbolic link.
std::string OwnerAndMode(const std::filesystem::path& path);

// A browser's bundle on the disk: version 1.0 of "com.tarvel.browser".
class TestBrowserBundle {
 public:
  explicit TestBrowserBundle(std::filesystem::path path);

  const std::filesystem::path& path() const { return path_; }
  std::filesystem::path info() const { return path_ / "Contents/Info.plist"; }
  std::filesystem::path updater() const;
  std::filesystem::path updater_program() const;
  std::filesystem::path admin_tool() const;

  // Writes "Info.plist". `entries` is the XML inside its dictionary.
  void WriteInfo(const std::string& entries) const;
  void WriteInfoFor(const std::string& product_id, const std::string& version = "1.0") const;
  // Puts a signed updater into the bundle. Its program and its `vdadmin` are these shell scripts.
  void CarryScripts(const std::string& updater_script, const std::string& admin_script) const;
  // Makes `kBrowserUser` the owner of the bundle and of all files that are in it by now.
  void GiveToUser() const;

 private:
  const std::filesystem::path path_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_TEST_BUNDLES_H_
