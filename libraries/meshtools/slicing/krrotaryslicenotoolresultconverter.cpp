/*
 * Turns the lines of one layer into cuts whose points have u and v, tells for closed ones how they
 * run, and then relates the cuts to each other. Types have to be known first, as they decide
 * whether a cut gets a parent, a partner or neither. A cut of 360 degrees is placed by its v at
 * the seam, so its points are put in order from there.
 */
#include "meshtools/slicing/krrotaryslicenotoolresultconverter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <numbers>

#include "mathdef/krangles.h"

namespace meshtools {
namespace {

using Cut = krRotarySliceNoToolResult::Cut;
using CutType = krRotarySliceNoToolResult::CutType;
using CrossingMap = std::map<double, uint64_t>;

constexpr double kPi = std::numbers::pi;

bool Is360(const Cut& cut) {
  return cut.Type == CutType::Deg360Below || cut.Type == CutType::Deg360Above;
}

struct Turns {
  int count = 0;        // about the axis, towards growing angles
  size_t lastSeam = 0;  // the point behind the last jump of the angle
};

// A step of pi or more between neighbours is taken for a jump over the seam, not for real
// movement: from u = 3.1 to -3.1 the step is -6.2, which counts as one turn forwards.
Turns CountTurns(const std::vector<CutPoint>& points) {
  Turns turns;
  for (size_t i = 1; i < points.size(); ++i) {
    const double step = points[i].u - points[i - 1].u;
    if (std::abs(step) < kPi) continue;
    turns.count += step < 0 ? 1 : -1;
    turns.lastSeam = i;
  }
  return turns;
}

void ClassifyClosedCut(Cut& cut) {
  const Turns turns = CountTurns(cut.Points);
  // Without the closing point the area would be that of an open line, which grows with its place on the
  // profile.
  const double area = krCutPointFactory::ComputeSignedArea(cut.Points);
  // Counting the turns needed this repeated point, too, since the last step may be the one over
  // the seam.
  if (cut.Points.size() > 1) cut.Points.pop_back();
  if (turns.count % 2 == 0) {
    cut.Type = area >= 0 ? CutType::ClosedOutside : CutType::ClosedInside;
    return;
  }
  cut.Type = turns.count > 0 ? CutType::Deg360Below : CutType::Deg360Above;
  // Starts the cut right behind the seam, so that GetVAtSeam finds the seam between the last and
  // the first point: u = 2, 3, -3, 0 becomes -3, 0, 2, 3. If the last jump led to the dropped
  // closing point, the first point stands there already.
  if (turns.lastSeam < cut.Points.size()) {
    std::rotate(cut.Points.begin(), cut.Points.begin() + static_cast<std::ptrdiff_t>(turns.lastSeam),
                cut.Points.end());
  }
}

// Where a cut of 360 degrees goes over the seam at pi.
double GetVAtSeam(const Cut& cut) {
  const CutPoint &first = cut.Points.front(), &last = cut.Points.back();
  // With u = -3 first and 3 last these become 3.28 and 3, one on each side of pi, and v is taken
  // halfway.
  const double from = mathdef::WrapToNearest(kPi, first.u, 2 * kPi);
  const double to = mathdef::WrapToNearest(kPi, last.u, 2 * kPi);
  return from == to ? first.v : first.v + (last.v - first.v) * (kPi - from) / (to - from);
}

CrossingMap BuildCrossingMap(const std::vector<Cut>& cuts) {
  CrossingMap map;
  for (size_t i = 0; i < cuts.size(); ++i) {
    // Of two cuts with the same v the later one stays.
    if (Is360(cuts[i])) map[GetVAtSeam(cuts[i])] = i;
  }
  return map;
}

// How far above the place the cut passes, or infinity if the place doesn't lie inside it.
double GetDistanceInside(const Cut& cut, const CutPoint& place) {
  constexpr double kOutside = std::numeric_limits<double>::infinity();
  // All angles are brought within half a turn of the cut's first point, so that a cut lying across
  // the seam stays in one piece.
  const double seam = cut.Points.front().u, at = mathdef::WrapToNearest(seam, place.u, 2 * kPi);
  bool isInside = false;
  double nearest = kOutside;
  const CutPoint* previous = &cut.Points.back();
  for (const CutPoint& point : cut.Points) {
    const double from = mathdef::WrapToNearest(seam, previous->u, 2 * kPi);
    const double to = mathdef::WrapToNearest(seam, point.u, 2 * kPi);
    // An end exactly at the angle counts as before it, so a corner isn't counted twice and from
    // never equals to in the division.
    if ((to > at) != (from > at)) {
      const double above = point.v + (previous->v - point.v) * (at - to) / (from - to) - place.v;
      if (above >= 0) {
        isInside = !isInside;
        nearest = std::min(nearest, above);
      }
    }
    previous = &point;
  }
  return isInside ? nearest : kOutside;
}

std::optional<uint64_t> FindParent(const std::vector<Cut>& cuts, size_t own) {
  if (cuts[own].Points.empty()) return std::nullopt;
  std::optional<uint64_t> parent;
  double nearest = std::numeric_limits<double>::infinity();
  for (size_t i = 0; i < cuts.size(); ++i) {
    if (i == own || cuts[i].Points.empty()) continue;
    const double distance = GetDistanceInside(cuts[i], cuts[own].Points.front());
    // Infinity is never nearer, so without a cut around it there is no parent. Of nested cuts the
    // innermost is met first on the way up.
    if (distance < nearest) nearest = distance, parent = i;
  }
  return parent;
}

std::optional<uint64_t> FindPartner(const Cut& cut, const CrossingMap& map) {
  const double v = GetVAtSeam(cut);
  if (cut.Type == CutType::Deg360Below) {
    // Both searches leave out v itself and so the cut's own entry: with cuts at 1, 4 and 9, the
    // one at 4 gets 9 for Below and 1 for Above.
    const auto next = map.upper_bound(v);
    return next == map.end() ? std::nullopt : std::optional(next->second);
  }
  const auto at = map.lower_bound(v);
  return at == map.begin() ? std::nullopt : std::optional(std::prev(at)->second);
}

}  // namespace

krRotarySliceNoToolResult::Layer krRotarySliceNoToolResultConverter::Convert(
    const cadcam::kr2dPolyLine<double>& profile, const cadcam::krTCylCoordSpace<double>& space,
    const std::vector<CutLine>& lines) {
  const krCutPointFactory factory(space, profile);
  Layer layer;
  for (size_t i = 0; i < profile.GetPoints().size(); ++i) {
    layer.Contour.push_back({profile.GetPoints()[i], factory.GetLengths()[i]});
  }
  for (const CutLine& line : lines) {
    Cut& cut = layer.Cuts.emplace_back();
    for (const CutLinePoint& point : line) cut.Points.push_back(factory.Create(point));
    if (IsClosed(line)) ClassifyClosedCut(cut);
  }
  DetermineCutParentsAndPartners(layer.Cuts);
  return layer;
}

void krRotarySliceNoToolResultConverter::DetermineCutParentsAndPartners(std::vector<Cut>& cuts) {
  const CrossingMap map = BuildCrossingMap(cuts);
  for (size_t i = 0; i < cuts.size(); ++i) {
    Cut& cut = cuts[i];
    cut.Parent = cut.Partner = std::nullopt;
    switch (cut.Type) {
      case CutType::Open:
        break;
      case CutType::ClosedInside:
      case CutType::ClosedOutside:
        cut.Parent = FindParent(cuts, i);
        break;
      case CutType::Deg360Below:
      case CutType::Deg360Above:
        cut.Partner = FindPartner(cut, map);
        break;
      default:
        throw misc::krException(0,
                                L"meshtools::krRotarySliceNoToolResultConverter::"
                                L"DetermineCutParentsAndPartners: Unknown cut type found");
    }
  }
}

}  // namespace meshtools
