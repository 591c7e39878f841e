/*
 * Splits blade meshes into fillets and the rest. Each triangle is first measured against the hub
 * and top profiles, and the triangles halfway up teach how far the flanks lean at each place and
 * in each direction. A triangle in the lower half that leans clearly otherwise is a candidate, and
 * it counts as fillet only if it is connected to the blade's foot through other candidates. All
 * blades must be measured before the first one is judged, since they share one table of flanks.
 */
#include "platform/tpengine/impeller/krfilletdetector.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "misc/krparallelfor.h"
#include "platform/tpengine/impeller/krcontourlayerdefinition.h"

namespace RotConfSpace {

namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = cadcam::krTMesh<double>;

// The least difference from the flank's lean, either way, that makes a triangle a candidate.
constexpr double kLeanOfFillets = 10 * mathdef::kDegToRad;

// How a triangle lies on the wheel.
struct Facet {
  double t = 0;       // along the hub's profile
  double height = 0;  // from 0 at the hub to 1 at the top
  double lean = 0;    // of its normal towards the hub's normal, in radians
  double facing =
      0;  // the direction of its normal along the hub: 0 towards larger t, a quarter turn to larger angles
  double area = 0;
};

// How far the flanks lean, by place along the hub and direction. Measured halfway up, where no fillet
// reaches.
class FlankLeans {
 public:
  // The length scales places to rows, so it must be greater than zero.
  explicit FlankLeans(double hubLength) : hubLength_(hubLength) {}

  void Add(const Facet& facet) {
    if (facet.height < 0.4 || facet.height > 0.7) return;
    Cell& cell = cells_[GetRow(facet.t)][GetColumn(facet.facing)];
    // Weighted by area, so that the mean doesn't depend on how finely a flank is meshed.
    cell.lean += facet.lean * facet.area;
    cell.area += facet.area;
  }
  // Of the nearest flank that faces about the same way; 0 without any.
  double GetLean(const Facet& facet) const {
    const int row = GetRow(facet.t), column = GetColumn(facet.facing);
    // The direction is the outer loop: a far place on a flank that faces the same way is preferred
    // to a near one that faces elsewhere. Half the columns suffice, as the search goes both ways
    // round.
    for (int turn = 0; turn <= kColumns / 2; ++turn) {
      for (int shift = 0; shift < kRows; ++shift) {
        Cell sum;
        // With a shift or turn of 0 both sides are the same cell. It is then added twice to the
        // lean and to the area alike, so the mean stays right.
        for (const int r : {row - shift, row + shift}) {
          for (const int c : {column - turn, column + turn}) {
            if (r < 0 || r >= kRows) continue;
            // Columns wrap round the full circle while rows end at the hub's ends. Adding the
            // number of columns keeps a negative index positive: -3 becomes 13.
            const Cell& cell = cells_[r][(c + kColumns) % kColumns];
            sum.lean += cell.lean;
            sum.area += cell.area;
          }
        }
        if (sum.area > 0) return sum.lean / sum.area;
      }
    }
    return 0;
  }

 private:
  static constexpr int kRows = 64, kColumns = 16;
  struct Cell {
    double lean = 0, area = 0;
  };

  // On a hub of length 200 a t of 50 falls into row 16. Places beyond either end count for the
  // outermost row.
  int GetRow(double t) const { return std::clamp(static_cast<int>(t / hubLength_ * kRows), 0, kRows - 1); }
  static int GetColumn(double facing) {
    // A quarter turn backwards is -0.25, wraps to 0.75 and gives column 12. The last modulo
    // catches a fraction that rounds up to 1.
    return static_cast<int>(mathdef::PositiveModulo(facing / (2 * mathdef::kPi), 1) * kColumns) % kColumns;
  }

  double hubLength_;
  std::array<std::array<Cell, kColumns>, kRows> cells_;
};

// Measures triangles against the two profiles. It keeps references, so the space and the contours
// must outlive it, and Read changes no member, so that threads can share one reader.
class FacetReader {
 public:
  FacetReader(const cadcam::krTCylCoordSpace<double>& space, const krContour& hub, const krContour& top)
      : space_(space), hub_(hub), top_(top) {}

  Facet Read(const Mesh& mesh, size_t triangle) const {
    const Point a = mesh.GetTrianglePoint(triangle, 0), b = mesh.GetTrianglePoint(triangle, 1),
                c = mesh.GetTrianglePoint(triangle, 2), center = (a + b + c) / 3;
    const Point normal = (b - a).Cross(c - a);
    Facet facet;
    facet.area = normal.Length() / 2;
    const auto place = space_.ToCylindrical(center);
    facet.t = hub_.GetTAtPoint(place.radius, place.height);
    const double aboveHub = hub_.GetSignedDistance(space_, center);
    const double belowTop = std::abs(top_.GetSignedDistance(space_, center));
    // A center 2 above the hub and 6 from the top has height 0.25; one below the hub comes out
    // negative, which GrowFromFoot relies on. The small minimum avoids a division by zero where
    // hub and top meet.
    facet.height = aboveHub / std::max(aboveHub + belowTop, 1e-12);
    // A triangle without area has no normal to divide by; its lean and direction stay 0, and it
    // adds no weight to the flanks.
    if (facet.area == 0) return facet;

    const krContourElement element = hub_.FindT(facet.t);
    // The profile is flat, so its normal and tangent are turned to the triangle's angle about the
    // axis before they are compared with its normal.
    const Point up = TurnAboutAxis(space_, element.GetUnitNormal(), place.angle);
    const Point along = TurnAboutAxis(space_, element.GetTangent().Normalized(), place.angle);
    const Point unit = normal / (2 * facet.area);
    // A wall at right angles to the hub has a lean of 0, a face parallel to the hub a quarter
    // turn.
    facet.lean = mathdef::SafeAsin(unit.Dot(up));
    facet.facing = std::atan2(unit.Dot(space_.GetTangentDirection(place.angle)), unit.Dot(along));
    return facet;
  }

 private:
  const cadcam::krTCylCoordSpace<double>& space_;
  const krContour& hub_;
  const krContour& top_;
};

// Marks the leaning triangles that hang together, over edges, with the foot of the blade: an open border in
// its lower half, or what reaches into the hub.
std::vector<char> GrowFromFoot(const Mesh& mesh, const std::vector<Facet>& facets,
                               const std::vector<char>& leans) {
  // One edge of a triangle, with the smaller point index first, so that both neighbours describe
  // it alike whichever way they run. Sorting then puts them side by side.
  struct Side {
    std::pair<uint32_t, uint32_t> points;
    uint32_t triangle;
  };
  const auto& triangles = mesh.GetTriangles();
  std::vector<Side> sides;
  sides.reserve(3 * triangles.size());
  for (uint32_t i = 0; i < triangles.size(); ++i) {
    for (int k = 0; k < 3; ++k)
      sides.push_back(
          {std::minmax<uint32_t>(triangles[i].vertices[k], triangles[i].vertices[(k + 1) % 3]), i});
  }
  std::sort(sides.begin(), sides.end(), [](const Side& a, const Side& b) { return a.points < b.points; });

  std::vector<std::array<uint32_t, 3>> neighbours(triangles.size());
  std::vector<uint8_t> counts(triangles.size());
  std::vector<char> isFillet(triangles.size());
  std::vector<uint32_t> open;
  // Marks a triangle when it is queued and not when it is taken out, so none is queued twice.
  const auto reach = [&](uint32_t triangle) {
    if (!leans[triangle] || isFillet[triangle]) return;
    isFillet[triangle] = true;
    open.push_back(triangle);
  };
  for (size_t i = 0; i < sides.size(); ++i) {
    const uint32_t triangle = sides[i].triangle;
    if (i + 1 < sides.size() && sides[i].points == sides[i + 1].points) {
      // Skips the partner, which is used up. Each side enters one pair at most, so a triangle gets
      // no more than three neighbours and the arrays can't overflow.
      const uint32_t other = sides[++i].triangle;
      neighbours[triangle][counts[triangle]++] = other;
      neighbours[other][counts[other]++] = triangle;
    } else if (facets[triangle].height < 0.5) {
      reach(triangle);
    }
  }
  // A blade that runs into the hub may have no open border there, so triangles with their center
  // on or below the hub are starting points too.
  for (uint32_t i = 0; i < triangles.size(); ++i) {
    if (facets[i].height <= 0) reach(i);
  }
  // Spreads over shared edges. Triangles that aren't candidates stop it, so a leaning patch higher
  // up that doesn't touch the foot's patch stays with the blade.
  while (!open.empty()) {
    const uint32_t triangle = open.back();
    open.pop_back();
    for (int k = 0; k < counts[triangle]; ++k) reach(neighbours[triangle][k]);
  }
  return isFillet;
}

void AddPart(const Mesh& mesh, const std::vector<char>& isFillet, bool wantsFillets,
             meshtools::krMeshes& target) {
  cadcam::krTriangleCollector<double> triangles(mesh.GetPrecision());
  for (size_t i = 0; i < isFillet.size(); ++i) {
    if (isFillet[i] == wantsFillets)
      triangles.AddTriangle(mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                            mesh.GetTrianglePoint(i, 2));
  }
  // An empty part adds no mesh, so positions in the result needn't match those of the blades.
  if (triangles.GetTriangles()->empty()) return;
  target.emplace_back(new Mesh(mesh.GetUnits()));
  target.back()->Assign(triangles);
}

}  // namespace

krFilletDetector::Result krFilletDetector::DetectFillets(const meshtools::krMeshes& blades,
                                                         const cadcam::krTCylCoordSpace<double>& space,
                                                         const krContour& hub, const krContour& top) {
  const FacetReader reader(space, hub, top);
  FlankLeans flanks(hub.GetLength());
  std::vector<std::vector<Facet>> facets(blades.size());
  for (size_t m = 0; m < blades.size(); ++m) {
    facets[m].resize(blades[m]->GetNumberOfTriangles());
    // Each call writes only its own facet, so the threads need no lock. The table of flanks is
    // shared and is therefore filled afterwards, in one thread.
    misc::krParallelFor({}, 0, static_cast<int32_t>(facets[m].size()),
                        [&](int32_t i) { facets[m][i] = reader.Read(*blades[m], i); });
    for (const Facet& facet : facets[m]) flanks.Add(facet);
  }
  Result result;
  for (size_t m = 0; m < blades.size(); ++m) {
    std::vector<char> leans;
    // Where the flank leans by 5 degrees, a triangle at 30 is a candidate and one at 12 isn't.
    for (const Facet& facet : facets[m])
      leans.push_back(facet.height < 0.5 && std::abs(facet.lean - flanks.GetLean(facet)) > kLeanOfFillets);
    const std::vector<char> isFillet = GrowFromFoot(*blades[m], facets[m], leans);
    AddPart(*blades[m], isFillet, true, result.fillets);
    AddPart(*blades[m], isFillet, false, result.bladesWithoutFillets);
  }
  return result;
}

}  // namespace RotConfSpace
