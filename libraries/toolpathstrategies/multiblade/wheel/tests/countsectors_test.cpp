/*
 * Checks how many equal sectors are found in sets of blades, by spoiling one blade, shortening
 * some or moving the axis. Count puts the surfaces into a tree and asks CountSectors for the
 * number; the last test asks HaveSectors about given numbers instead. Dents and offsets are chosen
 * as multiples of one tolerance, on both sides of it.
 */
#include "toolpathstrategies/multiblade/wheel/countsectors.h"

#include <gtest/gtest.h>

#include "meshtools/listtriangles.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using namespace RotConfSpace;
using test::Wheel;
using Point = Wheel::Point;

// The dents below are 4 times and a fifth of this, so changing it means changing them, too.
constexpr double kSectorTolerance = 0.0005;

meshtools::krMeshPointer Dent(const cadcam::krTMesh<double>& blade, double depth) {
  std::vector<Point> points(blade.GetPoints().begin(), blade.GetPoints().end());
  // Moves a single point along the axis and keeps the triangles, so the copy differs from the
  // blade just round that point.
  points[points.size() / 2].z += depth;
  return misc::MakeAutoPointer<cadcam::krTMesh<double>>(std::move(points), blade.GetTriangles(),
                                                        blade.GetUnits());
}

// A flat blade of few triangles, perhaps with a notch in its tip.
meshtools::krMeshPointer MakePlate(double angle, bool hasNotch) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto addPart = [&](double from, double to, double height) {
    const auto getPoint = [&](double radius, double z) {
      return Point(radius * std::cos(angle), radius * std::sin(angle), z);
    };
    triangles.AddTriangle(getPoint(from, 0), getPoint(to, 0), getPoint(to, height));
    triangles.AddTriangle(getPoint(from, 0), getPoint(to, height), getPoint(from, height));
  };
  // The notch is 5 deep between radius 45 and 55. Its corners still lie on a plain plate, and the
  // corners of a plain plate lie on the notched one. Comparing corners alone would thus find no
  // difference, though the plain tip at radius 50 is 5 away from the notched plate.
  if (hasNotch) {
    addPart(20, 45, 20);
    addPart(45, 55, 15);
    addPart(55, 80, 20);
  } else {
    addPart(20, 80, 20);
  }
  auto plate = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
  plate->Assign(triangles);
  return plate;
}

cadcam::krTriangleTree MakeTree(const meshtools::krMeshes& surfaces) {
  return cadcam::krTriangleTree(meshtools::ListTriangles(surfaces));
}

int Count(const meshtools::krMeshes& surfaces, const cadcam::krTCylCoordSpace<double>& space) {
  // CountSectors gets a pointer, so the tree needs a name and must last for the call.
  const cadcam::krTriangleTree tree = MakeTree(surfaces);
  return CountSectors({&tree}, space, kSectorTolerance);
}

TEST(CountSectors, FindsWhatRepeatsItself) {
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const Wheel wheel{.bladeCount = 6};
  const meshtools::krMeshes blades = wheel.MakeBlades();
  meshtools::krMeshes without = blades, dented = blades, rounded = blades;
  without.pop_back();
  dented[3] = Dent(*blades[3], 0.002);
  rounded[3] = Dent(*blades[3], 0.0001);
  const Wheel shorter{.bladeCount = 6, .to = 60};
  meshtools::krMeshes splitters, alone = blades;
  // Every other blade is short, so the pattern repeats after two blades: 3 sectors from 6 blades.
  for (int blade = 0; blade < 6; ++blade) splitters.push_back((blade % 2 ? shorter : wheel).MakeBlade(blade));
  // One short blade among long ones leaves just the full turn.
  alone[4] = shorter.MakeBlade(4);
  meshtools::krMeshes plates, notched;
  for (int blade = 0; blade < 6; ++blade) {
    const double angle = 2 * std::numbers::pi * blade / 6;
    plates.push_back(MakePlate(angle, false));
    notched.push_back(MakePlate(angle, blade == 1));
  }
  // The members are references. The two sets written in place below live as long as the array,
  // because it is initialised with braces.
  const struct {
    const char* name;
    const meshtools::krMeshes& surfaces;
    int count;
  } cases[] = {{"blades", blades, 6},         {"splitters", splitters, 3},
               {"a short blade", alone, 1},   {"a blade missing", without, 1},
               {"a dent", dented, 1},         {"less than the tolerance", rounded, 6},
               {"flat blades", plates, 6},    {"a notch where others have no corners", notched, 1},
               {"one blade", {blades[0]}, 1}, {"nothing", {}, 1}};
  for (const auto& c : cases) EXPECT_EQ(Count(c.surfaces, space), c.count) << c.name;
}

// The nearest blades hardly differ, those on the other side do.
TEST(CountSectors, WheelsOutOfTrueDontRepeatThemselves) {
  const meshtools::krMeshes blades = Wheel{.bladeCount = 24}.MakeBlades();
  // Moving the axis by e shifts a blade by 2e sin(angle / 2) against the one it is turned onto. At
  // 3 tolerances, neighbours 15 degrees apart differ by 0.78 of the tolerance and would pass,
  // opposite ones by 6. At 0.2 tolerances even opposite ones stay at 0.4.
  const auto count = [&](double offset) { return Count(blades, {{offset, 0, 0}, {0, 0, 1}}); };
  EXPECT_EQ(count(0.2 * kSectorTolerance), 24);
  EXPECT_EQ(count(3 * kSectorTolerance), 1);
}

// A hub repeats itself as often as it has facets, and in all parts of that number.
TEST(CountSectors, SurfacesMayHaveMoreSectorsThanIsAskedFor) {
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const cadcam::krTriangleTree blades = MakeTree(Wheel{.bladeCount = 12}.MakeBlades());
  for (const int count : {1, 3, 4, 6, 12})
    EXPECT_TRUE(HaveSectors({&blades}, space, count, kSectorTolerance));
  // With blades 30 degrees apart, a turn by a 5th, 8th or 24th of the circle is 2.4, 1.5 or 0.5
  // gaps, so blades land between blades.
  for (const int count : {5, 8, 24}) EXPECT_FALSE(HaveSectors({&blades}, space, count, kSectorTolerance));
}

}  // namespace
