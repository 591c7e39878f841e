/*
 * Gathers a job's surfaces into sets of meshes and answers whether a point lies in a blade and
 * whether the mill fits at a place. The constructor fills the sets, through plain pointers to
 * meshes owned elsewhere, and then settles the sign of the blades' normals, on which IsInBlade
 * depends. IsFree tests holder, shank and cutter against hub, blades and clamps. SpreadDirections
 * needs no scene and gives callers directions to try.
 */
#include "trials/judge.h"

namespace trials {

// Equal steps in z cut a sphere into belts of equal area, and about 137.5 degrees of turn between
// neighbours keeps them from lining up. With a count of 4, z is 0.75, 0.25, -0.25 and -0.75, so
// the poles are never hit.
std::vector<Point> SpreadDirections(int count) {
  std::vector<Point> directions;
  for (int i = 0; i < count; ++i) {
    const double z = 1 - (2 * i + 1.0) / count, r = std::sqrt(1 - z * z);
    const double angle = i * std::numbers::pi * (3 - std::sqrt(5.0));
    directions.emplace_back(r * std::cos(angle), r * std::sin(angle), z);
  }
  return directions;
}

namespace {

using Meshes = std::map<int, const Mesh*>;

Meshes GetBlades(const RandomJob& job) {
  Meshes meshes;
  for (const auto* surfaces : {&job.blades, &job.fillets}) {
    for (const auto& surface : *surfaces) meshes[static_cast<int>(meshes.size())] = surface.Get();
  }
  return meshes;
}

Meshes GetWheel(const RandomJob& job) {
  Meshes meshes = GetBlades(job);
  // Blades and fillets are numbered from 0 upwards, so negative keys can't replace one of them.
  meshes[-1] = job.hub.Get();
  return meshes;
}

Meshes GetClosedWheel(const RandomJob& job) {
  Meshes meshes = GetWheel(job);
  if (job.shroudFillet > 0) meshes[-2] = job.clamps.get();
  return meshes;
}

meshtools::krMeshes MakeOpenBlades(const RandomJob& job) {
  if (job.shroudFillet <= 0) return job.blades;
  meshtools::krMeshes blades;
  for (int blade = 0; blade < job.wheel.bladeCount; ++blade)
    blades.push_back(job.GetBlade(blade).MakeBlade(blade));
  return blades;
}

Meshes GetOpenBlades(const RandomJob& job, const meshtools::krMeshes& openBlades) {
  // Without a fillet at the shroud the job's own blades and fillets serve. Otherwise the pointers
  // lead into openBlades, which has to be filled first and to stay alive.
  if (job.shroudFillet <= 0) return GetBlades(job);
  Meshes meshes;
  for (const auto& blade : openBlades) meshes[static_cast<int>(meshes.size())] = blade.Get();
  return meshes;
}

}  // namespace

Scene::Scene(const RandomJob& randomJob)
    : job(randomJob),
      tool(job.mill),
      wheel(GetWheel(job)),
      hub({{0, job.hub.Get()}}),
      flanks(GetBlades(job)),
      clamps(job.clamps ? Meshes{{0, job.clamps.get()}} : Meshes{}),
      toWheel(GetClosedWheel(job)),
      toBlades(GetBlades(job)),
      openBlades(MakeOpenBlades(job)),
      toOpenBlades(GetOpenBlades(job, openBlades)) {
  // This place stands off the blade's surface. If it seems to be inside, the normals point inwards
  // and the sign is turned round.
  const Point outside = job.GetBlade(0).GetPlace(0, Wheel::kAlong / 2, 0.8, 0.1);
  if (IsInBlade(outside)) outwards = -1;
}

bool Scene::IsInBlade(const Point& p) const {
  const auto nearest = toBlades.FindClosest(p);
  return outwards * nearest.normal.Dot(p - nearest.closest) < 0;
}

bool Scene::IsFree(const Point& center, const Point& axis, double liftOfFlutes) const {
  if (GetTilt(axis) > job.farthestTilt) return false;
  const double most = 2 * job.tolerance;
  for (const Body* body : {&tool.holder, &tool.shank, &tool.cutter}) {
    // The pose's tip lies one radius below the ball's centre. Only the cutter is lifted: with
    // radius 5 and a lift of 1 it starts 4 below the centre, shank and holder 5. Offsets lower the
    // depth allowed: 0.02 less an offset of 0.3 gives -0.28, so the body has to keep away.
    const Pose pose{center - axis * (job.mill.radius - (body == &tool.cutter ? liftOfFlutes : 0)), axis};
    if (hub.IsDeeper(pose, *body, most - job.hubOffset) ||
        flanks.IsDeeper(pose, *body, most - job.bladeOffset) || clamps.IsDeeper(pose, *body, most))
      return false;
  }
  return true;
}

}  // namespace trials
