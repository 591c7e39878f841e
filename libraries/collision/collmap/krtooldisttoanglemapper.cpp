/*
 * Turns a collision tool into its outline, the largest radius over the height, and that outline
 * into a table of angles over the distance from a pivot on the axis. The constructor shifts the
 * contour's edges to the pivot, samples them into a segment map and reads the table from its
 * polylines. Then come the index by cells and the levels of largest angles, on which the coarse
 * bounds rest, so these steps need their order. GetAngle and GetLargestAngle find their keys
 * through the cells, then interpolate or compare blocks.
 */
#include "collision/collmap/krtooldisttoanglemapper.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "mathdef/krangles.h"
#include "mathdef/krsegmentmap1d.h"

namespace collMap {
namespace {

using ProfilePoint = cadcam::krTPoint2d<double>;

constexpr int kArcSteps = 180, kContourSteps = 100;  // at most
constexpr double kPrecision = 0.1;                   // of the margin
// An arc that ends on the axis ends at sin(pi), about 1e-16 times its radius, rather than at 0;
// this still counts as closed.
constexpr double kOnAxis = 1e-12;

// Of a curve of this length that bends with the radius or less, so that it stays within the tolerance of its
// chords.
int GetSteps(double length, double radius, double tolerance, int most) {
  // A chord c of a circle of radius r stands off by about c * c / (8 * r). Radius 5 and tolerance
  // 0.01 give chords of 0.632, so a half circle takes 25 steps. A tolerance of 0 leads to the
  // largest count.
  const double chord = std::sqrt(8 * radius * tolerance);
  return length < most * chord ? static_cast<int>(length / chord) + 1 : most;
}

void InsertPiece(mathdef::krSegmentMap1d& map, ProfilePoint a, ProfilePoint b) {
  // A piece without width has no slope: the division below would be by zero.
  if (a.x == b.x) return;
  if (b.x < a.x) std::swap(a, b);
  map.InsertSegment({a.x, a.y, b.x, b.y, (b.y - a.y) / (b.x - a.x), mathdef::krSegmentMap1d::kGapTag});
}

// Angles count from the arc's lowest point. Where it comes nearer to the axis than its centre, the centre's
// radius counts.
void InsertArc(mathdef::krSegmentMap1d& map, const ProfilePoint& center, double radius, double from,
               double to, double tolerance) {
  const int steps = GetSteps(radius * (to - from), radius, tolerance, kArcSteps);
  ProfilePoint last;
  for (int i = 0; i <= steps; ++i) {
    const double angle = static_cast<double>(i) / steps * (to - from) + from;
    const ProfilePoint p(center.x - radius * std::cos(angle),
                         std::max(center.y, center.y + radius * std::sin(angle)));
    if (i > 0) InsertPiece(map, last, p);
    last = p;
  }
}

void InsertShape(mathdef::krSegmentMap1d& map, const cc::krCollPiece& piece, double tolerance) {
  RefuseMesh(piece, L"cc::krToolPrimitiveContourExtractor::Visit: not implemented yet");
  if (piece.bore) return;
  if (const auto* cylinder = piece.As<cc::krCollCylinder>()) {
    InsertPiece(map, {piece.z, cylinder->radius}, {piece.GetTop(), cylinder->radius});
  } else if (const auto* cone = piece.As<cc::krCollCone>()) {
    InsertPiece(map, {piece.z, cone->bottomRadius}, {piece.GetTop(), cone->topRadius});
  } else if (const auto* sphere = piece.As<cc::krCollSphere>()) {
    if (!piece.cut) InsertArc(map, {piece.z + sphere->radius, 0}, sphere->radius, 0, mathdef::kPi, tolerance);
  } else if (const auto* torus = piece.As<cc::krCollTorus>()) {
    const double tube = torus->tubeRadius;
    const cc::krCollCut range = piece.GetRange();
    // Turns a height above the tube's lowest point into the arc's angle: with a tube of 2, height
    // 1 gives 60 degrees and height 2 gives 90.
    const auto angleAt = [&](double height) { return mathdef::SafeAcos(1 - height / tube); };
    InsertArc(map, {piece.GetFrameHeight() + tube, torus->ringRadius}, tube, angleAt(range.lower),
              angleAt(range.upper), tolerance);
  }
}

// Where a line leaves or enters the circle about the origin, as parts of its length.
std::vector<double> FindCrossings(const ProfilePoint& start, const ProfilePoint& end, double radius) {
  const ProfilePoint way = end - start;
  const double a = way.SquaredLength(), b = start.Dot(way), c = start.SquaredLength() - radius * radius;
  // Solves a * t * t + 2 * b * t + c = 0. A line that misses or only touches the circle has no
  // crossing, nor has an edge without length. From (-10, 3) to (10, 3) with radius 5 the parts are
  // 0.3 and 0.7.
  if (!(b * b > a * c)) return {};
  const double root = std::sqrt(b * b - a * c);
  std::vector<double> parts{(-b - root) / a, (-b + root) / a};
  std::erase_if(parts, [](double part) { return !(part > 0 && part < 1); });
  return parts;
}

// The distances and angles along an edge of the contour. Nearer than the least distance there is no angle,
// and from there on all of it.
void InsertEdge(mathdef::krSegmentMap1d& map, const ProfilePoint& start, const ProfilePoint& end,
                double pivotHeight, double least, double tolerance) {
  const ProfilePoint from(start.x - pivotHeight, start.y), to(end.x - pivotHeight, end.y);
  const std::vector<double> crossings = FindCrossings(from, to, least);
  // Crossings become samples of their own, so no piece lies on both sides of the least distance.
  std::vector<double> parts = crossings;
  const int steps = GetSteps(Distance(from, to), least, tolerance, kContourSteps);
  for (int step = 0; step <= steps; ++step) parts.push_back(static_cast<double>(step) / steps);
  std::ranges::sort(parts);
  const auto getSample = [&](double part) {
    const ProfilePoint p(std::lerp(from.x, to.x, part), std::lerp(from.y, to.y, part));
    // Rounding could put a crossing just below the least distance and cost the next piece its
    // angle, so the distance is set. The exact comparison works because the parts are copies.
    const double distance = std::ranges::count(crossings, part) > 0 ? least : p.Length();
    return ProfilePoint(distance, std::max(0.0, std::atan2(p.y, p.x)));
  };
  for (size_t i = 1; i < parts.size(); ++i) {
    ProfilePoint a = getSample(parts[i - 1]), b = getSample(parts[i]);
    if (std::min(a.x, b.x) < least) a.y = b.y = 0;
    InsertPiece(map, a, b);
  }
}

}  // namespace

krToolContour GetToolContour(const cc::krCollTool& tool, double tolerance) {
  mathdef::krSegmentMap1d map;
  for (const cc::krCollPrimitive& primitive : tool.GetPrimitives())
    InsertShape(map, primitive.GetPiece(), tolerance);
  krToolContour contour;
  for (const krToolContour& piece : SegmentMapToPolylines(map)) {
    if (piece.empty()) continue;
    // Leads down to the axis at both ends of a piece, so a gap becomes an edge along the axis: a
    // cylinder of radius 3 up to 20 and a cone from 30 on give (20, 3), (20, 0), (30, 0).
    if (piece.front().y > kOnAxis) contour.emplace_back(piece.front().x, 0);
    contour.insert(contour.end(), piece.begin(), piece.end());
    if (piece.back().y > kOnAxis) contour.emplace_back(piece.back().x, 0);
  }
  return contour;
}

krToolDistToAngleMapper::krToolDistToAngleMapper(const cc::krCollTool& tool, double ballRadius,
                                                 double pivotHeight, double margin) {
  const double least = ballRadius + margin, tolerance = kPrecision * margin;
  const krToolContour contour = GetToolContour(tool, tolerance);
  mathdef::krSegmentMap1d map;
  for (size_t i = 0; i + 1 < contour.size(); ++i)
    InsertEdge(map, contour[i], contour[i + 1], pivotHeight, least, tolerance);
  for (const krToolContour& piece : SegmentMapToPolylines(map)) {
    for (const ProfilePoint& p : piece) {
      // Distances in the table strictly increase, since slopes and interpolation divide by their
      // differences. A jump up at one distance moves to the next larger double; a drop there is
      // left out.
      if (table_.empty() || p.x > table_.back().x)
        table_.push_back(p);
      else if (p.x == table_.back().x && p.y > table_.back().y)  // beside the ball, where the neck begins
        table_.emplace_back(std::nextafter(p.x, HUGE_VAL), p.y);
    }
  }

  // Without two entries there is no range to divide; FindKey then returns before it looks at the
  // cells.
  if (table_.size() > 1) {
    start_ = table_.front().x;
    const double length = table_.back().x - start_;
    cellsPerLength_ = kCells / length;
    size_t key = 0;
    for (size_t i = 0; i < kCells; ++i) {
      // Rounding must not lead behind the key of a distance.
      while (table_[key].x < start_ + (static_cast<double>(i) / kCells - 1e-9) * length) ++key;
      cells_.push_back(key);
    }
  }
  largest_.emplace_back();
  for (const ProfilePoint& p : table_) largest_[0].push_back(p.y);
  // Each value is the maximum of two adjoining blocks of the level before. Six entries give levels
  // of 6, 5 and 3 values.
  for (size_t width = 1; 2 * width <= table_.size(); width *= 2) {
    const std::vector<double>& half = largest_.back();
    std::vector<double> level;
    for (size_t i = 0; i + width < half.size(); ++i) level.push_back(std::max(half[i], half[i + width]));
    largest_.push_back(std::move(level));
  }
  FindBounds();
  FindCorners();
}

void krToolDistToAngleMapper::FindBounds() {
  constexpr double kRounding = 1e-6;
  const double length = (GetReach() - start_) / kCells;
  for (size_t i = 0; i < kCells; ++i) {
    const auto cell = static_cast<double>(i);
    // The widened cell and the added 1e-6 outweigh the rounding of the cell index and of the
    // float, so that the bound doesn't fall below the exact angle.
    bounds_.push_back(
        static_cast<float>(kRounding + GetLargestAngle(start_ + (cell - kRounding) * length,
                                                       start_ + (cell + 1 + kRounding) * length)));
  }
  // Every level keeps kCells values, so that GetAngleBound finds its place by multiplication;
  // blocks that would pass the end stop at the last cell.
  for (size_t width = 1; width < kCells; width *= 2) {
    const size_t half = bounds_.size() - kCells;
    for (size_t i = 0; i < kCells; ++i)
      bounds_.push_back(std::max(bounds_[half + i], bounds_[half + std::min(i + width, kCells - 1)]));
  }
}

void krToolDistToAngleMapper::FindCorners() {
  constexpr double kStraight = 1e-9;
  const auto getSlope = [&](size_t i) {
    return (table_[i].y - table_[i - 1].y) / (table_[i].x - table_[i - 1].x);
  };
  for (size_t i = 0; i < table_.size(); ++i) {
    // The angle counts as level before the first entry and as falling without limit after the
    // last, so the reach is a corner too.
    const double before = i > 0 ? getSlope(i) : 0, after = i + 1 < table_.size() ? getSlope(i + 1) : -1e308;
    if (before > after + kStraight) corners_.push_back({table_[i].x, before, after});
    if (before > 0 && after < 0) peaks_.push_back(table_[i].x);
  }
}

// The angle between the plane's normal and the way to a point of it grows with the distance. A tool leans
// farthest over the plane, to either side, where their sum or their difference is largest.
std::vector<double> krToolDistToAngleMapper::GetTouchingDistances(double planeDistance, double from,
                                                                  double to) const {
  std::vector<double> distances;
  auto corner = std::ranges::upper_bound(corners_, std::max(planeDistance, from), {}, &Corner::distance);
  for (; corner != corners_.end() && corner->distance < to; ++corner) {
    const double distance = corner->distance;
    // The slope of acos(planeDistance / distance). A plane 3 away gives 3 / 5 / 4 = 0.15 radians
    // per length at distance 5, so a corner with slopes 0.1 and -0.2 qualifies: the sums are 0.25
    // and -0.05.
    const double growth =
        planeDistance / distance / std::sqrt(distance * distance - planeDistance * planeDistance);
    const auto isHighest = [&](double slope) {
      return corner->slopeBefore + slope >= 0 && corner->slopeAfter + slope <= 0;
    };
    if (isHighest(growth) || isHighest(-growth)) distances.push_back(distance);
  }
  return distances;
}

size_t krToolDistToAngleMapper::FindKey(double distance) const {
  if (table_.empty() || distance <= table_.front().x) return 0;
  if (distance > table_.back().x) return table_.size();
  const size_t cell = GetCell(distance), key = cells_[cell];
  const size_t next = cell + 1 < kCells ? cells_[cell + 1] : table_.size() - 1;
  // Around the ball thousands of entries lie in one cell.
  const auto isBefore = [](const ProfilePoint& entry, double x) { return entry.x < x; };
  return std::lower_bound(table_.begin() + key, table_.begin() + next, distance, isBefore) - table_.begin();
}

double krToolDistToAngleMapper::GetAngle(double distance) const {
  return GetAngle(distance, FindKey(distance));
}

double krToolDistToAngleMapper::GetAngle(double distance, size_t i) const {
  // The key past the end stands for distances beyond the reach. Key 0 also covers those nearer
  // than the first entry, which get its angle.
  if (i == table_.size()) return 0;
  if (i == 0 || table_[i].x == distance) return table_[i].y;
  const ProfilePoint &before = table_[i - 1], &after = table_[i];
  return before.y + (after.y - before.y) * (distance - before.x) / (after.x - before.x);
}

double krToolDistToAngleMapper::GetLargestAngle(double fromDistance, double toDistance) const {
  const size_t first = FindKey(fromDistance), end = FindKey(toDistance);
  const double ends = std::max(GetAngle(fromDistance, first), GetAngle(toDistance, end));
  // Both ends lie between the same two entries, where the angle runs straight.
  if (first >= end) return ends;
  // Two blocks of a power of two cover the entries and may overlap: for keys 3 to 8 that is level
  // 2, with blocks from 3 and from 5.
  const auto level = static_cast<size_t>(std::bit_width(end - first)) - 1;
  const std::vector<double>& largest = largest_[level];
  return std::max({ends, largest[first], largest[end - (size_t{1} << level)]});
}

}  // namespace collMap
