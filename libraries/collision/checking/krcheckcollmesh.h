// Questions about a piece of a tool that is given as a mesh: see krcheckcolltool.h, which asks them.
//
// A closed piece is solid and touches what lies inside of it, too; of an open one, and of the collision mesh,
// only the surfaces count. A piece that only touches may count as colliding.
#pragma once

#include <functional>
#include <vector>

#include "collision/checking/colloptmesh.h"
#include "collision/primitives/krcollprimitive.h"

namespace cc {

class krMeshChecker {
 public:
  using Point = cadcam::krTPoint3d<double>;

  // The piece must be a mesh.
  krMeshChecker(const CollOptMesh& surfaces, const krCollPrimitive& piece)
      : surfaces_(surfaces), piece_(piece), mesh_(*piece.GetPiece().As<krCollMesh>()) {}

  bool IsTouching(const krStaticPos& position) const;
  // Of parts that meet the piece's surface, the triangles that do; all of those that lie inside.
  void CollectTouched(const krStaticPos& position, std::vector<uint32_t>& numbers) const;
  // When the piece collides during the move: [start, end, ...], or the first start alone. Contacts no deeper
  // than the tolerance may be missed, and so may gaps that the piece crosses within 3 mm.
  std::vector<double> GetContacts(const krDynamicPos& move, bool onlyFirst) const;

  struct WayOut {
    double distance;  // 0 when the piece is free
    Point contact;
  };
  WayOut GetWayOut(const krStaticPos& position, const Point& unitDirection) const;

 private:
  using Matrix = cadcam::krMatrix<double, 4, 4>;
  Matrix GetPlacement(const krStaticPos& position) const;
  bool IsNearer(const Matrix& placement, double distance) const;
  bool IsTouching(const Matrix& placement) const;
  // Parts of the surfaces that fit into the piece: see krConnectedParts.
  template <class Visitor>
  bool VisitFitting(const Matrix& placement, const Visitor& visit) const;

  const CollOptMesh& surfaces_;
  const krCollPrimitive& piece_;
  const krCollMesh& mesh_;
};

// The same for a single triangle.
bool IsMeshTouching(const krCollPrimitive& piece, const krStaticPos& position, const collTri& triangle);

}  // namespace cc
