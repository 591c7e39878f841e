/*
 * Collects the simple bodies that make up a stretch of a tool, bores them and closes the gaps
 * between them. Where radii degenerate, a simpler shape is stored: a torus without a ring becomes
 * a ball, for example. Boring walks the list from its last entry to its first and may split a
 * piece, so it relies on the pieces being stored from the tip upwards. CloseGaps moves the pieces
 * over one by one, lowest first, and lets Stretch join each to those already placed.
 */
#include "collision/primitives/krprimitivevector.h"

#include <cmath>
#include <iterator>
#include <utility>

#include "collision/primitives/krcollcoreexception.h"
#include "collision/primitives/krdynamicpos.h"
#include "collision/primitives/stretchpiece.h"

namespace cc {

namespace {

constexpr double kSameRadius = 1e-6;

[[noreturn]] void ThrowTooSmallOuterRadius() {
  throw CollCoreException(7003, L"torus majorRad == 0");
}

template <class Pieces>
auto FindLowest(Pieces& pieces) {
  // Only a strictly lower piece takes over, so the first of equals stays. An empty list gives
  // end(), which callers must not dereference.
  auto lowest = pieces.begin();
  for (auto piece = pieces.begin(); piece != pieces.end(); ++piece) {
    if (piece->z < lowest->z) lowest = piece;
  }
  return lowest;
}

// The radii of a cone at a height between its ends, counted as a share of its height.
krCollBore GetLower(const krCollBore& cone, double share) {
  return {cone.bottomRadius, std::lerp(cone.bottomRadius, cone.topRadius, share)};
}
krCollBore GetUpper(const krCollBore& cone, double share) {
  return {std::lerp(cone.bottomRadius, cone.topRadius, share), cone.topRadius};
}

// Makes the piece end at a height above its bottom, and returns what stands on it.
krCollPiece SplitPiece(krCollPiece& piece, double height) {
  krCollPiece upper = piece;
  upper.z += height;
  if (auto* cylinder = std::get_if<krCollCylinder>(&piece.shape)) {
    std::get<krCollCylinder>(upper.shape).height -= height;
    cylinder->height = height;
  } else {
    auto& cone = std::get<krCollCone>(piece.shape);
    // The radii are saved because the cone is overwritten last; upper still needs its old top
    // radius and height. A cone from 2 to 6, 8 high and split at 2, has the share 0.25: below
    // stays 2 to 3, 2 high, and above comes 3 to 6, 6 high.
    const krCollBore whole{cone.bottomRadius, cone.topRadius};
    const double share = height / cone.height;
    upper.shape = krCollCone{GetUpper(whole, share).bottomRadius, cone.topRadius, cone.height - height};
    cone = {cone.bottomRadius, GetLower(whole, share).topRadius, height};
  }
  return upper;
}

}  // namespace

const krCollPiece* krPrimitiveVector::GetBottomPrimitive() const {
  return IsEmpty() ? nullptr : &*FindLowest(pieces_);
}

const krCollPiece* krPrimitiveVector::GetTopPrimitive() const {
  const krCollPiece* highest = nullptr;
  for (const krCollPiece& piece : pieces_) {
    // Without the slack, rounding could let a later piece of the same height displace the first.
    if (!highest || piece.GetTop() > highest->GetTop() + kSlack) highest = &piece;
  }
  return highest;
}

void krPrimitiveVector::Append(const krPrimitiveVector& other) {
  if (tolerance_.GetUnits() != other.tolerance_.GetUnits() ||
      tolerance_.GetValue() != other.tolerance_.GetValue()) {
    throw misc::krException(0, L"Combining geometries of different tolerances");
  }
  // The copy allows appending a list to itself, where the insertion would invalidate its own
  // source range.
  const std::vector<krCollPiece> pieces = other.pieces_;
  pieces_.insert(pieces_.end(), pieces.begin(), pieces.end());
}

void krPrimitiveVector::AddCylinder(double radius, double height, double z, krCollOrigin origin) {
  if (height <= kSlack) return;
  Add({krCollCylinder{radius, height}, z, origin});
}

void krPrimitiveVector::AddCone(double bottomRadius, double topRadius, double height, double z,
                                krCollOrigin origin) {
  if (std::abs(topRadius - bottomRadius) < kSameRadius) {
    // The larger radius counts, so that the cylinder encloses the cone.
    return AddCylinder(std::max(bottomRadius, topRadius), height, z, origin);
  }
  if (height <= kSlack) return;
  Add({krCollCone{bottomRadius, topRadius, height}, z, origin});
}

void krPrimitiveVector::AddSphere(double radius, double z) {
  Add({krCollSphere{radius}, z});
}

void krPrimitiveVector::AddSphereOrTorus(double outerRadius, double tubeRadius, double z) {
  // Distance of the tube's centre from the axis. Outer radius 10 and tube 3 give a ring of 7; 3
  // and 3 give a ball; 2 and 3 give -1 and raise.
  const double ringRadius = outerRadius - tubeRadius;
  if (ringRadius <= -kSameRadius) ThrowTooSmallOuterRadius();
  if (ringRadius < kSameRadius) return AddSphere(tubeRadius, z);
  Add({krCollTorus{ringRadius, tubeRadius}, z});
}

void krPrimitiveVector::AddTurnedCircle(double centreRadius, double radius, double z) {
  if (centreRadius > -kSameRadius) return AddSphereOrTorus(centreRadius + radius, radius, z);
  // Half the height of the body, where the circle crosses the axis. A centre at -3 and radius 5
  // give sqrt(8 * 2) = 4: the body is 8 high, 2 wide at most, and starts 1 above the circle's
  // lowest point. The circle must reach the axis, or the root doesn't exist.
  const double tip = std::sqrt((radius - centreRadius) * (radius + centreRadius));
  AddBarrelAdvanced({2 * tip, 0, centreRadius + radius, centreRadius, tip}, z + radius - tip);
}

void krPrimitiveVector::AddLens(const krCollLens& lens, double z) {
  lens.GetHeight();  // refuses what is no lens
  Add({lens, z, krCollOrigin::Side});
}

void krPrimitiveVector::AddBarrel(const krCollBarrel& barrel, double z) {
  Add({barrel, z});
}

void krPrimitiveVector::AddBarrelAdvanced(const krCollBarrelAdvanced& barrel, double z) {
  Add({barrel, z});
}

void krPrimitiveVector::AddTruncatedSphere(double radius, double z, const krCollCut& cut,
                                           krCollOrigin origin) {
  Add({krCollSphere{radius}, z, origin, cut});
}

void krPrimitiveVector::AddTruncatedBarrel(const krCollBarrel& barrel, double z, const krCollCut& cut,
                                           krCollOrigin origin) {
  Add({barrel, z, origin, cut});
}

void krPrimitiveVector::AddTruncatedBarrelAdvanced(const krCollBarrelAdvanced& barrel, double z,
                                                   const krCollCut& cut, krCollOrigin origin) {
  Add({barrel, z, origin, cut});
}

void krPrimitiveVector::AddTruncatedPrimitive(double outerRadius, double arcRadius, double z,
                                              const krCollCut& cut, krCollOrigin origin) {
  const double ringRadius = outerRadius - arcRadius;
  if (ringRadius >= kSameRadius) return Add({krCollTorus{ringRadius, arcRadius}, z, origin, cut});
  if (ringRadius > -kSameRadius) return AddTruncatedSphere(arcRadius, z, cut, origin);

  const double beyond = -ringRadius;
  const double upper = cut.upper - arcRadius, squared = (arcRadius - upper) * (arcRadius + upper);
  // The piece spans the height of the circle's centre. With outer radius 2, arc radius 5 and a cut
  // from 1 to 8, beyond and upper are both 3, so the top radius is sqrt(16) - 3 = 1 and the height
  // 7.
  if (cut.lower < arcRadius - kSlack && upper > kSlack) {
    const double topRadius = (squared > kSameRadius ? std::sqrt(squared) : 0) - beyond;
    return AddBarrel({cut.upper - cut.lower, topRadius, outerRadius, beyond}, z);
  }
  if (!(cut.lower > 0 && cut.lower < 2 * arcRadius)) ThrowTooSmallOuterRadius();
  // The full barrel is pointed at both ends.
  const double tip = std::sqrt((arcRadius - beyond) * (arcRadius + beyond)), bottom = arcRadius - tip;
  // The cut is counted anew from the barrel's own pointed bottom. For the same radii that lies 1
  // above the circle's lowest point, so a cut from 6 to 8 becomes 5 to 7.
  AddTruncatedBarrel({2 * tip, 0, outerRadius, beyond}, z, {cut.lower - bottom, cut.upper - bottom}, origin);
}

void krPrimitiveVector::AddInteriorCone(double bottomRadius, double topRadius, double depth) {
  krCollBore bore{bottomRadius, topRadius};
  for (size_t i = pieces_.size(); i-- > 0 && depth > kSlack;) {
    krCollPiece& piece = pieces_[i];
    // Pieces bored earlier are passed over without using up depth, so a second bore continues
    // below the first. If even the lowest piece is bored, nothing is left to take it, and the next
    // check raises.
    if (piece.bore && i > 0) continue;
    if (piece.bore || !(piece.As<krCollCylinder>() || piece.As<krCollCone>())) {
      throw CollCoreException(0, L"Incorrect geometry used as hollow geometry");
    }
    const double rest = depth - piece.GetHeight();
    if (rest < -kSlack) {
      // The bore ends inside this piece, so only its upper part gets it. That part goes in right
      // behind the lower one, which keeps the order from the tip upwards; the insertion may
      // invalidate the reference to the piece.
      krCollPiece upper = SplitPiece(piece, -rest);
      upper.bore = bore;
      pieces_.insert(pieces_.begin() + i + 1, upper);
      return;
    }
    if (rest <= kSlack) {
      piece.bore = bore;
      return;
    }
    // The bore is shared out by height. With radii 2 and 6, depth 8 and a piece 6 high, rest is 2
    // and the share 0.25: this piece gets 3 to 6, and 2 to 3 goes on downwards. The depth may
    // change only after both shares are taken.
    piece.bore = GetUpper(bore, rest / depth);
    bore = GetLower(bore, rest / depth);
    depth = rest;
  }
}

void krPrimitiveVector::Stretch(krPrimitiveVector& above) {
  const krCollPiece *top = GetTopPrimitive(), *bottom = above.GetBottomPrimitive();
  // An empty list on either side leaves nothing to join.
  if (top && bottom) Stretch(top - pieces_.data(), above, bottom - above.pieces_.data());
}

void krPrimitiveVector::Stretch(size_t lower, krPrimitiveVector& above, size_t upper) {
  krCollPiece &top = pieces_[lower], &bottom = above.pieces_[upper];
  // Positive for a gap, negative for an overlap. Pieces that already overlap by nearly the full
  // amount are left alone; the factor absorbs rounding.
  const double gap = bottom.z - top.GetTop();
  const bool isUpperNarrower = bottom.GetBottomRadius() <= top.GetTopRadius() + kSlack;
  if (gap <= -0.999999 * kPieceOverlap) return;
  // What only bridges a gap is no longer than the overlap.
  if (gap < -kSlack && isUpperNarrower && bottom.GetHeight() <= 1.000001 * kPieceOverlap) return;
  const double widest = isUpperNarrower ? top.GetTopRadius() : bottom.GetBottomRadius();
  krPrimitiveVector& list = isUpperNarrower ? above : *this;
  krCollPiece& piece = isUpperNarrower ? bottom : top;
  if (piece.As<krCollMesh>()) return;
  if (const auto bridge = isUpperNarrower ? StretchDown(piece, gap, widest) : StretchUp(piece, gap, widest)) {
    // The bridge goes into the list of the piece it belongs to. This may move the pieces in
    // memory, so the references above must not be used afterwards.
    list.Add(*bridge);
  }
}

void krPrimitiveVector::CloseGaps() {
  krPrimitiveVector rest(tolerance_);
  rest.pieces_.swap(pieces_);
  while (!rest.IsEmpty()) {
    // Does nothing in the first round, as no piece is placed yet. It must come before the search,
    // because it may lengthen the next piece downwards or add a bridge to the rest.
    Stretch(rest);
    const auto lowest = FindLowest(rest.pieces_);
    pieces_.push_back(*lowest);
    rest.pieces_.erase(lowest);
  }
}

}  // namespace cc
