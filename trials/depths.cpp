/*
 * Follows the tool along its moves and records the worst depth of its parts in wheel and clamps,
 * and the longest rapid slide along the wheel.
 */
#include <utility>

#include "trials/judge.h"

namespace trials {

void MeasureDepths(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict) {
  // Less than that costs time and is no fault.
  for (Worst* worst : {&verdict.cut, &verdict.link, &verdict.shank, &verdict.holder, &verdict.clamp})
    worst->value = 0.9 * scene.job.tolerance;
  const Tool& tool = scene.tool;
  Point last;
  double slide = 0;
  Follow(moves, 0.4, scene.job.mill.flute, [&](const Pose& pose, size_t i) {
    const auto look = [&](const Surface& surface, const Body& body, Worst& worst) {
      // The worst value so far goes along as the bound for the new depth.
      worst.Update(surface.GetDepth(pose, body, worst.value), i);
    };
    look(scene.wheel, tool.cutter, moves[i].isLink ? verdict.link : verdict.cut);
    look(scene.wheel, tool.shank, verdict.shank);
    look(scene.wheel, tool.holder, verdict.holder);
    for (const Body* body : {&tool.cutter, &tool.shank, &tool.holder})
      look(scene.clamps, *body, verdict.clamp);
    const double step = cadcam::Distance(std::exchange(last, pose.tip), pose.tip);
    // Counts rapid moves closer to the wheel than the tolerance. Steps of 0.4 and 0.4 add up to
    // 0.8, and the first pose that is farther away or not rapid resets the sum.
    const bool slides = moves[i].isRapid && scene.wheel.IsDeeper(pose, tool.cutter, -scene.job.tolerance);
    slide = slides ? slide + step : 0;
    verdict.slide.Update(slide, i);
  });
}

}  // namespace trials
