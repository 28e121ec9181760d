/*
 * Tests the cache with real files in the fixture's temporary directory. The helpers wait on a
 * future for each asynchronous answer, so a test reads as a series of blocking calls. Short
 * strings serve as packages, and `HashOf` gives the file name under which the cache must keep
 * them. Calling `Open` again shows what a new cache finds on disk.
 */
#include "components/update_client/stores/znx_cache.h"

#include <gmock/gmock.h>

#include "components/update_client/testing/engine_fixture.h"

namespace update_client {
namespace {

using ::testing::UnorderedElementsAre;
using Hashes = ZnxCache::HashesByAppId;
using PathOrError = ZnxCache::PathOrError;

class ZnxCacheTest : public EngineFixture {
 protected:
  // Releases the old cache and flushes its remaining work before creating the new one, because two
  // caches must not use the directory at once. The new one knows only what the old one has written
  // to disk.
  void Open() {
    cache_ = nullptr;
    base::TaskEnvironment::Flush();
    cache_ = base::MakeRefCounted<ZnxCache>(Path("cache"));
  }

  // Puts a file from the directory "download" into the cache.
  PathOrError Put(const std::string& app_id, std::string_view content, const std::string& hash) {
    // A successful `Put` deletes the emptied directory, so it has to be created again for each
    // call.
    base::CreateDirectory(Path("download"));
    Write("download/package", content);
    base::TestFuture<PathOrError> result;
    cache_->Put(Path("download/package"), app_id, hash, result.GetCallback());
    return result.Get();
  }
  void Put(const std::string& app_id, std::string_view content) {
    EXPECT_EQ(Put(app_id, content, HashOf(content)), PathOf(content));
  }
  PathOrError Get(const std::string& hash) {
    base::TestFuture<PathOrError> result;
    cache_->GetByHash(hash, result.GetCallback());
    return result.Get();
  }
  Hashes ListHashes() {
    base::TestFuture<Hashes> result;
    cache_->ListHashesByAppId(result.GetCallback());
    return result.Get();
  }
  PathOrError PathOf(std::string_view content) { return Path("cache").Append(HashOf(content)); }

  base::scoped_refptr<ZnxCache> cache_;
};

TEST_F(ZnxCacheTest, KeepsOnePackagePerApplicationInWhicheverCase) {
  Open();
  Put("Notes", "notes 1");
  Put("mail", "mail 1");
  Put("NOTES", "notes 2");
  EXPECT_FALSE(base::PathExists(Path("download")));

  // `Put` writes the metadata immediately, not only when the cache is destroyed.
  base::TaskEnvironment::Flush();
  EXPECT_THAT(Read("cache/metadata.json"), ::testing::HasSubstr(HashOf("notes 2")));

  Open();
  EXPECT_EQ(ListHashes(), (Hashes{{"mail", HashOf("mail 1")}, {"notes", HashOf("notes 2")}}));
  EXPECT_THAT(List("cache"),
              UnorderedElementsAre("metadata.json", HashOf("mail 1"), HashOf("notes 2")));
  EXPECT_EQ(Get(HashOf("notes 2")), PathOf("notes 2"));
  EXPECT_EQ(Get(HashOf("notes 1")), PathOrError(CacheError::kCacheHashNotFound));

  // This package is already at its destination and is also the application's previous package.
  // Neither the move nor the removal of the old package may delete it.
  base::TestFuture<PathOrError> again;
  cache_->Put(PathOf("mail 1").value(), "mail", HashOf("mail 1"), again.GetCallback());
  EXPECT_EQ(again.Get(), PathOf("mail 1"));
  EXPECT_EQ(Get(HashOf("mail 1")), PathOf("mail 1"));
}

TEST_F(ZnxCacheTest, RemovesByApplication) {
  Open();
  // The id also serves as the content, which keeps its case: "C" is listed under the id "c", but
  // with `HashOf("C")`.
  for (const char* id : {"A", "b", "C", "d"}) Put(id, id);
  base::TestFuture<> removed, kept;
  cache_->RemoveAll("a", removed.GetCallback());
  // Waiting for this second call is enough, since the calls are done in order. It spares "A", but
  // the first call has already removed that package. Of the remaining "b", "C" and "d", only "d"
  // goes.
  cache_->RemoveIfNot({"A", "B", "c"}, kept.GetCallback());
  kept.Wait();
  EXPECT_TRUE(removed.IsReady());
  EXPECT_EQ(ListHashes(), (Hashes{{"b", HashOf("b")}, {"c", HashOf("C")}}));
  EXPECT_FALSE(base::PathExists(PathOf("A").value()));
  EXPECT_FALSE(base::PathExists(PathOf("d").value()));
}

TEST_F(ZnxCacheTest, DropsADamagedPackage) {
  Open();
  Put("notes", "notes 1");
  // Both contents are 7 bytes long, so the size doesn't give the change away. Only the hash does.
  Write("cache/" + HashOf("notes 1"), "notes ?");
  EXPECT_EQ(Get(HashOf("notes 1")), PathOrError(CacheError::kCacheHashNotFound));
  EXPECT_EQ(ListHashes(), Hashes());
  EXPECT_FALSE(base::PathExists(PathOf("notes 1").value()));
}

TEST_F(ZnxCacheTest, TakesNothingButAHashForAName) {
  Open();
  Put("notes", "notes 1");
  // The first two names would lead out of the directory or overwrite the metadata. The last three
  // are near misses: 63 digits are too few, 66 too many, and 63 digits plus "/" have the right
  // length but a wrong character.
  for (const std::string& hash :
       {std::string("../victim"), std::string("metadata.json"), std::string(), std::string(63, 'a'),
        std::string(66, 'a'), std::string(63, 'a') + "/"}) {
    EXPECT_EQ(Put("notes", "evil", hash), PathOrError(CacheError::kCacheMoveFailed)) << hash;
    EXPECT_EQ(Get(hash), PathOrError(CacheError::kCacheHashNotFound)) << hash;
    EXPECT_EQ(Read("download/package"), "evil");
  }
  EXPECT_EQ(Get(HashOf("notes 1")), PathOf("notes 1"));
}

TEST_F(ZnxCacheTest, BeginsByMatchingFilesWithMetadata) {
  base::CreateDirectory(Path("cache"));
  Write("victim", "");
  Write("cache/" + HashOf("known"), "known");
  Write("cache/" + HashOf("stray"), "stray");
  base::CreateDirectory(Path("cache/.half-moved"));
  Write("cache/.half-moved/copy", "half a package");
  // Only "known" has both a file and an entry. "lost" has no file, "stray" and ".half-moved" have
  // no entry, and the other two keys aren't hashes. "../victim" does lead to an existing file,
  // which must survive.
  Write("cache/metadata.json", R"({"hashes": {"../victim": {"appid": "evil"}, ")" +
                                   HashOf("known") + R"(": {"appid": "a"}, ")" + HashOf("lost") +
                                   R"(": {"appid": "b"}, "metadata.json": {"appid": "c"}}})");
  Open();
  EXPECT_EQ(ListHashes(), (Hashes{{"a", HashOf("known")}}));
  EXPECT_THAT(List("cache"), UnorderedElementsAre("metadata.json", HashOf("known")));
  EXPECT_TRUE(base::PathExists(Path("victim")));
}

TEST_F(ZnxCacheTest, StartsAnewWithBrokenMetadata) {
  for (const char* metadata : {"a directory", "{", "[]", R"({"hashes": 3})"}) {
    cache_ = nullptr;
    base::TaskEnvironment::Flush();
    if (metadata == std::string_view("a directory"))
      base::CreateDirectory(Path("cache/metadata.json/folder"));
    else
      Write("cache/metadata.json", metadata);
    Open();
    EXPECT_EQ(ListHashes(), Hashes()) << metadata;
    Put("notes", "notes 1");
    Open();
    EXPECT_EQ(Get(HashOf("notes 1")), PathOf("notes 1")) << metadata;
  }
}

TEST_F(ZnxCacheTest, SaysWhyItKeepsNothing) {
  cache_ = base::MakeRefCounted<ZnxCache>(std::nullopt);
  EXPECT_EQ(Put("notes", "1", HashOf("1")), PathOrError(CacheError::kCacheDisabled));
  EXPECT_EQ(Get(HashOf("1")), PathOrError(CacheError::kCacheDisabled));
  EXPECT_EQ(ListHashes(), Hashes());

  Write("cache", "a file in its way");
  Open();
  EXPECT_EQ(Put("notes", "1", HashOf("1")), PathOrError(CacheError::kCacheDirectoryFailed));
  EXPECT_EQ(Read("download/package"), "1");

  // The program that uses the cache is uninstalled. Nothing of its directory may come back.
  ASSERT_TRUE(base::CreateDirectory(Path("program")));
  cache_ = base::MakeRefCounted<ZnxCache>(Path("program/cache"));
  // Waits until the cache has created its directory. Otherwise the deletion could come first, and
  // the test wouldn't cover a directory that vanishes later.
  ListHashes();
  ASSERT_TRUE(base::DeletePathRecursively(Path("program")));
  EXPECT_EQ(Put("notes", "1", HashOf("1")), PathOrError(CacheError::kCacheDirectoryFailed));
  EXPECT_FALSE(base::PathExists(Path("program")));
}

}  // namespace
}  // namespace update_client
