/*
 * Checks that EvenOutSectors gives a wheel equal sectors where they differ by less than a
 * tolerance, and otherwise keeps its meshes. Generated blades go through MeshOtherwise first, so
 * that CountSectors finds one sector; once evened out, they must give the expected number.
 * Distances between the meshes before and after then show that the surfaces hardly moved. The last
 * test guards against small differences that add up on the way round the wheel.
 */
#include "toolpathstrategies/multiblade/wheel/evensectors.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "meshtools/listtriangles.h"
#include "meshtools/numbermeshes.h"
#include "toolpathstrategies/multiblade/cuts/tests/meshotherwise.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "toolpathstrategies/multiblade/wheel/countsectors.h"

namespace {

using namespace RotConfSpace;
using meshtools::krMeshes;
using test::Wheel;

constexpr double kTolerance = 0.01;
const cadcam::krTCylCoordSpace<double> kSpace({0, 0, 0}, {0, 0, 1});

int CountEqualSectors(const krMeshes& surfaces) {
  const cadcam::krTriangleTree tree(meshtools::ListTriangles(surfaces));
  // 0.0005 is far finer than the 0.0023 handed to MeshOtherwise below, so blades that merely look
  // alike don't count as equal.
  return CountSectors({&tree}, kSpace, 0.05 * kTolerance);
}

// Goes from the points of one side to the surface of the other, so a part that is missing in the
// first goes unnoticed. The first test therefore asks both ways.
double GetLargestDistance(const krMeshes& from, const krMeshes& to) {
  const distTool::krDistToolMeshPoint calculator(meshtools::NumberMeshes(to));
  double largest = 0;
  for (const auto& mesh : from) {
    for (const auto& point : std::as_const(*mesh).GetPoints())
      largest = std::max(largest, calculator.GetDistance(point));
  }
  return largest;
}

krMeshes MakeBlades(const Wheel& wheel, const Wheel& last, Wheel::Part part = Wheel::Part::All) {
  krMeshes blades;
  for (int blade = 0; blade < wheel.bladeCount; ++blade)
    blades.push_back((blade + 1 < wheel.bladeCount ? wheel : last).MakeBlade(blade, part));
  return blades;
}

// Needs at least one mesh, as the result takes its units from the first.
krMeshes Join(const krMeshes& meshes) {
  cadcam::krTriangleCollector<double> all(1e-9);
  for (const auto& [a, b, c] : meshtools::ListTriangles(meshes)) all.AddTriangle(a, b, c);
  const krMeshes joined = {misc::MakeAutoPointer<cadcam::krTMesh<double>>(meshes[0]->GetUnits())};
  joined[0]->Assign(all);
  return joined;
}

TEST(EvenOutSectors, MakesBladesEqualThatWereMeshedDifferently) {
  const Wheel wheel{.bladeCount = 6, .fillet = 3}, splitter{.bladeCount = 6, .to = 60, .fillet = 3};
  krMeshes splitters;
  // The odd blades end at 60, so a sector holds one of either kind: six blades make three sectors.
  for (int blade = 0; blade < 6; ++blade)
    splitters.push_back((blade % 2 ? splitter : wheel).MakeBlade(blade));
  const krMeshes blades = wheel.MakeBlades();
  const struct {
    const char* name;
    krMeshes blades, fillets;
    int count;
  } cases[] = {{"blades", blades, {}, 6},
               {"splitters", splitters, {}, 3},
               {"in one mesh", Join(blades), {}, 6},
               {"fillets apart", MakeBlades(wheel, wheel, Wheel::Part::Flank),
                MakeBlades(wheel, wheel, Wheel::Part::Fillet), 6}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    krMeshes given = c.blades, givenFillets = c.fillets;
    test::MeshOtherwise(given, 0.23 * kTolerance);
    test::MeshOtherwise(givenFillets, 0.23 * kTolerance);
    EXPECT_EQ(CountEqualSectors(given), 1);
    // The copies share their meshes with the given lists, so the distances below mean something as
    // long as EvenOutSectors puts new meshes in their place.
    krMeshes evened = given, fillets = givenFillets;
    EvenOutSectors({&evened, &fillets}, kSpace, kTolerance);
    EXPECT_EQ(CountEqualSectors(evened), c.count);
    EXPECT_LT(GetLargestDistance(evened, given), kTolerance);
    EXPECT_LT(GetLargestDistance(given, evened), kTolerance);
    EXPECT_EQ(fillets.size(), givenFillets.size());
    if (fillets.empty()) continue;
    EXPECT_EQ(CountEqualSectors(fillets), c.count);
    EXPECT_LT(GetLargestDistance(fillets, givenFillets), kTolerance);
  }
}

TEST(EvenOutSectors, LeavesOthersAsTheyAre) {
  const Wheel wheel{.bladeCount = 6};
  const auto replaceLast = [&](const Wheel& last) { return MakeBlades(wheel, last); };
  // The thicker blade has 0.04 more, or 0.02 on either flank: twice the tolerance.
  const struct {
    const char* name;
    krMeshes surfaces;
  } cases[] = {{"a thicker blade", replaceLast({.bladeCount = 6, .thickness = 2.4 + 4 * kTolerance})},
               {"a short blade", replaceLast({.bladeCount = 6, .to = 80})},
               {"one that hangs together all round", {Wheel::MakeHub()}},
               {"one blade", {wheel.MakeBlade(0)}}};
  for (const auto& [name, surfaces] : cases) {
    krMeshes given = surfaces;
    test::MeshOtherwise(given, 0.23 * kTolerance);
    krMeshes evened = given;
    EvenOutSectors({&evened}, kSpace, kTolerance);
    // Compares addresses, not shapes: the very same meshes must still be there.
    EXPECT_TRUE(std::ranges::equal(evened, given, [](const auto& a, const auto& b) {
      return a.Get() == b.Get();
    })) << name;
  }
}

// On an oval wheel neighbours hardly differ, nor do blades that face each other, but others do.
TEST(EvenOutSectors, SmallStepsDontAddUp) {
  krMeshes given;
  for (int blade = 0; blade < 12; ++blade) {
    // Blades 0 and 3 have 0.007 and -0.007 on each flank, 0.014 apart and so beyond the tolerance,
    // while neighbours differ by 0.007 at most.
    const double more = 0.7 * kTolerance * std::cos(4 * std::numbers::pi * blade / 12);
    given.push_back(Wheel{.bladeCount = 12, .thickness = 2.4 + 2 * more}.MakeBlade(blade));
  }
  test::MeshOtherwise(given, 0.05 * kTolerance);
  krMeshes evened = given;
  EvenOutSectors({&evened}, kSpace, kTolerance);
  EXPECT_LE(GetLargestDistance(evened, given), kTolerance);
}

}  // namespace
