/*
 * Turns a typed turning tool into a generic extruded tool or into flat contours at a given angle.
 * Both ways take the outlines from the tool's virtual methods and pass them through Orient, which
 * mirrors by hand and turns. Bounding boxes come from the generic tool and are kept per part, so
 * Scale has to drop them after it has changed the dimensions.
 */
#include "cadcam/turningtools/krtypedextrudedtool.h"

#include "cadcam/contours/transformcontour.h"

namespace cadcam {

namespace {

using Contour = kr2dContour<double>;
// So far the holder lies below the insert, in mm.
constexpr double kHolderPlaneOffset = 0.005;
// Has to stay above the 1e-12 that ToGenericExtrudedTool demands, or no box could be computed.
constexpr double kBoxTolerance = 2e-12;

// The reference points into the tool's holder and must not outlive it.
const krTypedExtrudedSolidDefinition& GetHolderSolid(const krTypedExtrudedTool& tool) {
  const krSolidDefinition& solid = tool.GetHolder().GetSolidDefinition();
  const auto* holder = dynamic_cast<const krTypedExtrudedSolidDefinition*>(&solid);
  if (!holder) {
    throw misc::krException(
        0, L"`anonymous-namespace'::TypedExtrudedSolidDefinitionGetter::Default: Unexpected solid!");
  }
  return *holder;
}

bool IsRightHand(const krTypedExtrudedTool& tool) {
  // Whatever isn't Left counts as right, the same test as in ExtrudeTurningOutline, so solids and
  // contours agree on the hand.
  return GetHolderSolid(tool).GetHand() != krToolHand::Left;
}

// Mirrors in x when asked to, then turns.
Contour Orient(const Contour& outline, bool mirror, double angle) {
  krMatrix<double, 3, 3> rotation, mirroring;
  rotation.SetRotationAroundOrigin(angle);
  // Sets a single entry and so counts on a new matrix being the identity. The mirroring stands on
  // the right of the product because it has to act first.
  if (mirror) mirroring(0, 0) = -1;
  return TransformContour(outline, rotation * mirroring);
}

}  // namespace

krTypedExtrudedTool::krTypedExtrudedTool(const krHolderDefinition& holder, double thickness, Units units)
    : krExtrudedTool(holder, krArborDefinition(measures::krUnitsFactory::Metric), units),
      thickness_(thickness) {
  // Written so that NaN fails too, along with zero, negative and infinite values. This runs before
  // the derived constructors' own checks, so a bad thickness is reported ahead of them.
  if (thickness > 1e-12 && std::isfinite(thickness)) return;
  const krcadcamException cause(2338);
  throw krcadcamException(2325, &cause);
}

krTool::Box krTypedExtrudedTool::GetBoundingBox(int parts) const {
  const auto boxOf = [&](krToolPart part) {
    return krTypedExtrudedToolConverter::ToGenericExtrudedTool(*this, kBoxTolerance)->GetBoundingBox(part);
  };
  Box box;
  // Each requested part is handled by itself and the boxes are joined; with no matching bit the
  // box stays as constructed.
  if (parts & CuttingPart) box.Extend(insertBox_.Get([&] { return boxOf(CuttingPart); }));
  if (parts & HolderPart) box.Extend(holderBox_.Get([&] { return boxOf(HolderPart); }));
  return box;
}

void krTypedExtrudedTool::Scale(Units units, const double& factor) {
  krExtrudedTool::Scale(units, factor);
  thickness_ *= factor;
  ScaleInsert(factor);
  // Both boxes were measured at the old size and would otherwise be handed out again.
  insertBox_.Reset();
  holderBox_.Reset();
}

krExtrudedSolidDefinition ExtrudeTurningOutline(const Contour& outline, krToolHand hand, double depth,
                                                double offset, double tolerance,
                                                measures::krUnitsFactory::Units units) {
  // For a right hand the mirroring and the half turn together flip y: (1, 2) becomes (1, -2). For
  // a left hand the half turn alone gives (-1, -2). Depth and offset are negated, so both count
  // downwards.
  return krExtrudedSolidDefinition({Orient(outline, hand != krToolHand::Left, 180)}, tolerance,
                                   {0, 0, -depth}, -offset, units);
}

krExtrudedSolidDefinition ExtrudeHolderOutline(const Contour& outline,
                                               const krTypedExtrudedSolidDefinition& holder,
                                               double tolerance) {
  using measures::krUnitsFactory;
  // The gap is given in mm but used in the holder's units: for inches it is about 0.0002.
  const double offset =
      kHolderPlaneOffset * krUnitsFactory::GetScaleFactor(krUnitsFactory::Metric, holder.GetUnits());
  return ExtrudeTurningOutline(outline, holder.GetHand(), holder.GetDepth(), offset, tolerance,
                               holder.GetUnits());
}

namespace krTypedExtrudedToolConverter {

misc::krAutoPointer<krGenericExtrudedTool> ToGenericExtrudedTool(const krTypedExtrudedTool& tool,
                                                                 double tolerance) {
  // The negated form also refuses NaN.
  if (!(tolerance > 1e-12)) {
    throw misc::krException(0,
                            L"cadcam::krTypedExtrudedToGenericExtrudedConverter::Convert: "
                            L"Profile tolerance must be greater than zero.");
  }
  // The flag matters to the groove tool, whose holder outline is then left unshifted; the other
  // tools ignore it.
  const Contour insert = tool.GetInsertOutline(), body = tool.GetHolderOutline(true);
  const krTypedExtrudedSolidDefinition& holder = GetHolderSolid(tool);
  return misc::MakeAutoPointer<krGenericExtrudedTool>(
      krCuttingPartDefinition(ExtrudeTurningOutline(insert, holder.GetHand(), tool.GetThickness(), 0.0,
                                                    tolerance, tool.GetUnits())),
      krHolderDefinition(ExtrudeHolderOutline(body, holder, tolerance)), tool.GetUnits());
}

Contour GetCuttingPartContour(const krTypedExtrudedTool& tool, double degrees, bool mirrored) {
  // Mirroring a right-hand tool twice cancels out, hence the inequality: right and mirrored gives
  // the same as left and not mirrored. At 90 degrees the outline isn't turned at all.
  return Orient(tool.GetInsertOutline(), IsRightHand(tool) != mirrored, 90 - degrees);
}

Contour ConvertHolder(const krTypedExtrudedTool& tool, double degrees, bool mirrored) {
  const Contour outline = tool.GetHolderOutline(false);
  if (outline.GetElements().empty()) {
    throw misc::krException(
        0, L"cadcam::krTypedExtrudedToolConverter::ConvertHolder: Holder profile must be non empty.");
  }
  // Must use the same mirroring and angle as GetCuttingPartContour, or insert and holder would
  // come apart.
  return Orient(outline, IsRightHand(tool) != mirrored, 90 - degrees);
}

}  // namespace krTypedExtrudedToolConverter

}  // namespace cadcam
