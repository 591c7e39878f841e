#include "nurbs/curves/krcurvarrayint.h"

#include <array>
#include <cmath>
#include <deque>
#include <limits>
#include <unordered_map>

#include "misc/krkrshapedepotexception.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

struct Ends {
  Point start, end;
  double length;  // at least that of the curve
};

struct Link {
  size_t curve = 0;
  bool isReversed = false;
};

struct Chain {
  std::deque<Link> links;
  bool hasGap = false;  // a ring but for one
};

// Finds curves that touch a chain, among those that no chain has taken yet. Their ends lie in cubes, which
// forget taken curves: thousands may end in one point.
class ChainBuilder {
 public:
  ChainBuilder(std::vector<Ends> ends, double tolerance)
      : ends_(std::move(ends)),
        isTaken_(ends_.size()),
        tolerance_(tolerance),
        cubeSize_(std::max(4 * tolerance, 1e-12)) {
    for (size_t curve = ends_.size(); curve-- > 0;) {
      for (const bool isStart : {false, true}) {
        const End end{curve, isStart};
        cubes_[GetCube(GetPlace(end))].push_back(end);
      }
    }
  }

  bool IsTaken(size_t curve) const { return isTaken_[curve]; }

  Chain Build(size_t first) {
    isTaken_[first] = true;
    std::deque<Link> chain{{first, false}};
    Ends ends = ends_[first];
    while ((ends.end - ends.start).Length() > kit::kModelTolerance) {
      // The ends of what is no longer than the gap touch, too.
      const bool isRing = Touch(ends.start, ends.end) && ends.length > 2 * tolerance_;
      const End atEnd = FindNeighbour(ends.end, ends.start, isRing),
                atStart = FindNeighbour(ends.start, ends.end, isRing);
      const size_t next = std::min(atEnd.curve, atStart.curve);
      if (next == kNone) return {std::move(chain), isRing};
      isTaken_[next] = true;
      ends.length += ends_[next].length;
      if (next == atEnd.curve) {
        chain.push_back({next, !atEnd.isStart});
        ends.end = GetPlace(atEnd.GetOther());
      } else {
        chain.push_front({next, atStart.isStart});
        ends.start = GetPlace(atStart.GetOther());
      }
    }
    return {std::move(chain)};
  }

 private:
  static constexpr size_t kNone = SIZE_MAX;

  struct End {
    size_t curve = kNone;
    bool isStart = true;

    End GetOther() const { return {curve, !isStart}; }
  };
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
  bool Touch(const Point& a, const Point& b) const {
    return (a - b).SquaredLength() <= tolerance_ * tolerance_;
  }
  // Whether the curve lies in the gap of a ring, and leaves less of it.
  bool Narrows(const End& end, const Point& from, const Point& to) const {
    return ends_[end.curve].length <= 2 * tolerance_ &&
           (GetPlace(end.GetOther()) - to).SquaredLength() < (from - to).SquaredLength();
  }

  // The nearest end of a free curve: where curves are shorter than the tolerance, several touch. Of those at
  // one place the first curve wins. Rings only take what lies in their gap, which goes on to the other point.
  // In the middle of stars and fans thousands touch: looking at all each time would take long.
  End FindNeighbour(const Point& point, const Point& other, bool isRing) {
    const Point reach(tolerance_, tolerance_, tolerance_);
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
      VisitFree(found->second, [&](const End& end) {
        if (!Touch(GetPlace(end), point)) return true;
        ++touching;
        if (isRing && !Narrows(end, point, other)) return touching < kMostTouching;
        double distance = (GetPlace(end) - point).Length();
        if (distance <= kit::kModelTolerance) distance = 0;
        if (const std::pair candidate(distance, end.curve); candidate < nearest) {
          nearest = candidate;
          result = end;
        }
        return distance > 0 && touching < kMostTouching;
      });
    }
    return result;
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
  double tolerance_, cubeSize_;
  std::unordered_map<Cube, std::vector<End>, Hash> cubes_;
};

}  // namespace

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
  std::vector<Ends> ends;
  for (const krCurveInt& curve : curves_) {
    curve.GetDegree();  // raises for an empty curve
    const kit::Curve& shape = *curve.GetCurve();
    ends.push_back({kit::GetStart(shape), kit::GetEnd(shape), kit::GetPolygonLength(shape)});
  }
  ChainBuilder builder(std::move(ends), tolerance);
  std::vector<krCurveInt> chains;
  for (size_t first = 0; first < curves_.size(); ++first) {
    if (builder.IsTaken(first)) continue;
    std::vector<krCurveInt> pieces;
    const Chain chain = builder.Build(first);
    for (const Link& link : chain.links) {
      pieces.push_back(curves_[link.curve]);
      if (link.isReversed) pieces.back().Reverse();
    }
    chains.push_back(krCurveInt::Join(pieces, chain.hasGap));
  }
  curves_ = std::move(chains);
}
