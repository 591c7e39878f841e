// The parameters of a job speak of a frame of their own; the calculation works in that of the geometry.
#include "params/kr2dcontainmentparams.h"
#include "params/kr5axparamshelper.h"
#include "params/krarearoughparams.h"
#include "params/kraxisdefinitionhelper.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krdrillingbasedtpcalcparams.h"
#include "params/krexistingtoolpathbasedtpcalcparams.h"
#include "params/krfirstentry.h"
#include "params/krgapsalongcut.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpellerparams.h"
#include "params/krlastexit.h"
#include "params/krleadcontroller.h"
#include "params/krleadinoutcontroller.h"
#include "params/krleadparams.h"
#include "params/krlink2toolpathsparams.h"
#include "params/krlinkbetweenpasses.h"
#include "params/krlinkbetweenregions.h"
#include "params/krlinkbetweenslices.h"
#include "params/krlinkparams.h"
#include "params/krmachiningareaheightsparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krmirrortproughparams.h"
#include "params/krmovehandling.h"
#include "params/krpocketbossdrivecurvesgroupparams.h"
#include "params/krpocketbossdrivecurvesparams.h"
#include "params/krprojectcurvesparams.h"
#include "params/krprojectionpatterntrimeshbasedparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krroughingparams.h"
#include "params/krshallowandsteepareaparams.h"
#include "params/krsmoothingcollparams.h"
#include "params/krswarfmillingbasedtpcalcparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtoolaxissmoothingparams.h"
#include "params/krtpengineex.h"
#include "params/krtprotationroughparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/krwireframebasedtpcalcparams.h"
#include "shapedepot/krshapedepotint.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Method = krTpCalcMethodsParams::Method;

// Values that stand in a block as a point, as a direction or as a height along the frame's z axis.
#define KR_POINT(block, Name) (block).Set##Name(frame_.ToGlobalPoint((block).Get##Name()))
// A direction is only turned, whereas a point is also shifted by the origin. These macros use the
// members frame_ and heightOffset_, so they work only inside Adjuster, and they evaluate the block
// twice.
#define KR_DIRECTION(block, Name) (block).Set##Name(frame_.ToGlobalVector((block).Get##Name()))
// A height is a single number, so it can only be shifted. The shift is the same for all of them
// and is worked out once in the constructor.
#define KR_HEIGHT(block, Name) (block).Set##Name((block).Get##Name() + heightOffset_)

// Axes are chosen by numbers everywhere: 0 to 2 for x, y and z, others for an axis of one's own.
template <class Choice>
krCoordinateSystem::AxisType GetAxisType(Choice choice) {
  // So 2 gives the z axis, while 3 and above give AxisOther, which makes the caller's own vector
  // or line count. This relies on each choice type numbering x, y and z from 0 to 2.
  return static_cast<int>(choice) < 3 ? krCoordinateSystem::AxisType(choice) : krCoordinateSystem::AxisOther;
}

// Rewrites the parameters in place from the local frame to the global one. Where an axis was
// chosen by name, the choice usually becomes a custom one with an explicit global vector, since x,
// y and z would otherwise mean the global axes. It holds references, so the parameters and the
// frame must outlive it, and Run may be called only once, as a second run would move everything
// again.
class Adjuster {
 public:
  // The axes of the frame have unit length.
  Adjuster(kr5axParams& params, const krCoordinateSystem& frame)
      : params_(params),
        methods_(params.GetTpCalculationMethodsParams()),
        meshBased_(methods_.GetTriangleMeshBasedTpCalcParams()),
        frame_(frame) {
    // With an origin of (10, 20, 30) and axes parallel to the global ones, up is z and the offset
    // 30, so a height of 5 becomes 35. If the job is mesh based and its first machining direction
    // is x, the offset is 10 instead. It has to be computed here, before Run turns the machining
    // directions.
    const Point up = methods_.GetMethod() == Method::TcmTriangleMeshBased
                         ? frame.ToGlobalVector(GetMachiningDirection()).Normalized()
                         : frame.GetZAxis();
    heightOffset_ = frame.GetOrigin().Dot(up);
  }

  void Run() {
    AdjustLinks();  // reads the machining directions as they were given
    // From here on GetMachiningDirection would return a direction that is already global. A step
    // that passes it to MoveAxis would turn it a second time, so such steps belong before this
    // one.
    AdjustMeshBased();
    AdjustWireframeBased();
    AdjustToolAxisControl();
    AdjustCollisionControl();
    AdjustRoughing();
    AdjustSwarfMilling();
    AdjustExistingToolPath();
    AdjustOthers();
  }

 private:
  Point GetMachiningDirection() const {
    const auto& directions = meshBased_.GetMachiningDirectionsForMesh();
    // Only the first direction counts; without any, the local z axis stands in.
    return directions.empty() ? Point(0, 0, 1) : directions.front();
  }

  // The chosen axis as a unit vector.
  template <class Choice>
  Point MoveAxis(Choice axis, const Point& own) const {
    // The line starts at the local origin, so its end q serves as the direction. The flag asks for
    // a direction; MoveLine passes false to keep the place of the line as well.
    return frame_.TransformAxis({GetAxisType(axis), {}, own}, true).q;
  }
  // The same for an axis with a place; its own one is given by two points.
  template <class Choice>
  krCoordinateSystem::Axis MoveLine(Choice axis, const Point& start, const Point& end) const {
    return frame_.TransformAxis({GetAxisType(axis), start, end}, false);
  }

  void AdjustLinks() {
    krLinkParams& links = params_.GetLinkParams();
    // Other clearance types name no axis here, and are served by the points moved below.
    if (links.GetClearanceType() == krLinkParams::ClearanceType::ClearancePlane) {
      AdjustClearancePlane(links);
    } else if (links.GetClearanceType() == krLinkParams::ClearanceType::ClearanceCylinder) {
      links.SetCylinderCustomDirection(
          MoveAxis(links.GetClearanceAxis(), links.GetCylinderCustomDirection()));
      // Must follow the line above: once the choice reads as custom, MoveAxis would take the
      // stored vector and lose a chosen x, y or z.
      links.SetClearanceAxis(krLinkParams::ClearanceAxis::AxisCustom);
    }
    KR_POINT(links, SphereAroundPoint);
    KR_POINT(links, CylinderThroughPoint);
    KR_POINT(links, HomePosition);
    AdjustLead(links.GetFirstEntry().GetLeadController().GetLeadParams());
    AdjustLead(links.GetLastExit().GetLeadController().GetLeadParams());
    AdjustLeads(links.GetGapsAlongCut());
    AdjustLeads(links.GetLinkBetweenSlices());
    AdjustLeads(links.GetLinkBetweenPasses());
    AdjustLeads(links.GetLinkBetweenRegions());
    AdjustLead(links.GetLeadInDefaultParams());
    AdjustLead(links.GetLeadOutDefaultParams());
  }

  void AdjustClearancePlane(krLinkParams& links) {
    using Axis = krLinkParams::ClearanceAxis;
    using IncrementalAxis = krLinkParams::IncrementalClearanceAxis;
    // Kept in a local because the choice is overwritten with AxisCustom further down. All three
    // refusals come before the first change to the links.
    const Axis axis = links.GetClearanceAxis();
    if (axis == Axis::RotaryAxis) throw misc::krException(0, L"Can`t use zero length Tilt Axis vector");
    if (axis > Axis::Auto) throw krTpengineEx(0, L"Internal Error: Clearance plane axis unexpected");
    if (links.GetIncrementalClearanceAxis() > IncrementalAxis::IcaAxisCustom)
      throw krTpengineEx(0, L"Internal Error: Incremental Clearance plane axis unexpected");

    // The machining direction is stored with the mesh parameters rather than with the links, so it
    // has to be fetched and passed as the own vector.
    const Point own =
        axis == Axis::MachiningDirection ? GetMachiningDirection() : links.GetPlaneCustomDirection();
    const Point normal = MoveAxis(axis, own);
    links.SetPlaneCustomDirection(normal);
    links.SetClearanceAxis(Axis::AxisCustom);
    links.SetIncrementalClearanceCustomDirection(
        MoveAxis(links.GetIncrementalClearanceAxis(), links.GetIncrementalClearanceCustomDirection()));
    links.SetIncrementalClearanceAxis(IncrementalAxis::IcaAxisCustom);
    // For TcmOptic the height stays as it was given. Otherwise it is measured anew along the
    // global normal; ToLocalVector gives that same normal as seen from the frame, which is where
    // the old height applied.
    if (methods_.GetMethod() != Method::TcmOptic)
      links.SetClearancePlaneHeight(
          MoveHeight(links.GetClearancePlaneHeight(), frame_.ToLocalVector(normal), normal));
  }

  // The height above the global origin, along the normal, of a point that is given by its local height.
  double MoveHeight(double height, const Point& localDirection, const Point& normal) const {
    // Takes the point at that height in the frame, moves it and projects it onto the normal. With
    // local z along global x, an origin of (10, 0, 0) and a height of 5, the point goes to (15, 0,
    // 0) and the new height is 15. An origin shifted only sideways to the normal changes nothing.
    return frame_.ToGlobalPoint(height * localDirection).Dot(normal);
  }

  void AdjustLead(krLeadParams& lead) {
    krAxisDefinition& axis = lead.GetStartAxisDef();
    // Both arguments are worked out before the setter runs, so ComputeDirection still sees the
    // untouched local definition. Setting point and direction in one call avoids a state where one
    // is global and the other local.
    axis.SetBasePointAndDirection(frame_.ToGlobalPoint(axis.GetBasePoint()),
                                  frame_.ToGlobalVector(krAxisDefinitionHelper::ComputeDirection(axis)));
  }

  void AdjustLeads(krInterlinkHandeler& links) {
    // Each handler has four leads: in and out, for small moves and for large ones.
    for (krMoveHandling* moves : {&links.GetSmallMoveHandling(), &links.GetLargeMoveHandling()}) {
      AdjustLead(moves->GetMoveLeadController().GetLeadInController().GetLeadParams());
      AdjustLead(moves->GetMoveLeadController().GetLeadOutController().GetLeadParams());
    }
  }

  void AdjustMeshBased() {
    // The loop variable is a reference, so the stored vectors themselves are turned. The height
    // offset was fixed in the constructor and does not follow.
    for (Point& direction : meshBased_.GetMachiningDirectionsForMesh())
      direction = frame_.ToGlobalVector(direction);
    KR_HEIGHT(meshBased_, FixtureCurveHeight);
    KR_POINT(meshBased_.GetProjectionPatternParams(), StartPoint);
    KR_POINT(meshBased_.GetProjectCurvesParams(), CenterPoint);
    KR_POINT(meshBased_.GetProjectCurvesParams(), StartPoint);
    krMachiningAreaHeightsParams& heights = meshBased_.GetMachiningAreaHeightsParams();
    // Start and end are shifted only when the user gave them. With an offset of 30, a range from
    // 10 down to 0 becomes one from 40 to 30.
    if (heights.GetHeightsType() == krMachiningAreaHeightsParams::HeightsType::ShpHtUserDefined) {
      KR_HEIGHT(heights, StartHeight);
      KR_HEIGHT(heights, EndHeight);
    }
    krMachiningAreaRoughingParams& roughing = meshBased_.GetMachiningAreaRoughingParams();
    // The listed depths are shifted only while the flag puts them to use.
    if (roughing.GetZValues4DepthStepFlg())
      for (double& z : roughing.GetZValues4DepthStep()) z += heightOffset_;
  }

  void AdjustWireframeBased() {
    krWireframeBasedTpCalcParams& wireframe = methods_.GetWireframeBasedTpCalcParams();
    KR_HEIGHT(wireframe, FixtureCurveHeight);
    krMachiningAreaHeightsParams& heights = wireframe.GetMachiningAreaHeightsParams();
    // For these two kinds of job both heights are shifted whatever the heights type says, unlike
    // in the mesh based case. The curve height below does depend on the type.
    if (kr5axParamsHelper::IsWFB2dRough(params_) || kr5axParamsHelper::IsWFB2AxisProfile(params_)) {
      KR_HEIGHT(heights, StartHeight);
      KR_HEIGHT(heights, EndHeight);
    }
    if (heights.GetHeightsType() == krMachiningAreaHeightsParams::HeightsType::ShpHtUserDefined &&
        (kr5axParamsHelper::IsWFBEngraveMachining(params_) || kr5axParamsHelper::IsWFBTrochoidal(params_)))
      KR_HEIGHT(heights, CurveHeight);
    krPocketBossDriveCurvesParams& curves = wireframe.GetPocketBossDriveCurvesParams();
    for (size_t i = 0; i < curves.GetCurvesParamsCount(); ++i)
      KR_HEIGHT(curves.GetCurvesGroupParams(i), Height);
  }

  void AdjustToolAxisControl() {
    krToolAxisControlParams& tool = params_.GetToolAxisControlParams();
    KR_POINT(tool, TiltPoint);
    KR_DIRECTION(tool, SideTiltUserDefDir);
    KR_DIRECTION(tool, Cur4Axis);
    using PlaneType = kr5axParams::ToolPlaneDirTypeFor3Axis;
    // The top direction means the frame's z axis. It is rewritten as a custom (0, 0, 1), which the
    // next condition then turns into the global vector of that axis, so the two conditions must
    // stay in this order. Other plane types keep their setting.
    if (tool.GetToolPlaneDirTypeFor3Axis() == PlaneType::TpdTopDirection) {
      tool.SetToolPlaneDirTypeFor3Axis(PlaneType::TpdCustomDirection);
      tool.SetToolPlaneCustomDirFor3Axis({0, 0, 1});
    }
    if (tool.GetToolPlaneDirTypeFor3Axis() == PlaneType::TpdCustomDirection)
      KR_DIRECTION(tool, ToolPlaneCustomDirFor3Axis);
    // With the common direction flag set, the tilt axis is left as it is. Otherwise the chosen
    // axis becomes a user axis through two global points; both are computed before either is
    // stored.
    if (!tool.GetCommonDirectionFlg()) {
      const auto axis = MoveLine(tool.GetTiltAxis(), tool.GetTiltAxisStart(), tool.GetTiltAxisEnd());
      tool.SetTiltAxisStart(axis.p);
      tool.SetTiltAxisEnd(axis.q);
      tool.SetTiltAxis(kr5axParams::extAxis::ExtUserAxis);
    }
    krToolAxisSmoothingParams& smoothing = tool.GetToolAxisSmoothingParams();
    KR_POINT(smoothing, CustomRotaryAxisBasePoint);
    // As with the links, the direction is resolved before the choice is overwritten.
    smoothing.SetCustomRotaryAxisDirection(
        MoveAxis(smoothing.GetRotaryAxis(), smoothing.GetCustomRotaryAxisDirection()));
    smoothing.SetRotaryAxis(krToolAxisSmoothingParams::RotaryAxis::UserDefinedDir);
  }

  void AdjustCollisionControl() {
    using TiltingAxis = krCollCtrlOpParams::AutomaticTiltingRotaryAxis;
    // Taken by reference, as the operations are changed in place.
    for (krCollCtrlOpParams& operation : params_.GetCollControl().GetCollCtrlOperations()) {
      krSmoothingCollParams& smoothing = operation.GetSmoothingParams();
      smoothing.SetCustomRotaryAxisDir(
          MoveAxis(smoothing.GetRotaryAxis(), smoothing.GetCustomRotaryAxisDir()));
      smoothing.SetRotaryAxis(krSmoothingCollParams::RotaryAxis::ScpCustomAxis);
      // An operation that uses the smoothing definition has no line of its own to convert; it
      // follows the axis that was made global just above.
      if (operation.GetAutomaticTiltingRotaryAxis() != TiltingAxis::AtRaUseSmoothingDefinition) {
        const auto axis = MoveLine(operation.GetAutomaticTiltingRotaryAxis(),
                                   operation.GetAutomaticTiltingRotaryAxisStart(),
                                   operation.GetAutomaticTiltingRotaryAxisEnd());
        operation.SetAutomaticTiltingRotaryAxisStart(axis.p);
        operation.SetAutomaticTiltingRotaryAxisEnd(axis.q);
        operation.SetAutomaticTiltingRotaryAxis(TiltingAxis::AtRaLine);
      }
      KR_DIRECTION(operation, CustomSideRetractDir);
    }
  }

  void AdjustRoughing() {
    krRoughingParams& roughing = params_.GetRoughingParams();
    // These blocks store explicit points and directions with no choice of axis beside them, so
    // there is nothing to rewrite but the values. They are moved whether or not the kind of
    // roughing is in use.
    KR_DIRECTION(roughing.GetAreaRoughParams(), RotaryAxisDirection);
    KR_POINT(roughing.GetAreaRoughParams(), RotaryAxisBasePoint);
    KR_POINT(roughing.GetTPRotationRoughParams(), RotaryAxisBasePoint);
    KR_DIRECTION(roughing.GetTPRotationRoughParams(), RotaryAxisDirection);
    KR_POINT(roughing.GetMirrorTpRoughParams(), MirrorPlaneBasePoint);
    KR_DIRECTION(roughing.GetMirrorTpRoughParams(), MirrorPlaneNormal);
  }

  void AdjustSwarfMilling() {
    using Axis = krSwarfMillingBasedTpCalcParams::extAxis;
    krSwarfMillingBasedTpCalcParams& swarf = methods_.GetSwarfMillingBasedTpCalcParams();
    KR_POINT(swarf, StartPoint);
    KR_POINT(swarf, TiltLineStartPoint);
    KR_POINT(swarf, TiltLineEndPoint);
    // Choices up to ExtUserAxis can be resolved to a vector; anything beyond is refused. Points
    // moved until then do no harm to the job, because the parameters are a copy.
    if (swarf.Get3AxTiltAxis() > Axis::ExtUserAxis)
      throw misc::krException(
          0, L"krShapeDepotInt::AdjustParamsForCoordinateSystem: Unknown parameter in 3 axis direction");
    const auto type = GetAxisType(swarf.Get3AxTiltAxis());
    // The local vector is built without a transformation so that it can be tested for zero first.
    const Point direction = krCoordinateSystem::MakeAxis(type, {}, swarf.Get3AxisDirection()).q;
    // A zero vector cannot be normalized and is left as it stands, although the choice still
    // becomes a user axis. A chosen z in a frame whose z axis is global x ends as (1, 0, 0).
    if (direction != Point()) swarf.Set3AxisDirection(frame_.ToGlobalVector(direction.Normalized()));
    swarf.Set3AxTiltAxis(Axis::ExtUserAxis);
  }

  void AdjustExistingToolPath() {
    krExistingToolpathBasedTpCalcParams& existing = methods_.GetExistingToolpathBasedTpCalcParams();
    KR_DIRECTION(existing, CurveDirection);
    KR_POINT(existing, CurveStartPoint);
    KR_DIRECTION(existing, DropDirection);
    krLink2ToolpathsParams& link = existing.GetLink2ToolpathsParams();
    // Only the vector is rewritten; the choice beside it stays, and the height below depends on
    // that.
    link.SetClearanceCustomDirection(
        MoveAxis(link.GetClearanceDirection(), link.GetClearanceCustomDirection()));
    // The values below are moved only if the job links two toolpaths.
    if (methods_.GetMethod() != Method::TcmExistingToolpathBased ||
        existing.GetPattern() != krExistingToolpathBasedTpCalcParams::Pattern::TcEtbLink2Toolpathts)
      return;
    KR_POINT(link, FirstToolpathEndPosition);
    KR_DIRECTION(link, FirstToolpathEndOrientation);
    KR_POINT(link, SecondToolpathStartPosition);
    KR_DIRECTION(link, SecondToolpathStartOrientation);
    KR_POINT(link, CenterPoint);
    KR_DIRECTION(link, Orientation);
    if (link.GetLinkTypes() != krLink2ToolpathsParams::LinkTypes::L2tpLtPlane) return;
    // The axes x, y and z stay chosen, so there the height is measured along the global one.
    const auto type = GetAxisType(link.GetClearanceDirection());
    const Point normal = krCoordinateSystem::MakeAxis(type, {}, link.GetClearanceCustomDirection()).q;
    // An own direction is already global by now, so its local form has to be recovered; for x, y
    // and z the same vector serves on both sides. With local z along global x, an origin of (10,
    // 0, 30), a chosen z and a height of 5, the point goes to (15, 0, 30) and the height becomes
    // 30.
    const bool isOwn = type == krCoordinateSystem::AxisOther;
    link.SetHeight(MoveHeight(link.GetHeight(), isOwn ? frame_.ToLocalVector(normal) : normal, normal));
  }

  void AdjustOthers() {
    kr2dContainmentParams& containment = params_.Get2dContainmentParams();
    KR_DIRECTION(containment, ProjectionAxisDirection);
    KR_DIRECTION(params_.GetShallowAndSteepAreaParams(), ViewAxisDirection);
    KR_POINT(params_, StartPosition);
    KR_DIRECTION(params_, StartPositionSurfaceNormal);
    KR_POINT(params_, LimitPoint1);
    KR_POINT(params_, LimitPoint2);
    krImpellerMachLayerDefParams& layers = methods_.GetImpellerParams().GetMachLayerDefParams();
    KR_DIRECTION(layers, RotaryAxisDirection);
    KR_POINT(layers, RotaryAxisBasePoint);
    krRotaryMachiningBasedTpCalcParams& rotary = methods_.GetRotaryMachiningBasedTpCalcParams();
    KR_DIRECTION(rotary, RotationAxisDirection);
    KR_POINT(rotary, RotationAxisBasePoint);
    KR_DIRECTION(methods_.GetDrillingBasedTpCalcParams(), DrillDirection);

    using Projection = krProjectCurvesParams::ProjectionDirection;
    // These belong to the job as a whole and are not the projection parameters of the mesh based
    // method, which were moved earlier.
    krProjectCurvesParams& curves = params_.GetProjectCurvesParams();
    KR_POINT(curves, CenterPoint);
    const Projection projection = curves.GetProjectionDirection();
    // A projection along surface normals needs no line. The return ends the whole method, so
    // adjustments of other blocks must go above it.
    if (projection == Projection::PcpPdSurfaceNormal) return;
    const krCoordinateSystem::Axis line{GetAxisType(projection), curves.GetLineProjDirStart(),
                                        curves.GetLineProjDirEnd()};
    // A line keeps its place and its two points, while x, y and z are turned as pure directions.
    // Both end up as a line, because the choice is set to PcpPdLine afterwards.
    const auto moved = frame_.TransformAxis(line, projection != Projection::PcpPdLine);
    curves.SetLineProjDirStart(moved.p);
    curves.SetLineProjDirEnd(moved.q);
    curves.SetProjectionDirection(Projection::PcpPdLine);
  }

  // Members are initialized in the order of declaration: methods_ has to stay ahead of meshBased_,
  // which is taken from it.
  kr5axParams& params_;
  krTpCalcMethodsParams& methods_;
  krTriangleMeshBasedTpCalcParams& meshBased_;
  const krCoordinateSystem& frame_;
  double heightOffset_;
};

}  // namespace

// Works on a copy, so the job keeps the parameters its host has set. The result still carries the
// working frame and must not be adjusted again.
kr5axParams krShapeDepotInt::AdjustParamsForCoordinateSystem() const {
  kr5axParams adjusted = params;
  adjusted.UnifyUnits();  // hosts may have assigned nested parameters in others
  krCoordinateSystem frame = params.GetWorkingCoordinateSystem();
  // The default frame needs no change, and axis choices stay as they were made.
  if (frame == krCoordinateSystem()) return adjusted;
  // Scaled axes would stretch points and heights, and Adjuster counts on unit length. A frame at
  // the origin with axes of length 2 along x, y and z turns into the default one here, hence the
  // second comparison.
  frame.SetXAxis(frame.GetXAxis().Normalized());
  frame.SetYAxis(frame.GetYAxis().Normalized());
  frame.SetZAxis(frame.GetZAxis().Normalized());
  if (frame != krCoordinateSystem()) Adjuster(adjusted, frame).Run();
  return adjusted;
}
