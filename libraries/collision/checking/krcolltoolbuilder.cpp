/*
 * Turns a cutting tool and the settings of its parts into a finished krCollTool. BuildCollTool
 * converts the tool into lists of pieces and makes a grown set beside the plain one.
 * FinishCollTool makes the primitives from the grown set, while the plain one only gives the
 * extender its shape. The order of the steps matters: cones and room to tilt come first where they
 * are asked for, then the flags decide what is checked, then follow clipping, the gaps between
 * lists, the extender and finally the joins between single pieces.
 */
#include "collision/checking/krcolltoolbuilder.h"

#include <algorithm>
#include <ranges>

#include "cadcam/toolparts/krrevolvedtool.h"
#include "cadcam/tools/krwiretool.h"
#include "collision/primitives/offsetpieces.h"
#include "collision/primitives/stretchpiece.h"
#include "collision/primitives/tiltpieces.h"

namespace cc {

namespace {

bool HoldsPieces(const krCollToolPart& part) {
  return std::any_of(part.vectors.begin(), part.vectors.end(), [](const auto& v) { return !v.IsEmpty(); });
}

double GetBottom(const krPrimitiveVector& vector) {
  return vector.GetBottomPrimitive()->z;
}
double GetTop(const krPrimitiveVector& vector) {
  return vector.GetTopPrimitive()->GetTop();
}

// The cutting part and its tip become one.
krCollToolPart SumUp(const krCollToolPart& cutting, const krCollToolPart& tip) {
  if (std::abs(cutting.tolerance.GetValue() - tip.tolerance.GetValue()) > kSlack) {
    throw misc::krException(0, L"The two primitive vectors to be added have different tolerances");
  }
  // The sum takes over the flag of the cutting part, even when only the tip contributes pieces.
  krCollToolPart sum{{}, cutting.tolerance, cutting.isActive};
  const auto append = [&](const krCollToolPart& part) {
    for (const krPrimitiveVector& vector : part.vectors) {
      if (!vector.IsEmpty()) sum.vectors.push_back(vector);
    }
  };
  if (cutting.isActive) append(cutting);
  // Leaving here without a tip is what lets a cutting part have several lists; with a tip it would
  // be unclear which of them to continue.
  if (!tip.isActive || !HoldsPieces(tip)) return sum;
  if (sum.vectors.empty()) {
    append(tip);
  } else if (sum.vectors.size() == 1) {
    // The tip goes into the list of the cutting part and not beside it, so that both are treated
    // as one run of pieces from here on.
    for (const krPrimitiveVector& vector : tip.vectors) sum.vectors[0].Append(vector);
  } else {
    throw misc::krException(0, L"GetActiveVectorsSum not implemented for multiple cutting parts");
  }
  return sum;
}

const krPrimitiveVector* FindLowest(const krCollToolPart& part) {
  const krPrimitiveVector* lowest = nullptr;
  for (const krPrimitiveVector& vector : part.vectors) {
    // A list must be lower by more than kSlack to replace the one found, so of nearly equal ones
    // the first stays. Without any pieces the result is null.
    if (!vector.IsEmpty() && (!lowest || GetBottom(vector) < GetBottom(*lowest) - kSlack)) lowest = &vector;
  }
  return lowest;
}

// Of equally high ones the last.
template <class Part>
auto FindHighest(Part& part) -> decltype(&part.vectors[0]) {
  decltype(&part.vectors[0]) highest = nullptr;
  for (auto& vector : part.vectors) {
    // Height is judged by the bottom end: a list from 10 to 20 counts as higher than one from 0 to
    // 50.
    if (!vector.IsEmpty() && (!highest || GetBottom(vector) >= GetBottom(*highest))) highest = &vector;
  }
  return highest;
}

// A cone below a part that stands high above the middle of the one below it.
void AddConeExtension(krCollToolPart& part, const krCollToolPart& below) {
  const krPrimitiveVector *lowest = FindLowest(part), *lowestBelow = FindLowest(below);
  if (!part.isActive || !below.isActive || !lowest || !lowestBelow) return;
  const krCollPiece& bottom = *lowest->GetBottomPrimitive();
  double half = 0;
  for (const krPrimitiveVector& vector : below.vectors) {
    if (!vector.IsEmpty()) half += (GetTop(vector) - GetBottom(vector)) / 2;
  }
  // The gap is counted from half the height of the part below. If that part reaches from 0 to 20
  // and this one begins at 30, half is 10 and the gap 30 - 0 - 10 = 20.
  const double gap = bottom.z - GetBottom(*lowestBelow) - half, radius = bottom.GetBottomRadius();
  if (gap <= kSlack) return;
  // The cone is as high as half the radius, but no higher than the gap or half the part below.
  // With a radius of 8, a gap of 20 and a half of 10 it is 4 high and stands from 26 to 30.
  double height = radius / 2 > gap + kSlack ? gap : radius / 2;
  if (height >= half - kSlack) height = half;
  krPrimitiveVector cone(part.tolerance);
  cone.AddCone(part.tolerance.GetValue(), radius, height, bottom.z - height, krCollOrigin::Side);
  // The insertion may move the lists in memory, so lowest and bottom must not be used after it.
  part.vectors.insert(part.vectors.begin(), cone);
}

void CloseGapsBetween(const std::vector<krCollToolPart*>& parts) {
  std::vector<krPrimitiveVector*> vectors;
  for (krCollToolPart* part : parts) {
    for (krPrimitiveVector& vector : part->vectors) {
      if (!vector.IsEmpty()) vectors.push_back(&vector);
    }
  }
  // Lists that begin at the same height keep the order in which the caller named their parts.
  std::stable_sort(vectors.begin(), vectors.end(),
                   [](const auto* a, const auto* b) { return GetBottom(*a) < GetBottom(*b); });
  for (size_t i = 0; i < vectors.size(); ++i) {
    const double top = GetTop(*vectors[i]);
    // Another list may reach over the gap already.
    const auto isBridged = [&](const krPrimitiveVector* upper) {
      const double end = GetBottom(*upper);
      return std::any_of(vectors.begin(), vectors.end(), [&](const krPrimitiveVector* other) {
        if (other == upper || other == vectors[i]) return false;
        const double otherBottom = GetBottom(*other), otherTop = GetTop(*other);
        // With lists from 0 to 10, 5 to 25 and 20 to 30, the second one reaches over both 10 and
        // 20, so the first and the third are not joined. The comparisons are strict: a list that
        // merely ends or begins at such a height bridges nothing.
        return (otherBottom < top && top < otherTop) || (otherBottom < end && end < otherTop);
      });
    };
    const auto next = std::find_if(vectors.begin() + i + 1, vectors.end(), [&](const auto* upper) {
      // Ends that meet may round past each other.
      return GetBottom(*upper) >= top - kPieceOverlap && !isBridged(upper);
    });
    if (next != vectors.end()) vectors[i]->Stretch(**next);
  }
}

// A long cylinder on the highest piece, as wide as that is on top. On a ball or a torus it begins in the
// middle.
krCollToolPart MakeExtender(const krCollToolPart& below, double length, const krTolerance& tolerance) {
  const krPrimitiveVector* highest = FindHighest(below);
  if (!highest) throw misc::krException(0, L"krCollTool::MakeInfiniteExtender exception");
  const krCollPiece& top = *highest->GetTopPrimitive();
  if (top.As<krCollLens>()) throw misc::krException(0, L"krCollTool::MakeInfiniteExtender exception 2");
  // A whole ball from 0 to 10 lets the extender begin at 5, a cylinder from 0 to 10 at 10. Once
  // cut, a ball is treated like the cylinder.
  const bool isRound = !top.cut && (top.As<krCollSphere>() || top.As<krCollTorus>());
  krPrimitiveVector extender(tolerance);
  extender.AddCylinder(top.GetTopRadius(), length, isRound ? top.z + top.GetHeight() / 2 : top.GetTop(),
                       krCollOrigin::Side);
  return {{extender}, tolerance, true};
}

// Whether the ends of the piece are faces that a neighbour can continue.
bool HasFaces(const krCollPiece& piece) {
  if (piece.As<krCollMesh>() || piece.As<krCollLens>()) return false;
  return piece.cut || !(piece.As<krCollSphere>() || piece.As<krCollTorus>());
}

// A whole ball or torus often towers above the pieces beside it, so that those were passed over when the gaps
// between the highest and the lowest pieces were closed.
void JoinFaces(std::initializer_list<krCollToolPart*> parts) {
  struct Place {
    krPrimitiveVector* list;
    size_t number;
    // The piece is looked up by its number at each use, as Stretch works on lists and numbers and
    // not on single pieces.
    krCollPiece& GetPiece() const { return list->GetPieces()[number]; }
  };
  std::vector<std::pair<double, Place>> bottoms;
  for (krCollToolPart* part : parts) {
    if (!part->isActive) continue;
    for (krPrimitiveVector& list : part->vectors) {
      for (size_t i = 0; i < list.GetPieces().size(); ++i) {
        // The bottom is copied as the key for sorting, so the order that the binary search relies
        // on holds even while pieces are being stretched.
        if (HasFaces(list.GetPieces()[i])) bottoms.push_back({list.GetPieces()[i].z, {&list, i}});
      }
    }
  }
  const auto getBottom = [](const auto& entry) { return entry.first; };
  std::ranges::stable_sort(bottoms, {}, getBottom);
  for (const Place& lower : bottoms | std::views::values) {
    const double top = lower.GetPiece().GetTop();
    // Only pieces that begin within kPieceOverlap of this top, on either side, count as
    // neighbours; wider gaps stay as they are.
    auto upper = std::ranges::lower_bound(bottoms, top - kPieceOverlap, {}, getBottom);
    for (; upper != bottoms.end() && upper->first <= top + kPieceOverlap; ++upper) {
      const krCollPiece &below = lower.GetPiece(), &above = upper->second.GetPiece();
      // One stands within the bore of the other, or ends in a point.
      const double inner =
          std::max(below.bore ? below.bore->topRadius : 0, above.bore ? above.bore->bottomRadius : 0);
      // The faces must share a ring of some width. A bore of radius 5 below and a piece of radius
      // 4 above share none, as 4 is less than 5; a cone that begins in a point has radius 0 and is
      // passed over too.
      if (std::min(below.GetTopRadius(), above.GetBottomRadius()) <= inner + kPieceOverlap) continue;
      lower.list->Stretch(lower.number, *upper->second.list, upper->second.number);
    }
  }
}

std::vector<krCollPrimitive> MakePrimitives(const krCollToolPart& part) {
  std::vector<krCollPrimitive> primitives;
  if (!part.isActive) return primitives;
  for (const krPrimitiveVector& vector : part.vectors) {
    for (const krCollPiece& piece : vector.GetPieces()) {
      // A flat piece of height 0 is kept, as only heights below zero by kSlack or more are
      // dropped.
      if (piece.GetHeight() > -kSlack) primitives.emplace_back(piece);  // nothing is left of the others
    }
  }
  return primitives;
}

double GetBoxDiagonal(const std::array<std::vector<krCollPrimitive>, krCollTool::PartCount>& parts) {
  cadcam::kr3dBoundingBox<double> box;
  for (const auto& part : parts) {
    for (const krCollPrimitive& primitive : part) box.Extend(primitive.GetBox({}));
  }
  return box.IsInitialized() ? box.GetDiagonalLength() : 0;
}

bool MayTilt(const krCollToolOptions& options) {
  // The sign doesn't matter here: a negative clearance counts as tilting too.
  return std::abs(options.clearance) > kSlack;
}

krCollToolParts MakeParts(const krCollToolPartsSettings& settings) {
  // The values go by position, as holder, arbor, shoulder, tip and cutting part. The tip gets the
  // tolerance of the cutting part, without which SumUp would refuse to join the two.
  return {{{}, settings.holder.tolerance},
          {{}, settings.arbor.tolerance},
          {{}, settings.shoulder.tolerance},
          {{}, settings.cutting.tolerance},
          {{}, settings.cutting.tolerance}};
}

void SetActive(const krCollToolPartsSettings& settings, krCollToolParts& parts) {
  parts.holder.isActive = settings.holder.isActive;
  parts.arbor.isActive = settings.arbor.isActive;
  parts.shoulder.isActive = settings.shoulder.isActive;
  parts.tip.isActive = settings.isTipActive;
  parts.cutting.isActive = settings.cutting.isActive;
}

krCollToolParts Grow(const krCollToolParts& parts, const krCollToolPartsSettings& settings,
                     const krOffsetRules& rules) {
  // The tip grows by the offsets of the cutting part, so the two still fit together. The input
  // stays unchanged, because the extender is later made from the plain parts.
  return {OffsetPart(parts.holder, settings.holder.offsets, rules),
          OffsetPart(parts.arbor, settings.arbor.offsets, rules),
          OffsetPart(parts.shoulder, settings.shoulder.offsets, rules),
          OffsetPart(parts.tip, settings.cutting.offsets, rules),
          OffsetPart(parts.cutting, settings.cutting.offsets, rules)};
}

// Passes on the lists of all parts together and pays no heed to their flags. The pointers hold
// only as long as no list is added to a part, so the cones must be in place before.
void MakeRoomToTilt(krCollToolParts& parts, double angle) {
  std::vector<krPrimitiveVector*> lists;
  for (krCollToolPart* part : {&parts.holder, &parts.arbor, &parts.tip, &parts.cutting, &parts.shoulder}) {
    for (krPrimitiveVector& list : part->vectors) lists.push_back(&list);
  }
  AddClearancePrimitives(lists, angle);
}

double GetToolRadius(const cadcam::krTool& tool) {
  if (const auto* revolved = dynamic_cast<const cadcam::krRevolvedTool*>(&tool)) {
    return revolved->GetToolDiameter() / 2;
  }
  const auto* wire = dynamic_cast<const cadcam::krWireTool*>(&tool);
  return wire ? wire->GetWireDiameter() / 2 : 0;
}

}  // namespace

krCollTool BuildCollTool(const cadcam::krTool& tool, const krCollToolPartsSettings& settings,
                         const krCollToolOptions& options) {
  krCollToolParts plain = MakeParts(settings);
  // A part that isn't checked still decides about which edge the tool tips.
  if (!MayTilt(options)) SetActive(settings, plain);
  // When the tool may tilt, the flags have not been set yet; FinishCollTool sets them once the
  // room to tilt is made.
  ConvertTool(tool, plain);
  const krCollToolParts grown = Grow(plain, settings, {.isRough = options.hasRoughOffsets});
  return FinishCollTool(plain, grown, GetToolRadius(tool), settings, options);
}

krCollTool FinishCollTool(krCollToolParts plain, krCollToolParts grown, double radius,
                          const krCollToolPartsSettings& settings, const krCollToolOptions& options) {
  krCollToolPart &holder = grown.holder, &arbor = grown.arbor, &shoulder = grown.shoulder;
  if (options.hasConeExtensions) {
    // From the top down: the holder is measured against the arbor before that gets a cone of its
    // own, which would change both its lowest point and its height.
    AddConeExtension(holder, arbor);
    AddConeExtension(arbor, shoulder);
    AddConeExtension(shoulder, SumUp(grown.cutting, grown.tip));
  }
  if (MayTilt(options)) MakeRoomToTilt(grown, options.clearance);
  SetActive(settings, plain);
  SetActive(settings, grown);
  // The sum follows the flags, so they must be set by now. It is a copy: the later steps change it
  // and not the cutting part in grown.
  krCollToolPart cutting = SumUp(grown.cutting, grown.tip);
  if (options.clipShift != 0 || options.clipMinimum != -1e308 || options.clipMaximum != 1e308) {
    for (krCollToolPart* part : {&holder, &arbor, &cutting, &shoulder}) {
      ClipToolPartSlot(*part, options.clipShift, options.clipMinimum, options.clipMaximum);
    }
  }
  CloseGapsBetween({&cutting, &shoulder, &arbor, &holder});

  krCollToolPart extender{{}, settings.extender.tolerance};
  const auto isChecked = [](const krCollToolPart& part) { return part.isActive && HoldsPieces(part); };
  const auto extend = [&](krCollToolPart& below, const krCollToolPart& plainBelow) {
    // The extender takes its width from the plain part and is then grown by its own offsets, so
    // the offsets of the part beneath don't enter into it.
    extender = OffsetPart(MakeExtender(plainBelow, settings.extenderLength, settings.extender.tolerance),
                          settings.extender.offsets, {.isRough = options.hasRoughOffsets});
    // This can't be null, since extend is called only for parts that passed isChecked and so hold
    // pieces.
    krPrimitiveVector* highest = FindHighest(below);
    if (HoldsPieces(extender)) highest->Stretch(extender.vectors[0]);
  };
  // Only the first checked part in this order carries the extender: with holder and arbor both
  // checked it stands on the holder. If no part is checked there is none.
  if (settings.extender.isActive) {
    if (isChecked(holder)) {
      extend(holder, plain.holder);
    } else if (isChecked(arbor)) {
      extend(arbor, plain.arbor);
    } else if (isChecked(shoulder)) {
      extend(shoulder, plain.shoulder);
    } else if (isChecked(cutting)) {
      extend(cutting, SumUp(plain.cutting, plain.tip));
    }
  }

  std::array<std::vector<krCollPrimitive>, krCollTool::PartCount> parts;
  for (krCollToolPart* part : {&cutting, &shoulder, &arbor, &holder, &extender}) {
    // Each list closes its own gaps first; JoinFaces then looks for faces that meet across all the
    // lists.
    for (krPrimitiveVector& vector : part->vectors) vector.CloseGaps();
  }
  JoinFaces({&cutting, &shoulder, &arbor, &holder, &extender});
  parts[krCollTool::CuttingPart] = MakePrimitives(cutting);
  parts[krCollTool::Shoulder] = MakePrimitives(shoulder);
  parts[krCollTool::Arbor] = MakePrimitives(arbor);
  parts[krCollTool::Holder] = MakePrimitives(holder);
  // This must come before the extender is stored: GetBoxDiagonal goes over each slot, and the long
  // cylinder would otherwise dominate the value.
  const double extenderValue = GetBoxDiagonal(parts);
  parts[krCollTool::Extender] = MakePrimitives(extender);
  return {std::move(parts), extenderValue, radius};
}

}  // namespace cc
