/*
 * Revolves part and stock about the axis into hulls, takes from each the outline on which the tool
 * touches it, and plans in the plane of U along the axis and V away from it. Finishing follows the
 * part's outline, while roughing cuts the room between both outlines by levels and links the cuts.
 * Planned moves then go in order through one converter per routine, as each contour starts at the
 * part angle where the last one stopped. After roughing, a second plan for the cutting part alone
 * shows where the rest of the tool is in the way.
 */
#include "toolpathstrategies/turnmill/krturnmill.h"

#include <algorithm>

#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "engine/job/c5axistool.h"
#include "meshtools/revolved/computeradialenvelope.h"
#include "toolpathstrategies/turnmill/krturnmill2dto3dconverter.h"
#include "toolpathstrategies/turnmill/krturnmilllinkcreator.h"
#include "toolpathstrategies/turnmill/krturnmillslicecreator.h"
#include "toolpathstrategies/turnmill/turnmillintervaltree.h"

namespace {

// Each call opens a pass of its own, so a caller asks once and keeps the list for all its
// contours.
ContourList& AddSlice(TPCuts& cuts) {
  return cuts.GetPassList().emplace_back().GetSliceList().emplace_back().GetContList();
}

// Moves that lead nowhere come back from the converter without points and must not become
// contours.
void AddContour(misc::krAutoPointer<CContour> contour, ContourList& contours) {
  if (!contour->IsEmpty()) contours.push_back(std::move(contour));
}

}  // namespace

krTurnMill::Fit krTurnMill::CalculateCuts(const TurnMillMeshes& part, const TurnMillMeshes& stock,
                                          const Progress& progress, TPCuts& cuts) const {
  const auto &axis = settings_.axisDirection, &base = settings_.axisBasePoint;
  // This outline comes from the first part mesh itself and not from a revolved hull, so the part
  // needs at least one mesh here. The offset is zeroed in a copy of the settings, which puts the
  // points in the plane through the axis.
  if (settings_.topPolylineOutput) {
    TurnMillSettings settings = settings_;
    settings.axisOffset = 0;
    krTurnMill(settings).WritePolylineCuts(
        meshtools::ComputeRadialEnvelope(*part.front(), axis, base, settings.cutTolerance), cuts);
    return {};
  }
  // With the outline's own deviation it must stay within what levels may lie below a floor (most of the
  // tolerance): else a whole step stays on it. Grooves of the mill's own width need more care, also where
  // fillets are as round as its corners. A finer hull costs little, while a finer outline has more cuts to
  // finish.
  const double hullTolerance = krTurnMillSliceCreator::kRoomInGrooves / 2 * settings_.cutTolerance;
  const auto createSlicer = [&](const TurnMillMeshes& body, bool isPart) {
    return krTurnMillSliceCreator(meshtools::RevolveMeshHull(body, axis, base, hullTolerance), settings_,
                                  isPart);
  };
  // Part outline, stock outline and roughing share one bar: 0 to 0.4, 0.4 to 0.8 and 0.8 to 1.
  const auto getProgress = [&](double from, double to) {
    return progress->CreateChild(L"krTurnMill::CalculateCuts", 0, from, to);
  };
  const krTurnMillSliceCreator partSlicer = createSlicer(part, true);
  const TurnMillPolylines partTop =
      partSlicer.CreateToolCenterTopPolyline(settings_.wallStockToLeave, getProgress(0, 0.4));
  if (settings_.onlySlicerOutput) {
    WritePolylineCuts(partTop, cuts);
  } else if (settings_.doFinishing) {
    CreateFinishingCuts(partTop, cuts);
  } else {
    const TurnMillPolylines stockTop =
        createSlicer(stock, false).CreateToolCenterTopPolyline(settings_.stockOffset, getProgress(0.4, 0.8));
    // Sets the thickest layer; the missing length keeps its default unless the tool can be split.
    Fit fit{CreateRoughingCuts(partTop, stockTop, getProgress(0.8, 1), cuts)};
    const std::optional<TurnMillSplitTool> tool = partSlicer.SplitTool(settings_.wallStockToLeave);
    if (tool) fit.missing = FindMissingLength(*tool, partTop, stockTop);
    return fit;
  }
  return {};
}

void krTurnMill::WritePolylineCuts(const TurnMillPolylines& polylines, TPCuts& cuts) const {
  ContourList& contours = AddSlice(cuts);
  for (const auto& polyline : polylines) AddContour(CreateContourFromPolyline(settings_, polyline), contours);
}

// What lies within the stock's ends and runs forwards. Walls may stand upright, or lean back by the
// tolerance.
cadcam::kr2dPolyLine<double> krTurnMill::GetFinishingProfile(TurnMillPolylines part) const {
  using Point = cadcam::krTPoint2d<double>;
  // Sorting reads the bounding boxes, so polylines without points have to go first.
  std::erase_if(part, [](const auto& polyline) { return polyline.GetPoints().empty(); });
  std::sort(part.begin(), part.end(),
            [](const auto& a, const auto& b) { return a.GetBoundingBox().min.x < b.GetBoundingBox().min.x; });
  // All polylines run into one profile. Where one ends and the next begins, or where points
  // between are dropped, the neighbours are joined by a straight segment, which is finished like
  // the others.
  cadcam::kr2dPolyLine<double> profile;
  double furthest = -TurnMillSettings::kNoLimit;
  const auto add = [&](const Point& point) {
    if (point.x < std::max(settings_.minU, furthest - settings_.cutTolerance) || point.x > settings_.maxU ||
        point.y <= settings_.minV)
      return;
    // Keeps the largest U so far and not the last one, so that several small steps back cannot add
    // up. With a tolerance of 0.1 and 10 reached, 9.95 is kept and 9.85 dropped, also if 9.95 came
    // just before it.
    furthest = std::max(furthest, point.x);
    profile.AddPoint(point);
  };
  for (const auto& polyline : part) {
    const auto& points = polyline.GetPoints();
    for (size_t i = 1; i < points.size(); ++i) {
      const Point &from = points[i - 1], &to = points[i];
      if (to.x < from.x - settings_.cutTolerance) continue;
      add(from);
      // A segment that crosses a limit gets a point on it, else its part within the limits would
      // be lost with the dropped end. From (-2, 10) to (8, 20) with minU 0 that is (0, 12). The
      // strict comparisons also rule out a division by zero on upright segments, and taking minU
      // first keeps U rising.
      for (const double u : {settings_.minU, settings_.maxU})
        if (from.x < u && u < to.x) add({u, from.y + (to.y - from.y) * (u - from.x) / (to.x - from.x)});
      add(to);
    }
  }
  cadcam::kr2dPolyLineCleaner::Clean(profile, settings_.cutTolerance);
  return profile;
}

void krTurnMill::CreateFinishingCuts(const TurnMillPolylines& part, TPCuts& cuts) const {
  const cadcam::kr2dPolyLine<double> profile = GetFinishingProfile(part);
  krTurnMill2DTo3DConverter converter(settings_);
  ContourList& contours = AddSlice(cuts);
  // With fewer than two points the loop does not run and the slice stays empty.
  for (size_t i = 1; i < profile.GetPoints().size(); ++i) {
    const auto &from = profile.GetPoints()[i - 1], &to = profile.GetPoints()[i];
    TurnMillMove move;
    move.type = TurnMillMove::FinishingCut;
    move.start = {from.x, from.y, settings_.axisOffset};
    move.end = {to.x, to.y, settings_.axisOffset};
    AddContour(converter.ConvertMove(move), contours);
  }
}

double krTurnMill::CreateRoughingCuts(const TurnMillPolylines& part, const TurnMillPolylines& stock,
                                      const Progress& progress, TPCuts& cuts) const {
  TurnMillMoves moves;
  // The tree finds the cuts and the link creator puts the moves between them; their order must
  // stay as it is from here on.
  krTurnMillLinkCreatorFactory::CreateLinkCreator(settings_)->CreateLinks(
      TurnMillIntervalTree(settings_, part, stock).CreateMoves(), moves);
  krTurnMill2DTo3DConverter converter(settings_);
  ContourList& contours = AddSlice(cuts);
  const double outermost = std::min(settings_.maxV, settings_.radialLimitEnd);
  double thickest = 0;
  for (size_t i = 0; i < moves.size(); ++i) {
    AddContour(converter.ConvertMove(moves[i]), contours);
    progress->SetFraction(static_cast<double>(i) / moves.size());
    // The outermost layer may be thinner than a step. With the limit at 50 and steps of 4, a cut
    // at 48 counts as 2 and one at 46 as 4. Without roughing cuts the result is 0.
    if (moves[i].type == TurnMillMove::RoughingCut)
      thickest = std::max(thickest, std::min(settings_.depthStep, outermost - moves[i].start.v));
  }
  return thickest;
}

// The same cuts are planned for the cutting part alone.
RotConfSpace::krMissingLength krTurnMill::FindMissingLength(const TurnMillSplitTool& tool,
                                                            const TurnMillPolylines& part,
                                                            const TurnMillPolylines& stock) const {
  // A mill of diameter 16 is sampled at distances of 1 with a slack of 0.25, over a range that is
  // a radius wider at both ends.
  const double radius = settings_.tool->GetDiameter() / 2, distance = radius / 8, slack = distance / 4;
  const auto reaches = tool.FindReaches(settings_.minU - radius, settings_.maxU + radius, distance,
                                        settings_.minV + settings_.depthStep);
  if (reaches.empty()) return {};
  cadcam::kr2dPolyLine<double> outline;
  outline.AddPoint(reaches.front().u, 0);
  for (size_t i = 1; i < reaches.size(); ++i) {
    // Between two samples the higher one holds, so the steps never lie below either. Heights 10
    // and 12 at U 0 and 1 give (0, 12) and (1, 12).
    const double higher = std::max(reaches[i - 1].cuttingPart, reaches[i].cuttingPart);
    outline.AddPoint(reaches[i - 1].u, higher);
    outline.AddPoint(reaches[i].u, higher);
  }
  outline.AddPoint(reaches.back().u, 0);
  // Both plans share settings and stock. Their levels are compared for equality below, so they
  // have to step through the same values of V.
  const TurnMillIntervalTree plan(settings_, part, stock), longPlan(settings_, {outline}, stock);
  RotConfSpace::krMissingLength missing;
  for (const krTurnMillingIntervalNode& node : longPlan.GetNodes()) {
    const auto isCleared = [&](double u) {
      return std::ranges::any_of(plan.GetNodes(), [&](const auto& other) {
        return other.v == node.v && other.isCleared && other.cutStart - slack <= u &&
               u <= other.cutEnd + slack;
      });
    };
    // Of interest are cuts that the cutting part could make but whose ends the real plan does not
    // both clear.
    if (!node.isCut || (isCleared(node.cutStart) && isCleared(node.cutEnd))) continue;
    for (const auto& reach : reaches) {
      // What stands above the level at a sample is the length that the tool lacks there: with the
      // rest at 23 and the level at 20 it is 3.
      if (node.uStart <= reach.u && reach.u <= node.uEnd && reach.rest > node.v)
        missing.Update({reach.rest - node.v, tool.IsShankTouching(reach.u, node.v)});
    }
  }
  return missing;
}
