#include "collision/primitives/offsetpieces.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "collision/primitives/offsetsolid.h"
#include "misc/krexception.h"

namespace cc {

namespace {

constexpr double kThinnest = 1e-9;      // tube of a torus
constexpr double kSmallestCone = 1e-5;  // radius of a cone's end that would cross the axis
constexpr double kSmallestBore = 1e-6;

// What the offsets across and along the axis share, and what is left of each.
struct SplitOffsets {
  explicit SplitOffsets(const krCollPartOffsets& offsets)
      : lower(std::max(std::min(offsets.z, offsets.lower), std::min(0.0, offsets.lower))),
        upper(offsets.upper - (offsets.lower - lower)),
        across(offsets.lower - lower),
        along(offsets.z - lower) {}

  bool HasCommon() const { return std::abs(lower) > kSlack || std::abs(upper) > kSlack; }
  bool IsEven() const { return std::abs(lower - upper) <= kSlack; }

  double lower, upper, across, along;
};

// The ring around an end that grows round. Two neighbours may have the same.
void AddRim(double radius, double offset, double z, krPrimitiveVector& result) {
  if (offset <= kThinnest) return;
  const auto isSame = [&](const krCollPiece& piece) {
    const bool isRing = !piece.cut && (piece.As<krCollSphere>() || piece.As<krCollTorus>());
    if (!isRing || std::abs(piece.z - (z - offset)) > kThinnest) return false;
    const krCollArc arc = *piece.GetArc();
    return std::abs(arc.centreRadius - radius) <= kThinnest && std::abs(arc.radius - offset) <= kThinnest;
  };
  const std::vector<krCollPiece>& pieces = result.GetPieces();
  if (std::none_of(pieces.begin(), pieces.end(), isSame)) {
    result.AddSphereOrTorus(radius + offset, offset, z - offset);
  }
}

// The height that a piece loses at an end when the tool shrinks.
double GetTrim(const std::optional<double>& rim, double offset) {
  return std::max(0.0, -offset) * rim.value_or(0);
}

// A cone, or a cylinder as the cone that doesn't lean.
class ConeOffsetter {
 public:
  ConeOffsetter(const krCollPiece& piece, krPrimitiveVector& result)
      : piece_(piece),
        result_(result),
        bottom_(piece.GetBottomRadius()),
        top_(piece.GetTopRadius()),
        height_(piece.GetHeight()),
        isCylinder_(piece.As<krCollCylinder>()) {
    const double side = std::hypot(height_, top_ - bottom_);
    if (!isCylinder_) {
      cosine_ = height_ / side;
      sine_ = (top_ - bottom_) / side;
    }
  }

  void Offset(const SplitOffsets& offsets, bool hasFreeEnds) {
    hasFreeEnds ? GrowAllSides(offsets.lower, offsets.upper) : GrowSide(offsets.lower, offsets.upper);
  }

 private:
  void GrowAllSides(double lower, double upper) {
    const double height = height_ + lower + upper;
    if (height <= 0) return;
    // The offset varies along the side, and goes on to do so beyond its ends.
    const double bottom = bottom_ + lower / cosine_, top = top_ + upper / cosine_;
    const double slope = (top - bottom) / height_;
    AddLimited(bottom - lower * slope, top + upper * slope, height, piece_.z - lower, GetWidest(lower, upper),
               isCylinder_ ? piece_.origin : krCollOrigin::Side);
    // Where it changes fast, little of it would be left beyond the end with the smaller one.
    const double change = (upper - lower) / height_, smaller = std::min(lower, upper);
    if (piece_.bore || change * change * smaller <= result_.GetTolerance().GetValue()) return;
    if (lower < upper) {
      AddCone(bottom_ + lower, bottom_ + lower, lower, piece_.z - lower, krCollOrigin::Side);
    } else {
      AddCone(top_ + upper, top_ + upper, upper, piece_.z + height_, krCollOrigin::Side);
    }
  }

  // The side moves outwards along its normal.
  void GrowSide(double lower, double upper) {
    const double bottom = bottom_ + cosine_ * lower, top = top_ + cosine_ * upper;
    const bool isGone = std::max(lower, upper) < 0 && (top_ > bottom_) != (top > bottom);
    if (!isCylinder_ && isGone) return;
    const double z = piece_.z - sine_ * lower, height = height_ + sine_ * (lower - upper);
    // What is cut off when the tool shrinks, also below its tip and beyond the axis.
    double from = GetTrim(piece_.bottomRim, lower), to = height - GetTrim(piece_.topRim, upper);
    if (lower < 0) from = std::max(from, -lower - z);
    if (bottom < 0 && top > 0) from = std::max(from, height * bottom / (bottom - top));
    if (top < 0 && bottom > 0) to = std::min(to, height * bottom / (bottom - top));
    if (to - from <= kSlack) return;
    AddCone(std::lerp(bottom, top, from / height), std::lerp(bottom, top, to / height), to - from, z + from,
            krCollOrigin::Side);
    // The end of a side that widens upwards comes down as it moves outwards. Above it the edge grows round,
    // up to its old height.
    const double lost = sine_ * upper;
    if (upper <= kThinnest || lost <= kSlack || piece_.topRim || piece_.bore) return;
    result_.AddTruncatedPrimitive(top_ + upper, upper, z + height, {upper - lost, upper}, krCollOrigin::Side);
  }

  // No point of the grown piece lies farther from the axis.
  double GetWidest(double lower, double upper) const { return std::max(bottom_ + lower, top_ + upper); }

  // The mantle of a flat cone would reach far beyond its grown rim: from there on a cylinder takes its place.
  void AddLimited(double bottom, double top, double height, double z, double widest, krCollOrigin origin) {
    const double narrow = std::min(bottom, top), wide = std::max(bottom, top);
    if (isCylinder_ || piece_.bore || wide <= widest + result_.GetTolerance().GetValue()) {
      return AddCone(bottom, top, height, z, origin);
    }
    const double mantle = height * std::max(0.0, (widest - narrow) / (wide - narrow)), rest = height - mantle;
    if (bottom < top) {
      AddCone(bottom, widest, mantle, z, origin);
      AddCone(widest, widest, rest, z + mantle, krCollOrigin::Side);
    } else {
      AddCone(widest, widest, rest, z, krCollOrigin::Side);
      AddCone(widest, top, mantle, z + rest, origin);
    }
  }

  void AddCone(double bottom, double top, double height, double z, krCollOrigin origin) {
    if (height <= kSlack || std::max(bottom, top) <= kSlack) return;
    result_.AddCone(std::max(bottom, kSmallestCone), std::max(top, kSmallestCone), height, z, origin);
  }

  const krCollPiece& piece_;
  krPrimitiveVector& result_;
  double bottom_, top_, height_;
  bool isCylinder_;
  // Of the angle between side and axis, positive for a cone that widens upwards.
  double cosine_ = 1, sine_ = 0;
};

// Free ends of a cut piece stay flat and move by the offset.
void OffsetCutPiece(const krCollPiece& piece, double offset, bool hasFreeEnds, krPrimitiveVector& result) {
  const krCollArc arc = *piece.GetArc();
  const double radius = arc.radius + offset, widest = arc.centreRadius + radius;
  if (radius <= kThinnest || widest <= kThinnest) return;
  krCollCut cut = *piece.cut;
  // Heights count from the bottom of the full shape, which moves down by the offset.
  const double centre = arc.centreHeight + offset;
  if (hasFreeEnds) {
    cut.upper += 2 * offset;
  } else {
    const double factor = radius / arc.radius;  // the ends stay on the rays from the centre
    cut = {centre + factor * (cut.lower - arc.centreHeight),
           centre + factor * (cut.upper - arc.centreHeight)};
  }
  cut.lower = std::max(cut.lower + GetTrim(piece.bottomRim, offset), 0.0);
  if (offset < 0) cut.lower = std::max(cut.lower, -piece.GetFrameHeight());
  cut.upper -= GetTrim(piece.topRim, offset);
  if (cut.upper <= cut.lower + kSlack) return;
  krCollPiece grown = piece;
  grown.cut = cut;
  grown.z = piece.GetFrameHeight() - offset + cut.lower;
  if (piece.As<krCollSphere>()) {
    grown.shape = krCollSphere{radius};
  } else if (piece.As<krCollTorus>()) {
    grown.shape = krCollTorus{arc.centreRadius, radius};
  } else {
    krCollPiece full = piece;
    full.cut.reset();
    const double height = full.GetHeight() + 2 * offset;
    const krCollArc grownArc{arc.centreRadius, centre, radius};
    grown.shape =
        krCollBarrelAdvanced{height, grownArc.GetRadiusAt(height), widest, arc.centreRadius, centre};
  }
  result.Add(grown);
}

// The ends stay on the rays from the arc's centre.
void OffsetBarrel(const krCollPiece& piece, double offset, krPrimitiveVector& result) {
  const krCollArc arc = *piece.GetArc();
  const double radius = arc.radius + offset, widest = arc.centreRadius + radius;
  if (radius <= kThinnest || widest <= kThinnest) return;
  const double factor = radius / arc.radius, centre = piece.z + arc.centreHeight;
  double bottom = -factor * arc.centreHeight + GetTrim(piece.bottomRim, offset);
  if (offset < 0) bottom = std::max(bottom, -offset - centre);
  const double top = factor * (piece.GetHeight() - arc.centreHeight) - GetTrim(piece.topRim, offset);
  if (top - bottom <= kSlack) return;
  const double topRadius = krCollArc{arc.centreRadius, 0, radius}.GetRadiusAt(top);
  if (piece.As<krCollBarrel>()) {
    result.AddBarrel({top - bottom, topRadius, widest, -arc.centreRadius}, centre + bottom);
  } else {
    result.AddBarrelAdvanced({top - bottom, topRadius, widest, arc.centreRadius, -bottom}, centre + bottom);
  }
}

void GrowLens(const krCollLens& lens, double z, double offset, krPrimitiveVector& result) {
  krCollLens grown = lens;
  grown.capRadius += offset;
  grown.diameter =
      2 * (lens.flatRadius + grown.capRadius / lens.capRadius * (lens.diameter / 2 - lens.flatRadius));
  grown.cornerRadius += offset;
  grown.depth += offset;
  result.AddLens(grown, z - offset);
  AddRim(lens.diameter / 2, offset, z + lens.GetHeight() / 2, result);
}

// As far as the corner radius goes the rim keeps its slope. Beyond, the lens loses its rim, too.
void ShrinkLens(const krCollLens& lens, double z, double shrink, krPrimitiveVector& result) {
  if (shrink > lens.depth + kSlack) return;
  const double withCorner = std::min(shrink, lens.cornerRadius), beyond = shrink - withCorner;
  krCollLens left = lens;
  left.capRadius -= withCorner;
  left.diameter =
      2 * (lens.flatRadius + left.capRadius / lens.capRadius * (lens.diameter / 2 - lens.flatRadius));
  left.cornerRadius -= withCorner;
  left.depth -= shrink;
  left.capRadius -= beyond;
  left.diameter -= 2 * beyond;
  if (left.diameter <= kSlack) return;
  if (left.diameter <= 2 * lens.flatRadius + kSlack || left.capRadius <= kSlack) {
    // Only the flat middle is left; how high it reaches no longer shows.
    return result.AddCylinder(left.diameter / 2, lens.depth - shrink, z + shrink, krCollOrigin::Side);
  }
  result.AddLens(left, z + shrink);
}

// By what the offsets have in common.
void OffsetEvenly(const krCollPiece& piece, const SplitOffsets& offsets, krOffsetRules rules,
                  krPrimitiveVector& result) {
  // Pieces that shrink away from each other would leave gaps.
  if (offsets.IsEven() && offsets.upper < 0) rules.isRough = false;
  const bool hasFreeEnds = rules.isRough || piece.origin == krCollOrigin::AllSides;
  if (!piece.GetArc()) return ConeOffsetter(piece, result).Offset(offsets, hasFreeEnds);
  if (!offsets.IsEven()) {
    throw misc::krException(0, L"Lower and Upper offset are not supported for current primitive!");
  }
  const double offset = offsets.upper;
  if (piece.cut) return OffsetCutPiece(piece, offset, hasFreeEnds, result);
  if (piece.As<krCollBarrel>() || piece.As<krCollBarrelAdvanced>())
    return OffsetBarrel(piece, offset, result);
  if (const auto* lens = piece.As<krCollLens>()) {
    return offset > 0 ? GrowLens(*lens, piece.z, offset, result)
                      : ShrinkLens(*lens, piece.z, -offset, result);
  }
  const krCollArc arc = *piece.GetArc();
  if (arc.radius + offset <= kThinnest) return;
  result.AddSphereOrTorus(arc.centreRadius + arc.radius + offset, arc.radius + offset, piece.z - offset);
}

// The bore becomes narrower by the offsets.
void OffsetWithBore(const krCollPiece& piece, const SplitOffsets& offsets, const krOffsetRules& rules,
                    krPrimitiveVector& result) {
  krPrimitiveVector grown(result.GetTolerance());
  OffsetEvenly(piece, offsets, rules, grown);
  if (piece.bore && !grown.IsEmpty() && offsets.upper + kSlack < piece.bore->topRadius) {
    const double top = piece.bore->topRadius - offsets.upper;
    double bottom = piece.bore->bottomRadius - offsets.lower, depth = grown.GetPieces().back().GetHeight();
    if (bottom <= kSmallestBore) {
      depth *= (kSmallestBore - top) / (bottom - top);
      bottom = kSmallestBore;
    }
    grown.AddInteriorCone(bottom, top, depth);
  }
  for (const krCollPiece& part : grown.GetPieces()) {
    if (part.GetMaxRadius() > kThinnest) result.Add(part);  // the rest has shrunk beyond the axis
  }
  if (piece.bottomRim) AddRim(piece.GetBottomRadius(), offsets.lower, piece.z, result);
  if (piece.topRim) AddRim(piece.GetTopRadius(), offsets.upper, piece.GetTop(), result);
}

// Of a cut piece the same as a barrel. Pieces that can't be moved across or along the axis raise.
krCollPiece RequireShiftable(const krCollPiece& piece) {
  if (piece.bore || piece.As<krCollBarrel>()) {
    throw misc::krException(0, L"Not supported now");
  }
  if (!piece.cut) return piece;
  const krCollArc arc = *piece.GetArc();
  return {krCollBarrelAdvanced{piece.GetHeight(), piece.GetTopRadius(), arc.centreRadius + arc.radius,
                               arc.centreRadius, arc.centreHeight - piece.cut->lower},
          piece.z};
}

// Moves the side away from the axis and leaves all heights.
void OffsetAcross(const krCollPiece& original, double offset, krPrimitiveVector& result) {
  const krCollPiece piece = RequireShiftable(original);
  if (piece.GetMaxRadius() + offset <= kThinnest) return;
  if (!piece.GetArc()) {
    const auto getRadius = [&](double radius) { return std::max(radius + offset, kSmallestCone); };
    return result.AddCone(getRadius(piece.GetBottomRadius()), getRadius(piece.GetTopRadius()),
                          piece.GetHeight(), piece.z, piece.origin);
  }
  if (const auto* lens = piece.As<krCollLens>()) {
    krCollLens shifted = *lens;
    shifted.diameter += 2 * offset;
    shifted.flatRadius = std::max(0.0, lens->flatRadius + offset);
    return result.AddLens(shifted, piece.z);
  }
  const krCollArc arc = *piece.GetArc();
  const double centre = arc.centreRadius + offset, widest = centre + arc.radius;
  if (const auto* barrel = piece.As<krCollBarrelAdvanced>()) {
    return result.AddBarrelAdvanced(
        {barrel->height, barrel->topRadius + offset, widest, centre, barrel->centreHeight}, piece.z);
  }
  result.AddTurnedCircle(centre, arc.radius, piece.z);
}

// Lengthens the piece downwards: it covers all places on the way.
void Lower(const krCollPiece& piece, double way, krPrimitiveVector& result) {
  if (const auto* cylinder = piece.As<krCollCylinder>()) {
    return result.AddCylinder(cylinder->radius, cylinder->height + way, piece.z - way, piece.origin);
  }
  krCollPiece lowered = piece;
  lowered.z -= way;
  result.Add(lowered);
  if (way < 0) return;
  const auto* cone = piece.As<krCollCone>();
  const bool widensUp = cone && cone->topRadius > cone->bottomRadius;
  const double height = piece.GetHeight();
  const double widest = cone ? (widensUp ? height : 0)
                        : piece.As<krCollLens>()
                            ? height / 2
                            : std::clamp(piece.GetArc()->centreHeight - piece.GetRange().lower, 0.0, height);
  result.AddCylinder(piece.GetMaxRadius(), way, piece.z + widest - way, krCollOrigin::Side);
  if (!widensUp) result.Add(piece);
}

void OffsetAlong(const krCollPiece& piece, double offset, krPrimitiveVector& result) {
  Lower(RequireShiftable(piece), offset, result);
}

// Bores end up as wide as where they were narrowest.
void LowerSolid(double way, krPrimitiveVector& solid) {
  krPrimitiveVector lowered(solid.GetTolerance());
  for (krCollPiece piece : solid.GetPieces()) {
    const size_t first = lowered.GetPieces().size();
    const auto bore = std::exchange(piece.bore, std::nullopt);
    Lower(piece, way, lowered);
    if (!bore) continue;
    const double radius = std::min(bore->bottomRadius, bore->topRadius);
    for (size_t i = first; i < lowered.GetPieces().size(); ++i) {
      lowered.GetPieces()[i].bore = krCollBore{radius, radius};
    }
  }
  solid = lowered;
}

}  // namespace

void OffsetPrimitiveVector(const krPrimitiveVector& source, const krCollPartOffsets& offsets,
                           const krOffsetRules& rules, krPrimitiveVector& result) {
  const SplitOffsets split(offsets);
  const bool isAcross = std::abs(split.across) > kSlack, isAlong = std::abs(split.along) > kSlack;
  if (!split.HasCommon() && !isAcross && !isAlong) {
    throw misc::krException(0, L"Not common nor different offsets present");
  }
  std::vector<krCollPiece> pieces = source.GetPieces();
  for (const krCollPiece& piece : pieces) {
    RefuseMesh(piece, L"cc::krToolPrimitiveOffsetFactory::Visit: not implemented yet");
  }
  const auto apply = [&](const auto& offsetPiece) {
    krPrimitiveVector next(source.GetTolerance());
    for (const krCollPiece& piece : pieces) offsetPiece(piece, next);
    pieces.swap(next.GetPieces());
  };
  if (split.HasCommon())
    apply([&](const auto& piece, auto& next) { OffsetWithBore(piece, split, rules, next); });
  if (isAcross) apply([&](const auto& piece, auto& next) { OffsetAcross(piece, split.across, next); });
  if (isAlong) apply([&](const auto& piece, auto& next) { OffsetAlong(piece, split.along, next); });
  for (const krCollPiece& piece : pieces) result.Add(piece);
}

krCollToolPart OffsetPart(const krCollToolPart& part, const krCollPartOffsets& offsets,
                          const krOffsetRules& rules) {
  if (offsets.IsZero()) return part;
  krCollToolPart grown{{}, part.tolerance, part.isActive};
  for (const krPrimitiveVector& vector : part.vectors) {
    const krCollPiece* single = vector.GetPieces().size() == 1 ? &vector.GetPieces()[0] : nullptr;
    const bool isCylinder = single && single->As<krCollCylinder>() && !single->bore;
    krPrimitiveVector list(part.tolerance);
    if (vector.GetSolid() && !isCylinder) {
      // A part may be grown more coarsely than its shape is known.
      list.GetPieces() = OffsetSolid(*vector.GetSolid(), offsets, vector.GetTolerance()).GetPieces();
      const double further = offsets.z - offsets.lower;
      const bool isMesh = single && single->As<krCollMesh>();
      if (further > kSlack && !isMesh) LowerSolid(further, list);
    } else {
      OffsetPrimitiveVector(vector, offsets, rules, list);
    }
    if (!list.IsEmpty()) grown.vectors.push_back(std::move(list));
  }
  return grown;
}

}  // namespace cc
