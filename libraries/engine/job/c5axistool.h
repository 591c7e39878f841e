// The job's tool with the measures that calculations ask for. Copies share the tool.
#pragma once

#include "cadcam/toolparts/krtool.h"

class KR_EXPORT C5AxisTool {
 public:
  // The pointer may be empty: some calculations build up material and need no tool. Its measures then raise.
  explicit C5AxisTool(misc::krAutoPointer<cadcam::krTool> tool) : tool_(std::move(tool)) {}

  const misc::krAutoPointer<cadcam::krTool>& GetTool() const { return tool_; }
  double GetDiameter() const;  // raises for tools that are no bodies of revolution
  // Of the flat end, whatever the tool's class: 0 for balls and tips, the whole radius for sharp corners. It
  // is found on the outline, which takes a moment for fine ones; raises as GetDiameter does.
  double GetFlatRadius() const;
  // As the tool's class has it. Tools that are given by their outline are round from their flat end on.
  double GetCornerRadius() const;
  double GetOverallLength() const { return tool_->GetOverallLength(); }

 private:
  misc::krAutoPointer<cadcam::krTool> tool_;
};
