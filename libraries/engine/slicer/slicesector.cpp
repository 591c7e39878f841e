#include "engine/slicer/slicesector.h"

#include <vector>

#include "engine/slicer/krsectorlayerdefinition.h"
#include "engine/slicer/linkrays.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

// What the tool touches at an end of a colliding interval.
uint64_t FindWitness(const krSlicerParams& params, const krPosition& end) {
  // The end itself is free, a little beyond it the tool collides.
  constexpr double kFirstStep = 0.1;  // in tolerances
  constexpr int kSteps = 5;
  const double width = params.calcTol / params.layer->GetUDistance(0, 1, end.GetV());
  double step = (end.opens ? kFirstStep : -kFirstStep) * width;
  for (int i = 0; i < kSteps; ++i, step *= 2) {
    if (params.collCheck->CheckAndStoreWitness(end.u + step, end.GetV()))
      return params.collCheck->GetWitness();
  }
  return krCollCheck2Manifold::NoWitness;
}

void RepeatRay(const krSlicerParams& params, const krRay& sector, int sectorCount, krRay& ray) {
  const double start = params.layer->GetUMin(), round = params.layer->GetUMax() - start;
  for (int i = 0; i < sectorCount; ++i) {
    for (const krPosition& end : sector.GetPositions()) {
      krPosition& repeated = ray.AddPosition(end.u + round * i / sectorCount, end.opens);
      repeated.witness = i == 0 || !params.wantsWitnesses ? end.witness : FindWitness(params, repeated);
    }
  }
}

}  // namespace

void SliceSector(const krSlicerParams& params, int sectorCount, krRotaryConfigurationSpace& space,
                 const krSlicer::Progress& progress) {
  if (sectorCount == 1) return krSlicer(params).CreateRotaryConfigurationSpace(space, progress);
  krSlicerParams sectorParams = params;
  sectorParams.layer = misc::MakeAutoPointer<krSectorLayerDefinition>(params.layer, sectorCount);
  krSlicer(sectorParams).CreateRotaryConfigurationSpace(space, progress);

  const auto rays = misc::MakeAutoPointer<std::list<krRay>>();
  std::vector<std::pair<const krRay*, krRay*>> pairs;
  for (const krRay& ray : *space.rays)
    pairs.emplace_back(&ray, &rays->emplace_back(ray.GetV(), ray.IsCompleteRay()));
  misc::krParallelFor({}, 0, static_cast<int32_t>(pairs.size()), [&](int32_t i) {
    const auto& [sector, ray] = pairs[static_cast<size_t>(i)];
    RepeatRay(params, *sector, sectorCount, *ray);
  });
  for (size_t i = 1; i < pairs.size(); ++i) LinkRays(*pairs[i - 1].second, *pairs[i].second);
  space.rays = rays;
}

}  // namespace RotConfSpace
