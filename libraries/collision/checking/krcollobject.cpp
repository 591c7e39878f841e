/*
 * Keeps solids in nested groups and finds out how close two of them come. A group passes its
 * requests on to its members; a checker flattens both sides into lists of solids through
 * CollectObjects and compares each of one side with each of the other. Test turns the distance
 * into a clearance level that stays for the next call, while GetClosestPair gives the distance
 * itself.
 */
#include "collision/checking/krcollobject.h"

#include <algorithm>

namespace {

constexpr misc::krExceptionText kObjectTexts[] = {
    {6300, L"At least one of the objects is invalid."},
    {6301, L"At least one of the objects is not convex."},
    {6302, L"At least one of the objects is rotated, and must not be."},
};

}  // namespace

krSolidAdaptersException::krSolidAdaptersException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, misc::GetExceptionText(kObjectTexts, code), earlier) {}

namespace collision {

krCollObject::Box krCollGroup::GetBoundingBox() const {
  Box box;
  for (const Pointer& member : members_) box.Extend(member->GetBoundingBox());
  return box;
}

void krCollGroup::CollectObjects(std::vector<const solid::krCollSolidObject*>& objects) const {
  for (const Pointer& member : members_) member->CollectObjects(objects);
}

// Compares addresses and goes down through nested groups, so an equal copy isn't contained.
bool krCollGroup::Contains(const krCollObject& other) const {
  return this == &other || std::any_of(members_.begin(), members_.end(),
                                       [&](const Pointer& member) { return member->Contains(other); });
}

// Members get the same matrix, not one relative to where they stood; as they are shared, other
// groups see them move too.
void krCollGroup::SetMatrix(const Matrix& matrix) {
  krCollObject::SetMatrix(matrix);
  for (const Pointer& member : members_) member->SetMatrix(matrix);
}

void krCollGroup::Add(const Pointer& object) {
  std::vector<const solid::krCollSolidObject*> added;
  object->CollectObjects(added);
  // The first test keeps a group from containing itself, which would make the recursions endless;
  // the second finds solids that are in already at any depth. Both come before the change, so a
  // raise leaves the group as it was.
  if (object->Contains(*this) ||
      std::any_of(added.begin(), added.end(), [&](const auto* leaf) { return Contains(*leaf); })) {
    throw misc::krException(0, L"collision::One can't add objects that are already in the group");
  }
  members_.push_back(object);
}

void krCollGroup::Remove(const Pointer& object) {
  std::erase_if(members_, [&](const Pointer& member) { return member.Get() == object.Get(); });
}

}  // namespace collision

namespace solid {

namespace {

using Objects = std::vector<const krCollSolidObject*>;

Objects Collect(const krCollSolidChecker::Pointer& object, uint32_t ignoreMask) {
  Objects objects;
  object->CollectObjects(objects);
  // Only the solid's own bits count, not those of groups around it; a mask of 0 keeps all.
  std::erase_if(objects, [&](const auto* leaf) { return leaf->filterBits & ignoreMask; });
  return objects;
}

// None farther apart than the limit.
std::optional<dt::krNearestPoints> FindNearest(const Objects& first, const Objects& second, double limit) {
  std::optional<dt::krNearestPoints> best;
  for (const krCollSolidObject* a : first) {
    const auto placementA = a->GetPlacement();
    for (const krCollSolidObject* b : second) {
      const auto placementB = b->GetPlacement();
      const auto nearest =
          dt::GetNearestPoints({a->GetShape(), placementA}, {b->GetShape(), placementB}, limit);
      if (nearest.distance > limit || (best && nearest.distance >= best->distance)) continue;
      best = nearest;
      limit = nearest.distance;
    }
  }
  return best;
}

}  // namespace

krCollSolidChecker::krCollSolidChecker(const Pointer& first, const Pointer& second,
                                       const std::vector<double>& clearances)
    : first_(first), second_(second), clearances_(clearances) {}

// Moves the level kept from the last call to the last clearance broken. Clearances 5, 2 and 0
// stand for distances of 10, 4 and 0: at 3 the level is 1. The walk relies on their descending
// order and ends at 0 if nothing collides.
bool krCollSolidChecker::Test() {
  const int count = static_cast<int>(clearances_.size());
  if (count == 0) return false;
  const double widest = 2 * *std::max_element(clearances_.begin(), clearances_.end());
  const auto nearest =
      FindNearest(Collect(first_, firstIgnoreMask), Collect(second_, secondIgnoreMask), widest);
  const auto collides = [&](int level) { return nearest && nearest->distance <= 2 * clearances_[level]; };
  while (level_ > 0 && !collides(level_)) --level_;
  if (!collides(level_)) return false;
  while (level_ + 1 < count && collides(level_ + 1)) ++level_;
  return true;
}

// The ignore masks of Test don't apply here.
double krCollSolidChecker::GetClosestPair(Point& first, Point& second) const {
  constexpr double kFarthest = 3e38f;
  const auto nearest = FindNearest(Collect(first_, 0), Collect(second_, 0), kFarthest);
  if (!nearest) return kFarthest;
  first = nearest->a;
  second = nearest->b;
  return nearest->distance;
}

}  // namespace solid
