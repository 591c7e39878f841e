/*
 * Turns one solid definition into a mesh. CreateSolidMesh makes an empty mesh in the solid's units
 * and lends it to a visitor; AcceptVisitor then picks the overload for the solid's kind, which
 * fills the mesh or throws. Wires and revolved solids become a profile turned about z, extruded
 * ones go to the extruder, and given meshes are only converted. A caller who needs other units
 * converts the solid with CloneInUnits first, because offset and tolerance count in the solid's
 * units.
 */
#include "cadcam/toolshape/createsolidmesh.h"

#include "cadcam/mesh/krmeshconverter.h"
#include "cadcam/profiles/krprofileoffset.h"
#include "cadcam/shapes/krmeshfactory.h"
#include "cadcam/toolparts/krextrudedsoliddefinition.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolparts/krwiresoliddefinition.h"
#include "cadcam/toolshape/createextrudedsolidmesh.h"
#include "cadcam/toolshape/krprofilepen.h"
#include "cadcam/turningtools/krcontourturningsoliddefinition.h"
#include "cadcam/turningtools/krturningsoliddefinition.h"
#include "misc/krcadcamexception.h"

namespace cadcam {

namespace {

using Mesh = krTMesh<double>;
using Profile = kr2dContour<double>;

Profile DrawWire(const krWireSolidDefinition& wire) {
  const double radius = wire.GetDiameter() / 2, end = wire.IsInfinite() ? 10000 : wire.GetLength();
  krProfilePen pen({0, wire.IsInfinite() ? -end : 0});
  // The round end takes up one radius of height, so a wire shorter than its radius gets a flat end
  // instead. With diameter 2 and length 5 the arc runs from (0, 0) to (1, 1), and the side goes on
  // to (1, 5).
  if (!wire.IsInfinite() && radius <= end) {
    pen.ArcTo({0, radius}, {radius, radius});
  } else {
    pen.LineTo({radius, pen.GetPosition().y});
  }
  return pen.LineTo({radius, end}).LineTo({0, end}).GetProfile();
}

// Only the unit vectors along positive x and z are told apart; any other axis gets 1, as y does.
int GetPlane(const krExtrudedSolidDefinition& solid) {
  const krTPoint3d<double>& axis = solid.GetContourAndDirection().axisPoint;
  return axis == krTPoint3d<double>(1, 0, 0) ? 2 : axis == krTPoint3d<double>(0, 0, 1) ? 0 : 1;
}

class SolidMesher : public krSolidDefinitionVisitorGetter {
 public:
  SolidMesher(double offset, double tolerance, Mesh& mesh)
      : offset_(offset), tolerance_(tolerance), mesh_(mesh) {}

  void Visit(const krWireSolidDefinition& wire) override { Revolve(DrawWire(wire)); }
  void Visit(const krRevolvedSolidDefinition& solid) override { Revolve(solid.GetProfile()); }
  void Visit(const krExtrudedSolidDefinition& solid) override {
    mesh_ = *CreateExtrudedSolidMesh(solid, -offset_, tolerance_, GetPlane(solid));
  }
  void Visit(const krMeshSolidDefinition& solid) override {
    krMeshConverter::DoubleToDouble(*solid.GetMesh(), mesh_);
  }
  void Visit(const krContourTurningSolidDefinition&) override { throw krcadcamException(3414); }
  void Visit(const krTurningSolidDefinition&) override { throw krcadcamException(2030); }

 private:
  void Revolve(const Profile& profile) {
    // The units are read from the mesh before the assignment replaces it, so it has to be made
    // with the right units beforehand.
    mesh_ = krMeshFactory::CreateRevolvedMesh(mesh_.GetUnits(), krToolOffsetter::ShrinkPart(profile, offset_),
                                              tolerance_, krRevolutionAxis::Z);
  }

  double offset_, tolerance_;
  Mesh& mesh_;
};

}  // namespace

misc::krAutoPointer<krSolidDefinition> CloneInUnits(const krSolidDefinition& solid,
                                                    measures::krUnitsFactory::Units units) {
  const auto clone = solid.Clone();
  clone->ChangeUnits(units);
  return clone;
}

krTMesh<double> CreateSolidMesh(const krSolidDefinition& solid, double offset, double tolerance) {
  Mesh mesh(solid.GetUnits());
  SolidMesher mesher(offset, tolerance, mesh);
  solid.AcceptVisitor(mesher);
  return mesh;
}

}  // namespace cadcam
