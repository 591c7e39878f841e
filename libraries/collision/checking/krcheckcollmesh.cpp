/*
 * Finds where a tool piece given as a mesh collides with the surfaces, when it does so during a
 * move, and how far it must be pushed to come free. A position becomes a matrix that places the
 * piece, and two tests follow: whether triangles of both sides come within the clearance, and
 * whether a connected part of the surfaces lies inside the piece. The second test looks at one
 * corner per part, so it is conclusive only where the first found nothing. Moves and pushes repeat
 * these tests and narrow the boundary down by halving.
 */
#include "collision/checking/krcheckcollmesh.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>

#include "cadcam/spatial/crossline.h"
#include "collision/checking/krshape.h"
#include "collision/checking/krstandingpiece.h"
#include "collision/primitives/krtoolframe.h"

namespace cc {

namespace {

using Point = krMeshChecker::Point;
using Matrix = cadcam::krMatrix<double, 4, 4>;
using cadcam::krTriangleCorners;

using detail_::kLeft, detail_::ToolFrame;

// The end on the free side.
template <class IsColliding>
double FindBoundary(double free, double colliding, double precision, const IsColliding& isColliding) {
  // Either end may be the larger one. The precision must be above 0 and not finer than doubles can
  // resolve there, or the loop won't end. With the boundary at 0.6, free 0, colliding 1 and
  // precision 0.3, the ends become 0.5 and 1, then 0.5 and 0.75, and 0.5 is returned.
  while (std::abs(colliding - free) > precision) {
    const double middle = (free + colliding) / 2;
    (isColliding(middle) ? colliding : free) = middle;
  }
  return free;
}

krTriangleCorners Move(const krTriangleCorners& triangle, const Point& way) {
  return {triangle.p0 + way, triangle.p1 + way, triangle.p2 + way};
}

// How far a triangle must go until it is farther from another than the clearance.
double GetWayOut(const krTriangleCorners& triangle, const krTriangleCorners& other, const Point& direction,
                 double clearance) {
  // The way after which the whole triangle is past the other by the clearance. If the other
  // reaches up to 5 along the direction, the triangle starts at 2 and the clearance is 1, this is
  // 4. The direction must have length 1.
  const double beyond =
      direction.Dot(dt::GetFarthestCorner(other, direction) - dt::GetFarthestCorner(triangle, -direction)) +
      clearance;
  const auto isNear = [&](double way) {
    return dt::GetNearestPoints(Move(triangle, direction * way), other, clearance).distance <= clearance;
  };
  // A contact that ends within kLeft counts as none, which keeps the caller from adding ever
  // smaller pushes.
  if (beyond <= kLeft || !isNear(0) || !isNear(kLeft)) return 0;
  // Triangles are convex, so the ways on which they are near form one unbroken stretch, and
  // halving finds its far end.
  return FindBoundary(beyond + 2 * kLeft, 0, kLeft / 10, isNear);
}

// A short stretch of a move that is free at its start and collides at its end.
struct Entry {
  double free, colliding;
};

// In the time that it takes to cross its distance from the surfaces a piece can't touch them.
template <class IsNearer, class IsColliding>
std::optional<Entry> FindEntry(double from, double to, double way, double shortest, const IsNearer& isNearer,
                               const IsColliding& isColliding) {
  const double middle = (from + to) / 2, half = (to - from) / 2;
  // From the middle the piece travels at most half * way to either end. With a way of 100 and the
  // stretch 0 to 1, surfaces more than 50 beyond the clearance at 0.5 rule out all of it.
  if (!isNearer(middle, half * way)) return {};
  if (half * way <= shortest) {
    // The stretch is now too short to divide, and only its middle and end are tested. The start
    // must be free already, which the caller ensures.
    if (isColliding(middle)) return Entry{from, middle};
    return isColliding(to) ? std::optional(Entry{middle, to}) : std::nullopt;
  }
  const auto entry = FindEntry(from, middle, way, shortest, isNearer, isColliding);
  // The later half is searched only if the earlier one has no entry; this yields the earliest
  // entry and means that the middle was found free.
  return entry ? entry : FindEntry(middle, to, way, shortest, isNearer, isColliding);
}

Matrix GetPlacementOf(const krCollPrimitive& piece, const krCollMesh& mesh, const krStaticPos& position) {
  Matrix up;
  // The mesh is lifted by the clearance, so that the piece grown by it still begins at
  // GetBottom().
  up(2, 3) = piece.GetBottom() + mesh.clearance;
  return detail_::GetFrame(position) * up;
}

bool IsNearerTo(const cadcam::krTriangleTree& surfaces, const krCollMesh& mesh, const Matrix& placement,
                double distance) {
  bool isNearer = false;
  // Once a near pair is found the limit turns negative, which no distance can meet, and the
  // remaining pairs drop out.
  dt::VisitNearTriangles(
      *mesh.triangles, placement, surfaces, [&] { return isNearer ? -1 : distance; },
      [&](uint32_t, const krTriangleCorners& piece, uint32_t, const krTriangleCorners& other) {
        isNearer = isNearer || dt::GetNearestPoints(piece, other, distance).distance <= distance;
      });
  return isNearer;
}

bool BeginsInside(const krTriangleCorners& triangle, const krCollMesh& mesh, const Matrix& placement) {
  Point corner = triangle.p0;
  // The corner is brought into the piece's own frame, which spares transforming the whole mesh.
  return cadcam::IsInside(*mesh.triangles, corner.Transform(placement.Inverse()));
}

// How far a mesh must go until a point that lies inside of it lies outside.
double GetWayOut(const krCollMesh& mesh, const Matrix& placement, Point point, Point direction) {
  const Matrix inverse = placement.Inverse();
  // Moving the piece ahead is the same as moving the point back, so the line runs against the
  // direction, in the piece's frame.
  const auto crossings = cadcam::CrossLine(*mesh.triangles, point.Transform(inverse),
                                           -direction.Transform(inverse, true).Normalized());
  const auto ahead = std::ranges::upper_bound(crossings, 0.0, {}, &cadcam::krLineCrossing::distance);
  int depth = 0;
  // The sides ahead add up to how deep the point lies. With sides 1 and 1 ahead the depth is 2,
  // the first crossing leaves 1, and the second gives the way out.
  for (auto crossing = ahead; crossing != crossings.end(); ++crossing) depth += crossing->side;
  for (auto crossing = ahead; crossing != crossings.end(); ++crossing) {
    depth -= crossing->side;
    if (depth == 0) return crossing->distance;
  }
  return mesh.triangles->GetBoundingBox().GetDiagonalLength();  // along a crack
}

}  // namespace

Matrix krMeshChecker::GetPlacement(const krStaticPos& position) const {
  return GetPlacementOf(piece_, mesh_, position);
}

bool krMeshChecker::IsNearer(const Matrix& placement, double distance) const {
  return IsNearerTo(surfaces_.GetTree(), mesh_, placement, distance);
}

template <class Visitor>
bool krMeshChecker::VisitFitting(const Matrix& placement, const Visitor& visit) const {
  // A part that lies inside the piece must also fit into its box, so the others needn't be looked
  // at.
  const auto box = Transform(mesh_.triangles->GetBoundingBox(), placement);
  return surfaces_.GetConnectedParts().VisitWithin(box, visit);
}

bool krMeshChecker::IsTouching(const Matrix& placement) const {
  // Where no surfaces meet, a part lies inside as a whole or not at all.
  return IsNearer(placement, mesh_.clearance) || VisitFitting(placement, [&](std::span<const uint32_t> part) {
           return BeginsInside(surfaces_.GetTriangles()[part[0]], mesh_, placement);
         });
}

bool krMeshChecker::IsTouching(const krStaticPos& position) const {
  return IsTouching(GetPlacement(position));
}

void krMeshChecker::CollectTouched(const krStaticPos& position, std::vector<uint32_t>& numbers) const {
  const Matrix placement = GetPlacement(position);
  // An index and not an iterator, since push_back may move the storage. Numbers from earlier calls
  // stay in front of it.
  const auto before = static_cast<ptrdiff_t>(numbers.size());
  dt::VisitNearTriangles(
      *mesh_.triangles, placement, surfaces_.GetTree(), [&] { return mesh_.clearance; },
      [&](uint32_t, const krTriangleCorners& piece, uint32_t number, const krTriangleCorners& other) {
        // Skips repeats in a row only; a triangle met again later is entered again.
        if (!numbers.empty() && numbers.back() == number) return;
        if (dt::GetNearestPoints(piece, other, mesh_.clearance).distance <= mesh_.clearance) {
          numbers.push_back(number);
        }
      });
  // Copied because the list grows during the visit below, which would invalidate iterators into
  // it.
  const std::vector<uint32_t> touched(numbers.begin() + before, numbers.end());
  VisitFitting(placement, [&](std::span<const uint32_t> part) {
    const auto isPart = [&](uint32_t number) { return std::ranges::binary_search(part, number); };
    // A part that also meets the piece's surface is already listed with its touching triangles, so
    // it isn't added as a whole. The search relies on the numbers of a part being in ascending
    // order.
    if (BeginsInside(surfaces_.GetTriangles()[part[0]], mesh_, placement) &&
        std::ranges::none_of(touched, isPart)) {
      numbers.insert(numbers.end(), part.begin(), part.end());
    }
    return false;
  });
}

std::vector<double> krMeshChecker::GetContacts(const krDynamicPos& move, bool onlyFirst) const {
  const ToolFrame frame(move);
  Matrix up;
  up(2, 3) = piece_.GetBottom() + mesh_.clearance;
  const double reach = mesh_.GetReach(),
               highest = std::max(std::abs(piece_.GetBottom()), std::abs(piece_.GetTop()));
  // Bounds the travel of the piece's points, the farthest being taken at reach sideways and
  // highest along the axis: 30 and 40 give 50. FindEntry would skip contacts if this were too
  // small.
  const double way = frame.GetLongestWay(reach, std::hypot(reach, highest));
  const double unit = mesh_.tolerance.GetUnits() == measures::krUnitsFactory::Metric ? 1 : 25.4;  // mm
  // The lower bound of 1e-6 of the way limits FindEntry to 19 halvings, however small the
  // tolerance.
  const double shortest = std::max(mesh_.tolerance.GetValue(), 1e-6 * way);
  // Steps of about 3 mm, but at least 10 and at most 500 of them: a way of 90 mm gives 30 steps,
  // one of 6 mm gives 10 and not 2.
  const double stride = 1 / std::clamp(std::ceil(way * unit / 3), 10.0, 500.0);
  const auto isNearer = [&](double t, double distance) {
    return IsNearer(frame.At(t) * up, mesh_.clearance + distance);
  };
  const auto isColliding = [&](double t) { return IsTouching(frame.At(t) * up); };
  const auto findBoundary = [&](double free, double colliding) {
    return FindBoundary(free, colliding, std::max(1e-9, 1e-6 / way), isColliding);
  };

  std::vector<double> contacts;
  double t = 0;
  bool collides = isColliding(0);
  while (t < 1) {
    if (!collides) {
      // Here t is free, as FindEntry requires: either the start was tested, or the last contact
      // ended at a free time.
      const auto entry = FindEntry(t, 1, way, shortest, isNearer, isColliding);
      if (!entry) break;
      t = findBoundary(entry->free, entry->colliding);
    }
    contacts.push_back(t);
    if (onlyFirst) return contacts;
    for (collides = true; collides && t < 1;) {
      const double last = t;
      t = std::min(1.0, t + stride);
      collides = isColliding(t);
      // The free end lies behind the contact here and before it at the start, so each interval is
      // slightly too long rather than too short.
      if (!collides) t = findBoundary(t, last);
    }
    contacts.push_back(t);
  }
  return contacts;
}

krMeshChecker::WayOut krMeshChecker::GetWayOut(const krStaticPos& position,
                                               const Point& unitDirection) const {
  using Box = cadcam::kr3dBoundingBox<double>;
  Matrix placement = GetPlacement(position);
  // The direction in the piece's own axes. Pushing changes only the fourth column of the
  // placement, so it holds for all passes.
  const Point start = placement.GetColumn(3),
              own(unitDirection.Dot(placement.GetColumn(0)), unitDirection.Dot(placement.GetColumn(1)),
                  unitDirection.Dot(placement.GetColumn(2)));
  WayOut result{0, {}};
  // Starting from -1 lets the first pass run at distance 0. The loop ends with a pass that adds
  // nothing.
  for (double before = -1; before < result.distance;) {
    before = result.distance;
    // Set from the start each time, so that rounding errors don't add up over the passes.
    placement.SetColumn(3, start + unitDirection * before);
    const dt::krBoxDistance getGap(placement);
    // Those that may push the piece farthest come first.
    const auto getOrder = [&](const Box& box, const Box& other) {
      // Too far apart at this placement. Surfaces that the piece reaches only by being pushed are
      // met in the next pass.
      if (getGap(box, other) > mesh_.clearance) return HUGE_VAL;
      const double wayOut = dt::GetFarthestCorner(other, unitDirection).Dot(unitDirection) -
                            dt::GetFarthestCorner(box, -own).Transform(placement).Dot(unitDirection);
      // The negative of the largest total push this pair may need. With before 2, an overlap of 3
      // and clearance 1 it is -6, so the pair is dropped once the distance has reached 6.
      return -before - wayOut - mesh_.clearance;
    };
    mesh_.triangles->VisitNearestPairs(
        surfaces_.GetTree(), getOrder, [&] { return -result.distance - kLeft; },
        [&](uint32_t, krTriangleCorners piece, uint32_t, const krTriangleCorners& other) {
          for (Point* p : {&piece.p0, &piece.p1, &piece.p2}) p->Transform(placement);
          // The placement still stands at before, so the triangle has to catch up with what this
          // pass has added.
          piece = Move(piece, unitDirection * (result.distance - before));
          const double wayOut = cc::GetWayOut(piece, other, unitDirection, mesh_.clearance);
          if (wayOut <= kLeft) return;
          result.distance += wayOut;
          result.contact = dt::GetNearestPoints(Move(piece, unitDirection * wayOut), other, 1e308).b;
        });
    // Parts inside are looked for only when no surface holds the piece any more, since one corner
    // can't speak for a part that is cut.
    if (result.distance > before) continue;
    VisitFitting(placement, [&](std::span<const uint32_t> part) {
      const krTriangleCorners& first = surfaces_.GetTriangles()[part[0]];
      if (!BeginsInside(first, mesh_, placement)) return false;
      // It is free at that corner no sooner; the surfaces hold it where it comes out.
      result = {before + cc::GetWayOut(mesh_, placement, first.p0, unitDirection) + kLeft, first.p0};
      // One part is enough: the distance has grown, so another pass checks the surfaces and the
      // other parts from the new place.
      return true;
    });
  }
  return result;
}

bool IsMeshTouching(const krCollPrimitive& piece, const krStaticPos& position, const collTri& triangle) {
  const krCollMesh& mesh = *piece.GetPiece().As<krCollMesh>();
  const Matrix placement = GetPlacementOf(piece, mesh, position);
  // Most are far away, and for those a tree would take far longer than this.
  const double gap =
      dt::krBoxDistance(placement)(mesh.triangles->GetBoundingBox(), dt::GetTriangleBox(triangle));
  // The margin of kLeft keeps rounding from rejecting a triangle right at the clearance. One
  // inside the piece has overlapping boxes and gets through to the test below.
  if (gap > mesh.clearance + kLeft) return false;
  return IsNearerTo(cadcam::krTriangleTree({triangle}), mesh, placement, mesh.clearance) ||
         BeginsInside(triangle, mesh, placement);
}

}  // namespace cc
