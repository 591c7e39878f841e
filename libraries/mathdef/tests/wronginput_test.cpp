// What a host's own bugs hand in ends in an error, or in any answer at all.
#include <gtest/gtest.h>

#include <cmath>

#include "mathdef/fitsplinetointervals.h"
#include "mathdef/krbandsmoother.h"
#include "mathdef/krpointdistributor.h"
#include "mathdef/krpolynomial.h"
#include "misc/tests/wrongcalls.h"

namespace {

using namespace mathdef;
using namespace RotConfSpace;

TEST(WrongInput, EndsInAnAnswerOrAnError) {
  using Spline = krExactSpline<double, double>;
  // Both have eight entries, so their sizes match wherever they are used together; as parameters,
  // values are wrong by their order alone.
  const std::vector<double> up = {0, 1, 2, 3, 4, 5, 6, 7}, values = {4, 7, 5, 6, 0, 2, 3, 8};
  // The places ascend, but the last is infinitely far away, so no finite number of steps gets
  // there.
  const krBand band = {{0, 0, 1, 0}, {1, 0, 1, 0}, {HUGE_VAL, 0, 1, 0}};
  const cadcam::krPointDistributor::Spacing spacing[] = {{0, 1}};
  // The cases hold it by reference, so one may start with what another has left in it.
  Spline spline;
  ExpectErrorsOrAnswers({
      {"parameters and values swapped", [&] { spline.Build(values, up, 1e-3, kBuildThinOut); }, ""},
      {"a parameter that is no number",
       [&] {
         // NaN compares false with every number, so sorting by parameter has nothing to go by.
         for (const double t : {0.0, std::nan(""), -1.0}) spline.Insert(t, t);
         spline.RemoveRedundantSamples(up, values, 1);
       },
       ""},
      {"intervals upside down",
       [&] { FitSplineToIntervals(spline, up, std::vector<krValueInterval>(8, {2, 1}), 0); }, ""},
      {"intervals at parameters in any order",
       [&] {
         // Each interval is valid in itself, from x to x + 0.5. What is wrong is the order of the
         // parameters: 4, 7, 5 and so on.
         std::vector<krValueInterval> intervals;
         for (const double x : up) intervals.push_back({x, x + 0.5});
         FitSplineToIntervals(spline, values, intervals, kBuildThinOut);
       },
       ""},
      {"band without a spacing",
       [&] {
         // Without the infinite end, so that the spacing of 0 is the only thing wrong.
         krBand finite(band.begin(), band.end() - 1);
         DensifyBand(finite, 0);
       },
       "The spacing is too small"},
      {"band without an end",
       [&] {
         // A spacing of 1 would do for a finite band; here the infinite end is what makes it too
         // small.
         krBand copy = band;
         SmoothBandBothWays(copy, 1);
       },
       "The spacing is too small"},
      {"points to infinity",
       [&] { cadcam::krPointDistributor::DistributePointsScaled(0, HUGE_VAL, spacing); },
       "Distances are too small"},
      {"system with a short row", [] { SolveLinearSystem({{1, 2}, {3}}, std::vector<double>{1, 2}); },
       "Index Out of Range"},
  });
}

}  // namespace
