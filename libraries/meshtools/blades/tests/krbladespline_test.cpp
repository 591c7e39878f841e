/*
 * Builds ball paths over meshed model blades and checks them by brute force against the mesh and
 * the hub they came from. A Wheel supplies the curves and the mesh, a case may cut the mesh up or
 * add blades, and PrepareBladeMesh has to run before Build, which takes its result. The paths are
 * then asked for by spline index and v. Further tests hold a contact path against a given path
 * near the hub, write a built spline and read it back, and ask for paths before anything is built.
 */
#include "meshtools/blades/krbladespline.h"

#include <gtest/gtest.h>

#include <map>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "cadcam/spatial/closestpointontriangle.h"
#include "meshtools/silhouettes/tests/testwheel.h"

namespace meshtools {
namespace {

using test::Point;
using test::Wheel;
using Profile = cadcam::kr2dPolyLine<double>;
using RotConfSpace::krContour;

constexpr double kMillRadius = 3, kCutTolerance = 0.05;

// Samples the curve at 401 points of radius and height. Heights count from the origin of the
// cylindrical space, so that origin is taken off: with it at -500, a point at height 60 gets 560.
misc::krAutoPointer<Profile> GetProfile(const std::function<test::PlanePoint(double)>& curve,
                                        double originHeight = 0) {
  auto profile = misc::MakeAutoPointer<Profile>();
  for (int i = 0; i <= 400; ++i) profile->AddPoint(curve(i / 400.0) - test::PlanePoint(0, originHeight));
  return profile;
}

// Goes through all triangles, and the result has no sign: a centre inside the blade looks like one
// outside at the same distance.
double GetDistance(const krMeshPointer& mesh, const Point& place) {
  double nearest = 1e308;
  for (const auto& triangle : std::as_const(*mesh).GetTriangles()) {
    const auto& points = std::as_const(*mesh).GetPoints();
    const auto& v = triangle.vertices;
    const cadcam::krTriangleCorners corners{points[v[0]], points[v[1]], points[v[2]]};
    nearest = std::min(nearest, Distance(place, ClosestPointOnTriangle3d(corners, place)));
  }
  return nearest;
}

// Of a point from the hub, at its angle about the axis.
double GetDistance(const Profile& hub, const cadcam::krTCylCoordSpace<double>& space, const Point& place) {
  const auto at = space.ToCylindrical(place);
  double nearest = 1e308;
  // Measures to the points of the hub and not to the lines between them. On a straight hub of
  // length 60 they lie 0.15 apart, which at a distance of 3 adds less than 0.001.
  for (const test::PlanePoint& point : hub.GetPoints())
    nearest = std::min(nearest, Distance(point, {at.radius, at.height}));
  return nearest;
}

constexpr uint32_t kSteps = 160;  // along each side of the blade

// The triangles for which isWanted(column) holds, in patches of 40 columns that share no points and look
// anywhere.
krMeshPointer MakePatches(const krMeshPointer& blade, const std::function<bool(uint32_t)>& isWanted) {
  const auto& source = std::as_const(*blade);
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> known;  // by patch and point
  for (const auto& triangle : source.GetTriangles()) {
    // Relies on the blade's points being numbered row by row, with 2 * kSteps = 320 in a row. That
    // makes 8 patches, 0 to 7.
    const uint32_t column = triangle.vertices[0] % (2 * kSteps), patch = column / 40;
    if (!isWanted(column)) continue;
    auto& added = triangles.emplace_back();
    for (int i = 0; i < 3; ++i) {
      // The patch is part of the key, so a point on the border of two patches is added once for
      // each and they share none. The size before the push is the index that a new point gets.
      const auto [found, isNew] = known.try_emplace({patch, triangle.vertices[i]}, points.size());
      // Seams gape by a thousandth.
      if (isNew)
        points.push_back(source.GetPoints()[triangle.vertices[i]] + Point(0, 0, 0.001 * (patch % 2)));
      // Patches 1, 4 and 7 get their corners in reverse order and so face the other way.
      added.vertices[patch % 3 == 1 ? 2 - i : i] = found->second;
    }
  }
  return krMeshPointer(
      new cadcam::krTMesh<double>(std::move(points), std::move(triangles), source.GetUnits()));
}

// One blade to build and what to expect of it. The change gets the finished mesh and returns the
// one to use, by default the same; splines is the number of surfaces that have to come out.
struct Case {
  const char* name;
  Wheel wheel;
  std::function<krMeshPointer(const krMeshPointer&)> change = [](const krMeshPointer& mesh) { return mesh; };
  size_t splines = 1;
  double height = 0;  // of the axis' origin
  double radius = kMillRadius, tolerance = kCutTolerance;
};

std::vector<Case> GetCases() {
  Wheel straight;
  straight.hub = [](double s) { return test::PlanePoint(40, 60 * s); };
  straight.tips = [](double s) { return test::PlanePoint(80, 60 * s); };
  const auto makePatches = [](const krMeshPointer& mesh) {
    return MakePatches(mesh, [](uint32_t) { return true; });
  };
  // Without the round edges, which lie around the columns 0 and kSteps.
  const auto makeSides = [](const krMeshPointer& mesh) {
    return MakePatches(mesh, [](uint32_t column) {
      // Counts from the last edge, so both edges are treated alike. Columns 20 to 139 and 180 to
      // 299 stay, which leaves two sides without a connection and therefore two splines.
      const uint32_t toEdge = column % kSteps;
      return toEdge >= 20 && toEdge < kSteps - 20;
    });
  };
  // Three blades, the last one without its edge around column 0.
  const auto addBlades = [](const krMeshPointer& mesh) {
    // Appends to a copy, so that the mesh handed in stays as it is.
    const auto all = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*mesh);
    all->Append(*Wheel().MakeBlade(2.6, 30, kSteps));
    all->Append(*MakePatches(Wheel().MakeBlade(4.7, 30, kSteps),
                             [](uint32_t column) { return column >= 20 && column < 2 * kSteps - 20; }));
    return all;
  };
  Wheel thin = straight, bulged = straight;
  thin.twist = -0.08;
  thin.thickness = 3.2;
  bulged.hub = [](double s) { return test::PlanePoint(40 + 3.1 * std::sin(3 * s), 60 * s); };
  bulged.tips = [](double s) { return test::PlanePoint(78 - 13 * s, 60 * s); };
  bulged.twist = 0.62;
  bulged.thickness = 2.9;
  return {{"straight hub", straight},
          {"curved hub", {}},
          {"thin blade", thin},
          {"bulged hub", bulged, [](const krMeshPointer& mesh) { return mesh; }, 1, 0, 4.4, 0.025},
          {"far from the origin", {}, [](const krMeshPointer& mesh) { return mesh; }, 1, -500},
          {"patches", {}, makePatches},
          {"two sides", straight, makeSides, 2},
          {"an open blade beside closed ones", {}, addBlades, 3}};
}

TEST(BladeSpline, BallsFollowTheBladeDownToTheHub) {
  for (const Case& row : GetCases()) {
    SCOPED_TRACE(row.name);
    const Wheel& wheel = row.wheel;
    // The mesh stays in place when the origin moves. Space and profiles have to shift by the same
    // height, or hub and blade would no longer fit together.
    const cadcam::krTCylCoordSpace<double> space({0, 0, row.height}, {0, 0, 1});
    const auto hub = GetProfile(wheel.hub, row.height), shroud = GetProfile(wheel.tips, row.height);
    const krMeshPointer blade = krBladeSpline::PrepareBladeMesh(
        {row.change(wheel.MakeBlade(0.5, 30, kSteps))}, {krContour::FromPolyLine(*shroud)}, space, 0.1);
    krBladeSpline spline;
    spline.Build(blade, hub, shroud, space, row.radius, row.tolerance);
    ASSERT_EQ(spline.GetSplines().size(), row.splines);
    for (size_t i = 0; i < row.splines; ++i) {
      for (const double v : {0.0, 0.3, 0.7, 1.0}) {
        const auto path = spline.CalcToolCenterPath(i, v, krBladeSpline::MorphedOffset);
        EXPECT_GT(path.size(), 10u);
        double nearest = 1e308, farthest = 0, lowest = 1e308;
        for (const auto& point : path) {
          // Taken from the whole mesh, so a ball that runs into a neighbouring blade shows up as
          // well.
          const double distance = GetDistance(blade, point.center);
          farthest = std::max(farthest, distance);
          nearest = std::min(nearest, distance);
          lowest = std::min(lowest, GetDistance(*hub, space, point.center));
        }
        // The nearest centre shows whether the ball cuts into the blade, the farthest whether it
        // loses contact.
        EXPECT_NEAR(nearest, row.radius, row.tolerance);
        EXPECT_NEAR(farthest, row.radius, row.tolerance);
        EXPECT_GT(lowest, row.radius - row.tolerance);
        // On the lowest line the ball also has to touch the hub somewhere: with radius 3 and
        // tolerance 0.05 the smallest distance lies between 2.95 and 3.05. Higher up only the
        // lower limit holds.
        EXPECT_TRUE(v > 0 || lowest < row.radius + row.tolerance);
      }
    }
  }
}

TEST(BladeSpline, ContactPathsKeepAboveThatOfTheHub) {
  const Wheel wheel;
  const cadcam::krTCylCoordSpace<double> space({}, {0, 0, 1});
  const auto hub = GetProfile(wheel.hub), shroud = GetProfile(wheel.tips);
  krBladeSpline spline;
  const auto hubContour = krContour::FromPolyLine(*hub);
  spline.Build(krBladeSpline::PrepareBladeMesh({wheel.MakeBlade(0, 30, kSteps)},
                                               {krContour::FromPolyLine(*shroud)}, space, 0.1),
               hub, shroud, space, kMillRadius, kCutTolerance);
  // Around the blade, in the middle 5 above the hub, and at the edges below what the ball reaches.
  cadcam::kr3dPolyLine<double> hubPath;
  // The base surface goes on below the lowest line of the ball, which the given path needs at the
  // edges.
  const auto& surface = *spline.GetSplines()[0].lowSphTransSpline->GetBaseSpline();
  // Gives 0 at u = 0, 0.5 and 1, and 5 at u = 0.25 and 0.75.
  const auto getHeight = [](double u) {
    return 5 * std::sin(2 * std::numbers::pi * u) * std::sin(2 * std::numbers::pi * u);
  };
  for (int i = 0; i <= 500; ++i) {
    const double u = i / 500.0;
    // Climbs from the lower end in small steps until the wanted height is reached. This ends only
    // because the blade is higher than the 5 asked for.
    double v = 0;
    while (hubContour->GetSignedDistance(space, surface.EvaluatePoint(u, v)) < getHeight(u)) v += 0.0005;
    hubPath.AddPoint(surface.EvaluatePoint(u, v));
  }
  const auto path = FindLowestSphereContactPath(spline, 0, *hubContour, space, hubPath);
  const cadcam::kr3dDistCalcPolyLineOpt toHubPath(hubPath);
  size_t above = 0;
  ASSERT_GT(path.GetPoints().size(), 100u);
  for (const Point& point : path.GetPoints()) {
    const double height = hubContour->GetSignedDistance(space, point);
    const double given = hubContour->GetSignedDistance(space, toHubPath.Calculate(point).closest);
    EXPECT_GT(height, given - 0.1);
    // Counts the points that lie clearly higher than the given path. The limits after the loop ask
    // for more than 10 of these and more than 10 others, so a path that just copies the given one
    // fails, and so does one that ignores it.
    above += height > given + 0.5;
  }
  EXPECT_GT(above, 10u);
  EXPECT_LT(above, path.GetPoints().size() - 10);
}

TEST(BladeSpline, IsTheSameWhenItIsReadAgain) {
  const Wheel wheel;
  const cadcam::krTCylCoordSpace<double> space({}, {0, 0, 1});
  const auto hub = GetProfile(wheel.hub), shroud = GetProfile(wheel.tips);
  krBladeSpline spline, read;
  spline.Build(krBladeSpline::PrepareBladeMesh({wheel.MakeBlade(0.5, 30, kSteps)},
                                               {krContour::FromPolyLine(*shroud)}, space, 0.1),
               hub, shroud, space, kMillRadius, kCutTolerance);
  misc::krMemoryIOStream stream;
  spline.Serialize(stream);
  // Keeps the bytes for the shortened stream further down.
  const std::string whole(static_cast<const char*>(stream.GetHandle()), stream.GetSize());
  stream.SetReadPosition(0);
  read.Deserialize(stream);
  // Collects centres from both offsets and from the helix, so that the comparison covers the
  // different kinds of path.
  const auto getCentres = [](const krBladeSpline& from) {
    std::vector<Point> centres;
    for (const auto type : {krBladeSpline::MorphedOffset, krBladeSpline::ConstantOffset}) {
      for (const auto& point : from.CalcToolCenterPath(0, 0.3, type)) centres.push_back(point.center);
    }
    for (const auto& point : from.CalcHelicalToolCenterPath(0, 4, true, false))
      centres.push_back(point.center);
    return centres;
  };
  // Without this, two empty lists would pass as equal.
  EXPECT_GT(getCentres(spline).size(), 100u);
  EXPECT_EQ(getCentres(read), getCentres(spline));

  // One that ends early changes nothing.
  misc::krMemoryIOStream part;
  // One byte short, so reading fails only at the very end. For the old paths to survive that,
  // nothing may be taken over before everything has been read.
  part.Write(whole.data(), whole.size() - 1);
  part.SetReadPosition(0);
  EXPECT_THROW(read.Deserialize(part), misc::krException);
  EXPECT_EQ(getCentres(read), getCentres(spline));
}

TEST(BladeSpline, HasNoPathsBeforeItIsBuilt) {
  // Index 0 names no spline yet, and still the answer is an empty path and not an exception.
  EXPECT_TRUE(krBladeSpline().CalcToolCenterPath(0, 0.5, krBladeSpline::MorphedOffset).empty());
  EXPECT_TRUE(krBladeSpline().CalcHelicalToolCenterPath(0, 3, false, false).empty());
}

}  // namespace
}  // namespace meshtools
