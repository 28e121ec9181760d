#include "platform/disk_image/disk_image.h"

#include "base/process/launch.h"
#include "testing/file_fixture.h"

namespace platform {
namespace {

class DiskImageTest : public testing::FileFixture {
 protected:
  // An image of what the shell commands make.
  base::FilePath MakeImage(const std::string& commands) {
    const std::string script = "set -e; cd \"$0\"; rm -rf in; mkdir in; cd in; " + commands +
                               "; genisoimage -quiet -R -D -o '../-a*.dmg' .; chmod -R u+w .";
    std::string output;
    EXPECT_TRUE(base::GetAppOutput({"sh", "-c", script, Path("").value()}, &output));
    return Path("-a*.dmg");
  }

  const base::TimeTicks never_ = base::TimeTicks::Now() + base::Days(1);
};

TEST_F(DiskImageTest, KeepsExecuteBitsAndLinksAndLeavesNothing) {
  Write("-another.dmg", "would match the name as a pattern");
  base::FilePath volume;
  {
    DiskImage image;
    ASSERT_TRUE(image.Attach(
        MakeImage("mkdir -p F/Versions/A; printf code > F/Versions/A/é; chmod 755 F/Versions/A/é; "
                  "ln -s A F/Versions/Current; ln -s Versions/Current/é F/F; : > .install; "
                  "chmod 555 F/Versions/A"),
        never_));
    volume = image.volume();
    std::string content;
    EXPECT_TRUE(base::ReadFileToString(volume.Append("F/F"), &content));
    EXPECT_EQ(content, "code");
    EXPECT_TRUE(base::IsLink(volume.Append("F/F")));
    EXPECT_EQ(access(volume.Append("F/F").value().c_str(), X_OK), 0);
    EXPECT_NE(access(volume.Append(".install").value().c_str(), X_OK), 0);
  }
  EXPECT_FALSE(base::PathExists(volume));
}

TEST_F(DiskImageTest, ASingleDirectoryIsTheVolumeUnlessItIsABundle) {
  for (const char* const commands :
       {"mkdir A.app; : > A.app/f", "mkdir -p Volume/A.app; : > Volume/A.app/f"}) {
    DiskImage image;
    ASSERT_TRUE(image.Attach(MakeImage(commands), never_));
    EXPECT_TRUE(base::PathExists(image.volume().Append("A.app/f"))) << commands;
  }
}

TEST_F(DiskImageTest, RefusesWhatIsDamagedOrMissing) {
  MakeImage("seq 200000 > long");
  Write("cut.dmg", Read("-a*.dmg").substr(0, 200'000));
  Write("text.dmg", "no image");
  for (const char* const name : {"cut.dmg", "text.dmg", "missing.dmg"})
    EXPECT_FALSE(DiskImage().Attach(Path(name), never_)) << name;
}

}  // namespace
}  // namespace platform
