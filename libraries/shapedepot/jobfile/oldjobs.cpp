/*
 * Changes the parameters and geometry of an opened job so that settings from an older file fit
 * what the methods expect now. FixUpOldJob runs a Fixer, whose steps each test the version of the
 * file and mostly the method, pattern or tool before they change the job in place. Steps that
 * replace or switch off a setting of the user often add a code to the list of lost data.
 * ConvertOriginalToolPath stands apart and takes the method and tool direction from a job's
 * original toolpath.
 */
#include "shapedepot/jobfile/oldjobs.h"

#include <cmath>

#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krtoolfinder.h"
#include "cadcam/tools/krtoolradiuscalculator.h"
#include "params/kr2dcontainmentparams.h"
#include "params/kr5axparamshelper.h"
#include "params/kr5axparamsvalidator.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krmachiningareaundercutsparams.h"
#include "params/krsharedmiscparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/krweldingbasedtpcalcparams.h"
#include "params/krwireframebasedtpcalcparams.h"
#include "shapedepot/jobfile/oldjobhelpers.h"
#include "shapedepot/krshapedepotint.h"

using namespace cadcam;

namespace {

using Method = krTpCalcMethodsParams::Method;
using MeshParams = krTriangleMeshBasedTpCalcParams;
using Pattern = MeshParams::Pattern;
using Contact = kr5axParams::toolContact;

// The changes stand in the order in which they are made: later ones see the results of earlier ones.
class Fixer {
 public:
  // Keeps references to the job's parameters and geometry and to the list, so it must not outlive
  // them. The tool may be null.
  Fixer(krShapeDepotInt& job, const krTool* tool, uint32_t version, krLostData& lostData)
      : params_(job.params), geos_(job.geoSet), tool_(tool), version_(version), lostData_(lostData) {}

  void Run() {
    KeepContainmentOfLinks();
    FixRestRoughing();
    if (version_ < 292 && IsOnMeshes()) GetAxis().SetRunTool(Contact::RunAuto);
    if (version_ < 293) TakeGougeCheckFromSurfaces();
    if (version_ < 315 && geos_.IsTiltCurvePresent()) geos_.SetPortMachiningSpine(*geos_.GetTiltCurve());
    LimitStepover();
    KeepContainmentOfGeodesics();
    // The steps in this block use the tool without testing it. FixRestRoughing and LimitStepover
    // run outside and test for themselves.
    if (tool_) {
      OffsetContainmentByTool();
      MeasureRampByTool();
      if (version_ < 645 && IsOnMeshes()) MakeThreeAxis();
      FixBarrelMills();
      FixSmoothing();
      ReportTilting();
    }
    KeepWeldedBody();
  }

 private:
  krTpCalcMethodsParams& GetMethods() { return params_.GetTpCalculationMethodsParams(); }
  MeshParams& GetMeshParams() { return GetMethods().GetTriangleMeshBasedTpCalcParams(); }
  krToolAxisControlParams& GetAxis() { return params_.GetToolAxisControlParams(); }
  bool IsOnMeshes() { return GetMethods().GetMethod() == Method::TcmTriangleMeshBased; }
  // Looks at the mesh parameters alone, whatever the method is. That is why IsOnMeshes is tested
  // before each use.
  bool HasPattern(std::initializer_list<Pattern> patterns) {
    return std::find(patterns.begin(), patterns.end(), GetMeshParams().GetPattern()) != patterns.end();
  }
  // Raises for tools that have none.
  double GetDiameter() const { return krToolCaster::Cast<krTypedRevolvedTool>(*tool_).GetToolDiameter(); }

  void KeepContainmentOfLinks() {
    using Type = MeshParams::LinksCheckContainmentType;
    // Applies only if links were checked against the 2D containment while that containment and the
    // silhouette were both in use. The links then get the 2D curves as a containment of their own.
    if (version_ < 257 && IsOnMeshes() && params_.GetCollControl().GetCheckLinksAgainstContainmentFlg() &&
        GetMeshParams().GetLinksCheckContainmentType() == Type::Lct2dContainmentGeo &&
        params_.Get2dContainmentParams().GetIsUsedFlg() && GetMeshParams().GetSilhouetteContainmentFlg()) {
      GetMeshParams().SetLinksCheckContainmentType(Type::LctCustomGeo);
      geos_.SetContainmentCurvesForLinks(*geos_.Get2dContainmentCurves());
    }
  }

  void FixRestRoughing() {
    if (version_ >= 289 || !tool_ || !IsOnMeshes() ||
        kr5axParamsValidator::AreRestRoughingToolParamsValid(GetMeshParams(), *tool_))
      return;
    krMachiningAreaRoughingParams& roughing = GetMeshParams().GetMachiningAreaRoughingParams();
    // Rest roughing values that are not valid for the tool give way to a sharp-cornered tool of
    // the same diameter as the job's own.
    roughing.SetRoughingToolCornerRad(0);
    roughing.SetRoughingToolDiameter(GetDiameter());
    AddLostData(lostData_, 14);
  }

  void TakeGougeCheckFromSurfaces() {
    const krRole<krMeshArray> surfaces = geos_.ImpellerGeos.GetCheckSurfaces();
    // Sets the flag either way, so an old value is overwritten: no surfaces or an empty array turn
    // the check off.
    GetMethods().GetImpellerParams().GetOffsetAndClearanceParams().SetGougeCheckFlg(surfaces &&
                                                                                    surfaces->Size() > 0);
  }

  void LimitStepover() {
    // With a tool of diameter 10 a stepover of 12 becomes 10, and one of 8 stays. The change is
    // not reported as lost data.
    if (version_ < 317 && tool_ && IsOnMeshes() && HasPattern({Pattern::TcTmbRough}) &&
        params_.GetMaxStepoverDistance() > GetDiameter())
      params_.SetMaxStepoverDistance(GetDiameter());
  }

  void KeepContainmentOfGeodesics() {
    if (version_ < 340 && IsOnMeshes() && HasPattern({Pattern::TcTmbGeodesic}) &&
        geos_.Are2dContainmentCurvesPresent())
      geos_.SetUserDefinedContainment(*geos_.Get2dContainmentCurves());
  }

  // Offsets were measured from the tool's side and are now from its axis.
  void OffsetContainmentByTool() {
    using Side = krSharedMiscParams::Offset2dContainmentMethod;
    // With a tool of diameter 10 an offset of 7 becomes 2, both inside and outside. Other kinds of
    // offset keep their value, and for them the diameter is not asked for.
    const auto subtractRadius = [&](krSharedMiscParams& shared) {
      const Side side = shared.GetOffset2dContainmentMethod();
      if (side == Side::ShbOffsetInside || side == Side::ShbOffsetOutside)
        shared.SetOffset2dContainmentValue(shared.GetOffset2dContainmentValue() - 0.5 * GetDiameter());
    };
    if (version_ < 211 || version_ > 355) return;
    subtractRadius(GetMeshParams().GetSharedMiscParams());
    // The wireframe parameters need this only from version 350 to 355, the mesh parameters from
    // 211 on.
    if (version_ >= 350) subtractRadius(GetMethods().GetWireframeBasedTpCalcParams().GetSharedMiscParams());
  }

  void MeasureRampByTool() {
    // Up to version 356 the value was a length, now it is a percentage of the diameter: 5 with a
    // tool of diameter 20 becomes 25. The method isn't tested, so this also changes jobs that are
    // not on meshes.
    if (version_ >= 115 && version_ <= 356)
      GetMeshParams().SetRampLengthPercent(GetMeshParams().GetRampLengthPercent() * 100 / GetDiameter());
  }

  // What was cut by three axes all the same now says so.
  void MakeThreeAxis() {
    const bool hasUndercuts = GetMeshParams().GetMachiningAreaUndercutsParams().GetUndercutsFlg();
    // Left as they are: geodesic, projection and rotary patterns, four more patterns if they cut
    // undercuts, jobs that have three axes already, and tools with a corner radius. The small
    // limit lets rounding errors pass as zero.
    if (HasPattern({Pattern::TcTmbGeodesic, Pattern::TcTmbProjection, Pattern::TcbTmbRotary}) ||
        (hasUndercuts && HasPattern({Pattern::TcTmbRough, Pattern::TcTmbParallelCuts, Pattern::TcTmbConstantZ,
                                     Pattern::TcTmbConstantCusp})) ||
        GetAxis().GetCurOutputType() == kr5axParams::outputType::OutputType3axis ||
        std::abs(krToolRadiusCalculator::GetCornerRadius(*tool_)) > 1e-12)
      return;
    GetAxis().SetCurOutputType(kr5axParams::outputType::OutputType3axis);
    AddLostData(lostData_, 53);
    bool hasTilted = false;
    for (krCollCtrlOpParams& operation : params_.GetCollControl().GetCollCtrlOperations()) {
      // Tilting the tool away needs more than three axes, so active operations with that strategy
      // are switched off. However many there are, code 55 is added once.
      if (!operation.GetStatus() || operation.GetStrategy() != collStrategy::CsTiltToolAway) continue;
      operation.SetStatus(false);
      hasTilted = true;
    }
    if (hasTilted) AddLostData(lostData_, 55);
  }

  void FixBarrelMills() {
    // IsOneOf compares exact types. A class derived from one of these doesn't match and would need
    // an entry of its own.
    const bool isOld =
        IsOneOf<krBarrelMill, krBarrelAdvancedMill, krBarrelTangentMill, krBarrelLensMill, krBarrelTaperMill>(
            *tool_);
    const bool isLaterMill = IsOneOf<krBarrelBarrSecMill, krBarrelDProfMill>(*tool_);
    // Files of versions 2003 to 2009 and from 2044 on keep the point that the user gave.
    if (isOld && (version_ <= 2002 || (version_ >= 2010 && version_ <= 2043)) &&
        params_.GetRunTool() == Contact::RunAtUserGivePoint) {
      params_.SetRunTool(Contact::RunAuto);
      AddLostData(lostData_, 82);
    }
    // Done for files of all versions and without a code. Since it comes before FixSmoothing, that
    // step finds smoothing off for these mills and doesn't add code 87.
    if (isOld || isLaterMill) GetAxis().SetSmoothingFlg(false);
  }

  void FixSmoothing() {
    // Smoothing stays on for ball tools and for tools that aren't revolved.
    if (version_ >= 2130 || !krToolFinder::IsRevolvedTool(*tool_) || kr5axParamsHelper::IsBallTool(*tool_) ||
        !GetAxis().GetSmoothingFlg())
      return;
    GetAxis().SetSmoothingFlg(false);
    AddLostData(lostData_, 87);
  }

  // Such jobs can't make use of all that these mills have.
  void ReportTilting() {
    // Adds a code only; the job itself is not changed.
    if (kr5axParamsHelper::IsAutomaticTiltTool(params_) &&
        IsOneOf<krBarrelAdvancedMill, krBarrelBarrSecMill, krBarrelDProfMill>(*tool_))
      AddLostData(lostData_, 89);
  }

  void KeepWeldedBody() {
    // In these versions the third check surfaces stand in for the body to be sliced. A containment
    // body that the job already has is kept.
    if (version_ >= 998 && version_ <= 1005 && kr5axParamsHelper::IsWeldingBased(params_) &&
        GetMethods().GetWeldingBasedTpCalcParams().GetBodyMeshSlicingFlg() &&
        !geos_.AreContainmentBodySurface() && geos_.IsCheckSurfArray3Present())
      geos_.SetContainmentBodySurface(*geos_.GetCheckSurfArray3());
  }

  kr5axParams& params_;
  krGeoSetInt& geos_;
  const krTool* tool_;
  uint32_t version_;
  krLostData& lostData_;
};

}  // namespace

void FixUpOldJob(krShapeDepotInt& job, const misc::krAutoPointer<krTool>& tool, uint32_t version,
                 krLostData& lostData) {
  Fixer(job, tool.Get(), version, lostData).Run();
}

void ConvertOriginalToolPath(krShapeDepotInt& job, uint32_t version) {
  if (!job.originalToolPath) return;
  // A version 100 job gets both this method and the direction below, version 300 only the
  // direction, and version 500 neither.
  if (version < 166) job.params.GetTpCalculationMethodsParams().SetMethod(Method::TcmExistingToolpathBased);
  if (version > 449) return;
  const auto move = job.originalToolPath->begin();
  // The direction comes from the first move, so a toolpath without moves can't give one.
  if (move.IsAtEnd()) throw misc::krException(0, L"First tool axis direction not detected");
  job.params.SetToolPlaneDirTypeFor3Axis(kr5axParams::ToolPlaneDirTypeFor3Axis::TpdCustomDirection);
  // The orientation of the first move becomes the custom tool plane direction for three axes;
  // later moves play no part.
  const krCNCMove::Vector& direction = (*move)->GetToolOrientation();
  job.params.SetToolPlaneCustomDirFor3Axis({direction.x, direction.y, direction.z});
}
