// A visitor made of one generic function, for tools.
//
//   VisitTool(tool, [&](const auto& mill) { if constexpr (requires { mill.GetTipAngle(); }) ... });
#pragma once

#include "cadcam/toolparts/krgenericextrudedtool.h"
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/krgenerictool.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/kropticdiamondtool.h"
#include "cadcam/tools/krsawingtool.h"
#include "cadcam/tools/krspeedshapetool.h"
#include "cadcam/tools/krwiretool.h"
#include "cadcam/turningtools/krturningtools.h"

namespace cadcam {

namespace detail_ {

// Ends the recursion: with no tool classes left, this primary template holds the function and
// brings in krToolVisitor's overloads of Visit. The specialization below is chosen as long as the
// list still has a class in it.
template <class Function, class... Tools>
class ToolFunctionVisitor : public krToolVisitor {
 public:
  explicit ToolFunctionVisitor(Function& function) : function_(function) {}
  using krToolVisitor::Visit;

 protected:
  Function& function_;
};

// Each level takes one class off the list and overrides Visit for it, so the list unfolds into a
// chain of bases. An override hides inherited overloads of the same name, hence the using
// declaration at each level.
template <class Function, class Tool, class... Rest>
class ToolFunctionVisitor<Function, Tool, Rest...> : public ToolFunctionVisitor<Function, Rest...> {
 public:
  using Base = ToolFunctionVisitor<Function, Rest...>;
  using Base::Base;
  using Base::Visit;
  // The function sits in a base that depends on template parameters, so its name is found only
  // through this.
  void Visit(const Tool& tool) override { this->function_(tool); }
};

// A class missing here keeps what krToolVisitor does for it and never reaches the function, so a
// new tool class has to be added.
template <class Function>
using AnyToolVisitor = ToolFunctionVisitor<
    Function, krCtrDrill, krSpotDrill, krDrill, krTapRH, krTapLH, krReamer, krBoreBar, krCntrBore, krCSink,
    krEndMill, krSpherMill, krChamferMill, krFaceMill, krSlotMill, krRadMill, krDoveMill, krTaperMill,
    krLolMill, krBullMill, krBarrelMill, krConvexTipMill, krTriangleTurningTool, krDiamondTurningTool,
    krParallelogramTurningTool, krSquareTurningTool, krPentagonalTurningTool, krRoundTurningTool,
    krOctagonalTurningTool, krHexagonalTurningTool, krGenericRevolvedTool, krGrooveTurningTool,
    krGenericExtrudedTool, krWireTool, krGenericSawingTool, krChainSawTool, krGenericTool,
    krBarrelAdvancedMill, krOpticDiamondTool, krSpeedShapeTool, krContourTurningTool, krBarrelTangentMill,
    krBarrelLensMill, krBarrelTaperMill, krBarrelBarrSecMill, krBarrelDProfMill, krPotGrinderTool,
    krThreadTapTool, krBarrelTangentMillConicalShaft>;

}  // namespace detail_

// Calls the function with the tool as its own class. It must accept every tool.
template <class Function>
void VisitTool(const krTool& tool, Function function) {
  // The visitor refers to the parameter, which is the callee's own copy, so results must leave the
  // function through captured references.
  detail_::AnyToolVisitor<Function> visitor(function);
  tool.Accept(visitor);
}

}  // namespace cadcam
