#include "meshtools/silhouettes/partitionbladesilhouette.h"

#include <algorithm>
#include <cmath>

#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/computemeridiansilhouette.h"
#include "meshtools/silhouettes/findoutlinecorners.h"

namespace RotConfSpace {
namespace {

using PlanePoint = cadcam::krTPoint2d<double>;
using Points = std::vector<PlanePoint>;

// Point numbers, in the direction of the outline.
struct SideEnds {
  size_t bottomStart, bottomEnd, topStart, topEnd;
};

// The points from a to b, round the end of the list if b comes first.
Points CopyCyclicRange(const Points& points, size_t a, size_t b) {
  if (a <= b) return Points(points.begin() + a, points.begin() + b + 1);
  Points range(points.begin() + a, points.end());
  range.insert(range.end(), points.begin(), points.begin() + b + 1);
  return range;
}

// Negative to the left of the hub's profile.
double GetSignedDistance(const krContour& hub, const PlanePoint& p) {
  const krContourElement element = hub.FindT(hub.GetTAtPoint(p.x, p.y));
  const PlanePoint way = p - element.GetPoint();
  return std::copysign(way.Length(), element.GetUnitNormal().Dot(way));
}

// Above the hub: on the side on which more of the blade lies. Where it is known to stand on the right, its
// root may reach farther into the hub than it stands out of it.
std::vector<double> GetHeights(const krContour& hub, const Points& points, bool isBladeToTheRight) {
  std::vector<double> heights;
  for (const PlanePoint& p : points) heights.push_back(GetSignedDistance(hub, p));
  const auto [lowest, highest] = std::ranges::minmax(heights);
  const double longestRoot = isBladeToTheRight ? 10 : 1;
  if (longestRoot * highest < -lowest) {
    for (double& height : heights) height = -height;
  }
  return heights;
}

class SideClassifier {
 public:
  SideClassifier(const Points& points, const std::vector<size_t>& corners, const krContour& hub,
                 bool isBladeToTheRight)
      : points_(points), corners_(corners), heights_(GetHeights(hub, points, isBladeToTheRight)) {
    lowest_ = std::ranges::min_element(heights_) - heights_.begin();
    highest_ = std::ranges::max_element(heights_) - heights_.begin();
    for (size_t i = 0; i < corners.size(); ++i) {
      Side side;
      for (size_t k = corners[i];; k = (k + 1) % points.size()) {
        side.lowest = std::min(side.lowest, heights_[k]);
        side.highest = std::max(side.highest, heights_[k]);
        if (k == GetCorner(i + 1)) break;
      }
      sides_.push_back(side);
    }
  }

  // Wide roots have corners in odd places: wherever those are, edges end where they reach the hub.
  SideEnds Classify() const {
    SideEnds ends = FindSides();
    const size_t n = points_.size();
    const double limit = 0.01 * heights_[highest_];
    const auto findFoot = [&](size_t top, size_t bottom, size_t step) {
      while (top != bottom) {
        top = (top + step) % n;
        if (heights_[top] <= limit) break;
      }
      return top;
    };
    ends.bottomEnd = findFoot(ends.topStart, ends.bottomEnd, n - 1);
    ends.bottomStart = findFoot(ends.topEnd, ends.bottomStart, 1);
    return ends;
  }

 private:
  struct Side {
    double lowest = 1e308, highest = -1e308;
  };

  SideEnds FindSides() const {
    if (corners_.size() < 2) return {lowest_, lowest_, highest_, highest_};
    const auto [first, count] = FindBottom();
    const size_t n = sides_.size(), after = first + count, rest = n - count;
    SideEnds ends = {GetCorner(first), GetCorner(after), GetCorner(after), GetCorner(first)};
    if (rest == 2) {
      // The shorter of both is the only edge.
      const size_t middle = GetCorner(after + 1);
      const double up = GetChord(ends.bottomEnd, middle), down = GetChord(middle, ends.bottomStart);
      (up > down ? ends.topEnd : ends.topStart) = middle;
    } else if (rest > 2) {
      size_t top = after + 1;
      for (size_t i = top; i + 1 < first + n; ++i) {
        if (sides_[i % n].lowest > sides_[top % n].lowest) top = i;
      }
      // Tips may bend.
      size_t end = top + 1;
      while (top > after + 1 && RunsAlongHub(top - 1)) --top;
      while (end + 1 < first + n && RunsAlongHub(end)) ++end;
      ends.topStart = GetCorner(top);
      ends.topEnd = GetCorner(end);
    }
    return ends;
  }

  size_t GetCorner(size_t i) const { return corners_[i % corners_.size()]; }
  double GetChord(size_t a, size_t b) const { return (points_[b] - points_[a]).SquaredLength(); }

  // Rather than away from it.
  bool RunsAlongHub(size_t side) const {
    const size_t a = GetCorner(side), b = GetCorner(side + 1);
    const double rise = heights_[b] - heights_[a];
    return rise * rise < GetChord(a, b) / 2;
  }

  // The first and the number of the sides that lie on the hub, or else only the one nearest to it.
  std::pair<size_t, size_t> FindBottom() const {
    const size_t n = sides_.size();
    const double limit = 0.05 * heights_[highest_];
    const auto isBottom = [&](size_t i) { return sides_[i % n].highest <= limit; };
    for (size_t i = 0; i < n; ++i) {
      if (!isBottom(i) || isBottom(i + n - 1)) continue;
      size_t count = 1;
      while (isBottom(i + count)) ++count;
      return {i, count};
    }
    return {std::ranges::min_element(sides_, {}, &Side::highest) - sides_.begin(), 1};
  }

  const Points& points_;
  const std::vector<size_t>& corners_;
  std::vector<double> heights_;  // of all points above the hub
  size_t lowest_, highest_;      // points
  std::vector<Side> sides_;
};

double GetMeanT(const krContour& hub, const Points& points) {
  double sum = 0;
  for (const PlanePoint& p : points) sum += hub.GetTAtPoint(p.x, p.y);
  return sum / static_cast<double>(points.size());
}

// Contours run on in the direction in which they end. So the top must not end within a rounded corner: it
// takes the straight way there that it has before.
void StraightenStart(Points& top, double rounding) {
  size_t inner = 0;  // the last point of the corner
  while (inner + 2 < top.size() && (top[inner + 1] - top[0]).Length() < rounding) ++inner;
  if (inner == 0) return;
  size_t next = inner + 1;
  while (next + 1 < top.size() && (top[next] - top[inner]).Length() < rounding) ++next;
  const PlanePoint outwards = (top[inner] - top[next]).Normalized();
  top[0] = top[inner] + outwards * (top[0] - top[inner]).Length();
  top.erase(top.begin() + 1, top.begin() + inner);
}

misc::krAutoPointer<krContour> MakeTopContour(Points top, const krContour& hub, double rounding) {
  if (top.size() == 1) {
    const krContourElement element = hub.FindT(hub.GetTAtPoint(top[0].x, top[0].y));
    top.push_back(top[0] + element.GetTangent());
  }
  for (int end = 0; end < 2; ++end) {
    StraightenStart(top, rounding);
    std::ranges::reverse(top);
  }
  return krContour::FromPoints(top);
}

}  // namespace

krBladeSilhouette PartitionBladeSilhouette(const cadcam::krTPoint3d<double>& origin,
                                           const cadcam::krTPoint3d<double>& axis,
                                           const meshtools::krMeshes& meshes, const krContour& hub,
                                           double tolerance, bool isBladeToTheRight) {
  constexpr double kCornerAngle = 15 * mathdef::kDegToRad;
  krBladeSilhouette result;
  result.outline = ComputeMeridianSilhouette(origin, axis, meshes, tolerance);
  const Points& points = result.outline.GetPoints();
  if (points.empty()) {
    throw misc::krException(0, L"The meshes have no outline");
  }
  cadcam::kr2dPolyLineCleaner::Clean(result.outline, tolerance);

  const double length = result.outline.GetLength();
  const double rounding = 0.0025 * length;
  const std::set<size_t> found = FindOutlineCorners(points, rounding, 0.01 * length, kCornerAngle);
  const std::vector<size_t> corners(found.begin(), found.end());
  const SideEnds ends = SideClassifier(points, corners, hub, isBladeToTheRight).Classify();

  Points trailing = CopyCyclicRange(points, ends.bottomEnd, ends.topStart);
  Points leading = CopyCyclicRange(points, ends.topEnd, ends.bottomStart);
  Points top = CopyCyclicRange(points, ends.topStart, ends.topEnd);
  std::ranges::reverse(leading);
  if (GetMeanT(hub, trailing) > GetMeanT(hub, leading)) {
    std::swap(trailing, leading);
    std::ranges::reverse(top);
  }
  const auto getT = [&](const PlanePoint& p) { return hub.GetTAtPoint(p.x, p.y); };
  result.rootLength = getT(leading.front()) - getT(trailing.front());
  result.topContour = MakeTopContour(top, hub, rounding);
  result.trailingEdge = krBladeSilhouette::PolyLine(trailing);
  result.leadingEdge = krBladeSilhouette::PolyLine(leading);
  result.top = krBladeSilhouette::PolyLine(top);
  return result;
}

}  // namespace RotConfSpace
