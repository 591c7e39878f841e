// What a host's own bugs hand in ends in an error, or in any answer at all.
#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/mesh/tests/testmeshes.h"
#include "meshtools/blades/convertcutstosplines.h"
#include "meshtools/krmeshfunctions.h"
#include "meshtools/refinemeshaboutaxis.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "meshtools/revolved/mergebycontourdistance.h"
#include "meshtools/revolved/smoothcontour.h"
#include "meshtools/silhouettes/findoutlinecorners.h"
#include "misc/tests/wrongcalls.h"

namespace {

using namespace RotConfSpace;
using Point = cadcam::krTPoint3d<double>;
using Line = cadcam::kr2dPolyLine<double>;

// The lambdas hold the locals by reference and assign nan only to data they build themselves, so
// the cases share good, bad, infinite and torus without changing them.
TEST(WrongInput, EndsInAnAnswerOrAnError) {
  const double nan = std::nan("");
  // The two lines have equally many points and differ only in the last x, so where both go into
  // one call that number is the only thing wrong.
  const Line good{{1, 0}, {2, 1}, {3, 1}, {5, 2}}, bad{{1, 0}, {2, 1}, {3, 1}, {nan, 2}};
  // The infinite x stands in the second point, between finite ones, so looking at the ends of the
  // line alone wouldn't find it.
  const Line infinite{{1, 0}, {HUGE_VAL, 1}, {3, 1}, {5, 2}};
  const auto torus = misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(20, 10));
  const char* const kInfinite = "infinity points";
  // Three layers through a round blade; one number in them isn't any.
  const auto convert = [&](const auto& getNumber) {
    using Result = meshtools::krRotarySliceNoToolResult;
    // Built anew on each call, so that a nan written for one case can't reach the next.
    Result cuts;
    for (int i = 0; i < 3; ++i) {
      Result::Layer& layer = cuts.Layers.emplace_back();
      layer.OffsetBlendValue = i;
      layer.Cuts.emplace_back().Type = Result::CutType::ClosedOutside;
      // The angles run from 0 to 5.9, short of a full turn of about 6.28, so the last point
      // doesn't repeat the first.
      for (int j = 0; j < 60; ++j) {
        // A unit vector across x: added to the centre it gives the position, and it is also passed
        // on by itself as the last value of the point. Dividing y by 20 nearly gives the angle
        // about the z axis at x = 20: y = 1 gives 0.05, while the exact angle is 0.04996.
        const Point out(0, std::cos(0.1 * j), std::sin(0.1 * j));
        layer.Cuts[0].Points.push_back({Point(20 + i, 0, 0) + out, out.y / 20, out.z, out});
      }
    }
    // The middle layer is the one spoiled, so it has a sound neighbour on either side. The
    // assignment needs a reference, which is why the lambdas below spell out double& as their
    // result; a plain auto would return a copy.
    getNumber(cuts.Layers[1]) = nan;
    meshtools::ConvertCutsToSplines(cuts, {.tolerance = 0.01});
  };
  ExpectErrorsOrAnswers({
      {"an axis that is no number",
       [&] { meshtools::RefineMeshAboutAxis(*torus, {nan, nan, nan}, {}, 0.01); }, "zero length"},
      {"an axis through no point",
       [&] { meshtools::RefineMeshAboutAxis(*torus, {0, 0, 1}, {nan, 0, 0}, 0.01); }, "not finite"},
      {"range of a contour", [&] { FindParameterRangeInBox(*krContour::FromPolyLine(bad), 4, -1, 5, 0.01); },
       kInfinite},
      {"range of a point",
       [] { FindParameterRangeInBox(*krContour::FromPoints({{1, 0}}), 0.4, -1, 5, 0.01); }, ""},
      {"samples of a contour", [&] { ResampleContour(*krContour::FromPolyLine(infinite), 0.01, 0.1); },
       kInfinite},
      {"morphed lines", [&] { krContourUtilities::MorphPolyLines(good, bad, 0.5); }, kInfinite},
      {"merged paths",
       [&] {
         // Two finite points come first, so the path has one proper segment before the one that
         // ends in nan.
         const cadcam::kr3dPolyLine<double> path(std::vector<Point>{{0, 0, 0}, {1, 0, 0}, {nan, 0, 0}});
         meshtools::MergeByContourDistance(*krContour::FromPolyLine(good), {{}, {0, 0, 1}}, path, path);
       },
       kInfinite},
      {"corners at every step of 0", [&] { FindOutlineCorners(good.GetPoints(), 0, 0.1, 0.3); },
       "step is too small"},
      {"corners at infinity", [&] { FindOutlineCorners(infinite.GetPoints(), 0.01, 0.1, 0.3); },
       "step is too small"},
      {"offset without a tolerance",
       [&] {
         krMeshFunctions::Mesh result;
         krMeshFunctions::CreateOffset(1, 1e-12, torus, result);
       },
       "The tolerance is too small"},
      {"cuts without points",
       [] {
         meshtools::krRotarySliceNoToolResult cuts;
         // Three layers with one cut each, as in convert, but resize leaves every cut with its
         // default values, so only the points are lacking.
         cuts.Layers.resize(3);
         for (auto& layer : cuts.Layers) layer.Cuts.resize(1);
         meshtools::ConvertCutsToSplines(cuts, {});
       },
       "A cut has no points"},
      {"cuts at no angle", [&] { convert([](auto& layer) -> double& { return layer.Cuts[0].Points[0].u; }); },
       kInfinite},
      {"cuts at no height",
       [&] { convert([](auto& layer) -> double& { return layer.Cuts[0].Points[0].v; }); }, kInfinite},
      {"cuts of a layer without a value",
       [&] { convert([](auto& layer) -> double& { return layer.OffsetBlendValue; }); }, kInfinite},
  });
}

}  // namespace
