/*
 * Builds the mesh of a tool: GetMesh has VisitTool find the concrete type, which selects an
 * AddTool overload, and that fills the mesh with the parts chosen in the settings. Revolved tools
 * are turned from one joined profile, while others are put together solid by solid through
 * AddSolid or come from a mesh function of their own. Turning the faces inwards comes last, when
 * the parts are complete.
 */
#include "cadcam/toolshape/krtoolmeshcreator.h"

#include "cadcam/mesh/transformmesh.h"
#include "cadcam/shapes/krmeshfactory.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolparts/krwiresoliddefinition.h"
#include "cadcam/tools/krvisittool.h"
#include "cadcam/toolshape/createopticdiamondmesh.h"
#include "cadcam/toolshape/createsawblademesh.h"
#include "cadcam/toolshape/createsolidmesh.h"
#include "cadcam/toolshape/createspeedshapemesh.h"
#include "cadcam/toolshape/krrevolvedtoolapproximation.h"
#include "mathdef/krwmexception.h"

namespace cadcam::krToolMeshCreator {

namespace {

using Mesh = krTMesh<double>;
using Matrix = krMatrix<double, 4, 4>;

// Puts a part where the placement says. That and the settings are in the units of the tool.
void AddSolid(const krSolidDefinition& solid, const Matrix& placement, const Settings& settings, Mesh& mesh) {
  // The solid may be in other units than the tool; offset and tolerance only fit once it is
  // converted.
  Mesh part = CreateSolidMesh(*CloneInUnits(solid, mesh.GetUnits()), settings.offset, settings.tolerance);
  TransformMesh(part, placement);
  mesh.Merge(part);
}

void AddSolid(const krSolidDefinition& solid, double height, const Settings& settings, Mesh& mesh) {
  Matrix placement;
  placement(2, 3) = height;
  AddSolid(solid, placement, settings, mesh);
}

void AddTool(const krRevolvedTool& tool, const Settings& settings, Mesh& mesh) {
  const auto profile =
      krRevolvedToolApproximation(tool, settings.offset).GetNormalizedProfile(settings.parts);
  // This replaces the mesh, so it has to come before the solids that are merged below.
  mesh = krMeshFactory::CreateRevolvedMesh(mesh.GetUnits(), profile, settings.tolerance, krRevolutionAxis::Z);
  for (const auto& [kind, solid, height] : GetStackedSolids(tool)) {
    // Solids of revolution are in the profile already; merging them again would count their volume
    // twice.
    const bool isInProfile = dynamic_cast<const krRevolvedSolidDefinition*>(&solid) != nullptr;
    if (kind & settings.parts && !isInProfile) AddSolid(solid, height, settings, mesh);
  }
}

void AddTool(const krGenericTool& tool, const Settings& settings, Mesh& mesh) {
  const auto addParts = [&](krToolPart kind, const auto& parts) {
    if (!(kind & settings.parts)) return;
    for (const auto& [part, placement] : parts) {
      AddSolid(part->GetSolidDefinition(), *placement, settings, mesh);
    }
  };
  addParts(ArborPart, tool.GetArbors());
  addParts(HolderPart, tool.GetHolders());
  addParts(CuttingPart, tool.GetCuttingParts());
  addParts(NonCuttingPart, tool.GetNonCuttingParts());
}

void AddTool(const krGenericExtrudedTool& tool, const Settings& settings, Mesh& mesh) {
  const auto addPart = [&](const krToolPartDefinition& part) {
    // The kind is tested before the solid is asked for, so a holder that can't be built doesn't
    // keep the insert from being shown alone.
    if (part.GetKind() & settings.parts) AddSolid(part.GetSolidDefinition(), 0, settings, mesh);
  };
  addPart(tool.GetCuttingPart());
  addPart(tool.GetArbor());
  try {
    addPart(tool.GetHolder());
  } catch (const krWMException& earlier) {
    // The new exception keeps the error code and takes the earlier one along; the message is what
    // changes.
    krWMException reason(earlier.GetErrorCode(), &earlier);
    reason.SetMessage(L"The outline of the holder crosses itself: its dimensions don't suit the insert.");
    throw reason;
  }
}

void AddTool(const krTypedExtrudedTool& tool, const Settings& settings, Mesh& mesh) {
  AddTool(*krTypedExtrudedToolConverter::ToGenericExtrudedTool(tool, settings.tolerance), settings, mesh);
}

// An infinite wire is shown from the tip on, with flat ends.
void AddTool(const krWireTool& wire, const Settings& settings, Mesh& mesh) {
  if (!(CuttingPart & settings.parts)) return;
  const double diameter = wire.GetWireDiameter(), length = wire.GetWireLength();
  if (!wire.IsInfinite()) {
    return AddSolid(krWireSolidDefinition(diameter, length, wire.GetUnits(), false), 0, settings, mesh);
  }
  // Only the outer side is given, at half the diameter; a wire of length 0 is drawn 10000 high.
  const kr2dPolyLine<double> side{{diameter / 2, 0}, {diameter / 2, length > 0 ? length : 10000}};
  AddSolid(krRevolvedSolidDefinition(side, wire.GetUnits()), 0, settings, mesh);
}

void AddTool(const krGenericSawingTool&, const Settings&, Mesh&) {
  throw misc::krException(0, L"krSawingToolMeshCreator: Not implemented!");
}

// The holder stands on the top of the blade, or on its side at the height where the lower end is widest.
void AddTool(const krChainSawTool& saw, const Settings& settings, Mesh& mesh) {
  const auto& blade = saw.GetBlade();
  if (settings.parts & CuttingPart) {
    mesh = CreateSawBladeMesh(blade, settings.bladeExtension, settings.offset, settings.tolerance,
                              saw.GetUnits());
  }
  Matrix placement;
  placement(2, 3) = blade.length + settings.bladeExtension;
  if (settings.isSideMounted) {
    // The holder's own axis turns to -y and its y axis to z, a rotation that keeps the faces
    // outwards. With a thickness of 5 and a corner radius of 20 the holder starts at y = -2.5 and
    // its axis lies at z = 20.
    placement.SetColumn(1, {0, 0, 1});
    placement.SetColumn(2, {0, -1, 0});
    placement.SetColumn(3, {0, -blade.thickness / 2, blade.cornerRadius});
  }
  if (settings.parts & HolderPart) {
    AddSolid(saw.GetHolder().GetSolidDefinition(), placement, settings, mesh);
  }
}

void AddTool(const krSpeedShapeTool& tool, const Settings& settings, Mesh& mesh) {
  mesh = CreateSpeedShapeMesh(tool.GetShape(), settings.offset, tool.GetUnits());
}

// Arbor and holder stand on the back of the insert's top, the holder on the arbor. They keep their size.
void AddTool(const krOpticDiamondTool& tool, Settings settings, Mesh& mesh) {
  mesh = CreateOpticDiamondMesh(tool, settings.parts, settings.offset, settings.tolerance);
  // The settings were passed by value, so this changes them for arbor and holder only, after the
  // insert has taken its offset.
  settings.offset = 0;
  const auto& shape = tool.GetShape();
  const krSolidDefinition& arbor = tool.GetArbor().GetSolidDefinition();
  Matrix placement;
  placement.SetTranslation({tool.GetClearanceSurface().origin.x - shape.thickness, 0, shape.length});
  if (settings.parts & ArborPart) AddSolid(arbor, placement, settings, mesh);
  if (settings.parts & HolderPart) {
    // The arbor's height counts even when the arbor itself isn't shown, and it must be in the
    // tool's units.
    placement(2, 3) += CloneInUnits(arbor, tool.GetUnits())->GetHeight();
    AddSolid(tool.GetHolder().GetSolidDefinition(), placement, settings, mesh);
  }
}

void TurnFaces(Mesh& mesh) {
  mesh.ChangeTriangles([](Mesh::Triangles& triangles) {
    for (Mesh::Triangle& triangle : triangles) {
      // Swapping two corners reverses the sense in which the triangle runs; the corner normals
      // must move with their vertices, or the two would change places.
      std::swap(triangle.vertices[1], triangle.vertices[2]);
      std::swap(triangle.cornerNormals[1], triangle.cornerNormals[2]);
      triangle.normal = -triangle.normal;
    }
  });
  mesh.ChangeNormals([](Mesh::Points& normals) {
    for (Mesh::Point& normal : normals) normal = -normal;
  });
}

}  // namespace

krTMesh<double> GetMesh(const krTool& tool, const Settings& settings) {
  Mesh mesh(tool.GetUnits());
  VisitTool(tool, [&](const auto& concrete) { AddTool(concrete, settings, mesh); });
  if (settings.facesIn) TurnFaces(mesh);
  return mesh;
}

}  // namespace cadcam::krToolMeshCreator
