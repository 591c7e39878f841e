/*
 * Closes the gap between a piece and its neighbour along the axis. Stretch first tries to lengthen
 * a copy of the piece in its own shape, through StretchInPlace and the function for that shape.
 * Only if this works and doesn't get too wide does the copy replace the piece; otherwise a
 * cylinder is returned that starts inside the piece and spans the gap.
 */
#include "collision/primitives/stretchpiece.h"

#include <algorithm>
#include <cmath>

#include "misc/krexception.h"

namespace cc {

namespace {

// Cones, bores and bridges that would run to a point keep at least this radius.
constexpr double kLeastStretchedRadius = 1e-8;

using Bridge = std::optional<krCollPiece>;

// The cone's radii after its upper or lower end has moved along the slope.
krCollBore ExtendSlope(krCollBore cone, double height, double way, bool isUp) {
  // Radii 2 and 4 over a height of 10 change by 1 for a way of 5: upwards the top becomes 5,
  // downwards the bottom becomes 1.
  const double growth = way * (cone.topRadius - cone.bottomRadius) / height;
  (isUp ? cone.topRadius : cone.bottomRadius) += isUp ? growth : -growth;
  return cone;
}

krCollBore RaiseRadii(const krCollBore& cone) {
  return {std::max(cone.bottomRadius, kLeastStretchedRadius),
          std::max(cone.topRadius, kLeastStretchedRadius)};
}

bool StretchCone(krCollCone& cone, double way, bool isUp) {
  constexpr double kFlattest = 10000;  // practically a disc
  // A flatter cone only gets higher and keeps its radii. With radii 5 and 0 over a height of
  // 0.0001, a way of 0.01 along the slope would change a radius by 500.
  if (std::abs(cone.topRadius - cone.bottomRadius) <= kFlattest * cone.height) {
    krCollBore longer = ExtendSlope({cone.bottomRadius, cone.topRadius}, cone.height, way, isUp);
    // The way leads past the apex. The cone hasn't been touched yet at this point.
    if (std::min(longer.bottomRadius, longer.topRadius) < -kSlack) return false;
    longer = RaiseRadii(longer);
    if (std::max(longer.bottomRadius, longer.topRadius) <= kLeastStretchedRadius) {
      throw misc::krException(0, L"invalid cone : the cone has both radius 0.");
    }
    cone.bottomRadius = longer.bottomRadius;
    cone.topRadius = longer.topRadius;
  }
  cone.height += way;
  return true;
}

bool IsOnArc(const krCollArc& arc, double height) {
  const double offset = height - arc.centreHeight;
  // The arc ends at its pole, or earlier where it meets the axis. With a centre radius of -40 and
  // a radius of 50 that is 30 from the centre height, where the root is 40.
  return std::abs(offset) <= arc.radius + kSlack &&
         arc.centreRadius + std::sqrt(std::max(0.0, (arc.radius - offset) * (arc.radius + offset))) >=
             -kSlack;
}

bool StretchCut(krCollPiece& piece, double way, bool isUp) {
  krCollPiece full = piece;
  full.cut.reset();
  // The cut can only open as far as the whole shape reaches: of a height of 10 cut at 6, a way of
  // 3 fits and one of 5 doesn't.
  if (isUp ? piece.cut->upper + way > full.GetHeight() + kSlack : piece.cut->lower - way < -kSlack) {
    return false;
  }
  (isUp ? piece.cut->upper : piece.cut->lower) += isUp ? way : -way;
  return true;
}

template <class Barrel>
bool StretchBarrel(Barrel& barrel, const krCollArc& arc, double way, bool isUp) {
  if (!IsOnArc(arc, isUp ? barrel.height + way : -way)) return false;
  barrel.height += way;
  if (isUp) {
    barrel.topRadius = arc.GetRadiusAt(barrel.height);
  } else if constexpr (std::is_same_v<Barrel, krCollBarrelAdvanced>) {
    // The centre is counted from the bottom. As that sinks by the way, the centre must rise by as
    // much to stay in place.
    barrel.centreHeight += way;
  }
  return true;
}

// Everything but the bore and the height above the tip.
bool StretchOuter(krCollPiece& piece, double way, bool isUp) {
  // Has to come first: a cut piece moves its cut and leaves the shape beneath as it is.
  if (piece.cut) return StretchCut(piece, way, isUp);
  if (auto* cylinder = std::get_if<krCollCylinder>(&piece.shape)) return cylinder->height += way, true;
  if (auto* cone = std::get_if<krCollCone>(&piece.shape)) return StretchCone(*cone, way, isUp);
  if (auto* barrel = std::get_if<krCollBarrel>(&piece.shape)) {
    return StretchBarrel(*barrel, *piece.GetArc(), way, isUp);
  }
  if (auto* barrel = std::get_if<krCollBarrelAdvanced>(&piece.shape)) {
    return StretchBarrel(*barrel, *piece.GetArc(), way, isUp);
  }
  return false;
}

bool StretchInPlace(krCollPiece& piece, double way, bool isUp) {
  krCollPiece longer = piece;
  if (!StretchOuter(longer, way, isUp)) return false;
  if (piece.bore) {
    longer.bore = RaiseRadii(ExtendSlope(*piece.bore, piece.GetHeight(), way, isUp));
    // The bore follows its own slope and may meet the outside. Outside 5 to 4 and bore 3 to 3.5
    // over a height of 10 give 3 and 4 after 10 more, which is refused.
    const bool fits = longer.GetTopRadius() >= longer.bore->topRadius - kSlack &&
                      longer.GetBottomRadius() >= longer.bore->bottomRadius - kSlack;
    if (!fits) return false;
  }
  if (!isUp) longer.z -= way;
  piece = longer;
  return true;
}

Bridge Stretch(krCollPiece& piece, double distance, double widest, bool isUp) {
  const double way = distance + kPieceOverlap;
  krCollPiece longer = piece;
  if (StretchInPlace(longer, way, isUp)) {
    const double reached = isUp ? longer.GetTopRadius() : longer.GetBottomRadius();
    // A gap no larger than the overlap is closed in place however wide the end becomes.
    if (distance <= kPieceOverlap || reached <= widest + kPieceOverlap) return piece = longer, Bridge();
  }
  // Balls, tori and lenses are as wide as the bridge only in their middle: there it begins.
  const bool isRound =
      !piece.cut && (piece.As<krCollSphere>() || piece.As<krCollTorus>() || piece.As<krCollLens>());
  const double inside = isRound ? piece.GetHeight() / 2 : kPieceOverlap;
  const double radius = isUp ? piece.GetTopRadius() : piece.GetBottomRadius();
  const krCollOrigin origin = piece.As<krCollCone>() && !piece.bore ? piece.origin : krCollOrigin::Side;
  // Upwards it ends at the top plus the way. For a ball of radius 5 at 0 and a distance of 5 it
  // runs from 5 to 15 plus the overlap.
  return krCollPiece{krCollCylinder{std::max(radius, kLeastStretchedRadius), inside + way},
                     isUp ? piece.GetTop() - inside : piece.z - way, origin};
}

}  // namespace

std::optional<krCollPiece> StretchUp(krCollPiece& piece, double distance, double widest) {
  return Stretch(piece, distance, widest, true);
}

std::optional<krCollPiece> StretchDown(krCollPiece& piece, double distance, double widest) {
  return Stretch(piece, distance, widest, false);
}

}  // namespace cc
