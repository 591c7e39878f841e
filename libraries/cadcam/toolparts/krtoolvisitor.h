// Visitors tell the kinds of tools apart: one operation for each class, or one for each family.
//
// What a visitor doesn't override ends in Default, which raises 2020.
#pragma once

#include "platform/os/krexport.h"

namespace cadcam {

// Declarations are enough here because the visitors take the tools by reference. Code that
// overrides an operation and reads the tool has to include that tool's own header.
class krBarrelAdvancedMill;
class krBarrelBarrSecMill;
class krBarrelDProfMill;
class krBarrelLensMill;
class krBarrelMill;
class krBarrelTangentMill;
class krBarrelTangentMillConicalShaft;
class krBarrelTaperMill;
class krBoreBar;
class krBullMill;
class krCSink;
class krChainSawTool;
class krChamferMill;
class krCntrBore;
class krContourTurningTool;
class krConvexTipMill;
class krCtrDrill;
class krDiamondTurningTool;
class krDoveMill;
class krDrill;
class krEndMill;
class krFaceMill;
class krGenericExtrudedTool;
class krGenericRevolvedTool;
class krGenericSawingTool;
class krGenericTool;
class krGrooveTurningTool;
class krHexagonalTurningTool;
class krLolMill;
class krOctagonalTurningTool;
class krOpticDiamondTool;
class krParallelogramTurningTool;
class krPentagonalTurningTool;
class krPotGrinderTool;
class krRadMill;
class krReamer;
class krRoundTurningTool;
class krSlotMill;
class krSpeedShapeTool;
class krSpherMill;
class krSpotDrill;
class krSquareTurningTool;
class krTapLH;
class krTapRH;
class krTaperMill;
class krThreadTapTool;
class krTriangleTurningTool;
class krWireTool;

// A tool's Accept calls Visit with itself, so the overload is picked by the tool's class and the
// override by the visitor's. A derived class that declares one Visit hides the other overloads for
// calls made through the derived type; a using declaration for krToolVisitor::Visit brings them
// back. Calls through a reference to this base see all overloads either way.
class KR_EXPORT krToolVisitor {
 public:
  // Virtual, so that a visitor may be deleted through a pointer to this base.
  virtual ~krToolVisitor();
  // The parameter has no name because the fallback ignores the tool. A new kind of tool needs a
  // declaration above and an overload here. As these are virtual functions of an exported class,
  // adding or moving one changes the table of virtual functions, and users of the class must be
  // compiled again.
  virtual void Visit(const krContourTurningTool&) { Default(); }
  virtual void Visit(const krThreadTapTool&) { Default(); }
  virtual void Visit(const krPotGrinderTool&) { Default(); }
  virtual void Visit(const krSpeedShapeTool&) { Default(); }
  virtual void Visit(const krOpticDiamondTool&) { Default(); }
  virtual void Visit(const krGenericTool&) { Default(); }
  virtual void Visit(const krDiamondTurningTool&) { Default(); }
  virtual void Visit(const krGrooveTurningTool&) { Default(); }
  virtual void Visit(const krHexagonalTurningTool&) { Default(); }
  virtual void Visit(const krOctagonalTurningTool&) { Default(); }
  virtual void Visit(const krRoundTurningTool&) { Default(); }
  virtual void Visit(const krPentagonalTurningTool&) { Default(); }
  virtual void Visit(const krSquareTurningTool&) { Default(); }
  virtual void Visit(const krParallelogramTurningTool&) { Default(); }
  virtual void Visit(const krTriangleTurningTool&) { Default(); }
  virtual void Visit(const krChainSawTool&) { Default(); }
  virtual void Visit(const krGenericSawingTool&) { Default(); }
  virtual void Visit(const krWireTool&) { Default(); }
  virtual void Visit(const krGenericExtrudedTool&) { Default(); }
  virtual void Visit(const krGenericRevolvedTool&) { Default(); }
  virtual void Visit(const krConvexTipMill&) { Default(); }
  virtual void Visit(const krBarrelTaperMill&) { Default(); }
  virtual void Visit(const krBarrelTangentMillConicalShaft&) { Default(); }
  virtual void Visit(const krBarrelTangentMill&) { Default(); }
  virtual void Visit(const krBarrelLensMill&) { Default(); }
  virtual void Visit(const krBarrelDProfMill&) { Default(); }
  virtual void Visit(const krBarrelBarrSecMill&) { Default(); }
  virtual void Visit(const krBarrelAdvancedMill&) { Default(); }
  virtual void Visit(const krBarrelMill&) { Default(); }
  virtual void Visit(const krTapRH&) { Default(); }
  virtual void Visit(const krTapLH&) { Default(); }
  virtual void Visit(const krTaperMill&) { Default(); }
  virtual void Visit(const krSpotDrill&) { Default(); }
  virtual void Visit(const krSpherMill&) { Default(); }
  virtual void Visit(const krSlotMill&) { Default(); }
  virtual void Visit(const krReamer&) { Default(); }
  virtual void Visit(const krRadMill&) { Default(); }
  virtual void Visit(const krLolMill&) { Default(); }
  virtual void Visit(const krFaceMill&) { Default(); }
  virtual void Visit(const krEndMill&) { Default(); }
  virtual void Visit(const krDrill&) { Default(); }
  virtual void Visit(const krDoveMill&) { Default(); }
  virtual void Visit(const krCtrDrill&) { Default(); }
  virtual void Visit(const krCSink&) { Default(); }
  virtual void Visit(const krCntrBore&) { Default(); }
  virtual void Visit(const krChamferMill&) { Default(); }
  virtual void Visit(const krBullMill&) { Default(); }
  virtual void Visit(const krBoreBar&) { Default(); }
  // Overriding this one function changes the answer for every kind that the visitor leaves out,
  // for example to do nothing. It gets no argument, so it can't tell which tool led to it.
  virtual void Default();
};

// These three stand for families and have an operation only in the visitor below.
class krExtrudedTool;
class krRevolvedTool;
class krSawingTool;

// Shares no base with krToolVisitor, so an object of one can't be passed where the other is
// expected, and overriding Default in one has no effect on the other. It suits code that needs to
// know only the family: a new tool in an existing family needs no new overload here.
class KR_EXPORT krToolBranchVisitor {
 public:
  virtual ~krToolBranchVisitor();
  // This tool, like the optic diamond, generic and wire tools, has an operation of its own in both
  // visitors.
  virtual void Visit(const krSpeedShapeTool&) { Default(); }
  virtual void Visit(const krOpticDiamondTool&) { Default(); }
  virtual void Visit(const krGenericTool&) { Default(); }
  virtual void Visit(const krSawingTool&) { Default(); }
  virtual void Visit(const krWireTool&) { Default(); }
  virtual void Visit(const krExtrudedTool&) { Default(); }
  virtual void Visit(const krRevolvedTool&) { Default(); }
  // The same rule as above: an override replaces the answer for each operation that is not
  // overridden.
  virtual void Default();
};

}  // namespace cadcam
