/*
 * Builds a straight cut along x on which the tool swings about x within 0.6 of travel, lets
 * LevelSharpTurns spread the swing and compares the result with an untouched twin. A swing of 5
 * degrees must come back unchanged, while one of 30 must end below 8 degrees within any stretch of
 * 1 and change nothing more than 4 away from x 50.
 */
#include "toolpathstrategies/multiblade/sharpturns.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// Along x, the tool turning by this angle evenly from 50 to 50.6.
krCut MakeCut(double degrees) {
  krCut cut;
  for (int i = 0; i <= 100; ++i) {
    const double x = i <= 40 ? 1.25 * i : i <= 46 ? 50 + 0.1 * (i - 40) : 50.6 + (i - 46);
    const double angle = degrees * mathdef::kDegToRad * std::clamp((x - 50) / 0.6, 0.0, 1.0);
    auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({x, 0, 0});
    position->SetHubDir({0, 0, 1});
    position->SetCutDir({1, 0, 0});
    position->SetTiltAround({1, 0, 0});
    position->SetToolDir({0, std::sin(angle), std::cos(angle)});
    cut.push_back(position);
  }
  return cut;
}

TEST(LevelSharpTurns, SpreadsThem) {
  constexpr double kSize = 100;
  for (const double degrees : {5, 30}) {
    // Built twice and not copied, as a copied cut would share its positions with the one being
    // changed.
    krCut before = MakeCut(degrees), cut = MakeCut(degrees);
    LevelSharpTurns(kSize, cut);
    double sharpest = 0;
    for (auto from = cut.begin(), to = from; to != cut.end(); ++to) {
      while ((*to)->GetSphereCenter().x - (*from)->GetSphereCenter().x > 0.01 * kSize) ++from;
      // Rounding can push the dot product just past 1, where acos gives no number.
      sharpest = std::max(sharpest, std::acos(std::min(1.0, (*from)->GetToolDir().Dot((*to)->GetToolDir()))));
    }
    EXPECT_LT(sharpest, 8 * mathdef::kDegToRad);
    for (auto old = before.begin(), now = cut.begin(); now != cut.end(); ++old, ++now) {
      const bool isFar = std::abs((*now)->GetSphereCenter().x - 50) > 4;
      if (degrees == 5 || isFar) {
        EXPECT_NEAR(cadcam::Distance((*old)->GetToolDir(), (*now)->GetToolDir()), 0, 1e-12);
      }
    }
  }
}

}  // namespace
