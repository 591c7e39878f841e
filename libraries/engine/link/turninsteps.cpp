#include "engine/link/turninsteps.h"

#include <cmath>

#include "mathdef/krangles.h"

std::vector<CIntersectionPoint> TurnInSteps(const CIntersectionPoint& from, const CIntersectionPoint& to,
                                            double largestTurn) {
  const CIntersectionPoint::Point a(from.toolAxis), b(to.toolAxis);
  const int count = static_cast<int>(std::ceil(mathdef::GetAngle3d(a, b) / largestTurn));
  std::vector<CIntersectionPoint> way{from};
  for (int i = 1; i < count; ++i) {
    const double share = static_cast<double>(i) / count;
    CIntersectionPoint& place = way.emplace_back(to);
    place.position = from.position + (to.position - from.position) * share;
    place.toolAxis = place.normal = CIntersectionPoint::Vector(mathdef::TurnTowards(a, b, share));
  }
  way.push_back(to);
  return way;
}
