#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_TEST_BUNDLES_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_TEST_BUNDLES_H_

#include <sys/types.h>

#include <filesystem>
#include <string>

// Browsers to test the privileged helper with. All of this takes root.
namespace updater {

inline constexpr uid_t kBrowserUser = 65534;

// Signs a program or a bundle with a new certificate of the development authority.
void SignAs(const std::filesystem::path& code, const std::string& identifier,
            const std::string& team = "TRVL");

// "UID MODE" of the entry itself, as in "0 644".
std::string OwnerAndMode(const std::filesystem::path& path);

// A browser's bundle, version 1.0 of "com.tarvel.browser".
class TestBrowserBundle {
 public:
  explicit TestBrowserBundle(std::filesystem::path path);

  const std::filesystem::path& path() const { return path_; }
  std::filesystem::path info() const { return path_ / "Contents/Info.plist"; }
  std::filesystem::path updater() const;
  std::filesystem::path updater_program() const;
  std::filesystem::path admin_tool() const;

  // `entries` is the XML inside the dictionary.
  void WriteInfo(const std::string& entries) const;
  void WriteInfoFor(const std::string& product_id, const std::string& version = "1.0") const;
  // Gives it a signed updater whose two programs are these shell scripts.
  void CarryScripts(const std::string& updater_script, const std::string& admin_script) const;
  // Gives all that it has so far to `kBrowserUser`.
  void GiveToUser() const;

 private:
  const std::filesystem::path path_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_TEST_BUNDLES_H_
