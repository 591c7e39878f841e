/*
 * Joins cuts into one continuous motion: an approach before the first, links between neighbours
 * and a retract after the last, all put into the same lists as the cuts. AddRealLinks tells from
 * the lists whether a gap lies along a cut, between slices or between passes; BuildLink picks the
 * handling for that and for the gap's size. A direct or blended link is given up for a way over
 * the clearance height when the tool may not stay down or would collide. Ways up and down are kept
 * even then, but their points are marked.
 */
#include "platform/tpengine/link/krlayerlinker.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "platform/tpengine/params/krfirstentry.h"
#include "platform/tpengine/params/krgapsalongcut.h"
#include "platform/tpengine/params/krleadcontroller.h"
#include "platform/tpengine/params/krleadinoutcontroller.h"
#include "platform/tpengine/params/krleadparams.h"
#include "platform/tpengine/params/krlinkbetweenpasses.h"
#include "platform/tpengine/params/krlinkbetweenregions.h"
#include "platform/tpengine/params/krlinkbetweenslices.h"
#include "platform/tpengine/params/krlinkparams.h"
#include "platform/tpengine/params/krmovehandling.h"
#include "platform/tpengine/params/krpercentorvalueparameter.h"
#include "platform/tpengine/params/krtpengineex.h"

namespace {

using cadcam::krTPLink;
using Point = CIntersectionPoint::Point;

// What the parameters say about links between cuts.
struct Handling {
  // Only references into the parameters, which must outlive it.
  const krInterlinkHandeler& moves;
  const krPercentOrValueParameter& gapSize;
};

void RemoveEmptyContours(TPCuts& cuts) {
  for (pass& p : cuts.GetPassList()) {
    for (slice& s : p.GetSliceList()) {
      std::erase_if(s.GetContList(), [](const auto& contour) { return contour->IsEmpty(); });
    }
  }
}

}  // namespace

krLayerLinker::krLayerLinker(const kr5axParams& params, double toolDiameter, krLinkCollisionUtils& collisions)
    : params_(params), toolDiameter_(toolDiameter), collisions_(collisions) {}

void krLayerLinker::AddRealLinks(TPCuts& cuts) {
  // This must come first: the steps below read the first and the last point of each contour.
  RemoveEmptyContours(cuts);
  Contour previous;
  slice* lastSlice = nullptr;
  for (pass& cutsPass : cuts.GetPassList()) {
    bool startsPass = true;
    for (slice& cutsSlice : cutsPass.GetSliceList()) {
      ContourList& contours = cutsSlice.GetContList();
      bool startsSlice = true;
      for (auto contour = contours.begin(); contour != contours.end(); ++contour) {
        const Contours links =
            previous
                ? BuildLink(*previous, **contour,
                            GetLinkConnectionAreaType(*previous, **contour, startsSlice, startsPass))
                : BuildApproachPart(**contour, params_.GetLinkParams().GetFirstEntry().GetLeadController());
        // The links go in front of the cut, and the loop goes on behind it, so they are never
        // taken for cuts themselves. The iterator has to survive the insertion.
        contours.insert(contour, links.begin(), links.end());
        previous = *contour;
        lastSlice = &cutsSlice;
        // Cleared only by a cut, so slices without any don't use up the start of a pass.
        startsSlice = startsPass = false;
      }
    }
  }
  // lastSlice is the one that holds the last cut, as slices after it may be empty. It is set
  // together with previous, so it isn't null here.
  if (previous) lastSlice->GetContList().push_back(BuildRetractPart(*previous));
}

krLayerLinker::Area krLayerLinker::GetLinkConnectionAreaType(const CContour&, const CContour&,
                                                             bool startsSlice, bool startsPass) const {
  // The first cut of a pass also starts a slice, so the pass has to be asked for first.
  return startsPass ? Area::Passes : startsSlice ? Area::Slices : Area::AlongCut;
}

krLayerLinker::Contours krLayerLinker::BuildLink(const CContour& from, const CContour& to, Area area) {
  const Contour start = ConvertToJob(from), end = ConvertToJob(to);
  const double gap = Distance(start->points.back().position, end->points.front().position);
  // Cuts that meet need no link, and inserting none leaves the list as it is.
  if (gap <= 1e-12) return {};

  const krLinkParams& links = params_.GetLinkParams();
  // Takes its argument by reference, as Handling would otherwise refer to a copy that is gone on
  // return.
  const auto get = [](const auto& handling) { return Handling{handling, handling.GetGapSize()}; };
  const Handling handling = area == Area::AlongCut ? get(links.GetGapsAlongCut())
                            : area == Area::Slices ? get(links.GetLinkBetweenSlices())
                            : area == Area::Passes ? get(links.GetLinkBetweenPasses())
                                                   : get(links.GetLinkBetweenRegions());
  // A gap just as long as the limit still counts as small.
  const bool isSmall = gap <= handling.gapSize.GetSyncronizedValue(toolDiameter_);
  const krMoveHandling& moves =
      isSmall ? handling.moves.GetSmallMoveHandling() : handling.moves.GetLargeMoveHandling();
  const krLeadController& lead = moves.GetMoveLeadController().GetLeadInController();
  switch (moves.GetAction()) {
    case krMoveHandling::Action::ActionGapDirect:
    case krMoveHandling::Action::ActionGapBlendSpline: {
      // Each break in this switch leads to the way over the clearance height at the end.
      if (!MayStayDown(from, to)) break;
      const bool isBlended = moves.GetAction() == krMoveHandling::Action::ActionGapBlendSpline;
      const Contour link = isBlended ? BuildBlendSplineLink(from, to) : BuildDirectLink(from, to);
      if (collisions_.IsCollide(*link)) break;
      MakeContourALink(*link, krTPLink::Connection);
      return {link};
    }
    case krMoveHandling::Action::ActionGapRapidPlane:
      break;
    default:
      throw krTpengineEx(
          0, L"This calculation links cuts directly, by blend splines or over the rapid plane only");
  }
  return BuildRetractLink(from, to, lead);
}

CIntersectionPoint krLayerLinker::MakePoint(const CIntersectionPoint& place, double feedRate,
                                            bool isRapid) const {
  CIntersectionPoint point = place;
  // Feeds are stored in percent of the cutting feed: 500 at a cutting feed of 1000 gives 50.
  // Without a cutting feed it is 0, as the division would fail.
  point.feedRatePercent =
      params_.GetFeedRate() <= 1e-12 ? 0 : static_cast<float>(feedRate * 100 / params_.GetFeedRate());
  point.markFlag = isRapid;
  return point;
}

krLayerLinker::Contour krLayerLinker::FinishLink(const CContour& contour, uint32_t type) const {
  const Contour link = ConvertToJob(contour);
  MakeContourALink(*link, type);
  return link;
}

// Ways up and down can't be avoided: the host learns which of them touch.
krLayerLinker::Contour krLayerLinker::ReportCollisions(const Contour& contour) {
  if (collisions_.IsCollide(*contour)) {
    // One touch marks the whole contour, not just the points where it happens.
    for (CIntersectionPoint& point : contour->points) point.isColliding = true;
  }
  return contour;
}

krLayerLinker::Contour krLayerLinker::BuildDirectLink(const CContour& from, const CContour& to) const {
  CContour link;
  link.AddTail(from.points.back());
  link.AddTail(MoveNear(to, from.points.back())->points.front());
  return ConvertToJob(link);
}

// Feeds out of the material, then goes up in rapid motion.
krLayerLinker::Contour krLayerLinker::BuildRetractPart(const CContour& from) {
  const CIntersectionPoint& end = from.points.back();
  const double height = GetClearanceHeight(end);
  // The feed never goes beyond the clearance height: with a feed plane of 5 and a clearance of 3,
  // both upper points lie at 3.
  const double feedHeight = std::min(height, params_.GetLinkParams().GetRetractFeedPlaneIncremental());
  CContour way;
  way.AddTail(MakePoint(end, params_.GetRetractFeedRate(), false));
  way.AddTail(MakePoint(Lift(end, feedHeight), params_.GetRetractFeedRate(), false));
  way.AddTail(MakePoint(Lift(end, height), params_.GetRapidFeedrate(), true));
  return ReportCollisions(FinishLink(way, krTPLink::Retract));
}

// Comes down in rapid motion to a little above the material, then feeds in, along a ramp if the job asks for
// it.
krLayerLinker::Contours krLayerLinker::BuildApproachPart(const CContour& to, const krLeadController& lead) {
  const CIntersectionPoint& start = to.points.front();
  const double height = GetClearanceHeight(start);
  const double feedHeight =
      std::min(height, GetMaterialHeight(to) + params_.GetLinkParams().GetApproachFeedPlaneIncremental());
  CContour way;
  way.AddTail(MakePoint(Lift(start, height), params_.GetRapidFeedrate(), true));
  way.AddTail(MakePoint(Lift(start, feedHeight), params_.GetRapidFeedrate(), true));
  if (!lead.GetIsUsed() || !IsRampAllowed(to)) {
    way.AddTail(MakePoint(start, params_.GetPlungeFeedRate(), false));
    return {ReportCollisions(FinishLink(way, krTPLink::Approach))};
  }
  // The ramp starts two cut tolerances above the material, or at the clearance height if that is
  // lower. BuildRamp gets the same height, so the ramp begins where this way ends.
  const double rampHeight = std::min(height, GetMaterialHeight(to) + 2 * params_.GetCutTolerance());
  way.AddTail(MakePoint(Lift(start, rampHeight), params_.GetPlungeFeedRate(), false));
  const krLeadParams& rampParams = lead.GetUseDefaultLeadParams()
                                       ? params_.GetLinkParams().GetLeadInDefaultParams()
                                       : lead.GetLeadParams();
  const double angle = rampParams.GetAngle();
  // Without a positive angle the ramp falls at 2 degrees. It is built from the converted cut, so
  // it is marked here directly instead of passing through FinishLink, which would convert it.
  const Contour ramp =
      misc::MakeAutoPointer<CContour>(BuildRamp(*ConvertToJob(to), angle > 0 ? angle : 2, rampHeight));
  MakeContourALink(*ramp, krTPLink::Approach);
  return {ReportCollisions(FinishLink(way, krTPLink::Approach)), ReportCollisions(ramp)};
}

// Runs to and fro over the first stretch of the cut, falling steadily, and ends on its start.
CContour krLayerLinker::BuildRamp(const CContour& cut, double angle, double height) const {
  std::vector<CIntersectionPoint> stretch{cut.points.front()};
  std::vector<double> lengths{0};  // from the start
  // Collects the cut's first tool diameter, or all of a shorter cut. lengths[i] belongs to
  // stretch[i], so both must grow together.
  for (size_t i = 1; i < cut.points.size() && lengths.back() < toolDiameter_; ++i) {
    const CIntersectionPoint &a = stretch.back(), &b = cut.points[i];
    const double way = Distance(a.position, b.position);
    // Repeated places would divide by zero in the share.
    if (way == 0) continue;
    // Cuts the last piece to fit: with a diameter of 10, 8 already covered and a piece of 4, the
    // share is 0.5. a refers into stretch and is no longer valid after the push_back below.
    const double share = std::min(1.0, (toolDiameter_ - lengths.back()) / way);
    CIntersectionPoint end = b;
    end.position = a.position + (b.position - a.position) * share;
    // The mean of two directions is shorter than one, hence the normalizing.
    end.toolAxis = (a.toolAxis * (1 - share) + b.toolAxis * share).Normalized();
    lengths.push_back(lengths.back() + way * share);
    stretch.push_back(end);
  }
  CContour ramp;
  ramp.isConverted = true;
  const auto add = [&](size_t i, double above) {
    CIntersectionPoint point = MakePoint(stretch[i], params_.GetPlungeFeedRate(), false);
    point.position += Point(point.toolAxis * above);
    ramp.AddTail(point);
  };
  const double length = lengths.back();
  if (length == 0) return ramp;
  // Whole turns to and fro, rounded up, so that the ramp is never steeper than asked. A height of
  // 1 over a length of 10 at 2 degrees needs 1.43 turns, so it makes 2 and falls over a way of 40.
  const double turns = std::ceil(height / (2 * length * std::tan(angle * mathdef::kDegToRad)));
  // Written as a negation so that a NaN raises the error too.
  if (!(turns <= 10000)) throw krTpengineEx(0, L"A ramp this flat has no end: choose a larger ramp angle");
  const double total = 2 * length * turns;
  add(0, height);
  for (int turn = 0; turn < turns; ++turn) {
    const double done = 2 * length * turn;
    // The height falls evenly with the way covered. In the example it is 0.75 at the first far
    // end, 0.5 back at the start, and 0 after the second turn.
    for (size_t i = 1; i < stretch.size(); ++i) add(i, height * (1 - (done + lengths[i]) / total));
    // Starts one before the far end, which the loop above has already added, and runs down to
    // index 0. There the last turn has covered the total, so the ramp ends on the cut itself.
    for (size_t i = stretch.size() - 1; i-- > 0;)
      add(i, height * (1 - (done + 2 * length - lengths[i]) / total));
  }
  return ramp;
}

krLayerLinker::Contours krLayerLinker::BuildRetractLink(const CContour& from, const CContour& to,
                                                        const krLeadController& lead) {
  const Contour near = MoveNear(to, from.points.back());
  const CIntersectionPoint &start = from.points.back(), &end = near->points.front();
  CContour way;
  // The traverse starts at the height where BuildRetractPart ends. Each end has its own clearance
  // height, so the traverse may rise or fall.
  way.AddTail(MakePoint(Lift(start, GetClearanceHeight(start)), params_.GetRapidFeedrate(), true));
  way.AddTail(MakePoint(Lift(end, GetClearanceHeight(end)), params_.GetRapidFeedrate(), true));
  Contours links{BuildRetractPart(from), FinishLink(way, krTPLink::Connection)};
  for (const Contour& part : BuildApproachPart(to, lead)) links.push_back(part);
  return links;
}
