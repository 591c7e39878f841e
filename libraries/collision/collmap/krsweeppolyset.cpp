/*
 * Computes with flat regions cut into columns along x. From its x up to the next one, each column
 * has the same section: sorted boundaries in y, a start and an end by turns. Results grow through
 * AddCrossSection in ascending x, which merges columns that are equal. Two regions are combined by
 * walking along both in Sweep, changes in y treat each section for itself, and changes in x go
 * through Transpose or a moving window. Where a coordinate is an angle, it lies between -pi and
 * pi, and the periodic functions have to carry on across that seam.
 */
#include "collision/collmap/krsweeppolyset.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace collMap {
namespace {

using namespace cadcam::krContourArcFitterInternal;
using mathdef::kPi;
using Boundaries = krSweepPolySet::Boundaries;
using Column = krSweepPolySet::krColumn;

constexpr double kEnd = 1e308;
// Seams of the circle that lie no farther apart are closed.
constexpr double kSeam = 1e-12;

// A last column that isn't empty has no end of its own and reaches up to kEnd.
double GetEnd(const std::vector<Column>& columns, size_t i) {
  return i + 1 < columns.size() ? columns[i + 1].x : kEnd;
}

// combine(a, b) gives the section of the result from the sections of both, of which none is changed.
template <class Function>
krSweepPolySet Sweep(const krSweepPolySet& setA, const krSweepPolySet& setB, const Function& combine) {
  const std::vector<Column>&a = setA.GetColumns(), &b = setB.GetColumns();
  const Boundaries none;
  krSweepPolySet result;
  // i and j count the columns that have begun, so the sections in force are those before them.
  // Columns at 0 and 4 in one region and at 2 and 4 in the other give sections at 0, 2 and 4.
  for (size_t i = 0, j = 0; i < a.size() || j < b.size();) {
    const double x = std::min(i < a.size() ? a[i].x : kEnd, j < b.size() ? b[j].x : kEnd);
    // Both may move on at the same x, which gives one section there, as AddCrossSection refuses a
    // second one.
    if (i < a.size() && a[i].x == x) ++i;
    if (j < b.size() && b[j].x == x) ++j;
    result.AddCrossSection(x,
                           combine(i > 0 ? a[i - 1].boundaries : none, j > 0 ? b[j - 1].boundaries : none));
  }
  return result;
}

template <class Function>
krSweepPolySet ChangeSections(const krSweepPolySet& set, const Function& change) {
  krSweepPolySet result;
  for (const Column& column : set.GetColumns()) result.AddCrossSection(column.x, change(column.boundaries));
  return result;
}

Boundaries GrowAroundCircle(const Boundaries& section, double margin) {
  Boundaries grown;
  for (size_t i = 0; i < section.size(); i += 2) {
    const double low = section[i] - margin, high = section[i + 1] + margin;
    AddInterval(grown, low, high);
    if (low < -kPi) AddInterval(grown, low + 2 * kPi, high + 2 * kPi);
    if (high > kPi) AddInterval(grown, low - 2 * kPi, high - 2 * kPi);
  }
  return grown;
}

// Takes the margin at the seam as well. Where a region runs across it, the caller has to join the
// parts before.
Boundaries Shrink(const Boundaries& section, double margin) {
  Boundaries shrunk;
  for (size_t i = 0; i < section.size(); i += 2) {
    AddInterval(shrunk, section[i] + margin, section[i + 1] - margin);
  }
  return shrunk;
}

Boundaries ClipToCircle(Boundaries section) {
  IntersectIntervals(section, {-kPi, kPi});
  return section;
}

void Unite(Boundaries& section, const Boundaries& added) {
  for (size_t i = 0; i < added.size(); i += 2) AddInterval(section, added[i], added[i + 1]);
}

// The union of the sections in a window that moves on.
class SectionWindow {
 public:
  // Only the address is kept, so the section has to outlive the window.
  void Append(const Boundaries& section) {
    sections_.push_back(&section);
    Unite(newer_, section);
  }
  // Needs a section in the window. When older_ runs out, it is made anew from the newest section
  // back to the first. For A, B and C it holds C, B+C and A+B+C, and taking off the last one drops
  // A. So a section is visited twice at most, instead of once for each position of the window.
  void DropFirst() {
    if (older_.empty()) {
      for (size_t i = sections_.size(); i-- > first_;) {
        older_.push_back(older_.empty() ? Boundaries() : older_.back());
        Unite(older_.back(), *sections_[i]);
      }
      // These sections are now part of older_; left here, they would never be dropped.
      newer_.clear();
    }
    older_.pop_back();
    ++first_;
  }
  Boundaries GetUnion() const {
    Boundaries all = newer_;
    if (!older_.empty()) Unite(all, older_.back());
    return all;
  }

 private:
  std::vector<const Boundaries*> sections_;
  size_t first_ = 0;
  std::vector<Boundaries> older_;  // each with all older ones behind it, the first section's last
  Boundaries newer_;               // what came since these were made
};

// Grown by the margin to both sides, round the circle of x.
krSweepPolySet DilateX(const krSweepPolySet& set, double margin) {
  const std::vector<Column>& columns = set.GetColumns();
  std::vector<const Boundaries*> sections;
  std::vector<double> starts, ends;  // both ascend
  // The copies a turn earlier and later bring in what grows over the seam. A column from 3 to 3.1
  // with a margin of 0.2 covers 2.8 to pi, and its earlier copy -pi to -2.98. Turns and columns
  // both go upwards, which keeps starts and ends in order.
  for (const double turn : {-2 * kPi, 0.0, 2 * kPi}) {
    for (size_t i = 0; i + 1 < columns.size(); ++i) {
      const double start = columns[i].x - margin + turn, end = columns[i + 1].x + margin + turn;
      if (end <= -kPi || start >= kPi || columns[i].boundaries.empty()) continue;
      sections.push_back(&columns[i].boundaries);
      starts.push_back(std::max(start, -kPi));
      ends.push_back(std::min(end, kPi));
    }
  }
  krSweepPolySet result;
  SectionWindow window;
  for (size_t first = 0, next = 0; first < ends.size();) {
    // The next place where a section enters or leaves the window. All that happens at this x is
    // done before the union is taken.
    const double x = next < starts.size() ? std::min(starts[next], ends[first]) : ends[first];
    for (; next < starts.size() && starts[next] == x; ++next) window.Append(*sections[next]);
    for (; first < next && ends[first] == x; ++first) window.DropFirst();
    result.AddCrossSection(x, window.GetUnion());
  }
  return result;
}

// The shortest range round the circle is all but the widest gap. For -3 to -2 and 2 to 3, the gap
// across the seam is 0.28 and the one between is 4, so the range is 2 to 4.28. Its end may thus
// lie beyond pi. Something has to be covered.
std::pair<double, double> GetCircularRange(const Boundaries& covered) {
  double low = covered.front(), high = covered.back(), widest = low + 2 * kPi - high;
  for (size_t i = 1; i + 1 < covered.size(); i += 2) {
    if (covered[i + 1] - covered[i] <= widest) continue;
    widest = covered[i + 1] - covered[i];
    low = covered[i + 1];
    high = covered[i] + 2 * kPi;
  }
  return {low, high};
}

// Round the circle, for angles that lie on it: as std::remainder, which takes five times as long.
double GetWayRound(double difference) {
  const double way = std::abs(difference);
  return way > kPi ? std::abs(way - 2 * kPi) : way;
}

// The section must not be empty, as its first or last boundary is returned for a y outside.
double GetNearest(const Boundaries& section, double y) {
  const auto above = std::lower_bound(section.begin(), section.end(), y);
  if (above == section.begin()) return section.front();
  if (above == section.end()) return section.back();
  // Boundaries at odd places end an interval. In {1, 2, 5, 7}, 6 finds the 7 at place 3 and is
  // inside; 3 finds the 5 at place 2 and goes to the 2, which is nearer.
  const bool isInside = (above - section.begin()) % 2 == 1;
  return isInside ? y : *above - y < y - above[-1] ? *above : above[-1];
}

}  // namespace

void krSweepPolySet::AddCrossSection(double x, Boundaries boundaries) {
  // Written so that an x that is no number is refused as well.
  if (!columns_.empty() && !(x > columns_.back().x)) {
    throw misc::krException(0, L"The columns of a region have to follow each other");
  }
  if (boundaries.size() % 2 != 0) throw misc::krException(0, L"An interval of a region has no end");
  // Repeated sections and empty ones at the start add nothing. So the first column is never empty,
  // and equal neighbours become one.
  if (columns_.empty() ? boundaries.empty() : columns_.back().boundaries == boundaries) return;
  columns_.push_back({x, std::move(boundaries)});
}

krSweepPolySet MakeRectangle(double halfWidth, double halfHeight, const krMapPoint& center) {
  krSweepPolySet result;
  // Without a positive size in both directions the region stays empty.
  if (!(halfWidth > 0 && halfHeight > 0)) return result;
  result.AddCrossSection(center.x - halfWidth, {center.y - halfHeight, center.y + halfHeight});
  result.AddCrossSection(center.x + halfWidth, {});
  return result;
}

krSweepPolySet Transpose(const krSweepPolySet& set) {
  struct Edge {
    double y, x0, x1;
  };
  const std::vector<Column>& columns = set.GetColumns();
  std::vector<Edge> edges;
  for (size_t i = 0; i < columns.size(); ++i) {
    // Each boundary is a level edge, as long as its column.
    for (double y : columns[i].boundaries) edges.push_back({y, columns[i].x, GetEnd(columns, i)});
  }
  std::sort(edges.begin(), edges.end(), [](const Edge& a, const Edge& b) { return a.y < b.y; });

  krSweepPolySet result;
  Boundaries section;
  // Neighbouring columns share their ends, which cancel out.
  const auto toggle = [&](double x) {
    // The section along x changes by the ends of the edges at this y. For a square from 0 to 2,
    // the lower edge puts in 0 and 2, and the upper one takes them out again. Comparing exactly is
    // enough, because an edge ends at the very number at which the next column begins.
    const auto at = std::lower_bound(section.begin(), section.end(), x);
    if (at != section.end() && *at == x) {
      section.erase(at);
    } else {
      section.insert(at, x);
    }
  };
  for (size_t i = 0; i < edges.size(); ++i) {
    toggle(edges[i].x0);
    toggle(edges[i].x1);
    // Edges at the same height belong together; a section between them would be half done, and its
    // y would come twice.
    if (i + 1 == edges.size() || edges[i + 1].y != edges[i].y) result.AddCrossSection(edges[i].y, section);
  }
  return result;
}

krSweepPolySet Intersect(const krSweepPolySet& a, const krSweepPolySet& b) {
  return Sweep(a, b, [](const Boundaries& sectionA, const Boundaries& sectionB) {
    if (sectionA.empty() || sectionB.empty()) return Boundaries();
    Boundaries common = sectionA;
    IntersectIntervals(common, sectionB);
    return common;
  });
}

krSweepPolySet Subtract(const krSweepPolySet& a, const krSweepPolySet& b) {
  // Section A comes as a copy, since it is cut piece by piece.
  return Sweep(a, b, [](Boundaries sectionA, const Boundaries& sectionB) {
    for (size_t i = 0; i < sectionB.size(); i += 2) SubtractInterval(sectionA, sectionB[i], sectionB[i + 1]);
    return sectionA;
  });
}

// Keeps whole connected parts of a, even where only a corner of them overlaps b. The intervals
// that b overlaps are marked first, and the marks then spread to overlapping neighbours until none
// is left in open.
krSweepPolySet GetPartsMeeting(const krSweepPolySet& a, const krSweepPolySet& b) {
  const std::vector<Column>&columns = a.GetColumns(), &others = b.GetColumns();
  std::vector<size_t> firsts{0};  // of each column's boundaries, counted through all
  for (const Column& column : columns) firsts.push_back(firsts.back() + column.boundaries.size());
  std::vector<bool> isMet(firsts.back());
  std::vector<std::pair<size_t, size_t>> open;  // intervals whose neighbours are still to be looked at
  const auto meet = [&](size_t column, double low, double high) {
    const Boundaries& section = columns[column].boundaries;
    for (size_t k = 0; k < section.size(); k += 2) {
      // Marked intervals are passed over, so each enters open once and the spreading ends. Those
      // that only touch don't count as connected.
      if (isMet[firsts[column] + k] || section[k] >= high || section[k + 1] <= low) continue;
      isMet[firsts[column] + k] = true;
      open.emplace_back(column, k);
    }
  };
  for (size_t i = 0, j = 0; i < columns.size() && j < others.size();) {
    const double end = GetEnd(columns, i), otherEnd = GetEnd(others, j);
    const Boundaries& section = others[j].boundaries;
    if (columns[i].x < otherEnd && others[j].x < end) {
      for (size_t k = 0; k < section.size(); k += 2) meet(i, section[k], section[k + 1]);
    }
    // The column that ends first can't overlap anything further on.
    ++(end < otherEnd ? i : j);
  }
  while (!open.empty()) {
    const auto [i, k] = open.back();
    open.pop_back();
    const double low = columns[i].boundaries[k], high = columns[i].boundaries[k + 1];
    // Neighbours in x are connected where their intervals overlap in y.
    if (i > 0) meet(i - 1, low, high);
    if (i + 1 < columns.size()) meet(i + 1, low, high);
    // An interval that reaches one end of the circle goes on at the other, in the same column.
    // This is done for y only; x has no seam here.
    if (low < kSeam - kPi) meet(i, kPi - kSeam, kEnd);
    if (high > kPi - kSeam) meet(i, -kEnd, kSeam - kPi);
  }
  krSweepPolySet parts;
  for (size_t i = 0; i < columns.size(); ++i) {
    Boundaries section;
    for (size_t k = 0; k < columns[i].boundaries.size(); ++k) {
      // k - k % 2 is the start of the interval, whose mark counts for both its boundaries.
      if (isMet[firsts[i] + k - k % 2]) section.push_back(columns[i].boundaries[k]);
    }
    parts.AddCrossSection(columns[i].x, std::move(section));
  }
  return parts;
}

krSweepPolySet DilateY(const krSweepPolySet& set, double margin) {
  return ChangeSections(
      set, [&](const Boundaries& section) { return ClipToCircle(GrowAroundCircle(section, margin)); });
}

krSweepPolySet IntersectWithDilated(const krSweepPolySet& a, const krSweepPolySet& b, double marginX,
                                    double marginY) {
  // The margin in x is dealt with first and then passed as 0, so that the second call comes to y.
  if (marginX > 0) return IntersectWithDilated(DilateX(a, marginX), b, 0, marginY);
  // A negative margin shrinks the region. ErodeY works along y, so the axes are swapped for it and
  // back again.
  if (marginX < 0) return IntersectWithDilated(Transpose(ErodeY(Transpose(a), -marginX)), b, 0, marginY);
  if (marginY == 0) return Intersect(a, b);
  // What grows beyond the circle isn't cut off here, as the intersection with b leaves only what b
  // holds.
  return Intersect(
      ChangeSections(a, [&](const Boundaries& section) { return GrowAroundCircle(section, marginY); }), b);
}

krSweepPolySet ErodeY(const krSweepPolySet& set, double margin) {
  return ChangeSections(set, [&](const Boundaries& section) { return Shrink(section, margin); });
}

// In this region x is the polar angle and y the azimuth, the other way round than in
// krDirectionMap::ToSweepPolySet's result.
krSweepPolySet ErodeAzimuthOnSphere(const krSweepPolySet& set, double margin) {
  const std::vector<Column>& columns = set.GetColumns();
  krSweepPolySet result;
  for (size_t i = 0; i < columns.size(); ++i) {
    Boundaries round;
    for (size_t j = 0; j < columns[i].boundaries.size(); j += 2) {
      for (double turn : {0.0, -2 * kPi, 2 * kPi}) {
        // With a copy a turn to each side, parts that meet at the seam become one interval, and
        // shrinking takes nothing there. ClipToCircle then removes the copies.
        AddInterval(round, columns[i].boundaries[j] + turn, columns[i].boundaries[j + 1] + turn, kSeam);
      }
    }
    if (!round.empty()) {
      // The margin is one on the sphere, so it is divided by the sine of the polar angle: at 30
      // degrees it doubles. The column's middle stands for all of it, and a column without an end
      // is taken up to pi.
      const double polar = (columns[i].x + std::min(GetEnd(columns, i), kPi)) / 2;
      round = ClipToCircle(Shrink(round, margin / std::sin(polar)));
    }
    result.AddCrossSection(columns[i].x, std::move(round));
  }
  return result;
}

// A point of a is multiplied by the distance and moved by the origin to find its place in b, where
// x repeats with each turn. Instead of a, the columns of b are brought into the scale of a, as
// many turns of them as a reaches over. The distance has to be above 0, or their order would be
// reversed.
krSweepPolySet IntersectWithScaledPeriodic(const krSweepPolySet& a, const krMapPoint& origin, double distance,
                                           const krSweepPolySet& b) {
  if (a.IsEmpty() || b.IsEmpty()) return {};
  const std::vector<Column>& columns = b.GetColumns();
  const double low = a.GetColumns().front().x * distance + origin.x;
  const double high = a.GetColumns().back().x * distance + origin.x;
  const double start = columns.front().x;
  krSweepPolySet slopes;
  // Begins with the last turn that starts at or before low. For low 7 and start -pi this is one
  // turn, so the columns begin at pi.
  for (double turn = 2 * kPi * std::floor((low - start) / (2 * kPi)); start + turn < high; turn += 2 * kPi) {
    for (size_t i = 0; i < columns.size(); ++i) {
      // The next turn begins here, even if this one isn't over.
      if (columns[i].x > start + 2 * kPi - kSeam) break;
      // Columns wholly before or after a are left out, as they couldn't meet it.
      if (GetEnd(columns, i) + turn < low) continue;
      if (columns[i].x + turn > high) break;
      Boundaries section = columns[i].boundaries;
      for (double& y : section) y = (y - origin.y) / distance;
      const double x = (columns[i].x + turn - origin.x) / distance;
      // Columns thinner than a rounding error of the division vanish.
      if (slopes.IsEmpty() || x > slopes.GetColumns().back().x) slopes.AddCrossSection(x, std::move(section));
    }
  }
  return Intersect(a, slopes);
}

bool IsInside(const krSweepPolySet& set, const krMapPoint& point, bool isBoundaryInside) {
  const std::vector<Column>& columns = set.GetColumns();
  // The column that holds the point is the one before the first that begins beyond it.
  const auto next = std::upper_bound(columns.begin(), columns.end(), point.x,
                                     [](double x, const Column& column) { return x < column.x; });
  if (next == columns.begin()) return false;
  const auto isIn = [&](const Boundaries& section) {
    for (size_t i = 0; i < section.size(); i += 2) {
      if (isBoundaryInside ? section[i] <= point.y && point.y <= section[i + 1]
                           : section[i] < point.y && point.y < section[i + 1]) {
        return true;
      }
    }
    return false;
  };
  const auto at = next - 1;
  if (at->x != point.x) return isIn(at->boundaries);
  // On the border of two columns.
  const bool isInBefore = at != columns.begin() && isIn(at[-1].boundaries);
  // With its boundary, the region holds the point if either column does. Without it both have to,
  // as the point would otherwise lie on an edge between them.
  return isBoundaryInside ? isInBefore || isIn(at->boundaries) : isInBefore && isIn(at->boundaries);
}

double GetArea(const krSweepPolySet& set) {
  const std::vector<Column>& columns = set.GetColumns();
  double area = 0;
  // The last column is left out, having no width of its own.
  for (size_t i = 0; i + 1 < columns.size(); ++i) {
    double height = 0;
    for (size_t j = 0; j < columns[i].boundaries.size(); j += 2) {
      height += columns[i].boundaries[j + 1] - columns[i].boundaries[j];
    }
    area += height * (columns[i + 1].x - columns[i].x);
  }
  return area;
}

Boundaries GetXProjection(const krSweepPolySet& set) {
  const std::vector<Column>& columns = set.GetColumns();
  Boundaries covered;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (columns[i].boundaries.empty()) continue;
    // Columns that follow each other without a gap are joined. The comparison can be exact, since
    // GetEnd returns the next column's own x.
    if (!covered.empty() && covered.back() == columns[i].x) {
      covered.back() = GetEnd(columns, i);
    } else {
      covered.insert(covered.end(), {columns[i].x, GetEnd(columns, i)});
    }
  }
  return covered;
}

Boundaries GetYProjection(const krSweepPolySet& set) {
  Boundaries covered;
  for (const Column& column : set.GetColumns()) {
    for (size_t i = 0; i < column.boundaries.size(); i += 2) {
      AddInterval(covered, column.boundaries[i], column.boundaries[i + 1]);
    }
  }
  return covered;
}

Boundaries GetCrossSectionAt(const krSweepPolySet& set, double x) {
  const std::vector<Column>& columns = set.GetColumns();
  for (size_t i = 0; i < columns.size(); ++i) {
    if (GetEnd(columns, i) > x) return columns[i].boundaries;
  }
  return {};
}

Boundaries GetCrossSectionAlongY(const krSweepPolySet& set, double y) {
  // Turns the whole region for a single section, so many sections are cheaper from one transposed
  // region.
  return GetCrossSectionAt(Transpose(set), y);
}

cadcam::kr2dBoundingBox<double> GetPeriodicBounds(const krSweepPolySet& set) {
  cadcam::kr2dBoundingBox<double> bounds;
  // Beyond this check both projections hold something, which GetCircularRange needs. Both
  // coordinates are taken as angles, and either upper bound may lie beyond pi.
  if (set.IsEmpty()) return bounds;
  std::tie(bounds.min.x, bounds.max.x) = GetCircularRange(GetXProjection(set));
  std::tie(bounds.min.y, bounds.max.y) = GetCircularRange(GetYProjection(set));
  return bounds;
}

krNearestPoint FindNearestPoint(const krSweepPolySet& set, const krMapPoint& to, krXAxis xAxis,
                                const krNearestPoint& best) {
  const std::vector<Column>& columns = set.GetColumns();
  const double toX = xAxis == krXAxis::Angle && std::abs(to.x) > kPi ? std::remainder(to.x, 2 * kPi) : to.x;
  // Starts from the best point so far, which comes back unchanged if nothing here is nearer.
  krNearestPoint result = best;
  const auto look = [&](size_t i) {
    if (columns[i].boundaries.empty()) return;
    const double x0 = columns[i].x, x1 = GetEnd(columns, i);
    double x = std::clamp(toX, x0, x1), dx = std::abs(x - toX);
    if (xAxis == krXAxis::Angle && dx > 0) {
      // The other way round may be shorter.
      const double around = std::min(dx, 2 * kPi - (x1 - x0) - dx);
      if (around > 0 && around * around > result.squaredDistance * (1 + 1e-9)) return;
      const double before = GetWayRound(x0 - toX), after = GetWayRound(x1 - toX);
      dx = std::min(before, after);
      // Outside the column one of its ends is the nearest; in the example before, 3 is 0.28 away
      // and 2 is 1.28.
      x = before <= after ? x0 : x1;
    }
    // The way in x alone is already too far, which spares the search in y.
    if (dx * dx > result.squaredDistance) return;
    const double y = GetNearest(columns[i].boundaries, to.y);
    const double squaredDistance = dx * dx + (y - to.y) * (y - to.y);
    if (squaredDistance < result.squaredDistance) result = {{x, y}, squaredDistance};
  };
  // Most columns are too far off to be looked at.
  const double reach = std::sqrt(best.squaredDistance) * (1 + 1e-9);
  const bool isNear = reach < kPi;
  for (const double turn : {-2 * kPi, 0.0, 2 * kPi}) {
    if (turn != 0 && (!isNear || xAxis == krXAxis::Line)) continue;
    const auto first = std::upper_bound(columns.begin(), columns.end(), toX + turn - reach,
                                        [](double x, const Column& column) { return x < column.x; });
    // Goes one column back, as that one begins before the range but may reach into it.
    for (auto i = static_cast<size_t>(std::max(first - columns.begin(), std::ptrdiff_t{1}) - 1);
         i < columns.size() && columns[i].x <= toX + turn + reach; ++i)
      look(i);
  }
  return result;
}

// Measures the angle on the sphere, with x as azimuth and y as polar angle. Each column offers its
// best direction, and the one with the largest cosine to the wanted direction wins. An empty
// region gives back the direction itself.
krMapPoint FindNearestDirection(const krSweepPolySet& set, const krMapPoint& to) {
  const std::vector<Column>& columns = set.GetColumns();
  const double cosine = std::cos(to.y), sine = std::sin(to.y);
  krMapPoint nearest = to;
  double largest = -2;  // cosine of the angle between
  for (size_t i = 0; i < columns.size(); ++i) {
    if (columns[i].boundaries.empty()) continue;
    const double from = columns[i].x, end = GetEnd(columns, i);
    const double before = std::remainder(from - to.x, 2 * kPi), after = std::remainder(end - to.x, 2 * kPi);
    const bool isInside = to.x >= from && to.x <= end;
    // Whatever the polar angle, the azimuth with the shortest way round is the best within a
    // column.
    const double x = isInside ? to.x : std::abs(before) <= std::abs(after) ? from : end;
    const double across = sine * (isInside ? 1 : std::cos(x - to.x));
    // The scalar product of both directions, as a function of the polar angle. In the same azimuth
    // and for a wanted polar angle of 30 degrees, across is 0.5 and cosine 0.87, and the largest
    // value is at atan2(0.5, 0.87), again 30 degrees.
    const auto getCosine = [&](double y) { return cosine * std::cos(y) + across * std::sin(y); };
    const double low = columns[i].boundaries.front(), high = columns[i].boundaries.back();
    // On this side of the axis one angle is the best, on the other side the farthest from it.
    const double y = across >= 0 ? GetNearest(columns[i].boundaries, std::atan2(across, cosine))
                     : getCosine(low) >= getCosine(high) ? low
                                                         : high;
    const double found = getCosine(y);
    if (found <= largest) continue;
    largest = found;
    nearest = {x, y};
  }
  return nearest;
}

krMapPoint GetCenterPoint(const krSweepPolySet& set) {
  if (set.IsEmpty()) return {};
  const cadcam::kr2dBoundingBox<double> bounds = GetPeriodicBounds(set);
  krMapPoint middle = (bounds.min + bounds.max) * 0.5;
  // The bounds may reach over the seam: from 3 to 4, the middle 3.5 becomes -2.78.
  if (middle.x > kPi) middle.x -= 2 * kPi;
  if (middle.y > kPi) middle.y -= 2 * kPi;
  // The middle of the bounds may lie in a hole or beside a bent region, so the nearest point that
  // belongs to it is taken.
  return FindNearestPoint(set, middle).point;
}

}  // namespace collMap
