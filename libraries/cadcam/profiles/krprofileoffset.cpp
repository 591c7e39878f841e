/*
 * Offsets half-profiles of turned bodies, whose axis is x = 0. A profile is completed to a closed
 * cross-section by lines to the axis and a mirrored copy, the contour offsetter moves the whole
 * outline, and a cut along the axis takes the right half back. Offsetting the whole section keeps
 * the axis from being treated as a wall. For a side alone, the section is first extended downwards
 * and the extension cut off afterwards. The search for the largest shrink repeats this with trial
 * distances.
 */
#include "cadcam/profiles/krprofileoffset.h"

#include <algorithm>
#include <cmath>

#include "cadcam/contours/splitbyline.h"
#include "cadcam/contours/transformcontour.h"
#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/offset/kr2dcontouroffsetter.h"
#include "misc/krcadcamexception.h"

namespace cadcam::krToolOffsetter {
namespace {

using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;

// Equal ends add nothing. This happens with a depth of 0, or when the profile already touches the
// axis.
void AddLine(Profile& profile, const Point& start, const Point& end) {
  if (start != end) profile.AddGeometry(misc::MakeAutoPointer<Line>(start, end));
}

// The whole cross-section, counter-clockwise. The body reaches so far below its profile.
Profile MakeSection(const Profile& profile, double depth) {
  // The right side runs from the axis along the bottom, up the profile and back to the axis.
  // Mirroring turns its direction round, so the copy is reversed to continue from the top down to
  // the beginning.
  const Point start = profile.GetStartPoint(), end = profile.GetEndPoint(), bottom(start.x, start.y - depth);
  Profile right;
  AddLine(right, {0, bottom.y}, bottom);
  AddLine(right, bottom, start);
  right.AppendContour(profile);
  AddLine(right, end, {0, end.y});
  krMatrix<double, 3, 3> mirror;
  mirror(0, 0) = -1;
  Profile left = TransformContour(right, mirror);
  left.Reverse();
  right.AppendContour(left);
  return right;
}

// What of the curve lies to the right of the cutting line.
void CutByLine(Profile& profile, const Line& cut) {
  // Both sides are collected, but the left one is dropped. Elements other than lines and arcs
  // vanish in the cut.
  kr2dPieces left, right;
  for (const auto& element : std::as_const(profile).GetElements()) {
    VisitWith(*element,
              krOverloaded{[&](const Line& line) { SplitLineByLine(line, cut, left, right); },
                           [&](const kr2dArc<double>& arc) { SplitArcByLine(arc, cut, left, right); },
                           [](const auto&) {}});
  }
  profile.GetElements() = right;
}

// Begins behind the gap that a cut has left.
void RotateToGap(Profile& profile) {
  auto& elements = profile.GetElements();
  // For the first element the one before it is the last, so a gap at the seam counts as well. If
  // there is no gap, the order stays.
  const auto followsGap = [&](size_t i) {
    const auto& before = *elements[i == 0 ? elements.size() - 1 : i - 1];
    return Distance(before.GetEndPoint(), elements[i]->GetStartPoint()) > 1e-6;
  };
  for (size_t i = 0; i < elements.size(); ++i) {
    if (!followsGap(i)) continue;
    std::rotate(elements.begin(), elements.begin() + i, elements.end());
    return;
  }
}

// The half of a whole cross-section, from its lowest point on the axis to its highest one.
Profile TakeHalf(const Profile& section) {
  Profile result = section;
  const auto box = result.GetBoundingBox();
  // The line points upwards, so its right side is the half with positive x. It reaches 1 beyond
  // the box at both ends.
  CutByLine(result, {{0, box.min.y - 1}, {0, box.max.y + 1}});
  RotateToGap(result);
  return result;
}

Profile Offset(const Profile& profile, double distance, double depth) {
  const auto sections = kr2dContourOffsetter::Offset({MakeSection(profile, depth)}, distance);
  // An empty profile tells the callers that the section vanished or fell apart.
  return sections.size() == 1 ? TakeHalf(sections.front()) : Profile();
}

}  // namespace

Profile OffsetBody(const Profile& profile, double distance) {
  return Offset(profile, distance, 0);
}

Profile ShrinkPart(const Profile& profile, double distance) {
  if (profile.GetElements().empty() || std::abs(distance) <= 1e-12) return profile;
  // A closed profile is a ring clear of its own axis lines: it is offset as it is, without
  // mirroring or halving.
  const bool isRing = profile.IsClosed();
  const auto sections = kr2dContourOffsetter::Offset({isRing ? profile : MakeSection(profile, 0)}, -distance);
  if (sections.empty()) throw krcadcamException(3425);
  if (sections.size() > 1) throw krcadcamException(3427);
  return isRing ? sections.front() : TakeHalf(sections.front());
}

Profile OffsetSide(const Profile& profile, double distance) {
  // The added depth keeps the moved bottom below the start of the profile. With a distance of -3
  // it is 7, and shrinking lifts the bottom to 4 below the start.
  Profile result = Offset(profile, distance, 2 * std::abs(distance) + 1);
  if (result.GetElements().empty()) return result;
  const double bottom = profile.GetStartPoint().y, right = result.GetBoundingBox().max.x + 1;
  // This line points to the left, so its right side is what lies above the old bottom.
  CutByLine(result, {{right, bottom}, {-1, bottom}});
  return result;
}

double GetMaxShrink(const Profile& profile, double tolerance, bool keepsTop) {
  const auto box = profile.GetBoundingBox();
  const auto isAcceptable = [&](double shrink) {
    const Profile shrunk = OffsetSide(profile, -shrink);
    const auto& elements = shrunk.GetElements();
    if (elements.empty()) return false;
    // The top may sink by the shrink itself; sinking further means that the walls have met below
    // it.
    if (keepsTop && shrunk.GetBoundingBox().max.y < box.max.y - shrink - 1e-6) return false;
    // Starts are tested but not ends, because the last element is meant to end on the axis.
    return std::all_of(elements.begin(), elements.end(),
                       [&](const auto& element) { return element->GetStartPoint().x >= 0.97 * tolerance; });
  };
  // A body can't shrink by more than its radius or height, so the smaller one bounds the search.
  double low = 0, high = std::min(box.max.x, box.GetSizeY());
  if (isAcceptable(high)) return high;
  // low is 0 or an accepted value, and high is a rejected one. From 8 with a tolerance of 1,
  // accepting 4, rejecting 6 and accepting 5 ends the search with 5.
  while (high - low > tolerance) {
    const double middle = (low + high) / 2;
    // With a tolerance below the spacing of doubles, the loop would otherwise not end.
    if (middle <= low || middle >= high) break;  // there is no number between them
    (isAcceptable(middle) ? low : high) = middle;
  }
  return low;
}

}  // namespace cadcam::krToolOffsetter
