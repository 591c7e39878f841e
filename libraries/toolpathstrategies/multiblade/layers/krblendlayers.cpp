/*
 * Finishes the corner between blades and hub in one of two ways. CreateBlendFinishLayers measures
 * the corner, plans cuts from that, describes each as a layer and lets the layer maker build them.
 * CreateNewBlendFinishLayers gets ready-made rounds blade by blade, groups blades with equally
 * many rounds and hands the rounds to the layers as given blades. In both, measuring comes first:
 * it sets the measured blade, the fillet radius and the flag for a raised reference tool, which
 * the describing steps read later. Whatever is measured after a blade was chosen sees that blade
 * alone.
 */
#include "toolpathstrategies/multiblade/layers/krblendlayers.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "meshtools/indexedmesh.h"
#include "meshtools/revolved/krvirtualcontour.h"
#include "meshtools/revolved/smoothcontour.h"
#include "params/kr5axparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "toolpathstrategies/multiblade/blend/givenblades.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"
#include "toolpathstrategies/multiblade/finishing/orderblades.h"
#include "toolpathstrategies/multiblade/layers/helicaltransitions.h"
#include "toolpathstrategies/multiblade/layers/krbladefinder.h"

namespace RotConfSpace {

namespace {

// Between the cuts of two layers, round each blade.
krBlades MorphAllCuts(const std::vector<krLongestCut>& first, const std::vector<krLongestCut>& last,
                      double share) {
  // DescribeCuts gets here with two empty sets if neither of its probes finds a cut. The second
  // set isn't checked: each first cut takes the nearest of the others, so two of them could share
  // a partner.
  if (first.empty()) throw misc::krException(0, L"There is no cut between impeller layers without cuts");
  krBlades blades;
  for (const krLongestCut& cut : first)
    blades.push_back(MorphLongestCuts(cut, FindNearestCut(last, cut), share));
  return blades;
}

// Hubs have as many triangles all round as their tolerance asks for. Search trees want only those beside the
// blade.
void LeaveOutFar(const std::vector<krLongestCut>& cuts, double distance, cadcam::krTMesh<double>& hub) {
  // Collects the centres of the ball along the cuts, then drops the triangles whose own box misses
  // the inflated one. A triangle may stay though it lies outside, but none that reaches into the
  // box is lost.
  cadcam::kr3dBoundingBox<double> near;
  for (const krLongestCut& cut : cuts) {
    // Without one of the cuts the box would cover too little, so the hub stays whole.
    if (!cut.cut) return;
    for (const auto& position : *cut.cut) near.Extend(position->GetSphereCenter());
  }
  near.Inflate(distance, distance, distance);
  // The points stay as they are, unused ones included, since the remaining triangles refer to them
  // by index.
  const auto& points = hub.GetPoints();
  hub.ChangeTriangles([&](auto& triangles) {
    std::erase_if(triangles, [&](const auto& triangle) {
      cadcam::kr3dBoundingBox<double> box;
      for (const uint32_t vertex : triangle.vertices) box.Extend(points[vertex]);
      return !meshtools::DoBoxesOverlap(box, near);
    });
  });
}

// Beside sharp rims a layer is raised for its own ball. This is the hub there, as far as the layer goes.
misc::krAutoPointer<krContour> GetUnraised(const krContour& layer, const krContour& hub) {
  // Points of the layer that project onto the hub's ends or beyond are kept; between them the
  // hub's own points replace the layer's. With a hub 100 long and layer points at t = -5, 10 and
  // 60, the result is the point at -5, then the hub from 0 to 60.
  std::vector<krContour::Point> before, after;
  // Start values the wrong way round, so that the first element sets both.
  double first = hub.GetLength(), last = 0;
  for (const krContourElement& element : layer.GetElements()) {
    const double t = hub.GetTAtPoint(element.x, element.y);
    if (t <= 0) before.push_back(element.GetPoint());
    if (t >= hub.GetLength()) after.push_back(element.GetPoint());
    first = std::min(first, std::max(t, 0.0));
    last = std::max(last, std::min(t, hub.GetLength()));
  }
  std::vector<krContour::Point> points = before;
  points.push_back(hub.FindT(first).GetPoint());
  for (const krContourElement& element : hub.GetElements()) {
    // Strictly between, because the two ends are added on their own and needn't be elements of the
    // hub.
    if (element.t > first && element.t < last) points.push_back(element.GetPoint());
  }
  points.push_back(hub.FindT(last).GetPoint());
  points.insert(points.end(), after.begin(), after.end());
  // A layer point right at an end of the hub comes twice, once from the layer and once from the
  // hub.
  const auto isSame = [](const auto& a, const auto& b) { return Distance(a, b) < 1e-9; };
  points.erase(std::unique(points.begin(), points.end(), isSame), points.end());
  return krContour::FromPoints(points);
}

}  // namespace

// The result depends on when this is called: with measuredBlade_ empty the layer has all blades,
// after MeasureBlade just that one.
krBlendLayers::Layer krBlendLayers::MeasureLayer(krImpellerLayerInfo info) {
  info.isCoarse = !info.isOfReferenceTool;
  info.wheel = measuredBlade_;
  return maker_.CreateLayer(info);
}

// Stops before tilting, as just the course of the cuts is wanted, and keeps them whole so that
// their lengths can be compared.
krBlendLayers::Layer krBlendLayers::CreateCornerLayer() {
  krImpellerLayerInfo info = describer_.DescribeBlendLayer(0);
  info.lastStage = krImpellerLayerInfo::Stage::UntiltedCuts;
  info.keepsCutsWhole = true;
  return MeasureLayer(info);
}

double krBlendLayers::GetFilletRadius(const krImpellerLayer& inCorner) const {
  // The stock on the hub doesn't count as fillet: a fillet hub offset of 6 with a hub offset of
  // 0.5 gives 5.5. Without a fillet the difference is negative and becomes 0.
  return std::max(0.0, inCorner.filletHubOffset.value_or(0) -
                           task_.impellerParams.GetOffsetAndClearanceParams().GetHubOffset());
}

krBlendLayers::Layer krBlendLayers::CreateReferenceLayer(double rise) {
  krImpellerLayerInfo info = describer_.DescribeReferenceToolLayer(krReferenceTool::OnBlade);
  // Just the distance to the hub grows; the one to the blade stays.
  info.SetHubOffset(info.GetHubOffset() + rise);
  return MeasureLayer(info);
}

// Fillets can be narrower at some places, as at a blade's ends, than where their radius was measured. There
// the ball bridges them between the places where it touches hub and blade.
bool krBlendLayers::HasReferenceCutFillet(krImpellerLayer& inCorner) {
  const double radius = task_.GetReferenceRadius();
  // A ball as large as the fillet or larger can't have followed its curve.
  if (!(GetFilletRadius(inCorner) > radius)) return false;
  const Layer layer = CreateReferenceLayer();
  const krLongestCut longest = FindLongestCut(*layer, FindLongestCut(inCorner));
  // With no reference cut there is nothing to compare. CreateNewBlendFinishLayers then makes no
  // layers.
  if (!longest.cut) return true;
  const krContactAndNormalFinder& finder = *layer->contactAndNormalFinder;
  const auto& offsets = task_.impellerParams.GetOffsetAndClearanceParams();
  // However fine the cuts are, facets let even fillets seem a little uneven.
  const double allowed =
      std::max(GetRidge(task_.impellerParams.GetBlendFinishParams(), task_.tool.GetDiameter() / 2),
               0.01 * radius + task_.params.GetCutTolerance());
  // Looks at the point of the ball halfway between its contacts with hub and blade, where most is
  // left in a corner. A ball of radius 4 in a sharp corner without offsets has its centre at (4,
  // 4) and that point at (1.17, 1.17), so 1.17 is left to both sides. In a fillet that the ball
  // follows, one of the two distances is near 0.
  return std::ranges::none_of(*longest.cut, [&](const auto& position) {
    const auto& center = position->GetSphereCenter();
    const auto contact = finder.FindNearestBladePoint(center);
    // Places without a blade nearby don't speak against the fillet.
    if (!contact) return false;
    const auto middle =
        center - (position->GetHubDir() + (center - *contact).Normalized()).Normalized() * radius;
    const double toBlade =
        cadcam::Distance(middle, finder.FindNearestBladePoint(middle).value()) - offsets.GetBladeOffset();
    return std::min(toBlade, finder.GetHeightAboveHub(middle) - offsets.GetHubOffset()) > allowed;
  });
}

// Returns the lowest rise, to within a sixteenth of the tool's diameter, at which the reference
// cut stays nearest to the measured blade throughout. Each try creates a layer, so tries are
// costly.
double krBlendLayers::FindReferenceRise(const krLongestCut& nearTo) {
  // With all blades measured together there are no neighbours to keep apart.
  if (!measuredBlade_) return 0;
  const krBladeFinder finder(wheel_.geo->bladesWithFillets);
  // This finder has its own list of blades, so the index is looked up by a corner of the measured
  // blade's first triangle.
  const size_t blade = finder.Find(measuredBlade_->blades.front()->GetTrianglePoint(0, 0));
  const auto isFree = [&](double rise) {
    const krLongestCut longest = FindLongestCut(*CreateReferenceLayer(rise), nearTo);
    // A rise at which no cut is left counts as free, too.
    return !longest.cut || std::ranges::all_of(*longest.cut, [&](const auto& position) {
      return finder.Find(position->GetSphereCenter()) == blade;
    });
  };
  // First doubles the rise, then halves the interval. For a diameter of 8 the tries are 0, 2, 4,
  // 8; if 8 is the first free one, the search goes on between 4 and 8 until they are 0.5 apart.
  const double step = task_.tool.GetDiameter() / 4;
  // From the first failure on, held is a rise that failed and free, once the doubling ends, one
  // that passed. So the result has always been tested.
  double held = 0, free = 0;
  while (!isFree(free)) held = std::exchange(free, std::max(step, 2 * free));
  while (free - held > step / 4) {
    const double middle = (held + free) / 2;
    (isFree(middle) ? free : held) = middle;
  }
  // Stays set once it was needed at one blade, as the layers are made for several blades together.
  isReferenceHeldUp_ |= free > 0;
  return free;
}

// Makes a copy of the wheel that has this blade alone. The finder must be built from
// separateBlades, as its indices are compared with the blade's index there.
void krBlendLayers::MeasureBlade(const krBladeFinder& finder, size_t blade) {
  const meshtools::krMeshes& surfaces = wheel_.geo->separateBlades[blade];
  const auto one = misc::MakeAutoPointer<krWheel>(*wheel_.geo);
  // A single blade doesn't repeat round the axis.
  one->sectors = {};
  one->blades = surfaces;
  const auto getPart = [&](const meshtools::krMeshes& meshes) {
    cadcam::krTriangleCollector<double> triangles(0);
    for (const auto& mesh : meshes) {
      for (uint32_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
        const auto a = mesh->GetTrianglePoint(i, 0), b = mesh->GetTrianglePoint(i, 1),
                   c = mesh->GetTrianglePoint(i, 2);
        // A triangle goes as a whole to the blade nearest to its centroid, so fillets and lids
        // shared by neighbours are divided without gaps or overlaps.
        if (finder.Find((a + b + c) / 3) == blade) triangles.AddTriangle(a, b, c);
      }
    }
    const auto part = misc::MakeAutoPointer<cadcam::krTMesh<double>>(task_.params.GetUnits());
    part->Assign(triangles);
    return part;
  };
  // Lids go into the mesh for checks but not into one->blades, from which MeasureNewBlendFinish
  // takes the surfaces to finish.
  meshtools::krMeshes joined = surfaces;
  // Where the blade is open, a cut inside of it would pass for one round it.
  if (!wheel_.geo->bladeLids.empty()) joined.push_back(getPart(wheel_.geo->bladeLids));
  if (!wheel_.geo->fillets.empty()) {
    // Between the fillets of other blades a cut would lose its way.
    one->fillets = {getPart(wheel_.geo->fillets)};
    // They are a part of this blade if they are parts of all.
    if (wheel_.geo->GetMesh(krWheel::Fillets)) {
      one->checkedSurfaces[krWheel::Fillets].mesh =
          misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, one->fillets);
    } else {
      joined.push_back(one->fillets.front());
    }
  }
  // The copy still has the checked mesh of all blades, so it must be replaced along with the list
  // of surfaces.
  one->checkedSurfaces[krWheel::Blades].mesh = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, joined);
  measuredBlade_ = one;
}

// Chooses the blade nearest to the cut's first position, then makes the corner's layer again to
// see whether the cut has stayed the same.
void krBlendLayers::MeasureBladeAt(const krLongestCut& longest) {
  if (!longest.cut || wheel_.geo->separateBlades.size() < 2) return;
  const krBladeFinder finder(wheel_.geo->separateBlades);
  // Must come before the next corner layer, which is made of the blade chosen here.
  MeasureBlade(finder, finder.Find(longest.cut->front()->GetSphereCenter()));
  // A cut that runs round several blades isn't the same any more.
  const krLongestCut again = FindLongestCut(*CreateCornerLayer());
  // A cut round the whole part may well change its length, and the blade is kept nevertheless.
  if (again.cut && longest.cut->RunsRoundPart()) return;
  // A cut of 200 that becomes 201 is the same, at 0.5 %. One that becomes 203 is not, at 1.5 %,
  // and all blades are measured again from here on.
  if (!again.cut || std::abs(again.cut->GetLength() / longest.cut->GetLength() - 1) > 0.01)
    measuredBlade_ = {};
}

// A ball that just fits into the fillet hardly clears its foot, which would hold it far from the corner. So
// it stands higher by what it lacks, a tolerance at most.
krImpellerLayerInfo krBlendLayers::DescribeCut(double offset) const {
  // Reads filletRadius_, so the fillet has to be measured before. With a tool radius of 5, a
  // fillet of 5 leaves a clearance of 0 and the cut is raised by the whole tolerance; a fillet of
  // 3 leaves 0.39, which is usually more than the tolerance, and nothing is added. Negative
  // offsets belong to cuts beside the corner and stay as they are.
  const double toolRadius = task_.tool.GetDiameter() / 2;
  const double clearance = std::hypot(toolRadius, toolRadius - filletRadius_) - toolRadius;
  const double lowest = std::max(0.0, task_.params.GetCutTolerance() - clearance);
  return describer_.DescribeBlendLayer(offset < 0 ? offset : std::max(offset, lowest));
}

// Coarse probes are of the measured blade; the others have the blades of the whole wheel, since
// their cuts go into the layers.
krBlendLayers::Layer krBlendLayers::ProbeCut(double offset, bool isCoarse) {
  krImpellerLayerInfo info = DescribeCut(offset);
  info.lastStage = krImpellerLayerInfo::Stage::UntiltedCuts;
  info.keepsCutsWhole = true;
  return isCoarse ? MeasureLayer(info) : maker_.CreateLayer(info);
}

krBlendFinishInput::Curves krBlendLayers::GetCurves(const Layer& layer, double ballRadius) const {
  // The cut nearest to the corner's is taken, so that curves at different offsets belong to the
  // same blade. This needs cutInCorner_ from MeasureBlendFinish.
  const krLongestCut longest = FindLongestCut(*layer, cutInCorner_);
  krBlendFinishInput::Curves curves = {GetLongestCutCurve(longest),
                                       GetBladeContactCurve(longest, *layer->contactAndNormalFinder),
                                       GetHubContactCurve(longest, ballRadius)};
  // An open cut has its own start; a closed one could begin anywhere, and the curves wouldn't
  // correspond.
  if (!longest.cut || !longest.cut->IsClosed()) return curves;
  for (auto* curve : {&curves.centers, &curves.bladeContacts, &curves.hubContacts})
    StartClosedPolylineAtLowestT(*wheel_.geo->space, *wheel_.geo->hubContour, *curve);
  return curves;
}

krBlendFinishInput::Curves krBlendLayers::GetReferenceCurves() {
  const auto& offsets = task_.impellerParams.GetOffsetAndClearanceParams();
  krImpellerLayerInfo info = describer_.DescribeReferenceToolLayer(krReferenceTool::OnBlade);
  // Takes info by reference: the second call below sees the changed blade offset.
  const auto getCurves = [&] { return GetCurves(MeasureLayer(info), task_.GetReferenceRadius()); };
  krBlendFinishInput::Curves curves = getCurves();
  // Blade offset 0.5 and hub offset 0.2 give -0.3 for the second layer. Just its contacts with the
  // blade are used; centres and hub contacts remain those of the first.
  if (offsets.GetBladeOffset() > offsets.GetHubOffset()) {
    // Kept away by a fillet's foot, the tool left material further up, as far as it touches without that
    // stock.
    info.SetBladeOffset(offsets.GetHubOffset() - offsets.GetBladeOffset());
    curves.bladeContacts = getCurves().bladeContacts;
  }
  return curves;
}

// All curves are those of the same blade, and start at its trailing edge.
krBlendFinishInput krBlendLayers::MeasureBlendFinish() {
  // Made while all blades are still in place. Then the cut is found, and by it the blade that the
  // following layers are limited to.
  const Layer inCorner = CreateCornerLayer();
  cutInCorner_ = FindLongestCut(*inCorner);
  MeasureBladeAt(cutInCorner_);
  krBlendFinishInput input;
  input.toolRadius = task_.tool.GetDiameter() / 2;
  input.hasCutFillet = HasReferenceCutFillet(*inCorner);
  // Set already here because FindNarrowestFillet can ask for curves, and describing their cuts
  // reads filletRadius_. The narrowest radius replaces it afterwards.
  input.filletRadius = filletRadius_ = GetFilletRadius(*inCorner);
  input.impellerSize = wheel_.geo->size;
  input.cutTolerance = task_.params.GetCutTolerance();
  input.isHelical = krImpellerParamsHelper::IsHelical(task_.params);
  // The functions keep a pointer to this object, so the input mustn't outlive it. The radius is
  // captured by value, as the input itself is a local that is returned.
  input.getCurves = [this, radius = input.toolRadius](double offset) {
    return GetCurves(ProbeCut(offset, true), radius);
  };
  input.getReferenceCurves = [this] { return GetReferenceCurves(); };
  input.getReferenceRise = [this] { return FindReferenceRise(cutInCorner_); };
  input.filletRadius = filletRadius_ = FindNarrowestFillet(task_.impellerParams.GetBlendFinishParams(), input,
                                                           GetCurves(inCorner, input.toolRadius));
  return input;
}

std::vector<krImpellerLayerInfo> krBlendLayers::DescribeCuts(const std::vector<krBlendCut>& cuts) {
  // Of large fillets: one ball radius beyond their end on the hub, and in their middle.
  const double toolRadius = task_.tool.GetDiameter() / 2;
  // For a tool radius of 5 this is -2.07.
  const double besideOffset = -(std::sqrt(2.0) - 1) * toolRadius;
  // A ball that touches a fillet in its middle has its centre at 45 degrees from the fillet's, a
  // distance of fillet radius minus tool radius away. With 8 and 5 it stands 0.293 * 3 = 0.88
  // above the hub contact.
  const double middleOffset = (1 - std::sqrt(0.5)) * (filletRadius_ - toolRadius);
  std::vector<krLongestCut> beside, inMiddle;
  const auto runsRoundPart = [](const krLongestCut& longest) { return longest.cut->RunsRoundPart(); };
  // A helix goes over to the cut beside the last one. Between others it would leave material half way round.
  const bool isHelical = krImpellerParamsHelper::IsHelical(task_.params);
  // Places 0, 1, 2, -1 make two helices: one from the first cut to the third, and the last cut
  // alone, which is both start and end.
  const auto isBesideNext = [&](size_t i) {
    return i + 1 < cuts.size() && std::abs(cuts[i + 1].place - cuts[i].place) == 1;
  };
  std::vector<krImpellerLayerInfo> infos;
  for (size_t i = 0; i < cuts.size(); ++i) {
    const krBlendCut& cut = cuts[i];
    // Probed at the first cut that needs it, and then used for the others. These probes take time,
    // as they are not coarse.
    if (cut.filletShare && beside.empty()) {
      beside = FindLongestCuts(*ProbeCut(besideOffset, false));
      inMiddle = FindLongestCuts(*ProbeCut(middleOffset, false));
    }
    // Where fillets of neighbours meet, a cut beside them runs round several blades.
    const bool isMorphed =
        cut.filletShare && beside.size() == inMiddle.size() && std::ranges::none_of(beside, runsRoundPart);
    krImpellerLayerInfo& info = infos.emplace_back(DescribeCut(isMorphed ? 0 : cut.offset));
    info.SetSecondCut(i % 2 == 1);
    if (isReferenceHeldUp_) info.referenceRadius = task_.GetReferenceRadius();
    info.isHelixStart = isHelical && (i == 0 || !isBesideNext(i - 1));
    info.isHelixEnd = isHelical && !isBesideNext(i);
    // A corner cut at the start or the end of a helix is treated as that instead.
    info.isHelixCorner = isHelical && cut.isInCorner && !info.isHelixStart && !info.isHelixEnd;
    if (isMorphed) info.givenBlades = MorphAllCuts(beside, inMiddle, *cut.filletShare);
  }
  return infos;
}

// Up the blade a transition keeps to it, elsewhere to the hub.
std::vector<krImpellerLayerInfo> krBlendLayers::DescribeTransitions(
    const std::vector<krBlendCut>& cuts) const {
  std::vector<krImpellerLayerInfo> transitions;
  int cutsOnBlade = 0;  // without a break, the corner included
  for (size_t i = 0; i < cuts.size(); ++i) {
    // Offsets 0, 1, 2 count 1, 2, 3, so the transitions to them lie at 0, 0.5 and 1.5. A cut in a
    // fillet or on the hub starts the count again.
    cutsOnBlade = !cuts[i].filletShare && cuts[i].offset >= 0 ? cutsOnBlade + 1 : 0;
    const bool isOnBlade = cutsOnBlade >= 2;
    // From a count of 2 on there is a previous cut, so the index can't fall below 0.
    transitions.push_back(DescribeCut(isOnBlade ? (cuts[i - 1].offset + cuts[i].offset) / 2 : 0));
    transitions.back().transition.emplace().turnsOntoBlades = isOnBlade;
  }
  return transitions;
}

// The vectors of infos and transitions have the order of the cuts and are read by reference until
// ConnectHelix is done.
void krBlendLayers::CreateBlendFinishLayers(Layers& layers) {
  const krBlendFinishInput input = MeasureBlendFinish();
  const std::vector<krBlendCut> cuts = PlanBlendFinish(task_.impellerParams.GetBlendFinishParams(), input);
  const std::vector<krImpellerLayerInfo> infos = DescribeCuts(cuts), transitions = DescribeTransitions(cuts);
  krLayerMaker::Series series(maker_, static_cast<int>(cuts.size()),
                              [&](int i) { return infos[static_cast<size_t>(i)]; });
  for (size_t i = 0; i < cuts.size(); ++i) {
    // Counts down with the layers made: 5 cuts of a helix start at 10, as their transitions are
    // still to come.
    maker_.GetProgress().SetExpectedLayers((input.isHelical ? 2 : 1) * cuts.size() - i);
    layers.push_back(series.Next());
    layers.back()->place = 2 * cuts[i].place;  // between them there may be transitions
  }
  // Needs both neighbours of a transition, so it follows when the cuts' layers exist.
  maker_.ConnectHelix([&](int i) { return infos[static_cast<size_t>(i)]; },
                      [&](int i) { return transitions[static_cast<size_t>(i)]; }, layers);
}

// As far as the tool needs it round the blades, which may be further than the job's surfaces reach. It is
// open: the end face of a body would cover a hub that rises towards its rim.
meshtools::krMeshPointer krBlendLayers::MakeHub(const krImpellerLayer& onHub, double offset) const {
  // Finer than the cuts' tolerance, because contours and mesh each add an error of their own.
  const double tolerance = 0.25 * task_.params.GetCutTolerance();
  // The hub with its stock replaces the layer's contour wherever that follows the hub, and the
  // result is moved by the offset.
  const auto floor =
      krVirtualContour::CreateOffset(krVirtualContour::CreateReal(wheel_.geo->hubContour),
                                     task_.impellerParams.GetOffsetAndClearanceParams().GetHubOffset())
          ->GetContour(tolerance);
  const auto contour =
      krVirtualContour::CreateOffset(
          krVirtualContour::CreateReal(GetUnraised(*onHub.contour->GetContour(), *floor)), offset)
          ->GetContour(tolerance);
  return misc::MakeAutoPointer<cadcam::krTMesh<double>>(CreateRevolvedMesh(
      *wheel_.geo->space, *contour, {0, contour->GetLength()}, tolerance, task_.params.GetUnits()));
}

krNewBlendFinishCreator::Input krBlendLayers::MeasureNewBlendFinish() {
  krImpellerLayerInfo info = describer_.DescribeReferenceToolLayer(krReferenceTool::OnHub);
  // Moves the reference cut on the hub further from the blade, so that the finishing overlaps what
  // it left.
  info.SetBladeOffset(info.GetBladeOffset() + task_.impellerParams.GetBlendFinishParams().GetHubOverlap());
  const Layer onHub = MeasureLayer(info);
  krNewBlendFinishCreator::Input input;
  input.referenceOnHub = FindLongestCut(*onHub);
  // The rise is searched beside the cut on the hub, which therefore has to be found first.
  const Layer onBlade = CreateReferenceLayer(FindReferenceRise(input.referenceOnHub));
  input.referenceOnBlade = FindLongestCut(*onBlade, input.referenceOnHub);
  input.referenceRadius = task_.GetReferenceRadius();
  input.finder = onBlade->contactAndNormalFinder;
  input.space = wheel_.geo->space;
  input.hubContour = wheel_.geo->hubContour;
  const double bladeOffset = task_.impellerParams.GetOffsetAndClearanceParams().GetBladeOffset();
  // The hub is lowered by as much as the ball below is enlarged, which leaves just the blade with
  // its offset. With tool radius 5, blade offset 0.3 and hub offset 0.1 the centre lies at 0.1 -
  // 0.3 + 5.3 = 5.1 above the hub.
  input.hub = MakeHub(*onHub, -bladeOffset);
  input.toolRadius = task_.tool.GetDiameter() / 2;
  input.ballRadius = input.toolRadius + bladeOffset;
  LeaveOutFar({input.referenceOnHub, input.referenceOnBlade},
              2 * std::max(input.referenceRadius, input.ballRadius), *input.hub);
  // With a single blade none was chosen, and the whole wheel serves.
  const krWheel& wheel = measuredBlade_ ? *measuredBlade_ : *wheel_.geo;
  input.surfaces = wheel.blades;
  input.surfaces.insert(input.surfaces.end(), wheel.fillets.begin(), wheel.fillets.end());
  return input;
}

krBlendLayers::Rounds krBlendLayers::CreateNewBlendFinishRounds() {
  krNewBlendFinishCreator::Input input = MeasureNewBlendFinish();
  input.progress = maker_.GetProgress().GetCreateProgress();
  return krNewBlendFinishCreator(task_.params, input).Create();
}

// Of blades that are alike, only one is measured.
std::vector<krBlendLayers::Rounds> krBlendLayers::CreateAllNewBlendFinishRounds() {
  // With 12 blades in 6 equal sectors, a blade and its splitter are measured, and each result is
  // turned 5 times.
  const size_t count = wheel_.geo->separateBlades.size(),
               sectorCount = static_cast<size_t>(wheel_.geo->sectors.equal);
  if (count < 2) return {CreateNewBlendFinishRounds()};
  const krBladeFinder finder(wheel_.geo->separateBlades);
  krToolPositionCreator::Layer anyLayer;
  anyLayer.cylCoordSpace = wheel_.geo->space;
  const krToolPositionCreator creator(anyLayer);
  std::vector<Rounds> rounds(count);
  for (size_t blade = 0; blade < count; ++blade) {
    // Filled already by turning the rounds of a blade that is alike.
    if (!rounds[blade].empty()) continue;
    // Rolling is a third of the work.
    maker_.GetProgress().SetExpectedLayers(3 * ((count - blade - 1) / sectorCount + 1));
    MeasureBlade(finder, blade);
    rounds[blade] = CreateNewBlendFinishRounds();
    // Blades without rounds leave nothing to turn, so those alike are measured themselves.
    for (size_t sector = 1; sector < sectorCount && !rounds[blade].empty(); ++sector) {
      const double turn = 2 * mathdef::kPi * static_cast<double>(sector) / wheel_.geo->sectors.equal;
      Rounds turned;
      for (const auto& round : rounds[blade]) turned.push_back(TurnBlade(*round, turn, creator));
      // Finds the other blade by turning a point of this one, so the order of the blades in the
      // list doesn't matter.
      auto place =
          wheel_.geo->space->ToCylindrical(wheel_.geo->separateBlades[blade].front()->GetTrianglePoint(0, 0));
      place.angle += turn;
      Rounds& other = rounds[finder.Find(wheel_.geo->space->ToCartesian(place))];
      // Rounds that a blade already has are kept.
      if (other.empty()) other = turned;
    }
  }
  return rounds;
}

void krBlendLayers::CreateNewBlendFinishLayers(Layers& layers) {
  if (HasReferenceCutFillet(*CreateCornerLayer())) return;
  // Round some blades there are more cuts than round others.
  std::map<size_t, std::vector<Rounds>> kinds;
  size_t count = 0;
  for (Rounds& rounds : CreateAllNewBlendFinishRounds()) {
    std::vector<Rounds>& kind = kinds[rounds.size()];
    // Each kind gets layers of its own before they are joined: blades with 5, 5 and 7 rounds need
    // 5 + 7 = 12.
    if (kind.empty()) count += rounds.size();
    kind.push_back(std::move(rounds));
  }
  maker_.SetLayerCount(
      static_cast<int>(krImpellerParamsHelper::IsHelical(task_.params) ? (count + 1) / 2 : count), 4);
  for (const auto& [size, blades] : kinds) {
    Layers made = CreateNewBlendFinishLayers(blades);
    // After the swap layers holds the longer list, so each of the shorter one finds a partner: 5
    // layers go into the first 5 of 7.
    std::swap(made, layers);  // the map rises
    for (size_t i = 0; i < made.size(); ++i) {
      krBlades& all = layers[i]->GetBlades();
      all.splice(all.end(), made[i]->GetBlades());
      // Kinds alternate round the wheel, but splicing puts one behind the other.
      DoSortBladesByAngle(all);
      layers[i]->plan.Append(made[i]->plan);
    }
  }
}

krBlendLayers::Layers krBlendLayers::CreateNewBlendFinishLayers(const std::vector<Rounds>& blades) {
  const bool isHelical = krImpellerParamsHelper::IsHelical(task_.params);
  // One layer for each round. The blades must have equally many, as they are read with the same
  // index.
  Layers layers(blades.front().size());
  std::vector<krImpellerLayerInfo> infos(layers.size(), describer_.DescribeBlendLayer(0));
  for (size_t i = 0; i < infos.size(); ++i) {
    for (const Rounds& rounds : blades) infos[i].givenBlades.push_back(rounds[i]);
    infos[i].projectsOnHubOnly = true;
    // Set while the blades were measured, so that must be finished for all of them.
    if (!isReferenceHeldUp_) continue;
    infos[i].referenceRadius = task_.GetReferenceRadius();
    for (const Rounds& rounds : blades)
      std::ranges::move(GetMarkedWays(*rounds[i]->front()->front()), std::back_inserter(infos[i].spareWays));
  }
  const auto create = [&](size_t first, size_t step) {
    // Rounds up: of 5 layers, first 0 and step 2 give 3, first 1 gives 2. The comparison keeps the
    // unsigned difference from wrapping round.
    const size_t count = layers.size() > first ? (layers.size() - first + step - 1) / step : 0;
    krLayerMaker::Series series(maker_, static_cast<int>(count),
                                [&](int i) { return infos[first + static_cast<size_t>(i) * step]; });
    for (size_t i = first; i < layers.size(); i += step) layers[i] = series.Next();
  };
  // In a helix the even layers are rounds and the odd ones transitions. Rounds come first, since
  // transitions take their ends from them.
  create(0, isHelical ? 2 : 1);
  // Between two rounds the tool leans as it does at their ends.
  if (isHelical) {
    // Reads both neighbours, so a helix has to end with a round.
    for (size_t i = 1; i < layers.size(); i += 2)
      SetEnds(*layers[i - 1], *layers[i + 1], infos[i].transition);
    create(1, 2);
  }
  const bool isCounterClockwise = krImpellerParamsHelper::IsCounterClockwise(task_.params, false);
  for (size_t i = 0; i < layers.size(); ++i) {
    // Layers whose direction differs from that of the first are reversed. If all cuts run the same
    // way, none is.
    if (krImpellerParamsHelper::IsCounterClockwise(task_.params, i % 2 == 1) == isCounterClockwise) continue;
    for (const auto& blade : layers[i]->GetBlades()) {
      for (auto& slice : *blade) slice = slice->Reverse();
    }
  }
  krNewBlendFinishCreator::SetBlendHeights(task_.params, layers);
  return layers;
}

}  // namespace RotConfSpace
