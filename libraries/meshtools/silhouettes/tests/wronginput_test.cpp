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

TEST(WrongInput, EndsInAnAnswerOrAnError) {
  const double nan = std::nan("");
  const Line good{{1, 0}, {2, 1}, {3, 1}, {5, 2}}, bad{{1, 0}, {2, 1}, {3, 1}, {nan, 2}};
  const Line infinite{{1, 0}, {HUGE_VAL, 1}, {3, 1}, {5, 2}};
  const auto torus = misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(20, 10));
  const char* const kInfinite = "infinity points";
  ExpectErrorsOrAnswers({
      {"an axis that is no number",
       [&] {
         meshtools::RefineMeshAboutAxis(*torus, {nan, nan, nan}, {}, 0.01);
       },
       "zero length"},
      {"an axis through no point",
       [&] {
         meshtools::RefineMeshAboutAxis(*torus, {0, 0, 1}, {nan, 0, 0}, 0.01);
       },
       "not finite"},
      {"range of a contour", [&] { FindParameterRangeInBox(*krContour::FromPolyLine(bad), 4, -1, 5, 0.01); },
       kInfinite},
      {"range of a point",
       [] {
         FindParameterRangeInBox(*krContour::FromPoints({{1, 0}}), 0.4, -1, 5, 0.01);
       },
       ""},
      {"samples of a contour", [&] { ResampleContour(*krContour::FromPolyLine(infinite), 0.01, 0.1); },
       kInfinite},
      {"morphed lines", [&] { krContourUtilities::MorphPolyLines(good, bad, 0.5); }, kInfinite},
      {"merged paths",
       [&] {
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
         cuts.Layers.resize(3);
         for (auto& layer : cuts.Layers) layer.Cuts.resize(1);
         meshtools::ConvertCutsToSplines(cuts, {});
       },
       "A cut has no points"},
  });
}

}  // namespace
