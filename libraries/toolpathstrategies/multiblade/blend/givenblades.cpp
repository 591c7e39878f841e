/*
 * Makes blades with a single cut out of curves, either from one curve alone or from the longest
 * cuts of two layers. The blend takes two steps: the ball centres are morphed as a polyline, then
 * each new position reads both source cuts at its own share of length to learn its blade position.
 * Both source cuts get their heights set on the way, so the call changes them.
 */
#include "toolpathstrategies/multiblade/blend/givenblades.h"

#include <algorithm>

#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/blend/morphpolylines.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

namespace {

// The blade position after a share of the cut's length.
class BladePositions {
 public:
  explicit BladePositions(krCut& cut) : cut_(cut), cursor_(cut.begin()) { cut.SetHeights(); }

  // Shares must not fall from call to call.
  double Get(double share) {
    const double height = share * cut_.GetLength();
    // The search goes on from where the last call stopped, so a walk along the cut needn't begin
    // anew for each position.
    cursor_ = cut_.AdvanceToHeight(cursor_, height);
    const auto next = std::next(cursor_);
    const krToolPosition& before = **cursor_;
    if (next == cut_.end()) return before.GetBladePosition();
    const double way = (*next)->GetHeight() - before.GetHeight();
    // At height 5 between positions at 4 and 6 the share is 0.5. Two positions at the same height
    // would divide by zero, so the earlier one counts.
    return krToolPositionCreator::InterpolateBladePosition(
        before.GetBladePosition(), (*next)->GetBladePosition(),
        way > 0 ? std::clamp((height - before.GetHeight()) / way, 0.0, 1.0) : 0);
  }

 private:
  krCut& cut_;
  krCut::iterator cursor_;
};

}  // namespace

std::shared_ptr<krBlade> MakeBladeAlongCurve(const cadcam::kr3dPolyLine<double>& curve, krSliceType type) {
  const auto cut = std::make_shared<krCut>();
  for (const krToolPosition::Point& point : curve.GetPoints()) {
    cut->push_back(std::make_shared<krToolPosition>());
    cut->back()->SetSphereCenter(point);
  }
  cut->SetClosed(cut->size() > 2 && cut->front()->GetSphereCenter() == cut->back()->GetSphereCenter());
  const auto slice = std::make_shared<krSlice>();
  slice->SetType(type);
  slice->push_back(cut);
  const auto blade = std::make_shared<krBlade>();
  blade->push_back(slice);
  return blade;
}

std::shared_ptr<krBlade> MorphLongestCuts(const krLongestCut& a, const krLongestCut& b, double share) {
  if (!a.cut || !b.cut) throw misc::krException(0, L"There is no cut between impeller layers without cuts");
  const auto blade = MakeBladeAlongCurve(MorphPolylines(GetLongestCutCurve(a), GetLongestCutCurve(b), share),
                                         a.slice->GetType());
  krCut& cut = *blade->front()->front();
  // Layers that only look for their cuts don't mark them.
  cut.SetClosed(a.cut->IsClosed() || a.cut->front()->GetSphereCenter() == a.cut->back()->GetSphereCenter());
  // Heights and length are read below, so they have to be set once all centres are in place.
  cut.SetHeights();
  BladePositions onA(*a.cut), onB(*b.cut);
  for (const auto& position : cut) {
    const double along = cut.GetLength() > 0 ? position->GetHeight() / cut.GetLength() : 0;
    position->SetBladePosition(
        krToolPositionCreator::InterpolateBladePosition(onA.Get(along), onB.Get(along), share));
  }
  const auto between = [&](krToolPosition::Point krBlade::* point) {
    blade.get()->*point = a.blade.get()->*point * (1 - share) + b.blade.get()->*point * share;
  };
  // Flags can't be mixed, so they come from a, even at a share of 1.
  blade->isLeftOutside = a.blade->isLeftOutside;
  blade->isRightOutside = a.blade->isRightOutside;
  between(&krBlade::startReference);
  between(&krBlade::middleReference);
  between(&krBlade::endReference);
  return blade;
}

}  // namespace RotConfSpace
