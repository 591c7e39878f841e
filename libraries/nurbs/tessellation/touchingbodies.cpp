#include "nurbs/tessellation/touchingbodies.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace lattix {
namespace {

using Meeting = std::vector<MeetingSurface>;

// How far the body reaches round the border from one of its surfaces to the other; endless for two that don't
// have it between them.
double GetAngle(const MeetingSurface& from, const MeetingSurface& to) {
  if (from.inwards.Cross(from.normal).Dot(to.inwards.Cross(to.normal)) > 0) return INFINITY;
  const double angle = std::atan2(-to.inwards.Dot(from.normal), to.inwards.Dot(from.inwards));
  constexpr double kLeast = 1e-3;  // surfaces that lie on each other belong to two bodies
  return angle < kLeast ? angle + 2 * std::numbers::pi : angle;
}

// Each set of surfaces once.
void DropRepeated(std::vector<Meeting>& meetings) {
  const auto isLess = [](const MeetingSurface& a, const MeetingSurface& b) { return a.surface < b.surface; };
  for (Meeting& meeting : meetings) std::sort(meeting.begin(), meeting.end(), isLess);
  const auto isBefore = [&](const Meeting& a, const Meeting& b) {
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(), isLess);
  };
  std::stable_sort(meetings.begin(), meetings.end(), isBefore);
  const auto isSame = [&](const Meeting& a, const Meeting& b) { return !isBefore(a, b); };
  meetings.erase(std::unique(meetings.begin(), meetings.end(), isSame), meetings.end());
}

// Those that have no second one of their body there.
Meeting GetSingles(const Meeting& meeting, misc::krDisjointSets& bodies) {
  Meeting singles;
  for (const MeetingSurface& own : meeting) {
    const auto other = std::find_if(singles.begin(), singles.end(), [&](const MeetingSurface& candidate) {
      return bodies.Find(candidate.surface) == bodies.Find(own.surface);
    });
    if (other == singles.end()) {
      singles.push_back(own);
    } else {
      singles.erase(other);
    }
  }
  return singles;
}

// Whether there were any to join.
bool JoinSingles(const std::vector<Meeting>& meetings, bool areManyAllowed, misc::krDisjointSets& bodies) {
  bool isChanged = false;
  for (const Meeting& meeting : meetings) {
    for (;;) {
      const Meeting singles = GetSingles(meeting, bodies);
      if (singles.size() != 2 && !(areManyAllowed && singles.size() > 3)) break;
      const MeetingSurface& first = singles[0];
      const auto nearest = std::min_element(
          singles.begin() + 1, singles.end(),
          [&](const auto& a, const auto& b) { return GetAngle(first, a) < GetAngle(first, b); });
      bodies.Join(first.surface, nearest->surface);
      isChanged = true;
    }
  }
  return isChanged;
}

}  // namespace

void JoinBodies(std::vector<Meeting> meetings, misc::krDisjointSets& bodies) {
  DropRepeated(meetings);
  while (JoinSingles(meetings, false, bodies) || JoinSingles(meetings, true, bodies)) {
  }
}

}  // namespace lattix
