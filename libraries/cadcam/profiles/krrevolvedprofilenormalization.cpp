/*
 * Brings a half-profile into its tidy form in a fixed order: items are made to meet, short and
 * collinear ones are merged, negative radii are cut off, the direction is set, and the ends are
 * led to the axis or the ring is turned to its start. Later steps compare points exactly and rely
 * on the earlier ones for that. Where items fall into separate pieces, Recompose hands these to
 * the composition, which normalizes in its turn. A guard with counters for each thread keeps that
 * mutual recursion finite. Normalize adds tests for self-intersection before and after.
 */
#include "cadcam/profiles/krrevolvedprofilenormalization.h"

#include <algorithm>
#include <optional>

#include "cadcam/contours/buildcontours.h"
#include "cadcam/contours/contourconversion.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/measure/contourorientation.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/planar/kr2dcontourgapcloser.h"
#include "cadcam/planar/kr2dcontoursplit.h"
#include "cadcam/profiles/krprofilelines.h"
#include "cadcam/profiles/krrevolvedprofilecomposition.h"
#include "cadcam/profiles/krrevolvedprofilevalidation.h"
#include "platform/os/debugoutput.h"

namespace cadcam::krRevolvedProfileNormalization {
namespace {

using namespace krRevolvedProfileValidation;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Contour = kr2dContour<double>;
using Element = Contour::Element;
using misc::MakeAutoPointer;

void Warn(const wchar_t* function, const wchar_t* warning) {
  os::WriteDebugOutput(std::wstring(L"cadcam::krRevolvedProfileNormalization::") + function + L":\t" +
                       warning + L"\n");
}

void CloseGapsInPlace(Contour& profile, double tolerance) {
  profile = kr2dContourGapCloser::CloseGaps(profile, tolerance, true);
}

// Draws lines to and from the points of the contour in place of the points.
Contour ConnectPoints(const Contour& contour) {
  Contour result;
  std::optional<Point> last;
  bool isAfterPoint = false;
  for (const Element& element : contour.GetElements()) {
    const bool isPoint = element.DynamicCast<kr2dPoint<double>>().IsSet();
    // After a line to (5, 0), the point (5, 3) and an item from (0, 3) give the lines (5, 0) to
    // (5, 3) and (5, 3) to (0, 3). Gaps between two items that are no points stay open here.
    if (last && (isPoint || isAfterPoint)) {
      result.AddGeometry(MakeAutoPointer<Line>(*last, element->GetStartPoint()));
    }
    if (!isPoint) result.AddGeometry(element);
    last = element->GetEndPoint();
    isAfterPoint = isPoint;
  }
  return result;
}

// Reverses items that were stored the wrong way round.
void AlignSegments(Contour& profile, double tolerance) {
  const auto& elements = profile.GetElements();
  // Beginning with the end of the whole profile lets the first item of a closed one be judged as
  // well.
  Point previous = profile.GetEndPoint();
  const auto align = [&](const Element& element) {
    // An item is turned only when its far end fits and its near one does not: after (5, 10), one
    // from (5, 0) to (5, 10) is reversed. Items that fit at neither end are left alone.
    if (Distance(element->GetStartPoint(), previous) > tolerance &&
        Distance(element->GetEndPoint(), previous) <= tolerance) {
      element->Reverse();
    }
    previous = element->GetEndPoint();
  };
  for (const Element& element : elements) align(element);
  // In a closed profile the first item follows the last.
  if (elements.size() > 2) align(elements[0]);
}

bool RemoveLinesOnAxis(Contour& profile, double tolerance) {
  if (!HasLineOnAxis(profile, tolerance)) return false;
  // True tells the caller that there may now be gaps where the lines were.
  return std::erase_if(profile.GetElements(),
                       [&](const Element& element) { return IsLineOnAxis(*element, tolerance); }) > 0;
}

// Both coordinates of an end that are 0 within the tolerance become exactly that.
void SnapEndsToZero(Contour& profile, double tolerance) {
  const auto snap = [&](const Point& p) {
    // With a tolerance of 0.001 an end at (0.0004, 5) becomes (0, 5).
    return Point(std::abs(p.x) <= tolerance ? 0 : p.x, std::abs(p.y) <= tolerance ? 0 : p.y);
  };
  const Point start = snap(profile.GetStartPoint()), end = snap(profile.GetEndPoint());
  if (start == profile.GetStartPoint() && end == profile.GetEndPoint()) return;
  // The gap closer moves the items to the points.
  auto& elements = profile.GetElements();
  elements.insert(elements.begin(), MakeAutoPointer<kr2dPoint<double>>(start));
  elements.push_back(MakeAutoPointer<kr2dPoint<double>>(end));
  CloseGapsInPlace(profile, tolerance);
}

// Leaves out points and items up to the tolerance. Loose items are not joined.
void RemoveShortItems(Contour& profile, double tolerance) {
  if (!HasDegeneratedSegments(profile, tolerance)) return;
  // Just erasing an item would open a gap in a connected profile, so that one goes through the gap
  // closer.
  if (profile.IsValid(tolerance)) return CloseGapsInPlace(profile, tolerance);
  std::erase_if(profile.GetElements(),
                [&](const Element& element) { return HasDegeneratedSegments(*element, tolerance); });
}

// The connected parts of a profile whose items may come in any order.
std::vector<Contour> SplitIntoPieces(const Contour& profile, double tolerance, uint32_t depth) {
  // A copy, since MakeContinuous goes on with the profile as it was when more than one piece comes
  // out.
  Contour merged = profile;
  MergeSegments(merged, tolerance, false, depth);
  return kr2dGeometryUtils::BuildContours(merged, tolerance);
}

// Normalizing calls the composition, which normalizes again. Profiles of many loose parts would take forever;
// sound ones need one composition.
class NestingGuard {
 public:
  // The outermost guard starts the count at 1 and nested ones add to it. The destructor lowers the
  // level only, so two compositions in a row inside the outermost one both have level 2, but
  // counts 2 and 3.
  NestingGuard() { count_ = level_++ == 0 ? 1 : count_ + 1; }
  ~NestingGuard() { --level_; }
  static constexpr int kMost = 100;  // compositions in one, and pieces in each
  // The guard that asks is already included: three levels may nest, and the fourth is refused.
  static bool IsTooMuch() { return level_ > 3 || count_ > kMost; }

 private:
  // Kept for each thread, so that profiles normalized in parallel don't use up each other's limit.
  static thread_local int level_, count_;  // the count is that of the outermost composition
};
thread_local int NestingGuard::level_ = 0, NestingGuard::count_ = 0;

bool MakeContinuous(Contour& profile, double tolerance, uint32_t depth);

// Puts a profile together again that has fallen apart. False when that fails.
bool Recompose(Contour& profile, double tolerance, uint32_t depth) {
  // Has to live until the end of the function, so that compositions started by the loop below
  // count as nested.
  const NestingGuard guard;
  if (NestingGuard::IsTooMuch()) return false;
  std::vector<Contour> pieces = SplitIntoPieces(profile, tolerance, depth);
  // Up to here the profile is untouched, so a refusal leaves the caller its items.
  if (pieces.size() > NestingGuard::kMost) return false;
  // The items merely came in the wrong order or direction, and no composition is needed.
  if (pieces.size() == 1) {
    profile = std::move(pieces[0]);
    CloseGapsInPlace(profile, tolerance);
    return true;
  }
  for (Contour& piece : pieces) SnapEndsToZero(piece, tolerance);
  std::erase_if(pieces, [](const Contour& piece) { return piece.GetElements().empty(); });
  // Building from the bottom up lets each piece meet its neighbour in height. Pieces that start
  // equally high keep their order.
  std::stable_sort(pieces.begin(), pieces.end(), [](const Contour& a, const Contour& b) {
    return a.GetStartPoint().y < b.GetStartPoint().y;
  });
  profile = Contour();
  bool succeeded = true;
  for (Contour& piece : pieces) {
    // All pieces are added even after a failure, so that none gets lost.
    succeeded &= krRevolvedProfileComposition::AddToCompositeProfile(profile, piece, tolerance, depth + 1);
  }
  return succeeded;
}

// Makes the items meet exactly.
bool MakeContinuous(Contour& profile, double tolerance, uint32_t depth) {
  if (profile.GetElements().empty() || IsWellFormed(profile, tolerance)) return true;
  // The repairs go from mild to drastic: first items are turned, then they are sorted anew, and
  // the profile is taken apart only when both fail.
  if (!profile.IsValid(tolerance)) AlignSegments(profile, tolerance);
  if (!profile.IsValid(tolerance)) {
    std::vector<Contour> pieces = SplitIntoPieces(profile, tolerance, depth);
    if (pieces.size() == 1) profile = std::move(pieces[0]);
  }
  // Wider gaps get lines of their own.
  Contour closed = kr2dContourGapCloser::CloseGaps(profile, tolerance, true);
  // Lines across wide gaps are accepted as long as they don't cross the outline. A profile that
  // was connected within the tolerance is taken even if it crosses itself, since the closer did
  // not cause that.
  if (profile.IsValid(tolerance) || !IsSelfIntersecting(closed)) {
    profile = std::move(closed);
    return true;
  }
  // The original profile is taken apart here, not the one with lines across its gaps.
  RemoveLinesOnAxis(profile, tolerance);
  return Recompose(profile, tolerance, depth);
}

void RecomposeWithoutLinesOnAxis(Contour& profile, double tolerance, uint32_t depth) {
  // When the pieces can't be composed, MakeContinuous makes a further attempt to join them.
  // Without lines on the axis the profile stays as it is.
  if (RemoveLinesOnAxis(profile, tolerance) && !Recompose(profile, tolerance, depth)) {
    MakeContinuous(profile, tolerance, depth);
  }
}

void RemoveFoldBacks(Contour& profile, double tolerance, bool force, uint32_t depth) {
  // Only a profile whose items met exactly is repaired afterwards. SplitIntoPieces comes here with
  // loose ones, and repairing those would lead straight back to it through MakeContinuous.
  const bool wasConnected = profile.IsValid(0);
  RemoveOverlappingLines(profile, tolerance, force);
  if (wasConnected && !profile.IsValid(0)) MakeContinuous(profile, tolerance, depth);
}

// The part at positive radii.
Contour CutAtAxis(const Contour& profile, double tolerance, uint32_t depth) {
  const kr2dBoundingBox<double> box = profile.GetBoundingBox();
  // The cut reaches beyond the profile by 1 at both ends, so that items at its very top and bottom
  // are crossed too: heights from 0 to 50 give a line from -1 to 51.
  const Line axis({0, box.min.y - 1}, {0, box.max.y + 1});
  Contour negative, result;
  intersect::kr2dContourSplit(profile, axis, intersect::ImpossibleSplit::AddToSecond, negative, result);
  // Cutting can leave gaps where the outline crossed the axis. A profile that was loose before is
  // left to the caller.
  if (!result.GetElements().empty() && !result.IsValid(0) && profile.IsValid(0)) {
    MakeContinuous(result, tolerance, depth);
  }
  return result;
}

// An open profile encloses nothing by itself, so the sign of its area towards the axis tells the
// direction.
void MakeCounterClockwise(Contour& profile) {
  if (profile.IsClosed()) {
    kr2dContourUtils::Orient(profile, false);
  } else if (GetSignedAreaToAxis(profile) < 0) {
    profile.Reverse();
  }
}

// Makes one line of two that meet there and go straight on. MergeCollinearLines doesn't see that of a closed
// profile's start, and would move fine curves if it ran once more.
void MergeAtJoint(Contour& profile, const Point& joint, double tolerance) {
  auto& elements = profile.GetElements();
  // Begins at 1 because an item before the joint is needed. Callers therefore turn the start of
  // the profile away from the joint first.
  for (size_t i = 1; i < elements.size(); ++i) {
    if (elements[i]->GetStartPoint() != joint) continue;
    Contour side;
    // The merging sees just these two items, so the rest of the outline can't move. If two are
    // left, there is a bend and nothing changes.
    side.GetElements() = {elements[i - 1], elements[i]};
    side = MergeCollinearLines(side, tolerance);
    if (side.GetElements().size() != 1) return;
    elements[i - 1] = side.GetElements()[0];
    elements.erase(elements.begin() + static_cast<std::ptrdiff_t>(i));
    return;
  }
}

// Opens a closed profile where it runs along the axis.
void OpenAtAxis(Contour& profile, double tolerance, uint32_t depth) {
  // A profile without any radius would lose all its items here.
  if (!profile.IsClosed() || std::abs(profile.GetBoundingBox().max.x) <= 1e-12) return;
  // Brings the lines on the axis to the ends of the list, where removing them opens the profile
  // without tearing it. In the rectangle (0, 0), (5, 0), (5, 10), (0, 10) the line back down the
  // axis comes last, and an open profile from (0, 0) to (0, 10) remains.
  RotateToLowestLeftStart(profile, tolerance);
  auto& elements = profile.GetElements();
  const auto isOnAxis = [&](const Element& element) { return IsLineOnAxis(*element, tolerance); };
  elements.erase(elements.begin(), std::find_if_not(elements.begin(), elements.end(), isOnAxis));
  while (!elements.empty() && isOnAxis(elements.back())) elements.pop_back();
  // Lines on the axis in the middle of the list are still there. Without them the profile falls
  // into pieces that have to be composed.
  RecomposeWithoutLinesOnAxis(profile, tolerance, depth);
  if (elements.empty()) return;
  SnapEndsToZero(profile, tolerance);
  RemoveFoldBacks(profile, tolerance, false, depth);
}

// Makes an open profile start and end on the axis.
void ConnectToAxis(Contour& profile, double tolerance, uint32_t depth) {
  const Point start = profile.GetStartPoint(), end = profile.GetEndPoint();
  // Ends this close together count as closed.
  if (Distance(start, end) <= tolerance) return;
  auto& elements = profile.GetElements();
  if (std::abs(start.y - end.y) > tolerance) {
    if (std::abs(start.x) > tolerance) {
      // Ends at (5, 0) and (5, 10) get lines from (0, 0) and to (0, 10), so the body is closed by
      // flat faces.
      elements.insert(elements.begin(), MakeAutoPointer<Line>(Point(0, start.y), start));
    }
    if (std::abs(end.x) > tolerance) elements.push_back(MakeAutoPointer<Line>(end, Point(0, end.y)));
    SnapEndsToZero(profile, tolerance);
    // An added line may continue a neighbour straight on, or run back over it.
    MergeSegments(profile, tolerance, false, depth);
    return;
  }
  // At equal heights both lines to the axis would lie on each other. The profile becomes a ring
  // instead: from (8, 0) to (3, 0) it is closed by a line from (3, 0) to (8, 0), which may
  // continue its neighbours at both joints.
  elements.push_back(MakeAutoPointer<Line>(end, start));
  RotateToLowestLeftStart(profile, tolerance);
  for (const Point& joint : {start, end}) MergeAtJoint(profile, joint, tolerance);
  if (HasLineOnAxis(profile, tolerance)) OpenAtAxis(profile, tolerance, depth);
}

// False when the result has gaps.
bool NormalizeProfile(Contour& profile, double tolerance, uint32_t depth) {
  const auto isEmpty = [&] { return profile.GetElements().empty(); };
  if (isEmpty()) return true;
  const kr2dBoundingBox<double> box = profile.GetBoundingBox();
  // Worth a note only; the steps below still run and may leave nothing.
  if (box.GetSizeY() <= tolerance || box.max.x <= tolerance) {
    Warn(L"NormalizeProfile", L"Warning: degenerated input profile with size below tolerance !!");
  }
  // The later steps look at single lines, arcs and points and would not see those inside composite
  // items.
  if (HasCompositeItems(profile)) profile = kr2dContourUtils::Flatten(profile);
  if (!IsWellFormed(profile, tolerance)) {
    if (HasPoints(profile)) profile = ConnectPoints(profile);
    MakeContinuous(profile, tolerance, depth);
  }
  MergeSegments(profile, tolerance, false, depth);
  if (isEmpty()) return true;
  if (HasNegativeX(profile, tolerance)) {
    // Moves the seam of a closed profile towards the side that is cut away, so that it does not
    // split the part that is kept.
    if (profile.GetStartPoint() == profile.GetEndPoint()) RotateToLowestLeftStart(profile, tolerance);
    profile = CutAtAxis(profile, tolerance, depth);
    MakeContinuous(profile, tolerance, depth);
    if (isEmpty()) return true;
  }
  // Has to follow the cut, since the part at negative radii would count in the area.
  MakeCounterClockwise(profile);
  if (const Point start = profile.GetStartPoint(); start == profile.GetEndPoint()) {
    RotateToLowestLeftStart(profile, tolerance);
    // The old start was the seam when the segments were merged, so a straight run across it is
    // still in two pieces.
    MergeAtJoint(profile, start, tolerance);
    if (HasLineOnAxis(profile, tolerance)) OpenAtAxis(profile, tolerance, depth);
  } else {
    ConnectToAxis(profile, tolerance, depth);
    RecomposeWithoutLinesOnAxis(profile, tolerance, depth);
  }
  return isEmpty() || IsWellFormed(profile, tolerance);
}

// Starts a closed profile at the item that no other one is better than.
template <class IsAsGood>
size_t FindStartItem(const Contour& profile, double tolerance, const IsAsGood& isAsGood) {
  const auto& elements = profile.GetElements();
  size_t best = 0;
  for (size_t i = 0; i < elements.size(); ++i) {
    const Point p = elements[i]->GetStartPoint(), other = elements[best]->GetStartPoint();
    // Radius comes first, and height decides only within the tolerance. With 0.01 and the best at
    // (0, 5), a start at (0.005, 2) wins when the lowest is sought, one at (0.5, 0) does not.
    // Comparisons that allow equality let a later item replace an equal one.
    if (p.x < other.x - tolerance || (p.x <= other.x + tolerance && isAsGood(p.y, other.y))) best = i;
  }
  return best;
}
size_t FindHighestLeftStartItem(const Contour& profile, double tolerance) {
  return FindStartItem(profile, tolerance, [&](double y, double best) { return y >= best - tolerance; });
}

bool RotateToStart(Contour& profile, double tolerance, size_t (*find)(const Contour&, double)) {
  // Turning the list of an open profile would put its gap in the middle.
  if (!krGeometryUtils::IsClosed(profile, tolerance)) return false;
  auto& elements = profile.GetElements();
  std::rotate(elements.begin(), elements.begin() + static_cast<std::ptrdiff_t>(find(profile, tolerance)),
              elements.end());
  return true;
}

}  // namespace

bool Normalize(Contour& profile, double tolerance, uint32_t depth) {
  // Only noted, because normalizing may still remove the crossing.
  if (IsSelfIntersecting(profile)) Warn(L"Normalize", L"Warning: input profile is self intersecting !!");
  const bool isWellFormed = NormalizeProfile(profile, tolerance, depth);
  // A profile whose items meet exactly still counts as failed when it crosses itself.
  if (!IsSelfIntersecting(profile)) return isWellFormed;
  Warn(L"Normalize", L"Warning: returning self intersecting profile !!");
  return false;
}

Contour ToNormedProfile(const Contour& profile, double tolerance) {
  Contour normed = profile;
  // The caller can't tell a failure from the returned profile alone; Normalize gives the answer.
  if (!Normalize(normed, tolerance)) {
    Warn(L"ToNormedProfile", L"Warning: the profile could not be normalized !!");
  }
  return normed;
}

void MergeSegments(Contour& profile, double tolerance, bool force, uint32_t depth) {
  if (HasCompositeItems(profile)) profile = kr2dContourUtils::Flatten(profile);
  RemoveShortItems(profile, tolerance);
  RemoveFoldBacks(profile, tolerance, force, depth);
  profile = MergeCollinearLines(profile, tolerance);
  // Needed a second time, since removing lines that run out and back can leave short remains: with
  // a tolerance of 0.001, 10 out and 9.9995 back leave 0.0005.
  RemoveShortItems(profile, tolerance);
}

size_t FindLowestLeftStartItem(const Contour& profile, double tolerance) {
  return FindStartItem(profile, tolerance, [&](double y, double best) { return y <= best + tolerance; });
}
bool RotateToLowestLeftStart(Contour& profile, double tolerance) {
  return RotateToStart(profile, tolerance, FindLowestLeftStartItem);
}
bool RotateToHighestLeftStart(Contour& profile, double tolerance) {
  return RotateToStart(profile, tolerance, FindHighestLeftStartItem);
}

}  // namespace cadcam::krRevolvedProfileNormalization
