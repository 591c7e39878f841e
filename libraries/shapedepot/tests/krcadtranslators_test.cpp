#include "shapedepot/krcadtranslators.h"

#include <gtest/gtest.h>

#include <sstream>

#include "misc/tests/scratchfolder.h"
#include "platform/nurbskit/exchange/tests/boredcylinder.h"

namespace {

constexpr auto Metric = measures::krUnitsFactory::Metric;
constexpr auto Inch = measures::krUnitsFactory::Inch;

TEST(CadTranslators, APartGoesThroughStepAndIges) {
  const ScratchFolder folder;
  folder.Store("part.step", kBoredCylinder);
  krSurfArray inches, metric;
  krCurvArray curves;
  std::vector<cadcam::krTPoint3d<double>> points{{1, 2, 3}};
  measures::krUnitsFactory::Units units = Metric;
  krSTEPTranslator::STEPRead(folder.Path("part.step"), inches, curves, points, units);
  EXPECT_EQ(units, Inch);
  krSTEPTranslator::STEPReadAndScale(folder.Path("part.step"), metric, curves, points, Metric);
  const auto getSize = [](const krSurfArray& surfaces) {
    const std::vector<cadcam::krControlPoint>& net = surfaces.GetInt().GetAt(0).GetNativeSurface().net;
    return Distance(kit::ToPoint(net.front()), kit::ToPoint(net.back()));
  };
  EXPECT_NEAR(getSize(metric), 25.4 * getSize(inches), 1e-6);

  krIGESTranslator::IGESWrite(folder.Path("part.igs"), metric, curves, points, Metric);
  krSurfArray read;
  krIGESTranslator::IGESRead(folder.Path("part.igs"), read, curves, points, &units);
  EXPECT_EQ(units, Metric);
  EXPECT_EQ(read.Size(), metric.Size());
}

TEST(CadTranslators, DrawingsGiveChains) {
  const std::wstring lines = L"0\nLINE\n10\n0\n20\n0\n11\n1\n21\n0\n0\nLINE\n10\n1\n20\n1\n11\n1\n21\n0\n";
  krCurvArray curves;
  krDXFTranslator::DXFRead(std::wistringstream(lines), curves);
  ASSERT_EQ(curves.Size(), 1);
  EXPECT_EQ(curves[0].Length(), 2);
  EXPECT_THROW(krDXFTranslator::DXFRead(L"missing.dxf", curves), misc::krException);
  EXPECT_EQ(curves.Size(), 1);
}

}  // namespace
