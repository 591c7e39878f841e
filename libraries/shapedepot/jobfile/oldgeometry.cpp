/*
 * Reads the geometry that old job files begin with and brings it into the form of today's geometry
 * set. ReadOldFirstRoles takes the roles one after another, and that sequence is the layout of the
 * file, so a role moved or left out would shift all that follow. What a file held as surfaces is
 * meshed on the way, with tolerances from the job's parameters, which must therefore be known
 * before the geometry is read.
 */
#include "shapedepot/jobfile/oldgeometry.h"

#include "nurbs/surfaces/krtessellator.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "shapedepot/jobfile/codemembers.h"
#include "shapedepot/jobfile/krbininput.h"

namespace {

// Files before this version hold surfaces where later ones hold meshes.
constexpr uint32_t kFirstWithMeshes = 21;

// Works on its own copy of the array and returns it. Surfaces that have a mesh keep it, whatever
// its tolerance.
krSurfArray MeshSurfaces(krSurfArray surfaces, double tolerance, krTessellator::Units units) {
  krTessellator tessellator;
  for (size_t i = 0; i < surfaces.Size(); ++i) {
    if (surfaces.GetSurface(i).HasMesh()) continue;
    const auto mesh = tessellator.GetTessellationFromSurf(surfaces.GetSurface(i), tolerance, units);
    surfaces.ChangeInt().ChangeAt(i).SetMesh(mesh);
  }
  return surfaces;
}

double GetTolerance(const kr5axParams& params) {
  // A cut tolerance of 0.036 gives meshes with a tolerance of 0.01.
  return params.GetCutTolerance() / 3.6;
}

// Check surfaces of a collision control that checks nothing else are as exact as it asks for.
double GetCheckTolerance(const kr5axParams& params, size_t number) {
  // The number counts from 1, as the check surface arrays do: array 1 belongs to operations[0]. An
  // array beyond the last operation gets the general tolerance.
  const auto& operations = params.GetCollControl().GetCollCtrlOperations();
  if (number > operations.size()) return GetTolerance(params);
  const krCollCtrlOpParams& operation = operations[number - 1];
  return operation.GetCheckSurfaces() && !operation.GetCheckDriveSurfaces()
             ? operation.GetCheckSurfTolerance()
             : GetTolerance(params);
}

// A role of meshes, which stood as surfaces in the first files.
krRole<krMeshArray> ReadMeshes(krBinInput& file, const kr5axParams& params, double tolerance) {
  // Stays empty unless the reader calls the setter, which lets callers tell a missing role from
  // one that was read.
  krRole<krMeshArray> meshes;
  const auto set = [&](const krMeshArray& value) {
    meshes = misc::MakeAutoPointer<const krMeshArray>(value);
  };
  if (file.IsFrom(kFirstWithMeshes)) {
    file.Role(meshes, set);
    return meshes;
  }
  file.Role(krRole<krSurfArray>(), [&](const krSurfArray& surfaces) {
    const krSurfArray meshed = MeshSurfaces(surfaces, tolerance, params.GetUnits());
    krMeshArray result;
    // Surfaces left without a mesh are dropped, so the result can be shorter than the array in the
    // file.
    for (size_t i = 0; i < meshed.Size(); ++i)
      if (meshed.GetSurface(i).HasMesh()) result.AddMesh(meshed.GetSurface(i).GetMesh());
    set(result);
  });
  return meshes;
}

// For milling with the side of the tool the first three have become roles of their own.
void ReadCheckSurfaces(krBinInput& file, const kr5axParams& params, krGeoSetInt& geos) {
  using Set = void (krGeoSetInt::*)(const krMeshArray&);
  constexpr Set kUsual[] = {&krGeoSetInt::SetCheckSurfArray1, &krGeoSetInt::SetCheckSurfArray2,
                            &krGeoSetInt::SetCheckSurfArray3, &krGeoSetInt::SetCheckSurfArray4};
  constexpr Set kSwarf[] = {&krGeoSetInt::SetSwarfMillAdditionalCheckSurfacesForDegouging,
                            &krGeoSetInt::SetSwarfMillAdditionalCheckSurfacesForRelinking,
                            &krGeoSetInt::SetSwarfMillAdditionalCheckSurfacesForRetracting,
                            &krGeoSetInt::SetCheckSurfArray4};
  // A swarf job from before the meshes, such as one of version 20, still fills the usual four
  // arrays.
  const bool isSwarf =
      file.IsFrom(kFirstWithMeshes) && params.GetTpCalculationMethodsParams().GetMethod() ==
                                           krTpCalcMethodsParams::Method::TcmSwarfMillingBased;
  const Set* const setters = isSwarf ? kSwarf : kUsual;
  // Version 7 holds two arrays and version 8 four. Reading another number would leave the file at
  // the wrong place for the next role.
  const size_t count = file.IsFrom(8) ? 4 : 2;
  for (size_t i = 0; i < count; ++i) {
    // Read even if it turns out empty, because each array has its place in the file. An empty one
    // leaves the geometry set untouched.
    const krRole<krMeshArray> meshes = ReadMeshes(file, params, GetCheckTolerance(params, i + 1));
    if (meshes) (geos.*setters[i])(*meshes);
  }
}

void ReadEdgeCurves(krBinInput& file, krGeoSetInt& geos) {
  if (file.IsFrom(182)) {
    KR_CODE_ROLE(geos, EdgeCurves);
    return;
  }
  // Before version 182 there was a single curve, which becomes an array of one.
  file.Role(krRole<krCurve>(), [&](const krCurve& curve) {
    krCurvArray curves;
    curves.AddCurve(curve);
    geos.SetEdgeCurves(curves);
  });
}

}  // namespace

krSurfArray MeshOldSurfaces(const krSurfArray& surfaces, const kr5axParams& params) {
  return MeshSurfaces(surfaces, GetTolerance(params), params.GetUnits());
}

void ReadOldFirstRoles(krBinInput& file, const kr5axParams& params, krGeoSetInt& geos) {
  KR_CODE_ROLE(geos, DriveSurfArray);
  // From version 21 on the drive surfaces stay as the file has them, with or without meshes.
  if (!file.IsFrom(kFirstWithMeshes) && geos.IsDriveSurfArrayPresent())
    geos.SetDriveSurfArray(MeshOldSurfaces(*geos.GetDriveSurfArray(), params));
  ReadCheckSurfaces(file, params, geos);
  KR_CODE_ROLE(geos, UpperEdgeCurve);
  KR_CODE_ROLE(geos, LowerEdgeCurve);
  KR_CODE_ROLE(geos, LeadCurve);
  KR_CODE_ROLE(geos, TiltCurve);
  if (const auto stock = ReadMeshes(file, params, GetTolerance(params))) geos.SetStockDefinition(*stock);
  KR_CODE_ROLE(geos, TiltLines);
  if (file.IsFrom(9)) {
    KR_CODE_ROLE(geos, ProjectionCurves);
    ReadEdgeCurves(file, geos);
  } else if (geos.IsUpperEdgeCurvePresent()) {
    // Before version 9 the file has neither projection nor edge curves, so nothing is read here.
    // The upper edge curve, read above, serves as both.
    krCurvArray curves;
    curves.AddCurve(*geos.GetUpperEdgeCurve());
    geos.SetProjectionCurves(curves);
    geos.SetEdgeCurves(curves);
  }
}
