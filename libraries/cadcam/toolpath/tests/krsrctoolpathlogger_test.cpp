/*
 * Compares the command text that krSrcToolpathLogger writes for each layer with text put together
 * by hand. One logger gets moves with something to draw, the other just moves that add nothing,
 * for which a dummy entry appears instead. The closing lines are written when a logger is
 * destroyed.
 */
#include "cadcam/toolpath/krsrctoolpathlogger.h"

#include <gtest/gtest.h>

#include <sstream>

namespace cadcam {
namespace {

using Layer = krSrcToolpathLogger::Layer;

TEST(krSrcToolpathLogger, DrawsEachLayer) {
  const krCNCMove plain({1, 2, 3}, {0, 0, 1}, 0, false, 0, 0);
  const kr5axMove touching(plain, {4, 5, 6}, {0, 2, 0}, 0, true);
  const kr5axMove free(plain, {}, {}, 0, false);
  const kr3axMove threeAxis;
  const kr6axMove sixAxis;
  const std::wstring tool = L"1.000000000000,2.000000000000,3.000000000000\n";
  // An axis starts at the tool point plus 1.5 times the orientation, 3 + 1.5 = 4.5, and runs down
  // to the point.
  const std::wstring above = L"1.000000000000,2.000000000000,4.500000000000\n";
  const std::wstring contact = L"4.000000000000,5.000000000000,6.000000000000\n";
  // The normal keeps its own length of 2, so the line starts at 5 + 1.5 * 2 = 8.
  const std::wstring beside = L"4.000000000000,8.000000000000,6.000000000000\n";
  const std::wstring head = L"_enter\n_Arrowhead\n_Sellast\n";
  const std::wstring dummy = L"0.00,0.00,0.00\n0.01,0.01,0.01\n";
  const std::wstring axis = L"_Polyline\n" + above + tool + head + L"_enter\n";
  const struct {
    Layer layer;
    std::wstring entries, none;
  } cases[] = {
      {Layer::ToolPoints, tool + tool + tool, dummy},
      {Layer::ToolAxes, axis + axis + axis, L"_Polyline\n" + dummy + head},
      {Layer::ContactPoints, contact, dummy},
      {Layer::ContactNormals, L"_Polyline\n" + beside + contact + head + L"_enter\n",
       L"_Polyline\n" + dummy + head},
  };
  for (const auto& [layer, entries, none] : cases) {
    std::wostringstream all, nothing;
    {
      // The inner block ends the loggers' lives before the streams are compared; without it the
      // ending would still be missing.
      krSrcToolpathLogger logger(all, layer), empty(nothing, layer);
      for (const krCNCMove* move :
           {&plain, static_cast<const krCNCMove*>(&touching), static_cast<const krCNCMove*>(&free)}) {
        logger.Write(*move);
      }
      for (const krCNCMove* move :
           {static_cast<const krCNCMove*>(&threeAxis), static_cast<const krCNCMove*>(&sixAxis)}) {
        logger.Write(*move);
        empty.Write(*move);
      }
    }
    const std::wstring end = L"_enter\n" + std::wstring(32, L'\n');
    EXPECT_EQ(all.str(), entries + end) << static_cast<int>(layer);
    EXPECT_EQ(nothing.str(), none + end) << static_cast<int>(layer);
  }
}

}  // namespace
}  // namespace cadcam
