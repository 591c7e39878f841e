// Drawings of a rotary job's intermediate stages, for developers who switch them on.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "platform/os/krexport.h"
#include "toolpathstrategies/rotary/rotaryconfig.h"
#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

namespace rotary {

// The viewer's menu offers the segments of a drawing as source text, on standard error.
class KR_EXPORT DebugHelper {
 public:
  // Without a configuration, or with debug level 0, nothing is drawn.
  explicit DebugHelper(const krRotaryConfig* config, bool clear = false);

  // Ask it before preparing a drawing.
  bool IsDebugOutputEnabled() const { return config_ && config_->debugLevel > 0; }

  // Split drawings have a group for each segment.
  void ShowSegments(const kr::Rotary::SegmentVec& segments, const std::string& name, bool split = false);
  void ShowLoops(const kr::Rotary::Loops& loops, const std::string& name, bool split = false);
  // The name, a number that counts its uses, and the suffix.
  std::string MakeUniqueName(const std::string& name, const std::string& suffix);

  // With the rotation axis along y.
  void ShowPartMesh(const cadcam::krTMesh<double>& mesh, const std::string& name) const;
  void ShowPartMesh() const;
  void ShowVisualizerAtLevel(int level) const;

 private:
  using Shapes = std::map<std::string, kr::Rotary::SegmentVec>;

  const krRotaryConfig* config_;
  // The first of each name; the menu keeps them.
  std::shared_ptr<Shapes> shapes_ = std::make_shared<Shapes>();
  std::map<std::string, int> uses_;
};

std::string FormatSegmentVec(const kr::Rotary::SegmentVec& segments);
std::string FormatSegmentVecAggregate(const kr::Rotary::SegmentVec& segments, const std::string& indent);

}  // namespace rotary
