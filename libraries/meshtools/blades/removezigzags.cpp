/*
 * Finds places where a cut runs back for one segment between two sharp corners, and flattens them
 * in place. Each run of four points is tried in turn; a plane is set across the middle of the
 * backward segment, and the cut is followed both ways until it passes through that plane. All
 * points in between then move to one spot. The number of points stays the same, so indices remain
 * valid while the loop goes on.
 */
#include "meshtools/blades/removezigzags.h"

#include <optional>

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;

// Points are counted on beyond both ends of a closed cut.
class ZigzagRemover {
 public:
  ZigzagRemover(std::vector<CutPoint>& points, bool isClosed)
      : points_(points), count_(static_cast<int64_t>(points.size())), isClosed_(isClosed) {}

  void Run() {
    if (count_ < 4) return;
    // On a closed cut the first three rounds reach back over the seam through negative indices,
    // which At wraps.
    for (int64_t last = isClosed_ ? 0 : 3; last < count_; ++last) TryCorner(last);
  }

 private:
  struct Crossing {
    double u, v;
    int64_t behind;  // the point behind the plane
  };

  CutPoint& At(int64_t i) const { return points_[static_cast<size_t>((i % count_ + count_) % count_)]; }
  void TryCorner(int64_t last);
  std::optional<Crossing> FindCrossing(int64_t from, int64_t end, const Point& place,
                                       const Point& normal) const;
  void Collapse(const Crossing& before, const Crossing& after, int64_t middle, const Point& place);

  std::vector<CutPoint>& points_;
  const int64_t count_;
  const bool isClosed_;
};

void ZigzagRemover::TryCorner(int64_t last) {
  constexpr double kSharp = -0.7853981633974483;
  const Point start = At(last - 2).position;
  const Point before = start - At(last - 3).position, back = At(last - 1).position - start,
              after = At(last).position - At(last - 1).position;
  if (before == Point() || back == Point() || after == Point()) return;
  const Point in = before.Normalized(), out = after.Normalized(), middle = back.Normalized();
  if (in.Dot(middle) >= kSharp || middle.Dot(out) >= kSharp) return;

  // Both outer directions nearly oppose the middle one, so their sum can't vanish.
  const Point place = start + back * 0.5, normal = (in + out).Normalized();
  const int64_t first = last > 2 ? 0 : -count_;
  const auto previous = FindCrossing(last - 2, first, place, normal);
  const auto next = FindCrossing(last - 1, count_ - 1, place, normal);
  // The limit keeps the collapsed stretch from going round the whole cut and overlapping itself.
  if (previous && next && next->behind - previous->behind <= count_)
    Collapse(*previous, *next, last - 1, place);
}

// Follows the cut up to the end point until it goes through the plane. None if it leads away from it.
std::optional<ZigzagRemover::Crossing> ZigzagRemover::FindCrossing(int64_t from, int64_t end,
                                                                   const Point& place,
                                                                   const Point& normal) const {
  const int64_t step = end < from ? -1 : 1;
  for (; from != end; from += step) {
    const CutPoint& start = At(from);
    int64_t to = from + step;
    while (At(to).position == start.position) {
      if (to == end) return std::nullopt;
      to += step;
    }
    const double approach = normal.Dot(At(to).position - start.position);
    if (approach * approach < 1e-24) continue;
    // Share of the segment at which the plane is met: 3 ahead with an advance of 4 gives 0.75.
    // Above 1 the plane lies further on; below 0 the segment moves away from it.
    const double part = normal.Dot(place - start.position) / approach;
    if (part < 0) return std::nullopt;
    if (part > 1 + 1e-12) continue;
    return Crossing{start.u + part * (At(to).u - start.u), start.v + part * (At(to).v - start.v), to};
  }
  return std::nullopt;
}

void ZigzagRemover::Collapse(const Crossing& before, const Crossing& after, int64_t middle,
                             const Point& place) {
  const auto getMeanNormal = [&](int64_t begin, int64_t end) {
    Point sum;
    for (int64_t i = begin; i < end; ++i) sum += At(i).normal;
    return sum.Normalized();
  };
  // Each side of the middle is averaged by itself first, so that the side with more points doesn't
  // outweigh the other. Neither range is empty, as each holds one end of the backward segment.
  const Point normal =
      (getMeanNormal(before.behind + 1, middle) + getMeanNormal(middle, after.behind)).Normalized();
  const CutPoint collapsed{place, (before.u + after.u) / 2, (before.v + after.v) / 2, normal};
  for (int64_t i = before.behind + 1; i < after.behind; ++i) At(i) = collapsed;
}

}  // namespace

void RemoveZigzags(std::vector<CutPoint>& points, bool isClosed) {
  ZigzagRemover(points, isClosed).Run();
}

}  // namespace meshtools
