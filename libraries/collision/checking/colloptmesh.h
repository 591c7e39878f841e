// The check surfaces in the form in which tools are checked against them.
//
// A collision mesh never changes: any number of tools and threads may ask it at once.
#pragma once

#include <mutex>
#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "collision/checking/krconnectedparts.h"
#include "misc/krupdatehandlerexecutant.h"

namespace cc {

using collTri = cadcam::krTriangleCorners;

class KR_EXPORT CollOptMesh {
 public:
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

  // Takes the triangles of all meshes in their order, but for those that are too thin to have a side. They
  // are copied. The progress may be missing. No mesh at all raises krcollControlException 4000, too little
  // memory 4004, a triangle whose corner isn't there krIdxRangeException, and one with a corner that isn't
  // finite 3514.
  CollOptMesh(interact::krUpdateHandlerExecutant* progress, const std::vector<Mesh>& meshes);

  // An index into this list is a triangle's number.
  const std::vector<collTri>& GetTriangles() const { return tree_.GetTriangles(); }
  const cadcam::krTriangleTree& GetTree() const { return tree_; }
  // As the tree does; isWanted(box, slab) also learns between which planes the triangles in the box lie.
  template <class IsWanted, class Visitor>
  bool Visit(const IsWanted& isWanted, const Visitor& visit) const {
    return tree_.Visit(
        [&](const cadcam::krTriangleTree::Box& box, uint32_t node) { return isWanted(box, slabs_[node]); },
        visit);
  }
  // Found when they are first asked for.
  const krConnectedParts& GetConnectedParts() const;
  // The box of the meshes, with the triangles that were left out.
  const cadcam::kr3dBoundingBox<double>& GetBoundingBox() const { return box_; }
  // The box of the triangles in the list; the empty box without any.
  cadcam::kr3dBoundingBox<double> GetTriangleBox() const { return tree_.GetBoundingBox(); }

 private:
  struct Connected {
    std::once_flag once;
    krConnectedParts parts;
  };

  cadcam::krTriangleTree tree_;
  std::vector<cadcam::krSlab> slabs_;
  cadcam::kr3dBoundingBox<double> box_;
  misc::krAutoPointer<Connected> connected_ = misc::MakeAutoPointer<Connected>();
};

}  // namespace cc
