/*
 * Checks which cuts of a slice are erased for lying behind the surface that their positions belong
 * to. Five cuts are set against a wall and a floor, and those left afterwards are compared by
 * pointer, in order, with the ones expected.
 */
#include "toolpathstrategies/multiblade/tool/krbehindmaterialchecker.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Point = krToolPosition::Point;

TEST(krEraseCutsBehindMaterial, KeepsCutsInFrontOfTheSurface) {
  // A wall at y = 0 that faces larger y, and a floor at x = 10 that faces away from the axis.
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // The order of the corners decides which way a triangle faces: here (0, 0, 100) x (20, 0, 0)
  // points to larger y. The wall is added first and so is triangle 0, the floor is 1.
  triangles.AddTriangle({10, 0, 0}, {10, 0, 100}, {30, 0, 0});
  triangles.AddTriangle({10, -5, 0}, {10, 5, 0}, {10, 0, 100});
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
  mesh->Assign(triangles);
  const auto space =
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0));
  const auto checker = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, Channel::kBallRadius);
  checker->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector<cc::CollOptMesh::Mesh>{mesh}),
                   0);

  const Channel channel;
  std::vector<double> ts;
  for (int i = 0; i < 30; ++i) ts.push_back(i);
  auto slice = std::make_shared<krSlice>();
  for (const double angle : {0.1, -0.1, -0.1, -0.1}) {
    slice->push_back(channel.MakeCut([&](double) { return angle; }, ts));
    for (const auto& position : *slice->back()) {
      // The size already counts the cut just added. The second cut is behind its wall, the third
      // belongs to the floor, and the fourth is given no triangle.
      if (slice->size() < 3) position->SetSphereTriangle(0);
      if (slice->size() == 3) position->SetSphereTriangle(1);
    }
  }
  slice->push_back(std::make_shared<krCut>());
  // Taken before erasing, as the list shares the cuts. The second and the empty last one have to
  // go.
  const auto kept = {*slice->begin(), *std::next(slice->begin(), 2), *std::next(slice->begin(), 3)};
  krEraseCutsBehindMaterial erase(krBehindMaterialChecker(checker, space, false));
  erase(*slice);
  EXPECT_TRUE(std::equal(slice->begin(), slice->end(), kept.begin(), kept.end()));
}

}  // namespace
