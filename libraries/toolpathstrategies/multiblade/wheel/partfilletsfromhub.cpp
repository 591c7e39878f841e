#include "toolpathstrategies/multiblade/wheel/partfilletsfromhub.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <utility>

#include "cadcam/mesh/findequalpoints.h"
#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/mergemeshpoints.h"
#include "mathdef/krangles.h"
#include "meshtools/numbermeshes.h"
#include "meshtools/revolved/profilecontour.h"
#include "misc/krdisjointsets.h"
#include "toolpathstrategies/multiblade/wheel/floorsurfaces.h"
#include "toolpathstrategies/multiblade/wheel/krautoreversecontourfinder.h"
#include "toolpathstrategies/multiblade/wheel/surfaceextents.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = cadcam::krTMesh<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using meshtools::krMeshes;

// As parts of the floor's length: how high a fillet begins, and how near to the blades it ends.
constexpr double kFoot = 0.001, kGap = 0.01;

struct Edge {
  Point middle, out;  // of unit length, away from its triangle
};

struct Facet {
  std::array<Point, 3> corners;

  Point GetCenter() const { return (corners[0] + corners[1] + corners[2]) / 3; }
  Point GetNormal() const { return (corners[1] - corners[0]).Cross(corners[2] - corners[0]); }
  double GetArea() const { return GetNormal().Length() / 2; }
  // Slivers have no normal, and so no way out over an edge.
  bool IsLine() const {
    double longest = 0;
    for (size_t i = 0; i < 3; ++i) longest = std::max(longest, Distance(corners[i], corners[(i + 1) % 3]));
    return GetArea() <= 1e-9 * longest * longest;
  }
  Edge GetEdge(size_t corner) const {
    const Point &a = corners[corner], &b = corners[(corner + 1) % 3];
    return {(a + b) / 2, (b - a).Cross(GetNormal()).Normalized()};
  }
  // Whether it faces along the axis or away from it, as all of a floor does.
  bool IsTurned(const Space& space) const {
    const Point around = space.GetRotationAxis().Cross(GetCenter() - space.GetOrigin());
    return std::abs(GetNormal().Dot(around)) <=
           std::sin(10 * mathdef::kDegToRad) * 2 * GetArea() * around.Length();
  }
};
using Facets = std::vector<Facet>;

Facets GetFacets(const Mesh& mesh) {
  Facets facets;
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i)
    facets.push_back(
        {{mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1), mesh.GetTrianglePoint(i, 2)}});
  return facets;
}

template <class Function>
double GetArea(const Facets& facets, const Function& counts) {
  double area = 0;
  for (size_t i = 0; i < facets.size(); ++i) area += counts(i) ? facets[i].GetArea() : 0;
  return area;
}

// The triangles whose numbers are wanted; empty without any.
template <class Function>
krMeshes Pick(const Mesh& mesh, const Function& isWanted) {
  Mesh::Triangles triangles;
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    if (isWanted(i)) triangles.push_back(mesh.GetTriangles()[i]);
  }
  if (triangles.empty()) return {};
  auto part = misc::MakeAutoPointer<Mesh>(mesh);
  part->ChangeTriangles([&](auto& changed) { changed = std::move(triangles); });
  cadcam::MergeMeshPoints(*part, 0.0, {});  // leaves out the points of the others
  return {part};
}

// Parts that hang together over corners, of the triangles that count.
class Parts {
 public:
  template <class Function>
  Parts(const Facets& facets, const Function& counts) : facets_(facets), sets_(3 * facets.size()) {
    std::vector<Point> corners;
    for (const Facet& facet : facets)
      corners.insert(corners.end(), facet.corners.begin(), facet.corners.end());
    places_ = cadcam::FindEqualPoints(corners, 0.0);
    for (size_t i = 0; i < facets.size(); ++i) {
      if (!counts(i)) continue;
      for (size_t k = 0; k < 3; ++k) sets_.Join(places_[3 * i], places_[3 * i + k]);
    }
    for (size_t i = 0; i < facets.size(); ++i) {
      if (counts(i)) triangles_[sets_.Find(places_[3 * i])].push_back(i);
    }
  }

  const std::map<size_t, std::vector<size_t>>& Get() const { return triangles_; }
  std::vector<Edge> FindBorder(const std::vector<size_t>& part) const {
    struct Side {
      size_t triangle, corner;
      int count = 0;
    };
    std::map<std::pair<uint32_t, uint32_t>, Side> sides;
    for (const size_t i : part) {
      for (size_t k = 0; k < 3; ++k)
        ++sides.try_emplace(std::minmax(places_[3 * i + k], places_[3 * i + (k + 1) % 3]), i, k)
              .first->second.count;
    }
    // Lines hold their neighbours together all the same.
    std::vector<Edge> border;
    for (const auto& [ends, side] : sides) {
      const Facet& facet = facets_[side.triangle];
      if (side.count == 1 && !facet.IsLine()) border.push_back(facet.GetEdge(side.corner));
    }
    return border;
  }

 private:
  const Facets& facets_;
  misc::krDisjointSets sets_;
  std::vector<uint32_t> places_;
  std::map<size_t, std::vector<size_t>> triangles_;
};

enum class Owner : char { Hub, Fillets, Blades };

// A fillet that is a surface of its own has its foot, too. The owners are those of the facets.
void KeepFilletsWhole(const Facets& facets, Owner* owners) {
  const Parts surfaces(facets, [](size_t) { return true; });
  for (const auto& [number, surface] : surfaces.Get()) {
    std::array<double, 3> areas{};
    for (const size_t i : surface) areas[static_cast<size_t>(owners[i])] += facets[i].GetArea();
    const auto owner = static_cast<Owner>(std::ranges::max_element(areas) - areas.begin());
    if (owner == Owner::Hub) continue;
    for (const size_t i : surface) owners[i] = owner;
  }
}

// As it would be without fillets. If none are found along the likeliest, another one may follow.
std::vector<misc::krAutoPointer<krContour>> FindFloorContours(const krMeshes& regions, bool isInFaces,
                                                              const krMeshes& blades, const Space& space) {
  krMeshes turned;
  for (const auto& surface : regions) {
    const Facets facets = GetFacets(*surface);
    const auto isTurned = [&](size_t i) { return facets[i].IsTurned(space); };
    // Of a fillet that is a surface of its own, little is left: its foot, and what lies round the blade's
    // edges.
    if (GetArea(facets, isTurned) > GetArea(facets, [](size_t) { return true; }) / 3)
      turned.push_back(Pick(*surface, isTurned).front());
  }
  // That of a hub in one mesh may go round its edges to the back. Faces were parted at their edges before.
  constexpr int kWhole = 98, kMostBeyond = 5;  // percent of the blades' feet
  // At first, the first one that bears the blades.
  std::vector<misc::krAutoPointer<krContour>> found;
  bool firstEndsBeyondFeet = false;
  // A flange beside the blades may be smooth where their floor is coarse.
  const auto isFarther = [&](const krContour& contour) {
    const auto getGap = [&](const krContour& c) { return std::max(GetHeights(space, c, blades).min, 0.0); };
    if (!firstEndsBeyondFeet) return false;
    return getGap(contour) > getGap(*found[0]) + kGap * found[0]->GetLength();
  };
  for (const bool atRounds : {false, true}) {
    // Where fillets are one with the floor, that is left, too. From below the floor is seen.
    for (const krMeshes& floor :
         ListFloors(atRounds ? SplitAtRounds(turned, blades, space) : turned, blades, space)) {
      const auto contour = krAutoReverseContourFinder::FindContourAutoReverse(
                               floor, blades, space.GetOrigin(), space.GetRotationAxis(), true)
                               .profile.contour;
      if (!contour) continue;
      const krRange feet = FindFeet(space, *contour, blades);
      if (!IsProfileOfFloor(space, *contour, floor, feet)) continue;
      const bool endsBeyondFeet = GetShareBeyond(*contour, feet) <= kMostBeyond;
      if (isInFaces || (endsBeyondFeet && GetShareFollowed(space, *contour, turned, feet) >= kWhole &&
                        !isFarther(*contour))) {
        found.insert(found.begin(), contour);
        return found;
      }
      if (!found.empty() || atRounds) continue;
      found.push_back(contour);
      firstEndsBeyondFeet = endsBeyondFeet;
    }
  }
  return found;
}

krHubParts PartFilletsAlong(const krContour& contour, const krMeshes& hub,
                            const distTool::krDistToolMeshPoint& toBladesAndFillets, const Space& space) {
  const double foot = kFoot * contour.GetLength(), gap = kGap * contour.GetLength();
  const auto isHigh = [&](const Point& point) { return contour.GetSignedDistance(space, point) > foot; };
  Facets all;
  std::vector<char> rises;
  for (const auto& mesh : hub) {
    const Facets facets = GetFacets(*mesh);
    all.insert(all.end(), facets.begin(), facets.end());
    for (const Facet& facet : facets) rises.push_back(std::ranges::any_of(facet.corners, isHigh));
  }

  const distTool::krDistToolMeshPoint toHub(meshtools::NumberMeshes(hub));
  // Where fillets are several faces, these go on smoothly in each other.
  const auto goesOn = [&](const Edge& edge) {
    return toHub.GetDistance(edge.middle + edge.out * foot) < foot / 2;
  };
  const Parts parts(all, [&](size_t i) { return rises[i]; });
  std::vector<Owner> owners(all.size());
  for (const auto& [number, part] : parts.Get()) {
    // All that rises there ends at blades.
    size_t ends = 0;
    bool endsAtBlades = true;
    for (const Edge& edge : parts.FindBorder(part)) {
      if (!isHigh(edge.middle)) continue;
      if (toBladesAndFillets.GetDistance(edge.middle) < gap)
        ++ends;
      else
        endsAtBlades &= goesOn(edge);
    }
    if (ends == 0 || !endsAtBlades) continue;
    // The blades may have them, too.
    const bool isKnown = std::ranges::all_of(
        part, [&](size_t i) { return toBladesAndFillets.GetDistance(all[i].GetCenter()) < foot / 2; });
    for (const size_t i : part) owners[i] = isKnown ? Owner::Blades : Owner::Fillets;
  }

  krHubParts result;
  size_t first = 0;
  for (const auto& mesh : hub) {
    KeepFilletsWhole(GetFacets(*mesh), owners.data() + first);
    const auto pick = [&](Owner owner) {
      return Pick(*mesh, [&](size_t i) { return owners[first + i] == owner; });
    };
    const krMeshes parted = pick(Owner::Fillets), rest = pick(Owner::Hub);
    const bool isWhole = rest.size() == 1 && rest[0]->GetNumberOfTriangles() == mesh->GetNumberOfTriangles();
    result.fillets.insert(result.fillets.end(), parted.begin(), parted.end());
    if (!rest.empty()) result.hub.push_back(isWhole ? mesh : rest[0]);
    result.isParted |= !isWhole;
    if (!isWhole && !rest.empty()) result.feetHeight = foot;
    first += mesh->GetNumberOfTriangles();
  }
  return result;
}

}  // namespace

bool AreFillets(const Space& space, const krMeshes& parted) {
  return GetShareAside(space, parted) > 0.2;
}

bool MayHaveFillets(const Space& space, const krMeshes& surfaces) {
  constexpr double kLeast = 0.001;  // of the area: slivers of turned surfaces may look anywhere
  double area = 0, aside = 0;
  for (const auto& surface : surfaces) {
    const Facets facets = GetFacets(*surface);
    area += GetArea(facets, [](size_t) { return true; });
    aside += GetArea(facets, [&](size_t i) { return !facets[i].IsTurned(space); });
  }
  return aside > kLeast * area;
}

krHubParts PartFilletsFromHub(const krMeshes& hub, const krMeshes& regions, const krMeshes& blades,
                              const distTool::krDistToolMeshPoint& toBladesAndFillets, const Space& space) {
  bool isFirst = true;  // along the next one, parts of the floor may seem to rise
  for (const auto& contour : FindFloorContours(regions, hub.size() > 1, blades, space)) {
    krHubParts parts = PartFilletsAlong(*contour, hub, toBladesAndFillets, space);
    if (parts.isParted && (isFirst || AreFillets(space, parts.fillets))) return parts;
    isFirst = false;
  }
  return {hub, {}};
}

}  // namespace RotConfSpace
