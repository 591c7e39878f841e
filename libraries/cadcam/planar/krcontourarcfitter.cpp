#include "cadcam/planar/krcontourarcfitter.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krgeometrycopy.h"
#include "cadcam/intersect/krparameterintervals.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/planar/krarccentres.h"
#include "mathdef/krangles.h"

namespace cadcam::krContourArcFitter {
namespace {

using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Element = kr2dContour<double>::Element;
using namespace krContourArcFitterInternal;
using krMinSquaredDistance::CalculateToArc;
using krMinSquaredDistance::CalculateToLine;

// What the fits ask of an element again and again.
struct Piece {
  explicit Piece(const Element& element) : start(element->GetStartPoint()), end(element->GetEndPoint()) {
    kr2dArcOrLineConstVisitor<double> visitor;
    std::as_const(*element).AcceptVisitor(visitor);
    arc = visitor.arc;
    middle = arc ? krGeometryEvaluator::GetPointFromParameter(*arc, 0.5) : (start + end) / 2;
    length = element->GetLength();
  }

  Point start, end, middle;
  const Arc* arc;  // null for a line
  double length;
};

double GetMaxDistanceArcToLine(const Arc& arc, const Line& line) {
  const Point direction = line.GetEndPoint() - line.GetStartPoint();
  const double normal = mathdef::GetPolarAngleDeg(Point(-direction.y, direction.x).Normalized());
  const double from = arc.GetStartAngle(), to = from + arc.GetSweepAngle();
  double largest =
      std::max(CalculateToLine(arc.GetStartPoint(), line), CalculateToLine(arc.GetEndPoint(), line));
  for (int halfTurn = -3; halfTurn <= 3; ++halfTurn) {
    const double angle = normal + halfTurn * 180;
    if (angle < std::min(from, to) || angle > std::max(from, to)) continue;
    largest = std::max(largest, CalculateToLine(arc.GetPointAtAngle(angle), line));
  }
  return std::sqrt(largest);
}

// Fits lines and arcs to runs of elements, given as [first, end).
class Fitter {
 public:
  Fitter(const std::vector<Element>& elements, double maxRadius, double tolerance)
      : elements_(elements),
        pieces_(elements.begin(), elements.end()),
        maxRadius_(maxRadius),
        tolerance_(tolerance) {}

  kr2dContour<double> Fit() {
    kr2dContour<double> result;
    for (size_t first = 0; first < pieces_.size();) {
      const bool isLast = first + 1 == pieces_.size();
      first = AppendReplacement(first, isLast ? first : FindEndOfLongestRun(first), result);
    }
    return result;
  }

 private:
  // The first element from here on that is not parallel to the line here; the last one if there is none.
  size_t SkipParallelLines(size_t first) const {
    if (pieces_[first].arc) return first;
    const Point direction = (pieces_[first].end - pieces_[first].start).Normalized();
    size_t i = first + 1;
    while (i < pieces_.size() && !pieces_[i].arc &&
           std::abs((pieces_[i].end - pieces_[i].start).Cross(direction)) <= 1e-12) {
      ++i;
    }
    return std::min(i, pieces_.size() - 1);
  }

  bool Continues(const Arc& arc, const Piece& piece) const {
    return std::abs(Distance(piece.end, arc.GetCenter()) - arc.GetRadius()) <= tolerance_ &&
           (!piece.arc || Distance(piece.arc->GetCenter(), arc.GetCenter()) <= tolerance_);
  }

  size_t FindEndOfLongestRun(size_t first) {
    constexpr int kMaxFailures = 8;  // in a row
    size_t end = SkipParallelLines(first) + 1;
    std::optional<Arc> arc;
    const auto fitUpTo = [&](size_t newEnd) {
      std::optional<Arc> longer = TryFitArc(first, newEnd);
      if (longer) arc = std::move(longer);
      return longer.has_value();
    };
    // Where the curvature changes slowly, every few elements need a new arc. As long as that is found, the
    // next one is tried on a run that is longer by more elements.
    size_t leap = 1;
    for (size_t i = end - 1, failures = 0; i < pieces_.size() && failures < kMaxFailures; ++i) {
      bool fits = arc && Continues(*arc, pieces_[i]);
      if (!fits && leap > 1) {
        const size_t last = std::min(i + leap, pieces_.size()) - 1;
        fits = fitUpTo(last + 1);
        if (fits) i = last;
        leap = fits ? 2 * leap : 1;
      }
      if (!fits) {
        fits = fitUpTo(i + 1);
        leap = fits ? 2 : 1;
      }
      failures = fits ? 0 : failures + 1;
      if (fits) end = i + 1;
    }
    return end;
  }

  // Shortens the run until a line or an arc can stand for it, and returns where the next run starts.
  size_t AppendReplacement(size_t first, size_t end, kr2dContour<double>& result) {
    for (; end > first; --end) {
      if (const std::optional<Line> line = TryReplaceByLine(first, end)) {
        result.AddGeometry(misc::MakeAutoPointer<Line>(*line));
        return end;
      }
      if (const std::optional<Arc> arc = TryFitArc(first, end)) {
        result.AddGeometry(misc::MakeAutoPointer<Arc>(*arc));
        return end;
      }
    }
    result.AddGeometry(krGeometryCopy::Copy2dGeometry(*elements_[first]));
    return first + 1;
  }

  std::span<const Piece> GetRun(size_t first, size_t end) const {
    return std::span(pieces_).subspan(first, end - first);
  }

  // Most runs that are tried differ by one element from the one before, and fail for the same elements. These
  // are tested first.
  std::optional<Line> TryReplaceByLine(size_t first, size_t end) {
    const Line line(pieces_[first].start, pieces_[end - 1].end);
    if (line.GetLength() <= 1e-12) return {};
    const auto getDeviation = [&](size_t i) {
      const Piece& piece = pieces_[i];
      return piece.arc ? GetMaxDistanceArcToLine(*piece.arc, line)
                       : std::sqrt(CalculateToLine(piece.start, line));
    };
    const double limit = tolerance_ + 1e-12;
    if (first <= farthest_ && farthest_ < end && getDeviation(farthest_) > limit) return {};
    double largest = 0;
    for (size_t i = first; i < end; ++i) {
      const double deviation = getDeviation(i);
      if (deviation <= largest) continue;
      largest = deviation;
      farthest_ = i;
    }
    return largest <= limit ? std::optional(line) : std::nullopt;
  }

  // Where the center may lie for the sake of one element.
  std::vector<double> GetCentreInterval(const krCentreLine& centres, const Piece& piece) const {
    std::vector<double> set = GetPointCentreInterval(centres, piece.start, tolerance_);
    IntersectIntervals(set, GetPointCentreInterval(centres, piece.end, tolerance_));
    if (set.empty()) return set;
    if (piece.arc) {
      IntersectIntervals(set, GetOuterCircleCentreInterval(centres, *piece.arc, tolerance_));
      IntersectIntervals(set, GetInnerCircleCentreInterval(centres, *piece.arc, tolerance_));
    } else {
      IntersectIntervals(set, GetSegmentCentreInterval(centres, piece.start, piece.end, tolerance_));
    }
    return set;
  }

  // The center of a circle through both ends of the run that stays within the tolerance of its elements.
  std::optional<Point> FindCentre(size_t first, size_t end) {
    const std::span<const Piece> run = GetRun(first, end);
    const Point start = run[0].start;
    const auto other = std::find_if(run.rbegin(), run.rend(),
                                    [&](const Piece& piece) { return Distance(piece.end, start) > 1e-12; });
    if (other == run.rend()) return {};
    const krCentreLine centres(start, other->end);
    std::vector<double> set = GetRadiusCentreInterval(centres, maxRadius_);
    for (const size_t i : {lowest_, highest_, last_}) {
      if (first <= i && i < end) IntersectIntervals(set, GetCentreInterval(centres, pieces_[i]));
    }
    // Of long runs then some elements all along: as a rule they leave no center where the whole run doesn't.
    constexpr size_t kProbes = 64;
    const size_t step = (end - first) / kProbes;
    for (size_t i = first; step > 16 && i < end && !set.empty(); i += step) {
      IntersectIntervals(set, GetCentreInterval(centres, pieces_[i]));
      last_ = i;
    }
    if (set.empty()) return {};
    double low = -kIntervalLimit, high = kIntervalLimit;
    for (size_t i = first; i < end; ++i) {
      const std::vector<double> own = GetCentreInterval(centres, pieces_[i]);
      if (!set.empty()) {
        IntersectIntervals(set, own);
        last_ = i;
      }
      if (own.empty()) return {};
      if (own.front() > low) {
        low = own.front();
        lowest_ = i;
      }
      if (own.back() < high) {
        high = own.back();
        highest_ = i;
      }
    }
    return set.empty() ? std::nullopt : std::optional(centres.GetCentre((set[0] + set[1]) / 2));
  }

  // The largest squared distance of the run from the arc, or nothing when that is too large or the arc takes
  // the long way round.
  std::optional<double> GetDeviation(const Arc& arc, std::span<const Piece> run) const {
    const double limit = tolerance_ * tolerance_ + 1e-12;
    double deviation = 0, length = 0;
    for (const Piece& piece : run) {
      deviation = std::max({deviation, CalculateToArc(piece.middle, arc), CalculateToArc(piece.start, arc)});
      if (deviation > limit) return {};
      length += piece.length;
    }
    return arc.GetLength() <= 2 * length ? std::optional(deviation) : std::nullopt;
  }

  // Counter-clockwise positive. The way from the run's end back to its start is straight.
  double GetSignedArea(size_t first, size_t end) const {
    return GetContourSignedArea(std::span(elements_).subspan(first, end - first)) +
           pieces_[end - 1].end.Cross(pieces_[first].start) / 2;
  }

  std::optional<Arc> TryFitArc(size_t first, size_t end) {
    const std::optional<Point> centre = FindCentre(first, end);
    if (!centre) return {};
    const Point start = pieces_[first].start, last = pieces_[end - 1].end;
    const bool isClosed = Distance(start, last) <= 1e-12;
    const double radius = Distance(*centre, start), startAngle = mathdef::GetPolarAngleDeg(start - *centre);
    const double sweep = isClosed ? -360 : mathdef::GetPolarAngleDeg(last - *centre) - startAngle;
    const double otherSweep = isClosed ? 360 : sweep >= 0 ? sweep - 360 : sweep + 360;
    const Arc arc(*centre, radius, startAngle, sweep, start, last);
    const Arc other(*centre, radius, startAngle, otherSweep, start, last);
    const std::span<const Piece> run = GetRun(first, end);
    const std::optional<double> deviation = GetDeviation(arc, run), ofOther = GetDeviation(other, run);
    if (!deviation && !ofOther) return {};
    bool takesOther = ofOther && (!deviation || *ofOther <= *deviation);
    if (isClosed && deviation && ofOther) takesOther = GetSignedArea(first, end) > 0;
    const Arc& chosen = takesOther ? other : arc;
    // A run that goes out along the circle and back beside it is as near to the circle as one that goes
    // round, but surrounds next to nothing. More than half a circle has at least 1.5 squared radii.
    if (std::abs(chosen.GetSweepAngle()) > 180 && std::abs(GetSignedArea(first, end)) < radius * radius) {
      return {};
    }
    return std::abs(chosen.GetSweepAngle() / 360) > 1e-12 ? std::optional(chosen) : std::nullopt;
  }

  const std::vector<Element>& elements_;
  const std::vector<Piece> pieces_;
  const double maxRadius_, tolerance_;
  // Elements at which the runs before failed, tested first since the next run most likely fails there, too.
  // They change the time that it takes, never the result.
  size_t farthest_ = 0;              // from the line that was tried
  size_t lowest_ = 0, highest_ = 0;  // leave the centers the least room on either side
  size_t last_ = 0;                  // left them none
};

}  // namespace

kr2dContour<double> FitArcs(const kr2dContour<double>& contour, double maxRadius, double tolerance) {
  if (contour.GetElements().size() < 2) return contour;
  return Fitter(contour.GetElements(), maxRadius, tolerance).Fit();
}

misc::krAutoPointer<kr2dContour<double>> ConvertToContour(const kr2dPolyLine<double>& polyline,
                                                          double maxRadius, double tolerance) {
  auto contour = misc::MakeAutoPointer<kr2dContour<double>>(polyline);
  if (tolerance != 0 && polyline.GetPoints().size() > 4) *contour = FitArcs(*contour, maxRadius, tolerance);
  return contour;
}

}  // namespace cadcam::krContourArcFitter

misc::krAutoPointer<cadcam::kr2dContour<double>> cadcam::kr2dPolyLineToContour(
    const krArcFitSettings& settings, misc::krAutoPointer<kr2dContour<double>>& result,
    const kr2dPolyLine<double>& polyline, double tolerance) {
  return result = krContourArcFitter::ConvertToContour(polyline, settings.maxRadius, tolerance);
}
