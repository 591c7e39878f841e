/*
 * Finds a tool direction for each position in a channel by blending the directions given along the
 * blades at both walls. The constructor records at which angle about the part each flank lies, by
 * t. For a position, GetTiltLineDirection picks the free area at its t, GetSegmentDirection blends
 * the two walls and fades over from the area before, and GetRailDirection asks a single blade.
 * Zero stands for no direction throughout, until Turn replaces it by the hub direction.
 */
#include "toolpathstrategies/multiblade/rails/krroughingtiltlineorientationfinder.h"

#include <algorithm>
#include <iterator>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/rails/krallrails.h"

namespace RotConfSpace {
namespace {

using Point = krToolPosition::Point;

bool IsNone(const Point& direction) {
  return direction.SquaredLength() < 1e-12;
}

// Blends of unit vectors are shorter than one, so the direction is normalized here, after the
// check that there is one to normalize.
void Turn(krToolPosition& position, const Point& direction) {
  position.SetToolDir(IsNone(direction) ? position.GetHubDir() : direction.Normalized());
  krToolPositionCreator::UpdateToolDirReverse(position);
}

}  // namespace

krRoughingTiltLineOrientationFinder::krRoughingTiltLineOrientationFinder(
    const misc::krAutoPointer<krToolPositionCreator>& creator, const krBlades& blades, double fadeLength)
    : creator_(creator), blades_(blades), fadeLength_(fadeLength) {
  for (const auto& blade : blades) {
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) {
        double angle = 0;
        for (const auto& position : *cut) {
          // Keeps the angle continuous along the cut: after 179 degrees, -179 is stored as 181, so
          // interpolation between the two doesn't run backwards round the part.
          angle = mathdef::WrapToNearest(angle, position->GetAngleAroundPart(), 2 * mathdef::kPi);
          flanks_[{blade.get(), position->flank}].Insert(position->GetT(), angle);
        }
      }
    }
  }
}

const krBlade* krRoughingTiltLineOrientationFinder::FindBlade(const krRoughingArea::FreeArea& free,
                                                              bool isLeftWall) const {
  const auto blade = std::find_if(blades_.begin(), blades_.end(), [&](const auto& candidate) {
    return candidate->areas.count({free.id, isLeftWall}) > 0;
  });
  return blade == blades_.end() ? nullptr : blade->get();
}

// As the tool leans beside the wall. In a wide channel the part has turned away below it.
Point krRoughingTiltLineOrientationFinder::GetRailDirection(const krToolPosition& position,
                                                            const krRoughingArea::FreeArea& free, double t,
                                                            bool isLeftWall) const {
  const krBlade* blade = FindBlade(free, isLeftWall);
  if (!blade) return {};
  // The wall at the left is the right side of its blade.
  const krFlank flank = isLeftWall ? krFlank::Right : krFlank::Left;
  double turn = 0;
  if (const auto angles = flanks_.find({blade, flank}); angles != flanks_.end()) {
    // An entry is created only together with its first element, so front and back exist. Beyond
    // the known range of t the angle at its nearer end holds.
    const auto& known = angles->second.GetElements();
    turn = angles->second.Evaluate(std::clamp(t, known.front().parameter, known.back().parameter)) -
           position.GetAngleAroundPart();
  }
  // Works on a copy that is turned to the wall, gets its direction there and is turned back with
  // it. With the position at 10 degrees and the wall at 25, the turns are +15 and -15.
  krToolPosition beside = position;
  beside.SetReservoir({});
  creator_->TurnAboutPart(beside, turn);
  beside.SetToolDir(GetGivenDirection(*blade, flank, beside.GetSphereCenter(), t));
  creator_->TurnAboutPart(beside, -turn);
  return beside.GetToolDir();
}

// Of channels side by side in one free area, only the outermost ones reach the blades.
double krRoughingTiltLineOrientationFinder::GetShareOfRightBlade(const krRoughingArea::FreeArea& free,
                                                                 double place) {
  // Runs from 0 at the left wall to 1 at the right one: the middle of the second of two channels
  // gives (1 + 0.5) / 2 = 0.75.
  return (free.splitIndex + place) / free.splitCount;
}

bool krRoughingTiltLineOrientationFinder::LeanAlike(const krRoughingArea::FreeArea& a,
                                                    const krRoughingArea::FreeArea& b, double place) const {
  const double share = GetShareOfRightBlade(a, place);
  // A blade whose share is zero has no influence, so it may differ between the two areas.
  return share == GetShareOfRightBlade(b, place) &&
         (share == 1 || FindBlade(a, true) == FindBlade(b, true)) &&
         (share == 0 || FindBlade(a, false) == FindBlade(b, false));
}

Point krRoughingTiltLineOrientationFinder::GetSegmentDirection(const krToolPosition& position,
                                                               const krRoughingArea& area, Segment segment,
                                                               double t, double place) const {
  const krRoughingArea::FreeArea& free = segment->second;
  const double share = GetShareOfRightBlade(free, place);
  Point direction;
  if (share < 1) direction = direction + GetRailDirection(position, free, t, true) * (1 - share);
  if (share > 0) direction = direction + GetRailDirection(position, free, t, false) * share;

  // The first area has nothing to fade from. A fade length of zero also ends here, before the
  // division by it below.
  if (segment == area.freeAreas.begin() || !(t - free.startT < fadeLength_)) return direction;
  const auto previous = std::prev(segment);
  if (LeanAlike(previous->second, free, place)) return direction;
  // Taken at the end of the previous area, where that one may still be fading itself, so the
  // direction stays continuous over several short areas. Each call goes back by one area, which
  // ends the recursion at the first.
  const Point before = GetSegmentDirection(position, area, previous, previous->second.endT, place);
  if (IsNone(before)) return direction;
  // At the start of the area the previous direction counts fully; 4 into a fade of 10 it still has
  // 0.6.
  const double weight = std::min(1.0, 1 - (t - free.startT) / fadeLength_);
  return before * weight + direction * (1 - weight);
}

Point krRoughingTiltLineOrientationFinder::GetTiltLineDirection(const krToolPosition& position,
                                                                const krRoughingArea& area,
                                                                double place) const {
  if (area.freeAreas.empty()) return {};
  // The last area whose key isn't above t. A t before all of them takes the first one.
  auto segment = area.freeAreas.upper_bound(position.GetT());
  if (segment != area.freeAreas.begin()) --segment;
  return GetSegmentDirection(position, area, segment, position.GetT(), place);
}

void krRoughingTiltLineOrientationFinder::OrientPair(const krRoughingArea& area, krToolPosition& first,
                                                     krToolPosition& last) const {
  // Places 0 and 1 are the walls themselves, so in an undivided area each position follows just
  // the blade on its own side.
  Turn(first, GetTiltLineDirection(first, area, 0));
  Turn(last, GetTiltLineDirection(last, area, 1));
}

void krRoughingTiltLineOrientationFinder::ProcessRow(double t, Row& row) {
  for (const krSliceIterator& slice : row) {
    if (!slice.IsAt(t)) continue;
    krToolPosition& position = slice.GetPosition();
    Turn(position, GetTiltLineDirection(position, *currentArea_, slice.GetPlace()));
  }
}

}  // namespace RotConfSpace
