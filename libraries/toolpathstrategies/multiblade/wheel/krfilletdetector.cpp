/*
 * Splits each blade mesh into fillets and the rest by comparing how its low triangles lean with
 * how flanks lean halfway up. A first pass over all blades places their triangles between hub and
 * top and gathers the flanks' leans; it has to end before the second pass asks for them. There the
 * leaning triangles spread from the foot over shared sides, and each part is copied into a mesh of
 * its own.
 */
#include "toolpathstrategies/multiblade/wheel/krfilletdetector.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>

#include "cadcam/mesh/findequalpoints.h"
#include "cadcam/mesh/krindextable.h"
#include "engine/slicer/krcontourlayerdefinition.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = cadcam::krTMesh<double>;

constexpr double kLeanOfFillets = 10 * mathdef::kDegToRad;

// How a triangle lies on the wheel.
struct FacetPlace {
  double lowest = 0, highest = 0;  // from 0 at the hub to 1 at the top
  double t = 0;                    // along the hub's profile
  double lean = 0;                 // of its normal towards the hub's normal, in radians
  // The direction of its normal along the hub: 0 towards larger t, a quarter turn to larger angles.
  double facing = 0;
  double area = 0;
};

// How far the flanks lean, by place along the hub and direction. Measured halfway up, where no fillet
// reaches.
class FlankLeans {
 public:
  explicit FlankLeans(double hubLength) : hubLength_(hubLength) {}

  void Add(const FacetPlace& facet) {
    // Only triangles wholly below or above the band drop out: one that reaches from 0.1 to 0.9
    // still counts.
    if (facet.highest < 0.4 || facet.lowest > 0.6) return;
    Cell& cell = cells_[GetRow(facet.t)][GetColumn(facet.facing)];
    // By area, so that the mean doesn't depend on how finely a flank is meshed.
    cell.lean += facet.lean * facet.area;
    cell.area += facet.area;
  }
  // Of the flank next to it that faces about the same way; 0 without any.
  double GetLean(const FacetPlace& facet) const {
    const int row = GetRow(facet.t), column = GetColumn(facet.facing);
    // The window widens until it holds a flank: a reach of 0 is the cell alone, 1 a square of 3 by
    // 3, and from 32 on all 64 directions count, each once. Rows stop at the ends of the hub,
    // while columns go on round the circle.
    for (int reach = 0; reach < kRows; ++reach) {
      Cell sum;
      for (int r = std::max(row - reach, 0); r <= std::min(row + reach, kRows - 1); ++r) {
        for (int c = column - std::min(reach, kColumns / 2); c < column + std::min(reach + 1, kColumns / 2);
             ++c) {
          const Cell& cell = cells_[r][(c + kColumns) % kColumns];
          sum.lean += cell.lean;
          sum.area += cell.area;
        }
      }
      if (sum.area > 0) return sum.lean / sum.area;
    }
    return 0;
  }

 private:
  static constexpr int kRows = 64, kColumns = 64;
  struct Cell {
    double lean = 0, area = 0;
  };

  int GetRow(double t) const { return std::clamp(static_cast<int>(t / hubLength_ * kRows), 0, kRows - 1); }
  // A facing of -90 degrees becomes 0.75 of a turn, column 48. The last remainder catches a tiny
  // negative angle that rounds up to a whole turn, which would give column 64.
  static int GetColumn(double facing) {
    return static_cast<int>(mathdef::PositiveModulo(facing / (2 * mathdef::kPi), 1) * kColumns) % kColumns;
  }

  double hubLength_;
  std::array<std::array<Cell, kColumns>, kRows> cells_;
};

class FacetReader {
 public:
  FacetReader(const cadcam::krTCylCoordSpace<double>& space, const krContour& hub, const krContour& top)
      : space_(space), hub_(hub), top_(top) {}

  std::vector<FacetPlace> Read(const Mesh& mesh) const {
    std::vector<double> heights(mesh.GetPoints().size());
    std::vector<FacetPlace> facets(mesh.GetNumberOfTriangles());
    misc::krParallelForEach({}, heights,
                            [&](double& height, size_t i) { height = GetHeight(mesh.GetPoints()[i]); });
    misc::krParallelForEach({}, facets, [&](auto& facet, size_t i) { facet = Read(mesh, i, heights); });
    return facets;
  }

 private:
  double GetHeight(const Point& point) const {
    const double aboveHub = hub_.GetSignedDistance(space_, point);
    const double belowTop = std::abs(top_.GetSignedDistance(space_, point));
    // 3 above the hub and 9 below the top give 0.25. Points inside the hub come out negative,
    // which FindFillets takes for the foot.
    return aboveHub / std::max(aboveHub + belowTop, 1e-12);
  }

  FacetPlace Read(const Mesh& mesh, size_t triangle, const std::vector<double>& heights) const {
    const auto& corners = mesh.GetTriangles()[triangle].vertices;
    const Point a = mesh.GetPoints()[corners[0]], b = mesh.GetPoints()[corners[1]],
                c = mesh.GetPoints()[corners[2]], normal = (b - a).Cross(c - a);
    FacetPlace facet;
    std::tie(facet.lowest, facet.highest) =
        std::minmax({heights[corners[0]], heights[corners[1]], heights[corners[2]]});
    facet.area = normal.Length() / 2;
    // Without area there is no normal. The lean stays 0, and the flanks' sums don't change by it.
    if (facet.area == 0) return facet;

    const auto place = space_.ToCylindrical((a + b + c) / 3);
    facet.t = hub_.GetTAtPoint(place.radius, place.height);
    const krContourElement element = hub_.FindT(facet.t);
    // The profile lies in one plane through the axis, so its directions are turned to the
    // triangle's angle before the normal is measured against them.
    const Point up = TurnAboutAxis(space_, element.GetUnitNormal(), place.angle);
    const Point along = TurnAboutAxis(space_, element.GetTangent().Normalized(), place.angle);
    const Point unit = normal / (2 * facet.area);
    facet.lean = mathdef::SafeAsin(unit.Dot(up));
    facet.facing = std::atan2(unit.Dot(space_.GetTangentDirection(place.angle)), unit.Dot(along));
    return facet;
  }

  const cadcam::krTCylCoordSpace<double>& space_;
  const krContour& hub_;
  const krContour& top_;
};

// No neighbour across a side, or in AddPart no new number yet.
constexpr uint32_t kNone = 0xFFFFFFFF;
using Neighbours = std::vector<std::array<uint32_t, 3>>;

// Across the sides of each triangle. Points at one place are one.
Neighbours FindNeighbours(const Mesh& mesh) {
  struct Side {
    uint32_t a, b, triangle;
    int number;
  };
  // Faces meshed apart may have their own points along a common edge, which would otherwise seem
  // to be an open border.
  const std::vector<uint32_t> points = cadcam::FindEqualPoints(mesh.GetPoints(), 0.0);
  const auto& triangles = mesh.GetTriangles();
  Neighbours neighbours(triangles.size(), {kNone, kNone, kNone});
  std::vector<Side> sides;
  sides.reserve(triangles.size() * 3 / 2 + 16);
  cadcam::krIndexTable table(sides.capacity());
  for (uint32_t i = 0; i < triangles.size(); ++i) {
    for (int k = 0; k < 3; ++k) {
      const auto [a, b] =
          std::minmax(points[triangles[i].vertices[k]], points[triangles[i].vertices[(k + 1) % 3]]);
      const auto next = static_cast<uint32_t>(sides.size());
      // Returns next for a side not seen before. That side must then be stored at just this index,
      // as the comparison looks it up there.
      const uint32_t found = table.FindOrInsert(
          cadcam::krIndexTable::Hash({uint64_t(a) << 32 | b}), next,
          [&, a = a, b = b](uint32_t side) { return sides[side].a == a && sides[side].b == b; });
      if (found == next) {
        sides.push_back({a, b, i, k});
      } else {
        neighbours[i][k] = sides[found].triangle;
        neighbours[sides[found].triangle][sides[found].number] = i;
      }
    }
  }
  return neighbours;
}

// Marks the triangles that pass the test and hang together, over sides, with those that are marked already.
template <class Function>
void Grow(const Neighbours& neighbours, std::vector<char>& isMarked, const Function& mayGrow) {
  std::vector<uint32_t> open;
  for (uint32_t i = 0; i < isMarked.size(); ++i) {
    if (isMarked[i]) open.push_back(i);
  }
  while (!open.empty()) {
    const uint32_t triangle = open.back();
    open.pop_back();
    for (const uint32_t next : neighbours[triangle]) {
      if (next == kNone || isMarked[next] || !mayGrow(next)) continue;
      // Marked when put on the stack, so that no triangle gets there twice.
      isMarked[next] = true;
      open.push_back(next);
    }
  }
}

// The leaning triangles that hang together with the foot of the blade, an open border in its lower half or
// what reaches into the hub, and all that they part from its upper half.
std::vector<char> FindFillets(const Mesh& mesh, const std::vector<FacetPlace>& facets,
                              const std::vector<char>& leans) {
  const Neighbours neighbours = FindNeighbours(mesh);
  std::vector<char> isFillet(facets.size()), isBlade(facets.size());
  for (size_t i = 0; i < facets.size(); ++i) {
    const bool isAtBorder = std::ranges::count(neighbours[i], kNone) > 0;
    // Only triangles wholly below 0.5 can lean, so these starts never overlap with those of the
    // blade.
    isFillet[i] = leans[i] && (isAtBorder || facets[i].lowest <= 0);
    isBlade[i] = facets[i].highest >= 0.5;
  }
  Grow(neighbours, isFillet, [&](uint32_t i) { return leans[i]; });
  // A mesh that stays in the lower half has no blade to spread from, and the last step would make
  // all of it fillet.
  if (std::ranges::count(isBlade, true) == 0) return isFillet;
  Grow(neighbours, isBlade, [&](uint32_t i) { return !isFillet[i]; });
  // What the upper half can't reach becomes fillet even if it doesn't lean, such as an upright rim
  // at 0.05 below a ring of fillets.
  for (size_t i = 0; i < facets.size(); ++i) isFillet[i] = !isBlade[i];
  return isFillet;
}

void AddPart(const Mesh& mesh, const std::vector<char>& isFillet, bool wantsFillets,
             meshtools::krMeshes& target) {
  // Numbers are given at first use. Points on the seam get one in each of the two calls and so go
  // into both meshes; points that the part doesn't use are left out.
  std::vector<uint32_t> numbers(mesh.GetPoints().size(), kNone);
  Mesh::Points points;
  Mesh::Triangles triangles;
  for (size_t i = 0; i < isFillet.size(); ++i) {
    if (isFillet[i] != wantsFillets) continue;
    const Mesh::Triangle& source = mesh.GetTriangles()[i];
    Mesh::Triangle triangle(source.vertices[0], source.vertices[1], source.vertices[2], source.normal);
    for (uint32_t& vertex : triangle.vertices) {
      uint32_t& number = numbers[vertex];
      if (number == kNone) {
        number = static_cast<uint32_t>(points.size());
        points.push_back(mesh.GetPoints()[vertex]);
      }
      vertex = number;
    }
    triangles.push_back(triangle);
  }
  // A blade without fillets adds no mesh to them, so places in the results needn't match those of
  // the blades.
  if (triangles.empty()) return;
  target.emplace_back(
      new Mesh(std::move(points), std::move(triangles), mesh.GetUnits(), mesh.GetPrecision()));
}

}  // namespace

krFilletDetector::Result krFilletDetector::DetectFillets(const meshtools::krMeshes& blades,
                                                         const cadcam::krTCylCoordSpace<double>& space,
                                                         const krContour& hub, const krContour& top) {
  const FacetReader reader(space, hub, top);
  FlankLeans flanks(hub.GetLength());
  std::vector<std::vector<FacetPlace>> facets;
  for (const auto& blade : blades) {
    facets.push_back(reader.Read(*blade));
    for (const FacetPlace& facet : facets.back()) flanks.Add(facet);
  }
  Result result;
  for (size_t m = 0; m < blades.size(); ++m) {
    std::vector<char> leans;
    // Next to a flank that leans 5 degrees, a triangle at 12 stays blade, while one at 16 is 11
    // off and counts. Differences to either side do. Without any flank the comparison is with an
    // upright one.
    for (const FacetPlace& facet : facets[m])
      leans.push_back(facet.highest < 0.5 && std::abs(facet.lean - flanks.GetLean(facet)) > kLeanOfFillets);
    const std::vector<char> isFillet = FindFillets(*blades[m], facets[m], leans);
    AddPart(*blades[m], isFillet, true, result.fillets);
    AddPart(*blades[m], isFillet, false, result.bladesWithoutFillets);
  }
  return result;
}

}  // namespace RotConfSpace
