#include "nurbs/curves/krcurvarrayint.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <deque>
#include <limits>
#include <utility>

#include "misc/krkrshapedepotexception.h"
#include "platform/os/largepages.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

// Of curves. It is short since the first touch of memory takes most of the time where thousands are joined.
using Index = uint32_t;
constexpr Index kNone = UINT32_MAX;
// So far apart are ends that belong together: 4 decimals leave some 0.0002, those of angles more. It is also
// no more than a share of the drawing's size: in metres, 0.002 is a groove.
constexpr double kMostRounding = 0.002, kRoundingOfSize = 0.001;

struct End {
  Index curve = kNone;
  bool isStart = true;

  End GetOther() const { return {curve, !isStart}; }
  size_t GetIndex() const { return 2 * size_t{curve} + (isStart ? 0 : 1); }
  bool operator==(const End&) const = default;
};

// Finds ends that are near a place: they stand in a list for each cube of space.
class Cubes {
 public:
  Cubes(size_t curves, double reach)
      : reach_(reach),
        size_(8 * reach),
        shift_(64 - std::bit_width(curves + 1)),
        first_(size_t{1} << (64 - shift_), kNone) {
    entries_.reserve(curves);
  }

  void Add(const End& end, const Point& place) {
    Index& first = first_[GetList(GetCube(place))];
    entries_.push_back({end, first});
    first = static_cast<Index>(entries_.size() - 1);
  }
  enum class Answer { Next, Drop, EndOfList };
  // Hands the visitor all ends within reach, and some others: of each list the last one first. An end can
  // come twice.
  template <class Visit>
  void VisitNear(const Point& place, const Visit& visit) {
    const Point reach(reach_, reach_, reach_);
    const Cube low = GetCube(place - reach), high = GetCube(place + reach);
    int passed = 0;  // a bit for each axis along which the cube ends within reach
    for (int axis = 0; axis < 3; ++axis) passed |= (low[axis] != high[axis]) << axis;
    for (int corner = 0; corner < 8; ++corner) {
      if (corner & ~passed) continue;
      const Cube cube{(corner & 1 ? high : low)[0], (corner & 2 ? high : low)[1],
                      (corner & 4 ? high : low)[2]};
      for (Index* entry = &first_[GetList(cube)]; *entry != kNone;) {
        const Answer answer = visit(entries_[*entry].end);
        if (answer == Answer::EndOfList) break;
        Index& next = entries_[*entry].next;
        if (answer == Answer::Drop) {
          *entry = next;
        } else {
          entry = &next;
        }
      }
    }
  }

 private:
  struct Entry {
    End end;
    Index next;
  };
  using Cube = std::array<double, 3>;
  Cube GetCube(const Point& p) const {
    return {std::floor(p.x / size_), std::floor(p.y / size_), std::floor(p.z / size_)};
  }
  // Some cubes share one.
  size_t GetList(const Cube& cube) const {
    uint64_t hash = 0;
    for (const double value : cube) {
      hash = (hash ^ std::bit_cast<uint64_t>(value + 0.0)) * 0x9E3779B97F4A7C15;
      hash ^= hash >> 32;
    }
    return hash * 0x9E3779B97F4A7C15 >> shift_;
  }

  double reach_, size_;
  int shift_;
  std::vector<Index> first_;
  std::vector<Entry> entries_;
};

// In the middle of stars and fans thousands of ends touch: looking at all each time would take long.
constexpr int kMostTouching = 200;

// Where curves end, and which ends meet.
class CurveEnds {
 public:
  explicit CurveEnds(const std::vector<krCurveInt>& curves) {
    places_.reserve(2 * curves.size());
    lengths_.reserve(curves.size());
    Point low, high;
    for (const krCurveInt& curve : curves) {
      curve.GetDegree();  // raises for an empty curve
      const kit::Curve& shape = *curve.GetCurve();
      lengths_.push_back(kit::GetPolygonLength(shape));
      for (const Point& place : {kit::GetStart(shape), kit::GetEnd(shape)}) {
        if (places_.empty()) low = high = place;
        low = {std::min(low.x, place.x), std::min(low.y, place.y), std::min(low.z, place.z)};
        high = {std::max(high.x, place.x), std::max(high.y, place.y), std::max(high.z, place.z)};
        places_.push_back(place);
      }
    }
    rounding_ = std::clamp(kRoundingOfSize * (high - low).Length(), kit::kModelTolerance, kMostRounding);
  }

  Index CountCurves() const { return static_cast<Index>(lengths_.size()); }
  double GetLength(Index curve) const { return lengths_[curve]; }  // at least
  const Point& GetPlace(const End& end) const { return places_[end.GetIndex()]; }
  double GetGap(const End& a, const End& b) const {
    const double gap = (GetPlace(a) - GetPlace(b)).Length();
    return gap <= kit::kModelTolerance ? 0 : gap;
  }
  double GetRounding() const { return rounding_; }
  // Nobody draws gaps of less than 1 % of a line.
  bool MeetButForRounding(const End& a, const End& b) const {
    return GetGap(a, b) <= std::min(rounding_, 0.01 * std::min(GetLength(a.curve), GetLength(b.curve)));
  }

 private:
  std::vector<Point> places_;  // two for each curve
  std::vector<double> lengths_;
  double rounding_;
};

// Programs write one outline after the other. So curves that follow each other belong together where they
// meet, and are an outline when they come back to where the first of them begins, whatever was drawn before
// or behind them: at corners that outlines share the nearest end is chance.
class DrawnPaths {
 public:
  // The ends must outlive it.
  explicit DrawnPaths(const CurveEnds& ends)
      : ends_(ends),
        begins_(ends.CountCurves()),
        joints_(ends.CountCurves()),
        returns_(ends.CountCurves()),
        corners_(ends.CountCurves(), ends.GetRounding()) {
    way_.reserve(ends.CountCurves() + 1);
    Index first = 0;  // of the path so far
    for (Index curve = 0; curve < ends.CountCurves(); ++curve) {
      way_.push_back(way_.back() + ends.GetLength(curve));
      if (IsClosed(curve)) {
        returns_[curve] = {curve, 0};
        first = curve + 1;
      } else {
        first = GoOn(first, curve);
        FindReturns(first, curve);
      }
    }
  }

  // Those that are closed: the first curve of each, and the one behind its last.
  std::vector<std::pair<Index, Index>> GetOutlines() const {
    std::vector<std::pair<Index, Index>> outlines;
    for (Index curve = 0; curve < returns_.size(); ++curve) {
      if (returns_[curve].last == kNone) continue;
      outlines.emplace_back(curve, returns_[curve].last + 1);
      curve = returns_[curve].last;
    }
    return outlines;
  }
  // What belongs to each end, by its index; no curve where that isn't known.
  std::vector<End> GetPartners() const {
    std::vector<End> partners(2 * joints_.size());
    const auto pair = [&](const End& a, const End& b) {
      partners[a.GetIndex()] = b;
      partners[b.GetIndex()] = a;
    };
    for (const auto& [first, end] : GetOutlines()) {
      for (Index curve = first + 1; curve < end; ++curve) pair(joints_[curve].from, joints_[curve].to);
      if (end - first == 1) {
        pair({first, true}, {first, false});
      } else {
        pair(joints_[first + 1].from.GetOther(), joints_[end - 1].to.GetOther());
      }
    }
    for (const auto& [a, b, gap] : joints_) {
      if (a.curve != kNone && partners[a.GetIndex()].curve == kNone && partners[b.GetIndex()].curve == kNone)
        pair(a, b);
    }
    return partners;
  }

 private:
  struct Joint {
    End from, to;
    double gap = 0;
  };
  struct Return {
    Index last = kNone;  // of the curves that lead back
    double gap = 0;
  };

  bool IsClosed(Index curve) const {
    return ends_.GetLength(curve) > kit::kModelTolerance &&
           ends_.MeetButForRounding({curve, true}, {curve, false});
  }
  void Begin(const End& begin) {
    begins_[begin.curve] = begin;
    corners_.Add(begin, ends_.GetPlace(begin));
  }
  // Returns the first curve of the path that the curve belongs to.
  Index GoOn(Index first, Index curve) {
    if (first < curve) {
      const auto getJoint = [&](const End& from) {
        const End start{curve, true}, end{curve, false};
        const double toStart = ends_.GetGap(from, start), toEnd = ends_.GetGap(from, end);
        return toStart <= toEnd ? Joint{from, start, toStart} : Joint{from, end, toEnd};
      };
      // Where the curve begins beside the last one, a line ended there, or the path's first curve runs the
      // other way.
      const Joint after = getJoint(begins_[curve - 1].GetOther()), beside = getJoint(begins_[curve - 1]);
      const bool turns = beside.gap < after.gap;
      const Joint& joint = turns ? beside : after;
      if (ends_.MeetButForRounding(joint.from, joint.to)) {
        if (turns) Begin(joint.from.GetOther());
        Begin(joint.to);
        joints_[curve] = joint;
        return turns ? curve - 1 : first;
      }
    }
    Begin({curve, true});
    return curve;
  }
  // Notes at which of its corners the path is back.
  void FindReturns(Index first, Index curve) {
    const End end = begins_[curve].GetOther();
    int passed = 0;
    corners_.VisitNear(ends_.GetPlace(end), [&](const End& corner) {
      if (corner.curve < first || ++passed > kMostTouching) return Cubes::Answer::EndOfList;
      if (corner.curve == curve || !ends_.MeetButForRounding(corner, end)) return Cubes::Answer::Next;
      if (corner != begins_[corner.curve] || IsThereAndBack(corner.curve, curve)) return Cubes::Answer::Drop;
      // What follows within the gap belongs to the outline: without its end a groove is nearly closed, too.
      Return& back = returns_[corner.curve];
      if (back.last != kNone && GetWay(back.last + 1, curve) >= 2 * back.gap) return Cubes::Answer::Drop;
      const double gap = ends_.GetGap(corner, end);
      if (back.last == kNone || gap < back.gap) back = {curve, gap};
      return Cubes::Answer::Next;
    });
  }
  double GetWay(Index first, Index last) const { return way_[last + 1] - way_[first]; }
  // Two lines that enclose nothing.
  bool IsThereAndBack(Index first, Index last) const {
    return last == first + 1 &&
           GetWay(first, last) <= 2 * ends_.GetGap({last, true}, {last, false}) + kit::kModelTolerance;
  }

  const CurveEnds& ends_;
  std::vector<End> begins_;      // of each curve in its path
  std::vector<Joint> joints_;    // of each curve with the one before
  std::vector<Return> returns_;  // to where each curve begins
  std::vector<double> way_{0};   // up to each curve
  Cubes corners_;
};

struct Chain {
  std::deque<End> curves;  // where each of them begins
  bool hasGap = false;     // a ring but for one
};

// Finds curves that touch a chain, among those that no chain has taken yet. Their ends lie in cubes, which
// forget taken curves: thousands may end in one point.
class ChainBuilder {
 public:
  // The ends must outlive it.
  ChainBuilder(const CurveEnds& ends, double tolerance)
      : ends_(ends),
        partners_(DrawnPaths(ends).GetPartners()),
        isTaken_(ends.CountCurves()),
        tolerance_(tolerance),
        cubes_(ends.CountCurves(), std::max(tolerance, ends.GetRounding())) {
    for (Index curve = ends.CountCurves(); curve-- > 0;) {
      for (const bool isStart : {false, true}) {
        const End end{curve, isStart};
        if (partners_[end.GetIndex()].curve == kNone) cubes_.Add(end, ends.GetPlace(end));
      }
    }
  }

  bool IsTaken(Index curve) const { return isTaken_[curve]; }

  Chain Build(Index first) {
    isTaken_[first] = true;
    End start{first, true}, end{first, false};
    std::deque<End> chain{start};
    double length = ends_.GetLength(first);
    bool endIsLoose = false, startIsLoose = false;  // for good: taken curves stay taken
    while (ends_.GetGap(start, end) > 0 || length <= kit::kModelTolerance) {
      // The ends of what is no longer than the gap touch, too.
      const bool isRing = Touch(start, end) && length > 2 * tolerance_;
      const End atEnd = endIsLoose ? End() : FindNeighbour(end, start, isRing);
      const End atStart = startIsLoose ? End() : FindNeighbour(start, end, isRing);
      endIsLoose = atEnd.curve == kNone && !isRing;
      startIsLoose = atStart.curve == kNone && !isRing;
      const Index next = std::min(atEnd.curve, atStart.curve);
      if (next == kNone) return {std::move(chain), isRing};
      isTaken_[next] = true;
      length += ends_.GetLength(next);
      if (next == atEnd.curve) {
        chain.push_back(atEnd);
        end = atEnd.GetOther();
      } else {
        start = atStart.GetOther();
        chain.push_front(start);
      }
    }
    return {std::move(chain)};
  }

 private:
  bool Touch(const End& a, const End& b) const {
    return (ends_.GetPlace(a) - ends_.GetPlace(b)).SquaredLength() <= tolerance_ * tolerance_;
  }
  // Whether the curve lies in the gap of a ring, and leaves less of it.
  bool Narrows(const End& next, const End& from, const End& to) const {
    return ends_.GetLength(next.curve) <= 2 * tolerance_ &&
           ends_.GetGap(next.GetOther(), to) < ends_.GetGap(from, to);
  }

  // The nearest end of a free curve: where curves are shorter than the tolerance, several touch. Of those
  // that meet but for rounding the first curve wins, also if the tolerance doesn't allow to join it: else a
  // line that ends at exactly the same place would be joined instead of a round that goes on. Rings only take
  // what lies in their gap, which goes on to the other end.
  End FindNeighbour(const End& end, const End& other, bool isRing) {
    const auto fits = [&](const End& next) { return !isRing || Narrows(next, end, other); };
    if (const End& next = partners_[end.GetIndex()]; next.curve != kNone)
      return !isTaken_[next.curve] && Touch(end, next) && fits(next) ? next : End();
    int touching = 0;
    std::pair<double, Index> nearest(std::numeric_limits<double>::infinity(), kNone);
    End result;
    cubes_.VisitNear(ends_.GetPlace(end), [&](const End& next) {
      if (isTaken_[next.curve]) return Cubes::Answer::Drop;
      const double gap = ends_.MeetButForRounding(next, end) ? 0 : ends_.GetGap(next, end);
      if (gap > 0 && !Touch(next, end)) return Cubes::Answer::Next;
      ++touching;
      if (fits(next)) {
        if (const std::pair candidate(gap, next.curve); candidate < nearest) {
          nearest = candidate;
          result = next;
        }
        if (gap == 0) return Cubes::Answer::EndOfList;
      }
      return touching < kMostTouching ? Cubes::Answer::Next : Cubes::Answer::EndOfList;
    });
    return result.curve != kNone && Touch(end, result) ? result : End();
  }

  const CurveEnds& ends_;
  std::vector<End> partners_;
  std::vector<bool> isTaken_;
  double tolerance_;
  Cubes cubes_;
};

}  // namespace

std::vector<std::pair<size_t, size_t>> FindOutlinesInOrder(const std::vector<krCurveInt>& curves) {
  const auto outlines = DrawnPaths(CurveEnds(curves)).GetOutlines();
  return {outlines.begin(), outlines.end()};
}

const krCurveInt& krCurvArrayInt::GetAt(size_t index) const {
  if (index >= curves_.size()) throw krKRShapeDepotException(2012);
  return curves_[index];
}

void krCurvArrayInt::Append(const krCurvArrayInt& other) {
  const size_t count = other.curves_.size();  // the other list may be this one
  os::ReserveLarge(curves_, curves_.size() + count);
  for (size_t i = 0; i < count; ++i) curves_.push_back(other.curves_[i]);
}

void krCurvArrayInt::SetCurve(const krCurveInt& curve, size_t index) {
  if (index >= curves_.size()) throw krKRShapeDepotException(2012);
  curves_[index] = curve;
}

void krCurvArrayInt::AddNurbsCurve(const std::vector<cadcam::krControlPoint>& points, short degree,
                                   const std::vector<double>& knots, const krCurveInt::Geometry& geometry) {
  AddCurve(krCurveInt(points, degree, knots, krCurveSpace::euclidean3d, geometry));
}

void krCurvArrayInt::ConcatenateCurves(double tolerance) {
  const CurveEnds ends(curves_);
  ChainBuilder builder(ends, tolerance);
  std::vector<krCurveInt> chains;
  for (Index first = 0; first < ends.CountCurves(); ++first) {
    if (builder.IsTaken(first)) continue;
    std::vector<krCurveInt> pieces;
    const Chain chain = builder.Build(first);
    pieces.reserve(chain.curves.size());
    for (const End& start : chain.curves) {
      pieces.push_back(curves_[start.curve]);
      if (!start.isStart) pieces.back().Reverse();
    }
    chains.push_back(krCurveInt::Join(pieces, chain.hasGap));
  }
  curves_ = std::move(chains);
}
