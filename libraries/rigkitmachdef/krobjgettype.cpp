/*
 * Finds out which kind a kinematic object is by double dispatch: GetType hands a visitor to the
 * object, the object calls the Visit overload for its own class, and that overload stores the
 * matching enum value for GetType to return.
 */
#include "rigkitmachdef/krobjgettype.h"

namespace rigkit {

namespace {

// A new kind needs an enum value with a bit of its own and an overload here, since callers test
// the result with masks.
struct TypeVisitor : mkdKOConstVisitor {
  void Visit(const mkdMountAdapter&) override { type = MountAdapter; }
  void Visit(const mkdWireEDMHead&) override { type = WireEDMHead; }
  void Visit(const mkdInitialStock&) override { type = InitialStock; }
  void Visit(const mkdTailStock&) override { type = TailStock; }
  void Visit(const mkdStockGeometry&) override { type = StockGeometry; }
  void Visit(const mkdFixture&) override { type = Fixture; }
  void Visit(const mkdWorkPiece&) override { type = WorkPiece; }
  void Visit(const mkdTranslationalAxis&) override { type = TranslationalAxis; }
  void Visit(const mkdRotationalAxis&) override { type = RotationalAxis; }
  void Visit(const mkdRevolvingSet&) override { type = RevolvingSet; }
  void Visit(const mkdCoordinateTransform&) override { type = CoordinateTransform; }
  void Visit(const mkdHeldTool&) override { type = HeldTool; }
  void Visit(const mkdToolpathGeometry&) override { type = ToolpathGeometry; }
  void Visit(const mkdPolygonalGeometry&) override { type = PolygonalGeometry; }

  // Starts as 0, which is the bit of no kind, so a mask test on it fails.
  krObjType type{};
};

}  // namespace

krObjType krObjGetType::GetType(const mkdKinematicObject& object) {
  TypeVisitor visitor;
  object.AcceptVisitor(visitor);
  return visitor.type;
}

}  // namespace rigkit
