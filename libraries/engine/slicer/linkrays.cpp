#include "engine/slicer/linkrays.h"

#include <vector>

namespace RotConfSpace {

namespace {

struct End {
  krPosition* position;
  bool isUpper;
};

// The positions of both rays in rising u.
std::vector<End> MergeEnds(krRay& lower, krRay& upper) {
  std::vector<End> ends;
  auto a = lower.GetPositions().begin(), b = upper.GetPositions().begin();
  const auto aEnd = lower.GetPositions().end(), bEnd = upper.GetPositions().end();
  while (a != aEnd || b != bEnd) {
    const bool takesUpper = a == aEnd || (b != bEnd && b->u < a->u);
    ends.push_back(takesUpper ? End{&*b++, true} : End{&*a++, false});
  }
  return ends;
}

// An outline comes from one end and leaves by the other.
void Join(const End& left, const End& right) {
  if (left.isUpper != right.isUpper) {
    krPosition& lower = left.isUpper ? *right.position : *left.position;
    krPosition& upper = left.isUpper ? *left.position : *right.position;
    lower.above = &upper;
    upper.below = &lower;
    return;
  }
  const bool acrossGap = right.position->opens;
  for (krPosition* position : {left.position, right.position}) {
    if (left.isUpper) {
      position->below = nullptr;
      position->turnsAcrossGapBelow = acrossGap;
    } else {
      position->above = nullptr;
      position->turnsAcrossGapAbove = acrossGap;
    }
  }
}

}  // namespace

bool CollidesAtStart(const krRay& ray) {
  return ray.GetPositions().empty() ? !ray.IsCompleteRay() : !ray.GetPositions().front().opens;
}

bool CollidesAt(const krRay& ray, double u) {
  bool collides = CollidesAtStart(ray);
  for (const krPosition& position : ray.GetPositions()) {
    if (position.u >= u) return collides || position.u == u;
    collides = position.opens;
  }
  return collides;
}

// The outline runs where the tool collides on one ray and not on the other. Going along u, each end begins or
// finishes such a stretch, so that ends join in pairs of neighbours.
void LinkRays(krRay& lower, krRay& upper) {
  const std::vector<End> ends = MergeEnds(lower, upper);
  const size_t first = CollidesAtStart(lower) != CollidesAtStart(upper) ? 1 : 0;
  for (size_t i = first; i < ends.size() + first; i += 2)
    Join(ends[i % ends.size()], ends[(i + 1) % ends.size()]);
}

}  // namespace RotConfSpace
