#include "toolpathstrategies/multiblade/tool/kruntouchedhub.h"

#include <gtest/gtest.h>

#include "mathdef/krangles.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

constexpr double kRadius = 8, kSpacing = 5;

// A cut along x on a flat hub. Over the stretch the mill leans aside, and stands on its rim.
double MeasureBesideStretch(double length, double degrees) {
  const auto makeStop = [](double x, double angle) {
    const auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({x, 0, kRadius});
    position->SetHubDir({0, 0, 1});
    const Point axis(0, std::sin(angle), std::cos(angle));
    const double drop = kRadius * (1 - std::sin(angle)) / std::cos(angle);
    return krToolStop{position, {position->GetSphereCenter() - axis * drop, axis, {1, 0, 0}}};
  };
  std::vector<krToolStop> stops;
  for (double x = 0; x <= 10 * kRadius; x += 0.5)
    stops.push_back(makeStop(x, x < length ? degrees * mathdef::kDegToRad : 0));
  krUntouchedHub hub(kRadius, 0, {});
  hub.AllowSpacing(kSpacing);
  hub.AddCut(stops);
  return hub.MeasureWorst();
}

// What a disc that leans by 45 degrees leaves below its ball's middle is 0.29 radii deep: on a short stretch
// that's worse than a little more than allowed on a long one.
TEST(krUntouchedHub, DeepPlacesCountMoreThanLongOnes) {
  EXPECT_EQ(MeasureBesideStretch(4 * kRadius, 0), 0);
  const double limit = 1.5 * kSpacing * kSpacing / (8 * kRadius) + 0.03 * kRadius;
  const double left = kRadius * (1 + std::sqrt(0.5) - std::sqrt(2));
  // At its end the upright disc comes near.
  const double whole = 3 * kRadius - left, ramp = (left * left - limit * limit) / 2;
  EXPECT_NEAR(MeasureBesideStretch(4 * kRadius, 45), (whole * left + ramp) / limit, 0.03 * whole);
  EXPECT_GT(MeasureBesideStretch(2.5 * kRadius, 45), MeasureBesideStretch(3 * kRadius, 15));
}

}  // namespace
