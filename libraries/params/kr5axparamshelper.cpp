/*
 * Answers yes-or-no questions about a parameter set or a tool without changing either. Most
 * answers compare the chosen calculation method with a fixed list and then, if it fits, the
 * pattern or strategy within that method. The method is tested first, so a pattern left in the
 * parameters of a method that isn't chosen has no effect. The remaining answers come from the
 * collision control operations, the directions and the working frame, or the tool's shape.
 */
#include "params/kr5axparamshelper.h"

#include <algorithm>

#include "cadcam/tools/krtypedrevolvedtool.h"
#include "params/kr5axparams.h"
#include "params/kradditiveparams.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krdrillingbasedtpcalcparams.h"
#include "params/krexistingtoolpathbasedtpcalcparams.h"
#include "params/krholemakingbasedtpcalcparams.h"
#include "params/krlinkparams.h"
#include "params/krmultiaxisroughingbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/krwireframebasedtpcalcparams.h"

namespace {

using Method = krTpCalcMethodsParams::Method;
using MeshPattern = krTriangleMeshBasedTpCalcParams::Pattern;
using WirePattern = krWireframeBasedTpCalcParams::Pattern;
using Point = cadcam::krTPoint3d<double>;

// The value and the list must have the same type, so patterns of different methods can't be mixed.
// An empty list gives false.
template <class T>
bool IsOneOf(T value, std::initializer_list<T> values) {
  return std::find(values.begin(), values.end(), value) != values.end();
}

// The reference leads into the given set and is valid no longer than that.
const krTpCalcMethodsParams& Methods(const kr5axParams& params) {
  return params.GetTpCalculationMethodsParams();
}
bool HasMethod(const kr5axParams& params, std::initializer_list<Method> methods) {
  return IsOneOf(Methods(params).GetMethod(), methods);
}
// The type of the patterns in the braces selects between this overload and the one for wireframes,
// and with it the method that is required.
bool HasPattern(const kr5axParams& params, std::initializer_list<MeshPattern> patterns) {
  return HasMethod(params, {Method::TcmTriangleMeshBased}) &&
         IsOneOf(Methods(params).GetTriangleMeshBasedTpCalcParams().GetPattern(), patterns);
}
bool HasPattern(const kr5axParams& params, std::initializer_list<WirePattern> patterns) {
  return HasMethod(params, {Method::TcmWireframeBased}) &&
         IsOneOf(Methods(params).GetWireframeBasedTpCalcParams().GetPattern(), patterns);
}

// The dot product rules out the opposite direction and a zero vector. The tolerance grows with the
// squared length, so directions needn't be unit vectors: it is 1e-12 at length 1 and 1e-10 at
// length 10.
bool PointsAlong(const Point& direction, const Point& axis) {
  return direction.Dot(axis) > 0 && cadcam::IsParallel(direction, axis, 1e-12 * direction.SquaredLength());
}

// All three must hold for the same operation. One that is switched off doesn't count, whatever its
// strategy.
bool TiltsAutomatically(const krCollCtrlOpParams& operation) {
  return operation.GetStatus() && operation.GetStrategy() == collStrategy::CsTiltToolAway &&
         operation.GetAvoidTiltDir() == collAvoidTiltDir::AvoidAutomatic;
}

}  // namespace

bool kr5axParamsHelper::IsSurfaceBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmSurfaceBased});
}

// The rotary methods count here, but not in HasPattern, which wants the plain mesh method. A
// rotary set is therefore mesh based and still has none of the mesh patterns.
bool kr5axParamsHelper::IsTMBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmTriangleMeshBased, Method::TpcdTmbRotaryRough,
                            Method::TpcdTmbRotaryFinish, Method::TpcdTmbRotary});
}

// Hole making counts unless its strategy is thread tapping. The plain drilling method always
// passes the second test, as that strategy requires hole making.
bool kr5axParamsHelper::IsDrillingBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmDrillingBased, Method::TcmHoleMakingBased}) &&
         !IsHoleMakingThreadTappingStrategy(params);
}

bool kr5axParamsHelper::IsHoleMakingThreadTappingStrategy(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmHoleMakingBased}) &&
         Methods(params).GetHoleMakingBasedTpCalcParams().GetMainStrategy() ==
             krHoleMakingBasedTpCalcParams::MainStrategy::TcHmbThreadTapping;
}

bool kr5axParamsHelper::IsImpellerBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmMultiBladePartsBased});
}

bool kr5axParamsHelper::IsTurningBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmTurning});
}

bool kr5axParamsHelper::IsTurnMillBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmTurnMillingBased});
}

bool kr5axParamsHelper::IsRotaryMachiningBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmRotaryMachiningBased});
}

bool kr5axParamsHelper::IsWeldingBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmWeldingBased});
}

bool kr5axParamsHelper::IsDeburringBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmDeburringBased});
}

bool kr5axParamsHelper::IsPocketMachiningCycleBased(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmPocketMachiningCycleBased});
}

// Relies on the order of the machining types: one added behind floor finishing counts as well, one
// placed before it doesn't. The method differs from the one that IsPocketMachiningCycleBased asks
// for, so the two are never true together.
bool kr5axParamsHelper::IsPocketMachiningMAXMCycleBased(const kr5axParams& params) {
  // Floor finishing is followed by wall finishing and rest machining, which have no names.
  return HasMethod(params, {Method::TcmMultiaxisRoughingBased}) &&
         Methods(params).GetMultiaxisRoughingBasedTpCalcParams().GetMachiningType() >=
             krMultiaxisRoughingBasedTpCalcParams::MachiningType::MrbMtFloorFinishing;
}

// Other additive processes give false here, though IsExcludeToolContourSupported accepts them.
bool kr5axParamsHelper::IsAdditiveManufacturingSLM(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmAdditive}) &&
         Methods(params).GetAdditiveParams().GetProcess() == krAdditiveParams::Process::ProcessSlm;
}

bool kr5axParamsHelper::IsTMBConstantZ(const kr5axParams& params) {
  return HasPattern(params, {MeshPattern::TcTmbConstantZ});
}

bool kr5axParamsHelper::IsWFB5AxisProfile(const kr5axParams& params) {
  return HasPattern(params, {WirePattern::Wfb5axisProfiling});
}

bool kr5axParamsHelper::IsWFB2dRough(const kr5axParams& params) {
  return HasPattern(params, {WirePattern::Wfb2axisRough});
}

bool kr5axParamsHelper::IsWFB2AxisProfile(const kr5axParams& params) {
  return HasPattern(params, {WirePattern::Wfb2axisProfile});
}

// Engraving text is a pattern of its own and must be named beside the plain one.
bool kr5axParamsHelper::IsWFBEngraveMachining(const kr5axParams& params) {
  return HasPattern(params, {WirePattern::WfbEngrave, WirePattern::WfbTextEngrave});
}

bool kr5axParamsHelper::IsWFBTrochoidal(const kr5axParams& params) {
  return HasPattern(params, {WirePattern::WfbTrochoidal});
}

// Wants the drilling method itself. Hole making gives false, even where IsDrillingBased is true.
bool kr5axParamsHelper::IsDrillingLinesOnMesh(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmDrillingBased}) &&
         Methods(params).GetDrillingBasedTpCalcParams().GetPattern() ==
             krDrillingBasedTpCalcParams::Pattern::TcDbLinesOnMesh;
}

// A pattern counts only if it is listed, so a new one gives false until it is added. The rotary
// mesh methods give false too.
bool kr5axParamsHelper::IsTmb3AxisPatterns(const kr5axParams& params) {
  return HasPattern(
      params, {MeshPattern::TcTmbRough, MeshPattern::TcTmbParallelCuts, MeshPattern::TcTmbProjectCurves,
               MeshPattern::TcTmbConstantZ, MeshPattern::TcTmbConstantCusp, MeshPattern::TcTmbFlatlands,
               MeshPattern::TcTmbPencil, MeshPattern::TcTmbTrochoidal,
               MeshPattern::TcTmbConstantZPlusConstantCusp, MeshPattern::TcTmbConstantZPlusParallelCuts});
}

// Works like the list for meshes. Five-axis profiling isn't in it, so a set for which
// IsWFB5AxisProfile is true gives false here.
bool kr5axParamsHelper::IsWfb3AxisPatterns(const kr5axParams& params) {
  return HasPattern(params,
                    {WirePattern::Wfb2axisRough, WirePattern::Wfb2axisProfile, WirePattern::WfbEngrave,
                     WirePattern::WfbFace, WirePattern::WfbTrochoidal, WirePattern::Wfb2axisChamfer,
                     WirePattern::Wfb3axisProfile, WirePattern::WfbTextEngrave});
}

// There are two ways to pass: a working frame aligned with the main axes, or machining directions
// that point along positive Z. The first is enough by itself, and the directions aren't looked at
// then.
bool kr5axParamsHelper::IsValidMachiningDirection(const kr5axParams& params) {
  const krCoordinateSystem& frame = params.GetWorkingCoordinateSystem();
  // Two axes are enough, since X and Z settle Y in a right-handed frame. The origin plays no part,
  // so a frame that is only shifted passes.
  if (PointsAlong(frame.GetXAxis(), {1, 0, 0}) && PointsAlong(frame.GetZAxis(), {0, 0, 1})) return true;
  const auto isStandard = [](const Point& direction) { return PointsAlong(direction, {0, 0, 1}); };
  // Sets that aren't mesh based have a single direction among the link parameters, while mesh
  // based ones have a list. The rotary methods use the list as well.
  if (!IsTMBased(params)) return isStandard(params.GetLinkParams().GetMachiningDirection());
  const auto& directions = Methods(params).GetTriangleMeshBasedTpCalcParams().GetMachiningDirectionsForMesh();
  // One direction that is off makes the whole set fail. An empty list passes, as all_of is true
  // for no elements.
  return std::all_of(directions.begin(), directions.end(), isStandard);
}

// Either source is enough: an active operation that tilts the tool away automatically, or the
// pattern that makes five axes out of three. The pattern counts even if there are no collision
// control operations.
bool kr5axParamsHelper::IsAutomaticTiltTool(const kr5axParams& params) {
  const auto& operations = params.GetCollControl().GetCollCtrlOperations();
  return std::any_of(operations.begin(), operations.end(), TiltsAutomatically) ||
         (HasMethod(params, {Method::TcmExistingToolpathBased}) &&
          Methods(params).GetExistingToolpathBasedTpCalcParams().GetPattern() ==
              krExistingToolpathBasedTpCalcParams::Pattern::TcEtbAutotilt3To5Axis);
}

bool kr5axParamsHelper::IsExcludeToolContourSupported(const kr5axParams& params) {
  return HasMethod(params, {Method::TcmAdditive});
}

// Follows IsTMBased, so the rotary mesh methods are included and a method added there is supported
// here too.
bool kr5axParamsHelper::IsAdditionalMachiningSurfacesSupported(const kr5axParams& params) {
  return IsTMBased(params);
}

bool kr5axParamsHelper::IsFixtureSurfacesSupported(const kr5axParams& params) {
  return IsTMBased(params);
}

// A ball is a rounded tool whose corner radius reaches half the diameter. With diameter 10 a
// radius of 5 passes, as 10 >= 10 - 1e-9, and 4.9 fails with 9.8. The small allowance absorbs
// rounding in the stored sizes.
bool kr5axParamsHelper::IsBallTool(const cadcam::krTool& tool) {
  // Gives null for a tool of another class, which then isn't a ball whatever its sizes.
  const auto* rounded = dynamic_cast<const cadcam::krRoundedTool*>(&tool);
  return rounded && 2 * rounded->GetCornerRadius() >= rounded->GetToolDiameter() - 1e-9;
}
