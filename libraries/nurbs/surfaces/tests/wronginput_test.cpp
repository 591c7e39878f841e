// What a host's own bugs hand in ends in an error, or in any answer at all.
#include <gtest/gtest.h>

#include <cmath>

#include "misc/tests/wrongcalls.h"
#include "nurbs/surfaces/krsurfacebuilder.h"

namespace {

// A polyline along x. Squares of 1e300 are infinite.
krCurve MakeZigzag(double height) {
  std::vector<cadcam::krTPoint3d<double>> points;
  std::vector<double> knots{0};
  for (int i = 0; i < 50; ++i) {
    points.emplace_back(i, i % 2 * height, 0);
    knots.push_back(i);
  }
  knots.push_back(49);
  return krCurve(points, std::vector<double>(50, 1), 1, knots);
}

TEST(WrongInput, EndsInAnAnswerOrAnError) {
  ExpectErrorsOrAnswers({
      {"patch beside a curve to infinity",
       [] {
         const krCurve line = MakeZigzag(0);
         krSurfaceBuilder::CreateBilinearCoonsPatch(line, MakeZigzag(1e300), line, line);
       },
       "Cannot build native curve"},
      {"length of a curve that is no number",
       [] {
         kit::Curve curve = *MakeZigzag(1).GetInt().GetCurve();
         for (cadcam::krControlPoint& p : curve.points) p.y = NAN;
         kit::GetLength(curve);
       },
       ""},
  });
}

}  // namespace
