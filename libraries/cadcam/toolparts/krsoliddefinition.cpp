/*
 * Serves all kinds of solids with what doesn't depend on their shape. Height and side view are
 * derived from the virtual bounding box. The outline check walks a contour down to its single
 * elements. The casts try the wanted type first and, only when that fails, let a visitor find the
 * actual kind for the error.
 */
#include "cadcam/toolparts/krsoliddefinition.h"

#include <algorithm>

#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"

namespace cadcam {

namespace {

// Code and name of a solid's kind.
class KindFinder : public krSolidDefinitionVisitorGetter {
 public:
  // The defaults below are set before this body runs, so they can't overwrite what Visit stores.
  explicit KindFinder(const krSolidDefinition& solid) { solid.AcceptVisitor(*this); }
  void Visit(const krWireSolidDefinition&) override { Set(2173, L"krWireSolidDefinition"); }
  void Visit(const krContourTurningSolidDefinition&) override {
    Set(3414, L"krContourTurningSolidDefinition");
  }
  void Visit(const krTurningSolidDefinition&) override { Set(2030, L"krTurningSolidDefinition"); }
  void Visit(const krMeshSolidDefinition&) override { Set(2172, L"krMeshSolidDefinition"); }
  void Visit(const krExtrudedSolidDefinition&) override { Set(2171, L"krExtrudedSolidDefinition"); }
  void Visit(const krRevolvedSolidDefinition&) override { Set(2170, L"krRevolvedSolidDefinition"); }

  // Stays for a solid whose visit doesn't call Set.
  int code = 2177;
  misc::krstring name = L"krSolidDefinition";

 private:
  void Set(int kindCode, const wchar_t* kindName) {
    code = kindCode;
    name = kindName;
  }
};

// A not-a-number fails each comparison and infinity exceeds the limit, so neither needs a test of
// its own. Exactly 1e6 still passes.
bool IsUsable(const krTPoint2d<double>& p) {
  constexpr double kLargest = 1e6;
  return std::abs(p.x) <= kLargest && std::abs(p.y) <= kLargest;
}
// A contour passes each element back to this function, and one without elements is usable.
bool IsUsable(const kr2dGeometry<double>& geometry) {
  return VisitWith(geometry, krOverloaded{
                                 [](const kr2dContour<double>& contour) {
                                   return std::ranges::all_of(contour.GetElements(), [](const auto& element) {
                                     return IsUsable(*element);
                                   });
                                 },
                                 [](const kr2dPolyLine<double>& polyline) {
                                   return std::ranges::all_of(polyline.GetPoints(), [](const auto& point) {
                                     return IsUsable(point);
                                   });
                                 },
                                 [](const auto& own) {
                                   // A curve can reach further than its ends: an arc about
                                   // (900000, 0) with radius 200000 may end at x = 900000 and
                                   // still touch 1100000.
                                   const kr2dBoundingBox<double> box = own.GetBoundingBox();
                                   return IsUsable(own.GetStartPoint()) && IsUsable(own.GetEndPoint()) &&
                                          IsUsable(box.min) && IsUsable(box.max);
                                 },
                             });
}

}  // namespace

void RequireUsableOutline(const kr2dContour<double>& outline) {
  if (IsUsable(static_cast<const kr2dGeometry<double>&>(outline))) return;
  throw misc::krException(0, L"The outline of a tool part is not finite or too large");
}

double krSolidDefinition::GetHeight() const {
  const Box box = GetBoundingBox();
  return box.IsInitialized() ? box.GetSizeZ() : 0.0;
}

kr2dBoundingBox<double> krSolidDefinition::Get2dBoundingBox() const {
  const Box box = GetBoundingBox();
  kr2dBoundingBox<double> side;
  // The height z becomes the second coordinate: a box from (-5, -5, 0) to (5, 5, 30) gives (-5, 0)
  // to (5, 30).
  side.SetFromCorners({box.min.x, box.min.z}, {box.max.x, box.max.z});
  return side;
}

// The result refers to the solid passed in, so it lives no longer than that. A mesh raises
// "Illegal conversion of krMeshSolidDefinition& to krRevolvedSolidDefinition& type object"; a
// contour turning solid also gets the prefix.
const krRevolvedSolidDefinition& CastToRevolvedSolid(const krSolidDefinition& solid) {
  if (const auto* revolved = dynamic_cast<const krRevolvedSolidDefinition*>(&solid)) return *revolved;
  const KindFinder kind(solid);
  const misc::krstring place =
      kind.code == 3414 ? L"cadcam::krCasting2SolidDefinitionChecker<double>::Visit: " : L"";
  throw misc::krException(
      0, place + L"Illegal conversion of " + kind.name + L"& to krRevolvedSolidDefinition& type object");
}

void detail_::ThrowUnexpectedSolid(const krSolidDefinition& solid) {
  // The code tells what was found, not what was wanted: an extruded solid raises 2171 whichever
  // kind the caller asked for.
  throw krcadcamException(KindFinder(solid).code);
}

}  // namespace cadcam
