/*
 * Selects the curves and meshes that describe part and stock, checks that a job has them, and
 * makes the meshes that the calculation works on. Profiles are revolved around the axis of the
 * settings, while surfaces are passed on as they are. The selecting functions are shared by the
 * check and by the creator, so both look at the same input. GetAxialRadialBoundingBox measures
 * meshes along and across the axis and is also used to find parts without volume.
 */
#include "toolpathstrategies/turnmill/turnmillgeometry.h"

#include "meshtools/revolved/computeradialenvelope.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "nurbs/surfaces/krcurvent.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlopstockparams.h"

namespace {

using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

// Drawings hold the curves in any order, and round their ends, so that none tells which one comes next. The
// hull and the outline that are made from the mesh add their own deviations, so it is finer than they are.
Mesh CreateRevolvedProfileMesh(const std::vector<kr5axCurve>& curves, const TurnMillSettings& settings) {
  // A cut tolerance of 0.01 gives 0.0025 for the revolved mesh and 0.00125 for the polylines made
  // from the curves, as their deviations add up.
  const double tolerance = settings.cutTolerance / 4;
  std::vector<cadcam::kr3dPolyLine<double>> lines;
  for (const kr5axCurve& curve : curves) {
    // Each curve stays a line of its own, and the envelope is formed from all of them without
    // joining ends.
    auto& line = lines.emplace_back();
    for (const auto& point : curve->GetPolyline(tolerance / 2)) line.AddPoint(point.point);
  }
  return meshtools::RevolvePolylineEnvelope(lines, settings.axisDirection, settings.axisBasePoint, tolerance,
                                            settings.units);
}

Mesh CreateBoundingCylinderStock(const TurnMillMeshes& part, const TurnMillSettings& settings) {
  const auto [min, max] = GetAxialRadialBoundingBox(part, settings);
  // Fails for a box without points, but lets through a part that is flat along the axis.
  if (!(min.x <= max.x)) throw misc::krException(0, L"The stock can't enclose a part without surfaces");
  // The profile starts and ends on the axis, so the cylinder has closed ends.
  return meshtools::RevolveProfileAroundAxis({{min.x, 0}, {min.x, max.y}, {max.x, max.y}, {max.x, 0}},
                                             settings.axisDirection, settings.axisBasePoint,
                                             settings.cutTolerance * 0.5, settings.units);
}

// The pointer may be null, which counts the same as an empty list.
bool HasCurves(const kr5axCurves& curves) {
  return curves && !curves->empty();
}

[[noreturn]] void ThrowNoPartVolume() {
  throw misc::krException(0, L"Error: Part volume is zero - please check the part input curve!");
}

}  // namespace

// The drive curves stand in for a missing part profile, and GetStockProfile falls back to them
// too. The result refers into the geometry, which has to outlive it, and may hold null.
const kr5axCurves& GetPartProfile(const kr5axGeoSet& geometry) {
  return HasCurves(geometry.StockAreaLimit2dContainment) ? geometry.StockAreaLimit2dContainment
                                                         : geometry.DriveCurves;
}

// The machining surfaces take over if the stock definition has nothing in it. They may be missing
// as well, so callers test the pointer.
const kr5axMeshes& GetStockMeshes(const kr5axGeoSet& geometry) {
  return HasNonEmptyGeometry(geometry.StockDefinition) ? geometry.StockDefinition
                                                       : geometry.MachiningSurfaces;
}

const kr5axCurves& GetStockProfile(const kr5axGeoSet& geometry) {
  return HasCurves(geometry.Stock2dContainment) ? geometry.Stock2dContainment : geometry.DriveCurves;
}

// Throws if the job lacks what its modes ask for: a profile or wall surfaces for the part, and
// curves or meshes for the stock. Bounding stocks need no input of their own, as they come from
// the part.
void RequireTurnMillGeometry(const kr5axParams& params, const kr5axGeoSet& geometry) {
  using StockType = krCollCtrlOpStockParams::StockType;
  const auto fail = [](const wchar_t* text) {
    throw misc::krException(0, L"TPCreatorTurnMill::CreateCuts: " + misc::krstring(text));
  };
  if (IsProfilePart(params)) {
    if (!HasCurves(GetPartProfile(geometry))) ThrowNoPartVolume();
  } else if (!HasNonEmptyGeometry(geometry.RotaryMachiningGeos.WallSurfaces)) {
    throw misc::krException(0, L"Error: Part has no surfaces!");
  }
  const StockType stock = params.GetCollCtrlOpStockParams().GetStockType();
  if (stock == StockType::St2dContainment && !HasCurves(GetStockProfile(geometry)))
    fail(L"Error: Profile Curve is empty!");
  const kr5axMeshes& stockMeshes = GetStockMeshes(geometry);
  if (stock == StockType::StSurfaces && (!stockMeshes || stockMeshes->empty()))
    fail(L"ERROR: Stock mode = SURFACES but no stock mesh defined");
}

// The result has the place along the axis in x and the distance from it in y.
cadcam::kr2dBoundingBox<double> GetAxialRadialBoundingBox(const TurnMillMeshes& meshes,
                                                          const TurnMillSettings& settings) {
  cadcam::kr2dBoundingBox<double> box;
  for (const Mesh& mesh : meshes)
    for (const auto& point : std::as_const(*mesh).GetPoints()) {
      const auto place = meshtools::ToAxialRadial(settings.axisDirection, settings.axisBasePoint, point);
      box.Extend(place);
      // Takes the box down to the axis. A point at 3 with radius 7 makes it span 0 to 7, so the
      // height of the box is the largest radius.
      box.Extend({place.x, 0});
    }
  return box;
}

TurnMillMeshes CreatePartGeometry(const TurnMillSettings& settings, const kr5axGeoSet& geometry) {
  if (!settings.profilePart) {
    const kr5axMeshes& walls = geometry.RotaryMachiningGeos.WallSurfaces;
    return walls ? *walls : TurnMillMeshes();
  }
  const kr5axCurves& curves = GetPartProfile(geometry);
  // Missing curves become an empty list here, and the check of the box below then reports a part
  // without volume.
  TurnMillMeshes part{CreateRevolvedProfileMesh(curves ? *curves : std::vector<kr5axCurve>(), settings)};
  const auto [min, max] = GetAxialRadialBoundingBox(part, settings);
  // Both extents have to be real: a profile that lies on the axis or in one plane across it
  // encloses nothing.
  if (!(min.x < max.x && min.y < max.y)) ThrowNoPartVolume();
  return part;
}

// The type of stock decides which argument counts: the part for bounding stocks, the meshes for
// surfaces, the curves for a profile. The result holds at least one mesh, or an exception is
// thrown.
TurnMillMeshes CreateStockGeometry(const TurnMillSettings& settings, const TurnMillMeshes& stock,
                                   const TurnMillMeshes& part, const std::vector<kr5axCurve>& stockProfile) {
  using Type = krCollCtrlOpStockParams::StockType;
  switch (static_cast<Type>(settings.stockType)) {
    case Type::StBoundingBox:
    case Type::StBoundingCylinder:
      // A bounding box also becomes a cylinder, since the stock turns around the axis.
      return {CreateBoundingCylinderStock(part, settings)};
    case Type::StSurfaces:
      if (stock.empty())
        throw misc::krException(
            0, L"CreateStockGeometry: ERROR: Stock mode = SURFACES but no stock mesh defined");
      return stock;
    case Type::St2dContainment:
      return {CreateRevolvedProfileMesh(stockProfile, settings)};
    default:
      throw misc::krException(0, L"CreateStockGeometry: Invalid Stock Type for TurnMill");
  }
}
