/*
 * Keeps the tool centers of a job's cuts in a spatial tree and finds how far a tool must go up
 * along its axis to get past them. The constructor samples each contour into places that carry the
 * layer's normal and the number of their cut. Both queries start from a least height and raise it
 * place by place, while their box tests rule out groups that can't raise it further. GetHeight
 * heeds only cuts still to be done, GetTop all of them.
 */
#include "engine/link/kruncutstock.h"

#include <algorithm>
#include <cmath>

#include "engine/link/collectplaces.h"

using Box = cadcam::kr3dBoundingBox<double>;

krUncutStock::krUncutStock(const TPCuts& cuts, double toolRadius, double layerHeight)
    : toolRadius_(toolRadius), layerHeight_(layerHeight) {
  const auto addPlaces = [&](const CContour& contour, size_t cut, std::vector<Place>& places) {
    const CIntersectionPoint* last = nullptr;
    for (const CIntersectionPoint& point : contour.points) {
      const Point center = GetCenter(point), from = last ? GetCenter(*last) : center;
      // Measured from the last point kept, not the last one seen, so many tiny moves add up until
      // one of them is stored.
      const double way = Distance(from, center);
      // Close enough that no tool passes between them.
      if (last && way < toolRadius / 2 && &point != &contour.points.back()) continue;
      // Places lie no more than a tool radius apart: with radius 5, a way of 12 becomes 3 steps of
      // 4. The first point has no way behind it and still gives one place.
      const int steps = std::max(1, static_cast<int>(std::ceil(way / toolRadius)));
      for (int i = 1; i <= steps; ++i)
        places.push_back(
            {from + (center - from) * (static_cast<double>(i) / steps), Point(point.normal), cut});
      last = &point;
    }
  };
  places_ = {CollectPlaces<Place>(GetContours(cuts), addPlaces),
             [](const Place& place) { return Box(place.center, place.center); }};
}

double krUncutStock::GetHeight(const CIntersectionPoint& place, size_t cutsDone, double lowest) const {
  const Point start = GetCenter(place), axis(place.toolAxis);
  double height = lowest;
  if (places_.IsEmpty()) return height;
  places_.Visit(
      [&](const Box& box) {
        const Point way = box.GetCenter() - start;
        // The ball round the box, widened by the tool's radius, stands for all places in it, so
        // the test may let a box through needlessly but doesn't lose a place that counts.
        const double up = way.Dot(axis), reach = box.GetSize().Length() / 2 + toolRadius_;
        return up + reach > height && (way - axis * up).SquaredLength() <= reach * reach;
      },
      [&](const Place& later) {
        if (later.cut < cutsDone) return false;
        const Point way = later.center - start;
        const double up = way.Dot(axis);
        // Leads from the later place square to the axis. Its share along the normal tells how far
        // the axis passes above that layer; for a tool upright on the layer it is 0, so only
        // leaning tools can pass over a place this way.
        const Point aside = axis * up - way;
        // Lower layers stay below the tool.
        if (aside.SquaredLength() <= toolRadius_ * toolRadius_ &&
            aside.Dot(later.normal) < 0.9 * layerHeight_)
          height = std::max(height, up + toolRadius_);
        return false;
      });
  return height;
}

double krUncutStock::GetTop(const CIntersectionPoint& place) const {
  const Point start = GetCenter(place), axis(place.toolAxis);
  const double beside = 2 * toolRadius_;  // cuts lie no farther apart
  double top = 0;
  if (places_.IsEmpty()) return top;
  places_.Visit(
      [&](const Box& box) {
        const Point way = box.GetCenter() - start;
        // Unlike in GetHeight, a place counts with its bare center, so the height is bounded by
        // the size alone and only the sideways reach is widened.
        const double up = way.Dot(axis), size = box.GetSize().Length() / 2, reach = size + beside;
        return up + size > top && (way - axis * up).SquaredLength() <= reach * reach;
      },
      [&](const Place& cut) {
        const Point way = cut.center - start;
        const double up = way.Dot(axis);
        if ((way - axis * up).SquaredLength() <= beside * beside) top = std::max(top, up);
        return false;
      });
  return top;
}
