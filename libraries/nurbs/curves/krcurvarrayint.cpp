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

struct Ends {
  Point start, end;
  double length;  // at least that of the curve
};

struct End {
  size_t curve = kNone;
  bool isStart = true;

  End GetOther() const { return {curve, !isStart}; }
  bool operator==(const End&) const = default;
};

struct Chain {
  std::deque<End> curves;  // where each of them begins
  bool hasGap = false;     // a ring but for one
};

// Finds curves that touch a chain, among those that no chain has taken yet. Their ends lie in cubes, which
// forget taken curves: thousands may end in one point.
class ChainBuilder {
 public:
  ChainBuilder(std::vector<Ends> ends, double tolerance)
      : ends_(std::move(ends)),
        isTaken_(ends_.size()),
        partners_(2 * ends_.size()),
        tolerance_(tolerance),
        reach_(std::max(tolerance, kMostRounding)),
        cubeSize_(4 * reach_) {
    PairInOrder();
    for (size_t curve = ends_.size(); curve-- > 0;) {
      for (const bool isStart : {false, true}) {
        const End end{curve, isStart};
        if (GetPartner(end).curve == kNone) cubes_[GetCube(GetPlace(end))].push_back(end);
      }
    }
  }

  std::vector<std::pair<size_t, size_t>> GetOutlinesInOrder() const {
    std::vector<std::pair<size_t, size_t>> outlines;
    for (size_t curve = 0; curve < ends_.size(); ++curve) {
      const auto [first, last] = std::minmax(partners_[2 * curve].curve, partners_[2 * curve + 1].curve);
      if (last <= curve) outlines.emplace_back(first, curve + 1);  // nothing behind it goes on
    }
    return outlines;
  }

  bool IsTaken(size_t curve) const { return isTaken_[curve]; }

  Chain Build(size_t first) {
    isTaken_[first] = true;
    End start{first, true}, end{first, false};
    std::deque<End> chain{start};
    double length = ends_[first].length;
    while (GetGap(start, end) > 0) {
      // The ends of what is no longer than the gap touch, too.
      const bool isRing = Touch(start, end) && length > 2 * tolerance_;
      const End atEnd = FindNeighbour(end, start, isRing), atStart = FindNeighbour(start, end, isRing);
      const size_t next = std::min(atEnd.curve, atStart.curve);
      if (next == kNone) return {std::move(chain), isRing};
      isTaken_[next] = true;
      length += ends_[next].length;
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
  // Programs write one outline after the other. So curves that follow each other belong together where they
  // meet, until the outline is back at its start: at corners that outlines share the nearest end is chance.
  void PairInOrder() {
    End start, end;  // of the outline so far
    for (size_t curve = 0; curve < ends_.size(); ++curve) {
      if (end.curve == kNone || !GoesOn(start, end, curve)) {
        start = {curve, true};
        end = {curve, false};
      }
      if (!MeetButForRounding(start, end)) continue;
      Pair(start, end);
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
    GetPartner(a) = b;
    GetPartner(b) = a;
  }
  End& GetPartner(const End& end) { return partners_[2 * end.curve + (end.isStart ? 0 : 1)]; }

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

  const Point& GetPlace(const End& end) const {
    return end.isStart ? ends_[end.curve].start : ends_[end.curve].end;
  }
  double GetGap(const End& a, const End& b) const {
    const double gap = (GetPlace(a) - GetPlace(b)).Length();
    return gap <= kit::kModelTolerance ? 0 : gap;
  }
  bool Touch(const End& a, const End& b) const {
    return (GetPlace(a) - GetPlace(b)).SquaredLength() <= tolerance_ * tolerance_;
  }
  // Nobody draws gaps of less than 1 % of a line.
  bool MeetButForRounding(const End& a, const End& b) const {
    return GetGap(a, b) <=
           std::min(kMostRounding, 0.01 * std::min(ends_[a.curve].length, ends_[b.curve].length));
  }
  // Whether the curve lies in the gap of a ring, and leaves less of it.
  bool Narrows(const End& next, const End& from, const End& to) const {
    return ends_[next.curve].length <= 2 * tolerance_ && GetGap(next.GetOther(), to) < GetGap(from, to);
  }

  // The nearest end of a free curve: where curves are shorter than the tolerance, several touch. Of those
  // that meet but for rounding the first curve wins, also if the tolerance doesn't allow to join it: else a
  // line that ends at exactly the same place would be joined instead of a round that goes on. Rings only take
  // what lies in their gap, which goes on to the other end. In the middle of stars and fans thousands touch:
  // looking at all each time would take long.
  End FindNeighbour(const End& end, const End& other, bool isRing) {
    const auto fits = [&](const End& next) { return !isRing || Narrows(next, end, other); };
    if (const End& next = GetPartner(end); next.curve != kNone)
      return !isTaken_[next.curve] && Touch(end, next) && fits(next) ? next : End();
    const Point& point = GetPlace(end);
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
        const double gap = MeetButForRounding(next, end) ? 0 : GetGap(next, end);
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

  std::vector<Ends> ends_;
  std::vector<bool> isTaken_;
  std::vector<End> partners_;  // two for each curve
  double tolerance_, reach_, cubeSize_;
  std::unordered_map<Cube, std::vector<End>, Hash> cubes_;
};

std::vector<Ends> GetEnds(const std::vector<krCurveInt>& curves) {
  std::vector<Ends> ends;
  for (const krCurveInt& curve : curves) {
    curve.GetDegree();  // raises for an empty curve
    const kit::Curve& shape = *curve.GetCurve();
    ends.push_back({kit::GetStart(shape), kit::GetEnd(shape), kit::GetPolygonLength(shape)});
  }
  return ends;
}

}  // namespace

std::vector<std::pair<size_t, size_t>> FindOutlinesInOrder(const std::vector<krCurveInt>& curves) {
  return ChainBuilder(GetEnds(curves), 0).GetOutlinesInOrder();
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
  ChainBuilder builder(GetEnds(curves_), tolerance);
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
