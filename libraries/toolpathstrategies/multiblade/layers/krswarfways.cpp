/*
 * Leads the side of the tool along blades. For each blade, FindSwarfRails finds a lower and an
 * upper rail, checks them and gives the lower one the direction that the job asks for. FindPaths
 * hands these rails to the cutter, together with a callback to FindBladeRulings, and gathers the
 * pieces of path from all blades. Meanwhile it remembers the worst blade and the first one that
 * stands too far above the flutes, so that the user is warned after the loop and not once per
 * blade. FindAllRulings gives the rulings alone.
 */
#include "toolpathstrategies/multiblade/layers/krswarfways.h"

#include <algorithm>
#include <optional>
#include <tuple>

#include "cadcam/tools/krmills.h"
#include "mathdef/krangles.h"
#include "mathdef/lengthtext.h"
#include "meshtools/blades/krbladespline.h"
#include "meshtools/revolved/krcontour.h"
#include "params/kr5axparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/researchswitches.h"
#include "platform/os/messagebox.h"
#include "toolpathstrategies/multiblade/layers/contactbasedlayers.h"
#include "toolpathstrategies/multiblade/swarf/findrulings.h"
#include "toolpathstrategies/multiblade/swarf/krswarfcutter.h"
#include "toolpathstrategies/multiblade/wheel/krfilletdetector.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// Seen from outside, with the trailing edge below.
bool IsCounterClockwise(const std::vector<cadcam::krTPoint3d<double>>& rail,
                        const cadcam::krTCylCoordSpace<double>& space, const krContour& hub) {
  // Sums up twice the signed area between the rail and t = 0, with angles unwrapped so that a rail
  // across the seam doesn't jump. With the angle to the right and t upwards, the square (0,0),
  // (1,0), (1,1), (0,1), (0,0) gives -2: counterclockwise. The first point only sets the start,
  // and no closing segment is added.
  double area = 0, previousAngle = 0, previousT = 0;
  for (const auto& point : rail) {
    const auto place = space.ToCylindrical(point);
    const double angle = mathdef::WrapToNearest(previousAngle, place.angle, 2 * mathdef::kPi);
    const double t = hub.GetTAtPoint(place.radius, place.height);
    if (&point != &rail.front()) area += (angle - previousAngle) * (previousT + t);
    previousAngle = angle;
    previousT = t;
  }
  return area < 0;
}

// Rails along both ends of a blade have four ends, or two where they go round it; none of them may touch. Nor
// may a rail come back the way it went: it has no outside.
bool AreUsable(const std::vector<cadcam::krTPoint3d<double>>& lower,
               const std::vector<cadcam::krTPoint3d<double>>& upper) {
  // True for A B C B A, and also for empty rails, which therefore never get to front() and back()
  // below. The area of such a rail would cancel out to 0, so that no direction could be told.
  const auto turnsBack = [](const auto& rail) { return std::equal(rail.begin(), rail.end(), rail.rbegin()); };
  if (turnsBack(lower) || turnsBack(upper)) return false;
  // Only ends of different rails are compared, since a rail that goes round the blade may meet
  // itself.
  for (const auto& end : {lower.front(), lower.back()}) {
    if (std::min(cadcam::Distance(end, upper.front()), cadcam::Distance(end, upper.back())) <= 1e-12)
      return false;
  }
  return true;
}

// Neither a longer tool nor a thinner one gets past a shroud, so that is told first.
const wchar_t* GetReason(const krSwarfedBlade& blade) {
  if (blade.meetsChecks)
    return L"check surfaces, such as a shroud or clamps, are in the way of a tool that lies along them.";
  return blade.isHeldAbove ? L"the tool is too short there, or something is in its holder's way."
                           : L"they leave the tool no room, run into each other, or lack their edges.";
}

void WarnOfUncutBlades(const kr5axParams& params, const krSwarfedBlade& worst, bool isEmpty) {
  const auto& offsets = Helper::GetImpellerParams(params).GetOffsetAndClearanceParams();
  // A part may commonly deviate ten times as far as its paths. Stock for another tool may be a quarter
  // uneven.
  const double mostRest = std::max(10 * params.GetCutTolerance(), offsets.GetBladeOffset() / 4);
  std::wstring text;
  if (!worst.isWhole) {
    text = isEmpty ? L"The blades stay uncut: " : L"Some blades are cut only in part: ";
    text += GetReason(worst);
  } else if (worst.rest > mostRest) {
    text = L"The tool's side can't follow some blades: it leaves " +
           measures::GetLengthText(worst.rest, params.GetUnits()).Wide() + L" and more on some places.";
  }
  if (!text.empty())
    os::ShowWarning(text + measures::GetPlaceText(worst.worstPlace, params.GetUnits()).Wide());
}

// Up to which height above its tip the tool cuts. A lollipop's neck doesn't.
double GetCuttingHeight(const cadcam::krTool& tool) {
  const auto* lollipop = dynamic_cast<const cadcam::krLolMill*>(&tool);
  return lollipop ? std::min(tool.GetFluteLength(), lollipop->GetToolDiameter()) : tool.GetFluteLength();
}

// By what the user is told of them: the reason that counts most, or else how much they leave.
bool IsWorse(const krSwarfedBlade& a, const krSwarfedBlade& b) {
  const auto rate = [](const krSwarfedBlade& blade) {
    // Compared in this order, so a blade cut only in part is worse than any whole one, whatever
    // that leaves. Checks come before the holder, as in GetReason; the two must stay in step.
    return std::tuple(!blade.isWhole, blade.meetsChecks, blade.isHeldAbove, blade.rest);
  };
  return rate(a) > rate(b);
}

// Along how much of the blade, from 0 to 1, its top stands higher above the tip.
double GetShareAbove(double height, const krSwarfPass& pass) {
  double share = 0, way = 0;
  for (const krSwarfPathPoint& position : pass.way) {
    // Each position stands for the way since the one before. With positions at 0, 0.3, 0.6 and 1
    // of which only the third reaches higher, the share is 0.3. A pass without positions gives 0.
    if (position.reach > height) share += position.way - way;
    way = position.way;
  }
  return share;
}

void WarnOfTopsAboveFlutes(const kr5axParams& params, const krBlade::Point& place) {
  os::ShowWarning(
      L"The tool's flutes don't reach the top of the blades: what stands above them stays uncut, and the "
      L"tool's shank may run into it." +
      measures::GetPlaceText(place, params.GetUnits()).Wide());
}

krBlade::Point FindHighestTop(const krSwarfPass& pass) {
  // Needs at least one position, or the end iterator would be dereferenced. FindPaths calls this
  // only after GetShareAbove gave more than 0, which implies one.
  const krSwarfPathPoint& position = *std::ranges::max_element(pass.way, {}, &krSwarfPathPoint::reach);
  return position.tool.point + position.tool.axis * position.reach;
}

}  // namespace

krBladeRulings krSwarfWays::FindBladeRulings(size_t blade) const {
  const krContour &hub = *wheel_.hubContour, &top = *wheel_.topContour;
  const auto makeRail = [this](const cadcam::kr3dPolyLine<double>& rail, const krContour& contour) {
    // The function keeps references to this object and to the contour, so it is good only as long
    // as both live. The contours passed below belong to the wheel, not to this call.
    return krBladeRail{rail.GetPoints(), [this, &contour](const krBlade::Point& point) {
                         const auto place = wheel_.space->ToProfile(point);
                         return contour.GetTAtPoint(place.x, place.y);
                       }};
  };
  const auto rails = FindSwarfRails(blade);
  // The index counts bladesWithFillets, which needn't match separateBlades, so the blade is looked
  // up by a point of its rail. There is one: FindSwarfRails raises on empty rails.
  meshtools::krMeshes flanks = wheel_.separateBlades[finder_.Find(rails.upper.GetPoints().front())];
  const auto removeFillets = [&](const krContour& beside, const krContour& opposite) {
    const auto found = krFilletDetector::DetectFillets(flanks, *wheel_.space, beside, opposite);
    // Where detection would leave nothing of the blade, the flanks stay as they are.
    if (!found.bladesWithoutFillets.empty()) flanks = found.bladesWithoutFillets;
  };
  // At the hub, fillets are searched for only if the wheel has none of its own. Below a shroud,
  // the upper end is searched in either case.
  if (wheel_.fillets.empty()) removeFillets(hub, top);
  const bool isBelowShroud = static_cast<bool>(wheel_.shroudContour);
  if (isBelowShroud) {
    // The shroud takes the part of the hub here: its contour is turned round, and the hub becomes
    // the opposite side.
    auto upsideDown = top.ToPolyLine().GetPoints();
    std::ranges::reverse(upsideDown);
    removeFillets(*krContour::FromPoints(upsideDown), hub);
  }
  // What passes with the tool's side leave is measured along the lines, also on rests of fillets.
  const bool leavesOutFillets = !isBelowShroud && !Helper::IsOutputSwarfPass(task_.params);
  return FindRulings(flanks, makeRail(rails.lower, hub), makeRail(rails.upper, top), task_.ball.GetRadius(),
                     isBelowShroud, leavesOutFillets);
}

std::vector<std::shared_ptr<const krBladeRulings>> krSwarfWays::FindAllRulings() const {
  std::vector<std::shared_ptr<const krBladeRulings>> rulings;
  for (size_t i = 0; i < wheel_.bladesWithFillets.size(); ++i)
    rulings.push_back(std::make_shared<krBladeRulings>(FindBladeRulings(i)));
  return rulings;
}

krMultiLayerRotConfSpace::SwarfPaths krSwarfWays::FindPaths(krLayerProgress& progress) const {
  krSwarfCutter cutter(task_.params, task_.tool, wheel_);
  std::optional<krSwarfedBlade> worst;
  constexpr double kMuch = 0.1;  // of a blade's length
  // The ten tolerances keep tops that end about level with the flutes from raising a warning.
  const double cuttingHeight = GetCuttingHeight(*task_.tool.GetTool()) + 10 * task_.params.GetCutTolerance();
  std::optional<krBlade::Point> aboveFlutes;
  krMultiLayerRotConfSpace::SwarfPaths paths;
  const size_t count = wheel_.bladesWithFillets.size();
  for (size_t i = 0; i < count; ++i) {
    progress.SetExpectedLayers(count - i);  // nothing else follows
    const auto step = progress.GetCreateProgress();
    krSwarfedBlade blade =
        cutter.Cut(wheel_.bladesWithFillets[i], FindSwarfRails(i), [&] { return FindBladeRulings(i); });
    step->SetFraction(1);
    // Only the first such blade is kept, and only if more than a tenth of its length stands too
    // high.
    if (!aboveFlutes && GetShareAbove(cuttingHeight, blade.pass) > kMuch)
      aboveFlutes = finder_.FindPoint(FindHighestTop(blade.pass));
    // Must come before blade is moved from below. Splicing takes the pieces over without a copy,
    // so the blade kept as the worst has none left.
    paths.splice(paths.end(), blade.pass.pieces);
    if (!worst || IsWorse(blade, *worst)) worst = std::move(blade);
  }
  if (worst) WarnOfUncutBlades(task_.params, *worst, paths.empty());
  // Without any path the blades stay uncut anyhow, and the warning above has told so.
  if (aboveFlutes && !paths.empty()) WarnOfTopsAboveFlutes(task_.params, *aboveFlutes);
  return paths;
}

krImpellerSilhouetteAnalyzer::SwarfRails krSwarfWays::FindSwarfRails(size_t blade) const {
  const meshtools::krMeshes& surfaces = wheel_.bladesWithFillets[blade];
  const krContour& hub = *wheel_.hubContour;
  const double size = wheel_.size;
  auto rails = krImpellerSilhouetteAnalyzer::FindSwarfRails(surfaces, *wheel_.space, hub, *wheel_.topContour,
                                                            *wheel_.trailContour,
                                                            {.spike = 0.001 * size, .join = 0.005 * size});
  if (!rails.lower.GetPoints().empty() && research::kSwarfCalcLowestSphereContactPath.Get(task_.params)) {
    const auto spline = MakeBladeSpline(task_, wheel_, progression_.layerDistance, surfaces);
    // Sides that aren't joined have a surface each, and none of them goes along the whole rail.
    if (spline->GetSplines().size() == 1)
      rails.lower = meshtools::FindLowestSphereContactPath(*spline, 0, hub, *wheel_.space, rails.lower);
  }
  // Shown before the check, so that rails which fail it can still be looked at.
  for (const auto& [rail, name] : {std::pair(&rails.upper, "/upper"), std::pair(&rails.lower, "/lower")}) {
    task_.visualizer->ShowPolyline(*rail, "SwarfCurves/" + std::to_string(blade) + name,
                                   krMultibladeDebugVisualizer::ProcessedGeometry, true);
  }
  std::vector<cadcam::krTPoint3d<double>> lower = rails.lower.GetPoints();
  if (!AreUsable(lower, rails.upper.GetPoints())) {
    throw misc::krException(
        0, L"RotConfSpace::krImpellerMultiLayerCreator::SwarfBlade: Autodetection of swarf rails failed");
  }
  // Only the lower rail is turned; the upper one keeps the direction in which it was found.
  if (IsCounterClockwise(lower, *wheel_.space, hub) != Helper::IsCounterClockwise(task_.params, false)) {
    std::reverse(lower.begin(), lower.end());
    rails.lower = cadcam::kr3dPolyLine<double>(lower);
  }
  // Adds the fillets of the whole wheel, not just those at this blade.
  rails.surfaces.insert(rails.surfaces.end(), wheel_.fillets.begin(), wheel_.fillets.end());
  return rails;
}

}  // namespace RotConfSpace
