/*
 * Turns an offset curve or surface of the modeller into a cubic spline by sampling it,
 * interpolating the samples and measuring the result between them. Steps holds the parameters
 * along one direction, cut where the source stops being smooth. Each round samples at the ends of
 * the steps, compares at their middles and hands the flags to HalveWhere, which refines only the
 * spans that were too far off. A surface uses one Steps for each direction, and the rounds stop
 * once neither changes.
 */
#include "nurbs/opencascade/followoffset.h"

#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Standard_Failure.hxx>
#include <algorithm>

#include "nurbs/kit/kitfit.h"

namespace kit::exchange {
namespace {

constexpr double kTolerance = 1e-4;
constexpr size_t kFewestSteps = 3, kMostSteps = 96;  // in a span

// Along one direction: equal steps in each span between two knots of the basis.
class Steps {
 public:
  Steps(const TColStd_Array1OfReal& knots, const Interval& range) : cuts_{range.low} {
    const double margin = 1e-9 * range.GetLength();
    for (const double knot : knots) {
      // Knots at or outside the range, and repeated ones, are skipped, since they would make spans
      // of almost no length. For a range from 0 to 10 the margin is 1e-8.
      if (knot > cuts_.back() + margin && knot < range.high - margin) cuts_.push_back(knot);
    }
    cuts_.push_back(range.high);
    counts_.assign(cuts_.size() - 1, kFewestSteps);
    Divide();
  }

  // Takes a flag for each middle. Returns whether there are more steps now.
  bool HalveWhere(const std::vector<bool>& isFar) {
    bool isHalved = false;
    auto first = isFar.begin();
    for (size_t& count : counts_) {
      // The flags lie span after span, so the end is taken with the old count, before it doubles.
      const auto last = first + static_cast<std::ptrdiff_t>(count);
      // Counts go 3, 6, 12, 24, 48, 96 and then stay, which bounds the rounds of the callers.
      if (count < kMostSteps && std::find(first, last, true) != last) {
        count *= 2;
        isHalved = true;
      }
      first = last;
    }
    if (isHalved) Divide();
    return isHalved;
  }
  const std::vector<double>& GetEnds() const { return ends_; }
  const std::vector<double>& GetMiddles() const { return middles_; }

  // Smooth in each span.
  Curve PassThrough(std::span<const Point> points) const {
    std::vector<Curve> pieces;
    size_t first = 0;
    for (const size_t count : counts_) {
      // Neighbouring pieces share a point: with 3 steps each, the first takes points 0 to 3 and
      // the second 3 to 6.
      Result<Curve> piece =
          Interpolate(points.subspan(first, count + 1), std::span(ends_).subspan(first, count + 1), 3);
      if (piece.status != Status::Success) throw Standard_Failure("an offset without points");
      pieces.push_back(std::move(piece.value));
      first += count;
    }
    return Join(pieces).value;
  }

 private:
  void Divide() {
    ends_ = {cuts_.front()};
    middles_.clear();
    for (size_t i = 0; i < counts_.size(); ++i) {
      const double step = (cuts_[i + 1] - cuts_[i]) / static_cast<double>(counts_[i]);
      for (size_t k = 1; k <= counts_[i]; ++k) {
        middles_.push_back(cuts_[i] + (static_cast<double>(k) - 0.5) * step);
        // The last end is the cut itself, not a rounded sum, so that pieces meet at the same
        // parameter. A span from 0 to 6 in 3 steps has ends 0, 2, 4, 6 and middles 1, 3, 5.
        ends_.push_back(k == counts_[i] ? cuts_[i + 1] : cuts_[i] + static_cast<double>(k) * step);
      }
    }
  }

  // There is one cut more than counts, and one end more than middles.
  std::vector<double> cuts_, ends_, middles_;
  std::vector<size_t> counts_;
};

// At all pairs, those with the first u first.
std::vector<Point> GetGrid(const Geom_Surface& source, std::span<const double> u, std::span<const double> v) {
  std::vector<Point> points;
  points.reserve(u.size() * v.size());
  for (const double x : u) {
    for (const double y : v) points.push_back(Get(source.Value(x, y)));
  }
  return points;
}

// Interpolates each row along v, then the control points of these curves along u. This needs the
// same knots in all rows, which share their parameters; those of the first are kept.
Surface PassThrough(const std::vector<Point>& points, const Steps& u, const Steps& v) {
  const size_t rows = u.GetEnds().size(), columns = v.GetEnds().size();
  std::vector<Curve> alongV;
  for (size_t i = 0; i < rows; ++i)
    alongV.push_back(v.PassThrough(std::span(points).subspan(i * columns, columns)));
  Surface surface{3, 3, 0, alongV[0].points.size(), {}, {}, alongV[0].knots};
  std::vector<Point> column(rows);
  for (size_t j = 0; j < surface.columns; ++j) {
    for (size_t i = 0; i < rows; ++i) column[i] = ToPoint(alongV[i].points[j]);
    const Curve alongU = u.PassThrough(column);
    // The number of rows is known only after the first curve along u.
    if (j == 0) {
      surface.rows = alongU.points.size();
      surface.knotsU = alongU.knots;
      surface.net.resize(surface.rows * surface.columns);
    }
    for (size_t i = 0; i < surface.rows; ++i) surface.net[i * surface.columns + j] = alongU.points[i];
  }
  return surface;
}

bool IsFar(const Point& found, const Point& wanted) {
  // Negated so that a distance that is not a number counts as far.
  return !((found - wanted).Length() <= kTolerance);
}

}  // namespace

Curve FollowOffset(const Handle(Geom_Curve) & source, const Interval& range) {
  const GeomAdaptor_Curve adaptor(source, range.low, range.high);
  TColStd_Array1OfReal knots(1, adaptor.NbIntervals(GeomAbs_CN) + 1);
  adaptor.Intervals(knots, GeomAbs_CN);
  for (Steps steps(knots, range);;) {
    std::vector<Point> points;
    for (const double t : steps.GetEnds()) points.push_back(Get(source->Value(t)));
    Curve curve = steps.PassThrough(points);
    std::vector<bool> isFar;
    for (const double t : steps.GetMiddles())
      isFar.push_back(IsFar(Evaluate(curve, t), Get(source->Value(t))));
    if (!steps.HalveWhere(isFar)) return curve;
  }
}

Surface FollowOffset(const Handle(Geom_Surface) & source, const Interval& u, const Interval& v) {
  const GeomAdaptor_Surface adaptor(source, u.low, u.high, v.low, v.high);
  TColStd_Array1OfReal knotsU(1, adaptor.NbUIntervals(GeomAbs_CN) + 1),
      knotsV(1, adaptor.NbVIntervals(GeomAbs_CN) + 1);
  adaptor.UIntervals(knotsU, GeomAbs_CN);
  adaptor.VIntervals(knotsV, GeomAbs_CN);
  Steps stepsU(knotsU, u), stepsV(knotsV, v);
  for (;;) {
    Surface surface = PassThrough(GetGrid(*source, stepsU.GetEnds(), stepsV.GetEnds()), stepsU, stepsV);
    const auto compare = [&](const std::vector<double>& atU, const std::vector<double>& atV, auto&& tell) {
      const std::vector<Point> wanted = GetGrid(*source, atU, atV), found = EvaluateGrid(surface, atU, atV);
      for (size_t i = 0; i < wanted.size(); ++i) {
        // Undoes the order of the grid: with 4 values in v, point 9 has index 2 in u and 1 in v.
        if (IsFar(found[i], wanted[i])) tell(i / atV.size(), i % atV.size());
      }
    };
    std::vector<bool> isFarU(stepsU.GetMiddles().size()), isFarV(stepsV.GetMiddles().size());
    // At the ends in v the surface already meets the samples along v, so a distance here comes
    // from the steps in u alone. The next line does the reverse.
    compare(stepsU.GetMiddles(), stepsV.GetEnds(), [&](size_t i, size_t) { isFarU[i] = true; });
    compare(stepsU.GetEnds(), stepsV.GetMiddles(), [&](size_t, size_t k) { isFarV[k] = true; });
    // Both are called before the test, as a short-circuit would leave v unrefined whenever u
    // changes.
    const bool isHalvedU = stepsU.HalveWhere(isFarU), isHalvedV = stepsV.HalveWhere(isFarV);
    if (!isHalvedU && !isHalvedV) return surface;
  }
}

}  // namespace kit::exchange
