/*
 * Moves both ends of a profile away from their neighbours, stopping at the axis.
 */
#include "meshtools/revolved/extendpolylineends.h"

namespace meshtools {
namespace {

using PlanePoint = cadcam::krTPoint2d<double>;

void MoveOutwards(PlanePoint& end, const PlanePoint& neighbour, double length) {
  PlanePoint move = (end - neighbour).Normalized() * length;
  // Radius 3 and a move by -5: 0.6 of it is left.
  if (end.x + move.x < 0) move *= -end.x / move.x;
  end += move;
}

}  // namespace

void ExtendPolylineEnds(double length, cadcam::kr2dPolyLine<double>& profile) {
  std::vector<PlanePoint>& points = profile.GetPoints();
  KR_ASSERT(points.size() > 1);
  // With two points, this is the back that moves first.
  const PlanePoint second = points[1];
  MoveOutwards(points.back(), points[points.size() - 2], length);
  MoveOutwards(points.front(), second, length);
}

}  // namespace meshtools
