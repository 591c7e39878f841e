/*
 * Finds the number and family of a tool and casts tools to a family. The number comes from the
 * tool's concrete type through a fixed table, the family from a second visit that works on broader
 * branches. The casts stand apart from this: they rely on dynamic_cast and raise a text that
 * belongs to the wanted family.
 */
#include "cadcam/tools/krtoolfinder.h"

#include <algorithm>
#include <map>
#include <typeindex>

#include "cadcam/tools/krvisittool.h"

namespace cadcam {
namespace {

// Hosts store these numbers.
const std::map<std::type_index, int32_t>& GetToolTypes() {
  // Built once, on the first call. A tool type without an entry makes the krToolFinder constructor
  // raise. Two types share 8, so a number can't always be turned back into a type.
  static const std::map<std::type_index, int32_t> types{
      {typeid(krSpotDrill), 2},
      {typeid(krDrill), 3},
      {typeid(krTapRH), 4},
      {typeid(krTapLH), 5},
      {typeid(krReamer), 6},
      {typeid(krBoreBar), 7},
      {typeid(krCtrDrill), 8},
      {typeid(krCntrBore), 8},
      {typeid(krCSink), 9},
      {typeid(krEndMill), 10},
      {typeid(krSpherMill), 11},
      {typeid(krChamferMill), 12},
      {typeid(krFaceMill), 13},
      {typeid(krSlotMill), 14},
      {typeid(krRadMill), 15},
      {typeid(krDoveMill), 16},
      {typeid(krTaperMill), 17},
      {typeid(krLolMill), 18},
      {typeid(krBullMill), 19},
      {typeid(krBarrelMill), 20},
      {typeid(krConvexTipMill), 21},
      {typeid(krTriangleTurningTool), 22},
      {typeid(krDiamondTurningTool), 23},
      {typeid(krParallelogramTurningTool), 24},
      {typeid(krSquareTurningTool), 25},
      {typeid(krPentagonalTurningTool), 26},
      {typeid(krRoundTurningTool), 27},
      {typeid(krOctagonalTurningTool), 28},
      {typeid(krHexagonalTurningTool), 29},
      {typeid(krGenericRevolvedTool), 30},
      {typeid(krGrooveTurningTool), 31},
      {typeid(krGenericExtrudedTool), 40},
      {typeid(krWireTool), 41},
      {typeid(krGenericSawingTool), 42},
      {typeid(krChainSawTool), 43},
      {typeid(krGenericTool), 45},
      {typeid(krBarrelAdvancedMill), 46},
      {typeid(krOpticDiamondTool), 47},
      {typeid(krSpeedShapeTool), 48},
      {typeid(krContourTurningTool), 49},
      {typeid(krBarrelTangentMill), 50},
      {typeid(krBarrelLensMill), 51},
      {typeid(krBarrelTaperMill), 52},
      {typeid(krBarrelBarrSecMill), 53},
      {typeid(krBarrelDProfMill), 54},
      {typeid(krPotGrinderTool), 55},
      {typeid(krThreadTapTool), 56},
      {typeid(krBarrelTangentMillConicalShaft), 57},
  };
  return types;
}
// Left free in the table above, because it depends on the wire's state and not on its type.
constexpr int32_t kFiniteWire = 44;

class FamilyVisitor final : public krToolBranchVisitor {
 public:
  using krToolBranchVisitor::Visit;
  void Visit(const krSpeedShapeTool&) override { family = krToolFinder::SpeedShape; }
  void Visit(const krOpticDiamondTool&) override { family = krToolFinder::OpticDiamond; }
  void Visit(const krGenericTool&) override { family = krToolFinder::Generic; }
  void Visit(const krSawingTool&) override { family = krToolFinder::Sawing; }
  void Visit(const krWireTool&) override { family = krToolFinder::Wire; }
  void Visit(const krExtrudedTool&) override { family = krToolFinder::Extruded; }
  void Visit(const krRevolvedTool&) override { family = krToolFinder::Revolved; }

  // Stays in force if none of the visits above is reached.
  krToolFinder::Family family = krToolFinder::Revolved;
};

}  // namespace

krToolFinder::krToolFinder(const krTool& tool) {
  // The starting type has no entry in the table, so a tool for which the lambda isn't called ends
  // in the exception below.
  std::type_index type = typeid(krTool);
  VisitTool(tool, [&]<class Tool>(const Tool&) { type = typeid(Tool); });
  // The lookup is by exact type; a base class that has an entry doesn't help a derived one.
  const auto found = GetToolTypes().find(type);
  if (found == GetToolTypes().end()) throw misc::krException(0, L"Unable to visit abstract class");
  FamilyVisitor visitor;
  tool.Accept(visitor);
  type_ = found->second;
  family_ = visitor.family;
  const auto* wire = dynamic_cast<const krWireTool*>(&tool);
  // An infinite wire keeps 41. The table entry itself is unchanged, so the test for typed tools
  // below still sees krWireTool.
  if (wire && !wire->IsInfinite()) type_ = kFiniteWire;
  const std::type_index fromParts[] = {typeid(krGenericRevolvedTool), typeid(krGenericExtrudedTool),
                                       typeid(krGenericSawingTool), typeid(krGenericTool)};
  // Tools of these four types count as untyped, those of other types as typed: krEndMill gives 10
  // and true, krGenericSawingTool 42 and false.
  isTyped_ = std::ranges::find(fromParts, found->first) == std::end(fromParts);
}

namespace krToolCaster {
namespace {

// A family that is instantiated below needs its own text here; without one the exception would be
// made from a null pointer.
template <class Family>
constexpr const wchar_t* kFamilyError = nullptr;
template <>
constexpr const wchar_t* kFamilyError<krTypedRevolvedTool> =
    L"cadcam::krToolCaster::krCasting2TypedRevolvedChecker::Default: "
    L"krCasting2TypedRevolvedChecker: illegal casting";
template <>
constexpr const wchar_t* kFamilyError<krTypedExtrudedTool> =
    L"cadcam::krToolCaster::krCasting2TypedExtrudedToolChecker::Default: "
    L"krCasting2TypedExtrudedToolChecker: Illegal casting";
template <>
constexpr const wchar_t* kFamilyError<krRevolvedTool> =
    L"cadcam::krToolCaster::krCasting2RevolvedChecker::Default: krCasting2RevolvedChecker: Illegal casting";
template <>
constexpr const wchar_t* kFamilyError<krWireTool> =
    L"cadcam::krToolCaster::krCasting2WireChecker::Default: krCasting2WireChecker: Illegal casting";

}  // namespace

template <class Family>
const Family& Cast(const krTool& tool) {
  const auto* found = dynamic_cast<const Family*>(&tool);
  if (!found) throw misc::krException(0, kFamilyError<Family>);
  return *found;
}

// An empty pointer gives an empty result, but a tool of the wrong family raises, so callers can
// tell the two apart.
template <class Family>
misc::krAutoPointer<Family> Cast(const misc::krAutoPointer<krTool>& tool) {
  if (!tool) return {};
  // Called only for its exception; the pointer itself is cast in the next step.
  Cast<Family>(std::as_const(*tool));
  return tool.DynamicCast<Family>();
}

// The templates are defined in this source file, so other files can link only against the families
// instantiated here. Each use covers both overloads.
#define KR_INSTANTIATE(Family)                               \
  template KR_EXPORT const Family& Cast(const krTool& tool); \
  template KR_EXPORT misc::krAutoPointer<Family> Cast(const misc::krAutoPointer<krTool>& tool)
KR_INSTANTIATE(krTypedRevolvedTool);
KR_INSTANTIATE(krTypedExtrudedTool);
KR_INSTANTIATE(krRevolvedTool);
KR_INSTANTIATE(krWireTool);
#undef KR_INSTANTIATE

}  // namespace krToolCaster

}  // namespace cadcam
