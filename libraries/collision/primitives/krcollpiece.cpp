/*
 * Answers how high and how wide a piece is at its bottom, top and widest place, whatever its shape
 * and whether or not it is cut to a range of heights. Round shapes are first reduced to one arc,
 * from which the radius at a height follows. Holder meshes become pieces as well, and those with
 * equal triangles share one search tree across threads.
 */
#include "collision/primitives/krcollpiece.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <mutex>

#include "misc/krexception.h"

namespace cc {

namespace {

double GetFullHeight(const krCollSphere& sphere) {
  return 2 * sphere.radius;
}
double GetFullHeight(const krCollTorus& torus) {
  return 2 * torus.tubeRadius;
}
double GetFullHeight(const krCollLens& lens) {
  return lens.GetHeight();
}
// Taken by shapes that store their height; the overloads above win for those that must compute it.
template <class Shape>
double GetFullHeight(const Shape& shape) {
  return shape.height;
}

using Arc = std::optional<krCollArc>;

Arc GetArcOf(const krCollCylinder&) {
  return {};
}
Arc GetArcOf(const krCollCone&) {
  return {};
}
Arc GetArcOf(const krCollMesh&) {
  return {};
}
Arc GetArcOf(const krCollSphere& sphere) {
  return krCollArc{0, sphere.radius, sphere.radius};
}
Arc GetArcOf(const krCollTorus& torus) {
  return krCollArc{torus.ringRadius, torus.tubeRadius, torus.tubeRadius};
}
Arc GetArcOf(const krCollLens& lens) {
  return krCollArc{lens.flatRadius, lens.capRadius, lens.capRadius};
}
// The arc's centre lies beyond the axis, hence the negative centre radius. The height is measured
// down from the top, where the radius is known.
Arc GetArcOf(const krCollBarrel& barrel) {
  const double radius = barrel.maxRadius + barrel.centreOffset, top = barrel.topRadius + barrel.centreOffset;
  const double centreToTop = std::sqrt(std::max(0.0, (radius - top) * (radius + top)));
  return krCollArc{-barrel.centreOffset, barrel.height - centreToTop, radius};
}
Arc GetArcOf(const krCollBarrelAdvanced& barrel) {
  return krCollArc{barrel.centreRadius, barrel.centreHeight, barrel.maxRadius - barrel.centreRadius};
}

// The radii of the bottom, of the top and the largest one.
struct Radii {
  double bottom, top, max;
};

Radii GetRadiiOf(const krCollPiece& piece) {
  if (const auto* cylinder = piece.As<krCollCylinder>()) {
    return {cylinder->radius, cylinder->radius, cylinder->radius};
  }
  if (const auto* mesh = piece.As<krCollMesh>()) return {mesh->radius, mesh->radius, mesh->radius};
  if (const auto* cone = piece.As<krCollCone>()) {
    return {cone->bottomRadius, cone->topRadius, std::max(cone->bottomRadius, cone->topRadius)};
  }
  if (const auto* lens = piece.As<krCollLens>()) {
    return {lens->diameter / 2, lens->diameter / 2, lens->diameter / 2};
  }
  // Cylinders, meshes and cones have no arc and must have returned by now, or this would read an
  // empty optional.
  const krCollArc arc = *piece.GetArc();
  const double widest = arc.centreRadius + arc.radius;
  const bool isRound = piece.As<krCollSphere>() || piece.As<krCollTorus>();
  // A whole ball or ring counts with its widest radius at both ends, not with the one at its
  // lowest point.
  if (isRound && !piece.cut) return {widest, widest, widest};
  const krCollCut range = piece.GetRange();
  const double bottom = arc.GetRadiusAt(range.lower), top = arc.GetRadiusAt(range.upper);
  // The widest place counts only if it lies within the cut. A ball of radius 5 cut to 0 to 3 has
  // bottom 0 and top sqrt(21) = 4.58, which is also its largest radius.
  const bool hasWidest = range.lower < arc.centreHeight && arc.centreHeight < range.upper;
  return {bottom, top, hasWidest ? widest : std::max(bottom, top)};
}

using Tree = const cadcam::krTriangleTree;

// The deleter frees nothing itself: the shared pointer it holds keeps the tree alive for as long
// as the deleter exists.
misc::krAutoPointer<Tree> Share(const std::shared_ptr<Tree>& tree) {
  return {tree.get(), [tree](Tree*) {}};
}

// A job grows its tool anew for each layer, and the holder stays the same: its tree is built once, and goes
// with the last tool that has it.
misc::krAutoPointer<Tree> GetTree(std::vector<cadcam::krTriangleCorners> triangles) {
  static std::mutex mutex;
  static std::vector<std::weak_ptr<Tree>> known;
  {
    // The lock covers only the search and is released before a tree is built, so a long build
    // doesn't hold up others. Two threads may thus build the same tree at once; both results are
    // valid.
    const std::lock_guard lock(mutex);
    std::erase_if(known, [](const auto& tree) { return tree.expired(); });
    for (const auto& other : known) {
      const std::shared_ptr<Tree> tree = other.lock();
      // The tree may have expired since the clean-up, so it is checked again. Comparing bytes
      // finds only exactly equal corners in the same order; a miss costs time, not correctness.
      if (tree && tree->GetTriangles().size() == triangles.size() &&
          std::memcmp(tree->GetTriangles().data(), triangles.data(),
                      triangles.size() * sizeof(triangles[0])) == 0)
        return Share(tree);
    }
  }
  const auto tree = std::make_shared<Tree>(std::move(triangles));  // with the help of other threads
  const std::lock_guard lock(mutex);
  known.push_back(tree);
  return Share(tree);
}

}  // namespace

// Heights beyond the arc's reach give the radius of its centre, and a centre beyond the axis can't
// make the result negative.
double krCollArc::GetRadiusAt(double height) const {
  const double offset = height - centreHeight;
  return std::max(0.0, centreRadius + std::sqrt(std::max(0.0, (radius - offset) * (radius + offset))));
}

// The lens is two equal caps around a flat middle. With diameter 10, flat radius 1 and cap radius
// 5 the width is 4 and the height 2 * (5 - 3) = 4. Slightly negative squares from rounding count
// as 0.
double krCollLens::GetHeight() const {
  const double width = diameter / 2 - flatRadius;
  if (width < -kSlack) throw misc::krException(0, L"Lens flatnessRadius exceed Lens actual radius");
  const double squared = (capRadius - width) * (capRadius + width);
  if (squared < -kSlack) throw misc::krException(0, L"Lens radius(0.5 * H) exceed max possible value.");
  return 2 * (capRadius - std::sqrt(squared <= kSlack ? 0 : squared));
}

std::optional<krCollArc> krCollPiece::GetArc() const {
  return std::visit([](const auto& full) { return GetArcOf(full); }, shape);
}

// Heights count from the bottom of the full shape, also when it is cut.
krCollCut krCollPiece::GetRange() const {
  return cut ? *cut : krCollCut{0, std::visit([](const auto& full) { return GetFullHeight(full); }, shape)};
}

double krCollPiece::GetHeight() const {
  const krCollCut range = GetRange();
  return range.upper - range.lower;
}

double krCollPiece::GetBottomRadius() const {
  return GetRadiiOf(*this).bottom;
}

double krCollPiece::GetTopRadius() const {
  return GetRadiiOf(*this).top;
}

double krCollPiece::GetMaxRadius() const {
  return GetRadiiOf(*this).max;
}

// The farthest corner from the axis can lie beyond the piece's radius, which is half the larger
// side of the box: a square of side 10 around the axis has radius 5 but reach 7.07.
double krCollMesh::GetReach() const {
  double square = 0;
  for (const auto& triangle : triangles->GetTriangles()) {
    for (const auto& p : {triangle.p0, triangle.p1, triangle.p2}) {
      square = std::max(square, p.x * p.x + p.y * p.y);
    }
  }
  return std::sqrt(square) + clearance;
}

krCollPiece CreateMeshPiece(const cadcam::krTMesh<double>& mesh, double z, const krTolerance& tolerance,
                            double clearance) {
  cadcam::krTMesh<double> converted = mesh;
  converted.ChangeUnits(tolerance.GetUnits());
  const auto box = std::as_const(converted).GetBoundingBox();
  if (!box.IsInitialized()) throw misc::krException(0, L"Uninitialized bounding box used");
  // The triangles are shifted so that their lowest point is at 0, and the piece's z takes up the
  // difference. For z 100, lowest point -2, size 30 and clearance 1 the piece starts at 97 and is
  // 32 high. The triangles themselves aren't grown by the clearance.
  const cadcam::krTPoint3d<double> up(0, 0, -box.min.z);
  std::vector<cadcam::krTriangleCorners> triangles;
  const auto& points = std::as_const(converted).GetPoints();
  for (const auto& [v, normals, normal] : std::as_const(converted).GetTriangles()) {
    triangles.push_back({points[v[0]] + up, points[v[1]] + up, points[v[2]] + up});
  }
  return {krCollMesh{GetTree(std::move(triangles)), box.GetSizeZ() + 2 * clearance,
                     std::max(box.GetSizeX(), box.GetSizeY()) / 2 + clearance, clearance, tolerance},
          z + box.min.z - clearance};
}

void RefuseMesh(const krCollPiece& piece, const wchar_t* message) {
  if (piece.As<krCollMesh>()) throw misc::krException(0, message);
}

}  // namespace cc
