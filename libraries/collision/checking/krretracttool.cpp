#include "collision/checking/krretracttool.h"

#include "collision/checking/krcheckcollmesh.h"
#include "collision/checking/krcheckcolltool.h"
#include "collision/checking/krstandingpiece.h"
#include "collision/primitives/krcontactfailure.h"

namespace cc {

namespace {

using namespace detail_;

// A tool that goes on along a face of many strips is held by one after the other, and each begins a new
// round.
constexpr int kManyRounds = 20;

Vektor GetNearestPoint(const Box& box, const Vektor& p) {
  const auto clamp = [](double value, double low, double high) {
    return value < low ? low : value > high ? high : value;
  };
  return {clamp(p.x, box.min.x, box.max.x), clamp(p.y, box.min.y, box.max.y),
          clamp(p.z, box.min.z, box.max.z)};
}

// A piece of a tool that goes along a unit direction until it has left everything that it touches.
class Leaving : public Standing {
 public:
  Leaving(const krCollPrimitive& primitive, const Tippunkt& tip, const Vektor& direction)
      : Standing(primitive, tip), direction_(direction), back_(GetReach(primitive, tip, -direction)) {}

  // How far the piece reaches from the tip against the direction.
  double GetBack() const { return back_; }
  bool IsHollow() const { return primitive_.GetHollow(); }

  void MoveTo(const Vektor& point) {
    ball_.centre += point - tip_.ursprung;
    tip_.ursprung = point;
  }

  struct WayOut {
    double longest;  // the piece has left everything when it has gone so far; 0 where it touches nothing
    bool isFinal;    // it will touch nothing there later on; true as well where that isn't asked
  };
  // Of what lies within the reach; when the piece has gone beyond, all of that is behind it.
  WayOut GetWayOut(const Box& box, double beyond, bool isAsked) const {
    const BoxReach reach(box);
    const Vektor way = GetNearestPoint(box, ball_.centre) - ball_.centre;
    if (way.SquaredLength() <= ball_.radius * ball_.radius) return GetWayOut(reach, beyond, isAsked);
    return {0, !isAsked || way.Dot(direction_) <= 0 || PassesBy(reach, way)};
  }
  template <class Reach>
  WayOut GetWayOut(const Reach& reach, double beyond, bool isAsked = true) const {
    const TouchingPlane plane(primitive_, tip_, reach.middle);
    const double depth = reach(plane.normal) - plane.distance, slope = -direction_.Dot(plane.normal);
    if (depth < 0) return {0, !isAsked || slope >= 0 || PassesBy(reach, plane.normal)};
    return {slope * beyond > depth ? depth / slope : beyond, true};
  }

  enum class Contact { Touching, Ahead, Passed };
  // Ahead is what the piece may touch later on.
  Contact GetContact(const collTri& triangle) const {
    if (IsBeyondEnds(triangle)) return Contact::Ahead;
    const auto getFree = [&](const Vektor& normal) {
      return normal.Dot(direction_) <= 0 ? Contact::Passed : Contact::Ahead;
    };
    // Beside smooth surfaces this tells most triangles.
    const TouchingPlane plane(primitive_, tip_, triangle, GetPlaneNormal(triangle));
    if (plane.distance > 0) return getFree(plane.normal);
    prof::Dreieck simplex = MakeSimplex(triangle);
    const prof::Kontakt contact = simplex.AbstandWerkzeug(tip_, primitive_.GetElement());
    if (!(contact.abstand <= 0)) return getFree(contact.normale);
    return IsHollow() && primitive_.GetHollow()->IsInBohrung(tip_, simplex.GetEcken()) ? Contact::Ahead
                                                                                       : Contact::Touching;
  }

  // How far the piece must go to leave a triangle that it touches; 0 if it has left it already. It has left
  // it for certain when it has gone beyond.
  double GetWayOut(const collTri& triangle, double beyond) const {
    prof::Dreieck simplex = MakeSimplex(triangle);
    const double way =
        simplex
            .Kollisionsende(tip_, primitive_.GetElement(), prof::richtungInWerkzeug(tip_, direction_), beyond)
            .value_or(0);
    if (!(way > kLeft)) return 0;
    if (!IsHollow()) return way;
    const prof::Bewegung motion(tip_.ursprung, tip_.z, tip_.ursprung + direction_ * way, tip_.z);
    const auto walls = primitive_.GetHollow()->KollisionsIntervalle(motion, simplex.GetEcken());
    return walls.empty() || walls[0].first * way > kLeft ? 0 : walls[0].second * way;
  }

  Vektor GetContactPoint(const collTri& triangle) const {
    return MakeSimplex(triangle).AbstandWerkzeug(tip_, primitive_.GetElement()).punkt;
  }

 private:
  // Whether a plane along the direction parts the piece from the reach, which lies roughly towards a vector.
  template <class Reach>
  bool PassesBy(const Reach& reach, const Vektor& towards) const {
    const Vektor side = towards - direction_ * direction_.Dot(towards);
    // Of what lies straight ahead nothing but rounding is left, which can point anywhere.
    if (side.SquaredLength() <= 1e-8 * towards.SquaredLength()) return false;
    return side.Dot(reach.middle - tip_.ursprung) - reach(side) > GetReach(primitive_, tip_, side);
  }

  Vektor direction_;
  double back_;
};

// A tool that goes along a unit direction until it is free. Where that is does not depend on the order in
// which triangles push it there.
class LeavingTool {
 public:
  LeavingTool(const CollOptMesh& mesh, krCollPrimitives primitives, const krStaticPos& start,
              const Vektor& direction)
      : mesh_(mesh), start_(start), direction_(direction), tip_(start.point) {
    pieces_.reserve(primitives.size());
    for (const krCollPrimitive& primitive : primitives) {
      if (!IsMesh(primitive)) pieces_.emplace_back(primitive, Tippunkt(start.point, start.axis), direction);
    }
  }

  double GetWay() const { return way_; }
  // The last point that held the tool.
  Vektor GetContactPoint() const {
    return holder_ ? holder_->GetContactPoint(mesh_.GetTriangles()[triangle_]) : meshContact_;
  }

  // Pushes all pieces but meshes out of the triangles that they touch. Returns whether they are free for
  // certain then.
  bool PushPieces() {
    const double before = way_;
    isFinal_ = true;
    // Those that may push the tool farthest come first.
    mesh_.GetTree().VisitNearest([&](const Box& box) { return -GetLongestWay(box); },
                                 [&] { return -way_ - kLeft; },
                                 [&](uint32_t number, const collTri& part) { LeaveTriangle(number, part); });
    return way_ == before || isFinal_;
  }
  // Goes on to where nothing holds these pieces any more without a break, or just before: the next round is
  // to find what held them last.
  void Sweep(krCollPrimitives pieces) {
    double length = 0;
    for (const Leaving& piece : pieces_) {
      length = std::max(length, piece.GetBack() + GetFront(BoxReach(mesh_.GetTriangleBox())));
    }
    if (length <= kLeft) return;
    const std::vector<double> held =
        GetCheckInfo(mesh_, pieces, {tip_, tip_ + direction_ * length, start_.axis});
    double end = 0;
    for (size_t i = 0; i < held.size() && held[i] * length <= end + kLeft; i += 2) end = held[i + 1] * length;
    GoOn(std::max(0.0, end - 1000 * kLeft));
  }
  // The same for a piece that is a mesh. Returns whether it held the tool.
  bool PushMesh(const krCollPrimitive& piece) {
    const auto wayOut =
        krMeshChecker(mesh_, piece).GetWayOut({tip_, start_.axis, start_.reference}, direction_);
    if (wayOut.distance == 0) return false;
    GoOn(wayOut.distance);
    holder_ = nullptr;
    meshContact_ = wayOut.contact;
    return true;
  }

 private:
  void GoOn(double distance) {
    way_ += distance;
    tip_ = start_.point + direction_ * way_;
    for (Leaving& piece : pieces_) piece.MoveTo(tip_);
  }

  template <class Reach>
  double GetFront(const Reach& reach) const {
    return direction_.Dot(reach.middle - tip_) + reach(-direction_);
  }

  // From the start until all pieces have left the box; -HUGE_VAL for one that none of them touches.
  double GetLongestWay(const Box& box) {
    const double front = GetFront(BoxReach(box));
    double longest = kLeft, longestAhead = 0;
    for (const Leaving& piece : pieces_) {
      const double beyond = piece.GetBack() + front;
      if (beyond <= longest) continue;
      const auto [wayOut, isFinal] = piece.GetWayOut(box, beyond, isFinal_);
      double& longer = isFinal ? longest : longestAhead;
      longer = std::max(longer, isFinal ? wayOut : beyond);
    }
    if (longest > kLeft) return way_ + std::max(longest, longestAhead);
    if (longestAhead > 0) isFinal_ = false;
    return -HUGE_VAL;
  }

  void LeaveTriangle(uint32_t number, const collTri& part) {
    const TriangleReach reach(part);
    const collTri& triangle = mesh_.GetTriangles()[number];
    // The lower pieces of a tool that is drawn back leave a triangle last.
    for (auto piece = pieces_.rbegin(); piece != pieces_.rend(); ++piece) {
      const double beyond = piece->GetBack() + GetFront(reach);
      if (beyond <= kLeft) continue;
      const auto [longest, isFinal] = piece->GetWayOut(reach, beyond, isFinal_);
      isFinal_ &= isFinal;
      if (longest <= kLeft) continue;
      const Leaving::Contact contact = piece->GetContact(triangle);
      isFinal_ &= contact != Leaving::Contact::Ahead && !piece->IsHollow();
      if (contact != Leaving::Contact::Touching) continue;
      const TriangleReach whole(triangle);
      const double wayOut =
          piece->GetWayOut(triangle, piece->GetWayOut(whole, piece->GetBack() + GetFront(whole)).longest);
      if (wayOut == 0) continue;
      GoOn(wayOut);
      holder_ = &*piece;
      triangle_ = number;
    }
  }

  const CollOptMesh& mesh_;
  const krStaticPos start_;
  const Vektor direction_;
  std::vector<Leaving> pieces_;
  double way_ = 0;
  Vektor tip_;
  bool isFinal_ = true;  // of all that was looked at no piece will touch anything later on
  const Leaving* holder_ = nullptr;
  uint32_t triangle_ = 0;
  Vektor meshContact_;
};

}  // namespace

krRetraction Retract(const CollOptMesh& mesh, krCollPrimitives primitives, const krStaticPos& position,
                     const Vektor& direction) try {
  LeavingTool tool(mesh, primitives, position, direction.Normalized());
  bool isFree = false;
  for (int round = 1; !isFree; ++round) {
    if (round % kManyRounds == 0) {
      std::vector<krCollPrimitive> pieces(primitives.begin(), primitives.end());
      std::erase_if(pieces, IsMesh);
      tool.Sweep(pieces);
    }
    isFree = tool.PushPieces();
    for (const krCollPrimitive& primitive : primitives) {
      if (IsMesh(primitive) && tool.PushMesh(primitive)) isFree = false;
    }
  }
  return {tool.GetWay() / direction.Length(), tool.GetContactPoint()};
} catch (...) {
  ThrowContactFailure();
}

}  // namespace cc
