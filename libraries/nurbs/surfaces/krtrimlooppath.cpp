/*
 * Builds one closed curve by laying the given ones end to end in path_, turned and moved by
 * periods where needed. For each curve, Append looks for a direct connection, and AppendRound is
 * tried where there is none. Close then joins the end to the start. Points are compared in the
 * parameters and in space, since places that are far apart in the parameters may be one point of
 * the surface.
 */
#include "nurbs/surfaces/krtrimlooppath.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krboundingbox.h"
#include "misc/krexception.h"

namespace {

using kit::Curve;
using kit::Point;

[[noreturn]] void FailForGap() {
  throw misc::krException(0, L"Curves of the loop are not properly connected because of gaps.");
}

class PathBuilder {
 public:
  PathBuilder(const kit::Surface& surface, double tolerance) : surface_(surface), tolerance_(tolerance) {}

  // Needs at least one curve. The retries count on Append leaving path_ alone when it returns
  // false.
  Curve Join(const std::vector<Curve>& curves) {
    path_ = {curves.front()};
    for (size_t i = 1; i < curves.size(); ++i) {
      if (Append(curves[i])) continue;
      // Only now is it known in which direction the first one runs.
      if (i == 1) {
        path_ = {kit::Reverse(curves.front())};
        if (Append(curves[i])) continue;
        path_ = {curves.front()};
      }
      // For the last curve, the path has to get back to its own start.
      const Point next = kit::GetStart(i + 1 < curves.size() ? curves[i + 1] : path_.front());
      if (!AppendRound(curves[i], next)) FailForGap();
    }
    Close();
    return kit::Join(path_).value;
  }

 private:
  Point GetEnd() const { return kit::GetEnd(path_.back()); }
  bool IsNear(const Point& a, const Point& b) const { return (a - b).Length() <= tolerance_; }
  // Compares in space, so it also holds for both sides of a seam and for places along a pole.
  bool MeetsOnSurface(const Point& a, const Point& b) const {
    return IsNear(surface_.GetPoint(a), surface_.GetPoint(b));
  }

  // Whether the whole line is one point of the surface.
  bool IsPoint(const Point& start, const Point& end) const {
    // The ends alone don't tell: a line once round a cylinder comes back to its start, but its
    // points at 1/3 and 2/3 lie elsewhere. At a pole all of them coincide.
    for (const double share : {1.0 / 3, 2.0 / 3, 1.0}) {
      if (!MeetsOnSurface(start, start + share * (end - start))) return false;
    }
    return true;
  }

  void AddLine(const Point& start, const Point& end) {
    if (start != end) path_.push_back(kit::MakeLine(start, end));
  }

  // In the direction and period that touch the end of the path.
  bool Append(const Curve& curve) {
    const Curve reversed = kit::Reverse(curve);
    const Point end = GetEnd();
    const double distance = (kit::GetStart(curve) - end).Length(),
                 distanceBack = (kit::GetStart(reversed) - end).Length();
    // The parameters come first, without a look at the surface. Where both ends are equally near,
    // as with a closed curve, the curve keeps its given direction.
    if (std::min(distance, distanceBack) <= tolerance_) {
      path_.push_back(distanceBack < distance - 1e-12 ? reversed : curve);
      return true;
    }
    for (Curve candidate : {curve, reversed}) {
      if (!MeetsOnSurface(end, kit::GetStart(candidate))) continue;
      // With a period of 1, a curve that starts at 0 is moved by 1 to go on from a path that ends
      // at 1.
      kit::MoveCurve(candidate, surface_.GetMove(end, kit::GetStart(candidate)));
      const Point start = kit::GetStart(candidate);
      if (!IsNear(start, end)) {
        // What is left after the move may only be a way along a pole; otherwise the other
        // direction gets its turn.
        if (!IsPoint(end, start)) continue;
        AddLine(end, start);
      }
      path_.push_back(std::move(candidate));
      return true;
    }
    return false;
  }

  // A closed border that runs as far round the surface as the path has to go back: seams lead there.
  bool AppendRound(const Curve& curve, const Point& next) {
    const Point gap = next - GetEnd();
    for (const Curve& candidate : {curve, kit::Reverse(curve)}) {
      const Point start = kit::GetStart(candidate), end = kit::GetEnd(candidate);
      // Take a path that ends at (1, 0) and goes on at (0, 0), and a border from (1, 0.5) to (0,
      // 0.5). Both differences are (-1, 0), so the lines (1, 0) to (1, 0.5) and (0, 0.5) to (0, 0)
      // run along the seam in opposite directions.
      if ((end - start - gap).Length() > 1e-9 || !MeetsOnSurface(start, end)) continue;
      AddLine(GetEnd(), start);
      path_.push_back(candidate);
      AddLine(end, next);
      return true;
    }
    return false;
  }

  void Close() {
    const Point start = kit::GetStart(path_.front()), end = GetEnd();
    if (IsNear(start, end)) return;
    if (!MeetsOnSurface(start, end)) FailForGap();
    if (IsPoint(end, start)) return AddLine(end, start);
    // Once round the surface: there and back by the same way, and round at the pole.
    const int other = std::abs(end.x - start.x) > std::abs(end.y - start.y) ? 1 : 0;
    const kit::Interval domain = surface_.GetDomain(other);
    // This order matters where both borders are poles: a loop that lies at the low one is closed
    // over the high one, and others over the low one.
    const bool isAtLowEnd = std::abs(end[other] - domain.low) <= tolerance_;
    for (const double border :
         {isAtLowEnd ? domain.high : domain.low, isAtLowEnd ? domain.low : domain.high}) {
      Point there = end, back = start;
      there[other] = back[other] = border;
      // From (1, 0.3) back to (0, 0.3) with a pole at v = 0, the lines lead over (1, 0) and (0,
      // 0). Without a pole at either border, as on a cylinder, the loop can't be closed.
      if (!IsPoint(there, back)) continue;
      AddLine(end, there);
      AddLine(there, back);
      AddLine(back, start);
      return;
    }
    FailForGap();
  }

  const kit::UnrolledSurface surface_;
  const double tolerance_;
  std::vector<Curve> path_;
};

cadcam::kr2dBoundingBox<double> GetBox(const Curve& curve) {
  cadcam::kr2dBoundingBox<double> box;
  for (const cadcam::krControlPoint& p : curve.points) box.Extend({p.x / p.weight, p.y / p.weight});
  return box;
}

}  // namespace

Curve JoinTrimLoop(const kit::Surface& surface, const std::vector<Curve>& curves, double tolerance) {
  return PathBuilder(surface, tolerance).Join(curves);
}

void MoveToOuterLoop(const kit::Surface& surface, Curve& inner, const Curve& outer) {
  const kit::UnrolledSurface unrolled(surface);
  const auto box = GetBox(outer);
  // Overlapping boxes are enough here; whether the inner loop really lies inside the outer one
  // isn't checked.
  if (kr2dBoundingBoxesOverlap(GetBox(inner), box, 1e-12)) return;
  const auto getPlace = [](const cadcam::krTPoint2d<double>& p) { return Point(p.x, p.y, 0); };
  kit::MoveCurve(inner, unrolled.GetMove(getPlace(box.GetCenter()), getPlace(GetBox(inner).GetCenter())));
  if (!kr2dBoundingBoxesOverlap(GetBox(inner), box, 1e-12)) FailForGap();
}
