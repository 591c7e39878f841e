/*
 * Joins neighbouring layers of a helical path by morphing from the rail of one to the rail of the
 * next. SetEnds takes the exact ends of the way from the cuts of both layers, and PlaceRamps finds
 * the stretch on each rail where the change may happen. CreateHelicalTransition reads ends and
 * ramp from the transition and builds a blade with one cut. SpreadTurnsOfTransition then treats
 * both layers and the way between as one path, and changes their tilt only where it finds a sharp
 * turn.
 */
#include "toolpathstrategies/multiblade/layers/helicaltransitions.h"

#include "cadcam/planar/kr3dpolylineutils.h"
#include "toolpathstrategies/multiblade/blend/givenblades.h"
#include "toolpathstrategies/multiblade/blend/morphpolylines.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/turnsbetweencuts.h"

namespace RotConfSpace {

namespace {

namespace Utils = cadcam::kr3dPolyLineUtils;
using Point = krToolPosition::Point;
using PolyLine = cadcam::kr3dPolyLine<double>;
using Transition = krImpellerLayerInfo::Transition;
using Ramp = Transition::Ramp;

// 3 x² - 2 x³: level at both ends.
mathdef::krPolynomial<double> MakeSmoothStep() {
  // Runs from 0 at x = 0 to 1 at x = 1; its slope peaks in the middle, at 1.5.
  mathdef::krPolynomial<double> step(3);
  step[2] = 3;
  step[3] = -2;
  return step;
}

// The point needn't lie on the rail: the split is at the place closest to it.
std::pair<PolyLine, PolyLine> SplitAt(const PolyLine& rail, const Point& point) {
  return Utils::SplitAtParameter(rail, Utils::GetClosestParameter(rail, point));
}

Point GetNearest(const PolyLine& rail, const Point& point) {
  return Utils::GetPointAtParameter(rail, Utils::GetClosestParameter(rail, point));
}

// Short ramps begin earlier, so that they are no steeper than half a right angle.
Ramp Lengthen(const Ramp& ramp, const PolyLine& from, const PolyLine& to) {
  // With the step's peak slope of 1.5, a ramp 1.5 times as long as the gap is nowhere steeper than
  // 1.
  const double shortest = 1.5 * cadcam::Distance(ramp.end, GetNearest(from, ramp.end));
  const auto getLength = [&](const Point& point) {
    return Utils::GetLengthAtParameter(to, Utils::GetClosestParameter(to, point));
  };
  const auto getPoint = [&](double length) {
    return Utils::GetPointAtParameter(to, Utils::GetParameterAtLength(to, length));
  };
  const double end = getLength(ramp.end);
  // The start moves back first, but not beyond the rail's beginning; what is still missing is
  // added at the end. For a gap of 4 the shortest ramp is 6: one from 3 to 5 would have to start
  // at -1, so it runs from 0 to 6.
  const double start = std::max(0.0, std::min(getLength(ramp.start), end - shortest));
  return {getPoint(start), getPoint(std::max(end, start + shortest))};
}

PolyLine LeadOver(const PolyLine& from, const PolyLine& to, const std::optional<Ramp>& place) {
  // Without a ramp the change is spread over the whole length of both rails.
  if (!place) return MorphPolylinesByLength(from, to, MakeSmoothStep());
  const Ramp ramp = Lengthen(*place, from, to);
  const auto split = [](const PolyLine& rail, const Point& point) {
    auto parts = SplitAt(rail, point);
    // Nothing may lie in front of the point; then the rail's start stands in, so that this part
    // has at least one point.
    if (parts.first.GetPoints().empty()) parts.first.AddPoint(rail.GetStartPoint());
    return parts;
  };
  const auto [before, onFrom] = split(from, ramp.start);
  const auto [onTo, behind] = split(to, ramp.end);
  PolyLine way;
  for (const PolyLine& part : {before,
                               MorphPolylinesByLength(split(onFrom, ramp.end).first,
                                                      split(onTo, ramp.start).second, MakeSmoothStep()),
                               behind}) {
    for (const Point& point : part.GetPoints()) Utils::InsertPoint(way, way.GetPoints().end(), point);
  }
  return way;
}

}  // namespace

bool SetEnds(krImpellerLayer& from, krImpellerLayer& to, std::optional<Transition>& transition) {
  const auto before = FindLongestBlade(from), after = FindLongestBlade(to);
  if (!before || !after) return false;
  const auto getEnd = [](const krToolPosition& position) {
    return Transition::End{position.GetSphereCenter(), position.GetToolDir(), position.GetBladePosition()};
  };
  // A transition that exists already keeps its ramp, as just its ends are overwritten.
  if (!transition) transition.emplace();
  transition->start = getEnd(*before->back()->back()->back());
  transition->end = getEnd(*after->front()->front()->front());
  return true;
}

std::vector<Ramp> PlaceRamps(const krMultiLayerRotConfSpace::Layers& layers) {
  std::vector<Ramp> ramps(layers.size());
  std::optional<Point> start, end;  // of the first way, and of the last one
  // Two chains in one loop: starts are handed on from the first layer to the last, ends from the
  // last to the first. Of three layers, the first pass sets the start of layer 0 and the end of
  // layer 2. Layers without a rail are skipped and don't break the chains.
  for (size_t i = 0; i < layers.size(); ++i) {
    if (const auto& rail = layers[i]->helixRail) {
      start = start ? GetNearest(*rail, *start) : rail->GetStartPoint();
      ramps[i].start = *start;
    }
    const size_t k = layers.size() - 1 - i;
    if (const auto& rail = layers[k]->helixRail) {
      end = end ? GetNearest(*rail, *end) : rail->GetEndPoint();
      ramps[k].end = *end;
    }
  }
  return ramps;
}

std::shared_ptr<krBlade> CreateHelicalTransition(krImpellerLayer& from, krImpellerLayer& to,
                                                 const Transition& transition) {
  if (!from.helixRail || !to.helixRail) return nullptr;
  const auto &first = transition.start, &last = transition.end;
  PolyLine start = *from.helixRail, end = *to.helixRail;
  // At a seam only one half of the ways is left, from there or up to there.
  if (from.hasHelixSeam) {
    start = SplitAt(start, first.point).second;
    end = SplitAt(end, first.point).second;
  } else if (to.hasHelixSeam) {
    start = SplitAt(start, last.point).first;
    end = SplitAt(end, last.point).first;
  }
  // The rail may end elsewhere, but the way has to arrive exactly at the second layer's first
  // position.
  if (end.GetPoints().empty() || end.GetPoints().back() != last.point) end.AddPoint(last.point);
  const krSliceType type = FindLongestCut(from).slice->GetType();
  const auto blade = MakeBladeAlongCurve(LeadOver(start, end, transition.ramp), type);
  krCut& cut = *blade->front()->front();
  // Heights are measured after this move, since the shares below are taken from them.
  cut.front()->SetSphereCenter(first.point);
  cut.SetHeights();
  for (const auto& position : cut) {
    // A cut without length gets the middle between both blade positions instead of a division by
    // zero.
    const double share = cut.GetLength() > 0 ? position->GetHeight() / cut.GetLength() : 0.5;
    position->SetBladePosition(
        krToolPositionCreator::InterpolateBladePosition(first.bladePosition, last.bladePosition, share));
  }
  return blade;
}

bool SpreadTurnsOfTransition(krImpellerLayer& from, krImpellerLayer& between, krImpellerLayer& to) {
  if (!to.tilter) return false;
  krBlade path;
  krSlice whole;
  krCut& cut = *whole.emplace_back(std::make_shared<krCut>());
  for (krImpellerLayer* layer : {&from, &between, &to}) {
    const auto blade = FindLongestBlade(*layer);
    if (!blade) return false;
    // Copies pointers, not positions: what is tilted through this path changes in the layers
    // themselves.
    path.insert(path.end(), blade->begin(), blade->end());
    for (const auto& slice : *blade) {
      for (const auto& piece : *slice) cut.insert(cut.end(), piece->begin(), piece->end());
    }
  }
  // Up to here nothing has been changed, so the layers stay as they were.
  if (!HasSharpTurn(to.tilter->GetShortWay(), cut, false)) return false;
  // Seen by itself, each part sets out in another direction than the one before comes from.
  (*to.cutDirection)(whole, cut);
  SpreadTurnsBetweenCuts(*to.tilter, path, kSharpTurn, true);
  return true;
}

}  // namespace RotConfSpace
