/*
 * Checks path splitting, file operations, safe replacement and file search against a real scratch
 * folder. The path and pattern tests work on strings alone; the others use the Files fixture,
 * which prepares files with Store and compares the results through Stored, stat and
 * std::filesystem, not only through the functions under test. Some tests change process-wide
 * state, such as TMPDIR, the umask or the effective user, and put it back or clear it before they
 * go on.
 */
#include "misc/files/krfileutils.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>

#include "misc/files/krfilefinder.h"
#include "misc/files/krfilename.h"
#include "misc/krexception.h"
#include "misc/streams/krstdstream.h"
#include "misc/tests/scratchfolder.h"

namespace {

namespace fs = std::filesystem;
using misc::krFileFinder;
using misc::krFileName;
using misc::krFileUtils;
using misc::krstring;

// Slashes become backslashes and the last dot starts the extension, but a dot in a folder doesn't
// count. "C:" alone is a folder, while in "C:file.txt" it stays part of the name.
TEST(krFileName, SplitsPaths) {
  const struct {
    const wchar_t *path, *folder, *name, *extension;
  } cases[] = {
      {L"C:", L"C:\\", L"", L""},
      {L"", L"", L"", L""},
      {L"C:\\dir\\", L"C:\\dir\\", L"", L""},
      {L"C:/dir/file.txt", L"C:\\dir\\", L"file", L"txt"},
      {L"archive.tar.gz", L"", L"archive.tar", L"gz"},
      {L"C:\\dir.d\\file", L"C:\\dir.d\\", L"file", L""},
      {L".profile", L"", L"", L"profile"},
      {L"file.", L"", L"file", L""},
      {L"C:file.txt", L"", L"C:file", L"txt"},
      {L"\\\\server\\share\\f.txt", L"\\\\server\\share\\", L"f", L"txt"},
      {L"/home/x/Part.STL", L"\\home\\x\\", L"Part", L"STL"},
  };
  for (const auto& row : cases) {
    // Starts with all three parts filled, so a part that the assignment leaves behind would show.
    krFileName file(L"D:\\old\\old.old");
    file = row.path;
    EXPECT_EQ(file.GetFolder(), row.folder) << row.path;
    EXPECT_EQ(file.GetName(), row.name);
    EXPECT_EQ(file.GetExtension(), row.extension);
  }
}

// With true as second argument the parts come out in lower case, later additions included. The
// extension "..TXT" gives "ab..txt": its own two dots stay two, and no third is added.
TEST(krFileName, ChangesParts) {
  krFileName file(L"C:\\Dir\\A.txt", true);
  file.AppendToFolder(L"\\Sub");
  file.SetExtension(L"..TXT");
  file.AppendToName(L"B");
  EXPECT_EQ(file.GetFullName(), L"c:\\dir\\sub\\ab..txt");
  // Setting a file name replaces name and extension together and keeps the folder.
  file.SetFileName(L"readme");
  EXPECT_EQ(file.GetFullName(), L"c:\\dir\\sub\\readme");
}

// An empty part adds no separator, and a rooted second part wins unchanged, slash included. "a:b"
// doesn't count as rooted.
TEST(krFileUtils, JoinsPaths) {
  EXPECT_EQ(krFileUtils::JoinPath(L"C:/dir", L"file"), L"C:\\dir\\file");
  EXPECT_EQ(krFileUtils::JoinPath(L"", L"file"), L"file");
  EXPECT_EQ(krFileUtils::JoinPath(L"dir", L""), L"dir");
  EXPECT_EQ(krFileUtils::JoinPath(L"dir", L"/abs"), L"/abs");
  EXPECT_EQ(krFileUtils::JoinPath(L"dir", L"a:b"), L"dir\\a:b");
}

class Files : public testing::Test, protected ScratchFolder {
 protected:
  mode_t Mode(const std::string& name) const {
    struct stat status{};
    stat(At(name).c_str(), &status);
    return status.st_mode & 0777;
  }
  // Paths below the folder, with slashes.
  std::vector<std::string> Names(const std::vector<krstring>& paths) const {
    std::vector<std::string> names;
    for (const krstring& path : paths) {
      // Cuts by length and not by comparing, since the separators in the two spellings may differ.
      std::string name = misc::ToNarrowString(path).substr(At("").string().size());
      std::replace(name.begin(), name.end(), '\\', '/');
      names.push_back(name);
    }
    return names;
  }
};

TEST_F(Files, AnswersAboutFilesAndFolders) {
  Store("file", "12345");
  EXPECT_EQ(krFileUtils::GetFileSize64(Path("file")), 5);
  EXPECT_EQ(krFileUtils::GetFileSize64(Path("missing")), -1);
  EXPECT_FALSE(krFileUtils::FileExists(Path("")));
  EXPECT_TRUE(krFileUtils::FolderExists(Path("")));
  EXPECT_FALSE(krFileUtils::FolderExists(Path("file")));
  EXPECT_TRUE(krFileUtils::IsFileWritable(Path("file")));
  EXPECT_FALSE(krFileUtils::IsFileWritable(Path("missing")));
  // Asking whether a file is writable must not truncate it.
  EXPECT_EQ(Stored("file"), "12345");
  EXPECT_NEAR(static_cast<double>(krFileUtils::GetCreationTime(Path("file"))),
              static_cast<double>(std::time(nullptr)), 5);
}

// Both kinds of slash separate folders, and an existing folder counts as success. A file in the
// way, as target or as parent, gives false, and so do the two relative paths.
TEST_F(Files, CreatesFolders) {
  EXPECT_TRUE(krFileUtils::CreateFolders(Path("a/b\\C/")));
  EXPECT_TRUE(fs::is_directory(At("a/b/C")));
  EXPECT_TRUE(krFileUtils::CreateFolders(Path("a/b/C")));
  Store("file", "");
  EXPECT_FALSE(krFileUtils::CreateFolders(Path("file")));
  EXPECT_FALSE(krFileUtils::CreateFolders(Path("file/b")));
  EXPECT_FALSE(krFileUtils::CreateFolders(L"no_such_folder_here"));
  EXPECT_FALSE(krFileUtils::CreateFolders(L"no_such_folder_here\\b"));
}

TEST_F(Files, TemporaryFilesArePrivateAndUnique) {
  std::set<krstring> paths;
  // The set swallows duplicates, so 50 entries prove 50 different names.
  for (int i = 0; i < 50; ++i) paths.insert(krFileUtils::CreateUniqueTempFile(L"bin"));
  EXPECT_EQ(paths.size(), 50u);
  for (const krstring& path : paths) {
    EXPECT_TRUE(path.Wide().ends_with(L".bin"));
    EXPECT_EQ(krFileUtils::GetFileSize64(path), 0);
    EXPECT_TRUE(krFileUtils::DeleteFile(path));
  }
  // A temporary folder that doesn't exist raises instead of falling back to another. The variable
  // must be gone again before the default folder is checked below.
  setenv("TMPDIR", At("missing").c_str(), 1);
  EXPECT_THROW(krFileUtils::CreateUniqueTempFile(), misc::krException);
  unsetenv("TMPDIR");
  const std::string folder = misc::ToNarrowString(krFileUtils::GetTempFolder());
  EXPECT_EQ(folder, "\\tmp\\kr-" + std::to_string(geteuid()) + "\\");
}

TEST_F(Files, TemporaryNamesAreFree) {
  const krstring name = krFileUtils::GetUniqueTempFileName(Path(""), L"bin", L"x");
  const std::wstring start = krFileName::NormalizeFolder(Path("")).Wide() + L"x";
  // Asserted, because substr below throws when the name is shorter than its expected start.
  ASSERT_TRUE(name.Wide().starts_with(start));
  // Milliseconds since the year 1400.
  double time = 0;
  misc::FromString(name.Wide().substr(start.size()), time);
  const double year = 365.2425 * 86400;
  // Compares in years: in 2020 the name holds about 1.96e13 milliseconds, which is 620 years after
  // 1400. The tolerance of 0.1 is about 36 days.
  EXPECT_NEAR(1400 + time / 1000 / year, 1970 + static_cast<double>(std::time(nullptr)) / year, 0.1);
}

TEST_F(Files, MovesOverAFileAndKeepsItsPermissions) {
  Store("new", "new");
  Store("old", "old");
  chmod(At("old").c_str(), 0640);
  chmod(At("new").c_str(), 0600);
  // With true as third argument an existing target is refused, and both files stay as they were.
  EXPECT_FALSE(krFileUtils::MoveFile(Path("new"), Path("old"), true));
  EXPECT_EQ(Stored("old"), "old");
  EXPECT_EQ(Mode("new"), 0600u);

  fs::create_symlink(At("old"), At("link"));
  // The move goes through the link: the file behind it gets the new content but keeps its own 0640
  // instead of the source's 0600, and the link stays a link.
  EXPECT_TRUE(krFileUtils::MoveFile(Path("new"), Path("link")));
  EXPECT_EQ(Stored("old"), "new");
  EXPECT_EQ(Mode("old"), 0640u);
  EXPECT_TRUE(fs::is_symlink(At("link")));
  EXPECT_FALSE(fs::exists(At("new")));

  const mode_t mask = umask(0027);
  EXPECT_TRUE(krFileUtils::MoveFile(Path("old"), Path("fresh"), true));
  // The umask holds for the whole process, so it is put back at once.
  umask(mask);
  EXPECT_EQ(Mode("fresh"), 0640u);
  EXPECT_FALSE(krFileUtils::MoveFile(Path("missing"), Path("fresh")));
  // A device isn't replaced, and the source survives the refusal.
  EXPECT_FALSE(krFileUtils::MoveFile(Path("fresh"), L"/dev/null"));
  EXPECT_EQ(Stored("fresh"), "new");
}

// A rename can't cross file systems, so the move has to copy and then delete. The scratch folder
// must end with a single entry, which shows that no partial copy stays behind.
TEST_F(Files, MovesAcrossFileSystems) {
  const fs::path other = "/dev/shm/krfileutils_test" + std::to_string(getpid());
  struct stat here, there;
  if (stat("/dev/shm", &there) != 0 || stat(At("").c_str(), &here) != 0 || here.st_dev == there.st_dev)
    GTEST_SKIP() << "there is only one file system";
  std::ofstream(other) << "moved";
  Store("target", "old");
  EXPECT_FALSE(krFileUtils::MoveFile(other.string(), Path("target"), true));
  EXPECT_TRUE(krFileUtils::MoveFile(other.string(), Path("target")));
  EXPECT_EQ(Stored("target"), "moved");
  EXPECT_FALSE(fs::exists(other));
  EXPECT_EQ(CountEntries(), 1u);

  // Out of a folder that the user can't write to.
  fs::create_directory(other);
  std::ofstream(other / "fixed") << "kept";
  chmod(other.c_str(), 0555);
  // Opens the target's side to everybody, so that only the source folder stands in the way.
  chmod(At("").c_str(), 0777);
  chmod(At("target").c_str(), 0666);
  const uid_t user = geteuid();
  // Root ignores permission bits, so it becomes an ordinary user for this call; other users stay
  // who they are.
  ASSERT_EQ(seteuid(user == 0 ? 65534 : user), 0);
  // When the source can't be removed, the move fails as a whole and the target keeps its content.
  EXPECT_FALSE(krFileUtils::MoveFile((other / "fixed").string(), Path("target")));
  ASSERT_EQ(seteuid(user), 0);
  EXPECT_EQ(Stored("target"), "moved");
  EXPECT_EQ(CountEntries(), 1u);
  chmod(other.c_str(), 0755);
  // Two removed entries, the folder and "fixed", show that the source was still there.
  EXPECT_EQ(fs::remove_all(other), 2u);
}

// The first round drops its replacement and the second commits it; until then the old content
// stays visible. The twin is never committed, and the final count of one entry shows that the
// working files are gone.
TEST_F(Files, ReplacementKeepsTheOldFileUntilCommitted) {
  Store("job", "old");
  for (const bool commit : {false, true}) {
    misc::krFileReplacement file(Path("job")), twin(Path("job"));
    EXPECT_NE(file.GetPath(), twin.GetPath());
    misc::krStdOutputStream stream(file.GetPath());
    stream.Write("new", 3);
    // Closed before Commit, so that all the text has reached the working file.
    stream.Close();
    EXPECT_EQ(Stored("job"), "old");
    if (commit) file.Commit();
  }
  EXPECT_EQ(Stored("job"), "new");
  EXPECT_EQ(CountEntries(), 1u);
  // A device, or a file in a missing folder, gets no working file: the path is the target's own.
  EXPECT_EQ(misc::krFileReplacement(L"/dev/null").GetPath(), L"\\dev\\null");
  EXPECT_EQ(misc::krFileReplacement(L"/missing/job").GetPath(), L"\\missing\\job");
}

TEST_F(Files, FinderListsAndSorts) {
  Store("b.txt", "123");
  Store("sub/a.TXT", "1");
  Store("sub/deep/c.txt", "12");
  Store("sub/deep/c.bin", "");
  // This link leads back up to "sub". The search must neither follow it, which would go round in
  // circles, nor list it as a folder.
  fs::create_directory_symlink(At("sub"), At("sub/deep/up"));

  krFileFinder byPath(Path(""), L"*.txt");
  EXPECT_TRUE(byPath.FindFiles(true));
  EXPECT_EQ(Names(byPath.GetFiles()), (std::vector<std::string>{"b.txt", "sub/a.TXT", "sub/deep/c.txt"}));
  EXPECT_EQ(Names(byPath.GetFolders()), (std::vector<std::string>{"sub", "sub/deep"}));

  krFileFinder bySize(Path(""));
  EXPECT_TRUE(bySize.FindFiles(true, krFileFinder::BySize));
  // The sizes are 0, 1, 2 and 3 bytes.
  EXPECT_EQ(Names(bySize.GetFiles()),
            (std::vector<std::string>{"sub/deep/c.bin", "sub/a.TXT", "sub/deep/c.txt", "b.txt"}));

  krFileFinder flat(Path("sub"), L"?.txt");
  flat.AddPattern(L"*.*");
  EXPECT_TRUE(flat.FindFiles(false));
  // The file matches both patterns and is listed once for each. Without recursion the direct
  // subfolders are still reported.
  EXPECT_EQ(Names(flat.GetFiles()), (std::vector<std::string>{"sub/a.TXT", "sub/a.TXT"}));
  EXPECT_EQ(Names(flat.GetFolders()), std::vector<std::string>{"sub/deep"});

  EXPECT_FALSE(krFileFinder(Path("missing")).FindFiles(true));
  EXPECT_THROW(flat.FindFiles(true, 4), misc::krException);
}

// Case counts here, although FindFiles above lists a.TXT for "*.txt". "*.*" fits "a.b" only in
// Matches, and "README" in neither. In "ab*bc" both sides of the star may claim the same b of
// "abc".
TEST(krFileFinder, MatchesNames) {
  const struct {
    const wchar_t *text, *pattern;
    bool pure, split;  // MatchPattern, Matches
  } cases[] = {
      {L"abcd", L"abc*", true, true},       {L"ab", L"*abc", false, false},
      {L"abc", L"ab*bc", true, true},       {L"ab", L"a*z", false, false},
      {L"Abc", L"abc", false, false},       {L"README", L"*.*", false, false},
      {L"a.b", L"*.*", false, true},        {L"x.BIN", L"*.bin", false, false},
      {L"data.txt", L"data", false, false},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(krFileFinder::MatchPattern(row.text, row.pattern), row.pure) << row.pattern;
    EXPECT_EQ(krFileFinder(L"", row.pattern).Matches(row.text), row.split) << row.pattern;
  }
}

TEST_F(Files, DeletingAFolderSparesWhatLinksLeadTo) {
  Store("keep/precious", "1");
  Store("gone/deep/file", "1");
  fs::create_directory_symlink(At("keep"), At("gone/link"));
  fs::create_directory_symlink(At("keep"), At("link"));
  EXPECT_TRUE(krFileUtils::DeleteFolder(Path("gone")));
  EXPECT_FALSE(krFileUtils::DeleteFolder(Path("gone")));
  // Even with a separator at its end, the path means the link and not the folder behind it.
  EXPECT_TRUE(krFileUtils::DeleteFolder(Path("link\\")));
  EXPECT_FALSE(fs::exists(fs::symlink_status(At("link"))));
  EXPECT_EQ(Stored("keep/precious"), "1");
}

}  // namespace
