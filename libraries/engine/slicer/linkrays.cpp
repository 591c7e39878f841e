#include "engine/slicer/linkrays.h"

#include <type_traits>

namespace RotConfSpace {

namespace {

// Going along u, each end begins or finishes a stretch where the tool collides on one ray and not on the
// other, so that ends join in pairs of neighbours. Visits them as visit(left, right).
template <class Ray, class Visit>
void VisitDifferences(Ray& lower, Ray& upper, const Visit& visit) {
  using Position = std::remove_reference_t<decltype(lower.GetPositions().front())>;
  std::vector<Position*> ends;
  auto a = lower.GetPositions().begin(), b = upper.GetPositions().begin();
  const auto aEnd = lower.GetPositions().end(), bEnd = upper.GetPositions().end();
  while (a != aEnd || b != bEnd) {
    const bool takesUpper = a == aEnd || (b != bEnd && b->u < a->u);
    ends.push_back(takesUpper ? &*b++ : &*a++);
  }
  const size_t first = CollidesAtStart(lower) != CollidesAtStart(upper) ? 1 : 0;
  for (size_t i = first; i < ends.size() + first; i += 2)
    visit(*ends[i % ends.size()], *ends[(i + 1) % ends.size()]);
}

}  // namespace

std::vector<krRayDifference> FindDifferences(const krRay& lower, const krRay& upper) {
  std::vector<krRayDifference> differences;
  VisitDifferences(lower, upper, [&](const krPosition& left, const krPosition& right) {
    differences.push_back({&left, &right});
  });
  return differences;
}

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

// An outline comes from one end of each difference and leaves by the other.
void LinkRays(krRay& lower, krRay& upper) {
  VisitDifferences(lower, upper, [&](krPosition& left, krPosition& right) {
    if (left.ray != right.ray) {
      krPosition& below = left.ray == &lower ? left : right;
      krPosition& above = left.ray == &lower ? right : left;
      below.above = &above;
      above.below = &below;
      return;
    }
    const bool acrossGap = right.opens;
    for (krPosition* position : {&left, &right}) {
      if (left.ray == &upper) {
        position->below = nullptr;
        position->turnsAcrossGapBelow = acrossGap;
      } else {
        position->above = nullptr;
        position->turnsAcrossGapAbove = acrossGap;
      }
    }
  });
}

}  // namespace RotConfSpace
