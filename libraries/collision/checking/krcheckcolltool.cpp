#include "collision/checking/krcheckcolltool.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "cadcam/contours/krparameterintervals.h"
#include "collision/contact/dreieck.h"

namespace cc {

namespace {

using prof::Bewegung;
using prof::Tippunkt;
using prof::Vektor;
using Box = cadcam::kr3dBoundingBox<double>;

constexpr double kPlane = 1e-12;       // mm; so close to a plane a corner lies in it
constexpr double kShortest = 1e-12;    // of a stretch of a move in which a tool collides
constexpr double kLeft = 1e-7;         // mm; a contact that ends sooner is left already
constexpr double kEverywhere = 1e308;  // no limit

// A box or a triangle: its middle, and how far it reaches from there against a direction.
struct BoxReach {
  explicit BoxReach(const Box& box) : middle((box.min + box.max) * 0.5), half((box.max - box.min) * 0.5) {}
  double operator()(const Vektor& n) const {
    return std::abs(n.x) * half.x + std::abs(n.y) * half.y + std::abs(n.z) * half.z;
  }
  Vektor middle, half;
};
struct TriangleReach {
  explicit TriangleReach(const collTri& triangle)
      : middle((triangle.p0 + triangle.p1 + triangle.p2) * (1 / 3.0)), triangle(triangle) {}
  double operator()(const Vektor& n) const {
    return n.Dot(middle) - std::min({n.Dot(triangle.p0), n.Dot(triangle.p1), n.Dot(triangle.p2)});
  }
  Vektor middle;
  const collTri& triangle;
};

prof::Dreieck MakeSimplex(const collTri& triangle) {
  return {triangle.p0, triangle.p1, triangle.p2};
}

// The plane that touches a piece of the tool where it is nearest to a point.
struct TouchingPlane {
  TouchingPlane(const krCollElement& element, const Tippunkt& tip, const Vektor& point) {
    const auto contact = element.GetBody().AbstandPunkt(prof::punktInWerkzeug(tip, point));
    distance = contact.abstand;
    normal = prof::richtungInWelt(tip, contact.normale);
  }
  double distance;
  Vektor normal;
};

// A piece of a tool at one position.
class Standing {
 public:
  Standing(const krCollElement& element, const Tippunkt& tip) : element_(element), tip_(tip) {}

  void MoveTo(const Vektor& point) { tip_.ursprung = point; }

  // False only where nothing within the reach can be touched.
  template <class Reach>
  bool MayTouch(const Reach& reach) const {
    const TouchingPlane plane(element_, tip_, reach.middle);
    return plane.distance <= reach(plane.normal);
  }

  bool IsTouching(const collTri& triangle) const {
    if (IsBeyondEnds(triangle)) return false;
    prof::Dreieck simplex = MakeSimplex(triangle);
    if (!(simplex.AbstandWerkzeug(tip_, element_.GetBody()).abstand <= 0)) return false;
    return !element_.GetHollow() || !element_.GetHollow()->IsInBohrung(tip_, simplex.GetEcken());
  }

  // How far the piece must go along a unit direction to leave a triangle that it touches; 0 if it has left it
  // already.
  double GetWayOut(const collTri& triangle, const Vektor& direction) const {
    prof::Dreieck simplex = MakeSimplex(triangle);
    const auto touching =
        simplex.KollisionsIntervall(tip_, element_.GetBody(), prof::richtungInWerkzeug(tip_, direction));
    const double way = touching ? touching->second : 0;
    if (!(way > kLeft)) return 0;
    if (!element_.GetHollow()) return way;
    const Bewegung motion(tip_.ursprung, tip_.z, tip_.ursprung + direction * way, tip_.z);
    const auto walls = element_.GetHollow()->KollisionsIntervalle(motion, simplex.GetEcken());
    return walls.empty() || walls[0].first * way > kLeft ? 0 : walls[0].second * way;
  }

  Vektor GetContactPoint(const collTri& triangle) const {
    return MakeSimplex(triangle).AbstandWerkzeug(tip_, element_.GetBody()).punkt;
  }

 private:
  bool IsBeyondEnds(const collTri& triangle) const {
    const auto heightOf = [&](const Vektor& corner) { return tip_.z.Dot(corner - tip_.ursprung); };
    const auto [low, high] =
        std::minmax({heightOf(triangle.p0), heightOf(triangle.p1), heightOf(triangle.p2)});
    return high <= element_.GetBottom() + kPlane || low >= element_.GetTop() - kPlane;
  }

  const krCollElement& element_;
  Tippunkt tip_;
};

// A tool on its way.
struct Motion : Bewegung {
  explicit Motion(const krDynamicPos& move)
      : Bewegung(move.GetStart().point, move.GetStart().axis, move.GetEnd().point, move.GetEnd().axis),
        way(move.GetEnd().point - move.GetStart().point) {}
  Vektor way;
};

// A piece of a tool during a part of its move, which the caller may shorten.
class Moving {
 public:
  Moving(const krCollElement& element, const Motion& motion, double from, double to)
      : element_(element),
        motion_(motion),
        turn_(motion.GetDrehwinkel() * element.GetBody().GetHuellradius()) {
    SetRange(from, to);
  }

  void SetRange(double from, double to) {
    from_ = from;
    to_ = to;
    middle_ = motion_.TippunktBei((from + to) / 2);
  }

  template <class Reach>
  bool MayTouch(const Reach& reach) const {
    return MayTouch(reach, from_, to_, middle_);
  }

  // Calls visit(from, to) for each stretch in which the piece touches the triangle, in ascending order.
  template <class Visit>
  void VisitContacts(const collTri& triangle, const Visit& visit) const {
    if (StaysBeyondEnds(triangle)) return;
    prof::Dreieck simplex = MakeSimplex(triangle);
    if (const prof::HohlWerkzeug* hollow = element_.GetHollow()) {
      for (const auto& [from, to] : hollow->KollisionsIntervalle(motion_, simplex.GetEcken(), from_, to_)) {
        visit(from, to);
      }
    } else if (const auto range = motion_.KollisionsIntervall(element_.GetBody(), simplex, from_, to_)) {
      visit(range->first, range->second);
    }
  }

 private:
  // In the time that the piece needs to cross its distance from the reach, it can't touch.
  template <class Reach>
  bool MayTouch(const Reach& reach, double from, double to, const Tippunkt& tip) const {
    const TouchingPlane plane(element_, tip, reach.middle);
    const double distance = plane.distance - reach(plane.normal);
    if (distance <= 0) return true;
    const double half = (to - from) / 2, along = plane.normal.Dot(motion_.way);
    const double ahead = (turn_ + along) * half, behind = (turn_ - along) * half;
    if (ahead <= distance && behind <= distance) return false;
    constexpr double kShortestRange = 1.0 / 64;
    if (to - from < kShortestRange) return true;
    const double middle = from + half;
    const auto mayTouch = [&](double start, double end) {
      return MayTouch(reach, start, end, motion_.TippunktBei((start + end) / 2));
    };
    return (ahead > distance && mayTouch(middle + half * distance / ahead, to)) ||
           (behind > distance && mayTouch(from, middle - half * distance / behind));
  }

  // Whether the triangle stays below the piece or above it all the time.
  bool StaysBeyondEnds(const collTri& triangle) const {
    return StaysBeyond(triangle, element_.GetBottom(), -1) || StaysBeyond(triangle, element_.GetTop(), 1);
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
    for (const Vektor& corner : {triangle.p0, triangle.p1, triangle.p2}) {
      if (!motion_.HoehenDurchgaenge(corner, height, from_, to_).empty()) return false;
    }
    return true;
  }

  const krCollElement& element_;
  const Motion& motion_;
  double turn_;  // no point of the piece travels farther while the axis turns
  double from_, to_;
  Tippunkt middle_;
};

// Calls visit(triangle's number) for each triangle that the piece touches where it stands, perhaps several
// times for large ones, until it returns true. Returns whether it did.
template <class Visit>
bool VisitTouched(const CollOptMesh& mesh, const Standing& piece, const Visit& visit) {
  return mesh.GetTree().Visit([&](const Box& box) { return piece.MayTouch(BoxReach(box)); },
                              [&](uint32_t number, const collTri& part) {
                                return piece.MayTouch(TriangleReach(part)) &&
                                       piece.IsTouching(mesh.GetTriangles()[number]) && visit(number);
                              });
}

template <class IsColliding>
uint32_t GetPartMask(const krCollTool& tool, const IsColliding& isColliding) {
  uint32_t mask = 0;
  for (int part = 0; part < krCollTool::PartCount; ++part) {
    if (isColliding(tool.GetElements(static_cast<krCollTool::Part>(part)))) mask |= 1u << part;
  }
  return mask;
}

}  // namespace

bool CheckPosition(const CollOptMesh& mesh, krCollElements elements, const krStaticPos& position) {
  const Tippunkt tip(position.point, position.axis);
  return std::any_of(elements.begin(), elements.end(), [&](const krCollElement& element) {
    return VisitTouched(mesh, Standing(element, tip), [](uint32_t) { return true; });
  });
}

bool CheckMove(const CollOptMesh& mesh, krCollElements elements, const krDynamicPos& move) {
  const Motion motion(move);
  return std::any_of(elements.begin(), elements.end(), [&](const krCollElement& element) {
    const Moving piece(element, motion, 0, 1);
    return mesh.GetTree().Visit([&](const Box& box) { return piece.MayTouch(BoxReach(box)); },
                                [&](uint32_t number, const collTri& part) {
                                  if (!piece.MayTouch(TriangleReach(part))) return false;
                                  bool isTouching = false;
                                  piece.VisitContacts(mesh.GetTriangles()[number],
                                                      [&](double, double) { isTouching = true; });
                                  return isTouching;
                                });
  });
}

uint32_t CheckPositionParts(const CollOptMesh& mesh, const krCollTool& tool, const krStaticPos& position) {
  return GetPartMask(tool, [&](krCollElements part) { return CheckPosition(mesh, part, position); });
}

uint32_t CheckMoveParts(const CollOptMesh& mesh, const krCollTool& tool, const krDynamicPos& move) {
  return GetPartMask(tool, [&](krCollElements part) { return CheckMove(mesh, part, move); });
}

std::vector<uint32_t> GetCollidingTriangles(const CollOptMesh& mesh, krCollElements elements,
                                            const krStaticPos& position) {
  const Tippunkt tip(position.point, position.axis);
  std::vector<uint32_t> touched;
  for (const krCollElement& element : elements) {
    VisitTouched(mesh, Standing(element, tip), [&](uint32_t number) {
      touched.push_back(number);
      return false;
    });
  }
  std::sort(touched.begin(), touched.end());
  touched.erase(std::unique(touched.begin(), touched.end()), touched.end());
  return touched;
}

bool IsTouching(krCollElements elements, const krStaticPos& position, const collTri& triangle) {
  const Tippunkt tip(position.point, position.axis);
  return std::any_of(elements.begin(), elements.end(), [&](const krCollElement& element) {
    return Standing(element, tip).IsTouching(triangle);
  });
}

double GetCollisionFreeFraction(const CollOptMesh& mesh, krCollElements elements, const krDynamicPos& move) {
  const Motion motion(move);
  double free = 1;
  for (const krCollElement& element : elements) {
    Moving piece(element, motion, 0, free);
    mesh.GetTree().Visit([&](const Box& box) { return piece.MayTouch(BoxReach(box)); },
                         [&](uint32_t number, const collTri& part) {
                           if (!piece.MayTouch(TriangleReach(part))) return false;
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
}

std::vector<double> GetCheckInfo(const CollOptMesh& mesh, krCollElements elements, const krDynamicPos& move) {
  using namespace cadcam::krContourArcFitterInternal;
  const Motion motion(move);
  std::vector<double> colliding;
  for (const krCollElement& element : elements) {
    // Only stretches in which no triangle was found yet are asked for.
    std::vector<Moving> open;
    const auto findOpen = [&] {
      std::vector<double> ends{0, 1};
      for (size_t i = 0; i < colliding.size(); i += 2) {
        SubtractInterval(ends, colliding[i], colliding[i + 1], kShortest);
      }
      open.clear();
      for (size_t i = 0; i < ends.size(); i += 2) open.emplace_back(element, motion, ends[i], ends[i + 1]);
    };
    const auto mayTouch = [&](const auto& reach) {
      return std::any_of(open.begin(), open.end(),
                         [&](const Moving& piece) { return piece.MayTouch(reach); });
    };
    findOpen();
    mesh.GetTree().Visit([&](const Box& box) { return mayTouch(BoxReach(box)); },
                         [&](uint32_t number, const collTri& part) {
                           if (!mayTouch(TriangleReach(part))) return false;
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
}

krRetraction Retract(const CollOptMesh& mesh, krCollElements elements, const krStaticPos& position,
                     const krPoint& direction) {
  const Vektor unit = direction.Normalized();
  const Tippunkt start(position.point, position.axis);
  double way = 0;
  const krCollElement* lastElement = nullptr;
  uint32_t lastTriangle = 0;
  // Where nothing touches any more does not depend on the order in which triangles push the tool there. Those
  // farthest ahead push it most.
  const auto push = [&](const krCollElement& element) {
    const double before = way;
    Standing piece(element, start);
    piece.MoveTo(start.ursprung + unit * way);
    mesh.GetTree().VisitNearest(
        [&](const Box& box) {
          const BoxReach reach(box);
          return piece.MayTouch(reach) ? -unit.Dot(reach.middle) - reach(unit) : HUGE_VAL;
        },
        [] { return kEverywhere; },
        [&](uint32_t number, const collTri& part) {
          const collTri& triangle = mesh.GetTriangles()[number];
          if (!piece.MayTouch(TriangleReach(part)) || !piece.IsTouching(triangle)) return;
          const double wayOut = piece.GetWayOut(triangle, unit);
          if (wayOut == 0) return;
          way += wayOut;
          piece.MoveTo(start.ursprung + unit * way);
          lastElement = &element;
          lastTriangle = number;
        });
    return way > before;
  };
  // Done when all pieces in a row are free at the same place.
  for (size_t i = 0, free = 0; free < elements.size(); i = (i + 1) % elements.size()) {
    free = push(elements[i]) ? 0 : free + 1;
  }
  if (!lastElement) return {0, {}};
  Standing piece(*lastElement, start);
  piece.MoveTo(start.ursprung + unit * way);
  return {way / direction.Length(), piece.GetContactPoint(mesh.GetTriangles()[lastTriangle])};
}

}  // namespace cc
