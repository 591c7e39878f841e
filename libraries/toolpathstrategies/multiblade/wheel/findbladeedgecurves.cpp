/*
 * Picks out of the borders between smooth blade regions those pieces that follow the silhouette's
 * trailing or leading edge. FindBladeEdgeCurves lays both edges into one distance calculator, cuts
 * each border at its corners and keeps a piece if it stays close to the edges and runs in their
 * direction. Distances are measured in radius and height, so a piece's turn about the axis plays
 * no part in them; directions are compared in space.
 */
#include "toolpathstrategies/multiblade/wheel/findbladeedgecurves.h"

#include <algorithm>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"
#include "meshtools/silhouettes/findoutlinecorners.h"
#include "meshtools/splitintosmoothregions.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Points = std::vector<Point>;
using Space = cadcam::krTCylCoordSpace<double>;

// Both edges of the silhouette, in the plane z = 0.
class SilhouetteEdges {
 public:
  explicit SilhouetteEdges(const krBladeSilhouette& silhouette) {
    for (const auto* edge : {&silhouette.trailingEdge, &silhouette.leadingEdge}) {
      const auto& points = edge->GetPoints();
      for (size_t i = 1; i < points.size(); ++i) {
        // The lines are stored in the order in which the calculator gets them, as GetNearestLine
        // uses the calculator's segment number as an index into lines_.
        lines_.emplace_back(Point(points[i - 1].x, points[i - 1].y, 0), Point(points[i].x, points[i].y, 0));
        calculator_.AddLine(lines_.back());
      }
    }
    calculator_.Init();
  }

  bool IsEmpty() const { return lines_.empty(); }
  double GetDistance(const cadcam::krTCylPoint<double>& p) const { return Find(p).distance; }
  const cadcam::kr3dLine<double>& GetNearestLine(const cadcam::krTCylPoint<double>& p) const {
    return lines_[Find(p).segment];
  }

 private:
  cadcam::kr3dDistCalcPolyLineOpt::Result Find(const cadcam::krTCylPoint<double>& p) const {
    return calculator_.Calculate({p.radius, p.height, 0});
  }

  std::vector<cadcam::kr3dLine<double>> lines_;
  cadcam::kr3dDistCalcPolyLineOpt calculator_;
};

// The closed line from corner to corner.
std::vector<Points> SplitAtCorners(const Points& line) {
  double length = 0;
  for (size_t i = 1; i < line.size(); ++i) length += (line[i] - line[i - 1]).Length();
  const std::set<size_t> found = FindOutlineCorners(line, 0.001 * length, 0, 30 * mathdef::kDegToRad);
  std::vector<size_t> corners(found.begin(), found.end());
  if (corners.empty()) corners.push_back(0);
  std::vector<Points> pieces;
  for (size_t i = 0; i < corners.size(); ++i) {
    const size_t begin = corners[i], last = line.size() - 1;
    // The last point repeats the first, so indices wrap at last. With five points and corners 1
    // and 3 the pieces are 1, 2, 3 and 3, 0, 1; without a corner the whole line is one piece from
    // 0 round to 0.
    const size_t end = i + 1 < corners.size() ? corners[i + 1] : corners[0] + last;
    Points& piece = pieces.emplace_back();
    for (size_t k = begin; k <= end; ++k) piece.push_back(line[k % last]);
  }
  return pieces;
}

double GetLargestDistance(const Space& space, const SilhouetteEdges& edges, const Points& piece) {
  double largest = 0;
  for (size_t i = 0; i + 1 < piece.size(); ++i) {
    largest = std::max(largest, edges.GetDistance(space.ToCylindrical(piece[i])));
  }
  return largest;
}

// Between the piece, without its turn about the axis, and the edges next to it. In radians.
double GetMeanAngle(const Space& space, const SilhouetteEdges& edges, const Points& piece) {
  double sum = 0, total = 0;
  for (size_t i = 1; i < piece.size(); ++i) {
    const Point way = piece[i] - piece[i - 1];
    const double length = way.Length();
    if (length == 0) continue;
    const cadcam::krTCylPoint<double> middle = space.ToCylindrical((piece[i] + piece[i - 1]) * 0.5);
    const cadcam::kr3dLine<double>& line = edges.GetNearestLine(middle);
    const auto toSpace = [&](const Point& p) { return space.ToCartesian({p.x, p.y, middle.angle}); };
    const Point edge = (toSpace(line.GetEndPoint()) - toSpace(line.GetStartPoint())).Normalized();
    const Point around = space.GetTangentDirection(middle.angle);
    // The part round the axis is taken out, as the silhouette can't show it. A segment that runs
    // just round the axis has nothing left: it adds its length but no cosine, and so counts as 90
    // degrees off.
    const Point along = way / length - around * around.Dot(way / length);
    total += length;
    if (along.SquaredLength() > 0) sum += std::abs(edge.Dot(along.Normalized())) * length;
  }
  // This is the angle of the mean cosine, weighted by length: half the length at 0 and half at 90
  // degrees give 0.5, so 60 degrees. A piece without length gets 180 and is turned down.
  return total > 0 ? mathdef::SafeAcos(sum / total, 1e-10) : mathdef::kPi;
}

}  // namespace

std::vector<cadcam::kr3dPolyLine<double>> FindBladeEdgeCurves(const meshtools::krMeshes& blades,
                                                              const Space& space,
                                                              const krBladeSilhouette& silhouette,
                                                              double edgeRadius) {
  std::vector<cadcam::kr3dPolyLine<double>> curves;
  const SilhouetteEdges edges(silhouette);
  if (edges.IsEmpty()) return curves;
  for (const Points& border : meshtools::FindBordersOfSmoothRegions(blades, 15)) {
    for (const Points& piece : SplitAtCorners(border)) {
      if (GetLargestDistance(space, edges, piece) < edgeRadius &&
          GetMeanAngle(space, edges, piece) < 30 * mathdef::kDegToRad) {
        curves.emplace_back(piece);
      }
    }
  }
  return curves;
}

}  // namespace RotConfSpace
