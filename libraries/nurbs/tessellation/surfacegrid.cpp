#include "nurbs/tessellation/surfacegrid.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/closestpointontriangle.h"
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
  std::vector<Point> points;
  for (const cadcam::krControlPoint& p : kit::ChangeKnots(line, std::move(knots)).points) {
    points.push_back(kit::ToPoint(p));
  }
  double lastLength = 0;
  for (size_t span = 0; span < spans; ++span) {
    const Point* p = &points[span * degree];
    double bend = 0, length = 0;
    for (size_t i = 1; i <= degree; ++i) length += (p[i] - p[i - 1]).Length();
    for (size_t i = 2; i <= degree; ++i) bend = std::max(bend, (p[i] - 2 * p[i - 1] + p[i - 2]).Length());
    // A polynomial is at most an eighth of its second derivative away from its chord.
    double deviation = static_cast<double>(degree * (degree - 1)) / 8 * bend;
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
  while (needU.Get().first + needV.Get().first + twist / (needU.count * needV.count) > tolerance) {
    (needU.Get() > needV.Get() ? needU : needV).count *= 1.05;
    if (!(needU.count * needV.count < kMostCells)) throw PX_SPACE::krPyxMesherAdaptersException(9503);
  }
  return {needU.count, needV.count};
}

std::vector<double> GetMiddles(const std::vector<double>& lines) {
  std::vector<double> middles;
  for (size_t i = 1; i < lines.size(); ++i) middles.push_back(0.5 * (lines[i - 1] + lines[i]));
  return middles;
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

// Looks at every cell and adds lines where one isn't flat. False when all are.
bool Refine(const kit::Surface& surface, const GridSettings& settings, SurfaceGrid& grid) {
  const size_t rows = grid.u.size(), columns = grid.v.size();
  if (!(double(rows) * double(columns) < kMostCells)) throw PX_SPACE::krPyxMesherAdaptersException(9503);
  const std::vector<double> middleU = GetMiddles(grid.u), middleV = GetMiddles(grid.v);
  const std::vector<Point> corners = kit::EvaluateGrid(surface, grid.u, grid.v);
  const std::vector<Point> alongU = kit::EvaluateGrid(surface, middleU, grid.v);
  const std::vector<Point> alongV = kit::EvaluateGrid(surface, grid.u, middleV);
  const std::vector<Point> centres = kit::EvaluateGrid(surface, middleU, middleV);
  std::vector<bool> markedU(rows - 1), markedV(columns - 1);
  const double maxLength = settings.maxEdgeLength > 0 ? settings.maxEdgeLength * (1 + 1e-9) : INFINITY;
  for (size_t i = 0; i + 1 < rows; ++i) {
    for (size_t j = 0; j + 1 < columns; ++j) {
      const Point &a = corners[i * columns + j], &b = corners[(i + 1) * columns + j],
                  &c = corners[(i + 1) * columns + j + 1], &d = corners[i * columns + j + 1];
      const double bendU = std::max(GetDistanceToSegment(alongU[i * columns + j], a, b),
                                    GetDistanceToSegment(alongU[i * columns + j + 1], d, c));
      const double bendV = std::max(GetDistanceToSegment(alongV[i * (columns - 1) + j], a, d),
                                    GetDistanceToSegment(alongV[(i + 1) * (columns - 1) + j], b, c));
      const auto getSag = [&] {
        const Point& centre = centres[i * (columns - 1) + j];
        const auto [flatter, other] = std::minmax(
            {GetDistanceToQuadrangle(centre, a, b, c, d), GetDistanceToQuadrangle(centre, b, c, d, a)});
        return settings.hasCutCells ? other : flatter;
      };
      const double lengthU = std::max((b - a).Length(), (c - d).Length());
      const double lengthV = std::max((d - a).Length(), (c - b).Length());
      bool splitU = bendU > settings.tolerance || lengthU > maxLength;
      bool splitV = bendV > settings.tolerance || lengthV > maxLength;
      if (const double sag = splitU || splitV ? 0 : getSag(); sag > settings.tolerance) {
        // Both bend a little, or the cell is twisted: then the longer side is split.
        const bool isTwist = std::max(bendU, bendV) < 0.25 * sag;
        (isTwist ? lengthU > lengthV : bendU > bendV) ? splitU = true : splitV = true;
      }
      if (splitU) markedU[i] = true;
      if (splitV) markedV[j] = true;
    }
  }
  const bool hasSplitU = SplitIntervals(grid.u, markedU, surface.knotsU);
  const bool hasSplitV = SplitIntervals(grid.v, markedV, surface.knotsV);
  return hasSplitU || hasSplitV;
}

}  // namespace

double GetDistanceToSegment(const Point& p, const Point& a, const Point& b) {
  const Point chord = b - a, offset = p - a;
  const double square = chord.SquaredLength();
  return (offset - (square > 0 ? std::clamp(offset.Dot(chord) / square, 0.0, 1.0) : 0) * chord).Length();
}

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
  const auto [countU, countV] = CountPieces(u, v, GetTwist(surface), settings.tolerance);
  SurfaceGrid grid{PlaceLines(u, countU, settings.maxEdgeLength),
                   PlaceLines(v, countV, settings.maxEdgeLength)};
  // What was measured are bounds for single spans; places where they don't hold end soon.
  constexpr int kMostPasses = 30;
  for (int pass = 0; pass < kMostPasses && Refine(surface, settings, grid); ++pass) {
  }
  return grid;
}

}  // namespace lattix
