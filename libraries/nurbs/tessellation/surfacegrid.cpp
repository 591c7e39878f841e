#include "nurbs/tessellation/surfacegrid.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/closestpointontriangle.h"
#include "cadcam/spatial/distancetosegment.h"
#include "nurbs/kit/kitpolyline.h"
#include "nurbs/tessellation/krpyxmesheradaptersexception.h"

namespace lattix {
namespace {

using kit::Interval;
using kit::Point;

constexpr double kMostCells = 2e7;

// What decides about the lines across one direction of a surface.
struct Direction {
  std::vector<double> knots;  // different ones
  // For the span behind each knot: how far the surface is from its chord there, and its length.
  std::vector<double> deviations, lengths;
  std::vector<double> folds;  // knots that need a line
};

// Adds what one line of control points says; the surface's own lines lie between these.
void Measure(const kit::Curve& line, double tolerance, Direction& direction) {
  const size_t degree = static_cast<size_t>(line.degree), spans = direction.lengths.size();
  // With every knot as often as the degree, each span has control points of its own.
  std::vector<double> knots{line.knots.front()};
  for (const double knot : direction.knots) knots.insert(knots.end(), degree, knot);
  knots.push_back(line.knots.back());
  const kit::Curve pieces = kit::ChangeKnots(line, std::move(knots));
  std::vector<Point> points;
  for (const cadcam::krControlPoint& p : pieces.points) points.push_back(kit::ToPoint(p));
  double lastLength = 0;
  for (size_t span = 0; span < spans; ++span) {
    const Point* p = &points[span * degree];
    double length = 0;
    for (size_t i = 1; i <= degree; ++i) length += (p[i] - p[i - 1]).Length();
    double deviation = kit::BoundDeviation(std::span(pieces.points).subspan(span * degree, degree + 1));
    if (span > 0) {
      const Point before = p[0] - p[-1], behind = p[1] - p[0];
      if (before.SquaredLength() > 0 && behind.SquaredLength() > 0) {
        const double turn =
            (behind.Normalized() - before.Normalized()).Length() * std::min(length, lastLength);
        if (turn > tolerance) {
          direction.folds.push_back(direction.knots[span]);
        } else {
          deviation += turn / 8;  // many small folds are a curve
        }
      }
    }
    direction.deviations[span] = std::max(direction.deviations[span], deviation);
    direction.lengths[span] = std::max(direction.lengths[span], length);
    lastLength = length;
  }
}

// The different ones. Few long spans are cut into shorter ones: a surface of high degree may bend in one
// place only, and control points say the less about it the farther they are apart.
std::vector<double> GetMeasuredKnots(std::vector<double> knots, int degree) {
  knots.erase(std::unique(knots.begin(), knots.end()), knots.end());
  constexpr size_t kWantedSpans = 32;
  const size_t pieces = degree > 1 ? kWantedSpans / (knots.size() - 1) : 1;
  if (pieces < 2) return knots;
  std::vector<double> result;
  for (size_t i = 0; i + 1 < knots.size(); ++i) {
    for (size_t k = 0; k < pieces; ++k) {
      result.push_back(
          std::lerp(knots[i], knots[i + 1], static_cast<double>(k) / static_cast<double>(pieces)));
    }
  }
  result.push_back(knots.back());
  return result;
}

Direction MeasureAlongU(const kit::Surface& surface, double tolerance) {
  Direction direction;
  direction.knots = GetMeasuredKnots(surface.knotsU, surface.degreeU);
  direction.deviations.resize(direction.knots.size() - 1);
  direction.lengths.resize(direction.knots.size() - 1);
  for (size_t column = 0; column < surface.columns; ++column) {
    kit::Curve line{surface.degreeU, {}, surface.knotsU};
    for (size_t row = 0; row < surface.rows; ++row) line.points.push_back(surface.GetPoint(row, column));
    Measure(line, tolerance, direction);
  }
  direction.folds.push_back(direction.knots.front());
  direction.folds.push_back(direction.knots.back());
  std::sort(direction.folds.begin(), direction.folds.end());
  direction.folds.erase(std::unique(direction.folds.begin(), direction.folds.end()), direction.folds.end());
  return direction;
}

// Lines at all folds, and between them about so many pieces in all, shorter where the surface bends more.
std::vector<double> PlaceLines(const Direction& direction, double count, double maxEdgeLength) {
  const size_t spans = direction.lengths.size();
  double bends = 0, length = 0;
  for (size_t i = 0; i < spans; ++i) {
    bends += std::sqrt(direction.deviations[i]);
    length += direction.lengths[i];
  }
  // How many pieces there are up to each knot.
  std::vector<double> pieces{0};
  for (size_t i = 0; i < spans; ++i) {
    const double share = length > 0 ? direction.lengths[i] / length : 1.0 / static_cast<double>(spans);
    double need =
        count * (bends > 0 ? 0.95 * std::sqrt(direction.deviations[i]) / bends + 0.05 * share : share);
    if (maxEdgeLength > 0) need = std::max(need, direction.lengths[i] / maxEdgeLength);
    pieces.push_back(pieces.back() + need);
  }
  const auto getPieces = [&](double knot) {
    return pieces[static_cast<size_t>(std::lower_bound(direction.knots.begin(), direction.knots.end(), knot) -
                                      direction.knots.begin())];
  };
  std::vector<double> lines{direction.folds.front()};
  size_t span = 0;
  for (size_t fold = 1; fold < direction.folds.size(); ++fold) {
    const double start = getPieces(direction.folds[fold - 1]),
                 need = getPieces(direction.folds[fold]) - start;
    const double steps = std::max(1.0, std::ceil(need - 0.01));
    if (!(steps < kMostCells)) throw PX_SPACE::krPyxMesherAdaptersException(9503);
    for (double step = 1; step < steps; ++step) {
      const double wanted = start + need * step / steps;
      while (pieces[span + 1] < wanted) ++span;
      const double width = pieces[span + 1] - pieces[span];
      const double line = std::lerp(direction.knots[span], direction.knots[span + 1],
                                    width > 0 ? (wanted - pieces[span]) / width : 0);
      if (line > lines.back() && line < direction.folds[fold]) lines.push_back(line);
    }
    lines.push_back(direction.folds[fold]);
  }
  return lines;
}

// How far the middle of the surface is from its corners' diagonals, if it has no other bend. What lies in
// their plane doesn't count: cells of a cone are narrower at one end, but flat.
double GetTwist(const kit::Surface& surface) {
  const Point a = kit::ToPoint(surface.net.front()), b = kit::ToPoint(surface.GetPoint(surface.rows - 1, 0)),
              c = kit::ToPoint(surface.net.back()),
              d = kit::ToPoint(surface.GetPoint(0, surface.columns - 1));
  const Point normal = (c - a).Cross(d - b);
  const double length = normal.Length();
  return length > 0 ? 0.25 * std::abs((a - b + c - d).Dot(normal)) / length : 0;
}

// How many pieces each direction needs, for the smallest number of cells.
std::pair<double, double> CountPieces(const Direction& u, const Direction& v, double twist,
                                      double tolerance) {
  struct Need {
    double bend = 0, length = 0, count = 1;
    explicit Need(const Direction& direction) {
      for (size_t i = 0; i < direction.lengths.size(); ++i) {
        bend += std::sqrt(direction.deviations[i]);
        length += direction.lengths[i];
      }
      bend *= bend;
    }
    std::pair<double, double> Get() const { return {bend / (count * count), length / count}; }
  };
  Need needU(u), needV(v);
  for (;;) {
    const auto [bendU, lengthU] = needU.Get();
    const auto [bendV, lengthV] = needV.Get();
    const double rest = twist / (needU.count * needV.count);
    if (bendU + bendV + rest <= tolerance) break;
    // Against a twist both help alike: then pieces of the same length are best.
    const bool isTwist = rest > bendU + bendV;
    ((isTwist ? lengthU > lengthV : bendU > bendV) ? needU : needV).count *= 1.05;
    if (!(needU.count * needV.count < kMostCells)) throw PX_SPACE::krPyxMesherAdaptersException(9503);
  }
  return {needU.count, needV.count};
}

// With evenly spaced ones between neighbours.
std::vector<double> AddSteps(const std::vector<double>& lines, size_t steps) {
  std::vector<double> result{lines.front()};
  for (size_t i = 1; i < lines.size(); ++i) {
    for (size_t k = 1; k < steps; ++k) {
      result.push_back(
          std::lerp(lines[i - 1], lines[i], static_cast<double>(k) / static_cast<double>(steps)));
    }
    result.push_back(lines[i]);
  }
  return result;
}

// Adds a line in each marked interval: at the knot next to its middle, if there is one in its middle half.
bool SplitIntervals(std::vector<double>& lines, const std::vector<bool>& isMarked,
                    const std::vector<double>& knots) {
  std::vector<double> added;
  for (size_t i = 0; i + 1 < lines.size(); ++i) {
    if (!isMarked[i]) continue;
    const double middle = 0.5 * (lines[i] + lines[i + 1]), quarter = 0.25 * (lines[i + 1] - lines[i]);
    double line = middle;
    const auto next = std::lower_bound(knots.begin(), knots.end(), middle);
    for (const auto knot : {next, next == knots.begin() ? next : next - 1}) {
      if (knot == knots.end() || std::abs(*knot - middle) > quarter) continue;
      if (line == middle || std::abs(*knot - middle) < std::abs(line - middle)) line = *knot;
    }
    if (line > lines[i] && line < lines[i + 1]) added.push_back(line);
  }
  const auto middle = lines.insert(lines.end(), added.begin(), added.end());
  std::inplace_merge(lines.begin(), middle, lines.end());
  return !added.empty();
}

// Between neighbouring lines: those that are too wide for one of their cells.
struct WideIntervals {
  std::vector<bool> u, v;
  size_t smallCells = 0;  // that could be twice as long
};

// One between four lines, and places on it: so many steps along each side.
struct Cell {
  const Point* first;
  size_t stride, steps;
  const Point& Get(size_t i, size_t j) const { return first[i * stride + j]; }
};
struct Bends {
  double u = 0, v = 0;  // of its sides
  double inside = 0;    // how far the surface is from the triangles
};

Bends MeasureCell(const Cell& cell, const GridSettings& settings) {
  const size_t steps = cell.steps;
  const Point &a = cell.Get(0, 0), &b = cell.Get(steps, 0), &c = cell.Get(steps, steps),
              &d = cell.Get(0, steps);
  Bends bends;
  for (size_t k = 1; k < steps; ++k) {
    bends.u = std::max({bends.u, GetDistanceToSegment(cell.Get(k, 0), a, b),
                        GetDistanceToSegment(cell.Get(k, steps), d, c)});
    bends.v = std::max({bends.v, GetDistanceToSegment(cell.Get(0, k), a, d),
                        GetDistanceToSegment(cell.Get(steps, k), b, c)});
  }
  if (std::max(bends.u, bends.v) > settings.tolerance) return bends;
  double own = 0, other = 0;  // with either diagonal
  for (size_t k = 1; k < steps; ++k) {
    for (size_t l = 1; l < steps; ++l) {
      own = std::max(own, GetDistanceToQuadrangle(cell.Get(k, l), a, b, c, d));
      other = std::max(other, GetDistanceToQuadrangle(cell.Get(k, l), b, c, d, a));
    }
  }
  bends.inside = settings.hasCutCells ? std::max(own, other) : std::min(own, other);
  return bends;
}

// Looks at every cell. More steps across one find places where the surface winds.
WideIntervals FindWideIntervals(const kit::Surface& surface, const GridSettings& settings, size_t steps,
                                const SurfaceGrid& grid) {
  const size_t rows = grid.u.size() - 1, columns = grid.v.size() - 1;
  if (!(double(rows) * double(columns) < kMostCells)) throw PX_SPACE::krPyxMesherAdaptersException(9503);
  WideIntervals wide{std::vector<bool>(rows), std::vector<bool>(columns)};
  const double maxLength = settings.maxEdgeLength > 0 ? settings.maxEdgeLength * (1 + 1e-9) : INFINITY;
  const std::vector<double> placesV = AddSteps(grid.v, steps);
  const auto look = [&](const Cell& cell, size_t i, size_t j) {
    const Point &a = cell.Get(0, 0), &b = cell.Get(steps, 0), &c = cell.Get(steps, steps),
                &d = cell.Get(0, steps);
    const Bends bends = MeasureCell(cell, settings);
    const double lengthU = std::max((b - a).Length(), (c - d).Length());
    const double lengthV = std::max((d - a).Length(), (c - b).Length());
    bool splitU = bends.u > settings.tolerance || lengthU > maxLength;
    bool splitV = bends.v > settings.tolerance || lengthV > maxLength;
    if (!splitU && !splitV && bends.inside > settings.tolerance) {
      // Both bend a little, or the cell is twisted: then the longer side is split.
      const bool isTwist = std::max(bends.u, bends.v) < 0.25 * bends.inside;
      (isTwist ? lengthU > lengthV : bends.u > bends.v) ? splitU = true : splitV = true;
    }
    if (splitU) wide.u[i] = true;
    if (splitV) wide.v[j] = true;
    // Twice as long it bends four times as much.
    const double leastBend = std::min(rows > 1 ? bends.u : INFINITY, columns > 1 ? bends.v : INFINITY);
    wide.smallCells += !splitU && !splitV && bends.inside + 3 * leastBend <= settings.tolerance;
  };
  constexpr size_t kRowsAtOnce = 32;  // all places of a fine grid would take gigabytes
  for (size_t first = 0; first < rows; first += kRowsAtOnce) {
    const size_t last = std::min(first + kRowsAtOnce, rows);
    const auto start = grid.u.begin() + static_cast<std::ptrdiff_t>(first);
    const std::vector<double> lines(start, start + static_cast<std::ptrdiff_t>(last - first + 1));
    const std::vector<Point> points = kit::EvaluateGrid(surface, AddSteps(lines, steps), placesV);
    for (size_t i = first; i < last; ++i) {
      for (size_t j = 0; j < columns; ++j)
        look({&points[steps * ((i - first) * placesV.size() + j)], placesV.size(), steps}, i, j);
    }
  }
  return wide;
}

// False when there are none.
bool SplitWideIntervals(const kit::Surface& surface, const WideIntervals& wide, SurfaceGrid& grid) {
  const bool hasSplitU = SplitIntervals(grid.u, wide.u, surface.knotsU);
  const bool hasSplitV = SplitIntervals(grid.v, wide.v, surface.knotsV);
  return hasSplitU || hasSplitV;
}

}  // namespace

double GetDistanceToQuadrangle(const Point& p, const Point& a, const Point& b, const Point& c,
                               const Point& d) {
  return std::min((cadcam::ClosestPointOnTriangle3d({a, b, c}, p) - p).Length(),
                  (cadcam::ClosestPointOnTriangle3d({a, c, d}, p) - p).Length());
}

SurfaceGrid ChooseGrid(const kit::Surface& surface, const GridSettings& wanted) {
  // Cells are looked at in a few places only; between them the surface may be a little farther away.
  GridSettings settings = wanted;
  settings.tolerance *= 0.9;
  const Direction u = MeasureAlongU(surface, settings.tolerance);
  const Direction v = MeasureAlongU(kit::Transpose(surface), settings.tolerance);
  auto [countU, countV] = CountPieces(u, v, GetTwist(surface), settings.tolerance);
  SurfaceGrid grid;
  WideIntervals wide;
  // Where many lines are too far apart, all come closer together: one between each two would be too many.
  for (int attempt = 0; attempt < 8; ++attempt) {
    grid = {PlaceLines(u, countU, settings.maxEdgeLength), PlaceLines(v, countV, settings.maxEdgeLength)};
    wide = FindWideIntervals(surface, settings, 2, grid);
    const auto areMany = [](const std::vector<bool>& marks) {
      return 3 * static_cast<size_t>(std::count(marks.begin(), marks.end(), true)) > marks.size();
    };
    const bool isWideU = areMany(wide.u), isWideV = areMany(wide.v);
    if (!isWideU && !isWideV) break;
    if (isWideU) countU *= 1.15;
    if (isWideV) countV *= 1.15;
  }
  // What was measured are bounds for single spans; places where they don't hold end soon.
  constexpr int kMostPasses = 30;
  for (const size_t steps : {2, 3}) {
    if (steps > 2) wide = FindWideIntervals(surface, settings, steps, grid);
    for (int pass = 0; pass < kMostPasses && SplitWideIntervals(surface, wide, grid); ++pass)
      wide = FindWideIntervals(surface, settings, steps, grid);
  }
  grid.hasSmallCells = 3 * wide.smallCells > (grid.u.size() - 1) * (grid.v.size() - 1);
  return grid;
}

}  // namespace lattix
