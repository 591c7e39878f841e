/*
 * Looks for a piece of a section that rises through a plane, first among the latest finds and then
 * in a tree of boxes. The first fitting piece will do, so where several fit, the answer can depend
 * on earlier calls.
 */
#include "toolpathstrategies/multiblade/finishing/krcutplaneintersectionfindercached.h"

namespace RotConfSpace {

namespace {

constexpr size_t kHits = 2;

}  // namespace

krCutPlaneIntersectionFinderCached::krCutPlaneIntersectionFinderCached(std::vector<Item> items)
    : tree_(std::move(items),
            [](const Item& item) {
              cadcam::kr3dBoundingBox<double> box;
              box.Extend(item.start);
              box.Extend(item.end);
              return box;
            },
            {false, 32}) {}

bool krCutPlaneIntersectionFinderCached::Find(const Point& onPlane, const Point& normal, Item& found) {
  const auto passes = [&](const Item& item) {
    // A point on the plane belongs to the piece that ends there, not to the one that begins there.
    // So a crossing at a shared point counts once.
    return (item.start - onPlane).Dot(normal) < 0 && (item.end - onPlane).Dot(normal) >= 0;
  };
  for (const Item& hit : lastHits_) {
    if (!passes(hit)) continue;
    found = hit;
    return true;
  }
  const double height = normal.Dot(onPlane);
  const auto meetsPlane = [&](const cadcam::kr3dBoundingBox<double>& box) {
    double low = 0, high = 0;
    for (int i = 0; i < 3; ++i) {
      // The box's lowest and highest corners along the normal: for (0, 0, -1) and z from 2 to 5,
      // low is -5 and high is -2.
      low += normal[i] * (normal[i] > 0 ? box.min[i] : box.max[i]);
      high += normal[i] * (normal[i] > 0 ? box.max[i] : box.min[i]);
    }
    return low <= height + 1e-12 && high >= height - 1e-12;
  };
  const bool isFound = tree_.Visit(meetsPlane, [&](const Item& item) {
    if (!passes(item)) return false;
    found = item;
    return true;
  });
  if (!isFound) return false;
  if (lastHits_.size() < kHits) {
    replaced_ = lastHits_.size();
    lastHits_.push_back(found);
  } else {
    // Overwrites the older entry, as both are filled in turn.
    replaced_ = (replaced_ + 1) % kHits;
    lastHits_[replaced_] = found;
  }
  return true;
}

}  // namespace RotConfSpace
