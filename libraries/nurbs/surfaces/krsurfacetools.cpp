/*
 * Recognizes round holes by sampling: a surface is evaluated on a grid of parameters and belongs
 * to a hole when its lines are straight in one direction and follow circles in the other. Detect
 * turns such a surface into a candidate with a circle at either end, FindDrillingShapes gathers
 * candidates with equal ends, and MakeShape builds the solid from the two circles. The closest
 * point search stands apart: it projects a point onto one surface after another and carries the
 * best distance along. Nothing is kept between calls.
 */
#include "nurbs/surfaces/krsurfacetools.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/kit/kitsurfaceprojector.h"
#include "nurbs/surfaces/krsurfent.h"

namespace krSurfaceTools {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Points = std::vector<Point>;

constexpr double kLineTolerance = 1e-5, kCircleTolerance = 1e-4, kSameEnd = 1e-3;

struct Section {
  Point centre;
  double radius = 0;
};
struct Candidate {
  Section first, last;
  krSurfArray surfaces;
};

// The knots inside the range, with its ends, and places between them: the corners of a regular polygon alone
// would lie on a circle. At least five.
std::vector<double> GetPlaces(std::vector<double> knots, double low, double high) {
  // Needs sorted knots and low below high. Repeated knots become one, then every gap is halved at
  // least once: without inner knots, 0 and 1 give 0, 0.5, 1 and then 0, 0.25, 0.5, 0.75, 1.
  std::erase_if(knots, [&](double knot) { return knot <= low || knot >= high; });
  knots.insert(knots.begin(), low);
  knots.push_back(high);
  knots.erase(std::unique(knots.begin(), knots.end()), knots.end());
  do {
    std::vector<double> finer;
    for (size_t i = 0; i + 1 < knots.size(); ++i)
      finer.insert(finer.end(), {knots[i], 0.5 * (knots[i] + knots[i + 1])});
    finer.push_back(knots.back());
    knots = std::move(finer);
  } while (knots.size() < 5);
  return knots;
}

// The cross product with the unit direction is a point's distance from the line through both ends.
// When the ends coincide, as on a full circle or at a point, there is no direction and the answer
// is false.
bool IsStraight(const Points& line) {
  const Point way = line.back() - line.front();
  if (way.Length() <= kLineTolerance) return false;
  const Point direction = way.Normalized();
  return std::all_of(line.begin(), line.end(), [&](const Point& p) {
    return direction.Cross(p - line.front()).Length() <= kLineTolerance;
  });
}

std::optional<Section> FitCircle(const Points& line) {
  // The last point isn't used, since on a full circle it coincides with the first and the three
  // would span no plane.
  const Point &a = line[0], &b = line[line.size() / 3], &c = line[2 * line.size() / 3];
  const Point ab = b - a, ac = c - a, normal = ab.Cross(ac);
  // Radius 0 stays when the three points span no plane. The check below then passes only if all
  // points lie within 1e-4 of the first, as at the tip of a cone; a longer straight line fails.
  Section section{a, 0};
  if (normal.Length() > kCircleTolerance * kCircleTolerance) {
    // The centre of the circle through three points: for (0,0), (1,0) and (0,1) it is (0.5, 0.5),
    // with radius 0.707.
    section.centre = a + (ac.SquaredLength() * normal.Cross(ab) + ab.SquaredLength() * ac.Cross(normal)) /
                             (2 * normal.SquaredLength());
    section.radius = (a - section.centre).Length();
  }
  for (const Point& p : line) {
    const Point offset = p - section.centre;
    const double height = section.radius > 0 ? offset.Dot(normal) / normal.Length() : 0;
    if (std::abs(height) > kCircleTolerance || std::abs(offset.Length() - section.radius) > kCircleTolerance)
      return {};
  }
  return section;
}

std::optional<Candidate> Detect(const krSurfaceInt& surface) {
  const krSurfEnt entity(surface, 0.01);
  // An outline may lie beside its surface.
  if (!(entity.GetMinU() < entity.GetMaxU() && entity.GetMinV() < entity.GetMaxV())) return {};
  const std::vector<double> u =
      GetPlaces(surface.GetNativeSurface().knotsU, entity.GetMinU(), entity.GetMaxU());
  const std::vector<double> v =
      GetPlaces(surface.GetNativeSurface().knotsV, entity.GetMinV(), entity.GetMaxV());
  const Points grid = kit::EvaluateGrid(surface.GetNativeSurface(), u, v);
  std::vector<Points> alongU(v.size()), alongV(u.size());
  for (size_t i = 0; i < u.size(); ++i) {
    for (size_t j = 0; j < v.size(); ++j) {
      // The grid runs through v fastest: alongU[j] collects the points of one v, alongV[i] those
      // of one u.
      alongU[j].push_back(grid[i * v.size() + j]);
      alongV[i].push_back(grid[i * v.size() + j]);
    }
  }
  const bool isStraightU = std::all_of(alongU.begin(), alongU.end(), IsStraight);
  const bool isStraightV = std::all_of(alongV.begin(), alongV.end(), IsStraight);
  // Straight both ways, as on a plane, or neither way, as on a sphere, makes no hole.
  if (isStraightU == isStraightV) return {};
  std::vector<Section> sections;
  for (const Points& line : isStraightU ? alongV : alongU) {
    const std::optional<Section> section = FitCircle(line);
    if (!section) return {};
    sections.push_back(*section);
  }
  // A flat ring also has circles and straight lines, but its circles share one centre, which
  // leaves no axis.
  if ((sections.back().centre - sections.front().centre).Length() <= kCircleTolerance) return {};
  return Candidate{sections.front(), sections.back(), {}};
}

bool IsSame(const Candidate& a, const Candidate& b) {
  const auto match = [](const Section& p, const Section& q) {
    return (p.centre - q.centre).Length() <= kSameEnd && std::abs(p.radius - q.radius) <= kSameEnd;
  };
  // The ends may be swapped, because two halves of one hole can run in opposite directions.
  return (match(a.first, b.first) && match(a.last, b.last)) ||
         (match(a.first, b.last) && match(a.last, b.first));
}

misc::krAutoPointer<const cadcam::krCenterlineShape<double>> MakeShape(const Candidate& candidate) {
  const auto& [a, b, surfaces] = candidate;
  if (std::abs(a.radius - b.radius) <= kLineTolerance) {
    return misc::MakeAutoPointer<const cadcam::krCylinder<double>>(a.centre, b.centre, a.radius);
  }
  // FitCircle gives a tip a radius of exactly 0, so comparing with 0 is enough here.
  if (a.radius == 0) return misc::MakeAutoPointer<const cadcam::krCone<double>>(b.centre, b.radius, a.centre);
  if (b.radius == 0) return misc::MakeAutoPointer<const cadcam::krCone<double>>(a.centre, a.radius, b.centre);
  return misc::MakeAutoPointer<const cadcam::krTruncatedCone<double>>(a.centre, a.radius, b.centre, b.radius);
}

}  // namespace

std::vector<DrillingShape> DrillingShapeFinder::FindDrillingShapes(const krSurfArray& surfaces) {
  std::vector<Candidate> shapes;
  for (size_t i = 0; i < surfaces.Size(); ++i) {
    std::optional<Candidate> candidate = Detect(surfaces.GetInt().GetAt(i));
    if (!candidate) continue;
    auto shape = std::find_if(shapes.begin(), shapes.end(),
                              [&](const Candidate& other) { return IsSame(other, *candidate); });
    // The first surface fixes the ends of the shape; later ones are compared with it and only join
    // its list.
    if (shape == shapes.end()) shape = shapes.insert(shapes.end(), std::move(*candidate));
    shape->surfaces.AddSurface(surfaces.GetSurface(i));
  }
  std::vector<DrillingShape> result;
  for (const Candidate& shape : shapes) result.push_back({MakeShape(shape), shape.surfaces});
  return result;
}

bool GetClosestPoint(const krSurfArray& surfaces, const Point& point, double distance, Point& closest,
                     Point& normal) {
  double best = distance;
  bool isFound = false;
  for (size_t i = 0; i < surfaces.Size(); ++i) {
    const kit::Surface& surface = surfaces.GetInt().GetAt(i).GetNativeSurface();
    // The search distance shrinks to the best one so far, so later surfaces have less to search.
    // On a tie the earlier surface wins.
    const std::vector<kit::Foot> feet = kit::SurfaceProjector(surface).FindFeet(point, best);
    if (feet.empty()) continue;
    const double found = (feet[0].point - point).Length();
    if (isFound && found >= best) continue;
    isFound = true;
    best = found;
    closest = feet[0].point;
    normal = kit::GetNormal(surface, feet[0].u, feet[0].v).value;
  }
  return isFound;
}

}  // namespace krSurfaceTools
