// Tools of every class, for those who store, copy or convert tools.
//
// Each field has a value of its own, so that two that change places show. Countersinks have either a corner
// or a flat, so there are two.
#pragma once

#include <cmath>
#include <numbers>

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
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "cadcam/turningtools/krcontourturningsoliddefinition.h"
#include "cadcam/turningtools/krturningtools.h"

namespace cadcam::test {

// Callers may list fewer than nine dimensions, since the array fills the rest with zeros. The hand
// is right unless given, so a test that needs a left-hand solid must say so.
inline krTurningSolidDefinition MakeTurningSolid(krInsertType insert, krHolderType holder,
                                                 const std::array<double, 9>& dimensions,
                                                 krToolHand hand = krToolHand::Right) {
  krTurningSolidDefinitionParameters parameters(kMetric, insert, holder);
  parameters.hand = hand;
  parameters.depth = 12;
  parameters.dimensions = dimensions;
  return krTurningSolidDefinition(parameters);
}

// The first point is repeated at the end to close the contour. A negative size puts the triangle
// on the other side of its corner but keeps the counterclockwise direction: (1, 2) with -20 runs
// through (-19, 2) and (1, -18).
inline kr2dContour<double> MakeTriangle(double x, double y, double size) {
  return kr2dContour<double>(kr2dPolyLine<double>({{x, y}, {x + size, y}, {x, y + size}, {x, y}}));
}

inline krContourTurningSolidDefinition MakeContourTurningSolid(krToolHand hand) {
  return {MakeTriangle(1, 2, -20), 13, hand, krShankKind::Rectangular, kMetric};
}

// The two triangles lie apart: the first spans 3 to 8 in x, the second 13 to 19. A copy that drops
// or swaps a contour therefore differs.
inline krExtrudedSolidDefinition MakeExtrudedSolid() {
  return {{{MakeTriangle(3, 4, 5), MakeTriangle(13, 14, 6)}, 7, {1, 0, 0}}, {0, 8, 9}, kMetric};
}

// The indices count from zero and begin with 1, not 0, so that a reordering of the corners shows.
// Seen from +z the corners run counterclockwise, which agrees with the normal (0, 0, 1).
inline krMeshSolidDefinition MakeMeshSolid() {
  return krMeshSolidDefinition(misc::MakeAutoPointer<krTMesh<double>>(
      std::vector<krTPoint3d<double>>{{1, 2, 3}, {5, 2, 3}, {1, 7, 3}},
      std::vector<krTTriangle<double>>{{1, 2, 0, {0, 0, 1}}}, kMetric));
}

// Turned by 90 degrees about the tool axis.
template <class Part>
krGenericTool::PlacedParts<Part> MakePlacedWires(int count, double diameter) {
  krGenericTool::PlacedParts<Part> parts;
  for (int i = 0; i < count; ++i) {
    // A new matrix for each part, because the list keeps the pointer; one matrix shared by the
    // loop would give the parts a common position.
    auto placement = misc::MakeAutoPointer<krGenericTool::Matrix>();
    // The first two columns are the images of the axes: x goes to y, and y goes to -x. Column 2
    // isn't set and keeps what the default matrix holds.
    placement->SetColumn(0, {0, 1, 0});
    placement->SetColumn(1, {-1, 0, 0});
    // The shift tells the parts apart: x repeats the diameter of the list and y counts within it.
    // Two wires of diameter 20 land at (20, 1, 5) and (20, 2, 5).
    placement->SetColumn(3, {diameter, i + 1.0, 5});
    parts.emplace_back(misc::MakeAutoPointer<Part>(krWireSolidDefinition(diameter, 50, kMetric, false)),
                       placement);
  }
  return parts;
}

inline krGenericRevolvedTool MakeGenericRevolvedTool() {
  krGenericRevolvedTool tool(
      CreateCylindricalHolder(30, 40, kMetric), CreateCylindricalArbor(8, 10, kMetric),
      krNonCuttingPartDefinition(krRevolvedSolidDefinition(kr2dPolyLine<double>({{4, 0}, {4, 20}}), kMetric)),
      krCuttingPartDefinition(krRevolvedSolidDefinition(kr2dPolyLine<double>({{5, 0}, {5, 21}}), kMetric)),
      kMetric);
  // The name has characters beyond ASCII, the second one beyond Latin-1 too, so a narrowing
  // conversion of names shows. The escapes make it independent of the source file's encoding.
  tool.SetName(L"Fr\u00e4ser \u2300");
  return tool;
}

// In the order of their codes in binary files.
inline std::vector<Tool> MakeEveryTool() {
  const krTypedRevolvedTool::Dimensions shank = MakeDimensionsWithShank();
  const krHolderDefinition holder = shank.holder;
  const krArborDefinition arbor = shank.arbor;
  const krTaperedTool::Taper taper{.angle = 5, .cornerRadius = 1};
  const krInscribedInsert insert{3, 1, 11};
  // Fixes the holder type and leaves the hand at its default. The round tool below is built
  // without this helper because it needs another holder type and the left hand.
  const auto turning = [](krInsertType type, const std::array<double, 9>& dimensions) {
    return krHolderDefinition(MakeTurningSolid(type, krHolderType::GenericA, dimensions));
  };
  const std::array<double, 9> rhomboid{100, 30, 26, 31, 55, 35}, roundLike{100, 30, 29, 8, 45};
  // The width that a cone of 8 degrees a side reaches from 10 mm after 15 mm: 10 + 2 * 15 * tan
  // 8°, about 14.22. It belongs to the angle 8 and the length 15 of the last tool below, so change
  // them together.
  const double coneDiameter = 10 + 30 * std::tan(8 * std::numbers::pi / 180);

  std::vector<Tool> tools;
  // Stores clones, since the arguments are temporaries that end with the call. The fold over the
  // comma runs from left to right, so the tools land in the order written, even though the
  // arguments themselves may be built in another order.
  const auto add = [&](const auto&... more) { (tools.push_back(more.Clone()), ...); };
  add(krCtrDrill(shank, {118, 60, 3, 4}), krSpotDrill(shank, 91), krDrill(shank, 119),
      krTapRH(shank, {.tipAngle = 92, .cornerRadius = 1, .threadsNumber = 3}),
      krTapLH(shank, {.tipAngle = 93, .cornerRadius = 2, .threadsNumber = 4}), krReamer(shank, 0.2),
      krBoreBar(shank, taper), krCntrBore(shank), krCSink(shank, {.tipAngle = 90, .cornerRadius = 1}),
      krCSink(shank, {.tipAngle = 90, .bottomDiameter = 3}));
  add(krEndMill(shank), krSpherMill(shank), krChamferMill(shank, taper, 12), krFaceMill(shank, taper, 12),
      krSlotMill(shank, {1, 2}), krRadMill(shank, 2), krDoveMill(shank, taper), krTaperMill(shank, taper),
      krLolMill(shank, 6), krBullMill(shank, 2), krBarrelMill(shank, {8, 1, 30}),
      krConvexTipMill(shank, {1, 11, 2}));
  add(krTriangleTurningTool(turning(krInsertType::Triangle, {100, 30, 26, 31, 10, 11}), insert),
      krDiamondTurningTool(turning(krInsertType::Diamond, rhomboid), insert, 80),
      krParallelogramTurningTool(turning(krInsertType::Parallelogram, rhomboid), {3, 1, 80, 11, 12}),
      krSquareTurningTool(turning(krInsertType::Square, rhomboid), insert),
      krPentagonalTurningTool(turning(krInsertType::Pentagonal, roundLike), insert),
      krRoundTurningTool(
          krHolderDefinition(MakeTurningSolid(krInsertType::Round, krHolderType::BoreA,
                                              {100, 70, 26, 30, 21, 20, 4, 3, 25}, krToolHand::Left)),
          3, 11),
      krOctagonalTurningTool(turning(krInsertType::Octagonal, roundLike), insert),
      krHexagonalTurningTool(turning(krInsertType::Hexagonal, roundLike), insert), MakeGenericRevolvedTool(),
      krGrooveTurningTool(turning(krInsertType::Groove, {100, 30, 26, 6, 45}),
                          {3, krGrooveType::B, 0.5, 8, 4, 5, 6, 1}));
  // The four lists of the generic tool differ both in count, 1 to 4, and in diameter, 10 to 40, so
  // a list stored under the wrong kind of part is noticed.
  add(krGenericExtrudedTool(krCuttingPartDefinition(MakeExtrudedSolid()),
                            krHolderDefinition(MakeContourTurningSolid(krToolHand::Left)), kMetric),
      krWireTool(0.25, 100, kMetric, true), krGenericSawingTool(holder, 4, kMetric),
      krChainSawTool(holder, {21, 2, 3, 101, 6, 501, 301, 81}, kMetric),
      krGenericTool(MakePlacedWires<krHolderDefinition>(1, 10), MakePlacedWires<krArborDefinition>(2, 20),
                    MakePlacedWires<krNonCuttingPartDefinition>(3, 30),
                    MakePlacedWires<krCuttingPartDefinition>(4, 40), kMetric));
  // Each definition has a kind, a value and units. The numbers have to fit one arc: its centre is
  // 10 - 13 = -3 from the axis at height 5, and at flute length 17, 12 above the centre, it is
  // still sqrt(169 - 144) - 3 = 2 from the axis.
  add(krBarrelAdvancedMill(
          shank,
          {.profileRadius = 13,
           .cornerRadius = 0.5,
           .fluteHeight = {krBarrelAdvancedMill::FluteHeightDefinition::FluteLength, 17, kMetric},
           .axialPosition = {krBarrelAdvancedMill::AxialPositionDefinition::AxialDistance, 5, kMetric},
           .radialPosition = {krBarrelAdvancedMill::RadialPositionDefinition::MaximumDiameter, 20, kMetric}}),
      krOpticDiamondTool(
          holder, arbor,
          {0.5, 60, krOpticDiamondTool::CT_CYLINDRICAL, 25, -15, krOpticDiamondTool::RT_RIGHT, 4, 2, 1},
          kMetric),
      krSpeedShapeTool(holder, krArborDefinition(MakeMeshSolid()), {1, 2, 3, 4, 5, 6, 7, 8}, kMetric),
      krContourTurningTool(krHolderDefinition(MakeContourTurningSolid(krToolHand::Right)),
                           MakeTriangle(5, 6, 7), 3));
  // The last mill takes the plain dimensions with a shoulder as wide as the end of its cone, not
  // the shank dimensions that the others use.
  add(krBarrelTangentMill(shank, {12, 1}), krBarrelLensMill(shank, 1, 11),
      krBarrelTaperMill(shank, {20, 2, 250, 4, 1}), krBarrelBarrSecMill(shank, {8, 0.8, 41, 0.9, 11}),
      krBarrelDProfMill(shank, {41, 1, 42, 2, 14, true}), krPotGrinderTool(shank, {5, 2, 3, 1}),
      krThreadTapTool(shank, 1.5),
      krBarrelTangentMillConicalShaft(MakeDimensions().WithShoulder(coneDiameter, 20), {8, 30, 1, 15}));
  return tools;
}

}  // namespace cadcam::test
