#include "toolpathstrategies/multiblade/rails/krroughingtiltlineorientationfinder.h"

#include <algorithm>
#include <iterator>

#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/rails/krallrails.h"

namespace RotConfSpace {
namespace {

using Point = krToolPosition::Point;

bool IsNone(const Point& direction) {
  return direction.SquaredLength() < 1e-12;
}

void Turn(krToolPosition& position, const Point& direction) {
  position.SetToolDir(IsNone(direction) ? position.GetHubDir() : direction.Normalized());
  krToolPositionCreator::UpdateToolDirReverse(position);
}

}  // namespace

const krBlade* krRoughingTiltLineOrientationFinder::FindBlade(const krRoughingArea::FreeArea& free,
                                                              bool isLeftWall) const {
  const auto blade = std::find_if(blades_.begin(), blades_.end(), [&](const auto& candidate) {
    return candidate->areas.count({free.id, isLeftWall}) > 0;
  });
  return blade == blades_.end() ? nullptr : blade->get();
}

Point krRoughingTiltLineOrientationFinder::GetRailDirection(const Point& point,
                                                            const krRoughingArea::FreeArea& free, double t,
                                                            bool isLeftWall) const {
  const krBlade* blade = FindBlade(free, isLeftWall);
  // The wall at the left is the right side of its blade.
  return blade ? GetGivenDirection(*blade, isLeftWall ? krFlank::Right : krFlank::Left, point, t) : Point();
}

// Of channels side by side in one free area, only the outermost ones reach the blades.
double krRoughingTiltLineOrientationFinder::GetShareOfRightBlade(const krRoughingArea::FreeArea& free,
                                                                 bool isLeftWall) {
  return static_cast<double>(free.splitIndex + (isLeftWall ? 0 : 1)) / free.splitCount;
}

bool krRoughingTiltLineOrientationFinder::LeanAlike(const krRoughingArea::FreeArea& a,
                                                    const krRoughingArea::FreeArea& b,
                                                    bool isLeftWall) const {
  const double share = GetShareOfRightBlade(a, isLeftWall);
  return share == GetShareOfRightBlade(b, isLeftWall) &&
         (share == 1 || FindBlade(a, true) == FindBlade(b, true)) &&
         (share == 0 || FindBlade(a, false) == FindBlade(b, false));
}

Point krRoughingTiltLineOrientationFinder::GetSegmentDirection(const Point& point, const krRoughingArea& area,
                                                               Segment segment, double t,
                                                               bool isLeftWall) const {
  const krRoughingArea::FreeArea& free = segment->second;
  const double share = GetShareOfRightBlade(free, isLeftWall);
  Point direction;
  if (share < 1) direction = direction + GetRailDirection(point, free, t, true) * (1 - share);
  if (share > 0) direction = direction + GetRailDirection(point, free, t, false) * share;

  if (segment == area.freeAreas.begin() || !(t - free.startT < fadeLength_)) return direction;
  const auto previous = std::prev(segment);
  if (LeanAlike(previous->second, free, isLeftWall)) return direction;
  const Point before = GetSegmentDirection(point, area, previous, previous->second.endT, isLeftWall);
  if (IsNone(before)) return direction;
  const double weight = std::min(1.0, 1 - (t - free.startT) / fadeLength_);
  return before * weight + direction * (1 - weight);
}

Point krRoughingTiltLineOrientationFinder::GetTiltLineDirection(const krToolPosition& position,
                                                                const krRoughingArea& area,
                                                                bool isLeftWall) const {
  if (area.freeAreas.empty()) return {};
  auto segment = area.freeAreas.upper_bound(position.GetT());
  if (segment != area.freeAreas.begin()) --segment;
  return GetSegmentDirection(position.GetSphereCenter(), area, segment, position.GetT(), isLeftWall);
}

void krRoughingTiltLineOrientationFinder::OrientPair(const krRoughingArea& area, krToolPosition& first,
                                                     krToolPosition& last) const {
  Turn(first, GetTiltLineDirection(first, area, true));
  Turn(last, GetTiltLineDirection(last, area, false));
}

void krRoughingTiltLineOrientationFinder::ProcessRow(double t, Row& row) {
  std::vector<krSliceIterator*> present;
  for (krSliceIterator& slice : row) {
    if (slice.IsAt(t)) present.push_back(&slice);
  }
  if (present.empty()) return;
  const krSliceIterator &first = *present.front(), &last = *present.back();
  const Point atFirst = GetTiltLineDirection(first.GetPosition(), *currentArea_, true);
  const Point atLast = GetTiltLineDirection(last.GetPosition(), *currentArea_, false);
  const double width = last.GetPlace() - first.GetPlace();
  for (const krSliceIterator* slice : present) {
    Point direction;
    if (slice == &first) {
      direction = atFirst;
    } else if (slice == &last) {
      direction = atLast;
    } else if (!IsNone(atFirst) && !IsNone(atLast)) {
      const double share = (slice->GetPlace() - first.GetPlace()) / width;
      direction = atFirst * (1 - share) + atLast * share;
    }
    Turn(slice->GetPosition(), direction);
  }
}

}  // namespace RotConfSpace
