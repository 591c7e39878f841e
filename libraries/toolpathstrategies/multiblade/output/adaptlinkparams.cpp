/*
 * Fits the link parameters of a job to the wheel: the clearance area round the part, the moves and
 * leads between cuts, and the way in and out. AdaptLinkParams works on a copy, sets plain defaults
 * wherever the job hasn't asked for its own, lets the arc leads override them, and stores the copy
 * at the end. For the clearance area a Profile condenses meshes and contours to radii along the
 * axis, from which spheres round any centre on it are measured quickly; the centre that gives the
 * shortest ways out wins.
 */
#include "toolpathstrategies/multiblade/output/adaptlinkparams.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <map>

#include "misc/threads/krparallelfor.h"
#include "params/krfirstentry.h"
#include "params/krgapsalongcut.h"
#include "params/krimpellercutparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krlastexit.h"
#include "params/krleadcontroller.h"
#include "params/krleadinoutcontroller.h"
#include "params/krleadparams.h"
#include "params/krlinkbetweenpasses.h"
#include "params/krlinkbetweenslices.h"
#include "params/krlinkparams.h"
#include "params/krmovehandling.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

namespace RotConfSpace {

namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;
using Space = cadcam::krTCylCoordSpace<double>;

// The largest radius in each of many slices across the axis.
class Profile {
 public:
  Profile(const Space& space, const std::vector<Mesh>& meshes, const TPCuts& cuts) {
    std::vector<const CContour*> contours;
    ForEachContour(cuts, [&](const CContour& contour) { contours.push_back(&contour); });
    // Of each mesh and each contour: radius and height.
    std::vector<std::vector<cadcam::krTPoint2d<double>>> parts(meshes.size() + contours.size());
    // Each thread fills only the part with its own index. Meshes come first, so contour number i -
    // meshes.size() belongs to the parts after them.
    misc::krParallelForEach({}, parts, [&](auto& part, size_t i) {
      const auto add = [&](const auto& items, const auto& getPoint) {
        part.reserve(items.size());
        for (const auto& item : items) part.push_back(space.ToProfile(getPoint(item)));
      };
      if (i < meshes.size()) {
        add(std::as_const(*meshes[i]).GetPoints(), [](const Point& p) { return p; });
      } else {
        add(contours[i - meshes.size()]->points, [](const CIntersectionPoint& p) { return p.position; });
      }
    });
    double lowest = 1e308, highest = -1e308;
    for (const auto& points : parts) {
      for (const auto& p : points) lowest = std::min(lowest, p.y), highest = std::max(highest, p.y);
    }
    // Without any points the limits are still crossed. Then low, high and the largest radius stay
    // 0, and the search for a centre ends at once at the origin.
    if (lowest > highest) return;
    low = lowest - 1e-12;
    high = highest + 1e-12;
    width_ = (high - low) / kSlices;
    for (const auto& points : parts) {
      for (const auto& p : points) {
        // With low = 0 and slices 0.5 wide, a height of 12.3 falls into slice 24, whose borders
        // are at 12 and 12.5. The clamp catches the highest point, which rounding could put into a
        // slice of its own.
        const int i = std::clamp(static_cast<int>((p.y - low) / width_), 0, kSlices - 1);
        // Both borders of the slice get it.
        for (const int k : {i, i + 1}) radii_[k] = std::max(radii_[k], p.x);
        largestRadius = std::max(largestRadius, p.x);
      }
    }
  }

  // Radius of the sphere round this height on the axis that holds all points. As each point counts
  // at both borders of its slice, one of which is at least as far from the centre, the result may
  // be a little too large but not too small. A border at height 6 with radius 3 needs 5 from a
  // centre at 10.
  double GetSphereRadius(double center) const {
    double radius = 0;
    for (int i = 0; i <= kSlices; ++i) {
      if (radii_[i] >= 0) radius = std::max(radius, std::hypot(center - (low + i * width_), radii_[i]));
    }
    return radius;
  }

  double low = 0, high = 0;
  double largestRadius = 0;

 private:
  static constexpr int kSlices = 100;
  // -1 marks borders without points, which must not add to a sphere; a radius of 0 is a real point
  // on the axis.
  std::array<double, kSlices + 1> radii_ = [] {
    std::array<double, kSlices + 1> none;
    none.fill(-1);
    return none;
  }();
  double width_ = 0;
};

// How far the tool has to go back along its axis to leave the sphere, from the quadratic equation
// for the line; the axis must have length 1. A point 3 out from the centre, with the axis pointing
// outwards, needs 5 - 3 = 2 for a radius of 5. It is 0 if the line misses the sphere or has
// already left it.
double GetWayToSphere(const CIntersectionPoint& point, const Point& center, double radius) {
  const Point way = point.position - center, axis(point.toolAxis);
  const double b = way.Dot(axis), discriminant = b * b - (way.SquaredLength() - radius * radius);
  return discriminant > 0 ? std::max(0.0, std::sqrt(discriminant) - b) : 0;
}

// Narrows the range round the best of several places, until it is short.
template <class Function>
double FindLowest(const Function& function, double low, double high) {
  // The best sphere may stand beyond the part, but not far.
  const double shortest = (high - low) * 1e-6, least = 2 * low - high, most = 2 * high - low;
  // Keeps the values of all rounds, so a later round can't lose a better place found before, and
  // the neighbours of the best one are the nearest places tried.
  std::map<double, double> values;
  double best = low;
  while (high - low > shortest) {
    for (int k = 1; k <= 10; ++k) {
      const double x = low + (high - low) * k / 11;
      values.emplace(x, function(x));
    }
    const auto found = std::ranges::min_element(values, {}, &std::pair<const double, double>::second);
    best = found->first;
    const double span = values.rbegin()->first - values.begin()->first;
    // If the best place is the outermost one, the range grows beyond it by the whole span tried so
    // far. From 0 to 11 the places are 1 to 10; with the best at 1, the next range is -8 to 2.
    low = std::max(least, found == values.begin() ? best - span : std::prev(found)->first);
    high = std::min(most, std::next(found) == values.end() ? best + span : std::next(found)->first);
  }
  return best;
}

// The same lead serves for the way in and the way out.
krLeadInOutController MakeLeads(const krLeadController& lead) {
  krLeadInOutController leads(lead.GetUnits());
  leads.SetLeadInController(lead);
  leads.SetLeadOutController(lead);
  return leads;
}

void SetClearance(krLinkParams& links, const Space& space, const krImpellerCutParams& cutParams,
                  const std::vector<Mesh>& meshes, const TPCuts& cuts, double toolDiameter) {
  const bool isSphere = links.GetClearanceType() == krLinkParams::ClearanceType::ClearanceSphere;
  // Any type but a sphere becomes a cylinder here.
  if (!isSphere) links.SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
  links.SetClearanceAxis(krLinkParams::ClearanceAxis::AxisCustom);
  links.SetCylinderCustomDirection(space.GetRotationAxis());
  // Without detection the centre comes from the height in the parameters, and the radius stays as
  // the job has it.
  Point through = space.GetOrigin() + space.GetRotationAxis() * links.GetClearanceSphereCenterHeight();
  if (cutParams.GetAutodetectDimensionAndPositionFlg()) {
    // Twice the tool diameter is added to the radii as a margin.
    const krClearanceDimensions found = DetectClearanceDimensions(space, meshes, cuts, 2 * toolDiameter);
    through = found.sphereCenter;
    links.SetClearanceRadius(isSphere ? found.sphereRadius : found.cylinderRadius);
  }
  // Both shapes get the point. For the cylinder its height doesn't matter, as it lies on the axis
  // anyway.
  links.SetCylinderThroughPoint(through);
  links.SetSphereAroundPoint(through);
}

template <class Link>
void SetLink(Link& link, const krLeadInOutController& leads) {
  for (krMoveHandling* moves : {&link.GetSmallMoveHandling(), &link.GetLargeMoveHandling()}) {
    // Small and large moves alike go up to the clearance area.
    moves->SetMoveLeadController(leads);
    moves->SetAction(krMoveHandling::Action::ActionGapRapidPlane);
  }
}

// Leads on arcs, which jobs switch on one by one.
void SetArcLeads(const kr5axParams& params, krLinkParams& links) {
  // Overrides what was set before, so this must run after the other leads are in place.
  const double ratio = research::kRadiusOverDia.Get(params);
  const double sweep = research::kArcSweep.Get(params);
  const bool isVertical = research::kArcType.Get(params) == 0;
  const auto makeArc = [&](const krLeadController& base, double diameterRatio) {
    // Starts from the lead that is already there and changes only what makes it an arc, including
    // the flag that may have switched it off.
    krLeadController lead(base.GetLeadParams());
    lead.SetIsUsed(true);
    lead.SetUseDefaultLeadParams(false);
    krLeadParams& arc = lead.GetLeadParams();
    arc.SetType(isVertical ? krLeadParams::Type::VerticalTangArc : krLeadParams::Type::TangentialArc);
    arc.SetArcDiaOverToolDia(diameterRatio);
    arc.SetArcSweep(sweep);
    return lead;
  };
  const auto setLink = [&](auto& link) {
    // Small moves get half the diameter: a ratio of 1 gives arcs of 0.5 there and 1 on large
    // moves. Both go directly instead of by the rapid plane, and their way out copies the arc of
    // the way in.
    for (const auto& [moves, share] :
         {std::pair(&link.GetSmallMoveHandling(), 0.5), std::pair(&link.GetLargeMoveHandling(), 1.0)}) {
      moves->SetAction(krMoveHandling::Action::ActionGapDirect);
      moves->SetMoveLeadController(
          MakeLeads(makeArc(moves->GetMoveLeadController().GetLeadInController(), ratio * share)));
    }
  };
  krFirstEntry& entry = links.GetFirstEntry();
  if (research::kFirstEntryLeadIn.Get(params))
    entry.SetLeadController(makeArc(entry.GetLeadController(), ratio));
  krLastExit& exit = links.GetLastExit();
  if (research::kLastExitLeadOut.Get(params))
    exit.SetLeadController(makeArc(exit.GetLeadController(), ratio));
  if (research::kLeadInForSlices.Get(params)) setLink(links.GetLinkBetweenSlices());
  if (research::kLeadInForPasses.Get(params)) setLink(links.GetLinkBetweenPasses());
}

}  // namespace

krClearanceDimensions DetectClearanceDimensions(const Space& space, const std::vector<Mesh>& meshes,
                                                const TPCuts& cuts, double safetyMargin) {
  const Profile profile(space, meshes, cuts);
  const auto getCenter = [&](double x) { return space.GetOrigin() + space.GetRotationAxis() * x; };
  // Weighs the centres by the sum of all ways out, from the first and last point of each contour.
  // Each centre is tried with the radius its own sphere needs, so moving it changes both the start
  // and the size.
  const double best = FindLowest(
      [&](double x) {
        const Point center = getCenter(x);
        const double radius = profile.GetSphereRadius(x) + safetyMargin;
        double way = 0;
        ForEachContour(cuts, [&](const CContour& contour) {
          if (contour.IsEmpty()) return;
          way += GetWayToSphere(contour.points.front(), center, radius) +
                 GetWayToSphere(contour.points.back(), center, radius);
        });
        return way;
      },
      profile.low, profile.high);
  return {profile.largestRadius + safetyMargin, profile.GetSphereRadius(best) + safetyMargin,
          getCenter(best)};
}

std::vector<Mesh> GetClampMeshes(const kr5axImpellerGeos& geometry, const kr5axParams& params) {
  const krImpellerOffsetAndClearanceParams& offsets =
      krImpellerParamsHelper::GetImpellerParams(params).GetOffsetAndClearanceParams();
  std::vector<Mesh> meshes;
  // Kinds of clamps that weren't given have no meshes and are passed over.
  for (const auto& [kind, clamps] : krWheel::GetGivenClamps(geometry, offsets))
    if (clamps) meshes.insert(meshes.end(), clamps->begin(), clamps->end());
  return meshes;
}

// All that the clearance area has to enclose: blades, fillets, hub, shroud and clamps, as far as
// they are given.
std::vector<Mesh> GetImpellerMeshes(const kr5axImpellerGeos& geometry, const kr5axParams& params) {
  std::vector<Mesh> meshes;
  const auto add = [&](const kr5axMeshes& surfaces) {
    if (surfaces) meshes.insert(meshes.end(), surfaces->begin(), surfaces->end());
  };
  add(geometry.BladeSurfaces);
  add(geometry.FilletSurfaces);
  add(geometry.HubSurfaces);
  add(geometry.ShroudSurfaces);
  std::ranges::copy(GetClampMeshes(geometry, params), std::back_inserter(meshes));
  return meshes;
}

// Refuses a plane with an error, where SetClearance would turn it into a cylinder without a word.
void CheckClearanceType(const kr5axParams& params) {
  if (params.GetLinkParams().GetClearanceType() == krLinkParams::ClearanceType::ClearancePlane)
    throw misc::krException(0, L"TPCreatorImpeller : The clearance area can not be Plane!");
}

void AdaptLinkParams(kr5axParams& params, const Space& space, const kr5axImpellerGeos& geometry,
                     const TPCuts& cuts, double toolDiameter) {
  // A copy, so the job keeps its old links until all steps are done; cutParams refers into the job
  // itself.
  krLinkParams links = params.GetLinkParams();
  const krImpellerCutParams& cutParams = krImpellerParamsHelper::GetImpellerParams(params).GetCutParams();
  // With this switch the clearance area of the job stays as it is, and no meshes are collected.
  const bool hasOwnClearance = research::kCustomClearance.Get(params);
  if (!hasOwnClearance)
    SetClearance(links, space, cutParams, GetImpellerMeshes(geometry, params), cuts, toolDiameter);

  krLeadController noLead(links.GetLeadInDefaultParams());
  noLead.SetIsUsed(false);
  const krLeadInOutController noLeads = MakeLeads(noLead);
  // Links are the job's own only if both flags are off: the one for all links and the one for this
  // kind.
  const bool hasOwnSlices =
      !cutParams.GetAutomaticLinksFlg() && !cutParams.GetAutomaticLinkBetweenSlicesFlg();
  const bool hasOwnPasses =
      !cutParams.GetAutomaticLinksFlg() && !cutParams.GetAutomaticLinkBetweenLayersFlg();
  // Gaps along a cut have no such choice and are always reset.
  SetLink(links.GetGapsAlongCut(), noLeads);
  if (!hasOwnSlices) SetLink(links.GetLinkBetweenSlices(), noLeads);
  if (!hasOwnPasses) SetLink(links.GetLinkBetweenPasses(), noLeads);

  // The way in and out is that of long links.
  const krLeadInOutController endLeads =
      hasOwnPasses   ? links.GetLinkBetweenPasses().GetLargeMoveHandling().GetMoveLeadController()
      : hasOwnSlices ? links.GetLinkBetweenSlices().GetLargeMoveHandling().GetMoveLeadController()
                     : noLeads;
  // Passes between layers go before slices here; if the job owns neither, the tool enters and
  // leaves without leads.
  links.GetFirstEntry().SetType(krFirstEntry::Type::FromRapidPlane);
  links.GetFirstEntry().SetLeadController(endLeads.GetLeadInController());
  links.GetLastExit().SetType(krLastExit::Type::BackToRapidPlane);
  links.GetLastExit().SetLeadController(endLeads.GetLeadOutController());

  // Lengths below are given in millimetres and scaled to the units of the links.
  const double mm =
      measures::krUnitsFactory::GetScaleFactor(measures::krUnitsFactory::Metric, links.GetUnits());
  if (hasOwnClearance)
    links.SetRetractFeedPlaneIncremental(0.1 * mm);
  else
    links.SetRetractPlaneIncremental(500 * mm);
  links.SetAirMoveSafetyDistance(5 * mm);
  // Comes last because its switches have to win over the leads and actions set above, even for
  // automatic links.
  SetArcLeads(params, links);
  params.SetLinkParams(links);
}

}  // namespace RotConfSpace
