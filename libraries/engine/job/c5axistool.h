// The job's tool with the measures that calculations ask for. Copies share the tool.
#pragma once

#include "cadcam/toolparts/krtool.h"

class KR_EXPORT C5AxisTool {
 public:
  // The pointer may be empty: some calculations build up material and need no tool. Its measures then raise.
  explicit C5AxisTool(misc::krAutoPointer<cadcam::krTool> tool) : tool_(std::move(tool)) {}

  const misc::krAutoPointer<cadcam::krTool>& GetTool() const { return tool_; }
  double GetDiameter() const;  // raises for tools that are no bodies of revolution
  double GetCornerRadius() const;
  double GetOverallLength() const { return tool_->GetOverallLength(); }

 private:
  misc::krAutoPointer<cadcam::krTool> tool_;
};
