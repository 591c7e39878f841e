#include "nurbs/curves/krcurvarrayint.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <limits>
#include <unordered_map>
#include <utility>

#include "misc/krkrshapedepotexception.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

constexpr size_t kNone = SIZE_MAX;
// So far apart are ends that belong together. 4 decimals leave some 0.0002, and those of angles more.
constexpr double kMostRounding = 0.002;

struct End {
  size_t curve = kNone;
  bool isStart = true;

  End GetOther() const { return {curve, !isStart}; }
  size_t GetIndex() const { return 2 * curve + (isStart ? 0 : 1); }
  bool operator==(const End&) const = default;
};

// Programs write one outline after the other. So curves that follow each other belong together where they
// meet, until the outline is back at its start: at corners that outlines share the nearest end is chance.
class CurvesInOrder {
 public:
  explicit CurvesInOrder(const std::vector<krCurveInt>& curves) : partners_(2 * curves.size()) {
    for (const krCurveInt& curve : curves) {
      curve.GetDegree();  // raises for an empty curve
      const kit::Curve& shape = *curve.GetCurve();
      places_.push_back(kit::GetStart(shape));
      places_.push_back(kit::GetEnd(shape));
      lengths_.push_back(kit::GetPolygonLength(shape));
    }
    PairEnds();
  }

  size_t Size() const { return lengths_.size(); }
  double GetLength(size_t curve) const { return lengths_[curve]; }  // at least
  const Point& GetPlace(const End& end) const { return places_[end.GetIndex()]; }
  double GetGap(const End& a, const End& b) const {
    const double gap = (GetPlace(a) - GetPlace(b)).Length();
    return gap <= kit::kModelTolerance ? 0 : gap;
  }
  // Nobody draws gaps of less than 1 % of a line.
  bool MeetButForRounding(const End& a, const End& b) const {
    return GetGap(a, b) <= std::min(kMostRounding, 0.01 * std::min(GetLength(a.curve), GetLength(b.curve)));
  }

  // What belongs to an end; no curve where that isn't known.
  const End& GetPartner(const End& end) const { return partners_[end.GetIndex()]; }
  // Those that are closed: the first curve of each, and the one behind its last.
  const std::vector<std::pair<size_t, size_t>>& GetOutlines() const { return outlines_; }

 private:
  void PairEnds() {
    End start, end;  // of the outline so far
    for (size_t curve = 0; curve < Size(); ++curve) {
      if (end.curve == kNone || !GoesOn(start, end, curve)) {
        start = {curve, true};
        end = {curve, false};
      }
      if (!MeetButForRounding(start, end)) continue;
      Pair(start, end);
      outlines_.emplace_back(start.curve, curve + 1);
      end = {};
    }
  }
  bool GoesOn(End& start, End& end, size_t curve) {
    const auto getNearer = [&](const End& from) {
      const End a{curve, true}, b{curve, false};
      return GetGap(from, a) <= GetGap(from, b) ? a : b;
    };
    const bool isFirst = start == end.GetOther();  // which may run either way
    if (isFirst && GetGap(start, getNearer(start)) < GetGap(end, getNearer(end))) std::swap(start, end);
    const End next = getNearer(end);
    if (!MeetButForRounding(end, next)) return false;
    Pair(end, next);
    end = next.GetOther();
    return true;
  }
  void Pair(const End& a, const End& b) {
    partners_[a.GetIndex()] = b;
    partners_[b.GetIndex()] = a;
  }

  std::vector<Point> places_;  // two for each curve, as partners
  std::vector<double> lengths_;
  std::vector<End> partners_;
  std::vector<std::pair<size_t, size_t>> outlines_;
};

struct Chain {
  std::deque<End> curves;  // where each of them begins
  bool hasGap = false;     // a ring but for one
};

// Finds curves that touch a chain, among those that no chain has taken yet. Their ends lie in cubes, which
// forget taken curves: thousands may end in one point.
class ChainBuilder {
 public:
  // The curves must outlive it.
  ChainBuilder(const CurvesInOrder& curves, double tolerance)
      : curves_(curves),
        isTaken_(curves.Size()),
        tolerance_(tolerance),
        reach_(std::max(tolerance, kMostRounding)),
        cubeSize_(4 * reach_) {
    for (size_t curve = curves.Size(); curve-- > 0;) {
      for (const bool isStart : {false, true}) {
        const End end{curve, isStart};
        if (curves.GetPartner(end).curve == kNone) cubes_[GetCube(curves.GetPlace(end))].push_back(end);
      }
    }
  }

  bool IsTaken(size_t curve) const { return isTaken_[curve]; }

  Chain Build(size_t first) {
    isTaken_[first] = true;
    End start{first, true}, end{first, false};
    std::deque<End> chain{start};
    double length = curves_.GetLength(first);
    while (curves_.GetGap(start, end) > 0) {
      // The ends of what is no longer than the gap touch, too.
      const bool isRing = Touch(start, end) && length > 2 * tolerance_;
      const End atEnd = FindNeighbour(end, start, isRing), atStart = FindNeighbour(start, end, isRing);
      const size_t next = std::min(atEnd.curve, atStart.curve);
      if (next == kNone) return {std::move(chain), isRing};
      isTaken_[next] = true;
      length += curves_.GetLength(next);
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
  using Cube = std::array<double, 3>;
  struct Hash {
    size_t operator()(const Cube& cube) const {
      size_t hash = 0;
      for (const double value : cube) hash = hash * 0x9E3779B97F4A7C15 + std::hash<double>()(value);
      return hash;
    }
  };
  Cube GetCube(const Point& p) const {
    return {std::floor(p.x / cubeSize_), std::floor(p.y / cubeSize_), std::floor(p.z / cubeSize_)};
  }

  bool Touch(const End& a, const End& b) const {
    return (curves_.GetPlace(a) - curves_.GetPlace(b)).SquaredLength() <= tolerance_ * tolerance_;
  }
  // Whether the curve lies in the gap of a ring, and leaves less of it.
  bool Narrows(const End& next, const End& from, const End& to) const {
    return curves_.GetLength(next.curve) <= 2 * tolerance_ &&
           curves_.GetGap(next.GetOther(), to) < curves_.GetGap(from, to);
  }

  // The nearest end of a free curve: where curves are shorter than the tolerance, several touch. Of those
  // that meet but for rounding the first curve wins, also if the tolerance doesn't allow to join it: else a
  // line that ends at exactly the same place would be joined instead of a round that goes on. Rings only take
  // what lies in their gap, which goes on to the other end. In the middle of stars and fans thousands touch:
  // looking at all each time would take long.
  End FindNeighbour(const End& end, const End& other, bool isRing) {
    const auto fits = [&](const End& next) { return !isRing || Narrows(next, end, other); };
    if (const End& next = curves_.GetPartner(end); next.curve != kNone)
      return !isTaken_[next.curve] && Touch(end, next) && fits(next) ? next : End();
    const Point& point = curves_.GetPlace(end);
    const Point reach(reach_, reach_, reach_);
    const Cube low = GetCube(point - reach), high = GetCube(point + reach);
    constexpr int kMostTouching = 200;
    int touching = 0;
    std::pair<double, size_t> nearest(std::numeric_limits<double>::infinity(), kNone);
    End result;
    for (int corner = 0; corner < 8; ++corner) {
      Cube cube = low;
      bool isKnown = false;
      for (int axis = 0; axis < 3; ++axis) {
        if ((corner >> axis & 1) == 0) continue;
        cube[axis] = high[axis];
        isKnown = isKnown || low[axis] == high[axis];
      }
      const auto found = cubes_.find(cube);
      if (isKnown || found == cubes_.end()) continue;
      VisitFree(found->second, [&](const End& next) {
        const double gap = curves_.MeetButForRounding(next, end) ? 0 : curves_.GetGap(next, end);
        if (gap > 0 && !Touch(next, end)) return true;
        ++touching;
        if (!fits(next)) return touching < kMostTouching;
        if (const std::pair candidate(gap, next.curve); candidate < nearest) {
          nearest = candidate;
          result = next;
        }
        return gap > 0 && touching < kMostTouching;
      });
    }
    return result.curve != kNone && Touch(end, result) ? result : End();
  }
  // From the lowest number, which is the last one in the list, until the visitor has seen enough.
  template <class Visit>
  void VisitFree(std::vector<End>& ends, const Visit& visit) const {
    std::vector<End> passed;
    bool goesOn = true;
    while (!ends.empty() && goesOn) {
      const End end = ends.back();
      ends.pop_back();
      if (isTaken_[end.curve]) continue;
      passed.push_back(end);
      goesOn = visit(end);
    }
    ends.insert(ends.end(), passed.rbegin(), passed.rend());
  }

  const CurvesInOrder& curves_;
  std::vector<bool> isTaken_;
  double tolerance_, reach_, cubeSize_;
  std::unordered_map<Cube, std::vector<End>, Hash> cubes_;
};

}  // namespace

std::vector<std::pair<size_t, size_t>> FindOutlinesInOrder(const std::vector<krCurveInt>& curves) {
  return CurvesInOrder(curves).GetOutlines();
}

const krCurveInt& krCurvArrayInt::GetAt(size_t index) const {
  if (index >= curves_.size()) throw krKRShapeDepotException(2012);
  return curves_[index];
}

void krCurvArrayInt::Append(const krCurvArrayInt& other) {
  const size_t count = other.curves_.size();  // the other list may be this one
  curves_.reserve(curves_.size() + count);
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
  if (curves_.empty()) return;
  const CurvesInOrder drawn(curves_);
  ChainBuilder builder(drawn, tolerance);
  std::vector<krCurveInt> chains;
  for (size_t first = 0; first < curves_.size(); ++first) {
    if (builder.IsTaken(first)) continue;
    std::vector<krCurveInt> pieces;
    const Chain chain = builder.Build(first);
    for (const End& start : chain.curves) {
      pieces.push_back(curves_[start.curve]);
      if (!start.isStart) pieces.back().Reverse();
    }
    chains.push_back(krCurveInt::Join(pieces, chain.hasGap));
  }
  curves_ = std::move(chains);
}
