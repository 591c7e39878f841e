// Draws the path of a mill around a shaft as an SVG picture.
//
// Above, the shaft seen from the front and above, with cuts in red and links in blue. Below, its radius over
// its length: the part, the material left on it, the path and the tool at its deepest place. The shaft turns
// about the x axis.
#pragma once

#include <algorithm>
#include <cmath>
#include <ostream>
#include <string>
#include <vector>

#include "cutcheck.h"
#include "meshtools/computeradialenvelope.h"

namespace drawtoolpath {

using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;

constexpr const char* kCutStyle = "fill=\"none\" stroke=\"crimson\" stroke-width=\"0.25\"";
constexpr const char* kLinkStyle = "fill=\"none\" stroke=\"royalblue\" stroke-width=\"0.25\"";

// Pictures have y downwards.
inline PlanePoint Project(const Point& p) {
  return {p.x - 0.35 * p.y, -0.3 * p.y - p.z};
}
inline const Point& GetViewDirection() {
  static const Point direction = Point(-0.35, -1, 0.3).Normalized();  // to the viewer; it projects to a point
  return direction;
}

class Picture {
 public:
  explicit Picture(std::ostream& svg) : svg_(svg) {}

  void DrawLine(const std::vector<PlanePoint>& points, const std::string& style) {
    svg_ << "<path " << style << " d=\"M";
    PlanePoint last(1e308, 0);
    for (const PlanePoint& p : points) {
      const PlanePoint rounded(std::round(p.x * 20) / 20, std::round(p.y * 20) / 20);
      if (rounded != last) svg_ << rounded.x << ' ' << rounded.y << ' ';
      last = rounded;
    }
    svg_ << "\"/>\n";
  }

  // Faces that look away are left out; the farthest come first.
  void DrawMesh(const cutcheck::Mesh& mesh) {
    std::vector<Face> faces;
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      const Point a = mesh.GetTrianglePoint(i, 0), b = mesh.GetTrianglePoint(i, 1),
                  c = mesh.GetTrianglePoint(i, 2);
      const Point normal = cadcam::GetFaceNormal(a, b, c).Normalized();
      if (normal.Dot(GetViewDirection()) > 0) AddFaces(a, b, c, normal.Dot(Point(-0.3, -0.5, 0.81)), faces);
    }
    std::stable_sort(faces.begin(), faces.end(),
                     [](const Face& a, const Face& b) { return a.depth < b.depth; });
    for (const Face& face : faces) {
      const std::string grey = std::to_string(static_cast<int>(150 + 80 * face.light));
      const std::string colour = "rgb(" + grey + "," + grey + "," + grey + ")";
      DrawLine(face.corners, "fill=\"" + colour + "\" stroke=\"" + colour + "\" stroke-width=\"0.1\"");
    }
  }

  // The parts of the path on this side of the shaft, or on the other one.
  void DrawPath(const std::vector<cutcheck::Position>& positions, bool inFront) {
    const auto isWanted = [&](size_t i) {
      return (positions[i].axis.Dot(GetViewDirection()) > 0) == inFront;
    };
    ForEachRun(positions, isWanted, [&](size_t i) { return Project(positions[i].tip); });
  }

  // Calls place(i) for the positions; each run of cuts or links becomes one line.
  template <class IsWanted, class Place>
  void ForEachRun(const std::vector<cutcheck::Position>& positions, const IsWanted& isWanted,
                  const Place& place) {
    std::vector<PlanePoint> run;
    for (size_t i = 1; i < positions.size(); ++i) {
      if (isWanted(i)) {
        if (run.empty()) run.push_back(place(i - 1));
        run.push_back(place(i));
      }
      const bool isLast = i + 1 == positions.size() || positions[i + 1].isLink != positions[i].isLink;
      if (run.empty() || (isWanted(i) && !isLast)) continue;
      DrawLine(run, positions[i].isLink ? kLinkStyle : kCutStyle);
      run.clear();
    }
  }

 private:
  struct Face {
    double depth, light;
    std::vector<PlanePoint> corners;
  };

  // Long triangles in pieces: as a whole they may be nearer at one end and farther at the other than what
  // crosses them.
  static void AddFaces(const Point& a, const Point& b, const Point& c, double light,
                       std::vector<Face>& faces) {
    const double ab = Distance(a, b), bc = Distance(b, c), ca = Distance(c, a);
    if (ab < std::max(bc, ca)) return AddFaces(b, c, a, light, faces);
    if (ab > 12) {
      const Point middle = (a + b) * 0.5;
      AddFaces(a, middle, c, light, faces);
      return AddFaces(middle, b, c, light, faces);
    }
    faces.push_back({(a + b + c).Dot(GetViewDirection()), light, {Project(a), Project(b), Project(c)}});
  }

  std::ostream& svg_;
};

// The largest radius that is left in each slice of the length.
inline std::vector<PlanePoint> GetStockLeft(const cutcheck::Report& report, double from, double to) {
  constexpr int kSlices = 400;
  std::vector<double> radii(kSlices, 0);
  for (const cutcheck::Needle& needle : report.needles) {
    if (std::abs(needle.normal.x) > 0.7) continue;  // on a shoulder
    const Point top = needle.base + needle.normal * needle.GetLeft();
    const int slice = static_cast<int>((top.x - from) / (to - from) * kSlices);
    if (slice >= 0 && slice < kSlices) radii[slice] = std::max(radii[slice], std::hypot(top.y, top.z));
  }
  std::vector<PlanePoint> line{{from, 0}};
  for (int i = 0; i < kSlices; ++i) {
    // Needles spread above edges, and leave slices empty there.
    if (radii[i] == 0 && i > 0) radii[i] = radii[i - 1];
    line.emplace_back(from + (to - from) * i / kSlices, -radii[i]);
    line.emplace_back(from + (to - from) * (i + 1) / kSlices, -radii[i]);
  }
  line.emplace_back(to, 0);
  return line;
}

inline void Draw(std::ostream& svg, const cutcheck::Mesh& part, const cutcheck::Tool& tool,
                 const std::vector<cutcheck::Position>& positions, const cutcheck::Report& report) {
  const auto getRadius = [](const cutcheck::Position& position) {
    return std::hypot(position.tip.y, position.tip.z);
  };
  const auto box = part.GetBoundingBox();
  double radius = std::max(box.max.y, box.max.z), lowest = radius, height = 0;
  for (const cutcheck::Position& position : positions) {
    radius = std::max(radius, getRadius(position));
    lowest = std::min(lowest, getRadius(position));
  }
  for (const cutcheck::Disc& disc : tool) height = std::max(height, disc.high);
  // The shaft's axis lies at y = 0, and in the diagram at the bottom.
  const double margin = 0.05 * box.GetSizeX(), top = 1.2 * radius + margin;
  const double bottom = top + std::max(radius, lowest + height) + margin;
  svg << "<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"1000\" viewBox=\"" << box.min.x - 3 * margin
      << ' ' << -top << ' ' << box.GetSizeX() + 6 * margin << ' ' << top + bottom + margin << "\">\n";
  Picture picture(svg);
  picture.DrawPath(positions, false);
  picture.DrawMesh(part);
  picture.DrawPath(positions, true);

  svg << "<g transform=\"translate(0," << bottom << ")\">\n";
  picture.DrawLine(GetStockLeft(report, box.min.x, box.max.x), "fill=\"orange\"");
  std::vector<PlanePoint> profile{{box.min.x, 0}};
  const auto envelope = meshtools::ComputeRadialEnvelope(part, {1, 0, 0}, {}, 0.01);
  for (const PlanePoint& p : envelope[0].GetPoints()) profile.emplace_back(p.x, -p.y);
  profile.emplace_back(box.max.x, 0);
  picture.DrawLine(profile, "fill=\"lightsteelblue\"");
  picture.ForEachRun(
      positions, [](size_t) { return true; },
      [&](size_t i) { return PlanePoint(positions[i].tip.x, -getRadius(positions[i])); });
  const auto deepest =
      std::min_element(positions.begin(), positions.end(),
                       [&](const auto& a, const auto& b) { return getRadius(a) < getRadius(b); });
  if (deepest != positions.end()) {
    for (const cutcheck::Disc& disc : tool) {
      const double x = deepest->tip.x, low = -getRadius(*deepest) - disc.low,
                   high = low - disc.high + disc.low;
      const char* const colour = disc.part == cutcheck::ToolPart::Cutter  ? "gold"
                                 : disc.part == cutcheck::ToolPart::Shank ? "silver"
                                                                          : "grey";
      picture.DrawLine({{x - disc.lowRadius, low},
                        {x + disc.lowRadius, low},
                        {x + disc.highRadius, high},
                        {x - disc.highRadius, high}},
                       std::string("fill-opacity=\"0.7\" fill=\"") + colour + "\"");
    }
  }
  svg << "</g>\n</svg>\n";
}

}  // namespace drawtoolpath
