#include "cadcam/mesh/mergeboundarypolylines.h"

#include <algorithm>
#include <numeric>

#include "cadcam/intersect/krparameterintervals.h"
#include "cadcam/mesh/pointbits.h"
#include "cadcam/spatial/krbinaryspatialtree.h"
#include "misc/threads/krparallelfor.h"

namespace cadcam {

namespace {

using krContourArcFitterInternal::AddInterval;
using krContourArcFitterInternal::SubtractInterval;
using Point = krTPoint3d<double>;
using Box = kr3dBoundingBox<double>;

constexpr double kZero = 1e-12;
constexpr uint32_t kNone = 0xFFFFFFFF;

// Places on a segment are distances from its start; its line goes on at both ends.
struct Segment {
  Point start, end;
  double length;
  Point direction;
  std::vector<double> left;     // intervals that still belong to the outline
  bool isCoveredTwice = false;  // by two other segments at the same place

  Segment(const Point& from, const Point& to)
      : start(from), end(to), length(Distance(from, to)), direction((to - from) / length), left{0, length} {}

  double GetPlace(const Point& p) const { return (p - start).Dot(direction); }
  // The end is given as it is: it must stay equal to the start of the next segment.
  Point GetPoint(double place) const { return place == length ? end : start + direction * place; }
  Box GetBox() const {
    Box box(start, start);
    box.Extend(end);
    return box;
  }
};
using Segments = std::vector<Segment>;

Segments GetSegments(const std::vector<krPointList>& boundaries) {
  Segments segments;
  for (const krPointList& points : boundaries) {
    for (size_t i = 0; i < points.size(); ++i) {
      const Point& next = points[i + 1 < points.size() ? i + 1 : 0];
      if (Distance(points[i], next) > 0) segments.emplace_back(points[i], next);
    }
  }
  return segments;
}

// Equal segments cancel each other in pairs, whatever their directions.
void RemoveExactSeams(Segments& segments) {
  const auto getEnds = [&](uint32_t i) { return std::minmax(segments[i].start, segments[i].end); };
  krIndexTable table(segments.size());
  // For the first of equal segments, the one of them that has no partner yet.
  std::vector<uint32_t> single(segments.size(), kNone);
  std::vector<bool> isSeam(segments.size());
  for (uint32_t i = 0; i < segments.size(); ++i) {
    const auto& [low, high] = getEnds(i);
    const uint32_t first = table.FindOrInsert(krIndexTable::Hash({HashPoint(low), HashPoint(high)}), i,
                                              [&](uint32_t other) { return getEnds(other) == getEnds(i); });
    const uint32_t partner = std::exchange(single[first], single[first] == kNone ? i : kNone);
    if (partner != kNone) isSeam[i] = isSeam[partner] = true;
  }
  std::erase_if(segments, [&, first = segments.data()](const Segment& segment) {
    return isSeam[static_cast<size_t>(&segment - first)];
  });
}

template <class BoxOf>
krBinarySpatialTree<uint32_t, Box> BuildTree(size_t size, const BoxOf& boxOf) {
  std::vector<uint32_t> numbers(size);
  std::iota(numbers.begin(), numbers.end(), 0);
  return {std::move(numbers), boxOf};
}

// For each segment those whose boxes come within the tolerance of its own, in ascending order.
std::vector<std::vector<uint32_t>> FindNeighbours(const Segments& segments, double tolerance) {
  const auto tree = BuildTree(segments.size(), [&](uint32_t i) { return segments[i].GetBox(); });
  std::vector<std::vector<uint32_t>> neighbours(segments.size());
  misc::krParallelForEach({}, segments, [&](const Segment& segment, size_t i) {
    const Box near = segment.GetBox().Inflate(tolerance, tolerance, tolerance);
    const auto isNear = [&](const Box& box) {
      return near.min.x <= box.max.x && near.min.y <= box.max.y && near.min.z <= box.max.z &&
             box.min.x <= near.max.x && box.min.y <= near.max.y && box.min.z <= near.max.z;
    };
    tree.Visit(isNear, [&](uint32_t other) {
      const bool isOther = other != i;
      if (isOther && isNear(segments[other].GetBox())) neighbours[i].push_back(other);
      return false;
    });
    std::sort(neighbours[i].begin(), neighbours[i].end());
  });
  return neighbours;
}

// Squared, and only where they lie side by side: chords of both patches along a round seam part where one of
// them goes on. Lines without such a part may be near, too.
double GetLineDistance(const Segment& a, const Segment& b) {
  const auto measure = [](const Segment& line, const Segment& segment) {
    const auto measureAt = [&](const Point& end) {
      const Point p = segment.GetPoint(std::clamp(segment.GetPlace(end), 0.0, segment.length));
      return SquaredDistance(p, line.GetPoint(line.GetPlace(p)));
    };
    return std::max(measureAt(line.start), measureAt(line.end));
  };
  return std::max(measure(a, b), measure(b, a));
}

bool IsCoveredTwice(const Segment& segment, const Segments& segments, const std::vector<uint32_t>& neighbours,
                    double squaredTolerance) {
  std::vector<double> covered;
  for (const uint32_t i : neighbours) {
    const auto [from, to] =
        std::minmax({segment.GetPlace(segments[i].start), segment.GetPlace(segments[i].end)});
    const double low = std::max(from, 0.0) + kZero, high = std::min(to, segment.length) - kZero;
    if (low >= high || GetLineDistance(segment, segments[i]) > squaredTolerance) continue;
    for (size_t k = 0; k < covered.size(); k += 2) {
      if (covered[k] < high && low < covered[k + 1]) return true;
    }
    AddInterval(covered, low, high);
  }
  return false;
}

// Removes what another segment still has. Its place x is the place start + x * slope here.
void SubtractPlaces(std::vector<double>& left, const std::vector<double>& other, double start, double slope) {
  for (size_t i = 0; i < other.size(); i += 2) {
    const auto [low, high] = std::minmax({start + other[i] * slope, start + other[i + 1] * slope});
    SubtractInterval(left, low, high, kZero);
  }
}

// Takes from a what runs along b. Its turn to lose comes with b, unless one of them has a third beside it:
// then both lose at once what both still have, lest all three vanish.
void SubtractOverlap(Segment& a, Segment& b, double squaredTolerance) {
  const double start = a.GetPlace(b.start), end = a.GetPlace(b.end);
  const auto [low, high] = std::minmax(start, end);
  if (high <= 0 || low + kZero > a.length || GetLineDistance(a, b) >= squaredTolerance) return;
  if (!a.isCoveredTwice && !b.isCoveredTwice) {
    SubtractInterval(a.left, low, high, kZero);
    return;
  }
  const std::vector<double> old = b.left;
  const double startOnB = b.GetPlace(a.start);
  SubtractPlaces(b.left, a.left, startOnB, (b.GetPlace(a.end) - startOnB) / a.length);
  SubtractPlaces(a.left, old, start, (end - start) / b.length);
}

struct Piece {
  Point start, end;
};

// What is left of all segments when the seams have gone, in their order.
std::vector<Piece> GetOutlinePieces(Segments& segments, double tolerance) {
  const double squared = tolerance * tolerance;
  const auto neighbours = FindNeighbours(segments, tolerance);
  misc::krParallelForEach({}, segments, [&](Segment& segment, size_t i) {
    segment.isCoveredTwice = IsCoveredTwice(segment, segments, neighbours[i], squared);
  });
  std::vector<Piece> pieces;
  for (size_t i = 0; i < segments.size(); ++i) {
    Segment& segment = segments[i];
    for (const uint32_t other : neighbours[i]) SubtractOverlap(segment, segments[other], squared);
    for (size_t k = 0; k < segment.left.size(); k += 2) {
      pieces.push_back({segment.GetPoint(segment.left[k]), segment.GetPoint(segment.left[k + 1])});
    }
  }
  return pieces;
}

// Splits the pieces where one doesn't start at the end of the one before. The last is followed by the first.
std::vector<krPointList> SplitIntoRuns(std::vector<Piece> pieces) {
  const size_t size = pieces.size();
  size_t first = size;
  while (first > 0 && pieces[first - 1].end == pieces[first % size].start) --first;
  std::rotate(pieces.begin(), pieces.begin() + static_cast<std::ptrdiff_t>(first), pieces.end());
  std::vector<krPointList> runs;
  for (const Piece& piece : pieces) {
    if (runs.empty() || runs.back().back() != piece.start) runs.push_back({piece.start});
    runs.back().push_back(piece.end);
  }
  return runs;
}

// Joins runs end to end, always the nearest next, until a line is closed or finds no end near enough.
std::vector<krPointList> ChainRuns(const std::vector<krPointList>& runs, double squaredTolerance) {
  const auto getEnd = [&](uint32_t i) { return i % 2 == 0 ? runs[i / 2].front() : runs[i / 2].back(); };
  const auto tree = BuildTree(2 * runs.size(), [&](uint32_t i) { return Box(getEnd(i), getEnd(i)); });
  std::vector<bool> isUsed(runs.size());
  const auto findNext = [&](const Point& p) {
    uint32_t nearest = kNone;
    double best = 2.25 * squaredTolerance + kZero;
    tree.VisitNearest([&](const Box& box) { return box.GetSquaredDistance(p); }, [&] { return best; },
                      [&](uint32_t i) {
                        const double distance = SquaredDistance(p, getEnd(i));
                        if (isUsed[i / 2] || distance > best || (distance == best && i > nearest)) return;
                        best = distance;
                        nearest = i;
                      });
    return nearest;
  };

  std::vector<krPointList> lines;
  for (uint32_t first = 0; first < runs.size(); ++first) {
    if (isUsed[first]) continue;
    krPointList& line = lines.emplace_back();
    uint32_t next = 2 * first;
    do {
      isUsed[next / 2] = true;
      const krPointList& run = runs[next / 2];
      if (next % 2 == 0) {
        line.insert(line.end(), run.begin(), run.end());
      } else {
        line.insert(line.end(), run.rbegin(), run.rend());
      }
      if (SquaredDistance(line.front(), line.back()) <= squaredTolerance) break;
      next = findNext(line.back());
    } while (next != kNone);
  }
  return lines;
}

// Fine lines are short in every edge but not as a whole: their box decides too.
bool IsTiny(const krPointList& line, double tolerance) {
  double squares = 0;
  Box box;
  for (size_t i = 0; i < line.size(); ++i) {
    if (i > 0) squares += SquaredDistance(line[i - 1], line[i]);
    box.Extend(line[i]);
  }
  return squares < tolerance * tolerance && box.GetDiagonalLength() < tolerance;
}

}  // namespace

std::vector<krPointList> MergeBoundaryPolylines(const std::vector<krPointList>& boundaries,
                                                double tolerance) {
  Segments segments = GetSegments(boundaries);
  RemoveExactSeams(segments);
  std::vector<krPointList> lines =
      ChainRuns(SplitIntoRuns(GetOutlinePieces(segments, tolerance)), tolerance * tolerance);
  for (krPointList& line : lines) line.erase(std::unique(line.begin(), line.end()), line.end());
  std::erase_if(lines, [&](const krPointList& line) { return line.size() < 3 || IsTiny(line, tolerance); });
  for (krPointList& line : lines) {
    if (line.front() != line.back()) line.push_back(line.front());
  }
  return lines;
}

}  // namespace cadcam
