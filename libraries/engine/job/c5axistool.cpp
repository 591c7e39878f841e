#include "engine/job/c5axistool.h"

#include "cadcam/toolparts/krrevolvedtool.h"
#include "cadcam/tools/krtoolfinder.h"
#include "cadcam/tools/krtoolradiuscalculator.h"

double C5AxisTool::GetDiameter() const {
  return cadcam::krToolCaster::Cast<cadcam::krRevolvedTool>(*tool_).GetToolDiameter();
}

double C5AxisTool::GetCornerRadius() const {
  return cadcam::krToolRadiusCalculator::GetCornerRadius(*tool_);
}
