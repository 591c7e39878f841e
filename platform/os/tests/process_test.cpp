/*
 * Runs small system programs to check how arguments, failures and the time limit come back from
 * RunProgram, and checks the form of the library's folder.
 */
#include "platform/os/process.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "misc/tests/scratchfolder.h"

namespace {

using std::chrono::milliseconds;

TEST(RunProgram, ArgumentsArriveAsTheyAre) {
  const ScratchFolder folder;
  // A shell would split or expand this name; the file exists under it only if it arrived
  // unchanged.
  const std::string file = folder.At("a 'b' $(c).txt").string();
  EXPECT_EQ(0, os::RunProgram({"/bin/touch", file}, milliseconds(10000)));
  EXPECT_TRUE(std::filesystem::exists(file));
  // This program ends with a failure, which still counts as having ended.
  EXPECT_EQ(0, os::RunProgram({"/bin/false"}, milliseconds(10000)));
}

TEST(RunProgram, TellsWhatWentWrong) {
  const ScratchFolder folder;
  // The file exists but can't be executed, hence EACCES and not ENOENT.
  folder.Store("text", "no program");
  EXPECT_EQ(ENOENT, os::RunProgram({"/no/such/program"}, milliseconds(10000)));
  EXPECT_EQ(EACCES, os::RunProgram({folder.At("text").string()}, milliseconds(10000)));
  EXPECT_EQ(ETIMEDOUT, os::RunProgram({"/bin/sleep", "1"}, milliseconds(10)));
}

TEST(GetLibraryFolder, IsWhereTheTestsAre) {
  const std::wstring folder = os::GetLibraryFolder();
  ASSERT_FALSE(folder.empty());
  EXPECT_EQ(L'\\', folder.front());
  EXPECT_EQ(L'\\', folder.back());
}

}  // namespace
