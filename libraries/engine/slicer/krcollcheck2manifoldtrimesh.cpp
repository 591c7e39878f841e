/*
 * Places the tool by the layer's frame at (u, v) and asks a mesh set about collisions. Each thread
 * works on its own copy of the set, which also keeps the witness, so a worker's number must be
 * below the thread count unless there is one copy only. Where layer cells exist, they answer for
 * whole stretches, and changes are narrowed down with a few triangles near the ball's centre
 * instead of all.
 */
#include "engine/slicer/krcollcheck2manifoldtrimesh.h"

#include <cmath>

#include "misc/settings/krkeyextractor.h"

namespace RotConfSpace {

krCollCheck2ManifoldTriMesh::krCollCheck2ManifoldTriMesh(const misc::krAutoPointer<krLayerDefinition>& layer,
                                                         const cc::krCollOpMeshSet& meshes,
                                                         uint32_t threadCount)
    : layer_(layer),
      meshes_(threadCount, meshes),
      lastTouched_(threadCount, -1),
      cells_(krLayerCells::Create(layer, meshes)) {}

cc::krStaticPos krCollCheck2ManifoldTriMesh::GetPosition(double u, double v) const {
  const cadcam::krFrame3d frame = layer_->GetFrame(u, v);
  return {frame.GetOrigin(), frame.GetMainAxis(), frame.GetReferenceAxis()};
}

bool krCollCheck2ManifoldTriMesh::Check(double u, double v) {
  return meshes_[GetIndex()].CheckPosition(GetPosition(u, v), lastTouched_[GetIndex()]);
}

// Without an answer from the cells the stretch ends at u itself: nothing is known beyond the
// place.
krCollCheck2Manifold::krStretch krCollCheck2ManifoldTriMesh::CheckFrom(double u, double v) {
  const std::optional<krStretch> stretch = cells_ ? cells_->Find(u, v) : std::nullopt;
  return stretch ? *stretch : krStretch{Check(u, v), u};
}

// What is near the whole way is near all places on it, and fewer triangles each time.
void krCollCheck2ManifoldTriMesh::NarrowDown(double v, double& free, double& colliding,
                                             const std::function<bool()>& isShort) {
  // The ball's height is read below without a test, so cells may exist only for sets that have
  // one.
  if (!cells_) return krCollCheck2Manifold::NarrowDown(v, free, colliding, isShort);
  const cc::krCollOpMeshSet& meshes = meshes_[GetIndex()];
  const double height = *meshes.GetBallHeight(), middle = 0.5 * (free + colliding);
  // Covers how far the ball's centre gets from its place at the middle of the way, with a little
  // added for rounding. Either end may have the smaller u, so they are put in order first.
  double reach =
      layer_->GetSpread({std::min(free, colliding), std::max(free, colliding), v, v}, height) * (1 + 1e-6);
  const cc::krStaticPos place = GetPosition(middle, v);
  cc::krCollOpMeshSet::Triangles near = meshes.FindNear(place.point + place.axis * height, reach);
  // The first place asked is the middle that the triangles were gathered around. Each halving
  // leaves half the way, so half the reach is enough: on a way from 0 to 0.8 the centre stays
  // within 0.4 of u at first, then within 0.2.
  HalveWay(free, colliding, isShort, [&](double u) {
    const bool collides = meshes.CheckNear(GetPosition(u, v), reach, near);
    reach /= 2;
    return collides;
  });
}

// The distance from the body tells how far it is to the change.
std::optional<krCollCheck2Manifold::krChange> krCollCheck2ManifoldTriMesh::FindChangeNear(double u, double v,
                                                                                          bool opens,
                                                                                          double uTolerance) {
  constexpr int kSteps = 6;
  constexpr double kReach = 0.1, kNear = 0.005;  // as parts of the ball's height
  if (!cells_) return {};
  const cc::krCollOpMeshSet& meshes = meshes_[GetIndex()];
  const double height = *meshes.GetBallHeight();
  const auto getCentre = [&](double at) {
    const cadcam::krFrame3d frame = layer_->GetFrame(at, v);
    return frame.GetOrigin() + frame.GetMainAxis() * height;
  };
  auto centre = getCentre(u);
  // How the centre moves for each unit of u towards the free side, which lies at smaller u where
  // the outline opens.
  const auto way = (getCentre(u + uTolerance) - centre) * ((opens ? -1 : 1) / uTolerance);
  cc::krCollOpMeshSet::Triangles near;
  // Starts at the full margin so that the first round looks for triangles.
  double moved = kNear * height;  // since the triangles were looked for
  for (int i = 0; i < kSteps; ++i) {
    // After a move the nearest triangle may be that much farther away and another one that much
    // closer, hence the factor 2. With a height of 10 the margin is 0.05, and the triangles serve
    // until the centre has moved 0.025.
    if (2 * moved >= kNear * height) {
      near = meshes.FindNearest(centre, kReach * height, kNear * height);
      moved = 0;
    }
    if (near.empty()) return {};
    const auto contact = meshes.GetContact(centre, near);
    // By how much the distance grows towards the free side.
    const double growth = contact.away.Dot(way) / contact.away.Length(), enough = uTolerance * growth;
    // Written this way round, the test also gives up when the growth is not a number.
    if (!(growth > 0)) return {};
    // Free, but less than uTolerance from the change. With a growth of 2 and a tolerance of 0.01,
    // distances between 0.002 and 0.02 will do.
    if (0.1 * enough < contact.distance && contact.distance < enough) return {{u, contact.triangle}};
    // Aims at the middle of the accepted range: in the same example a distance of 0.05 gives a
    // step of -0.02, towards the colliding side.
    const double step = (0.5 * enough - contact.distance) / growth, length = std::abs(step) * way.Length();
    if (length > kReach * height) return {};
    moved += length;
    u += opens ? -step : step;
    centre = getCentre(u);
  }
  // Not settled within the six rounds, so the caller has to search.
  return {};
}

bool krCollCheck2ManifoldTriMesh::CheckAndStoreWitness(double u, double v) {
  return meshes_[GetIndex()].CheckPositionParts(GetPosition(u, v));
}

bool krCollCheck2ManifoldTriMesh::CheckWitness(double u, double v) {
  return meshes_[GetIndex()].CollectCollisions(GetPosition(u, v));
}

void krCollCheck2ManifoldTriMesh::SetWitnesses(const std::vector<uint64_t>& witnesses) {
  meshes_[GetIndex()].SetCollidingTriangles(witnesses);
}

void krCollCheck2ManifoldTriMesh::GetWitnesses(std::vector<uint64_t>& witnesses) const {
  witnesses = meshes_[GetIndex()].GetCollidingTriangles();
}

uint64_t krCollCheck2ManifoldTriMesh::GetWitness() const {
  const std::vector<uint64_t>& triangles = meshes_[GetIndex()].GetCollidingTriangles();
  return triangles.empty() ? NoWitness : triangles.front();
}

// The cells are made from the layer and the meshes, so they add nothing of their own to the key.
misc::krstring krCollCheck2ManifoldTriMesh::GetKey() const {
  misc::krKeyExtractor key;
  if (layer_) key.SaveWideString(layer_->GetKey());
  key.SaveWideString(meshes_[GetIndex()].GetCacheKey());
  return key.GetKey();
}

}  // namespace RotConfSpace
