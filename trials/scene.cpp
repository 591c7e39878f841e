#include "trials/judge.h"

namespace trials {

std::vector<Move> GetMoves(const cadcam::krToolPath& path) {
  std::vector<Move> moves;
  for (const auto& pass : path.GetChildren()) {
    for (const auto& slice : pass->GetChildren()) {
      for (const auto& section : slice->GetChildren()) {
        for (const auto& move : *section) {
          moves.push_back({{move->GetPosition(), Point(move->GetToolOrientation())},
                           section->GetKind() == cadcam::krTPSectionKind::Link,
                           move->GetMoveBoolean(),
                           std::abs(move->GetMoveScalar() - RandomJob::kLinkFeed) < 1e-3});
        }
      }
    }
  }
  return moves;
}

namespace {

using Meshes = std::map<int, const Mesh*>;

Meshes GetBlades(const RandomJob& job) {
  Meshes meshes;
  for (const auto& blade : job.blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
  return meshes;
}

Meshes GetWheel(const RandomJob& job) {
  Meshes meshes = GetBlades(job);
  meshes[-1] = job.hub.Get();
  return meshes;
}

}  // namespace

Scene::Scene(const RandomJob& randomJob)
    : job(randomJob),
      tool(job.mill),
      wheel(GetWheel(job)),
      clamps(job.clamps ? Meshes{{0, job.clamps.get()}} : Meshes{}),
      toWheel(GetWheel(job)),
      toBlades(GetBlades(job)) {
  const Point outside = job.GetBlade(0).GetPlace(0, Wheel::kAlong / 2, 0.8, 0.1);
  if (IsInBlade(outside)) outwards = -1;
}

bool Scene::IsInBlade(const Point& p) const {
  const auto nearest = toBlades.FindClosest(p);
  return outwards * nearest.normal.Dot(p - nearest.closest) < 0;
}

bool Scene::IsFree(const Point& center, const Point& axis) const {
  const Pose pose{center - axis * job.mill.radius, axis};
  const double most = 2 * job.tolerance;
  for (const Body* body : {&tool.holder, &tool.shank, &tool.cutter}) {
    if (wheel.GetDepth(pose, *body, most) > most || clamps.GetDepth(pose, *body, most) > most) return false;
  }
  return true;
}

}  // namespace trials
