/*
 * Writes a tool as a code and a flat run of values that have neither names nor lengths, so the
 * order of the arguments in this code is the file format. The tool's Accept picks a Visit of
 * krBinTool, which chooses the code and the values of that class; helpers such as WriteRevolved
 * and WriteInsert add what a family of tools shares. Values go through the overloads of
 * WriteField, and parts and solids go on from there to krBinSolidDefinition. One krBOHelper serves
 * them throughout and numbers the meshes.
 */
#include "cadcam/binary/krbotools.h"

#include "cadcam/binary/krtoolcodes.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolparts/krwiresoliddefinition.h"
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/krgenerictool.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/kropticdiamondtool.h"
#include "cadcam/tools/krsawingtool.h"
#include "cadcam/tools/krspeedshapetool.h"
#include "cadcam/tools/krwiretool.h"
#include "cadcam/turningtools/krcontourturningsoliddefinition.h"
#include "cadcam/turningtools/krturningtools.h"

namespace cadcam {

namespace {

// Numbers are written under their own C++ type, so a caller that needs a certain width converts
// first, as the counts do with uint64_t. Enums become 32 bits. The constraint leaves classes to
// the overloads below.
template <class Value>
  requires std::is_arithmetic_v<Value> || std::is_enum_v<Value>
void WriteField(krBOHelper& out, Value value) {
  if constexpr (std::is_enum_v<Value>) {
    out << static_cast<uint32_t>(value);
  } else {
    out.GetBasicTypes().Write(value);
  }
}

void WriteField(krBOHelper& out, const krTPoint3d<double>& point) {
  out << point;
}

void WriteField(krBOHelper& out, const kr2dGeometry<double>& curve) {
  out << curve;
}

void WriteField(krBOHelper& out, const krMeshSolidDefinition::Mesh& mesh) {
  out << mesh;
}

void WriteField(krBOHelper& out, const krBarrelAdvancedMill::ProfileDefinition& definition) {
  // A definition has units of its own, so they are stored beside those of the tool.
  out << definition.GetUnits() << definition.GetType();
  // Goes to the basic writer because the helper's operator takes a plain number as uint32_t.
  out.GetBasicTypes().Write(definition.GetValue());
}

// Declared ahead because parts need it here, while its body needs krBinSolidDefinition, which in
// turn uses these overloads.
void WriteField(krBOHelper& out, const krSolidDefinition& solid);

// Stores nothing of a part but its solid. Where the place in the record doesn't tell the kind of
// the part, the caller writes a code before it.
void WriteField(krBOHelper& out, const krToolPartDefinition& part) {
  WriteField(out, part.GetSolidDefinition());
}

// The comma fold runs from left to right, so the values reach the file in the order of the
// arguments. An overload for a further type must be declared above this template for its calls to
// find it.
template <class... Fields>
void WriteFields(krBOHelper& out, const Fields&... fields) {
  (WriteField(out, fields), ...);
}

// Writes one solid as its units, its code and the values of its class. Units come first here,
// whereas a tool starts with its code.
class krBinSolidDefinition final : public krSolidDefinitionVisitorGetter {
 public:
  explicit krBinSolidDefinition(krBOHelper& out) : out_(out) {}

  void Visit(const krRevolvedSolidDefinition& solid) override {
    WriteSolid(krSolidCode::Revolved, solid, solid.GetProfile());
  }
  void Visit(const krExtrudedSolidDefinition& solid) override {
    const auto& [contours, planeOffset, axisPoint] = solid.GetContourAndDirection();
    // The number of contours ends the head of the solid. The contours follow, and the offset, the
    // axis point and the extrusion vector come after the last of them, so readers get there only
    // by reading the contours.
    WriteSolid(krSolidCode::Extruded, solid, uint64_t{contours.size()});
    for (const auto& contour : contours) WriteField(out_, contour);
    WriteFields(out_, planeOffset, axisPoint, solid.GetExtrusionVector());
  }
  void Visit(const krMeshSolidDefinition& solid) override {
    // The mesh goes through the helper's table: a second part with an equal mesh stores just the
    // number.
    WriteSolid(krSolidCode::Mesh, solid, solid.GetMesh());
  }
  void Visit(const krTurningSolidDefinition& solid) override {
    WriteSolid(krSolidCode::Turning, solid, solid.GetInsertType(), solid.GetHolderType(),
               solid.GetShankKind(), solid.GetHand(), solid.GetDepth());
    // Nine values, A to I, without a count before them.
    for (char dimension = 'A'; dimension <= 'I'; ++dimension) WriteField(out_, solid.GetParameter(dimension));
  }
  void Visit(const krWireSolidDefinition& solid) override {
    WriteSolid(krSolidCode::Wire, solid, solid.GetDiameter(), solid.GetLength(), solid.IsInfinite());
  }
  void Visit(const krContourTurningSolidDefinition& solid) override {
    // Hand and shank kind follow the depth here, while krTurningSolidDefinition has shank kind,
    // hand and depth.
    WriteSolid(krSolidCode::ContourTurning, solid, solid.GetContour(), solid.GetDepth(), solid.GetHand(),
               solid.GetShankKind());
  }

 private:
  template <class... Fields>
  void WriteSolid(krSolidCode code, const krSolidDefinition& solid, const Fields&... fields) {
    WriteFields(out_, solid.GetUnits(), code, fields...);
  }

  krBOHelper& out_;
};

void WriteField(krBOHelper& out, const krSolidDefinition& solid) {
  krBinSolidDefinition visitor(out);
  solid.AcceptVisitor(visitor);
}

// Needed for krGenericRevolvedTool, whose parts of different kinds share one list. A kind without
// a code raises 2184 when the tool's code, units and number of parts are already written.
krToolPartCode GetCode(const krToolPartDefinition& part) {
  switch (part.GetKind()) {
    case CuttingPart:
      return krToolPartCode::Cutting;
    case NonCuttingPart:
      return krToolPartCode::NonCutting;
    case ArborPart:
      return krToolPartCode::Arbor;
    case HolderPart:
      return krToolPartCode::Holder;
    default:
      throw krcadcamException(2184);
  }
}

// Lives for one tool and keeps no state but the writer. Most care is due to the order within each
// Visit: many neighbouring values convert to the same types, so an exchange of two would compile
// and yet give readers wrong tools.
class krBinTool final : public krToolVisitor {
 public:
  explicit krBinTool(krBOHelper& out) : out_(out) {}

  void Visit(const krCtrDrill& tool) override {
    // The record is the code, the units, these four values and then the tail that WriteRevolved
    // adds, from the tool diameter to the shoulder's base length.
    WriteRevolved(krToolCode::CtrDrill, tool, tool.GetTipAngle(), tool.GetShoulderAngle(),
                  tool.GetTipDiameter(), tool.GetTipLength());
  }
  void Visit(const krSpotDrill& tool) override {
    WriteRevolved(krToolCode::SpotDrill, tool, tool.GetTipAngle());
  }
  void Visit(const krDrill& tool) override { WriteRevolved(krToolCode::Drill, tool, tool.GetTipAngle()); }
  void Visit(const krTapRH& tool) override { WriteTap(krToolCode::TapRH, tool); }
  void Visit(const krTapLH& tool) override { WriteTap(krToolCode::TapLH, tool); }
  void Visit(const krReamer& tool) override {
    WriteRevolved(krToolCode::Reamer, tool);
    // Stands behind the shared tail, alone among the tools that go through WriteRevolved; the
    // others have their own values in front of it.
    WriteFields(out_, tool.GetChamferFactor());
  }
  void Visit(const krBoreBar& tool) override { WriteTapered(krToolCode::BoreBar, tool); }
  void Visit(const krCntrBore& tool) override { WriteRevolved(krToolCode::CntrBore, tool); }
  void Visit(const krCSink& tool) override {
    WriteRevolved(krToolCode::CSink, tool, tool.GetCornerRadius(), tool.GetCornerRadiusType(),
                  tool.GetTipAngle(), tool.GetBottomDiameter());
  }
  void Visit(const krPotGrinderTool& tool) override {
    // The names bind by position, so the order of the members in the cup's type decides which
    // value each of them holds.
    const auto& [backThickness, rimWidth, wallThickness, rimHeight] = tool.GetCup();
    WriteRevolved(krToolCode::PotGrinder, tool, backThickness, rimWidth, wallThickness, rimHeight);
  }
  void Visit(const krThreadTapTool& tool) override {
    WriteRevolved(krToolCode::ThreadTap, tool, tool.GetPitchTPI());
  }

  void Visit(const krEndMill& tool) override { WriteRevolved(krToolCode::EndMill, tool); }
  void Visit(const krSpherMill& tool) override { WriteRevolved(krToolCode::SpherMill, tool); }
  void Visit(const krChamferMill& tool) override {
    WriteRevolved(krToolCode::ChamferMill, tool, tool.GetCornerRadius(), tool.GetCornerRadiusType(),
                  tool.GetTaperAngle(), tool.GetOutsideDiameter());
  }
  void Visit(const krFaceMill& tool) override {
    // The same four values as for krChamferMill, with the second and the fourth exchanged: here
    // the outside diameter is second and the type of the corner radius last.
    WriteRevolved(krToolCode::FaceMill, tool, tool.GetCornerRadius(), tool.GetOutsideDiameter(),
                  tool.GetTaperAngle(), tool.GetCornerRadiusType());
  }
  void Visit(const krSlotMill& tool) override {
    WriteRevolved(krToolCode::SlotMill, tool, tool.GetCornerRadius(), tool.GetUpperCornerRadius(),
                  tool.GetCornerRadiusType());
  }
  void Visit(const krRadMill& tool) override {
    WriteRevolved(krToolCode::RadMill, tool, tool.GetCornerRadius());
  }
  void Visit(const krDoveMill& tool) override { WriteTapered(krToolCode::DoveMill, tool); }
  void Visit(const krTaperMill& tool) override { WriteTapered(krToolCode::TaperMill, tool); }
  void Visit(const krLolMill& tool) override {
    WriteRevolved(krToolCode::LolMill, tool, tool.GetOutsideDiameter());
  }
  void Visit(const krBullMill& tool) override {
    WriteRevolved(krToolCode::BullMill, tool, tool.GetCornerRadius());
  }
  void Visit(const krConvexTipMill& tool) override {
    WriteRevolved(krToolCode::ConvexTipMill, tool, tool.GetCornerRadius(), tool.GetConvexTipRadius(),
                  tool.GetFlatnessRadius());
  }
  void Visit(const krBarrelMill& tool) override {
    WriteRevolved(krToolCode::BarrelMill, tool, tool.GetUpperDiameter(), tool.GetCornerRadius(),
                  tool.GetProfileRadius());
  }
  void Visit(const krBarrelAdvancedMill& tool) override {
    // The tool's own values end with the three definitions; the tool diameter and the rest of the
    // shared tail come after them.
    WriteRevolved(krToolCode::BarrelAdvancedMill, tool, tool.GetProfileRadius(), tool.GetCornerRadius(),
                  tool.GetReferenceDiameter(), tool.GetUpperDiameter(), tool.GetCornerRadiusType(),
                  tool.GetAxialDistance(), tool.GetRadialDistance(), tool.GetFluteHeightDefinition(),
                  tool.GetAxialPositionDefinition(), tool.GetRadialPositionDefinition());
  }
  void Visit(const krBarrelTangentMill& tool) override {
    WriteRevolved(krToolCode::BarrelTangentMill, tool, tool.GetUpperDiameter(), tool.GetProfileRadius(),
                  tool.GetLowerRadius());
  }
  void Visit(const krBarrelLensMill& tool) override {
    WriteRevolved(krToolCode::BarrelLensMill, tool, tool.GetConvexTipRadius(), tool.GetCornerRadius());
  }
  void Visit(const krBarrelTaperMill& tool) override {
    WriteRevolved(krToolCode::BarrelTaperMill, tool, tool.GetTaperAngle(), tool.GetLowerRadius(),
                  tool.GetProfileRadius(), tool.GetUpperRadius(), tool.GetBottomDiameter());
  }
  void Visit(const krBarrelBarrSecMill& tool) override {
    WriteRevolved(krToolCode::BarrelBarrSecMill, tool, tool.GetShaftDiameter(), tool.GetUpperBlendRadius(),
                  tool.GetProfileRadius(), tool.GetLowerBlendRadius(), tool.GetCenterHeight());
  }
  void Visit(const krBarrelDProfMill& tool) override {
    WriteRevolved(krToolCode::BarrelDProfMill, tool, tool.GetUpperProfileRadius(), tool.GetBlendRadius(),
                  tool.GetLowerProfileRadius(), tool.GetMaximumDiameter(),
                  tool.GetLowerProfileCenterDiameter(), tool.GetProfileFlag());
  }
  void Visit(const krBarrelTangentMillConicalShaft& tool) override {
    WriteRevolved(krToolCode::BarrelTangentMillConicalShaft, tool, tool.GetTaperAngle(),
                  tool.GetProfileRadius(), tool.GetLowerRadius(), tool.GetConeLength());
  }

  void Visit(const krTriangleTurningTool& tool) override {
    WriteInscribed(krToolCode::TriangleTurning, tool);
  }
  void Visit(const krDiamondTurningTool& tool) override {
    WriteInscribed(krToolCode::DiamondTurning, tool);
    // WriteInscribed takes no further values, so the angle is added after it. That makes it the
    // last value of the record, while krParallelogramTurningTool has it before width and length.
    WriteFields(out_, tool.GetFormAngle());
  }
  void Visit(const krParallelogramTurningTool& tool) override {
    WriteInsert(krToolCode::ParallelogramTurning, tool, tool.GetCornerRadius(), tool.GetFormAngle(),
                tool.GetWidth(), tool.GetLength());
  }
  void Visit(const krSquareTurningTool& tool) override { WriteInscribed(krToolCode::SquareTurning, tool); }
  void Visit(const krPentagonalTurningTool& tool) override {
    WriteInscribed(krToolCode::PentagonalTurning, tool);
  }
  void Visit(const krRoundTurningTool& tool) override {
    WriteInsert(krToolCode::RoundTurning, tool, tool.GetDiameter());
  }
  void Visit(const krOctagonalTurningTool& tool) override {
    WriteInscribed(krToolCode::OctagonalTurning, tool);
  }
  void Visit(const krHexagonalTurningTool& tool) override {
    WriteInscribed(krToolCode::HexagonalTurning, tool);
  }
  void Visit(const krGrooveTurningTool& tool) override {
    const auto& insert = tool.GetInsert();
    WriteInsert(krToolCode::GrooveTurning, tool, insert.type, insert.cornerRadius, insert.a, insert.b,
                insert.c, insert.d, insert.e);
  }
  void Visit(const krContourTurningTool& tool) override {
    // Can't use WriteInsert, which would put thickness and holder before the contour. Like the
    // other turning tools it stores no units after the code.
    WriteFields(out_, krToolCode::ContourTurning, tool.GetInsertContour(), tool.GetThickness(),
                tool.GetHolder());
  }

  void Visit(const krWireTool& tool) override {
    // The record ends with the flag; neither holder nor arbor is written for a wire.
    Write(krToolCode::Wire, tool, tool.GetWireDiameter(), tool.GetWireLength(), tool.IsInfinite());
  }
  void Visit(const krGenericSawingTool& tool) override {
    Write(krToolCode::GenericSawing, tool, tool.GetBladeThickness(), tool.GetHolder());
  }
  void Visit(const krChainSawTool& tool) override {
    const auto& blade = tool.GetBlade();
    Write(krToolCode::ChainSaw, tool, blade.cornerRadius, blade.firstMode, blade.secondMode, blade.width,
          blade.thickness, blade.length, blade.straightLength, blade.upperWidth, tool.GetHolder());
  }
  void Visit(const krOpticDiamondTool& tool) override {
    const auto& shape = tool.GetShape();
    // Holder and arbor come in this order here and for krSpeedShapeTool, but the other way round
    // in WriteRevolved. Readers can't notice an exchange, as nothing in the file marks which is
    // which.
    Write(krToolCode::OpticDiamond, tool, shape.radius, shape.includedAngle, shape.clearanceType,
          shape.clearanceAngle, shape.rakeAngle, shape.radiusType, shape.length, shape.width, shape.thickness,
          tool.GetHolder(), tool.GetArbor());
  }
  void Visit(const krSpeedShapeTool& tool) override {
    const auto& shape = tool.GetShape();
    Write(krToolCode::SpeedShape, tool, shape.width, shape.length, shape.cornerRadius, shape.conicLength,
          shape.conicAngle, shape.rampAngle, shape.arcRadius, shape.depth, tool.GetHolder(), tool.GetArbor());
  }

  void Visit(const krGenericExtrudedTool& tool) override {
    Write(krToolCode::GenericExtruded, tool, tool.GetCuttingPart(), tool.GetHolder());
  }
  void Visit(const krGenericRevolvedTool& tool) override {
    const auto& parts = tool.GetPartsContainer().GetParts();
    Write(krToolCode::GenericRevolved, tool, uint64_t{parts.size()});
    // The code before each part tells its kind, because the list mixes them.
    for (const auto& part : parts) WriteFields(out_, GetCode(*part), *part);
    // Written directly, since WriteField has no overload for names. It follows the last part.
    out_.GetBasicTypes().Write(tool.GetName());
  }
  void Visit(const krGenericTool& tool) override {
    // Taking the lists as a pack allows going through them twice: all four counts are written
    // first and the parts after them. One arbor, one holder, two cutting parts and no other give
    // 1, 1, 2, 0 and then four parts. No codes are needed, as the counts tell which list a part
    // belongs to.
    const auto write = [&](const auto&... lists) {
      Write(krToolCode::Generic, tool, uint64_t{lists.size()}...);
      (WritePlacedParts(lists), ...);
    };
    write(tool.GetArbors(), tool.GetHolders(), tool.GetCuttingParts(), tool.GetNonCuttingParts());
  }

 private:
  template <class... Fields>
  void Write(krToolCode code, const krTool& tool, const Fields&... fields) {
    WriteFields(out_, code, tool.GetUnits(), fields...);
  }

  // The lengths are those of the tool's parts, which can differ from what the tool was made with.
  template <class... Fields>
  void WriteRevolved(krToolCode code, const krTypedRevolvedTool& tool, const Fields&... fields) {
    // The shoulder has units of its own, which go before its two lengths although the tool's units
    // stand at the head of the record.
    const krShoulderDefinitionExtender& shoulder = tool.GetShoulderDefinitionExtender();
    Write(code, tool, fields..., tool.GetToolDiameter(), tool.GetFluteLength(), tool.GetShoulderLength(),
          tool.GetArbor(), tool.GetHolder(), shoulder.GetUnits(), shoulder.GetShoulderDiameter(),
          shoulder.GetShoulderBaseLength());
  }
  // Shared by krBoreBar, krDoveMill and krTaperMill, which differ in nothing but their codes in
  // the file.
  void WriteTapered(krToolCode code, const krTaperedTool& tool) {
    WriteRevolved(code, tool, tool.GetCornerRadius(), tool.GetTaperAngle(), tool.GetCornerRadiusType());
  }
  void WriteTap(krToolCode code, const krTap& tool) {
    WriteRevolved(code, tool, tool.GetCornerRadius(), tool.GetCornerRadiusType(), tool.GetTipAngle(),
                  tool.GetThreadsNumber());
  }

  // Turning tools have no units of their own in the file.
  template <class... Fields>
  void WriteInsert(krToolCode code, const krTypedExtrudedTool& tool, const Fields&... fields) {
    // Thickness and holder come before the tool's own values, the reverse of WriteRevolved, where
    // the shared values come last.
    WriteFields(out_, code, tool.GetThickness(), tool.GetHolder(), fields...);
  }
  void WriteInscribed(krToolCode code, const krInscribedTurningTool& tool) {
    WriteInsert(code, tool, tool.GetCornerRadius(), tool.GetInscribedCircleDiameter());
  }

  template <class Part>
  void WritePlacedParts(const krGenericTool::PlacedParts<Part>& parts) {
    for (const auto& [part, placement] : parts) {
      WriteFields(out_, *part);
      // The number of values isn't stored, so readers have to know the size of a placement. It
      // follows the solid of its part directly.
      out_.GetBasicTypes().WriteArray<double>(placement->values, std::size(placement->values));
    }
  }

  krBOHelper& out_;
};

}  // namespace

krBOTools& krBOTools::operator<<(const krTool& tool) {
  // The visitor is new for each tool but helper_ stays, so a mesh that an earlier tool brought is
  // written as its number alone. Tools that share meshes should therefore go through the same
  // writer.
  krBinTool visitor(helper_);
  tool.Accept(visitor);
  return *this;
}

}  // namespace cadcam
