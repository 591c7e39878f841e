#include "collision/checking/krcheckcolltool.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "cadcam/intersect/krparameterintervals.h"
#include "collision/checking/krcheckcollmesh.h"
#include "collision/checking/krstandingpiece.h"
#include "collision/primitives/krcontactfailure.h"

namespace cc {

namespace {

using namespace detail_;
using prof::Bewegung;

constexpr double kShortest = 1e-12;  // of a stretch of a move in which a tool collides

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
  Moving(const krCollPrimitive& primitive, const Motion& motion, double from, double to)
      : primitive_(primitive), motion_(motion), ball_(primitive, {}) {
    SetRange(from, to);
  }

  void SetRange(double from, double to) {
    from_ = from;
    to_ = to;
    middle_ = motion_.TippunktBei((from + to) / 2);
    ball_ = Ball(primitive_, middle_);
    ball_.radius += (to - from) / 2 *
                    (motion_.way.Length() + motion_.GetDrehwinkel() * std::abs(Ball::GetHeight(primitive_)));
  }

  // False only where nothing within the box or of the triangle can be touched.
  bool MayTouch(const Box& box) const { return ball_.MayTouch(box) && CrossesNearestPlane(BoxReach(box)); }
  bool MayTouch(const collTri& triangle) const {
    return CrossesNearestPlane(TriangleReach(triangle)) && CrossesPlaneOf(triangle);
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
    const double distance = plane.distance;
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
  double from_, to_;
  Tippunkt middle_;
  Ball ball_;  // around all places of the piece
};

// Calls visit(triangle's number) for each triangle that the piece touches where it stands, perhaps several
// times for large ones, until it returns true. Returns whether it did.
template <class Visit>
bool VisitTouched(const CollOptMesh& mesh, const Standing& piece, const Visit& visit) {
  // Several parts of a long triangle may lie near the piece: the whole one is asked for once.
  std::array<uint32_t, 16> missed;
  missed.fill(~0u);
  size_t next = 0;
  return mesh.GetTree().Visit([&](const Box& box) { return piece.MayTouch(box); },
                              [&](uint32_t number, const collTri& part) {
                                if (std::ranges::find(missed, number) != missed.end()) return false;
                                if (!piece.MayTouch(part)) return false;
                                if (piece.IsTouching(mesh.GetTriangles()[number])) return visit(number);
                                missed[next++ % missed.size()] = number;
                                return false;
                              });
}

template <class IsColliding>
uint32_t GetPartMask(const krCollTool& tool, const IsColliding& isColliding) {
  uint32_t mask = 0;
  for (int part = 0; part < krCollTool::PartCount; ++part) {
    if (isColliding(tool.GetPrimitives(static_cast<krCollTool::Part>(part)))) mask |= 1u << part;
  }
  return mask;
}

}  // namespace

bool CheckPosition(const CollOptMesh& mesh, krCollPrimitives primitives, const krStaticPos& position,
                   uint32_t* touched) try {
  const Tippunkt tip(position.point, position.axis);
  return std::any_of(primitives.begin(), primitives.end(), [&](const krCollPrimitive& primitive) {
    if (IsMesh(primitive)) return krMeshChecker(mesh, primitive).IsTouching(position);
    return VisitTouched(mesh, Standing(primitive, tip), [&](uint32_t number) {
      if (touched) *touched = number;
      return true;
    });
  });
} catch (...) {
  ThrowContactFailure();
}

bool CheckMove(const CollOptMesh& mesh, krCollPrimitives primitives, const krDynamicPos& move) try {
  const Motion motion(move);
  return std::any_of(primitives.begin(), primitives.end(), [&](const krCollPrimitive& primitive) {
    if (IsMesh(primitive)) return !krMeshChecker(mesh, primitive).GetContacts(move, true).empty();
    const Moving piece(primitive, motion, 0, 1);
    return mesh.GetTree().Visit([&](const Box& box) { return piece.MayTouch(box); },
                                [&](uint32_t number, const collTri& part) {
                                  if (!piece.MayTouch(part)) return false;
                                  bool isTouching = false;
                                  piece.VisitContacts(mesh.GetTriangles()[number],
                                                      [&](double, double) { isTouching = true; });
                                  return isTouching;
                                });
  });
} catch (...) {
  ThrowContactFailure();
}

uint32_t CheckPositionParts(const CollOptMesh& mesh, const krCollTool& tool, const krStaticPos& position) {
  return GetPartMask(tool, [&](krCollPrimitives part) { return CheckPosition(mesh, part, position); });
}

uint32_t CheckMoveParts(const CollOptMesh& mesh, const krCollTool& tool, const krDynamicPos& move) {
  return GetPartMask(tool, [&](krCollPrimitives part) { return CheckMove(mesh, part, move); });
}

std::vector<uint32_t> GetCollidingTriangles(const CollOptMesh& mesh, krCollPrimitives primitives,
                                            const krStaticPos& position) try {
  const Tippunkt tip(position.point, position.axis);
  std::vector<uint32_t> touched;
  for (const krCollPrimitive& primitive : primitives) {
    if (IsMesh(primitive)) {
      krMeshChecker(mesh, primitive).CollectTouched(position, touched);
      continue;
    }
    VisitTouched(mesh, Standing(primitive, tip), [&](uint32_t number) {
      touched.push_back(number);
      return false;
    });
  }
  std::sort(touched.begin(), touched.end());
  touched.erase(std::unique(touched.begin(), touched.end()), touched.end());
  return touched;
} catch (...) {
  ThrowContactFailure();
}

bool IsTouching(krCollPrimitives primitives, const krStaticPos& position, const collTri& triangle) try {
  const Tippunkt tip(position.point, position.axis);
  return std::any_of(primitives.begin(), primitives.end(), [&](const krCollPrimitive& primitive) {
    if (IsMesh(primitive)) return IsMeshTouching(primitive, position, triangle);
    return Standing(primitive, tip).IsTouching(triangle);
  });
} catch (...) {
  ThrowContactFailure();
}

double GetCollisionFreeFraction(const CollOptMesh& mesh, krCollPrimitives primitives,
                                const krDynamicPos& move) try {
  const Motion motion(move);
  double free = 1;
  for (const krCollPrimitive& primitive : primitives) {
    if (IsMesh(primitive)) {
      const auto contacts = krMeshChecker(mesh, primitive).GetContacts(move, true);
      if (!contacts.empty()) free = std::min(free, contacts[0]);
      if (free <= kShortest) return 0;
      continue;
    }
    Moving piece(primitive, motion, 0, free);
    mesh.GetTree().Visit([&](const Box& box) { return piece.MayTouch(box); },
                         [&](uint32_t number, const collTri& part) {
                           if (!piece.MayTouch(part)) return false;
                           const double before = free;
                           piece.VisitContacts(mesh.GetTriangles()[number], [&](double from, double to) {
                             if (to - from > kShortest) free = std::min(free, from);
                           });
                           if (free < before) piece.SetRange(0, free);
                           return free <= kShortest;
                         });
    if (free <= kShortest) return 0;
  }
  return free;
} catch (...) {
  ThrowContactFailure();
}

std::vector<double> GetCheckInfo(const CollOptMesh& mesh, krCollPrimitives primitives,
                                 const krDynamicPos& move) try {
  using namespace cadcam::krContourArcFitterInternal;
  const Motion motion(move);
  std::vector<double> colliding;
  for (const krCollPrimitive& primitive : primitives) {
    if (IsMesh(primitive)) {
      const auto contacts = krMeshChecker(mesh, primitive).GetContacts(move, false);
      for (size_t i = 0; i < contacts.size(); i += 2) {
        if (contacts[i + 1] - contacts[i] > kShortest)
          AddInterval(colliding, contacts[i], contacts[i + 1], kShortest);
      }
      continue;
    }
    // Only stretches in which no triangle was found yet are asked for.
    std::vector<Moving> open;
    const auto findOpen = [&] {
      std::vector<double> ends{0, 1};
      for (size_t i = 0; i < colliding.size(); i += 2) {
        SubtractInterval(ends, colliding[i], colliding[i + 1], kShortest);
      }
      open.clear();
      for (size_t i = 0; i < ends.size(); i += 2) open.emplace_back(primitive, motion, ends[i], ends[i + 1]);
    };
    const auto mayTouch = [&](const auto& reach) {
      return std::any_of(open.begin(), open.end(),
                         [&](const Moving& piece) { return piece.MayTouch(reach); });
    };
    findOpen();
    mesh.GetTree().Visit([&](const Box& box) { return mayTouch(box); },
                         [&](uint32_t number, const collTri& part) {
                           if (!mayTouch(part)) return false;
                           const std::vector<double> before = colliding;
                           for (const Moving& piece : open) {
                             piece.VisitContacts(mesh.GetTriangles()[number], [&](double from, double to) {
                               if (to - from > kShortest) AddInterval(colliding, from, to, kShortest);
                             });
                           }
                           if (colliding != before) findOpen();
                           return open.empty();
                         });
  }
  return colliding;
} catch (...) {
  ThrowContactFailure();
}

}  // namespace cc
