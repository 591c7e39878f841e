/*
 * Draws segments, loops and meshes in the viewer and turns segments into source text. The
 * constructor registers two menu entries; ShowSegments files shapes under their names, and an
 * entry looks up the chosen group there and prints it. ShowLoops passes each loop on to
 * ShowSegments. While debug output is off, nothing is registered, stored or drawn.
 */
#include "toolpathstrategies/rotary/debughelper.h"

#include <charconv>
#include <iostream>

#include "cadcam/mesh/transformmesh.h"
#include "engine/job/visualizer.h"

namespace rotary {
namespace {

using glimpse::Visualizer;
using kr::Rotary::Segment;
using kr::Rotary::SegmentVec;
using Point2d = kr::Rotary::Point;

std::string ToText(double value) {
  // 17 significant digits tell any two doubles apart, so 18 bring back the same value: 0.5 stays
  // as it is, 0.1 becomes 0.100000000000000006. Sign, point and exponent included, the text stays
  // well below 40 characters.
  char buffer[40];
  return {buffer, std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::general, 18).ptr};
}
std::string ToText(const Point2d& p) {
  return ToText(p.x) + "," + ToText(p.y);
}

// The segments as format(segment) gives them, one a line.
template <class Format>
std::string JoinLines(const SegmentVec& segments, const Format& format) {
  std::string text;
  for (const Segment& s : segments) text += (text.empty() ? "" : ",\n") + format(s);
  return text;
}

void DrawMarker(const Point2d& p, float red, float green) {
  const cadcam::krTPoint3d<double> point(p.x, p.y, 0);
  Visualizer::SetColour(red, green, 0);
  Visualizer::AddPoints({&point, 1});
  // Back to white, or what is drawn next would take on the marker's colour.
  Visualizer::SetColour(1, 1, 1);
}

}  // namespace

DebugHelper::DebugHelper(const krRotaryConfig* config, bool clear) : config_(config) {
  if (!IsDebugOutputEnabled()) return;
  if (clear) Visualizer::Clear();
  const auto offer = [this](const char* entry, std::string (*format)(const SegmentVec&)) {
    // The callback shares the map and doesn't hold the helper, so it still works when the helper
    // is gone, and finds shapes that were added after the registration.
    Visualizer::RegisterCallback(entry, [shapes = shapes_, format](const std::string& group) {
      const auto shape = shapes->find(group);
      if (shape != shapes->end()) std::cerr << format(shape->second) << std::endl;
    });
  };
  offer("Rotary/To C++", FormatSegmentVec);
  offer("Rotary/To C++ (Aggregate Initialization)",
        [](const SegmentVec& segments) { return FormatSegmentVecAggregate(segments, ""); });
}

void DebugHelper::ShowSegments(const SegmentVec& segments, const std::string& name, bool split) {
  if (!IsDebugOutputEnabled()) return;
  // Stored before the test for emptiness, so that the menu can print empty shapes, too.
  shapes_->emplace(name, segments);
  if (segments.empty()) {
    // A lone point in a group of its own makes an empty result visible.
    Visualizer::SetGroupVisibilityOnce(name + " empty ", true);
    const cadcam::krTPoint3d<double> origin;
    Visualizer::AddPoints({&origin, 1});
  } else {
    if (!name.empty() && !split) Visualizer::SetGroupVisibilityOnce(name, true);
    for (size_t i = 0; i < segments.size(); ++i) {
      if (!name.empty() && split) Visualizer::SetGroupVisibilityOnce(name + "/" + std::to_string(i), true);
      const auto& [start, end] = segments[i];
      const cadcam::krTPoint3d<double> line[] = {{start.x, start.y, 0}, {end.x, end.y, 0}};
      Visualizer::AddPolyline(line);
    }
    // Green marks the start and red the end, which shows the direction.
    DrawMarker(segments.front().start, 0, 1);
    DrawMarker(segments.back().end, 1, 0);
  }
  // Level 2 alone shows the viewer after each drawing; above it, only ShowVisualizerAtLevel does.
  if (config_->debugLevel == 2) Visualizer::Show();
}

void DebugHelper::ShowLoops(const kr::Rotary::Loops& loops, const std::string& name, bool split) {
  for (size_t i = 0; i < loops.size(); ++i)
    ShowSegments(loops[i], name + "/loop " + std::to_string(i), split);
}

std::string DebugHelper::MakeUniqueName(const std::string& name, const std::string& suffix) {
  // Counts by name alone, from 1: "Cut" with the suffixes "a" and "b" gives "Cut1 a" and then
  // "Cut2 b".
  return name + std::to_string(++uses_[name]) + " " + suffix;
}

void DebugHelper::ShowPartMesh(const cadcam::krTMesh<double>& mesh, const std::string& name) const {
  if (!IsDebugOutputEnabled()) return;
  cadcam::krMatrix<double, 4, 4> matrix;
  matrix.SetRotationOnto({0, 1, 0}, config_->axis.direction, {});
  // A copy, because TransformMesh changes the mesh it is given.
  cadcam::krTMesh<double> turned = mesh;
  TransformMesh(turned, matrix);
  std::vector<cadcam::krTPoint3d<double>> corners;
  const cadcam::krTMesh<double>& shown = turned;
  for (const auto& triangle : shown.GetTriangles()) {
    for (const uint32_t vertex : triangle.vertices) corners.push_back(shown.GetPoints()[vertex]);
  }
  Visualizer::SetGroupVisibilityOnce(name, true);
  Visualizer::AddTriangles(corners);
}

void DebugHelper::ShowPartMesh() const {
  if (IsDebugOutputEnabled()) ShowPartMesh(*config_->partMesh, "Part Mesh");
}

void DebugHelper::ShowVisualizerAtLevel(int level) const {
  // The first test keeps config_ from being read where there is none, whatever the level.
  if (IsDebugOutputEnabled() && config_->debugLevel >= level) Visualizer::Show();
}

std::string FormatSegmentVec(const SegmentVec& segments) {
  return "kr::Rotary::SegmentVec{" +
         JoinLines(segments,
                   [](const Segment& s) {
                     return "kr::Rotary::Segment(kr::Rotary::Point(" + ToText(s.start) +
                            "),kr::Rotary::Point(" + ToText(s.end) + "))";
                   }) +
         "}";
}

std::string FormatSegmentVecAggregate(const SegmentVec& segments, const std::string& indent) {
  // Without segments, an empty line is left between the braces.
  return indent + "{\n" +
         JoinLines(segments,
                   [&](const Segment& s) {
                     return indent + "  {{" + ToText(s.start) + "},{" + ToText(s.end) + "}}";
                   }) +
         "\n" + indent + "}";
}

}  // namespace rotary
