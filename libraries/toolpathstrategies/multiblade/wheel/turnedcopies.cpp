/*
 * Recognises meshes that equal an earlier one turned about the axis, and reuses what was worked
 * out for that one. FindTurnedCopies compares each mesh with the originals found so far; the other
 * two functions call it first and take a mesh whose entry names itself as an original. Patches of
 * an original are kept as corner numbers, which hold in its copies too, and are then filled with
 * the copy's points.
 */
#include "toolpathstrategies/multiblade/wheel/turnedcopies.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "cadcam/mesh/krindextable.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/pointbits.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = cadcam::krTMesh<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using Matrix = cadcam::krMatrix<double, 4, 4>;
using Patches = std::vector<meshtools::krSurfacePatch>;

// Floats are spaced by about 1.2e-7 of their value, so this leaves room for a few roundings: a
// mesh 200 across may be off by 6e-5.
constexpr double kRounding = 3e-7;  // of floats, as a part of a mesh's size

Matrix MakeTurn(const Space& space, double angle) {
  Matrix turn;
  turn.SetRotationAroundAxis(space.GetRotationAxis(), space.GetOrigin(), angle * mathdef::kRadToDeg);
  return turn;
}

// Corners are numbered triangle by triangle. Points may be sorted, and so have other numbers in each copy.
const Point& GetCorner(const Mesh& mesh, size_t corner) {
  return mesh.GetPoints()[mesh.GetTriangles()[corner / 3].vertices[corner % 3]];
}

// The angle that takes the original to the mesh.
std::optional<double> FindTurn(const Mesh& original, const Mesh& mesh, const Space& space) {
  const size_t count = mesh.GetNumberOfTriangles();
  // An empty mesh matches nothing, not even another empty one, so corner 0 exists below.
  if (count == 0 || count != original.GetNumberOfTriangles()) return {};
  // One corner suggests the angle; the loop over all corners confirms or refutes it. A full turn
  // too much or too little doesn't change the matrix.
  const double angle =
      space.ToCylindrical(GetCorner(mesh, 0)).angle - space.ToCylindrical(GetCorner(original, 0)).angle;
  const Matrix turn = MakeTurn(space, angle);
  const double tolerance = kRounding * original.GetBoundingBox().GetDiagonalLength();
  for (size_t i = 0; i < 3 * count; ++i) {
    if (SquaredDistance(Point(GetCorner(original, i)).Transform(turn), GetCorner(mesh, i)) >
        tolerance * tolerance)
      return {};
  }
  return angle;
}

// The patches of a mesh, with the numbers of its corners at which their points lie.
class NumberedPatches {
 public:
  NumberedPatches(const Mesh& mesh, Patches patches) : patches_(std::move(patches)) {
    cadcam::krIndexTable table(mesh.GetPoints().size());
    const auto find = [&](const Point& point, uint32_t number) {
      return table.FindOrInsert(cadcam::HashPoint(point), number,
                                [&](uint32_t i) { return cadcam::HaveEqualBits(GetCorner(mesh, i), point); });
    };
    // All corners are entered before any patch point is looked up. Patch points have to equal mesh
    // points bit by bit to be found; the 0 passed with them is no corner number of theirs.
    for (uint32_t i = 0; i < 3 * mesh.GetNumberOfTriangles(); ++i) find(GetCorner(mesh, i), i);
    for (const meshtools::krSurfacePatch& patch : patches_) {
      for (const Point& point : std::as_const(*patch.mesh).GetPoints()) numbers_.push_back(find(point, 0));
      for (const cadcam::krPointList& border : patch.borders) {
        for (const Point& point : border) numbers_.push_back(find(point, 0));
      }
    }
  }

  // With the copy's own points, which it may share with other meshes to the last bit.
  Patches MakePatches(const Mesh& copy) const {
    const cadcam::krTriangleCollector<double> checker(copy.GetPrecision());
    // Runs on through all patches, so points and borders must be visited in the order in which the
    // constructor numbered them.
    auto number = numbers_.begin();
    const auto replace = [&](auto& points) {
      for (Point& point : points) point = GetCorner(copy, *number++);
    };
    Patches patches = patches_;
    for (meshtools::krSurfacePatch& patch : patches) {
      const Mesh& original = *patch.mesh;
      Mesh::Points points = original.GetPoints();
      replace(points);
      for (cadcam::krPointList& border : patch.borders) replace(border);
      Mesh::Triangles triangles;
      triangles.reserve(original.GetNumberOfTriangles());
      for (const auto& triangle : original.GetTriangles()) {
        const auto [a, b, c] = triangle.vertices;
        // Roundings differ in the copy, so a thin triangle may be valid in the original and not
        // here.
        if (checker.IsValidTriangle(points[a], points[b], points[c]))
          triangles.emplace_back(a, b, c, cadcam::GetFaceNormal(points[a], points[b], points[c]));
      }
      patch.mesh = misc::MakeAutoPointer<Mesh>(std::move(points), std::move(triangles), copy.GetUnits(),
                                               copy.GetPrecision());
    }
    // Has to wait until the loop is done: each patch, even an empty one, uses up its share of the
    // numbers.
    std::erase_if(patches, [](const auto& patch) { return patch.mesh->GetNumberOfTriangles() == 0; });
    return patches;
  }

 private:
  Patches patches_;
  std::vector<uint32_t> numbers_;
};

}  // namespace

std::vector<krTurnedCopy> FindTurnedCopies(const meshtools::krMeshes& meshes, const Space& space) {
  std::vector<krTurnedCopy> copies(meshes.size());
  std::vector<size_t> originals;
  for (size_t i = 0; i < meshes.size(); ++i) {
    copies[i].original = i;
    // Only originals are compared, so an entry never leads to another copy, and deviations don't
    // add up from copy to copy.
    for (const size_t original : originals) {
      const std::optional<double> angle = FindTurn(*meshes[original], *meshes[i], space);
      if (!angle) continue;
      // The angle leads from the original to the mesh, the matrix back: a copy at 40 degrees gets
      // a turn by -40.
      copies[i] = {original, MakeTurn(space, -*angle)};
      break;
    }
    if (copies[i].original == i) originals.push_back(i);
  }
  return copies;
}

meshtools::krMeshes LeaveOutTurnedCopies(const meshtools::krMeshes& meshes, const Space& space) {
  const std::vector<krTurnedCopy> copies = FindTurnedCopies(meshes, space);
  meshtools::krMeshes originals;
  for (size_t i = 0; i < meshes.size(); ++i) {
    if (copies[i].original == i) originals.push_back(meshes[i]);
  }
  return originals;
}

Patches SplitWheelIntoPatches(const meshtools::krMeshes& meshes, const Space& space) {
  const std::vector<krTurnedCopy> copies = FindTurnedCopies(meshes, space);
  std::vector<std::vector<size_t>> copiesOf(meshes.size());
  for (size_t i = 0; i < meshes.size(); ++i) {
    if (copies[i].original != i) copiesOf[copies[i].original].push_back(i);
  }
  std::vector<Patches> ofMeshes(meshes.size());
  // Copies return at once while originals do the work for them, hence chunks of one. A copy's slot
  // is written only by its original's task, so no two tasks write the same one.
  misc::krParallelForEach({.chunkSize = 1}, meshes, [&](const auto& mesh, size_t i) {
    if (copies[i].original != i) return;
    ofMeshes[i] = meshtools::SplitMeshesIntoPatches({mesh});
    if (copiesOf[i].empty()) return;
    const NumberedPatches numbered(*mesh, ofMeshes[i]);
    for (const size_t copy : copiesOf[i]) ofMeshes[copy] = numbered.MakePatches(*meshes[copy]);
  });
  Patches patches;
  for (Patches& ofMesh : ofMeshes) std::ranges::move(ofMesh, std::back_inserter(patches));
  return patches;
}

}  // namespace RotConfSpace
