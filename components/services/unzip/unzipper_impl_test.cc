#include "components/services/unzip/unzipper_impl.h"

#include "base/scheduler/testing/task_environment.h"
#include "ferry/public/bindings/receiver.h"
#include "ferry/public/bindings/remote.h"
#include "ferry/public/system/ipc_support.h"
#include "testing/file_fixture.h"
#include "zip/testing/archive_builder.h"

namespace unzip {
namespace {

using base::File;
using base::FilePath;
using idl::UnzipFilter;
using idl::UnzipListener;
using idl::Unzipper;
using storage::idl::Directory;
using zip::testing::BuildArchive;
using zip::testing::TestEntry;

// Acts as the worker's caller, which extracts an archive into the directory "out".
class UnzipperImplTest : public testing::FileFixture {
 public:
  void On(Directory::CreateDirectory, FilePath path, Directory::CreateDirectory::Callback reply) {
    File::Error error = File::FILE_OK;
    base::CreateDirectoryAndGetError(Path("out").Append(path), &error);
    std::move(reply).Run(error);
  }
  void On(Directory::DeleteFile, FilePath path, Directory::DeleteFile::Callback reply) {
    std::move(reply).Run(base::DeleteFile(Path("out").Append(path)));
  }
  void On(Directory::OpenFile, FilePath path, int32_t, int32_t, int32_t,
          Directory::OpenFile::Callback reply) {
    if (path.value() == "loses the directory") return directory_.reset();
    File file(Path("out").Append(path), File::FLAG_CREATE | File::FLAG_WRITE);
    const File::Error error = file.error_details();
    std::move(reply).Run(error, std::move(file));
  }
  void On(UnzipFilter::ShouldUnzipFile, FilePath path,
          UnzipFilter::ShouldUnzipFile::Callback reply) {
    if (path.value() == "loses the filter") return filter_.reset();
    std::move(reply).Run(path.value() != "unwanted");
  }
  void On(UnzipListener::OnProgress, uint64_t bytes) { progress_ += bytes; }

 protected:
  UnzipperImplTest() { EXPECT_TRUE(base::CreateDirectory(Path("out"))); }

  File Archive(const std::vector<TestEntry>& entries) {
    Write("archive", BuildArchive(entries));
    return File(Path("archive"), File::FLAG_OPEN | File::FLAG_READ);
  }

  bool Unzip(const std::vector<TestEntry>& entries, const std::string& encoding = "") {
    base::TestFuture<bool> result;
    base::TestFuture<> all_progress;
    unzipper_.Call<Unzipper::Unzip>(Archive(entries), directory_.BindNewPipeAndPassRemote(),
                                    idl::UnzipOptions{encoding}, filter_.BindNewPipeAndPassRemote(),
                                    listener_.BindNewPipeAndPassRemote(), result.GetCallback());
    listener_.set_disconnect_handler(all_progress.GetCallback());
    all_progress.Wait();
    return result.Get();
  }

  base::TaskEnvironment tasks_;
  ferry::IpcSupportThread ipc_;
  UnzipperImpl service_;
  ferry::Remote<Unzipper> unzipper_;
  ferry::Receiver<Unzipper> receiver_{&service_, unzipper_.BindNewPipeAndPassReceiver()};
  ferry::Receiver<Directory> directory_{this};
  ferry::Receiver<UnzipFilter> filter_{this};
  ferry::Receiver<UnzipListener> listener_{this};
  uint64_t progress_ = 0;
};

TEST_F(UnzipperImplTest, ExtractsThroughTheCallersDirectory) {
  ASSERT_TRUE(Unzip({{"a", "1"}, {"unwanted", "22"}, {"../d/b", "4444"}, {"empty/"}}));
  EXPECT_EQ(Read("out/a"), "1");
  EXPECT_EQ(Read("out/UP/d/b"), "4444");
  EXPECT_TRUE(base::DirectoryExists(Path("out/empty")));
  EXPECT_FALSE(base::PathExists(Path("out/unwanted")));
  EXPECT_EQ(progress_, 5u);
}

TEST_F(UnzipperImplTest, AnEntryThatFailsIsAFailureAndLeavesNoFile) {
  Write("out/taken", "mine");
  for (const TestEntry& entry : {TestEntry{.name = "damaged", .content = "1", .stated_checksum = 1},
                                 zip::testing::Link("link", "taken"),
                                 {"taken/below"},
                                 {"loses the directory"},
                                 {"loses the filter"}}) {
    EXPECT_FALSE(Unzip({entry})) << entry.name;
    EXPECT_FALSE(base::PathExists(Path("out/" + entry.name))) << entry.name;
  }
  EXPECT_FALSE(Unzip({{"taken", "theirs"}}));
  EXPECT_EQ(Read("out/taken"), "mine");
}

TEST_F(UnzipperImplTest, TellsAndUsesTheEncodingOfNames) {
  std::string stored, name;
  for (int i = 0; i < 6; ++i) {
    stored += "\x82\xcc\x82\xcd\x82\xc5";
    name += "のはで";
  }
  base::TestFuture<int32_t> encoding;
  unzipper_.Call<Unzipper::DetectEncoding>(Archive({{stored}}), encoding.GetCallback());
  EXPECT_EQ(encoding.Get(), 11);
  ASSERT_TRUE(Unzip({{stored, "detected"}}, "auto"));
  EXPECT_EQ(Read("out/" + name), "detected");
  ASSERT_TRUE(Unzip({{"\x94", "named"}}, "cp437"));
  EXPECT_EQ(Read("out/ö"), "named");
}

TEST_F(UnzipperImplTest, TellsTheExtractedSize) {
  base::TestFuture<ExtractedInfo> info;
  unzipper_.Call<Unzipper::GetExtractedSize>(Archive({{"a", "1"}, {"b", "22"}}),
                                             info.GetCallback());
  EXPECT_EQ(info.Get(), ExtractedInfo({true, 3}));
}

}  // namespace
}  // namespace unzip
