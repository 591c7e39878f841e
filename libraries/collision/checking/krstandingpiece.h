// A piece of a tool at one position, and quick bounds for what it may touch there. Only the sources beside
// this header need it.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "cadcam/spatial/closestpointontriangle.h"
#include "collision/checking/colloptmesh.h"
#include "collision/contact/dreieck.h"
#include "collision/primitives/krcollprimitive.h"

namespace cc::detail_ {

using prof::Tippunkt;
using prof::Vektor;
using Box = cadcam::kr3dBoundingBox<double>;

inline constexpr double kPlane = 1e-12;  // mm; so close to a plane a corner lies in it
inline constexpr double kLeft = 1e-7;    // mm; a contact that ends sooner is left already

// A box or a triangle: its middle, and how far it reaches from there against a direction.
struct BoxReach {
  explicit BoxReach(const Box& box) : middle((box.min + box.max) * 0.5), half((box.max - box.min) * 0.5) {}
  double operator()(const Vektor& n) const {
    return std::abs(n.x) * half.x + std::abs(n.y) * half.y + std::abs(n.z) * half.z;
  }
  Vektor GetNearest(const Vektor& point) const {
    const Vektor way = point - middle;
    return middle + Vektor(std::clamp(way.x, -half.x, half.x), std::clamp(way.y, -half.y, half.y),
                           std::clamp(way.z, -half.z, half.z));
  }
  Vektor middle, half;
};
inline double GetLowest(const collTri& triangle, const Vektor& n) {
  return std::min({n.Dot(triangle.p0), n.Dot(triangle.p1), n.Dot(triangle.p2)});
}
struct TriangleReach {
  explicit TriangleReach(const collTri& triangle)
      : middle((triangle.p0 + triangle.p1 + triangle.p2) * (1 / 3.0)), triangle(triangle) {}
  double operator()(const Vektor& n) const { return n.Dot(middle) - GetLowest(triangle, n); }
  double GetRadius() const {
    return std::sqrt(std::max({SquaredDistance(triangle.p0, middle), SquaredDistance(triangle.p1, middle),
                               SquaredDistance(triangle.p2, middle)}));
  }
  Vektor middle;
  const collTri& triangle;
};

inline prof::Dreieck MakeSimplex(const collTri& triangle) {
  return {triangle.p0, triangle.p1, triangle.p2};
}

// The largest dot product of the direction with the way from the tip to a point of the piece.
inline double GetReach(const krCollPrimitive& primitive, const Tippunkt& tip, const Vektor& direction) {
  return primitive.GetElement().Reichweite({direction.Dot(tip.z), direction.Cross(tip.z).Length()});
}

// The normal of the triangle's plane. Slivers are cut into parts without one, and get zero: a plane of this
// normal tells nothing free.
inline Vektor GetPlaneNormal(const collTri& triangle) {
  const Vektor across = (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0);
  return across == Vektor() ? across : across.Normalized();
}

// A plane beside a piece of the tool, and how far away it is.
struct TouchingPlane {
  // Through the point, across the way to it from where the piece is nearest.
  TouchingPlane(const krCollPrimitive& primitive, const Tippunkt& tip, const Vektor& point) {
    const prof::Kontakt contact = primitive.GetElement().AbstandPunkt(prof::punktInWerkzeug(tip, point));
    distance = contact.abstand;
    normal = prof::richtungInWelt(tip, contact.normale);
  }
  // The triangle's own, through its nearest corner: slivers have no exact normal.
  TouchingPlane(const krCollPrimitive& primitive, const Tippunkt& tip, const collTri& triangle,
                const Vektor& across) {
    const Vektor middle = tip.ursprung + tip.z * ((primitive.GetBottom() + primitive.GetTop()) / 2);
    normal = across.Dot(triangle.p0 - middle) < 0 ? -across : across;
    distance =
        GetLowest(triangle, normal) - normal.Dot(tip.ursprung) - GetReach(primitive, tip, normal) - kLeft;
  }
  double distance;
  Vektor normal;
};

// From where to where what lies in a box and a slab may reach along a direction. Mills with a flat end stand
// close to round surfaces, whose boxes reach far into them: their slabs don't.
inline std::pair<double, double> GetHeights(const BoxReach& box, const cadcam::krSlab& slab,
                                            const Vektor& direction) {
  const double along = direction.Dot(slab.normal);
  const Vektor across = direction - slab.normal * along;
  const double aside = across.Dot(box.middle), reach = box(across) + kLeft;
  const auto [low, high] = std::minmax({along * slab.low, along * slab.high});
  return {aside + low - reach, aside + high + reach};
}

// Encloses a piece of a tool: the quickest test of all. Around a part of a ball it is the whole one.
struct Ball {
  Ball(const krCollPrimitive& primitive, const Tippunkt& tip)
      : centre(tip.ursprung + tip.z * GetHeight(primitive)), radius(GetRadius(primitive) + kLeft) {}

  static double GetHeight(const krCollPrimitive& primitive) {
    const krCollPiece& piece = primitive.GetPiece();
    if (const auto* sphere = piece.As<krCollSphere>()) return piece.GetFrameHeight() + sphere->radius;
    return (primitive.GetBottom() + primitive.GetTop()) / 2;
  }
  static double GetRadius(const krCollPrimitive& primitive) {
    if (const auto* sphere = primitive.GetPiece().As<krCollSphere>()) return sphere->radius;
    return std::hypot(primitive.GetMaxRadius(), primitive.GetPiece().GetHeight() / 2);
  }
  bool MayTouch(const Box& box) const { return box.GetSquaredDistance(centre) <= radius * radius; }
  // Of a slab it reaches no more than a disc, a small one where it stands on a surface.
  bool MayTouch(const BoxReach& box, const cadcam::krSlab& slab) const {
    const double height = slab.normal.Dot(centre),
                 gap = std::max({0.0, slab.low - height, height - slab.high});
    const double disc = radius * radius - gap * gap;
    const Vektor way = box.middle - centre, aside = way - slab.normal * way.Dot(slab.normal);
    const double length = aside.SquaredLength(), least = length - box(aside);
    return disc >= 0 && !(least > 0 && least * least > disc * length);
  }

  Vektor centre;
  double radius;
};

// All that lies no farther than the radius from a disc across the axis.
struct Torus {
  Torus(const krCollPrimitive& primitive, const Tippunkt& tip) : axis(tip.z) {
    const auto* shape = primitive.GetPiece().As<krCollTorus>();
    if (!shape) return;
    centre = tip.ursprung + tip.z * (primitive.GetPiece().GetFrameHeight() + shape->tubeRadius);
    disc = shape->ringRadius;
    radius = shape->tubeRadius + kLeft;
  }

  bool MayTouch(const cadcam::krSlab& slab) const {
    const double height = slab.normal.Dot(centre), reach = disc * slab.normal.Cross(axis).Length() + radius;
    return height - reach <= slab.high && height + reach >= slab.low;
  }
  bool MayTouch(const BoxReach& box, const cadcam::krSlab& slab) const {
    // Larger boxes that reach into the cylinder around it nearly always reach the torus, too.
    const double small = std::min(0.3 * (disc + radius), 2 * radius);
    if (box.half.SquaredLength() > small * small) return true;
    return MayTouch(
        box.middle, [&](const Vektor& way) { return GetHeights(box, slab, way).first; },
        [&](const Vektor& point) {
          const double height = slab.normal.Dot(point);
          const Vektor inSlab = point + slab.normal * (std::clamp(height, slab.low, slab.high) - height);
          return box.GetNearest(inSlab);
        });
  }
  bool MayTouch(const collTri& triangle) const {
    return MayTouch(
        TriangleReach(triangle).middle, [&](const Vektor& way) { return GetLowest(triangle, way); },
        [&](const Vektor& point) { return cadcam::ClosestPointOnTriangle3d(triangle, point); });
  }

  Vektor centre, axis;
  double disc = 0, radius = 0;

 private:
  // Looks for a plane between the torus and something else: across the way to one of its points, and then to
  // nearer ones.
  template <class GetLeast, class GetNearer>
  bool MayTouch(Vektor point, const GetLeast& getLeast, const GetNearer& getNearer) const {
    constexpr int kTries = 2;
    for (int i = 0; i < kTries; ++i) {
      const Vektor onDisc = GetNearestOnDisc(point), way = point - onDisc;
      const double length = way.SquaredLength(), reach = radius * radius;
      if (length <= reach) return true;
      const double beyond = getLeast(way) - way.Dot(onDisc);
      if (beyond > 0 && beyond * beyond > reach * length) return false;
      point = getNearer(onDisc);
    }
    return true;
  }
  Vektor GetNearestOnDisc(const Vektor& point) const {
    const Vektor way = point - centre, aside = way - axis * way.Dot(axis);
    const double length = aside.SquaredLength();
    return centre + (length <= disc * disc ? aside : aside * (disc / std::sqrt(length)));
  }
};

// Encloses it, too: what passes by the ball of a long piece is mostly told here, long before its nearest
// plane is known.
struct Cylinder {
  Cylinder(const krCollPrimitive& primitive, const Tippunkt& tip)
      : bottom(tip.ursprung + tip.z * primitive.GetBottom()),
        axis(tip.z),
        height(primitive.GetTop() - primitive.GetBottom()),
        radius(primitive.GetMaxRadius() + kLeft) {}

  bool MayTouch(const BoxReach& box) const { return MayTouch(box.middle, box.half.Length()); }
  bool MayTouch(const TriangleReach& triangle) const {
    return MayTouch(triangle.middle, triangle.GetRadius());
  }
  // What lies within a distance of a point.
  bool MayTouch(const Vektor& middle, double distance) const {
    const Vektor way = middle - bottom;
    const double reach = radius + distance;
    return (way - axis * std::clamp(way.Dot(axis), 0.0, height)).SquaredLength() <= reach * reach;
  }

  // For pieces that fill it: tells nearly all that they can't touch, in a few steps.
  bool CanReach(const Box& box, const cadcam::krSlab& slab) const {
    const BoxReach reach(box);
    const Vektor middle = reach.middle - bottom;
    const double above = middle.Dot(axis), half = reach(axis);
    if (above + half <= 0 || above - half >= height) return false;
    const Vektor aside = middle - axis * above;
    if (IsBeside(aside, aside.SquaredLength() - reach(aside))) return false;
    if (above - half >= 0 && above + half <= height) return true;
    const auto [low, high] = GetHeights(reach, slab, axis);
    const double start = axis.Dot(bottom);
    return high > start && low < start + height;
  }
  // The same for a triangle.
  bool CanReach(const collTri& triangle) const {
    Outline part(*this, triangle);
    // Most lie beside it as a whole.
    if (IsBeside(part)) return false;
    return !part.CutTo(-kLeft, height + kLeft) || (part.count > 0 && !IsBeside(part));
  }
  // For solid ones: whether they surely touch it. Else rounding may decide.
  bool IsTouching(const collTri& triangle) const {
    Outline part(*this, triangle);
    part.CutTo(kLeft, height - kLeft);
    const double enough = radius - 2 * kLeft;
    return part.count > 0 && part.GetNearest().SquaredLength() < enough * enough;
  }

  Vektor bottom, axis;
  double height, radius;

 private:
  // A triangle, or what of it lies between two heights, seen along the axis.
  struct Outline {
    Outline(const Cylinder& cylinder, const collTri& triangle) {
      for (const Vektor& corner : {triangle.p0, triangle.p1, triangle.p2}) {
        const Vektor way = corner - cylinder.bottom;
        heights[count] = way.Dot(cylinder.axis);
        corners[count] = way - cylinder.axis * heights[count];
        ++count;
      }
    }

    // Returns whether something was cut off.
    bool CutTo(double low, double high) {
      const bool isCutBelow = Cut(low, 1), isCutAbove = Cut(high, -1);
      return isCutBelow || isCutAbove;
    }

    // The point of its edge that is nearest to the axis.
    Vektor GetNearest() const {
      Vektor nearest;
      double least = HUGE_VAL;
      for (int i = 0; i < count; ++i) {
        const Vektor &a = corners[i], way = corners[i + 1 < count ? i + 1 : 0] - a;
        const double length = way.SquaredLength();
        const Vektor place = length > 0 ? a + way * std::clamp(-a.Dot(way) / length, 0.0, 1.0) : a;
        if (const double distance = place.SquaredLength(); distance < least)
          least = distance, nearest = place;
      }
      return nearest;
    }
    double GetLeast(const Vektor& n) const {
      double least = HUGE_VAL;
      for (int i = 0; i < count; ++i) least = std::min(least, n.Dot(corners[i]));
      return least;
    }

    std::array<Vektor, 5> corners;
    std::array<double, 5> heights;
    int count = 0;

   private:
    // Keeps what lies beyond the height on one side.
    bool Cut(double height, double side) {
      const auto isKept = [&](double other) { return side * (other - height) >= 0; };
      if (std::all_of(heights.begin(), heights.begin() + count, isKept)) return false;
      const std::array<Vektor, 5> whole = corners;
      const std::array<double, 5> wholeHeights = heights;
      const int before = std::exchange(count, 0);
      const auto add = [&](const Vektor& corner, double at) {
        corners[count] = corner;
        heights[count++] = at;
      };
      for (int i = 0; i < before; ++i) {
        const int next = i + 1 < before ? i + 1 : 0;
        const double from = wholeHeights[i], to = wholeHeights[next];
        if (isKept(from)) add(whole[i], from);
        if (isKept(from) != isKept(to))
          add(whole[i] + (whole[next] - whole[i]) * ((height - from) / (to - from)), height);
      }
      return true;
    }
  };

  bool IsBeside(const Outline& outline) const {
    const Vektor nearest = outline.GetNearest();
    return IsBeside(nearest, outline.GetLeast(nearest));
  }
  // Whether all lies beyond the side that has a least dot product with this way from the axis.
  bool IsBeside(const Vektor& aside, double least) const {
    return least > 0 && least * least > radius * radius * aside.SquaredLength();
  }
};

// From where to where a piece reaches along a direction, at one position or at several.
class Extent {
 public:
  Extent(const krCollPrimitive& primitive, const Vektor& direction)
      : direction_(direction),
        isBall_(primitive.GetPiece().As<krCollSphere>()),
        bottom_(isBall_ ? Ball::GetHeight(primitive) : primitive.GetBottom()),
        top_(isBall_ ? bottom_ : primitive.GetTop()),
        radius_(isBall_ ? Ball::GetRadius(primitive) : primitive.GetMaxRadius()) {}

  void Add(const Tippunkt& tip) {
    const double height = direction_.Dot(tip.ursprung), slope = direction_.Dot(tip.z);
    // The cross product also tells how little an axis leans that is almost parallel.
    const double reach = isBall_ ? radius_ : radius_ * direction_.Cross(tip.z).Length();
    low_ = std::min(low_, height + std::min(slope * bottom_, slope * top_) - reach);
    high_ = std::max(high_, height + std::max(slope * bottom_, slope * top_) + reach);
  }
  // What lies in the slab, or so near to it.
  bool MayTouch(const cadcam::krSlab& slab, double distance) const {
    return low_ - distance <= slab.high && high_ + distance >= slab.low;
  }

 private:
  const Vektor& direction_;
  bool isBall_;
  double bottom_, top_, radius_;
  double low_ = 1e308, high_ = -1e308;
};

// A piece of a tool at one position.
class Standing {
 public:
  Standing(const krCollPrimitive& primitive, const Tippunkt& tip)
      : primitive_(primitive),
        tip_(tip),
        ball_(primitive, tip),
        cylinder_(primitive, tip),
        torus_(primitive, tip),
        isBall_(primitive.GetPiece().As<krCollSphere>()),
        isCylinder_(primitive.GetPiece().As<krCollCylinder>()),
        isTorus_(primitive.GetPiece().As<krCollTorus>()),
        hasEnds_(!isBall_ || primitive.GetPiece().cut) {}

  // False only where nothing within the box and the slab can be touched.
  bool MayTouch(const Box& box, const cadcam::krSlab& slab) const {
    if (!isCylinder_ && !ball_.MayTouch(box)) return false;
    if ((isCylinder_ || isTorus_) && !cylinder_.CanReach(box, slab)) return false;
    if (isBall_) {
      const BoxReach reach(box);
      return ball_.MayTouch(reach, slab) && !(hasEnds_ && IsBeyondEnds(reach, slab));
    }
    if (isTorus_) return torus_.MayTouch(slab) && torus_.MayTouch(BoxReach(box), slab);
    Extent extent(primitive_, slab.normal);
    extent.Add(tip_);
    if (!extent.MayTouch(slab, kLeft)) return false;
    if (isCylinder_) return true;
    const BoxReach reach(box);
    return !IsBeyondEnds(reach, slab) && MayTouch(reach);
  }
  bool MayTouch(const collTri& triangle) const {
    if (hasEnds_ && IsBeyondEnds(triangle)) return false;
    if (isCylinder_) return cylinder_.CanReach(triangle);
    if (isTorus_) return torus_.MayTouch(triangle) && cylinder_.CanReach(triangle);
    if (!isBall_) {
      return MayTouch(TriangleReach(triangle)) &&
             !(TouchingPlane(primitive_, tip_, triangle, GetPlaneNormal(triangle)).distance > 0);
    }
    // Its plane is found quickly, and tells most triangles beside the ball.
    const Vektor normal = (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0);
    const Vektor away = normal.Dot(triangle.p0 - ball_.centre) < 0 ? -normal : normal;
    const double height = GetLowest(triangle, away) - away.Dot(ball_.centre);
    if (height > 0 && height * height > normal.SquaredLength() * ball_.radius * ball_.radius) return false;
    const Vektor nearest = cadcam::ClosestPointOnTriangle3d(triangle, ball_.centre);
    return cadcam::SquaredDistance(nearest, ball_.centre) <= ball_.radius * ball_.radius;
  }
  // The same within a reach.
  template <class Reach>
  bool MayTouch(const Reach& reach) const {
    if (!cylinder_.MayTouch(reach)) return false;
    const TouchingPlane plane(primitive_, tip_, reach.middle);
    return plane.distance <= reach(plane.normal);
  }

  // Mills often stand on a face: nothing of it is touched.
  bool IsBeyondEnds(const collTri& triangle) const {
    const auto heightOf = [&](const Vektor& corner) { return tip_.z.Dot(corner - tip_.ursprung); };
    const auto [low, high] =
        std::minmax({heightOf(triangle.p0), heightOf(triangle.p1), heightOf(triangle.p2)});
    return IsBeyondEnds(low, high);
  }

  bool IsTouching(const collTri& triangle) const {
    if (IsBeyondEnds(triangle)) return false;
    if (isCylinder_ && !primitive_.GetHollow() && cylinder_.IsTouching(triangle)) return true;
    prof::Dreieck simplex = MakeSimplex(triangle);
    if (!(simplex.AbstandWerkzeug(tip_, primitive_.GetElement()).abstand <= 0)) return false;
    return !primitive_.GetHollow() || !primitive_.GetHollow()->IsInBohrung(tip_, simplex.GetEcken());
  }

 protected:
  bool IsBeyondEnds(const BoxReach& box, const cadcam::krSlab& slab) const {
    const double start = tip_.z.Dot(tip_.ursprung), middle = tip_.z.Dot(box.middle) - start,
                 half = box(tip_.z);
    if (IsBeyondEnds(middle - half, middle + half)) return true;
    if (middle - half >= primitive_.GetBottom() && middle + half <= primitive_.GetTop()) return false;
    const auto [low, high] = GetHeights(box, slab, tip_.z);
    return IsBeyondEnds(low - start, high - start);
  }
  bool IsBeyondEnds(double low, double high) const {
    return high <= primitive_.GetBottom() + kPlane || low >= primitive_.GetTop() - kPlane;
  }

  const krCollPrimitive& primitive_;
  Tippunkt tip_;
  Ball ball_;
  Cylinder cylinder_;
  Torus torus_;
  bool isBall_, isCylinder_, isTorus_, hasEnds_;  // a whole ball has none
};

inline bool IsMesh(const krCollPrimitive& primitive) {
  return primitive.GetPiece().As<krCollMesh>() != nullptr;
}

}  // namespace cc::detail_
