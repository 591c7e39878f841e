// A piece of a tool on its way from one position to another. Only the sources beside it include it.
#pragma once

#include <algorithm>
#include <cmath>

#include "collision/checking/krstandingpiece.h"
#include "collision/contact/bewegung.h"
#include "collision/primitives/krdynamicpos.h"

namespace cc::detail_ {

using prof::Bewegung;

// A tool on its way.
struct Motion : Bewegung {
  explicit Motion(const krDynamicPos& move)
      : Bewegung(move.GetStart().point, move.GetStart().axis, move.GetEnd().point, move.GetEnd().axis),
        way(move.GetEnd().point - move.GetStart().point),
        turn(move.GetStart().axis.Cross(move.GetEnd().axis)) {
    if (const double sine = turn.Length(); sine > 0) turn *= GetDrehwinkel() / sine;
  }
  Vektor way, turn;  // the turn points along the axis about which the tool turns, and is as long as the angle
};

// A piece of a tool during a part of its move, which the caller may shorten.
class Moving {
 public:
  // Something may touch it already where it comes as near as the room.
  Moving(const krCollPrimitive& primitive, const Motion& motion, double from, double to, double room = 0)
      : primitive_(primitive),
        motion_(motion),
        room_(room),
        isBall_(primitive.GetPiece().As<krCollSphere>()),
        ball_(primitive, {}),
        cylinder_(primitive, {}) {
    SetRange(from, to);
  }

  void SetRange(double from, double to) {
    from_ = from;
    to_ = to;
    start_ = motion_.TippunktBei(from);
    middle_ = motion_.TippunktBei((from + to) / 2);
    end_ = motion_.TippunktBei(to);
    ball_ = Ball(primitive_, middle_);
    const double half = (to - from) / 2, way = motion_.way.Length(), angle = motion_.GetDrehwinkel();
    bend_ = half * half * angle * angle / 2 * primitive_.GetElement().GetHuellradius();
    ball_.radius += room_ + half * (way + angle * std::abs(Ball::GetHeight(primitive_)));
    if (isBall_) return;
    cylinder_ = Cylinder(primitive_, middle_);
    cylinder_.radius +=
        room_ +
        half * (way + angle * (std::max(std::abs(primitive_.GetBottom()), std::abs(primitive_.GetTop())) +
                               cylinder_.radius));
  }

  // False only where nothing within the box and the slab, or of the triangle, can be touched.
  bool MayTouch(const Box& box, const cadcam::krSlab& slab) const {
    if (!ball_.MayTouch(box)) return false;
    Extent extent(primitive_, slab.normal);
    extent.Add(start_);
    extent.Add(end_);
    if (!extent.MayTouch(slab, bend_ + room_ + kLeft)) return false;
    const BoxReach reach(box);
    return (isBall_ || cylinder_.MayTouch(reach)) && CrossesNearestPlane(reach);
  }
  bool MayTouch(const collTri& triangle) const {
    const bool isNear = isBall_ ? SquaredDistance(cadcam::ClosestPointOnTriangle3d(triangle, ball_.centre),
                                                  ball_.centre) <= ball_.radius * ball_.radius
                                : cylinder_.MayTouch(TriangleReach(triangle));
    return isNear && CrossesNearestPlane(TriangleReach(triangle)) && CrossesPlaneOf(triangle);
  }

  // The triangle, of which this part lies near.
  bool IsTouching(const collTri& triangle, const collTri& part) const {
    bool isTouching = false;
    if (MayTouch(part)) VisitContacts(triangle, [&](double, double) { isTouching = true; });
    return isTouching;
  }

  // Calls visit(from, to) for each stretch in which the piece touches the triangle, in ascending order.
  template <class Visit>
  void VisitContacts(const collTri& triangle, const Visit& visit) const {
    if (StaysBeyondEnds(triangle)) return;
    prof::Dreieck simplex = MakeSimplex(triangle);
    if (const prof::HohlWerkzeug* hollow = primitive_.GetHollow()) {
      for (const auto& [from, to] : hollow->KollisionsIntervalle(motion_, simplex.GetEcken(), from_, to_)) {
        visit(from, to);
      }
    } else if (const auto range = motion_.KollisionsIntervall(primitive_.GetElement(), simplex, from_, to_)) {
      visit(range->first, range->second);
    }
  }

 private:
  template <class Reach>
  bool CrossesNearestPlane(const Reach& reach) const {
    return MayCross(
        [&](const Tippunkt& tip) {
          TouchingPlane plane(primitive_, tip, reach.middle);
          plane.distance -= reach(plane.normal);
          return plane;
        },
        from_, to_, middle_);
  }
  // Of the many long triangles beside which a tool cuts, most are told by their own planes only.
  bool CrossesPlaneOf(const collTri& triangle) const {
    const Vektor normal = GetPlaneNormal(triangle);
    return MayCross([&](const Tippunkt& tip) { return TouchingPlane(primitive_, tip, triangle, normal); },
                    from_, to_, middle_);
  }

  // In the time that the piece needs to cross its distance from a plane, it can't touch what lies behind.
  template <class GetPlane>
  bool MayCross(const GetPlane& getPlane, double from, double to, const Tippunkt& tip) const {
    const TouchingPlane plane = getPlane(tip);
    const double distance = plane.distance - room_;
    if (!(distance > 0)) return true;
    const double half = (to - from) / 2, along = plane.normal.Dot(motion_.way);
    double ahead = along * half, behind = -along * half;
    if (motion_.GetDrehwinkel() > 0) {
      // A point of the piece moves along the normal as fast as it reaches from the tip in this direction,
      // which itself turns against the piece.
      const Vektor lever = plane.normal.Cross(motion_.turn);
      const double bend =
          motion_.GetDrehwinkel() * half / 2 * lever.Length() * primitive_.GetElement().GetHuellradius();
      ahead += (GetReach(primitive_, tip, lever) + bend) * half;
      behind += (GetReach(primitive_, tip, -lever) + bend) * half;
    }
    if (ahead <= distance && behind <= distance) return false;
    constexpr double kShortestRange = 1.0 / 64;
    if (to - from < kShortestRange) return true;
    const double middle = from + half;
    const auto mayTouch = [&](double start, double end) {
      return MayCross(getPlane, start, end, motion_.TippunktBei((start + end) / 2));
    };
    return (ahead > distance && mayTouch(middle + half * distance / ahead, to)) ||
           (behind > distance && mayTouch(from, middle - half * distance / behind));
  }

  // Whether the triangle stays below the piece or above it all the time.
  bool StaysBeyondEnds(const collTri& triangle) const {
    return StaysBeyond(triangle, primitive_.GetBottom(), -1) || StaysBeyond(triangle, primitive_.GetTop(), 1);
  }
  bool StaysBeyond(const collTri& triangle, double height, double side) const {
    const Tippunkt start = motion_.TippunktBei(from_), end = motion_.TippunktBei(to_);
    const auto isBeyond = [&](const Tippunkt& tip, const Vektor& corner) {
      return side * (tip.z.Dot(corner - tip.ursprung) - height) >= -kPlane;
    };
    for (const Vektor& corner : {triangle.p0, triangle.p1, triangle.p2}) {
      if (!isBeyond(start, corner) || !isBeyond(end, corner)) return false;
    }
    if (motion_.GetDrehwinkel() == 0) return true;
    // A corner that lies in the plane at both ends can be on either side between them without a crossing.
    for (const Vektor& corner : {triangle.p0, triangle.p1, triangle.p2}) {
      if (!isBeyond(middle_, corner)) return false;
      if (!motion_.HoehenDurchgaenge(corner, height, from_, to_).empty()) return false;
    }
    return true;
  }

  const krCollPrimitive& primitive_;
  const Motion& motion_;
  double room_;
  double from_, to_;
  Tippunkt start_, middle_, end_;
  double bend_;  // while the axis turns, points leave the straight way between the ends so far
  bool isBall_;
  Ball ball_;  // around all places of the piece
  Cylinder cylinder_;
};

}  // namespace cc::detail_
