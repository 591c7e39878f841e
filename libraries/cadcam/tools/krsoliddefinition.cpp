/*
 * Answers questions that any solid can settle from its bounding box, and turns a general solid
 * into a revolved one or an error that names its kind. Both error functions find the kind through
 * the same visitor, which holds a code and a name for each.
 */
#include "cadcam/tools/krsoliddefinition.h"

#include "cadcam/tools/krrevolvedsoliddefinition.h"

namespace cadcam {

namespace {

// Code and name of a solid's kind.
class KindFinder : public krSolidDefinitionVisitorGetter {
 public:
  // Code and name have their defaults before this body runs, so a solid that reaches none of the
  // visits below keeps 2177 and the general name.
  explicit KindFinder(const krSolidDefinition& solid) { solid.AcceptVisitor(*this); }
  void Visit(const krWireSolidDefinition&) override { Set(2173, L"krWireSolidDefinition"); }
  void Visit(const krContourTurningSolidDefinition&) override {
    Set(3414, L"krContourTurningSolidDefinition");
  }
  void Visit(const krTurningSolidDefinition&) override { Set(2030, L"krTurningSolidDefinition"); }
  void Visit(const krMeshSolidDefinition&) override { Set(2172, L"krMeshSolidDefinition"); }
  void Visit(const krExtrudedSolidDefinition&) override { Set(2171, L"krExtrudedSolidDefinition"); }
  void Visit(const krRevolvedSolidDefinition&) override { Set(2170, L"krRevolvedSolidDefinition"); }

  int code = 2177;
  misc::krstring name = L"krSolidDefinition";

 private:
  void Set(int kindCode, const wchar_t* kindName) {
    code = kindCode;
    name = kindName;
  }
};

}  // namespace

double krSolidDefinition::GetHeight() const {
  const Box box = GetBoundingBox();
  // A solid without extent has an uninitialized box and counts as height 0.
  return box.IsInitialized() ? box.GetSizeZ() : 0.0;
}

kr2dBoundingBox<double> krSolidDefinition::Get2dBoundingBox() const {
  const Box box = GetBoundingBox();
  kr2dBoundingBox<double> side;
  // The side view: x stays the first coordinate and z becomes the second.
  side.SetFromCorners({box.min.x, box.min.z}, {box.max.x, box.max.z});
  return side;
}

const krRevolvedSolidDefinition& CastToRevolvedSolid(const krSolidDefinition& solid) {
  // Casting the pointer gives null on failure instead of std::bad_cast, which leaves room for a
  // message with the kind's name. The result refers to the solid passed in and lives no longer
  // than it.
  if (const auto* revolved = dynamic_cast<const krRevolvedSolidDefinition*>(&solid)) return *revolved;
  const KindFinder kind(solid);
  // Only contour turning solids get this prefix in the message.
  const misc::krstring place =
      kind.code == 3414 ? L"cadcam::krCasting2SolidDefinitionChecker<double>::Visit: " : L"";
  throw misc::krException(
      0, place + L"Illegal conversion of " + kind.name + L"& to krRevolvedSolidDefinition& type object");
}

void detail_::ThrowUnexpectedSolid(const krSolidDefinition& solid) {
  throw krcadcamException(KindFinder(solid).code);
}

}  // namespace cadcam
