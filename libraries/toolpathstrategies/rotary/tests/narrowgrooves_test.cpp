// Grooves into which a mill just fits, as files hold them.
#include "toolpathstrategies/rotary/narrowgrooves.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "toolpathstrategies/rotary/createoffsets.h"
#include "toolpathstrategies/rotary/pocketorder.h"
#include "toolpathstrategies/rotary/tests/bossedshaft.h"

namespace {

using kr::Rotary::CreateStockAndPartSlices;
using kr::Rotary::kTurn;
using kr::Rotary::StockAndPartSlices;

constexpr double kMill = 3;  // its radius

// The corner radius picks the kind of mill: 0 gives a flat end, and kMill leaves nothing flat at
// the tip, so that the bull mill has the shape of a ball. FindsHalfRoundGrooves relies on that.
C5AxisTool MakeGrooveMill(double corner) {
  constexpr auto kMetric = BossedShaft::kMetric;
  const cadcam::krTypedRevolvedTool::Dimensions size{kMetric,
                                                     2 * kMill,
                                                     20,
                                                     40,
                                                     cadcam::CreateCylindricalHolder(30, 40, kMetric),
                                                     cadcam::CreateCylindricalArbor(6, 10, kMetric)};
  return C5AxisTool(misc::MakeAutoPointer<cadcam::krBullMill>(size, corner));
}

// A shaft with a slot straight across it. As CAD programs mesh it, all corners of the slot's walls lie on the
// shaft's rim.
BossedShaft::Mesh MakeShaftWithFlat(double radius, double from, double to, double floor, double angle) {
  constexpr double kEnd = 60;
  constexpr int kSteps = 40;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // The floor's plane meets the rim at this angle to either side of the flat's middle, as radius *
  // cos(half) = floor. For a radius of 15 and a floor at 11 it is acos(11 / 15) = 0.748. A floor
  // farther out than the radius has no such angle.
  const double half = std::acos(floor / radius);
  const auto at = [=](double x, double turn) {
    return cadcam::krTPoint3d<double>(x, radius * std::cos(angle + turn), radius * std::sin(angle + turn));
  };
  const auto addFace = [&](double start, double end, double first, double last) {
    triangles.AddTriangle(at(start, first), at(end, first), at(end, last));
    triangles.AddTriangle(at(start, first), at(end, last), at(start, last));
  };
  // The whole floor is one flat quad between two edges on the rim. It comes as near to the axis as
  // floor only along its middle line, where the mesh has no corner.
  addFace(from, to, -half, half);
  for (int i = 0; i < kSteps; ++i) {
    const double first = half * (2.0 * i / kSteps - 1), last = half * (2.0 * (i + 1) / kSteps - 1);
    addFace(0, from, first, last);
    addFace(to, kEnd, first, last);
    // A fan from one corner of the floor fills the wall between the floor's edge and the rim. For
    // i = 0 first equals -half, so that triangle has no area.
    for (const double x : {from, to}) triangles.AddTriangle(at(x, -half), at(x, first), at(x, last));
    // The slot doesn't touch the rim from half round to kTurn - half, so these faces run the full
    // length of the shaft.
    const double rest = kTurn - 2 * half;
    addFace(0, kEnd, half + rest * i / kSteps, half + rest * (i + 1) / kSteps);
  }
  const auto shaft = misc::MakeAutoPointer<cadcam::krTMesh<double>>(BossedShaft::kMetric);
  shaft->Assign(triangles);
  return shaft;
}

// Flats for spanners are as wide as the mill, or hardly wider.
TEST(NarrowGrooveFinder, FindsSlotsAcrossAShaft) {
  constexpr double kRadius = 15, kFloor = 11, kStart = 20.17, kAngle = 0.3;
  for (const double corner : {0.0, 0.5, 1.0}) {
    for (const double play : {0.0, 0.001, 0.005, 0.02}) {
      const BossedShaft job;
      const C5AxisTool mill = MakeGrooveMill(corner);
      rotary::krRotaryConfig config = job.Read(mill);
      config.useStock = false;
      config.partMesh = MakeShaftWithFlat(kRadius, kStart, kStart + 2 * kMill + play, kFloor, kAngle);
      // The layers lie between the floor at 11 and the rim at 15, so both walls of the slot stand
      // above them.
      for (const StockAndPartSlices& slice :
           CreateStockAndPartSlices(config, {{0, 14}, {0, 13}, {0, 12}, {0, kFloor + 0.2}}, {})) {
        const double radius = slice.part.GetRadius();
        // IsInside takes the way round a layer as a length, hence the angle times the radius. The
        // slot's middle is half its width, kMill + play / 2, from kStart.
        const auto isFree = [&](double aside) {
          return slice.part.IsInside({kAngle * radius, kStart + kMill + play / 2 + aside});
        };
        EXPECT_TRUE(isFree(0)) << corner << " " << play << " " << radius;
        // Half of the widest play is 0.01, so a mill that is 0.5 off the middle would stand in a
        // wall.
        for (const double aside : {-0.5, 0.5}) EXPECT_FALSE(isFree(aside)) << corner << " " << radius;
      }
    }
  }
}

// On a flat that lies right on a layer a mill stands at hardly more than one angle. In a slot of its own
// width that is hardly more than a point, and yet the mill cuts a whole depth step there.
TEST(NarrowGrooveFinder, CutsSlotsAcrossAShaftDownToTheirFloors) {
  constexpr double kStart = 20.17, kAngle = 0.3;
  const struct {
    double corner, radius, floor;
  } cases[] = {{0, 15, 11}, {0, 7, 5}, {0.5, 15, 11}, {0.5, 7, 5}};
  for (const auto& [corner, radius, floor] : cases) {
    for (const double play : {0.0, 0.01, 0.02}) {
      const BossedShaft job;
      const C5AxisTool mill = MakeGrooveMill(corner);
      rotary::krRotaryConfig config = job.Read(mill);
      config.useStock = false;
      config.partMesh = MakeShaftWithFlat(radius, kStart, kStart + 2 * kMill + play, floor, kAngle);
      const auto slices = CreateStockAndPartSlices(config, {{0, floor + 1}, {0, floor}}, {});
      int pockets = 0;
      // Only the layer on the floor is split. Room for the mill's axis is as thin there as the
      // slivers that SplitIntoPockets leaves out, so it has to get through this step as well.
      for (const StockAndPartSlices& pocket :
           kr::Rotary::SplitIntoPockets({slices.back()}, config.cutTolerance, config.stepOver)) {
        // The unwrapped loops hold angles, so the point is at kAngle itself and not at a length as
        // for IsInside.
        const auto area = kr::Rotary::BuildOutlineTree(pocket.part.GetUnwrappedLoops());
        pockets += kr::Rotary::Geometry::IsPointInLoop({kAngle, kStart + kMill + play / 2}, area,
                                                       kr::Rotary::Geometry::kNoWidth);
      }
      // Zero means that the slot was missed or dropped as a sliver, and more than one that pockets
      // overlap.
      EXPECT_EQ(pockets, 1) << corner << " " << radius << " " << play;
    }
  }
}

// As round as the ball itself. Most are no deeper than they are round: no upright wall stands above the
// floor. Facets may use up nearly all of the tolerance.
TEST(NarrowGrooveFinder, FindsHalfRoundGrooves) {
  constexpr double kFloor = 10, kMiddle = 30.17, kLength = 60;
  const C5AxisTool ball = MakeGrooveMill(kMill);
  const struct {
    double depth, wall;  // in radii
    int facets;
  } cases[] = {{1, 0, 28}, {1, 0, 20}, {1, 1, 20}, {0.8, 0, 28}, {0.5, 0, 28}, {0.25, 0, 28}};
  for (const auto& [depth, wall, facets] : cases) {
    // The arc reaches depth * kMill above the floor at this angle from its lowest point. A depth
    // of 1 gives a full half circle; 0.25 gives acos(0.75) = 0.723, so the groove is 0.75 deep and
    // its edges are 1.98 from the middle. Upright walls need a depth of 1, as only then does the
    // arc end right below them.
    const double top = kFloor + (depth + wall) * kMill, half = std::acos(1 - depth);
    cadcam::kr2dPolyLine<double> profile{{0, top}};
    if (wall > 0) profile.AddPoint(kMiddle - kMill, top);
    for (int i = 0; i <= facets; ++i) {
      // The corners lie on the arc, so the facets between them stand inside it: with 20 on a half
      // circle by 3 * (1 - cos(pi / 40)) = 0.009, and with 28 by 0.005.
      const double angle = half * (2.0 * i / facets - 1);
      profile.AddPoint(kMiddle + kMill * std::sin(angle), kFloor + kMill * (1 - std::cos(angle)));
    }
    if (wall > 0) profile.AddPoint(kMiddle + kMill, top);
    profile.AddPoint(kLength, top);
    const BossedShaft job;
    rotary::krRotaryConfig config = job.Read(ball);
    config.useStock = false;
    config.partMesh = shaft::Revolve(profile, 0.01);
    // The shallowest groove has its rim at 10.75, so even the upper layer still lies within it.
    for (const StockAndPartSlices& slice : CreateStockAndPartSlices(config, {{0, 10.5}, {0, kFloor}}, {})) {
      const double radius = slice.part.GetRadius();
      for (double angle = 0.1; angle < 6; angle += 0.37)
        EXPECT_TRUE(slice.part.IsInside({angle * radius, kMiddle}))
            << depth << " " << facets << " " << radius;
    }
  }
}

// A slot that goes some way round a shaft, as a mill of its width leaves it, with a round end at either side.
BossedShaft::Mesh MakeShaftWithSlotRoundIt(double floor, double middle, double from, double to) {
  constexpr double kTop = 14, kLength = 60;
  constexpr int kSteps = 120;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // Here out runs along the direction of the angle and aside runs square to it. A point with an
  // aside is therefore hypot(out, aside) from the axis, which is more than out.
  const auto at = [=](double x, double angle, double out, double aside = 0) {
    return cadcam::krTPoint3d<double>(middle + x, out * std::cos(angle) - aside * std::sin(angle),
                                      out * std::sin(angle) + aside * std::cos(angle));
  };
  const auto addFace = [&](const auto& a, const auto& b, const auto& c, const auto& d) {
    triangles.AddTriangle(a, b, c);
    triangles.AddTriangle(a, c, d);
  };
  // Round the shaft at a distance from its axis.
  const auto addSurface = [&](double low, double high, double out, double start, double end) {
    for (int i = 0; i < kSteps; ++i) {
      const double first = start + (end - start) * i / kSteps,
                   last = start + (end - start) * (i + 1) / kSteps;
      addFace(at(low, first, out), at(high, first, out), at(high, last, out), at(low, last, out));
    }
  };
  // The radius of an end takes up asin(3 / 14) = 0.216 of the way round at kTop. The outer surface
  // between the two ends keeps that far from their centres at from and to.
  const double half = std::asin(kMill / kTop);
  // The floor goes all round and along the whole shaft. Outside the slot it is hidden below the
  // outer surface.
  addSurface(-middle, kLength - middle, floor, 0, kTurn);
  addSurface(-middle, -kMill, kTop, 0, kTurn);
  addSurface(kMill, kLength - middle, kTop, 0, kTurn);
  // This is the long way round, from behind the slot's end to its start one turn later. Without
  // kTurn it would run back through the slot.
  addSurface(-kMill, kMill, kTop, to + half, from + kTurn - half);
  for (int i = 0; i < kSteps; ++i) {
    const double first = from + (to - from) * i / kSteps, last = from + (to - from) * (i + 1) / kSteps;
    for (const double side : {-kMill, kMill})
      addFace(at(side, first, floor), at(side, last, floor), at(side, last, kTop), at(side, first, kTop));
  }
  constexpr int kFacets = 39;  // of an end, which leave the mill hardly less room than the tolerance
  // At to the half circle bulges forward. Turned by pi its sine is negative, so at from it bulges
  // backward, away from the slot.
  for (const auto& [angle, turned] : {std::pair(to, 0.0), {from, mathdef::kPi}}) {
    for (int i = 0; i < kFacets; ++i) {
      const auto onEnd = [&, angle = angle, turned = turned](int step, double out) {
        const double turn = turned + mathdef::kPi * step / kFacets;
        return at(kMill * std::cos(turn), angle, out, kMill * std::sin(turn));
      };
      // The ends start 1 below the floor, since points beside the centre lie farther out: at a
      // floor of 10 the outermost would be hypot(10, 3) = 10.44 from the axis and leave a gap.
      // From 9 it is hypot(9, 3) = 9.49, below the floor.
      addFace(onEnd(i, floor - 1), onEnd(i + 1, floor - 1), onEnd(i + 1, kTop), onEnd(i, kTop));
    }
  }
  const auto shaft = misc::MakeAutoPointer<cadcam::krTMesh<double>>(BossedShaft::kMetric);
  shaft->Assign(triangles);
  return shaft;
}

// Bayonets, stops and oil grooves end on their way round the shaft.
TEST(NarrowGrooveFinder, CutsSlotsThatEndOnTheirWayRoundOnAllLayers) {
  constexpr double kFloor = 10, kMiddle = 20.17, kFrom = 0.4, kTo = kFrom + kTurn / 3;
  for (const double corner : {0.0, 0.5, 1.0, kMill}) {
    const BossedShaft job;
    const C5AxisTool mill = MakeGrooveMill(corner);
    rotary::krRotaryConfig config = job.Read(mill);
    config.useStock = false;
    config.partMesh = MakeShaftWithSlotRoundIt(kFloor, kMiddle, kFrom, kTo);
    for (const StockAndPartSlices& slice :
         CreateStockAndPartSlices(config, {{0, 13}, {0, 12}, {0, 11}, {0, kFloor}}, {})) {
      const double radius = slice.part.GetRadius();
      // The round ends have their centres at kFrom and kTo, so the mill's axis may go just as far
      // as these.
      for (double angle = kFrom + 0.01; angle < kTo; angle += 0.05)
        EXPECT_TRUE(slice.part.IsInside({angle * radius, kMiddle}))
            << corner << " " << radius << " " << angle;
      // On layer 13 a ball reaches only sqrt(9 - 4) = 2.24 aside at the height of the top, so it
      // can go about 0.76 past kTo. An angle of 0.1 is 1.3 there, which is too far for it too.
      EXPECT_FALSE(slice.part.IsInside({(kTo + 0.1) * radius, kMiddle})) << corner << " " << radius;
    }
  }
}

// Rays between those that stand there anyway are for grooves that run along them.
TEST(NarrowGrooveFinder, LeavesOutWhatLeadsAcrossTheRays) {
  constexpr double kFloor = 10, kTop = 14, kPlay = 0.05;
  // The slope is the way along the axis for each unit of way round at kFloor. With 0 both walls
  // are square to the axis.
  for (const double slope : {0.0, 0.3}) {
    cadcam::krTriangleCollector<double> triangles(1e-9);
    for (int degrees = 0; degrees < 300; degrees += 2) {
      for (const double side : {0.0, 2 * kMill + kPlay}) {
        const auto at = [=](int turned, double radius) {
          const double angle = turned * mathdef::kDegToRad;
          return cadcam::krTPoint3d<double>(20 + side + slope * kFloor * angle, radius * std::cos(angle),
                                            radius * std::sin(angle));
        };
        triangles.AddTriangle(at(degrees, kFloor), at(degrees + 2, kFloor), at(degrees + 2, kTop));
        triangles.AddTriangle(at(degrees, kFloor), at(degrees + 2, kTop), at(degrees, kTop));
      }
    }
    cadcam::krTMesh<double> walls(BossedShaft::kMetric);
    walls.Assign(triangles);
    // Only the two walls are in the mesh, without a floor. They reach from 10 to 14, so the layer
    // at 11 passes through both.
    const auto grooves =
        rotary::NarrowGrooveFinder(
            walls, {.axis = {{}, {1, 0, 0}}, .flatRadius = kMill, .mostPlay = 0.6, .tolerance = 0.01})
            .Find(kFloor + 1);
    ASSERT_EQ(grooves.size(), slope == 0 ? 1 : 0);
    // No groove is expected on the slope, so there is none to look at.
    if (slope > 0) continue;
    // From low to high is half of the play, around its middle. The axis fits from 23 to 23.05
    // here, so the groove goes from 23.0125 to 23.0375.
    EXPECT_NEAR(2 * (grooves[0].high - grooves[0].low), kPlay, 1e-9);
    EXPECT_NEAR((grooves[0].low + grooves[0].high) / 2, 20 + kMill + kPlay / 2, 1e-9);
  }
}

using Places = std::vector<cadcam::krTPoint2d<double>>;

// The middle and the play of each place between a turned part's walls that the mill just fits, from many
// points of its profile.
Places FindNarrowPlaces(const cadcam::kr2dPolyLine<double>& profile, const rotary::GrooveSettings& mill,
                        double distance) {
  constexpr int kSteps = 200;
  const double sine = std::sin(mill.coneAngle), cosine = std::cos(mill.coneAngle);
  std::vector<std::pair<double, double>> blocked;
  for (size_t i = 1; i < profile.GetPoints().size(); ++i) {
    for (int k = 0; k <= kSteps; ++k) {
      const auto p = profile.GetPoints()[i - 1] +
                     (profile.GetPoints()[i] - profile.GetPoints()[i - 1]) * (1.0 * k / kSteps);
      // This turns the point into the layer's own directions: along it, and how high above it.
      // Without a cone angle these are p.x and p.y - distance.
      const double along = p.x * cosine + p.y * sine, height = p.y * cosine - p.x * sine - distance;
      if (height <= 0) continue;
      // The mill is narrower within its corner. With a flat radius of 2, a corner of 1 and a
      // height of 0.4, below is 0.6 and the reach is 2 + 0.8 = 2.8. Above the corner below is 0,
      // and the reach is the full 3.
      const double below = std::max(0.0, mill.cornerRadius - height);
      const double reach = mill.flatRadius + std::sqrt(mill.cornerRadius * mill.cornerRadius - below * below);
      blocked.emplace_back(along - reach, along + reach);
    }
  }
  // Sorted by their starts, the blocked stretches can be joined in one pass. At least one point
  // must lie above the layer, or front() has nothing to return.
  std::ranges::sort(blocked);
  Places places;
  double end = blocked.front().second;
  for (const auto& [from, to] : blocked) {
    // Walls at 10 and 16.1 block 7 to 13 and 13.1 to 19.1 for a reach of 3, so a play of 0.1 is
    // left around 13.05. Wider gaps than mostPlay are no narrow places. The middle is turned back
    // to a place on the axis, while y holds the play.
    if (from > end && from - end <= mill.mostPlay)
      places.emplace_back((from + end) / 2 * cosine - distance * sine, from - end);
    // A stretch that starts later may end sooner, so the farthest end so far counts.
    end = std::max(end, to);
  }
  return places;
}

// Valleys that get wider, and a groove with upright walls.
TEST(NarrowGrooveFinder, FindsWhereAMillFitsBetweenAllPointsOfAProfile) {
  cadcam::kr2dPolyLine<double> profile;
  // The wave swings between 7 and 17 and slows down along the shaft. The points after it make a
  // groove from 60 to 66.1, which leaves a play of 0.1.
  for (double x = 0; x < 60; x += 0.2) profile.AddPoint(x, 12 + 5 * std::cos(x * (1 - x / 150)));
  for (const auto& [x, y] : {std::pair{60.0, 17.0}, {60, 7}, {66.1, 7}, {66.1, 17}, {70, 17}})
    profile.AddPoint(x, y);
  const BossedShaft::Mesh part = shaft::Revolve(profile, 0.01);
  size_t count = 0;
  for (const double coneAngle : {0.0, 0.05}) {
    for (const double corner : {0.0, 1.0, kMill}) {
      // Flat and corner add up to kMill, so the mill is equally wide for each corner.
      const rotary::GrooveSettings settings{.axis = {{}, {1, 0, 0}},
                                            .coneAngle = coneAngle,
                                            .flatRadius = kMill - corner,
                                            .cornerRadius = corner,
                                            .mostPlay = 0.6};
      const rotary::NarrowGrooveFinder finder(*part, settings);
      for (double distance = 9; distance < 12; distance += 0.23) {
        const Places expected = FindNarrowPlaces(profile, settings, distance);
        const auto grooves = finder.Find(distance);
        // The loop below reads both lists by the same index, so the test must stop here if their
        // sizes differ.
        ASSERT_EQ(grooves.size(), expected.size()) << coneAngle << " " << corner << " " << distance;
        for (size_t i = 0; i < grooves.size(); ++i) {
          EXPECT_NEAR((grooves[i].low + grooves[i].high) / 2, expected[i].x, 2e-3);
          // The expected play is measured along the layer and the groove along the axis, hence the
          // cosine.
          EXPECT_NEAR(2 * (grooves[i].high - grooves[i].low), expected[i].y * std::cos(coneAngle), 2e-3);
        }
        count += grooves.size();
      }
    }
  }
  // There are 2 * 3 * 14 = 84 searches. Without this check the test would also pass if neither
  // side found a groove.
  EXPECT_GT(count, 50);
}

}  // namespace
