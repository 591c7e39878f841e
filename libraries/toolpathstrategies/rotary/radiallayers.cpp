/*
 * Works out the distances of the layers in stages: levels from the end radius down to the start
 * radius, a layer on the innermost limit where rounding may have lost it, layers in between, and
 * last the removal of those that are too deep. With land detection, lands take their places first
 * and the gaps between them are divided evenly. The levels must stay in falling order until the
 * layers are made, because the stages read the deepest level from the back and the gaps from
 * neighbours.
 */
#include "toolpathstrategies/rotary/radiallayers.h"

#include <algorithm>
#include <cmath>

namespace rotary {
namespace {

// Counts the steps that cover a gap. Files hold 7.2 as 7.1999998, and the corners of meshes lie up to the cut
// tolerance beside their faces: gaps that are hardly wider than whole steps count as whole.
class StepCounter {
 public:
  // The slack is a share of the step, not a length. A step of 2 and a tolerance of 0.02 give 0.01,
  // so a gap of 4.01 counts as ceil(2.005 - 0.01) = 2 steps and not 3.
  StepCounter(double step, double cutTolerance)
      : step_(step), slack_(std::clamp(cutTolerance / step, kRoundedShare, kLargestShare)) {}

  // A gap smaller than the slack counts as 0 steps, which callers must allow for before they
  // divide.
  double Count(double gap) const { return std::ceil(gap / step_ - slack_); }
  double GetSlack() const { return slack_; }

 private:
  static constexpr double kRoundedShare = 1e-4, kLargestShare = 0.05;  // of a step

  double step_, slack_;
};

// More layers than any part needs would take all time and memory. No number isn't one either.
void RequireFewLayers(double count) {
  constexpr double kMostLayers = 1e6;
  if (!(count <= kMostLayers)) throw misc::krException(0, L"The depth step is too small for this stock");
}

// Takes lands in their order, from the outside in, as long as the steps to their neighbours are long enough.
class LandSelector {
 public:
  LandSelector(double outermost, const StepCounter& steps, double shortest)
      : kept{outermost}, steps_(steps), shortest_(shortest) {}

  // The level must lie below the outermost one, so that there is a kept neighbour above it. Lands
  // added earlier win: a later one has to fit between those already kept.
  void Add(double level) {
    const auto below = std::ranges::lower_bound(kept, level, std::greater());
    const bool fits = HasRoom(level, *std::prev(below)) && (below == kept.end() || HasRoom(level, *below));
    fits ? static_cast<void>(kept.insert(below, level)) : rejected.push_back(level);
  }

  std::vector<double> kept, rejected;  // descending

 private:
  bool HasRoom(double level, double neighbour) const {
    const double gap = std::abs(level - neighbour);
    // Tests the steps into which the gap will be divided, not the gap itself. With a step of 2, a
    // gap of 3 makes two steps of 1.5. A gap of 0, from a land at the same height as another, has
    // no room.
    return gap > 0 && gap / std::max(1.0, steps_.Count(gap)) >= shortest_;
  }

  // Only a reference: the counter has to outlive the selector.
  const StepCounter& steps_;
  const double shortest_;
};

// The innermost limit often lies whole steps below the bar, or on a face: rounding would decide whether there
// is a layer on it.
bool LacksLayerAtLimit(const std::vector<double>& levels, const FlatLands& lands,
                       const krRotaryConfig& config) {
  const double limit = config.startRadius, tolerance = config.cutTolerance;
  if (levels.empty() || levels.back() <= limit + tolerance) return false;
  // True if the next step would end just below the limit. With a limit of 10, a step of 2 and a
  // tolerance of 0.01, a last level of 11.9999 leads to 9.9999 and needs the layer; 11.5 leads to
  // 9.5 and doesn't, unless a land lies at the limit.
  return levels.back() - config.depthStep > limit - tolerance ||
         (config.flatLandDetection && std::ranges::any_of(lands.partLands, [=](const Band& land) {
            return land.lower - tolerance <= limit && limit <= land.upper + tolerance;
          }));
}

std::vector<double> CalculateIntermediateLevels(const std::vector<double>& levels,
                                                const krRotaryConfig& config) {
  const auto& settings = config.islices;
  std::vector<double> between;
  for (size_t i = 1; i < levels.size(); ++i) {
    const double a = levels[i - 1], b = levels[i];
    double count = settings.numberOfSlices;
    if (settings.depthStepCalculationMode != 1) {
      const double step = settings.constantDepthStep;
      // One layer fewer than there are steps. A gap that counts as no step gives -1, and the loop
      // below adds nothing.
      count = step > 0 ? StepCounter(step, config.cutTolerance).Count(std::abs(a - b)) - 1 : 0;
    }
    RequireFewLayers(static_cast<double>(between.size()) + count);
    const double distance = 1.0 / (count + 1) * (a - b);
    // Counted from the lower level up: between 10 and 8, three layers lie at 8.5, 9 and 9.5.
    for (int k = 1; k <= count; ++k) between.push_back(b + k * distance);
  }
  return between;
}

}  // namespace

RadialLevels CalculateRadialLevels(const Bands& lands, double startRadius, double endRadius, double step,
                                   double factor, double cutTolerance) {
  if (!(startRadius <= endRadius)) {
    throw misc::krException(0, L"The end radius lies below the start radius");
  }
  RequireFewLayers((endRadius - startRadius) / step);
  const StepCounter counter(step, cutTolerance);
  // The shortest step is eased by the same slack, or a land a hair less than a whole step away
  // would be refused at a factor of 1.
  LandSelector selector(endRadius, counter, step * (factor - counter.GetSlack()));
  for (const Band& land : lands) {
    if (land.lower >= startRadius + 1e-12 && land.upper <= endRadius - 1e-12) selector.Add(land.upper);
  }
  RadialLevels result;
  const std::vector<double>& kept = selector.kept;
  for (size_t i = 1; i < kept.size(); ++i) {
    const double steps = counter.Count(kept[i - 1] - kept[i]);
    // Each gap adds its upper end but not its lower one, which the next gap or the loop below
    // adds. For 10 and 7 with a step of 2 that is 10 and 8.5.
    for (int k = 0; k < steps; ++k)
      result.levels.push_back(kept[i - 1] + k * ((kept[i] - kept[i - 1]) / steps));
  }
  // Below the last land there is nothing to meet, so whole steps follow. The first of them always
  // fits, hence the levels aren't empty when their last is read below.
  for (double level = kept.back(); level >= startRadius; level -= step) {
    result.levels.push_back(level);
  }
  std::ranges::copy_if(selector.rejected, std::back_inserter(result.extraLevels),
                       [&](double level) { return level >= result.levels.back(); });
  return result;
}

std::vector<kr::Rotary::ConeNormalDistance> CalculateRadialLayers(const krRotaryConfig& config,
                                                                  const FlatLands& lands) {
  std::vector<double> levels, additional;
  if (config.flatLandDetection) {
    RadialLevels result =
        CalculateRadialLevels(lands.partLands, config.startRadius, config.endRadius, config.depthStep,
                              config.depthStepFactor, config.cutTolerance);
    levels = std::move(result.levels);
    if (config.additionalCuts) additional = std::move(result.extraLevels);
  } else {
    // An end radius below the start radius passes here with a negative count and gives no levels,
    // whereas CalculateRadialLevels throws.
    RequireFewLayers((config.endRadius - config.startRadius) / config.depthStep);
    for (double level = config.endRadius; level >= config.startRadius; level -= config.depthStep) {
      levels.push_back(level);
    }
  }
  // Must come before the layers in between, so that the gap above the limit gets its share of
  // them.
  if (LacksLayerAtLimit(levels, lands, config)) levels.push_back(config.startRadius);
  if (config.islices.enabled) {
    const auto isNear = [&](const std::vector<double>& others, double level) {
      return std::ranges::any_of(others, [&](double o) { return std::abs(o - level) < config.cutTolerance; });
    };
    for (const double level : CalculateIntermediateLevels(levels, config)) {
      // The list grows during the loop, so the new layers are also compared with each other.
      if (!isNear(levels, level) && !isNear(additional, level)) additional.push_back(level);
    }
  }
  using Layer = kr::Rotary::ConeNormalDistance;
  std::vector<Layer> layers;
  for (const double level : levels) layers.push_back({Layer::kLevel, level});
  for (const double level : additional) layers.push_back({Layer::kBetweenLevels, level});
  if (std::abs(config.coneAngle) <= 1e-12) {
    std::erase_if(layers, [&](const auto& layer) { return layer.distance <= GetAxisRadius(config); });
  }
  // Only tubes have such a layer. Those on cones may lie at negative distances.
  if (config.throughRadius > 0) {
    double last = 0;
    for (const auto& layer : layers) {
      // Finds the outermost layer that is already through the wall; deeper ones would cut air.
      // With a through radius of 10, layers at 14, 11, 8 and 5 lose the 5, and an under-wall
      // radius of 9 then lifts the 8 to 9. If no layer is through, those at positive distances all
      // stay.
      if (layer.distance <= config.throughRadius) last = std::max(last, layer.distance);
    }
    std::erase_if(layers, [&](const auto& layer) { return layer.distance < last; });
    for (auto& layer : layers) layer.distance = std::max(layer.distance, config.underWallRadius);
  }
  return layers;
}

}  // namespace rotary
