/*
 * Runs the rail creator on a closed loop whose angle and t follow from a simple formula, so the
 * expected sides and places can be worked out by hand. The angle is above 1 on the right of the
 * blade and below 1 on the left. Both ways round are tested, since the rail must come out the same
 * for them, while the references of helical paths depend on the way.
 */
#include "toolpathstrategies/multiblade/rails/krrailcreator.h"

#include <gtest/gtest.h>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using test::Channel;

// Round a blade from t = 20 to 80.
std::shared_ptr<krBlade> MakeBlade(const Channel& channel, bool isClockwise) {
  auto loop = std::make_shared<krCut>();
  for (int i = 0; i <= 400; ++i) {
    // The remainder makes the last position repeat the first one exactly, which the sine of a full
    // turn would miss by a rounding error. The loop starts at t = 50 on the right; from there t
    // rises when counterclockwise and falls when clockwise.
    const double a = 2 * mathdef::kPi * (i % 400) / 400 * (isClockwise ? -1 : 1);
    loop->push_back(channel.MakePosition(1 + 0.1 * std::cos(a), 50 + 30 * std::sin(a)));
  }
  loop->SetClosed(true);
  auto slice = std::make_shared<krSlice>();
  slice->SetType(isClockwise ? krSliceType::AllAroundClockwise : krSliceType::AllAroundCounterClockwise);
  slice->push_back(loop);
  auto blade = std::make_shared<krBlade>();
  blade->push_back(slice);
  blade->SetSysPtTVals({25, 76, 74, 24});
  return blade;
}

TEST(krRailCreator, PlacesGoRoundTheBlade) {
  const Channel channel;
  for (const bool isClockwise : {false, true}) {
    for (const bool usesSystemPoints : {false, true}) {
      const auto blade = MakeBlade(channel, isClockwise);
      krRailCreator::Options options;
      options.toolRadius = 1;
      options.margin = 5;
      options.blendValue = 0.3;
      options.usesSystemPoints = usesSystemPoints;
      krRailCreator(options).CreateRail(*blade);
      const krTiltLinesData& rail = *blade->GetTiltRail();
      // Without system points the places lie one margin inside the blade's ends: 20 + 5 = 25 and
      // 80 - 5 = 75.
      const double ts[] = {25, usesSystemPoints ? 76.0 : 75.0, usesSystemPoints ? 74.0 : 75.0,
                           usesSystemPoints ? 24.0 : 25.0};
      for (int k = 0; k < 4; ++k) {
        const double u = (k < 2 ? rail.tuRight : rail.tuLeft).Evaluate(ts[k]);
        // Places 0 and 1 are on the right, where u is at least 1, places 2 and 3 on the left below
        // it.
        EXPECT_EQ(u < 1, k >= 2);
        EXPECT_NEAR(rail.uToK.Evaluate(u), k, 1e-9);
        EXPECT_NEAR((k < 2 ? rail.utRight : rail.utLeft).Evaluate(u), ts[k], 1e-6);
      }
      // The steps 0.05, 0.15 and so on pass by u = 1, where the flanks meet, and by the ends 0 and
      // 2. In between, the maps have to undo one another.
      for (double u = 0.05; u < 2; u += 0.1) {
        EXPECT_NEAR(rail.kToU.Evaluate(rail.uToK.Evaluate(u)), u, 1e-9);
        const double t = (u < 1 ? rail.utLeft : rail.utRight).Evaluate(u);
        EXPECT_NEAR((u < 1 ? rail.tuLeft : rail.tuRight).Evaluate(t), u, 1e-6);
      }
      EXPECT_EQ(rail.railPositions.GetTiltInfoLeft().size(), 1000u);
      EXPECT_EQ(rail.railPositions.GetTiltInfoRight()[7].first.second, 0.3);
    }
  }
}

TEST(krRailCreator, HelicalPathsChangeLayersOnOneSide) {
  const Channel channel;
  using Spiral = krRailCreator::Options::Spiral;
  for (const bool isClockwise : {false, true}) {
    for (const Spiral spiral : {Spiral::FromLeadingEdge, Spiral::FromTrailingEdge}) {
      const auto blade = MakeBlade(channel, isClockwise);
      krRailCreator::Options options;
      options.toolRadius = 1;
      options.margin = 5;
      options.spiral = spiral;
      krRailCreator(options).CreateRail(*blade);
      // Seen along the cut, the last reference comes before the middle one, and that before the first.
      const auto& cut = *blade->front()->front();
      const auto find = [&](const krToolPosition::Point& point) {
        // The references have to be exact copies of centers in the cut; with none equal there
        // would be nothing to dereference.
        return *std::find_if(cut.begin(), cut.end(),
                             [&](const auto& p) { return p->GetSphereCenter() == point; });
      };
      const auto end = find(blade->endReference), middle = find(blade->middleReference),
                 start = find(blade->startReference);
      const double way = start->GetT() - end->GetT();
      EXPECT_GT(std::abs(way), 30);
      // From the leading edge the start lies at the lower t, so t falls along the cut from the
      // last reference to the first.
      EXPECT_EQ(way < 0, spiral == Spiral::FromLeadingEdge);
      EXPECT_NEAR(middle->GetT(), 50, 2);
      const bool isRight = middle->GetAngleAroundPart() > 1;
      // A clockwise loop has its falling t on the right, the other loop on the left. With rising
      // t, from the trailing edge, the sides are exchanged.
      EXPECT_EQ(isRight, isClockwise == (spiral == Spiral::FromLeadingEdge));
    }
  }
}

TEST(krRailCreator, RefusesBladesWithoutPositions) {
  krBlade blade;
  EXPECT_THROW(krRailCreator({}).CreateRail(blade), misc::krException);
  // The refusal must leave the blade as it was, without a half-made rail.
  EXPECT_FALSE(blade.GetTiltRail());
}

}  // namespace
