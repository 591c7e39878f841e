/*
 * Runs the readers for IGES, DXF and STEP and the writer for IGES on files in a scratch folder,
 * and on one drawing held in memory. Readers fill arrays that belong to the caller and may already
 * hold something, so the tests can tell appending from replacing. Failures must arrive as
 * misc::krException, and the tests then check that curves read earlier, or a file written earlier,
 * are still as they were.
 */
#include "shapedepot/krcadtranslators.h"

#include <gtest/gtest.h>

#include <sstream>

#include "mathdef/tests/units.h"
#include "misc/tests/fulldisk.h"
#include "misc/tests/scratchfolder.h"
#include "nurbs/opencascade/cadmodel.h"

namespace {

using measures::kInch;

TEST(krIGESTranslator, FilesRoundTrip) {
  const ScratchFolder folder;
  krSurfArray surfaces;
  krCurvArray curves;
  curves.AddCurve(krCurve({{0, 0, 0}, {2, 0, 0}}, {1, 1}, 1, {0, 0, 1, 1}));
  krIGESTranslator::IGESWrite(folder.Path("a.igs"), surfaces, curves, {{1, 2, 3}}, kInch, 0.01);

  // What is read comes behind what is there.
  krIGESTranslator::Points points = {{0, 0, 0}};
  // Starts out zeroed and is filled by the reader through the pointer, so the check for inches
  // sees what the file says.
  krIGESTranslator::Units units{};
  krIGESTranslator::IGESRead(folder.Path("a.igs"), surfaces, curves, points, &units, nullptr);
  EXPECT_EQ(kInch, units);
  // The curve written is still in the array, so the one read has index 1. The same goes for the
  // points, where index 0 is the origin put there above.
  ASSERT_EQ(2u, curves.Size());
  EXPECT_NEAR(2, curves.GetCurve(1).Length(), 1e-9);
  ASSERT_EQ(2u, points.size());
  EXPECT_NEAR(3, points[1].z, 1e-9);
  EXPECT_THROW(krIGESTranslator::IGESRead(folder.Path("no.igs"), surfaces, curves, points, &units, nullptr),
               misc::krException);
  EXPECT_EQ(2u, curves.Size());
}

TEST(krIGESTranslator, AFullDiskLeavesTheOldFile) {
  const ScratchFolder folder;
  krCurvArray curves;
  krIGESTranslator::IGESWrite(folder.Path("a.igs"), {}, curves, {{1, 2, 3}}, kInch, 0.01);
  const std::string old = folder.Stored("a.igs");
  curves.AddCurve(krCurve({{0, 0, 0}, {2, 0, 0}}, {1, 1}, 1, {0, 0, 1, 1}));
  {
    // The limit is half of what the first file took, and it ends with the block, before the folder
    // is looked at again.
    const FullDisk full(old.size() / 2);
    EXPECT_THROW(krIGESTranslator::IGESWrite(folder.Path("a.igs"), {}, curves, {}, kInch, 0.01),
                 misc::krException);
  }
  EXPECT_EQ(folder.Stored("a.igs"), old);
  // A single entry means that the failed write left no partial file beside the old one.
  EXPECT_EQ(folder.CountEntries(), 1);
}

TEST(krDXFTranslator, DrawingsGiveChains) {
  // Lines alternate between a group code and its value: 10 and 20 give the start, 11 and 21 the
  // end. The segments run from (0,0) to (1,0) and from (1,1) to (1,0), so the second must be
  // reversed to join them into one curve of length 2.
  const std::wstring lines = L"0\nLINE\n10\n0\n20\n0\n11\n1\n21\n0\n0\nLINE\n10\n1\n20\n1\n11\n1\n21\n0\n";
  krCurvArray curves;
  krSurfArray surfaces;
  krDXFTranslator::Points points;
  krDXFTranslator::DXFRead(std::wistringstream(lines), surfaces, curves, points, nullptr);
  ASSERT_EQ(curves.Size(), 1);
  EXPECT_EQ(curves[0].Length(), 2);
  EXPECT_THROW(krDXFTranslator::DXFRead(L"missing.dxf", curves), misc::krException);
  EXPECT_EQ(curves.Size(), 1);
}

// The first opens like a file, the second is one of a disk that fails.
TEST(CadTranslators, WhatCanNotBeReadIsAnError) {
  const ScratchFolder folder;
  // An empty name gives the folder itself, which can be opened but not read as a file. The memory
  // of the process opens too, but reading it from address zero fails.
  for (const misc::krstring& path : {folder.Path(""), misc::krstring(L"/proc/self/mem")}) {
    SCOPED_TRACE(misc::ToNarrowString(path));
    krSurfArray surfaces;
    krCurvArray curves;
    krIGESTranslator::Points points;
    EXPECT_THROW(krSTEPTranslator::STEPReadAndScale(path, surfaces, curves, points, kInch),
                 misc::krException);
    EXPECT_THROW(krIGESTranslator::IGESRead(path, surfaces, curves, points, nullptr, nullptr),
                 misc::krException);
    EXPECT_THROW(krDXFTranslator::DXFRead(path, curves), misc::krException);
  }
}

}  // namespace
