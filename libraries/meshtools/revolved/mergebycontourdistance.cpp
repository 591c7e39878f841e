/*
 * Walks two paths at once and builds a third from the places where either lies farther out by the
 * contour's signed distance. Each round adds one of the two current places, then takes at least
 * one walker to its next point, so the loop ends. Places between points are interpolated to keep
 * both abreast.
 */
#include "meshtools/revolved/mergebycontourdistance.h"

#include "cadcam/spatial/requiremeasurable.h"

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;
using PolyLine3d = cadcam::kr3dPolyLine<double>;

constexpr double kSamePlace = 1e-24;  // squared

// A place on a path that moves on point by point, or part of the way.
class Walker {
 public:
  // The path needs a point and must outlive the walker, which keeps iterators into it.
  explicit Walker(const PolyLine3d& path)
      : place_(path.GetPoints().front()), next_(path.GetPoints().begin()), end_(path.GetPoints().end()) {
    SkipEqual();
  }

  const Point& GetPlace() const { return place_; }
  bool IsAtEnd() const { return next_ == end_; }
  const Point& GetNext() const { return *next_; }
  void Advance() { MoveTo(*next_); }
  void MoveTo(const Point& place) {
    place_ = place;
    SkipEqual();
  }

 private:
  // Leaves a next point more than 1e-12 away, or none, so that the way there can be normalized.
  void SkipEqual() {
    while (next_ != end_ && SquaredDistance(*next_, place_) <= kSamePlace) ++next_;
  }

  Point place_;
  PolyLine3d::Iterator next_, end_;
};

// The walker whose next point comes first moves there, the other one as far beside it.
void AdvanceInStep(Walker& a, Walker& b) {
  const Point wayA = a.GetNext() - a.GetPlace(), wayB = b.GetNext() - b.GetPlace();
  // Such ways share no useful direction: only the walker whose step leaves the smaller gap moves.
  if (wayA.Dot(wayB) <= 1e-12) {
    const bool isNearerToB =
        SquaredDistance(a.GetPlace(), b.GetNext()) <= SquaredDistance(a.GetNext(), b.GetPlace());
    return (isNearerToB ? b : a).Advance();
  }
  const Point direction = wayA.Normalized() + wayB.Normalized();
  const bool isFirstNearer = direction.Dot(b.GetNext()) > direction.Dot(a.GetNext());
  Walker &ahead = isFirstNearer ? b : a, &nearer = isFirstNearer ? a : b;
  const double target = direction.Dot(nearer.GetNext()), start = direction.Dot(ahead.GetPlace());
  // From (0,0) to (1,0) and from (0,1) to (4,1), direction is (2,0) and part 2 / 8: the second
  // stops at (1,1). One already past the target waits.
  if (target > start) {
    const double part = (target - start) / (direction.Dot(ahead.GetNext()) - start);
    ahead.MoveTo(ahead.GetPlace() + (ahead.GetNext() - ahead.GetPlace()) * part);
  }
  nearer.Advance();
}

}  // namespace

PolyLine3d MergeByContourDistance(const RotConfSpace::krContour& profile,
                                  const cadcam::krTCylCoordSpace<double>& space, const PolyLine3d& first,
                                  const PolyLine3d& second) {
  PolyLine3d result;
  if (first.GetPoints().empty() || second.GetPoints().empty()) return result;
  cadcam::RequireMeasurable(first.GetLength() + second.GetLength());
  Walker a(first), b(second);
  const auto addFarther = [&] {
    const bool isFirst =
        profile.GetSignedDistance(space, a.GetPlace()) >= profile.GetSignedDistance(space, b.GetPlace());
    result.AddPoint((isFirst ? a : b).GetPlace());
  };
  while (!a.IsAtEnd() || !b.IsAtEnd()) {
    addFarther();
    if (a.IsAtEnd())
      b.Advance();
    else if (b.IsAtEnd())
      a.Advance();
    else
      AdvanceInStep(a, b);
  }
  // The loop adds before it moves, so the last pair is still due.
  addFarther();
  return result;
}

}  // namespace meshtools
