// What all layers of an impeller job are made with.
#pragma once

#include "cadcam/toolparts/krtool.h"
#include "mathdef/krtcylcoordspace.h"
#include "mathdef/krunits.h"
#include "toolpathstrategies/multiblade/cuts/krrotaryconfigurationspacegeo.h"

class kr5axParams;
namespace collMap {
class krVirtualRotator;
}

namespace RotConfSpace {

class krImpellerLayerCreatorParams {
 public:
  explicit krImpellerLayerCreatorParams(measures::krUnitsFactory::Units units) : units_(units) {}

  measures::krUnitsFactory::Units GetUnits() const { return units_; }

  // Must outlive the block.
  const kr5axParams* GetParams() const { return params_; }
  void SetParams(const kr5axParams* value) { params_ = value; }
  const misc::krAutoPointer<krRotaryConfigurationSpaceGeo>& GetGeo() const { return geo_; }
  void SetGeo(const misc::krAutoPointer<krRotaryConfigurationSpaceGeo>& value) { geo_ = value; }
  const misc::krAutoPointer<cadcam::krTool>& GetTool() const { return tool_; }
  void SetTool(const misc::krAutoPointer<cadcam::krTool>& value) { tool_ = value; }
  // The part's axis.
  const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& GetCylCoordSpace() const {
    return cylCoordSpace_;
  }
  void SetCylCoordSpace(const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& value) {
    cylCoordSpace_ = value;
  }
  // The same for tilt maps.
  const misc::krAutoPointer<collMap::krVirtualRotator>& GetVr() const { return vr_; }
  void SetVr(const misc::krAutoPointer<collMap::krVirtualRotator>& value) { vr_ = value; }
  double GetCalcTol() const { return calcTol_; }
  void SetCalcTol(double value) { calcTol_ = value; }

  // The tool as a ball: radius, and the distance from its centre to the tip.
  double GetToolRadius() const { return toolRadius_; }
  void SetToolRadius(double value) { toolRadius_ = value; }
  double GetToolCenterToTipDist() const { return toolCenterToTipDist_; }
  void SetToolCenterToTipDist(double value) { toolCenterToTipDist_ = value; }
  // Of tools with a flat tip: the corner radius, and the distance of its centre from the axis.
  double GetBullMinor() const { return bullMinor_; }
  void SetBullMinor(double value) { bullMinor_ = value; }
  double GetBullMajor() const { return bullMajor_; }
  void SetBullMajor(double value) { bullMajor_ = value; }
  bool IsBarrel() const { return barrel_; }
  void SetBarrel(bool value) { barrel_ = value; }
  double GetMinConeAngle() const { return minConeAngle_; }
  void SetMinConeAngle(double value) { minConeAngle_ = value; }

  // Takes out cuts on the back of a blade's surfaces.
  bool GetApplyNormalChecking() const { return applyNormalChecking_; }
  void SetApplyNormalChecking(bool value) { applyNormalChecking_ = value; }

 private:
  measures::krUnitsFactory::Units units_;
  const kr5axParams* params_ = nullptr;
  misc::krAutoPointer<krRotaryConfigurationSpaceGeo> geo_;
  misc::krAutoPointer<cadcam::krTool> tool_;
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> cylCoordSpace_;
  misc::krAutoPointer<collMap::krVirtualRotator> vr_;
  double calcTol_ = 0;
  double toolRadius_ = 0;
  double toolCenterToTipDist_ = 0;
  double bullMinor_ = 0;
  double bullMajor_ = 0;
  bool barrel_ = false;
  double minConeAngle_ = 0;
  bool applyNormalChecking_ = false;
};

}  // namespace RotConfSpace
