/*
 * Tests how presets, pairs of machining parameters and tool, are loaded from a folder of job files
 * or from the resources of a shared library. Save() writes the job files that both tests start
 * from, and the cut tolerance is the mark that tells them apart afterwards. A job file is read
 * back through Load(), which builds new presets, or through the importer, which fills parameters
 * that exist already.
 */
#include "shapedepot/jobfile/kr5axparamspresetsloader.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include "mathdef/tests/units.h"
#include "misc/tests/scratchfolder.h"
#include "shapedepot/jobfile/kr5axparamsimporter.h"
#include "shapedepot/jobfile/tests/fulljob.h"

namespace {

using kr5axParamsPresetsLoader::Load;
using measures::kInch;
using measures::kMetric;

void Save(const misc::krstring& path, measures::krUnitsFactory::Units units, double tolerance) {
  test::FullJob job(units);
  job.GetMachParam().SetCutTolerance(tolerance);
  job.Serialize(path);
}

TEST(kr5axParamsPresetsLoader, FoldersGiveThePresetsInTheirUnits) {
  const ScratchFolder folder;
  EXPECT_TRUE(Load(folder.Path("none"), kMetric).empty());
  EXPECT_THROW(Load(folder.Path(""), kMetric), misc::krException);
  Save(folder.Path("b.bin"), kMetric, 2);
  Save(folder.Path("a.bin"), kMetric, 1);
  Save(folder.Path("c.bin"), kInch, 3);
  // b.bin is written before a.bin, yet tolerance 1 must come first. c.bin is left out because it
  // is in inches.
  const auto presets = Load(folder.Path(""), kMetric);
  ASSERT_EQ(2u, presets.size());
  EXPECT_EQ(1, presets[0].first.GetCutTolerance());
  EXPECT_EQ(2, presets[1].first.GetCutTolerance());
  EXPECT_TRUE(dynamic_cast<const cadcam::krBullMill*>(presets[0].second.Get()));

  kr5axParams params(kMetric);
  kr5axParamsImporter::ImportFromBinFile(params, misc::krFileName(folder.Path("c.bin")));
  EXPECT_EQ(kInch, params.GetUnits());
  EXPECT_EQ(3, params.GetCutTolerance());
  folder.Store("d.bin", "this is long enough to have a checksum, but has none");
  EXPECT_THROW(kr5axParamsImporter::ImportFromBinFile(params, misc::krFileName(folder.Path("d.bin"))),
               misc::krException);
  // The failed import leaves the parameters as c.bin filled them.
  EXPECT_EQ(3, params.GetCutTolerance());
}

TEST(kr5axParamsPresetsLoader, ModulesGiveTheirResources) {
  const ScratchFolder folder;
  Save(folder.Path("a.bin"), kMetric, 1);
  const std::string size = std::to_string(std::filesystem::file_size(folder.At("a.bin")));
  // The job file's length need not be a multiple of 8, so .balign comes before the eight bytes of
  // the size.
  folder.Store(
      "a.s",
      ".section .note.GNU-stack\n.data\n.globl kr_rcdata_7, kr_rcdata_7_size\nkr_rcdata_7: .incbin \"" +
          folder.At("a.bin").string() + "\"\n.balign 8\nkr_rcdata_7_size: .quad " + size + "\n");
  const std::string module = folder.At("a.so").string();
  ASSERT_EQ(0, std::system(("cc -shared -o " + module + " " + folder.At("a.s").string()).c_str()));
  void* handle = dlopen(module.c_str(), RTLD_NOW);
  ASSERT_TRUE(handle);
  // The library has symbols for 7 only, so asking for both entries must raise.
  const kr5axParamsPresetsLoader::PresetResourceInfo resources[] = {{7}, {8}};
  EXPECT_EQ(1u, Load(handle, 1, resources, kMetric)->size());
  EXPECT_THROW(Load(handle, 2, resources, kMetric), misc::krException);
  dlclose(handle);
}

}  // namespace
