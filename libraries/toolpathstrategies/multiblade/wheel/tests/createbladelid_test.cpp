/*
 * Checks that CreateBladeLids closes the open tip and a cut trailing end of a blade, and adds
 * nothing where the blade is closed already. The silhouette of the blade gives the profiles of its
 * sides, and each request names the side to close and the opposite one. Lids are judged by points
 * along the blade's middle, which have to be near them, and by their own points, which may not
 * stick out. The last test gives a profile under a blade's foot that must not get a lid.
 */
#include "toolpathstrategies/multiblade/wheel/createbladelid.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "meshtools/silhouettes/partitionbladesilhouette.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using RotConfSpace::krContour;
using RotConfSpace::test::Wheel;
using Point = Wheel::Point;

constexpr double kLidTolerance = 0.01;

// The blade without its round trailing end, which a blunt one lacks that was turned with the wheel.
meshtools::krMeshPointer CutEnd(const Wheel& wheel) {
  // The grid isn't closed round the blade, and it stops one place after the second side begins its
  // round end, which leaves the trailing end open from the foot to the tip. The rows go from -0.1,
  // below the hub, to 1.
  return meshtools::test::MakeGrid(
      21, 2 * Wheel::kAlong + Wheel::kRound + 1, false,
      [&](uint32_t i, uint32_t j) { return wheel.GetPlace(0, static_cast<int>(j), -0.1 + 1.1 * i / 20); });
}

TEST(CreateBladeLid, ClosesWhatIsOpen) {
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  for (const Wheel& wheel : {Wheel{}, Wheel{.thickness = 6, .twist = -0.5}, Wheel{.twist = 0},
                             Wheel{.thickness = 6, .twist = 0}, Wheel{.thickness = 9, .twist = 0}}) {
    const auto hub = krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90));
    for (const bool hasEnd : {true, false}) {
      // The ends of twisted blades would have to be turned, too.
      if (!hasEnd && wheel.twist != 0) continue;
      SCOPED_TRACE(testing::Message() << wheel.thickness << " thick, turns by " << wheel.twist
                                      << (hasEnd ? "" : ", without trailing end"));
      const meshtools::krMeshPointer blade = hasEnd ? wheel.MakeBlade(0) : CutEnd(wheel);
      const auto silhouette =
          RotConfSpace::PartitionBladeSilhouette({0, 0, 0}, {0, 0, 1}, {blade}, *hub, 1e-12);
      // Both edges are needed as contours, since each is the opposite side of the other when an
      // end is closed.
      const auto trail = krContour::FromPolyLine(silhouette.trailingEdge),
                 lead = krContour::FromPolyLine(silhouette.leadingEdge);
      const auto close = [&](const meshtools::krMeshes& meshes, const krContour& side,
                             const krContour& other) {
        const auto lids = RotConfSpace::CreateBladeLids(meshtools::SplitMeshesIntoPatches(meshes), space,
                                                        {{side, other}}, kLidTolerance);
        // Without a lid this returns a mesh without triangles, so the checks below can count
        // triangles and go through points without asking first. Of several lids, the first is
        // taken.
        return lids.empty() ? misc::MakeAutoPointer<cadcam::krTMesh<double>>(blade->GetUnits())
                            : lids.front();
      };
      const auto tip = close({blade}, *silhouette.topContour, *hub);
      const auto end = close({blade}, *trail, *lead);

      // Along the middle of the tip, and up the middle of the end.
      const distTool::krDistToolMeshPoint toTip({{0, tip.Get()}});
      // Leaves out one degree at both ends, where the tip is rounded or cut. For a blade 6 thick,
      // the lid may pass the middle at less than 0.6.
      for (double degrees = wheel.from + 1; degrees < wheel.to - 1; ++degrees)
        EXPECT_LT(toTip.GetDistance(wheel.GetMiddle(0, degrees, 1)), 0.1 * wheel.thickness) << degrees;
      if (!hasEnd) {
        const distTool::krDistToolMeshPoint toEnd({{0, end.Get()}});
        for (const double height : {0.1, 0.5, 0.9})
          EXPECT_LT(toEnd.GetDistance(wheel.GetMiddle(0, wheel.from, height)), 0.1 * wheel.thickness)
              << height;
      }
      // Nothing sticks out of the blade.
      for (const auto& lid : {tip, end}) {
        for (const Point& point : std::as_const(*lid).GetPoints()) {
          double nearest = 1e9;
          for (double degrees = wheel.from; degrees <= wheel.to; degrees += 0.2) {
            // Heights from -0.1 to 1 in steps of 0.1, which is the range that the blade with the
            // cut end covers.
            for (int i = -2; i <= 20; i += 2)
              nearest = std::min(nearest, Distance(point, wheel.GetMiddle(0, degrees, i / 20.0)));
          }
          // Half the thickness reaches from the middle to the side; the rest allows for the gaps
          // between the sampled places. For a thickness of 6 the limit is 3.3.
          EXPECT_LT(nearest, 0.55 * wheel.thickness);
        }
      }

      // There is a lid at the trailing end exactly if that end was cut off.
      EXPECT_EQ(end->GetNumberOfTriangles() == 0, hasEnd);
      // With the sides swapped, the leading end is asked for, which is round in both kinds of
      // blade and needs no lid.
      EXPECT_EQ(close({blade}, *lead, *trail)->GetNumberOfTriangles(), 0);
      // The tip's lid is now among the surfaces, so closing the same side once more must add
      // nothing.
      EXPECT_EQ(close({blade, tip}, *silhouette.topContour, *hub)->GetNumberOfTriangles(), 0);
      // Blades whose fillets meet can't be told apart.
      EXPECT_EQ(close(wheel.MakeBlades(), *silhouette.topContour, *hub)->GetNumberOfTriangles(), 0);
    }
  }
}

// A ball that kept off a lid there would be pushed into the side of the disc.
TEST(CreateBladeLid, FeetOverTheRimAreNoEnds) {
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const Wheel wheel = {.thickness = 6, .fillet = 4};
  // This profile runs inwards from 105 to 93 at a height of -0.5 and stands for the side to close,
  // with the blade's edge at 85 degrees as the opposite one.
  const auto foot = krContour::FromPoints({{105, -0.5}, {93, -0.5}});
  const auto lead = krContour::FromPoints({Wheel::GetHub(85), Wheel::GetTip(85)});
  EXPECT_TRUE(RotConfSpace::CreateBladeLids(meshtools::SplitMeshesIntoPatches({wheel.MakeBlade(0)}), space,
                                            {{*foot, *lead}}, kLidTolerance)
                  .empty());
}

}  // namespace
