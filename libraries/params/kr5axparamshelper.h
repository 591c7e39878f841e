// Questions about a job that several parts of the library ask: which calculation its parameters select.
#pragma once

#include "platform/os/krexport.h"

class kr5axParams;
namespace cadcam {
class krTool;
}

struct KR_EXPORT kr5axParamsHelper {
  // Calculation methods
  static bool IsSurfaceBased(const kr5axParams& params);
  static bool IsTMBased(const kr5axParams& params);        // on triangle meshes
  static bool IsDrillingBased(const kr5axParams& params);  // false for thread tapping
  static bool IsHoleMakingThreadTappingStrategy(const kr5axParams& params);
  static bool IsImpellerBased(const kr5axParams& params);
  static bool IsTurningBased(const kr5axParams& params);
  static bool IsTurnMillBased(const kr5axParams& params);
  static bool IsRotaryMachiningBased(const kr5axParams& params);
  static bool IsWeldingBased(const kr5axParams& params);
  static bool IsDeburringBased(const kr5axParams& params);
  static bool IsPocketMachiningCycleBased(const kr5axParams& params);
  // Floors, walls and rest material of pockets by the multiaxis roughing method.
  static bool IsPocketMachiningMAXMCycleBased(const kr5axParams& params);
  static bool IsAdditiveManufacturingSLM(const kr5axParams& params);

  // Patterns of a method. WFB: wireframe based.
  static bool IsTMBConstantZ(const kr5axParams& params);
  static bool IsWFB5AxisProfile(const kr5axParams& params);
  static bool IsWFB2dRough(const kr5axParams& params);
  static bool IsWFB2AxisProfile(const kr5axParams& params);
  static bool IsWFBEngraveMachining(const kr5axParams& params);
  static bool IsWFBTrochoidal(const kr5axParams& params);
  static bool IsDrillingLinesOnMesh(const kr5axParams& params);

  // Patterns that cut along one machining direction.
  static bool IsTmb3AxisPatterns(const kr5axParams& params);
  static bool IsWfb3AxisPatterns(const kr5axParams& params);
  // False when neither the working coordinate system's axes nor the machining directions are the standard
  // ones.
  static bool IsValidMachiningDirection(const kr5axParams& params);

  // True when the collision control or the method tilts the tool by itself.
  static bool IsAutomaticTiltTool(const kr5axParams& params);
  // True for jobs that build up material and so need no tool contour.
  static bool IsExcludeToolContourSupported(const kr5axParams& params);
  static bool IsAdditionalMachiningSurfacesSupported(const kr5axParams& params);
  static bool IsFixtureSurfacesSupported(const kr5axParams& params);

  // True for tools of given dimensions whose corner radius takes up the whole tip.
  static bool IsBallTool(const cadcam::krTool& tool);
};
