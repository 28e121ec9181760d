#include "lumet/updater/privileged_helper/test_bundles.h"

#include <sys/stat.h>
#include <unistd.h>

#include "base/core/check.h"
#include "base/strings/stringprintf.h"
#include "platform/signatures/signer.h"
#include "testing/scoped_dir.h"

namespace updater {

namespace fs = std::filesystem;

void SignAs(const fs::path& code, const std::string& identifier, const std::string& team) {
  const platform::SigningIdentity authority = {testing::ReadFile(AUTHORITY_KEY),
                                               testing::ReadFile(AUTHORITY)};
  const time_t now = time(nullptr);
  const platform::CertificateRequest request = {
      team, {"1.2.840.113635.100.6.1.13"}, now - 3600, now + 3600};
  CHECK(platform::SignCode(code, identifier, platform::IssueCertificate(request, &authority)));
}

std::string OwnerAndMode(const fs::path& path) {
  struct stat info;
  if (lstat(path.c_str(), &info) != 0) return "missing";
  return base::StringPrintf("%u %o", info.st_uid, info.st_mode & 07777);
}

TestBrowserBundle::TestBrowserBundle(fs::path path) : path_(std::move(path)) {
  WriteInfoFor("com.tarvel.browser");
  fs::create_directories(updater().parent_path());
}

fs::path TestBrowserBundle::updater() const {
  return path_ / "Contents/Frameworks/Tarvel Secure Browser Framework.framework/Helpers" /
         "TarvelBrowserUpdater.app";
}

fs::path TestBrowserBundle::updater_program() const {
  return updater() / "Contents/MacOS/TarvelBrowserUpdater";
}

fs::path TestBrowserBundle::admin_tool() const {
  return updater() / "Contents/Helpers/TarvelBrowserUpdate.bundle/Contents/Helpers/vdadmin";
}

void TestBrowserBundle::WriteInfo(const std::string& entries) const {
  testing::WriteFile(info(), "<plist version=\"1.0\"><dict>" + entries + "</dict></plist>");
  fs::permissions(info(), fs::perms(0600));
}

void TestBrowserBundle::WriteInfoFor(const std::string& product_id,
                                     const std::string& version) const {
  WriteInfo("<key>VDProductID</key><string>" + product_id +
            "</string><key>VDVersion</key><string>" + version + "</string>");
}

void TestBrowserBundle::CarryScripts(const std::string& updater_script,
                                     const std::string& admin_script) const {
  for (const auto& [program, script] :
       {std::pair(updater_program(), updater_script), {admin_tool(), admin_script}}) {
    testing::WriteFile(program, "#!/bin/sh\n" + script + "\n");
    fs::permissions(program, fs::perms(0700));
  }
  SignAs(updater(), "com.tarvel.BrowserUpdater");
}

void TestBrowserBundle::GiveToUser() const {
  CHECK(lchown(path_.c_str(), kBrowserUser, kBrowserUser) == 0);
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(path_))
    CHECK(lchown(entry.path().c_str(), kBrowserUser, kBrowserUser) == 0);
}

}  // namespace updater
