/*
 * Builds a collision mesh by copying the triangles of all source meshes into one list, over which
 * the tree and then its slabs are made. Each source mesh is filtered in parallel blocks, and the
 * gaps this leaves are closed afterwards in order, so a triangle's number doesn't depend on the
 * threads. The connected parts are worked out separately, on the first request.
 */
#include "collision/checking/colloptmesh.h"

#include <algorithm>
#include <new>
#include <utility>

#include "collision/checking/krcollcontrolexception.h"
#include "misc/threads/krlargearray.h"
#include "misc/threads/krparallelfor.h"

namespace cc {

namespace {

bool IsDegenerate(const collTri& triangle) {
  for (const auto& edge : {triangle.p1 - triangle.p0, triangle.p2 - triangle.p1, triangle.p0 - triangle.p2}) {
    // The length is squared, so this rejects edges shorter than 1e-6.
    if (edge.SquaredLength() < 1e-12) return true;
  }
  // Long edges aren't enough: corners at 0, 1 and 2 on one line have edges of 1, 1 and 2 but span
  // no face.
  return cadcam::GetFaceNormal(triangle.p0, triangle.p1, triangle.p2).Length() <= 1e-9;
}

// Enters those of a mesh from a place on, and returns the place behind them.
size_t AddTriangles(const cadcam::krTMesh<double>& mesh, std::vector<collTri>& triangles, size_t begin) {
  constexpr size_t kBlock = 4096;
  constexpr double kFarthest = 1e75;  // beyond it not even the square of a triangle's area is finite
  const auto& points = mesh.GetPoints();
  const auto& source = mesh.GetTriangles();
  // Rounded up, so that a last, partial block counts: 10000 triangles make 3 blocks, the last with
  // 1808.
  std::vector<size_t> counts((source.size() + kBlock - 1) / kBlock);
  misc::krParallelForEach({}, counts, [&](size_t& count, size_t block) {
    const size_t first = block * kBlock, last = std::min(first + kBlock, source.size());
    for (size_t i = first; i < last; ++i) {
      const auto& [a, b, c] = source[i].vertices;
      cadcam::RequireCorners(source[i].vertices, points.size());
      const collTri triangle{points[a], points[b], points[c]};
      for (const cadcam::krTPoint3d<double>& corner : {triangle.p0, triangle.p1, triangle.p2})
        cadcam::RequireWithin(corner, kFarthest);
      // A block packs what it keeps at the front of its own range, so the threads never write to
      // the same element and need no lock.
      if (!IsDegenerate(triangle)) triangles[begin + first + count++] = triangle;
    }
  });
  const auto start = triangles.begin() + static_cast<std::ptrdiff_t>(begin);
  auto end = start;
  for (size_t block = 0; block < counts.size(); ++block) {
    const auto first = start + static_cast<std::ptrdiff_t>(block * kBlock);
    const auto last = first + static_cast<std::ptrdiff_t>(counts[block]);
    // Closes the gaps from left to right. If block 0 kept 4000 of 4096, the triangles of block 1
    // move from 4096 down to 4000. A block already in place is skipped, as std::move must not be
    // given its own start as the target.
    end = end == first ? last : std::move(first, last, end);
  }
  return static_cast<size_t>(end - triangles.begin());
}

std::vector<collTri> CollectTriangles(interact::krUpdateHandlerExecutant* progress,
                                      const std::vector<CollOptMesh::Mesh>& meshes) {
  if (meshes.empty()) throw krcollControlException(4000);
  size_t count = 0;
  for (const CollOptMesh::Mesh& mesh : meshes) count += std::as_const(*mesh).GetTriangles().size();
  // Room for every source triangle, kept or not; the unused tail is cut off once the true end is
  // known.
  auto triangles = misc::MakeLargeArray<collTri>(count);
  size_t end = 0;
  for (size_t i = 0; i < meshes.size(); ++i) {
    if (progress) progress->SetFraction(0.5 * static_cast<double>(i) / static_cast<double>(meshes.size()));
    end = AddTriangles(*meshes[i], triangles, end);
  }
  triangles.resize(end);
  if (progress) progress->SetFraction(0.5);
  return triangles;
}

}  // namespace

// The try covers the initializers, too, where the copying and the building of the tree take place.
// The slabs come from the tree, so tree_ must stay declared before slabs_.
CollOptMesh::CollOptMesh(interact::krUpdateHandlerExecutant* progress, const std::vector<Mesh>& meshes) try
    : tree_(CollectTriangles(progress, meshes)), slabs_(tree_.MakeSlabs()) {
  for (const Mesh& mesh : meshes) box_.Extend(mesh->GetBoundingBox());
  if (progress) progress->SetFraction(1);
} catch (const std::bad_alloc&) {
  throw krcollControlException(4004);
}

const krConnectedParts& CollOptMesh::GetConnectedParts() const {
  // Threads that ask at the same time wait for the one that builds. If building throws, the flag
  // stays unset and the next call tries again.
  std::call_once(connected_->once, [&] { connected_->parts = krConnectedParts(GetTriangles()); });
  return connected_->parts;
}

}  // namespace cc
