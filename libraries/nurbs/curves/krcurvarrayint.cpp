#include "nurbs/curves/krcurvarrayint.h"

#include <deque>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "misc/krkrshapedepotexception.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Box = cadcam::kr3dBoundingBox<double>;

struct Ends {
  Point start, end;
};

struct Link {
  size_t curve = 0;
  bool isReversed = false;
};

// Finds curves that touch a chain, among those that no chain has taken yet.
class ChainBuilder {
 public:
  ChainBuilder(std::vector<Ends> ends, double tolerance)
      : ends_(std::move(ends)), isTaken_(ends_.size()), tolerance_(tolerance) {
    std::vector<uint32_t> items(2 * ends_.size());
    for (size_t i = 0; i < items.size(); ++i) items[i] = static_cast<uint32_t>(i);
    tree_ = Tree(std::move(items), [&](uint32_t item) { return Box(GetPoint(item), GetPoint(item)); });
  }

  bool IsTaken(size_t curve) const { return isTaken_[curve]; }

  std::deque<Link> Build(size_t first) {
    isTaken_[first] = true;
    std::deque<Link> chain{{first, false}};
    Ends ends = ends_[first];
    while ((ends.end - ends.start).Length() > kit::kModelTolerance) {
      const size_t atEnd = FindNeighbour(ends.end), atStart = FindNeighbour(ends.start);
      const size_t next = std::min(atEnd, atStart);
      if (next == kNone) break;
      isTaken_[next] = true;
      if (next == atEnd) {
        const bool isReversed = !Touch(ends.end, ends_[next].start);
        chain.push_back({next, isReversed});
        ends.end = isReversed ? ends_[next].start : ends_[next].end;
      } else {
        const bool isReversed = Touch(ends.start, ends_[next].start);
        chain.push_front({next, isReversed});
        ends.start = isReversed ? ends_[next].end : ends_[next].start;
      }
    }
    return chain;
  }

 private:
  using Tree = cadcam::krBinarySpatialTree<uint32_t, Box>;
  static constexpr size_t kNone = SIZE_MAX;

  // Two items for each curve: its start and its end.
  const Point& GetPoint(uint32_t item) const {
    return item % 2 == 0 ? ends_[item / 2].start : ends_[item / 2].end;
  }
  bool Touch(const Point& a, const Point& b) const {
    return (a - b).SquaredLength() <= tolerance_ * tolerance_;
  }
  // The first free curve with an end at the point.
  size_t FindNeighbour(const Point& point) const {
    size_t first = kNone;
    tree_.Visit([&](const Box& box) { return box.GetSquaredDistance(point) <= tolerance_ * tolerance_; },
                [&](uint32_t item) {
                  const size_t curve = item / 2;
                  if (curve < first && !isTaken_[curve] && Touch(point, GetPoint(item))) first = curve;
                  return false;
                });
    return first;
  }

  std::vector<Ends> ends_;
  std::vector<bool> isTaken_;
  double tolerance_;
  Tree tree_;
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
    ends.push_back({kit::GetStart(*curve.GetCurve()), kit::GetEnd(*curve.GetCurve())});
  }
  ChainBuilder builder(std::move(ends), tolerance);
  std::vector<krCurveInt> chains;
  for (size_t first = 0; first < curves_.size(); ++first) {
    if (builder.IsTaken(first)) continue;
    std::vector<krCurveInt> pieces;
    for (const Link& link : builder.Build(first)) {
      pieces.push_back(curves_[link.curve]);
      if (link.isReversed) pieces.back().Reverse();
    }
    chains.push_back(krCurveInt::Join(pieces));
  }
  curves_ = std::move(chains);
}
