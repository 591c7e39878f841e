// The walk through two trees of triangles; see krshape.h.
#pragma once

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/krtriangletree.h"
#include "mathdef/krmatrix.h"

namespace dt {

// How far a box with a placement is from another at least: the way across the gaps along the edges of one of
// them. The widest gap alone would let flat faces that face each other look equally near everywhere.
class krBoxDistance {
 public:
  using Box = cadcam::kr3dBoundingBox<double>;
  using Point = cadcam::krTPoint3d<double>;
  using Matrix = cadcam::krMatrix<double, 4, 4>;

  // Column i of the matrix is the direction in which the placed box's own axis i points. The
  // distances hold for a placement that turns and shifts; the columns must have length 1 and be
  // perpendicular.
  explicit krBoxDistance(const Matrix& placement) : placement_(placement) {
    for (int i = 0; i < 3; ++i) axes_[i] = Point(placement(0, i), placement(1, i), placement(2, i));
  }

  // Measures the gaps once along the axes of the fixed box and once along those of the placed one.
  // Both results are lower bounds, so the larger one is too.
  double operator()(const Box& placed, const Box& box) const {
    const Point half = (placed.max - placed.min) * 0.5, otherHalf = (box.max - box.min) * 0.5;
    const Point middle = ((placed.min + placed.max) * 0.5).Transform(placement_);
    const Point between = middle - (box.min + box.max) * 0.5;
    Point gap, otherGap;
    for (int i = 0; i < 3; ++i) {
      // Half the width of the turned box along axis i. A box with halves of 1, turned by 45
      // degrees about z, reaches 0.707 + 0.707 = 1.414 along x.
      const double reach =
          std::abs(axes_[0][i]) * half.x + std::abs(axes_[1][i]) * half.y + std::abs(axes_[2][i]) * half.z;
      const double otherReach = std::abs(axes_[i].x) * otherHalf.x + std::abs(axes_[i].y) * otherHalf.y +
                                std::abs(axes_[i].z) * otherHalf.z;
      // Overlap along an axis counts as 0, not as a negative gap. Without a turn, middles (5, 6,
      // 0) apart and halves of 1 leave gaps of 3, 4 and 0, thus a distance of 5.
      otherGap[i] = std::max(0.0, std::abs(between[i]) - reach - otherHalf[i]);
      gap[i] = std::max(0.0, std::abs(between.Dot(axes_[i])) - half[i] - otherReach);
    }
    return std::sqrt(std::max(gap.SquaredLength(), otherGap.SquaredLength()));
  }

 private:
  Matrix placement_;
  Point axes_[3];
};

inline cadcam::kr3dBoundingBox<double> GetTriangleBox(const cadcam::krTriangleCorners& triangle) {
  cadcam::kr3dBoundingBox<double> box;
  for (const auto* corner : {&triangle.p0, &triangle.p1, &triangle.p2}) box.Extend(*corner);
  return box;
}

// Visits pairs of pieces from both trees, with those of a already moved by the placement. The
// visitor gets a reference to a buffer that the next piece overwrites, so it must copy what it
// wants to keep.
template <class Limit, class Visitor>
void VisitNearTriangles(const cadcam::krTriangleTree& a, const cadcam::krMatrix<double, 4, 4>& placement,
                        const cadcam::krTriangleTree& b, const Limit& limit, const Visitor& visit) {
  using cadcam::krTriangleCorners;
  // Each triangle comes with several others in a row.
  const krTriangleCorners* last = nullptr;
  krTriangleCorners placed;
  cadcam::kr3dBoundingBox<double> box;
  a.VisitNearestPairs(b, krBoxDistance(placement), limit,
                      [&](uint32_t number, const krTriangleCorners& piece, uint32_t otherNumber,
                          const krTriangleCorners& otherPiece) {
                        // The address tells pieces apart, as the tree hands out references to its
                        // own stored triangles. Placing and boxing are then done once for each run
                        // of the same piece.
                        if (last != &piece) {
                          last = &piece;
                          placed = piece;
                          for (auto* p : {&placed.p0, &placed.p1, &placed.p2}) p->Transform(placement);
                          box = GetTriangleBox(placed);
                        }
                        const auto otherBox = GetTriangleBox(otherPiece);
                        for (int i = 0; i < 3; ++i) {
                          // Negative where the boxes overlap on this axis. A gap on a single axis
                          // is already a lower bound for the distance, so with a limit of 2 a gap
                          // of 3 along x rules the pair out.
                          const double gap =
                              std::max(box.min[i] - otherBox.max[i], otherBox.min[i] - box.max[i]);
                          // Asks for the limit anew each time, since a visit may have lowered it.
                          // A comparison with NaN fails and leaves the pair out.
                          if (!(gap <= limit())) return;
                        }
                        visit(number, placed, otherNumber, otherPiece);
                      });
}

}  // namespace dt
