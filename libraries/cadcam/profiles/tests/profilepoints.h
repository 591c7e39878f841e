// Half-profiles for the tests, and what they look like.
#pragma once

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "platform/os/debugoutput.h"

namespace cadcam {

using Point = krTPoint2d<double>;
using Contour = kr2dContour<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using misc::MakeAutoPointer;

constexpr double kProfileTolerance = 1e-5;

inline Contour MakeProfile(const std::vector<Point>& points) {
  return Contour(kr2dPolyLine<double>(points));
}

// The start and the end points of all items.
inline std::vector<Point> GetJoints(const Contour& contour) {
  std::vector<Point> joints;
  if (!contour.GetElements().empty()) joints.push_back(contour.GetStartPoint());
  for (const auto& element : contour.GetElements()) joints.push_back(element->GetEndPoint());
  return joints;
}

// A ball mill of radius 3 with a shank of radius 2 above height 10.
inline Contour MakeBallMill() {
  Contour mill;
  mill.AddGeometry(MakeAutoPointer<Arc>(Point(0, 3), Point(0, 0), Point(3, 3), false));
  mill.AppendContour(MakeProfile({{3, 3}, {3, 10}, {2, 10}, {2, 20}, {0, 20}}));
  return mill;
}

// Collects the debug output while it lives.
class DebugOutputCatcher {
 public:
  DebugOutputCatcher() {
    os::SetDebugOutputSink([this](std::wstring_view text) { output += text; });
  }
  ~DebugOutputCatcher() { os::SetDebugOutputSink({}); }
  std::wstring output;
};

}  // namespace cadcam
