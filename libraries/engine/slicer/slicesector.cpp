#include "engine/slicer/slicesector.h"

#include <algorithm>
#include <vector>

#include "engine/slicer/krsectorlayerdefinition.h"
#include "engine/slicer/linkrays.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

// What the tool touches at an end of a colliding interval. What it is likely to touch is asked first.
uint64_t FindWitness(const krSlicerParams& params, const krPosition& end, uint64_t likely) {
  krCollCheck2Manifold& body = *params.collCheck;
  // The end itself is free, a little beyond it the tool collides.
  constexpr double kFirstStep = 0.1;  // in tolerances
  constexpr int kSteps = 5;
  const double width = params.calcTol / params.layer->GetUDistance(0, 1, end.GetV());
  double step = (end.opens ? kFirstStep : -kFirstStep) * width;
  if (likely != krCollCheck2Manifold::NoWitness) {
    // Farther in, the tool also touches what lies beside its contact.
    body.SetWitness(likely);
    if (body.CheckWitness(end.u + step, end.GetV())) return likely;
  }
  for (int i = 0; i < kSteps; ++i, step *= 2) {
    if (body.CheckAndStoreWitness(end.u + step, end.GetV())) return body.GetWitness();
  }
  return krCollCheck2Manifold::NoWitness;
}

// Sectors mostly number what they are made of alike. So from ray to ray the witness of a position stays the
// same number away from the one in the first sector: these are the shifts.
void RepeatRay(const krSlicerParams& params, const krRay& sector, int sectorCount,
               std::vector<uint64_t>& shifts, krRay& ray) {
  const double start = params.layer->GetUMin(), round = params.layer->GetUMax() - start;
  shifts.resize(static_cast<size_t>(sectorCount - 1) * sector.GetPositions().size());
  auto shift = shifts.begin();
  for (int i = 0; i < sectorCount; ++i) {
    for (const krPosition& end : sector.GetPositions()) {
      krPosition& repeated = ray.AddPosition(end.u + round * i / sectorCount, end.opens);
      repeated.witness = end.witness;
      if (i == 0 || !params.wantsWitnesses) continue;
      repeated.witness = FindWitness(params, repeated, end.witness + *shift);
      *shift++ = repeated.witness - end.witness;
    }
  }
}

}  // namespace

void SliceSector(const krSlicerParams& params, int sectorCount, krRotaryConfigurationSpace& space,
                 const krSlicer::Progress& progress) {
  if (sectorCount == 1) return krSlicer(params).CreateRotaryConfigurationSpace(space, progress);
  krSlicerParams sectorParams = params;
  sectorParams.likeSectors = 1;
  sectorParams.layer = misc::MakeAutoPointer<krSectorLayerDefinition>(params.layer, sectorCount);
  krSlicer(sectorParams).CreateRotaryConfigurationSpace(space, progress);

  const auto rays = misc::MakeAutoPointer<std::list<krRay>>();
  std::vector<std::pair<const krRay*, krRay*>> pairs;
  for (const krRay& ray : *space.rays)
    pairs.emplace_back(&ray, &rays->emplace_back(ray.GetV(), ray.IsCompleteRay()));
  // Blocks are the same for any number of threads, and so is the result.
  constexpr size_t kBlock = 128;
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>((pairs.size() + kBlock - 1) / kBlock),
                      [&](int32_t block) {
                        std::vector<uint64_t> shifts;
                        const size_t first = static_cast<size_t>(block) * kBlock;
                        for (size_t i = first; i < std::min(first + kBlock, pairs.size()); ++i)
                          RepeatRay(params, *pairs[i].first, sectorCount, shifts, *pairs[i].second);
                      });
  for (size_t i = 1; i < pairs.size(); ++i) LinkRays(*pairs[i - 1].second, *pairs[i].second);
  space.rays = rays;
}

}  // namespace RotConfSpace
