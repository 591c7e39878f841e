/*
 * Closes a polyline and moves its points to the nearest places on a set of trimmed surfaces; on
 * request it adds points between them so that the line follows the surfaces. TrimmedSurface finds
 * the nearest place on one surface, inside or on its borders, and Snapper picks the best of all.
 * Both are built once and then only read, by several threads at a time. The result is a single
 * curve of degree 1.
 */
#include "nurbs/surfaces/nurbssnapper.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "cadcam/planar/kr3dpolylineutils.h"
#include "cadcam/spatial/distancetosegment.h"
#include "misc/threads/krparallelfor.h"
#include "nurbs/kit/kitsurfaceprojector.h"
#include "nurbs/surfaces/krsurfent.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Points = std::vector<Point>;

class TrimmedSurface {
 public:
  TrimmedSurface(const krSurfaceInt& surface, double tolerance)
      : entity_(surface, tolerance), projector_(entity_.GetSurface().GetNativeSurface()) {
    for (size_t loop = 0; loop < entity_.GetTrimLoopCount(); ++loop) {
      const krTrimLoopInt::Polygon& polygon = entity_.GetTrimLoopPolygon(loop);
      Border& border = borders_.emplace_back();
      // AddPiece starts from the last point of the border, so the first one has to be there
      // already.
      border.Add(polygon.front(), GetPlace(polygon.front()));
      // A piece of the polygon thus becomes 4096 chords at most.
      constexpr int kMostHalvings = 12;
      for (size_t i = 1; i < polygon.size(); ++i) AddPiece(border, polygon[i], tolerance, kMostHalvings);
    }
  }

  // Replaces the place, unless this surface has none that is nearer to the point.
  void Approach(const Point& point, Point& nearest) const {
    const auto take = [&](const Point& place) {
      // A tie keeps the earlier place, so of surfaces equally near the first in the array wins.
      if ((place - point).SquaredLength() < (nearest - point).SquaredLength()) nearest = place;
    };
    // The best distance so far limits the search. It is infinite for the first surface.
    for (const kit::Foot& foot : projector_.FindFeet(point, (nearest - point).Length())) {
      if (!entity_.IsInside({foot.u, foot.v})) continue;
      take(foot.point);
      // Stopping at the first foot inside the trimmed region counts on nearer feet coming first.
      break;
    }
    // The borders are searched even after a foot was found, as the nearest place may lie on one of
    // them.
    for (const Border& border : borders_) {
      const double parameter = cadcam::kr3dPolyLineUtils::GetClosestParameter(border.places, point);
      // The whole part of the parameter is the chord, the rest the share along it: 3.25 is a
      // quarter into chord 3. With five points the end is 4, which the limit turns into chord 3
      // with share 1.
      const size_t first = std::min(static_cast<size_t>(parameter), border.parameters.size() - 2);
      // The parameters are interpolated and the surface evaluated there, because a point of the
      // chord itself would lie beside a curved surface.
      take(GetPlace(border.GetBetween(first, parameter - static_cast<double>(first))));
    }
  }

 private:
  // Both lists grow together: a place and its parameters have the same index.
  struct Border {
    std::vector<kit::ParameterPoint> parameters;
    cadcam::kr3dPolyLine<double> places;
    void Add(const kit::ParameterPoint& p, const Point& place) {
      parameters.push_back(p);
      places.GetPoints().push_back(place);  // also where it repeats, as at the tip of a cone
    }
    kit::ParameterPoint GetBetween(size_t first, double share) const {
      return parameters[first] + share * (parameters[first + 1] - parameters[first]);
    }
  };

  Point GetPlace(const kit::ParameterPoint& p) const { return entity_.GetPoint(p.x, p.y); }

  // What is straight in the parameters may be an arc in space: halves it until its chords are near enough.
  void AddPiece(Border& border, const kit::ParameterPoint& end, double tolerance, int halvings) const {
    const kit::ParameterPoint start = border.parameters.back(), middle = 0.5 * (start + end);
    const Point from = border.places.GetPoints().back(), to = GetPlace(end);
    const auto isNear = [&](double share) {
      return cadcam::GetDistanceToSegment(GetPlace(start + share * (end - start)), from, to) <= tolerance;
    };
    // Several shares are tested, since an S-shaped piece may cross its chord in the middle and
    // look straight there.
    constexpr double kShares[] = {0.12, 0.26, 0.38, 0.51, 0.64, 0.77, 0.89};
    if (halvings == 0 || std::all_of(std::begin(kShares), std::end(kShares), isNear))
      return border.Add(end, to);
    // The first half has to be done before the second, which starts where the border then ends.
    AddPiece(border, middle, tolerance, halvings - 1);
    AddPiece(border, end, tolerance, halvings - 1);
  }

  // Has to stay declared before projector_, which is constructed from its surface.
  krSurfEnt entity_;
  kit::SurfaceProjector projector_;
  std::vector<Border> borders_;
};

class Snapper {
 public:
  Snapper(const krSurfArray& surfaces, double tolerance) : tolerance_(tolerance) {
    for (size_t i = 0; i < surfaces.Size(); ++i)
      surfaces_.emplace_back(surfaces.GetInt().GetAt(i), tolerance);
  }

  Point Snap(const Point& point) const {
    // Infinitely far away, so that any place found is nearer.
    Point nearest(INFINITY, INFINITY, INFINITY);
    for (const TrimmedSurface& surface : surfaces_) surface.Approach(point, nearest);
    return nearest;
  }

  // Appends what lies between two snapped points, and the second one.
  void Follow(const Point& start, const Point& end, int depth, Points& line) const {
    const Point middle = Snap(0.5 * (start + end));
    const auto isFar = [&](const Point& p, const Point& place) { return (p - place).Length() > tolerance_; };
    bool leaves = isFar(0.5 * (start + end), middle);
    for (const double share : {0.25, 0.75}) {
      const Point place = start + share * (end - start);
      leaves = leaves || isFar(Snap(place), place);
    }
    // Splitting also ends where the middle snaps to one of the ends, as over a gap between
    // surfaces: more points wouldn't bring the line any nearer there.
    if (leaves && depth > 0 && isFar(middle, start) && isFar(middle, end)) {
      Follow(start, middle, depth - 1, line);
      Follow(middle, end, depth - 1, line);
    } else {
      // The start is left out, so pieces can be strung together without repeating points.
      line.push_back(end);
    }
  }

 private:
  double tolerance_;
  std::vector<TrimmedSurface> surfaces_;
};

krCurve MakePolylineCurve(const Points& points) {
  std::vector<double> knots;
  const size_t count = points.size();
  for (size_t i = 0; i < count + 2; ++i)
    knots.push_back(static_cast<double>(i) / static_cast<double>(count + 1));
  // Three points get the knots 0, 0.25, 0.5, 0.75 and 1; at degree 1 the points themselves lie at
  // the three inner ones.
  return krCurve(points, std::vector<double>(count, 1), 1, knots);
}

}  // namespace

misc::krAutoPointer<krCurvArray> NURBSSnapper::SnapPolylineToSurface(const krSurfArray& surfaces,
                                                                     const Points& polyline, double tolerance,
                                                                     bool project) {
  if (polyline.empty()) throw misc::krException(0, L"There is no polyline to lay onto surfaces");
  if (surfaces.Size() == 0) throw misc::krException(0, L"There are no surfaces to lay a polyline onto");
  // Written this way round, the test also rejects NaN.
  if (!(tolerance > 0)) throw misc::krException(0, L"The tolerance has to be positive");
  Points line = polyline;
  // A, B, C becomes A, B, C, A. A single point is doubled, so that there is at least one segment;
  // comparing the ends wouldn't do that, as they are the same point.
  if (line.size() == 1 || line.back() != line.front()) line.push_back(line.front());
  const Snapper snapper(surfaces, tolerance);
  misc::krParallelForEach({}, line, [&](Point& point) { point = snapper.Snap(point); });
  if (project) {
    constexpr int kMostHalvings = 20;
    // One slot for each segment keeps the order, whichever thread finishes first. Slot 0 holds the
    // starting point, which Follow doesn't append.
    std::vector<Points> pieces(line.size());
    pieces[0] = {line[0]};
    misc::krParallelFor({}, 1, static_cast<int32_t>(line.size()), [&](int32_t i) {
      const size_t k = static_cast<size_t>(i);
      snapper.Follow(line[k - 1], line[k], kMostHalvings, pieces[k]);
    });
    line.clear();
    for (const Points& piece : pieces) line.insert(line.end(), piece.begin(), piece.end());
  }
  auto curves = misc::MakeAutoPointer<krCurvArray>();
  curves->AddCurve(MakePolylineCurve(line));
  return curves;
}
