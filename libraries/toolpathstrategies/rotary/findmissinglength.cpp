/*
 * Finds how much a tool is too short by trying stands on a grid of heights and angles. A try
 * begins on the innermost layer, goes out along the tool's axis to the first layer where the
 * cutting part is clear, and ends there if the rest of the tool is clear too. Otherwise the stand
 * moves up beside the obstacle, and what the rest lacks is measured anew. The searches rely on
 * layers that were sorted beforehand. Rows are tried in parallel on data that no longer changes,
 * and their results are merged at the end.
 */
#include "toolpathstrategies/rotary/findmissinglength.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "engine/cuts/collisioncontrol.h"
#include "engine/job/c5axistool.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "toolpathstrategies/rotary/conelayerdefinition.h"

namespace kr::Rotary {
namespace {

using RotConfSpace::krMissingLength;

// Holds references to the configuration and the slices, which must therefore outlive it.
class Search {
 public:
  Search(const rotary::krRotaryConfig& config, const RotConfSpace::krSplitTool::MeshPointer& part,
         const std::vector<StockAndPartSlices>& slices)
      : config_(config),
        tool_(part, config.tool->GetTool(), GetToolClearances(config.params->GetCollControl()),
              config.wallStockToLeave, 0.2 * config.cutTolerance),
        space_(config.axis.base, config.axis.direction) {
    for (const StockAndPartSlices& slice : slices) {
      // As high as the layers were sliced.
      const double distance = slice.layer.distance + 0.1 * config.cutTolerance;
      // The distance is square to the cone's face, and the cosine turns it into one across the
      // axis: at 30 degrees 10 becomes 11.55, at 0 it stays 10.
      layers_.push_back({slice,
                         {part->GetBoundingBox(),
                          space_,
                          {config.coneAngle, distance / mathdef::FastCos(config.coneAngle)},
                          0,
                          config.cutTolerance}});
    }
    // GetMissingLength() takes the front as the innermost layer and bisects by distance, and Run()
    // takes the back as the outermost.
    std::ranges::sort(layers_, {}, &Layer::GetDistance);
  }

  krMissingLength Run(interact::krUpdateHandlerExecutant& progress) const {
    // Walls run round the axis as a rule. So rows are close, and the few places on each lie between those of
    // the rows beside it.
    constexpr double kShift = 0.618;
    // With a tool radius of 4, stock from 0 to 40 and the outermost layer at 20, there are 49
    // rows, 1 apart, from -4 to 44. The 16 columns lie 7.85 apart on that layer, less than two
    // tool radii. At least one layer is needed, as the last one is asked for its distance.
    const double distance = config_.toolRadius / 4;
    const auto [low, high] = config_.stockAxialRange;
    const auto rows = static_cast<int32_t>((high - low + 2 * config_.toolRadius) / distance) + 1,
               columns = static_cast<int32_t>(kTurn * layers_.back().GetDistance() / (8 * distance)) + 1;
    std::vector<krMissingLength> missing(rows);
    // A thread writes to the entry of its own row, so no lock is needed.
    misc::krParallelForEach({}, missing, [&, low = low](krMissingLength& most, size_t row) {
      progress.CheckAbort();
      const double height = low - config_.toolRadius + static_cast<double>(row) * distance;
      if (IsFarBeyondLimits(height)) return;
      for (int32_t column = 0; column < columns; ++column) {
        // Row 1 is shifted by 0.618 of a column and row 2 by 1.236, which puts its places at 0.236
        // between columns. Whole turns are taken off below, so the angle stays within one turn.
        const double turns = (column + static_cast<double>(row) * kShift) / columns;
        most.Update(GetMissingLength({kTurn * (turns - std::floor(turns)), height}));
      }
    });
    krMissingLength most;
    for (const krMissingLength& found : missing) most.Update(found);
    return most;
  }

 private:
  struct Layer {
    std::reference_wrapper<const StockAndPartSlices> slices;
    ConeLayerDefinition definition;

    double GetDistance() const { return slices.get().layer.distance; }
    cc::krStaticPos GetPosition(const Point& place) const {
      const cadcam::krFrame3d frame = definition.GetFrame(place.x, place.y);
      return {frame.GetOrigin(), frame.GetMainAxis(), frame.GetReferenceAxis()};
    }
  };

  // At the deepest layer that the cutting part reaches when it comes down to a place of the innermost one.
  krMissingLength GetMissingLength(const Point& innermost) const {
    const cc::krStaticPos position = layers_.front().GetPosition(innermost);
    const auto [wayOut, contact] = tool_.GetWayOutOfRest(position);
    if (wayOut <= config_.cutTolerance) return {};
    const auto getHeight = [&](const Layer& layer) {
      return layer.GetDistance() - layers_.front().GetDistance();
    };
    // With layers 0, 2 and 4 above the innermost one and a way out of 2.5, this is the layer at 4.
    // A rest that needs 3 is clear there and lacks nothing; one that needs 6 goes on. If the
    // cutting part isn't clear even at the outermost layer, there is no layer to measure at.
    const auto layer = std::ranges::lower_bound(layers_, tool_.GetWayOut(position), {}, getHeight);
    if (layer == layers_.end() || wayOut <= getHeight(*layer)) return {};

    // Right beside the wall that is in the way most is missing.
    const Point from(innermost.x, space_.ToProfile(position.point + position.axis * getHeight(*layer)).y);
    const auto [radius, height, angle] = space_.ToCylindrical(contact);
    // The shorter way round: from an angle of 0.1 to one of 6.2 it is -0.18, not 6.1.
    const Point way(std::remainder(angle - from.x, kTurn), height - from.y);
    double near = 0, tooNear = 1;
    // Eight halvings leave the border between room and none within 1/256 of the way. The tool
    // stays on the side that has room.
    for (int i = 0; i < 8; ++i) {
      const double middle = (near + tooNear) / 2;
      const Point place = from + way * middle;
      (IsWithinLimits(place) && tool_.HasRoom(layer->GetPosition(place)) ? near : tooNear) = middle;
    }
    const Point nearest = from + way * near;
    // If no try succeeded, the place is still the starting point, whose limits the loop hasn't
    // asked about.
    if (!IsWithinLimits(nearest) || !LeavesStock(layer->slices, nearest)) return {};
    const cc::krStaticPos stand = layer->GetPosition(nearest);
    return {tool_.GetWayOutOfRest(stand).distance, tool_.IsShankTouching(stand)};
  }

  bool IsWithinLimits(const Point& place) const {
    return !config_.axialLimitEnabled ||
           (config_.axialLimitStart <= place.y && place.y <= config_.axialLimitEnd);
  }
  // Nearest to what is in the way the tool would still stand beyond the limits. On cones it leans, and
  // reaches farther.
  bool IsFarBeyondLimits(double height) const {
    // On a cylinder a whole row can be left out by its height alone, before its columns are tried.
    const double reach = tool_.GetRadiusOfRest() + config_.cutTolerance;
    return config_.axialLimitEnabled && config_.coneAngle == 0 &&
           (height < config_.axialLimitStart - reach || config_.axialLimitEnd + reach < height);
  }

  // Whether the tool neither reaches a place of a layer nor cuts from beside it what stands there.
  bool LeavesStock(const StockAndPartSlices& layer, const Point& place) const {
    // The middle and four points around it must agree, so a place right at an outline doesn't
    // count.
    const double margin = config_.toolRadius / 8;
    const auto isAllRound = [&](const SlicerResult& slice, bool inside) {
      const Point middle(place.x * slice.GetRadius(), place.y);
      // Near the axis the step to the side is no longer than the radius, and so turns by one
      // radian at most.
      const double aside = std::min(margin, slice.GetRadius());
      return std::ranges::all_of(
          std::array{Point(), Point(aside, 0), Point(-aside, 0), Point(0, margin), Point(0, -margin)},
          [&](const Point& way) { return slice.IsInside(middle + way) == inside; });
    };
    if (!isAllRound(layer.part, false)) return false;
    // A layer without a slice of the stock has nothing to clear. Without a stock body its axial
    // range decides: with a tool radius of 4 and stock from 0 to 40, places between -3.5 and 43.5
    // count.
    if (config_.useStock) return layer.stock && isAllRound(*layer.stock, true);
    const double reach = config_.toolRadius - margin;
    return config_.stockAxialRange.first - reach < place.y &&
           place.y < config_.stockAxialRange.second + reach;
  }

  const rotary::krRotaryConfig& config_;
  const RotConfSpace::krSplitTool tool_;
  const ConeLayerDefinition::Space space_;
  std::vector<Layer> layers_;  // from the inside out
};

}  // namespace

RotConfSpace::krMissingLength FindMissingLength(const rotary::krRotaryConfig& config,
                                                const RotConfSpace::krSplitTool::MeshPointer& part,
                                                const std::vector<StockAndPartSlices>& slices,
                                                interact::krUpdateHandlerExecutant& progress) {
  return Search(config, part, slices).Run(progress);
}

}  // namespace kr::Rotary
