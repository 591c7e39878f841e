/*
 * Turns the parameters into a list of layers and fills each with the cuts of its surface through
 * the mesh. Floor and shroud become profiles, the layers are planned as plain values, and the
 * strategy makes a profile from each value in parallel. The finder intersects that profile with
 * the mesh, and the converter turns the lines found into the layer. The strategy must have its
 * input, and the list its final size, before the parallel loop begins; layers that stay without
 * cuts are erased after it.
 */
#include "meshtools/slicing/krrotaryslicenotoolcalculator.h"

#include <cmath>
#include <numbers>

#include "meshtools/orientmesh.h"
#include "meshtools/refinemeshaboutaxis.h"
#include "meshtools/revolved/extendpolylineends.h"
#include "meshtools/revolved/profilecontour.h"
#include "meshtools/slicing/krrotaryslicenotoolresultconverter.h"
#include "meshtools/slicing/krsilhouetteintersectfinder.h"
#include "misc/krupdatehandlerexecutantcollector.h"
#include "misc/krupdatehandlermanager.h"
#include "misc/kruserbreak.h"
#include "misc/threads/krparallelfor.h"

namespace meshtools {
namespace {

using PrivateParams = krRotarySliceNoToolPrivateParams;
using Contour = krPolylineCreationStrategy::Contour;
using Layer = krRotarySliceNoToolResult::Layer;
using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

[[noreturn]] void Fail(const wchar_t* reason) {
  throw misc::krException(
      0, misc::krstring(L"meshtools::krRotarySliceNoToolCalculatorImpl::Calculate: ") + reason);
}

// A surface is only found where it goes through an edge. So flat faces are cut into triangles that none can
// pass through by more than the tolerance between their edges.
misc::krAutoPointer<cadcam::krOpenMesh> GetMesh(const PrivateParams& params,
                                                const cadcam::krTCylCoordSpace<double>& space) {
  if (params.PreparedMesh) return params.PreparedMesh;
  const cadcam::krTMesh<double>& mesh = *params.GetMeshToBeSliced();
  if (mesh.GetTriangles().empty()) return CreateOpenMesh(mesh, false);
  const double usual = mesh.GetUnits() == measures::krUnitsFactory::Inch
                           ? 0.01 * measures::krUnitsFactory::MetricToInch()
                           : 0.01;
  // The tolerance never falls below a ten-thousandth of the box's diagonal, which limits how
  // finely a large mesh is cut: a diagonal of 500 turns 0.01 into 0.05. A tolerance of 0 takes the
  // usual value first.
  const double tolerance = std::max(params.GetTolerance() > 0 ? params.GetTolerance() : usual,
                                    1e-4 * mesh.GetBoundingBox().GetDiagonalLength());
  const auto &axis = space.GetRotationAxis(), &origin = space.GetOrigin();
  if (!NeedsRefiningAboutAxis(mesh, axis, origin, tolerance)) return CreateOpenMesh(mesh, false);
  return CreateOpenMesh(RefineMeshAboutAxis(mesh, axis, origin, tolerance), false);
}

// Empty when neither is there. The ends are lengthened, so that the layers go through borders of the mesh
// that lie beside them.
Contour GetProfile(const Contour& contour, const krMeshPointer& mesh, const PrivateParams& params,
                   const wchar_t* failure) {
  if (!contour && !mesh) return {};
  // A new line, because its ends are lengthened below and the caller's contour must stay as it is.
  auto profile = misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>();
  if (contour) {
    *profile = *contour;
  } else {
    const RotConfSpace::krProfile extracted = RotConfSpace::ExtractFloorProfile(
        {mesh}, params.GetRotaryAxisBasePoint(), params.GetRotaryAxisDirection(), {.seenFromLeft = true});
    if (!extracted.Fits(0.01)) Fail(failure);
    *profile = extracted.contour->ToPolyLine();
  }
  if (profile->GetPoints().size() < 2) Fail(L"No slicing possible without valid contour");
  ExtendPolylineEnds(params.GetTolerance(), *profile);
  return profile;
}

// How many layers the steps give until they are out of the mesh, or those that lead inwards at the axis.
size_t CountOffsetLayers(const PrivateParams& params, const cadcam::krTCylCoordSpace<double>& space,
                         const cadcam::kr2dPolyLine<double>& floor) {
  if (params.GetFloorOffsetStep() == 0) return 1;
  const auto& box =
      params.PreparedMesh ? params.PreparedMeshBox : params.GetMeshToBeSliced()->GetBoundingBox();
  const double last = params.GetFloorOffsetStep() > 0
                          ? space.GetMaxRadiusOfBox(box) - floor.GetBoundingBox().min.x
                          : -floor.GetBoundingBox().max.x;
  const double steps = std::abs((last - params.GetFirstFloorOffset()) / params.GetFloorOffsetStep());
  constexpr double kMostLayers = 100000;
  // Written as a negation so that NaN fails as well; the cast below needs a finite number that
  // fits.
  if (!(steps + 2 <= kMostLayers)) Fail(L"FloorOffsetStep gives too many layers");
  // The cast rounds down and the first layer is not a step, so two are added. A floor from radius
  // 20, a box reaching 50, first offset 0 and step 5 give (50 - 20) / 5 = 6 steps and 8 layers, at
  // 0 to 35; the last one is past the limit of 30.
  return static_cast<size_t>(steps) + 2;
}

// Layers without cuts, each with its value.
std::vector<Layer> PlanLayers(const PrivateParams& params, const cadcam::krTCylCoordSpace<double>& space,
                              krPolylineCreationStrategy::Input& input) {
  std::vector<Layer> layers;
  if (!params.OffsetBlendValues.empty()) {
    // Maps 0 to the first floor offset and 1 to 1 plus the shroud offset: with offsets of 0.1 and
    // 0.2 the width is 1.1, and 0.5 becomes 0.65. The values then contain the offsets, so input
    // keeps 0 for both.
    const double width = 1 - params.GetFirstFloorOffset() + params.ShroudOffset;
    for (const double value : params.OffsetBlendValues) {
      layers.emplace_back().OffsetBlendValue = width * value + params.GetFirstFloorOffset();
    }
    return layers;
  }
  input.firstFloorOffset = params.GetFirstFloorOffset();
  input.shroudOffset = params.ShroudOffset;
  const bool hasSteps = params.NumberSlicingSteps >= 1;
  const double start = hasSteps ? 0 : params.GetFirstFloorOffset();
  // Four steps give the five values 0, 0.25, 0.5, 0.75 and 1; here the offsets reach the strategy
  // through input.
  const double step = hasSteps ? 1.0 / params.NumberSlicingSteps : params.GetFloorOffsetStep();
  layers.resize(hasSteps ? static_cast<size_t>(params.NumberSlicingSteps) + 1
                         : CountOffsetLayers(params, space, *input.floor));
  for (size_t i = 0; i < layers.size(); ++i)
    layers[i].OffsetBlendValue = start + static_cast<double>(i) * step;
  return layers;
}

// Runs for several layers at once, so it writes to its own layer alone. An early return leaves the
// layer without cuts, and the caller drops it.
void CalculateLayer(const krSilhouetteIntersectFinder& finder, const cadcam::krTCylCoordSpace<double>& space,
                    const krPolylineCreationStrategy& strategy, const krLineConnectOptions& options,
                    Layer& layer) {
  const Contour created = strategy.Offset(layer.OffsetBlendValue);
  if (!created) return;
  // The cuts refer to segments by their numbers, and none may be without length.
  const cadcam::kr2dPolyLine<double> profile(created->GetPoints());
  if (profile.GetPoints().size() < 2) return;
  const std::vector<CutLine> lines = finder.FindIntersections(profile, options);
  if (lines.empty()) return;
  // Convert replaces the whole layer, so the value is kept aside and put back.
  const double value = layer.OffsetBlendValue;
  layer = krRotarySliceNoToolResultConverter::Convert(profile, space, lines);
  layer.OffsetBlendValue = value;
}

}  // namespace

misc::krAutoPointer<krRotarySliceNoToolResult> CalculateRotarySlices(const PrivateParams& params,
                                                                     krPolylineCreationStrategy& strategy,
                                                                     const Progress& progress) {
  if (!params.PreparedMesh && !params.GetMeshToBeSliced())
    Fail(L"No slicing possible without MeshToBeSliced");
  // Comes before the direction is normalized, which a zero vector does not allow.
  if (params.GetRotaryAxisDirection() == cadcam::krTPoint3d<double>()) {
    Fail(L"No slicing possible without rotation axis direction");
  }
  if (params.GetTolerance() < 0) Fail(L"Tolerance must be positive");
  const cadcam::krTCylCoordSpace<double> space(params.GetRotaryAxisBasePoint(),
                                               params.GetRotaryAxisDirection().Normalized());
  krPolylineCreationStrategy::Input input;
  input.tolerance = params.GetTolerance();
  input.floor = GetProfile(params.GetFloorContour(), params.GetFloorMesh(), params,
                           L"Contour could not be extracted from floor mesh");
  if (!input.floor) Fail(L"No FloorContour nor FloorMesh was given. No slicing possible without contour");
  input.shroud = GetProfile(params.ShroudContour, params.ShroudMesh, params,
                            L"Contour could not be extracted from shroud mesh");

  auto result = misc::MakeAutoPointer<krRotarySliceNoToolResult>();
  // Refers to the result's own list, so the loop fills the result in place. The list must not grow
  // or shrink while threads hold references to its elements.
  std::vector<Layer>& layers = result->Layers = PlanLayers(params, space, input);
  // Only after PlanLayers, which puts the offsets into input.
  strategy.SetInput(input);
  const misc::krAutoPointer<cadcam::krOpenMesh> mesh = GetMesh(params, space);
  const krSilhouetteIntersectFinder finder(*mesh, space, static_cast<bool>(params.PreparedMesh));
  const krLineConnectOptions options{params.GetLineConnectTolerance(),
                                     params.SilhouetteAngle * std::numbers::pi / 180,
                                     params.IgnoreCutDirection};
  // Without a progress from the caller, a fake root serves as the collector's parent.
  const Progress parent = progress ? progress
                                   : misc::MakeAutoPointer<interact::krUpdateHandlerExecutant>(
                                         interact::krUpdateHandlerManager::CreateFakeRootExecutant(L""));
  interact::krUpdateHandlerExecutantCollector collector(static_cast<int32_t>(layers.size()), parent);
  misc::krParallelForEach({.chunkSize = 1}, layers, [&](Layer& layer) {
    const Progress indicator = collector.CreateIndicator();
    CalculateLayer(finder, space, strategy, options, layer);
    indicator->SetFraction(1);
  });
  std::erase_if(layers, [](const Layer& layer) { return layer.Cuts.empty(); });
  return result;
}

void krRotarySliceNoToolCalculator::Calculate(const Progress& progress) {
  // Cleared first, so that a calculation that throws does not leave the result of an earlier one.
  result_ = {};
  krPolylineOffsetStrategy strategy;
  // Only the public parameters are filled in, so there is no shroud and no prepared mesh, and the
  // layers follow the floor offsets.
  result_ = CalculateRotarySlices(krRotarySliceNoToolPrivateParams(params_), strategy, progress);
}

void krRotarySliceNoToolCalculator::Calculate() {
  Calculate(Progress());
}

void krRotarySliceNoToolCalculator::Calculate(interact::krUpdateHandlerInterface& handler) {
  try {
    // The handler belongs to the caller: the deleter does nothing, so the shared pointer does not
    // free it.
    const misc::krAutoPointer<interact::krUpdateHandlerInterface> shared(
        &handler, [](interact::krUpdateHandlerInterface*) {});
    interact::krUpdateHandlerManager manager(
        misc::MakeAutoPointer<interact::krUpdateHandlerOperationTree>(shared));
    Calculate(manager.GetRootExecutant());
  } catch (const krmiscException& exception) {
    // A break by the user ends here with the result still empty; other error codes are thrown on.
    if (exception.GetErrorCode() != interact::kUserBreak) throw;
  }
}

}  // namespace meshtools
