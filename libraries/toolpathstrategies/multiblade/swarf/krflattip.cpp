#include "toolpathstrategies/multiblade/swarf/krflattip.h"

#include <algorithm>

#include "misc/threads/krparallelfor.h"

krFlatTip::krFlatTip(const meshtools::krMeshes& surfaces, const krSwarfTool& tool,
                     const krSwarfParams& params, double height)
    : tolerance_(params.GetCutTolerance()), surfaces_(nullptr, surfaces) {
  const auto add = [&](double depth, std::vector<cc::krCollPrimitive>& pieces) {
    const double offset = params.GetStockRemain() - depth, radius = tool.radius + offset;
    const double corner = std::max(tool.centerHeight + offset, tolerance_ / 4);
    pieces.emplace_back(cc::krCollPiece{.shape = cc::krCollTorus{radius - corner, corner}, .z = -offset});
    return cc::krCollPiece{.shape = cc::krCollCylinder{radius, height}, .z = corner - offset};
  };
  add(tolerance_ / 2, tip_);
  const cc::krCollPiece flank = add(tolerance_, whole_);
  whole_.emplace_back(flank);
}

// Along its axis the tip gets down farther, while the flank stays against the blade.
std::vector<krSwarfPathPoint> krFlatTip::SlideDown(const krSwarfFlank& flank,
                                                   const krBullNoseDropper& dropper,
                                                   const std::vector<krSwarfPathPoint>& path) const {
  const auto slide = [&](krSwarfPathPoint position) {
    cc::krStaticPos onHub = position.tool;
    if (!dropper.Drop(onHub)) return position;
    const double room = (position.tool.point - onHub.point).Dot(onHub.axis);
    if (room < tolerance_) return position;
    const double way = room * cc::GetCollisionFreeFraction(surfaces_, tip_, {position.tool, onHub});
    position.tool.point -= onHub.axis * way;
    position.reach += way;
    return position;
  };
  const auto isFree = [&](const krSwarfPathPoint& from, const krSwarfPathPoint& to) {
    return !cc::CheckMove(surfaces_, whole_, {from.tool, to.tool}) && flank.StaysAboveHub(from, to, dropper);
  };
  std::vector<krSwarfPathPoint> low(path.size()), result;
  misc::krParallelFor({}, 0, static_cast<int32_t>(path.size()), [&](int32_t i) { low[i] = slide(path[i]); });
  // Where the tool would cut between two low places, others come between them. If these don't help, it goes
  // there as before.
  constexpr int kMostHalvings = 4;
  const auto addWay = [&](const auto& self, const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                          const krSwarfPathPoint& lowFrom, const krSwarfPathPoint& lowTo,
                          int halvings) -> void {
    const bool isLower = lowFrom.reach > from.reach || lowTo.reach > to.reach;
    if (isLower && !isFree(lowFrom, lowTo)) {
      if (halvings > 0) {
        const krSwarfPathPoint middle = GetBetween(from, to, 0.5), lowMiddle = slide(middle);
        self(self, from, middle, lowFrom, lowMiddle, halvings - 1);
        self(self, middle, to, lowMiddle, lowTo, halvings - 1);
        return;
      }
      result.push_back(GetBetween(from, to, 0));
      result.push_back(to);
    }
    result.push_back(lowTo);
  };
  for (size_t i = 0; i < path.size(); ++i) {
    if (i > 0 && !path[i].isAfterGap) {
      addWay(addWay, path[i - 1], path[i], low[i - 1], low[i], kMostHalvings);
    } else if (i + 1 == path.size() || !path[i + 1].isAfterGap) {  // else the place stands alone
      low[i].isAfterGap = result.empty() || !isFree(result.back(), low[i]);
      result.push_back(low[i]);
    }
  }
  // What led over a step that the tool no longer takes.
  const auto isSame = [&](const krSwarfPathPoint& a, const krSwarfPathPoint& b) {
    return !b.isAfterGap && cadcam::Distance(a.tool.point, b.tool.point) < tolerance_ / 10 &&
           a.tool.axis.Dot(b.tool.axis) > 1 - 1e-9;
  };
  result.erase(std::unique(result.begin(), result.end(), isSame), result.end());
  return result;
}
