// Tells by plain numbers what kind a tool is, and gives a tool as the family that the caller needs.
#pragma once

#include "cadcam/toolparts/krtool.h"

namespace cadcam {

class KR_EXPORT krToolFinder {
 public:
  enum Family : int32_t { Revolved, Extruded, Wire, Sawing, OpticDiamond, SpeedShape, Generic = 20 };

  explicit krToolFinder(const krTool& tool);

  // A number of its own for each class; only the counterbore shares that of the centre drill, and a wire has
  // another one when it isn't infinite. Classes of hosts have that of the class that they are derived from.
  int32_t GetToolType() const { return type_; }
  int32_t GetToolFamily() const { return family_; }
  // Whether the tool is given by dimensions, not by its parts.
  bool IsTypedTool() const { return isTyped_; }

  static bool IsRevolvedTool(const krTool& tool) { return krToolFinder(tool).family_ == Revolved; }
  static bool IsWireTool(const krTool& tool) { return krToolFinder(tool).family_ == Wire; }

 private:
  int32_t type_ = 0;
  Family family_ = Revolved;
  bool isTyped_ = true;
};

class krRevolvedTool;
class krTypedExtrudedTool;
class krTypedRevolvedTool;

namespace krToolCaster {

// The same tool as one of the families krTypedRevolvedTool, krTypedExtrudedTool, krRevolvedTool or
// krWireTool; a tool of another kind raises code 0.
template <class Family>
const Family& Cast(const krTool& tool);
// Shares the tool; an empty pointer gives an empty one.
template <class Family>
misc::krAutoPointer<Family> Cast(const misc::krAutoPointer<krTool>& tool);

}  // namespace krToolCaster

}  // namespace cadcam
