/*
 * Checks how a slice layout divides a cut into parts of the blade and numbers the positions along
 * them, and which layouts count as equal. Coordinates grow in the direction of travel, and each
 * part takes up one unit.
 */
#include "toolpathstrategies/multiblade/tilting/krslicelayout.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/blend/givenblades.h"

namespace {

using namespace RotConfSpace;

// A straight cut with positions 1 apart, at these places on the blade.
std::shared_ptr<krSlice> MakeSlice(const std::vector<double>& places, bool isCounterClockwise = true) {
  cadcam::kr3dPolyLine<double> curve;
  for (size_t i = 0; i < places.size(); ++i) curve.AddPoint({static_cast<double>(i), 0, 0});
  const auto slice = MakeBladeAlongCurve(curve, isCounterClockwise ? krSliceType::AllAroundCounterClockwise
                                                                   : krSliceType::AllAroundClockwise)
                         ->front();
  auto position = slice->front()->begin();
  for (const double place : places) (*position++)->SetBladePosition(place);
  return slice;
}

TEST(krSliceLayout, TellsWhereAPositionLies) {
  // A cut's ends are kept 0.1 off the whole numbers: five positions over a length of 4 lie at 0.1
  // + 0.8 * i / 4. From flank to edge, places 0.5 to 1 become 0.1 to 1, so 0.75 gives 0.55.
  // Clockwise cuts are taken as 3 - place, so 2.25 gives 0.55 too. Positions at -1 form a part of
  // their own and are spread by length.
  const struct {
    const char* name;
    std::vector<double> places;
    bool isCounterClockwise;
    std::vector<double> coordinates;
  } cases[] = {
      {"alone: by length", {0.2, 0.3, 0.4, 0.5, 0.9}, true, {0.1, 0.3, 0.5, 0.7, 0.9}},
      {"a point", {0.2}, true, {0.5}},
      {"from flank to edge to flank",
       {0.5, 0.75, 1.25, 1.5, 2.5, 2.75},
       true,
       {0.1, 0.55, 1.25, 1.5, 2.6, 2.9}},
      {"the other way round", {2.5, 2.25, 1.75, 1.5, 0.5, 0.25}, false, {0.1, 0.55, 1.25, 1.5, 2.6, 2.9}},
      {"beside the blade", {0.2, 0.4, -1, -1, -1, 1.5, 1.6}, true, {0.1, 0.9, 1.1, 1.5, 1.9, 2.1, 2.9}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto slice = MakeSlice(c.places, c.isCounterClockwise);
    const krSliceLayout layout(*slice, false);
    std::vector<double> coordinates;
    for (const auto& position : *slice->front())
      coordinates.push_back(layout.GetSliceCoordinate(*slice->front(), *position));
    ASSERT_EQ(coordinates.size(), c.coordinates.size());
    for (size_t i = 0; i < coordinates.size(); ++i) EXPECT_NEAR(coordinates[i], c.coordinates[i], 1e-12) << i;
  }
}

TEST(krSliceLayout, ComparesTheBladePartsOnly) {
  const auto make = [](const std::vector<double>& places, bool isCounterClockwise = true) {
    return krSliceLayout(*MakeSlice(places, isCounterClockwise), false);
  };
  const krSliceLayout open = make({0.2, 0.4, 1.5}), closed = make({0.2, 1.5, 2.5, 0.2});
  // Only the sequence of parts and the direction count: 0.9 and then 1.1 to 1.3 pass from part 0
  // to part 1 as open does, with another number of positions.
  EXPECT_TRUE(open.IsSameLayout(make({0.9, 1.1, 1.2, 1.3})));
  EXPECT_FALSE(open.IsSameLayout(make({0.9, 1.1, 2.3})));
  EXPECT_FALSE(open.IsSameLayout(make({0.2, 0.4, 1.5}, false)));
  EXPECT_TRUE(closed.IsSingle());
  EXPECT_TRUE(closed.IsSameLayout(make({1.2, 0.5, 1.2}, false)));
  EXPECT_THROW(krSliceLayout().GetSliceCoordinate(krCut(), krToolPosition()), misc::krException);
}

}  // namespace
