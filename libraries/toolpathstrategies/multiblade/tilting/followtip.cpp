#include "toolpathstrategies/multiblade/tilting/followtip.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

namespace RotConfSpace {
namespace {

// While the tool turns from one position to the next, its tip may stop and leap.
void AddPositionsInTurns(double step, krCut& cut) {
  constexpr double kTurn = 2 * mathdef::kDegToRad;
  std::vector<double> heights;
  for (auto next = std::next(cut.begin()); next != cut.end(); ++next) {
    const krToolPosition &from = **std::prev(next), &to = **next;
    const double way = to.GetHeight() - from.GetHeight();
    const double turn = mathdef::GetAngle3d(from.GetToolDir(), to.GetToolDir());
    const int count = static_cast<int>(std::ceil(std::min(way / step, turn / kTurn)));
    for (int i = 1; i < count; ++i) heights.push_back(from.GetHeight() + way * i / count);
  }
  for (const double height : heights) cut.AddInterpolatedPointByHeight(height);
}

}  // namespace

bool DoTipsTurnSharply(const krNewTilter& tilter, const krSlice& slice) {
  const double descent = tilter.GetParams().tipDescent;
  return descent > 0 && std::ranges::any_of(slice, [&](const auto& cut) {
           std::optional<krToolPosition::Point> last;
           double way = 0;
           for (const auto& position : *cut) {
             const krToolPosition::Point& axis = position->GetToolDir();
             const double rise = std::clamp(axis.Dot(position->GetHubDir()), 1e-3, 1.0);
             const double drop = descent * (1 - std::sqrt(1 - rise * rise)) / rise;
             const krToolPosition::Point tip = position->GetSphereCenter() - axis * drop;
             way += last ? Distance(*last, tip) : 0;
             last = tip;
             position->SetHeight(way);
           }
           const bool isSharp = FindSharpTurn(tilter.GetShortWay(), *cut, cut->begin()).has_value();
           cut->SetHeights();  // the ball's again
           return isSharp;
         });
}

krTipTurns FollowTip(const krNewTilter& tilter, const krCut& cut) {
  const krNewTilterParams& params = tilter.GetParams();
  const krStaticPosCreator& creator = *params.staticPosCreator;
  const double radius = params.tipDescent + creator.toolCenterToTipDist;
  const std::shared_ptr<krCut> balls = cut.Clone();
  balls->SetHeights();
  const double length = balls->GetLength();
  if (!(length > 0)) return {};
  const auto contacts = creator.bladeApproach->FindContacts(*balls, creator, *params.contactFinder);
  AddPositionsInTurns(tilter.GetShortWayOfTip() / 5, *balls);
  const std::shared_ptr<krCut> tips = balls->Clone();
  for (const auto& position : *tips) {
    cc::krStaticPos tool = CreateToolTipFrame(creator, *position);
    if (creator.retractor) creator.retractor->LiftOff(tool);
    creator.bladeApproach->MoveToBlade(*position, contacts, tool);
    position->SetSphereCenter(tool.point + tool.axis * radius);
    position->SetReservoir({});
  }
  krTipTurns turns;
  turns.sharpest = GetSharpestTurn(tilter.GetShortWayOfTip(), *tips, cut.EndsAtStart());
  constexpr double kSlowest = 0.2;  // against the ball
  double way = 0, lastHeight = 0, lastTip = 0;
  auto tip = tips->begin();
  for (const auto& ball : *balls) {
    const double height = ball->GetHeight(), tipHeight = (*tip++)->GetHeight();
    way += std::max(tipHeight - lastTip, kSlowest * (height - lastHeight));
    lastHeight = height;
    lastTip = tipHeight;
    turns.way.Add(height / length, way);
  }
  return turns;
}

}  // namespace RotConfSpace
