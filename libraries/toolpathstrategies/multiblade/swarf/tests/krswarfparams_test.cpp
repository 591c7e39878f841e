/*
 * Shows that a copied krSwarfParams can be changed without touching its source, while both point
 * to the same surface object, and that a move takes the list of surfaces away from its source.
 */
#include "toolpathstrategies/multiblade/swarf/krswarfparams.h"

#include <gtest/gtest.h>

namespace {

using Point = krSwarfParams::Point;

// A flat surface: the point (u, v, 0) comes first, then the unit directions along u and v.
// EvaluatePoint, which is not overridden here, has to give the first entry.
struct Plane : krSwarfSurfaceIf {
  std::vector<Point> Evaluate(const cadcam::krTPoint2d<double>& uv) const override {
    return {{uv.x, uv.y, 0}, {1, 0, 0}, {0, 1, 0}};
  }
};

TEST(krSwarfParams, CopiesShareTheSurfacesAndNothingElse) {
  krSwarfParams params;
  EXPECT_EQ(params.GetCutTolerance(), 0);
  EXPECT_FALSE(params.Get5axMachiningDirection());
  params.SetSurfaceArray({misc::MakeAutoPointer<Plane>()});
  params.SetBoundaryCreationLine({{1, 2, 3}, {4, 5, 6}});
  params.Set5axMachiningDirection(Point(0, 1, 0));
  params.SetLaser(true);

  krSwarfParams copy = params;
  copy.Set5axMachiningDirection({});
  copy.SetLaser(false);
  EXPECT_EQ(params.Get5axMachiningDirection(), Point(0, 1, 0));
  EXPECT_TRUE(params.GetLaser());
  EXPECT_EQ(copy.GetBoundaryCreationLine().GetEndPoint(), Point(4, 5, 6));
  EXPECT_EQ(copy.GetSurfaceArray().front().Get(), params.GetSurfaceArray().front().Get());
  EXPECT_EQ(copy.GetSurfaceArray().front()->EvaluatePoint({7, 8}), Point(7, 8, 0));

  const krSwarfParams moved = std::move(copy);
  EXPECT_EQ(moved.GetSurfaceArray().size(), 1);
  EXPECT_TRUE(copy.GetSurfaceArray().empty());
}

}  // namespace
