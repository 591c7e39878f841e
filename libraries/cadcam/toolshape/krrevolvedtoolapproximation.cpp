/*
 * Turns a revolved tool into half-profiles and joins the chosen ones to a single contour. The
 * constructor draws the shaft of a tool given by dimensions, splits it at the top of the cutting
 * part, and then adds the solids that GetStackedSolids lists, shrunk and lifted to their heights.
 * GetNormalizedProfile later picks from these parts by their kind, so one object can serve several
 * choices.
 */
#include "cadcam/toolshape/krrevolvedtoolapproximation.h"

#include "cadcam/contours/transformcontour.h"
#include "cadcam/planar/kr2dcontoursplit.h"
#include "cadcam/profiles/krprofileoffset.h"
#include "cadcam/profiles/krrevolvedprofilecomposition.h"
#include "cadcam/profiles/krrevolvedprofilenormalization.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krvisittool.h"
#include "cadcam/toolshape/createsolidmesh.h"
#include "cadcam/toolshape/drawtoolprofile.h"

namespace cadcam {

namespace {

using Profile = krRevolvedToolApproximation::Profile;
constexpr double kTolerance = 1e-5;

Profile Lift(const Profile& profile, double height) {
  krMatrix<double, 3, 3> matrix;
  matrix(1, 2) = height;
  return TransformContour(profile, matrix);
}

}  // namespace

std::vector<krStackedSolid> GetStackedSolids(const krRevolvedTool& tool) {
  const auto* generic = dynamic_cast<const krGenericRevolvedTool*>(&tool);
  if (!generic) {
    // Without a container of parts the arbor starts at the shoulder length and the holder at the
    // overall length.
    return {{ArborPart, tool.GetArbor().GetSolidDefinition(), tool.GetShoulderLength()},
            {HolderPart, tool.GetHolder().GetSolidDefinition(), tool.GetOverallLength()}};
  }
  std::vector<krStackedSolid> solids;
  for (const auto& [part, z] : generic->GetPartsContainer().GetPartDefinitions(AllParts)) {
    solids.push_back({part->GetKind(), part->GetSolidDefinition(), z});
  }
  return solids;
}

krRevolvedToolApproximation::krRevolvedToolApproximation(const krRevolvedTool& tool, double shrink) {
  VisitTool(tool, [&](const auto& mill) {
    // Tools without a matching DrawProfile leave shaft_ empty and get their parts from the loop
    // below alone.
    if constexpr (requires { DrawProfile(mill, shrink); }) {
      const krProfilePen pen = DrawProfile(mill, shrink);
      shaft_ = pen.GetProfile();
      const double top = pen.GetCuttingPartTop().value_or(mill.GetFluteLength());
      // The splitting line runs from -1 to 1 beyond the widest radius, so it crosses the profile
      // instead of ending on it.
      const double width = shaft_.GetBoundingBox().max.x + 1;
      Profile above, below;
      // Steps between the parts are left out: each part is closed towards the axis anyway.
      intersect::kr2dContourSplit(shaft_, {{-1, top}, {width, top}}, intersect::ImpossibleSplit::Skip, above,
                                  below);
      parts_.push_back({CuttingPart, below});
      parts_.push_back({NonCuttingPart, above});
    }
  });
  for (const auto& [kind, solid, height] : GetStackedSolids(tool)) {
    if (!dynamic_cast<const krRevolvedSolidDefinition*>(&solid)) continue;
    // Height and shrink are in the tool's units, so the solid has to be converted before either is
    // applied.
    const auto inToolUnits = CloneInUnits(solid, tool.GetUnits());
    const Profile& profile = ExtractSolid<krRevolvedSolidDefinition>(*inToolUnits).GetProfile();
    parts_.push_back({kind, Lift(krToolOffsetter::ShrinkPart(profile, shrink), height)});
  }
}

Profile krRevolvedToolApproximation::GetNormalizedProfile(int parts) const {
  Profile result;
  // When both shoulder parts are wanted, the undivided shaft is used and their bits are cleared,
  // or the loop would add the two halves once more.
  if ((parts & ShoulderParts) == ShoulderParts && !shaft_.GetElements().empty()) {
    result = krRevolvedProfileNormalization::ToNormedProfile(shaft_, kTolerance);
    parts &= ~ShoulderParts;
  }
  for (const Part& part : parts_) {
    if (part.kind & parts) krRevolvedProfileComposition::ComposeNormalized(result, part.profile, kTolerance);
  }
  krRevolvedProfileNormalization::Normalize(result, kTolerance);
  return result;
}

}  // namespace cadcam
