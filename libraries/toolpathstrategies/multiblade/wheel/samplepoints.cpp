/*
 * Covers meshes with points no farther apart than a step, by cutting triangles into smaller ones
 * and keeping their corners. SamplePoints first estimates the number of points for all meshes
 * together and gives up before memory is filled, then samples one mesh after another. Within a
 * mesh, blocks of triangles are handled in parallel: Spacing picks the step for a triangle or its
 * parts, and TriangleRefiner collects corners in sorted runs, which are merged in pairs at the
 * end. Equal points are dropped by exact comparison, so the refiner must divide an edge to the
 * same bits from both sides.
 */
#include "toolpathstrategies/multiblade/wheel/samplepoints.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Points = std::vector<Point>;
using Progress = interact::krUpdateHandlerExecutant;

template <class Item>
void SortOnce(std::vector<Item>& items) {
  // Equal items must be neighbours for unique to drop them, so sorting comes first.
  std::sort(items.begin(), items.end());
  items.erase(std::unique(items.begin(), items.end()), items.end());
}

// How long edges between neighbours may be: the same everywhere, but for surfaces that are far away.
class Spacing {
 public:
  // The function is kept by reference and must outlive this object. An empty one makes the step
  // the same everywhere.
  Spacing(double least, const std::function<double(const Point&)>& getDistance)
      : least_(least), getDistance_(getDistance) {}

  double GetLeast() const { return least_; }

  // Triangles as they are, with the length for them, unless it would be much larger at one end than at the
  // other: then their parts.
  template <class Visitor>
  void VisitParts(const Point& a, const Point& b, const Point& c, const Visitor& visit) const {
    const Point middle = (a + b + c) / 3;
    const double radius = std::max({Distance(a, middle), Distance(b, middle), Distance(c, middle)});
    if (!getDistance_ || radius <= least_) return visit(a, b, c, least_);
    // The nearest end decides the step, so the radius is taken off the distance. With 0.7 as the
    // least, a triangle at distance 100 with radius 10 would get 1.57 at its near end and 1.92 at
    // its far one, and stays whole. With radius 20 these are 1.40 and 2.09, and it is cut.
    const double distance = getDistance_(middle), length = GetLength(distance - radius);
    // Points that lie endlessly far off are never reached.
    if (GetLength(distance + radius) <= 1.4 * length || !std::isfinite(radius)) return visit(a, b, c, length);
    const double ab = Distance(a, b), bc = Distance(b, c), ca = Distance(c, a);
    // Turns the corners round until ab is a longest edge, which keeps the orientation; ties end
    // the turning. Halving the longest edge keeps the parts from becoming slivers.
    if (ab < std::max(bc, ca)) return bc > ca ? VisitParts(b, c, a, visit) : VisitParts(c, a, b, visit);
    const Point half = (a + b) / 2;
    VisitParts(a, half, c, visit);
    VisitParts(half, b, c, visit);
  }

 private:
  double GetLength(double distance) const {
    // One degree as seen from that distance. With 0.7 as the least, the step begins to grow at a
    // distance of about 40. A negative distance, from a triangle larger than its own distance,
    // gives the least.
    constexpr double kRowOfMap = 1 * mathdef::kDegToRad;
    return std::max(least_, kRowOfMap * distance);
  }

  double least_;
  const std::function<double(const Point&)>& getDistance_;
};

// Divides triangles until all edges are short, and adds their corners in sorted runs. A fine tool can make
// millions of one triangle: after each run the host may cancel.
class TriangleRefiner {
 public:
  TriangleRefiner(Progress* progress, std::vector<Points>& runs) : progress_(progress), runs_(runs) {}

  void SetStep(double step) { step_ = step; }
  bool IsSmall(const Point& a, const Point& b, const Point& c) const {
    return GetSegmentCount(a, b) == 1 && GetSegmentCount(b, c) == 1 && GetSegmentCount(c, a) == 1;
  }
  void Refine(const Point& a, const Point& b, const Point& c) {
    const int ab = GetSegmentCount(a, b), bc = GetSegmentCount(b, c), ca = GetSegmentCount(c, a);
    if (ab == 1 && bc == 1 && ca == 1) {
      for (const Point* corner : {&a, &b, &c}) Add(*corner);
      return;
    }
    // Rows run across, from the apex between the two most similar edges.
    const int atB = std::abs(ab - bc), atC = std::abs(bc - ca), atA = std::abs(ca - ab);
    if (atB <= atC && atB <= atA) {
      Split(c, a, b);
    } else if (atC <= atA) {
      Split(a, b, c);
    } else {
      Split(b, c, a);
    }
  }
  void Add(const Point& p) {
    if (run_.size() >= kLongestRun) FinishRun();
    run_.push_back(p);
  }
  void FinishRun() {
    if (progress_) progress_->CheckAbort();
    SortOnce(run_);
    // The exchange leaves an empty run to go on with. Without points this adds an empty run, which
    // does no harm in merging.
    runs_.push_back(std::exchange(run_, {}));
  }

 private:
  static constexpr size_t kLongestRun = 500'000;

  int GetSegmentCount(const Point& a, const Point& b) const {
    const double steps = (b - a).Length() / step_;
    // The slack keeps rounding from dividing an edge again that was just cut to the step. An edge
    // of 2.5 steps gets 3 segments.
    return steps <= 1.000000000001 ? 1 : static_cast<int>(std::ceil(steps));
  }

  // Both triangles at an edge get exactly the same points on it.
  Points SubdivideEdge(const Point& a, const Point& b) const {
    const int count = GetSegmentCount(a, b);
    // Counting from the lesser end gives the same rounding whichever way a triangle runs along the
    // edge, and both ends are copied, not computed. Otherwise near twins would survive the removal
    // of equal points.
    const bool isBackwards = b < a;
    const Point &from = isBackwards ? b : a, &to = isBackwards ? a : b;
    Points points = {from};
    for (int k = 1; k < count; ++k) points.push_back(from + (to - from) * k / count);
    points.push_back(to);
    if (isBackwards) std::ranges::reverse(points);
    return points;
  }

  void Split(const Point& x, const Point& y, const Point& apex) {
    Points left = SubdivideEdge(x, apex), right = SubdivideEdge(y, apex);
    // The edge with fewer segments sets the number of rows. With 5 segments on the left and 3 on
    // the right, two strips are stitched in the loop. Then the left keeps its last three points
    // and the right just the apex, and that longer rest is stitched to the last row.
    const size_t rows = std::min(left.size(), right.size()) - 1;
    Points last = SubdivideEdge(left[0], right[0]);
    for (size_t k = 1; k < rows; ++k) {
      Points row = SubdivideEdge(left[k], right[k]);
      Stitch(row, last);
      last = std::move(row);
    }
    left.erase(left.begin(), left.begin() + rows);
    right.erase(right.begin(), right.begin() + rows);
    // Rows run from left to right. What is left of the right edge ends at the apex, so it has to
    // be turned round to start there.
    std::ranges::reverse(right);
    Stitch(right.size() > 1 ? right : left, last);
  }

  // Fills the strip between two rows with triangles.
  void Stitch(const Points& a, const Points& b) {
    for (size_t i = 1, j = 1; i < a.size() || j < b.size();) {
      // Goes on along the row that gives the shorter diagonal, or along the one that isn't used
      // up. Rows of 3 and 4 points give 5 triangles. Their diagonals may still be too long, so
      // they go back to Refine.
      const bool onA = j == b.size() || (i < a.size() && (a[i - 1] - b[j]).SquaredLength() >
                                                             (a[i] - b[j - 1]).SquaredLength());
      if (onA) {
        Refine(b[j - 1], a[i], a[i - 1]);
        ++i;
      } else {
        Refine(b[j - 1], b[j], a[i - 1]);
        ++j;
      }
    }
  }

  double step_ = 0;
  Progress* progress_;
  std::vector<Points>& runs_;
  Points run_;
};

// Ten times as many as the finest tools of wheels need. A diameter with its decimal point in the wrong place
// would fill all memory.
void RequireFewPoints(const meshtools::krMeshes& meshes, const Spacing& spacing) {
  constexpr double kMost = 1e7;
  double count = 0;
  const auto add = [&](const Point& a, const Point& b, const Point& c, double step) {
    const Point ab = b - a, ac = c - a;
    const double longest = std::max({ab.Length(), ac.Length(), (ac - ab).Length()});
    // Area in squares of the step, plus the longest edge in steps for slivers that have hardly any
    // area. A triangle with sides 3, 4 and 5 and a step of 0.1 counts 600 + 50.
    count += ab.Cross(ac).Length() / 2 / (step * step) + longest / step;
    // Written as a negation so that a count that isn't a number raises, too.
    if (!(count <= kMost)) {
      throw misc::krException(
          0, L"The tool is too small for this wheel, or a point of the wheel or of a clamp lies far off");
    }
  };
  for (const meshtools::krMeshPointer& pointer : meshes) {
    const cadcam::krTMesh<double>& mesh = *pointer;
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      spacing.VisitParts(mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                         mesh.GetTrianglePoint(i, 2), add);
    }
  }
}

Points SampleMesh(const cadcam::krTMesh<double>& mesh, const Spacing& spacing, Progress* progress) {
  constexpr size_t kSize = 4096;
  const size_t triangles = mesh.GetNumberOfTriangles();
  // Each block writes to its own entry, so the threads need no lock for the runs. The distance
  // function and the progress, however, may be called from several threads at once.
  std::vector<std::vector<Points>> runsOfParts((triangles + kSize - 1) / kSize);
  misc::krParallelFor({}, 0, static_cast<int32_t>(runsOfParts.size()), [&](int32_t part) {
    TriangleRefiner refiner(progress, runsOfParts[part]);
    std::vector<uint32_t> corners;  // of small triangles, which share most of them: numbers are sorted sooner
    for (size_t i = part * kSize; i < std::min(triangles, (part + 1) * kSize); ++i) {
      const Point a = mesh.GetTrianglePoint(i, 0), b = mesh.GetTrianglePoint(i, 1),
                  c = mesh.GetTrianglePoint(i, 2);
      // A triangle that is small for the least step is small for any other, so its distance
      // needn't be asked for. VisitParts sets a step of its own for the rest.
      refiner.SetStep(spacing.GetLeast());
      if (refiner.IsSmall(a, b, c)) {
        const auto& vertices = mesh.GetTriangles()[i].vertices;
        corners.insert(corners.end(), std::begin(vertices), std::end(vertices));
      } else {
        spacing.VisitParts(a, b, c, [&](const Point& d, const Point& e, const Point& f, double step) {
          refiner.SetStep(step);
          refiner.Refine(d, e, f);
        });
      }
    }
    SortOnce(corners);
    for (const uint32_t corner : corners) refiner.Add(mesh.GetPoints()[corner]);
    refiner.FinishRun();
  });
  std::vector<Points> runs;
  for (auto& part : runsOfParts) std::ranges::move(part, std::back_inserter(runs));
  const auto count = static_cast<int32_t>(runs.size());
  for (int32_t step = 1; step < count; step *= 2) {
    // Counts the pairs whose second run exists. Of 5 runs, 0 and 1 as well as 2 and 3 are merged
    // first, then 0 and 2, then 0 and 4. The result is always in the first of a pair, and the
    // second is emptied to free its memory.
    misc::krParallelFor({}, 0, (count - step + 2 * step - 1) / (2 * step), [&](int32_t pair) {
      if (progress) progress->CheckAbort();
      Points &first = runs[2 * step * pair], &second = runs[2 * step * pair + step], merged;
      merged.reserve(first.size() + second.size());
      std::ranges::set_union(first, second, std::back_inserter(merged));
      first = std::move(merged);
      second = {};
    });
  }
  return runs.empty() ? Points() : std::move(runs[0]);
}

}  // namespace

Points SamplePoints(double length, const collMap::krVirtualRotator& rotator,
                    const meshtools::krMeshes& meshes, Progress* progress,
                    const std::function<double(const Point&)>& getDistance) {
  if (!(length > 0)) throw misc::krException(0, L"RotConfSpace::SamplePoints: The length must be positive");
  const Spacing spacing(0.7 * length, getDistance);
  // This has to come before sampling, as it bounds the memory. The distance function gets points
  // in the frame of the meshes, since they are turned only after merging.
  RequireFewPoints(meshes, spacing);
  Points points;
  for (const meshtools::krMeshPointer& mesh : meshes) {
    for (const Point& p : SampleMesh(*mesh, spacing, progress)) points.push_back(rotator.Rotate(p));
  }
  return points;
}

}  // namespace RotConfSpace
