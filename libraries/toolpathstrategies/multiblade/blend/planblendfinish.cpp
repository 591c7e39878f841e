#include "toolpathstrategies/multiblade/blend/planblendfinish.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <map>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "params/krimpellerblendfinishparams.h"
#include "toolpathstrategies/multiblade/blend/krstepovertable.h"

namespace RotConfSpace {

namespace {

using Params = krImpellerBlendFinishParams;
using Range = Params::RangeDeterminationMode;
using Sequencing = Params::SequencingMode;
using Spreading = Params::SpreadingDeterminationMode;
using Curves = krBlendFinishInput::Curves;

constexpr double kNoLimit = 1e308;
constexpr int kManyCuts = 9999;
const double kHalfSquareRoot = std::sqrt(0.5);

// Of a ball over the hub that touches the middle of a fillet. The fillet is larger by the given radius.
double GetHeightInMiddle(double larger) {
  return (1 - kHalfSquareRoot) * larger;
}

krStepoverTable::Cut GetBladeCut(const Curves& curves) {
  return {curves.centers, curves.bladeContacts, curves.hubContacts};
}
krStepoverTable::Cut GetHubCut(const Curves& curves) {
  return {curves.centers, curves.hubContacts};
}

// The ways of a ball's centre and of the places where it touches the surface that is cut, and the other one.
struct Lines {
  const cadcam::kr3dDistCalcPolyLineOpt &centers, &line, &otherLine;
};

// How far a cut's contacts lie beyond the line where the reference tool touched the same surface, as seen
// from its line on the other surface: where they do so least, negative before the line. The balls' centres
// tell which places belong together: the line on the other side of a thin blade may be nearer.
double GetWayBeyond(const cadcam::kr3dPolyLine<double>& contacts, const cadcam::kr3dPolyLine<double>& centers,
                    const Lines& reference, double tolerance) {
  const cadcam::kr3dDistCalcPolyLineOpt toCenters(centers);
  double least = kNoLimit;
  for (const auto& point : contacts.GetPoints()) {
    const auto center = reference.centers.Calculate(toCenters.Calculate(point).closest).closest;
    const auto contact = reference.line.Calculate(center).closest;
    const auto other = reference.otherLine.Calculate(center).closest;
    // Lines have gaps where the tool touched nothing of their surface.
    const double radius = cadcam::Distance(center, contact), otherRadius = cadcam::Distance(center, other);
    if (std::max(radius, otherRadius) > 1.5 * std::min(radius, otherRadius)) continue;
    const bool isBefore = cadcam::Distance(point, other) < cadcam::Distance(contact, other) - tolerance;
    least = std::min(least, cadcam::Distance(point, contact) * (isBefore ? -1 : 1));
  }
  return least;
}

struct Side {
  int count;
  double overlap;
  Range range;
  Spreading spreading;
  double maxOffset;
  // Cuts end at the first of these: a way over the surface from the corner, and an offset.
  double length = kNoLimit, limit = kNoLimit;
  krStepoverTable table = {};
  // Where layers pass the reference tool's line, which may lie higher than in the corner.
  std::optional<double> line = {};
  double rise = 0;
  struct {
    double offset = 0, wayBeyondLine = -kNoLimit;
  } lastLayer = {};

  void CopyRange(const Side& other) {
    count = other.count;
    overlap = other.overlap;
    range = other.range;
    spreading = other.spreading;
  }
  // Steps are as wide as so many of them allow, instead of a stepover.
  bool IsSpread() const { return range != Range::RdmCutCount && spreading == Spreading::SdmCutCount; }
  // Between cuts; the first one may be nearer to the corner by a share of it.
  double GetStep(double stepover, double nearer) const {
    if (!IsSpread()) return stepover;
    return count == 0 ? kManyCuts : length / (count - nearer);
  }
  void FindLine(double offset, double wayBeyond) {
    const double before = lastLayer.wayBeyondLine;
    if (wayBeyond >= 0) line = rise + std::lerp(lastLayer.offset, offset, before / (before - wayBeyond));
    lastLayer = {offset, wayBeyond};
  }
  // Ways over finer steps are longer, so this is done again when layers were added.
  void EndBeyondLine() {
    if (line) length = table.GetDistanceAtParameter(*line) + overlap;
  }
  // Way and offset then tell the same place: surfaces may end before the reference tool's line.
  void EndAtFirst() {
    if (range == Range::RdmCutCount) return;
    limit = std::min(limit, table.GetParameterAtDistance(length));
    length = std::min(length, table.GetDistanceAtParameter(limit));
  }
  // Of the cut with this number, counted from the corner, beyond the last one.
  double GetPlace(int number, double last, double firstStep, double step) const {
    if (IsSpread()) return table.GetParameterAtDistance(firstStep + (number - 1) * step);
    return table.GetParameterBeyond(last, number == 1 ? firstStep : step);
  }
};

class Planner {
 public:
  Planner(const Params& params, const krBlendFinishInput& input) : params_(params), input_(input) {
    blade_ = {params.GetBladeCutCount(), params.GetBladeOverlap(), params.GetBladeRangeDeterminationMode(),
              params.GetBladeSpreadingDeterminationMode(), params.GetBladeMaxOffset()};
    hub_ = {params.GetHubCutCount(), params.GetHubOverlap(), params.GetHubRangeDeterminationMode(),
            params.GetHubSpreadingDeterminationMode(), params.GetHubMaxOffset()};
    hasLargeFillet_ = input.filletRadius > input.toolRadius + 1e-12;
    fillet_ = hasLargeFillet_ ? input.filletRadius - input.toolRadius : 0;
    if (!hasLargeFillet_) return;
    // From the fillet's middle over its arc.
    hub_.table.Append(0, {}, {});
    hub_.table.Append(GetArc(), {GetArc(), input.filletRadius * mathdef::kPi / 4}, {});
  }

  std::vector<krBlendCut> Plan() {
    SetRanges();
    if (!SetReferenceCurves()) return {};
    FillBladeTable();
    FillHubTable();
    ResolveRanges();
    AddBladeCuts();
    AddHubCuts();
    return GetSequence();
  }

 private:
  void SetRanges();
  bool SetReferenceCurves();
  void Refine(Side& side, const krStepoverTable::GetCut& getCut);
  void EndBefore(double beyond, Side& side, const krStepoverTable::GetCut& getCut) const;
  void FillBladeTable();
  void FillHubTable();
  void ResolveRanges();
  void AddBladeCuts();
  void AddHubCuts();
  krBlendCut GetCutOnHub(double place) const;
  std::vector<krBlendCut> GetSequence() const;

  // Where the ball hardly fits into the fillet it has to go there all round, as in a corner.
  bool IsCorner() const { return 2 * hub_.table.GetDistanceAtParameter(GetArc()) < stepover_; }
  // Each layer is made once: those of both sides begin with the same one.
  const Curves& GetCurves(double offset) {
    const auto [entry, isNew] = curves_.try_emplace(offset);
    if (isNew) entry->second = input_.getCurves(offset);
    return entry->second;
  }
  // The ball's way from the middle of a large fillet to its end on the hub.
  double GetArc() const { return fillet_ * mathdef::kPi / 4; }
  // Over the hub, places are offsets. In large fillets they are the centre's way from the middle, over the
  // arc and straight on, where the blade stands upright.
  double GetPlaceOnHub(double offset) const {
    const double r = input_.toolRadius;
    return hasLargeFillet_ ? GetArc() + std::sqrt((offset + r) * (offset + r) - r * r) : offset;
  }
  // The first cut up the blade: in the corner, or where the ball touches the fillet's middle.
  double GetFirstOffset() const { return GetHeightInMiddle(fillet_); }
  bool IsSpreadOverRange() const {
    return std::ranges::none_of(std::array{&blade_, &hub_}, [](const Side* side) {
      return side->range == Range::RdmCutCount || side->spreading == Spreading::SdmStepover;
    });
  }

  const Params& params_;
  const krBlendFinishInput& input_;
  Side blade_, hub_;
  bool hasLargeFillet_;
  double fillet_;  // by how much the fillet is larger than the ball
  double stepover_ = 0;
  // Between the layers by which cuts are spread. Contacts jump from facet to facet: over finer layers that
  // would add up to much longer ways.
  double spacing_ = 0;
  // A helix goes all round in the corner, and has half the way of others there to go over to the next cuts.
  // Where it has gone over already, these are half a step farther away.
  double nearer_ = 0;
  // Of the reference tool: its centre, and where it touches hub and blade.
  cadcam::kr3dDistCalcPolyLineOpt centers_, lineOnHub_, lineOnBlade_;
  std::map<double, Curves> curves_;
  std::deque<krBlendCut> cuts_;  // from the top of the blade to the hub
};

void Planner::SetRanges() {
  for (Side* side : {&blade_, &hub_}) {
    if (side->range != Range::RdmCutCount && side->spreading != Spreading::SdmCutCount)
      side->count = kManyCuts;
  }
  // The other side's largest offset follows the side that takes over the range.
  const bool isHubLikeBlade = hub_.range == Range::RdmSameAsOtherSide;
  if (blade_.range == Range::RdmSameAsOtherSide) {
    blade_.CopyRange(hub_);
    hub_.maxOffset = blade_.maxOffset;
  }
  if (isHubLikeBlade) {
    hub_.CopyRange(blade_);
    blade_.maxOffset = hub_.maxOffset;
  }
  stepover_ = IsSpreadOverRange() ? input_.toolRadius : params_.GetStepover();
  if (!(stepover_ > 0 && std::isfinite(stepover_)))
    throw misc::krException(0, L"The stepover of a blend finish must be above 0");
  constexpr double kLeastSpacing = 0.25;  // of the ball's radius
  spacing_ = std::max(stepover_, kLeastSpacing * input_.toolRadius);
  for (Side* side : {&blade_, &hub_}) {
    if (side->range == Range::RdmSameAsOtherSide) side->range = Range::RdmCutCount;  // neither has its own
    if (side->range == Range::RdmCutCount) side->length = side->count * stepover_;
    if (side->range == Range::RdmMaxOffset) side->limit = side->maxOffset;
  }
  if (hub_.range == Range::RdmMaxOffset) hub_.limit = GetPlaceOnHub(hub_.limit);
  if (input_.isHelical && IsCorner()) nearer_ = 1.0 / 3;
}

// False when the reference tool left nothing to cut.
bool Planner::SetReferenceCurves() {
  const bool isForBlade = blade_.range == Range::RdmReferenceTool;
  const bool isForHub = hub_.range == Range::RdmReferenceTool;
  if (!isForBlade && !isForHub) return true;
  if (input_.hasCutFillet) {
    if (isForBlade && isForHub) return false;
    (isForBlade ? blade_ : hub_).count = 0;
  }
  const Curves reference = input_.getReferenceCurves();
  if (reference.hubContacts.GetPoints().empty() || reference.bladeContacts.GetPoints().empty())
    throw misc::krException(0, L"The reference tool of the blend finish does not reach blade and hub");
  centers_ = cadcam::kr3dDistCalcPolyLineOpt(reference.centers);
  lineOnHub_ = cadcam::kr3dDistCalcPolyLineOpt(reference.hubContacts);
  lineOnBlade_ = cadcam::kr3dDistCalcPolyLineOpt(reference.bladeContacts);
  if (isForBlade) blade_.rise = input_.getReferenceRise();
  return true;
}

void Planner::Refine(Side& side, const krStepoverTable::GetCut& getCut) {
  side.table.Refine(0.6 * spacing_, 0.1 * spacing_, getCut);
  side.EndBeyondLine();
}

// The surface ends before this layer: the last cut lies a stepover from there at most.
void Planner::EndBefore(double beyond, Side& side, const krStepoverTable::GetCut& getCut) const {
  for (double place = side.table.GetLastOffset() + stepover_; place < beyond - stepover_ / 2;
       place += stepover_) {
    const krStepoverTable::Cut cut = getCut(place);
    if (cut.contacts.GetPoints().empty()) break;
    side.table.Add(place, cut);
  }
  side.limit = std::min(side.limit, side.table.GetLastOffset());
}

// Layers go up the blade until they pass what ends the side, or its top.
void Planner::FillBladeTable() {
  const auto getCut = [&](double offset) { return GetBladeCut(GetCurves(offset)); };
  for (int i = 0;; ++i) {
    const double offset = i * spacing_ + GetFirstOffset();
    const bool isAbove = offset > 10 * input_.impellerSize;
    const Curves& curves = isAbove ? Curves() : GetCurves(offset);
    if (curves.bladeContacts.GetPoints().empty()) {
      if (!isAbove && blade_.table.GetSize() == 0) continue;
      EndBefore(offset, blade_, getCut);
      break;
    }
    blade_.table.Add(offset, GetBladeCut(curves));
    if (blade_.range == Range::RdmReferenceTool && !blade_.line) {
      const Lines reference{centers_, lineOnBlade_, lineOnHub_};
      blade_.FindLine(offset,
                      GetWayBeyond(curves.bladeContacts, curves.centers, reference, input_.cutTolerance));
    }
    blade_.EndBeyondLine();
    if (!(blade_.table.GetLength() <= blade_.length && offset <= blade_.limit)) break;
  }
  Refine(blade_, getCut);
}

// Beside large fillets layers begin a ball radius beyond their end. A blade that leans over the hub soon
// keeps the ball farther away than the fillet's foot does: there a little more offset leads far.
void Planner::FillHubTable() {
  const double r = input_.toolRadius, first = hasLargeFillet_ ? GetArc() + r : 0;
  const auto getCurves = [&](double place) -> const Curves& { return GetCurves(GetCutOnHub(place).offset); };
  const auto getCut = [&](double place) { return GetHubCut(getCurves(place)); };
  if (hasLargeFillet_) hub_.table.Append(first, {r, r}, getCut(first));
  for (int i = 0;; ++i) {
    const double place = first + i * spacing_;
    const bool isBeyond = place > 10 * input_.impellerSize;
    const Curves& curves = isBeyond ? Curves() : getCurves(place);
    if (curves.hubContacts.GetPoints().empty()) {
      EndBefore(place, hub_, getCut);
      break;
    }
    hub_.table.Add(place, GetHubCut(curves));
    if (hub_.range == Range::RdmReferenceTool && !hub_.line) {
      const Lines reference{centers_, lineOnHub_, lineOnBlade_};
      const double way = GetWayBeyond(curves.hubContacts, curves.centers, reference, input_.cutTolerance);
      // Nearer to the fillet's end, places are ways over the hub.
      if (hasLargeFillet_ && i == 0 && way >= 0) {
        hub_.line = place - std::min(way, r);
      } else {
        hub_.FindLine(place, way);
      }
    }
    hub_.EndBeyondLine();
    if (!(hub_.table.GetLength() <= hub_.length && place <= hub_.limit)) break;
  }
  Refine(hub_, getCut);
}

void Planner::ResolveRanges() {
  if (blade_.count != 0) blade_.EndAtFirst();
  hub_.EndAtFirst();
}

void Planner::AddBladeCuts() {
  const double step = blade_.GetStep(stepover_, nearer_) + input_.cutTolerance;
  double last = GetFirstOffset();
  if (last > blade_.limit) return;
  cuts_.push_front({.offset = last, .isInCorner = IsCorner()});
  for (int i = 1; i <= blade_.count; ++i) {
    const double offset = blade_.GetPlace(i, last, (1 - nearer_) * step, step);
    if (offset > blade_.limit || !(offset > last)) break;
    cuts_.push_front({offset});
    last = offset;
  }
}

void Planner::AddHubCuts() {
  const double step = hub_.GetStep(stepover_, nearer_);
  double last = 0;
  for (int i = 1; i <= hub_.count; ++i) {
    const double place = hub_.GetPlace(i, last, (1 - nearer_) * step - input_.cutTolerance, step);
    const krBlendCut cut = GetCutOnHub(place);
    if ((!cut.filletShare && place > hub_.limit) || !(place > last)) break;
    cuts_.push_back(cut);
    last = place;
  }
}

krBlendCut Planner::GetCutOnHub(double place) const {
  if (!hasLargeFillet_) return {-place};
  const double r = input_.toolRadius, beyond = place - GetArc();
  if (beyond >= r) return {r - std::hypot(beyond, r)};
  double left = r - beyond, offset = r - std::hypot(beyond, r);
  if (beyond < 0) {
    left = r + std::sin(-beyond / fillet_) * fillet_;
    offset = (1 - std::cos(beyond / fillet_)) * fillet_;
  }
  return {offset, left / (kHalfSquareRoot * fillet_ + r)};
}

std::vector<krBlendCut> Planner::GetSequence() const {
  std::vector<krBlendCut> all(cuts_.begin(), cuts_.end());
  for (size_t i = 0; i < all.size(); ++i) all[i].place = static_cast<int>(i);
  const auto middle = all.begin() + all.size() / 2;
  std::vector<krBlendCut> upper(all.begin(), middle), lower(middle, all.end());
  const auto join = [](std::vector<krBlendCut> a, const std::vector<krBlendCut>& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
  };
  const auto reverse = [](std::vector<krBlendCut> cuts) {
    std::ranges::reverse(cuts);
    return cuts;
  };
  const auto alternate = [](const std::vector<krBlendCut>& first, const std::vector<krBlendCut>& second) {
    std::vector<krBlendCut> cuts;
    for (size_t i = 0; i < first.size(); ++i) {
      cuts.push_back(first[i]);
      if (i < second.size()) cuts.push_back(second[i]);
    }
    return cuts;
  };
  switch (params_.GetSequencingMode()) {
    case Sequencing::SeqInsideOut:
      return join(reverse(upper), lower);
    case Sequencing::SeqOutsideIn:
      return join(upper, reverse(lower));
    case Sequencing::SeqSteepLast:
      return reverse(all);
    case Sequencing::SeqSteepFirst:
      return all;
    case Sequencing::SeqInsideOutAlt:
      return alternate(lower, reverse(upper));
    case Sequencing::SeqOutsideInAlt:
      return alternate(reverse(lower), upper);
  }
  return {};
}

}  // namespace

double GetRidge(const krImpellerBlendFinishParams& params, double toolRadius) {
  const double stepover = params.GetStepover() > 0 ? std::min(params.GetStepover(), toolRadius) : toolRadius;
  return toolRadius - std::sqrt(toolRadius * toolRadius - stepover * stepover / 4);
}

// From the corner up to the middle of a fillet the ball moves in over its arc. Where the fillet is narrower
// it comes to the blade sooner, and then only goes up.
double FindNarrowestFillet(const krImpellerBlendFinishParams& params, const krBlendFinishInput& input,
                           const Curves& inCorner) {
  const double r = input.toolRadius, height = GetHeightInMiddle(input.filletRadius - r);
  // Facets let even fillets seem a little uneven.
  const double allowed = std::max(GetRidge(params, r), 0.2 * height);
  if (!(height > allowed)) return input.filletRadius;
  const Curves inMiddle = input.getCurves(height);
  if (inCorner.centers.GetPoints().empty() || inMiddle.centers.GetPoints().empty()) return input.filletRadius;
  const cadcam::kr3dDistCalcPolyLineOpt corner(inCorner.centers), hub(inMiddle.hubContacts);
  // In the corner the ball keeps half a tolerance off the fillet's foot, which holds it so far outside.
  const double outside = std::sqrt(r * input.cutTolerance);
  double narrowest = input.filletRadius;
  for (const auto& center : inMiddle.centers.GetPoints()) {
    const auto up = (center - hub.Calculate(center).closest).Normalized();
    const auto way = center - corner.Calculate(center).closest;
    const double in = (way - up * way.Dot(up)).Length() - outside;
    // Both are known of a circle that begins level.
    narrowest = std::min(narrowest, in > height ? r + (in * in + height * height) / (2 * height) : r);
  }
  if (height - GetHeightInMiddle(narrowest - r) <= allowed) return input.filletRadius;
  // Elsewhere it is still larger than the ball.
  return std::min(input.filletRadius, std::max(narrowest, r + input.cutTolerance));
}

std::vector<krBlendCut> PlanBlendFinish(const krImpellerBlendFinishParams& params,
                                        const krBlendFinishInput& input) {
  return Planner(params, input).Plan();
}

}  // namespace RotConfSpace
