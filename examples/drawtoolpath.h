// Draws the path of a mill around a shaft as an SVG picture.
//
// Above, the shaft seen from the front and above, with cuts in red and links in blue. Below, its radius over
// its length: the part, the material left on it, the path and the tool at its deepest place. The shaft turns
// about the x axis.
#pragma once

#include <algorithm>
#include <cmath>
#include <ostream>
#include <sstream>
#include <string>
#include <vector>

#include "cutcheck.h"
#include "meshtools/revolved/computeradialenvelope.h"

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
  const cadcam::kr2dBoundingBox<double>& GetBox() const { return box_; }
  std::string GetText() const { return svg_.str(); }

  void DrawLine(const std::vector<PlanePoint>& points, const std::string& style) {
    svg_ << "<path " << style << " d=\"M";
    PlanePoint last(1e308, 0);
    for (const PlanePoint& p : points) {
      const PlanePoint rounded(std::round(p.x * 20) / 20, std::round(p.y * 20) / 20);
      if (rounded != last) svg_ << rounded.x << ' ' << rounded.y << ' ';
      box_.Extend(rounded);
      last = rounded;
    }
    svg_ << "\"/>\n";
  }

  // The viewer stands at the low end of the x axis: nothing is hidden by what has larger x.
  void DrawMesh(const cutcheck::Mesh& mesh) {
    std::vector<double> shoulders;
    for (const Point& p : mesh.GetPoints()) shoulders.push_back(p.x);
    std::sort(shoulders.begin(), shoulders.end());
    const auto isSame = [](double a, double b) { return b - a < kSameShoulder; };
    shoulders.erase(std::unique(shoulders.begin(), shoulders.end(), isSame), shoulders.end());
    for (size_t k = shoulders.size(); k-- > 0;) {
      if (k + 1 < shoulders.size()) DrawSlice(mesh, shoulders[k], shoulders[k + 1]);
      DrawSlice(mesh, shoulders[k], shoulders[k]);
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
  static constexpr double kSameShoulder = 1e-3;

  struct Face {
    double depth, light;
    std::vector<PlanePoint> corners;
  };

  // What lies between two shoulders, or in one. Faces that look away are left out; the farthest come first.
  void DrawSlice(const cutcheck::Mesh& mesh, double from, double to) {
    std::vector<Face> faces;
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      std::vector<Point> corners{mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                                 mesh.GetTrianglePoint(i, 2)};
      const Point normal = cadcam::GetFaceNormal(corners[0], corners[1], corners[2]).Normalized();
      const auto [low, high] = std::minmax({corners[0].x, corners[1].x, corners[2].x});
      const bool isShoulder = high - low < kSameShoulder;
      if (normal.Dot(GetViewDirection()) <= 0 || isShoulder != (from == to) || low > to + kSameShoulder ||
          high < from - kSameShoulder)
        continue;
      if (!isShoulder) corners = CutBeyond(CutBeyond(corners, from, 1), to, -1);
      if (corners.size() < 3) continue;
      Face& face = faces.emplace_back(Face{0, normal.Dot(Point(-0.3, -0.5, 0.81)), {}});
      for (const Point& p : corners) {
        face.depth += p.Dot(GetViewDirection()) / corners.size();
        face.corners.push_back(Project(p));
      }
    }
    std::stable_sort(faces.begin(), faces.end(),
                     [](const Face& a, const Face& b) { return a.depth < b.depth; });
    for (const Face& face : faces) {
      const std::string grey = std::to_string(static_cast<int>(150 + 80 * face.light));
      const std::string colour = "rgb(" + grey + "," + grey + "," + grey + ")";
      DrawLine(face.corners, "fill=\"" + colour + "\" stroke=\"" + colour + "\" stroke-width=\"0.1\"");
    }
  }

  // The part of a polygon above x, or below it where the side is -1.
  static std::vector<Point> CutBeyond(const std::vector<Point>& corners, double x, int side) {
    std::vector<Point> kept;
    for (size_t i = 0; i < corners.size(); ++i) {
      const Point &a = corners[i], &b = corners[(i + 1) % corners.size()];
      const double from = side * (a.x - x), to = side * (b.x - x);
      if (from >= 0) kept.push_back(a);
      if (from * to < 0) kept.push_back(a + (b - a) * (from / (from - to)));
    }
    return kept;
  }

  std::ostringstream svg_;
  cadcam::kr2dBoundingBox<double> box_;  // of all that was drawn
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
  Picture view, diagram;
  view.DrawPath(positions, false);
  view.DrawMesh(part);
  view.DrawPath(positions, true);

  const auto box = part.GetBoundingBox();
  diagram.DrawLine(GetStockLeft(report, box.min.x, box.max.x), "fill=\"orange\"");
  std::vector<PlanePoint> profile{{box.min.x, 0}};
  const auto envelope = meshtools::ComputeRadialEnvelope(part, {1, 0, 0}, {}, 0.01);
  for (const PlanePoint& p : envelope[0].GetPoints()) profile.emplace_back(p.x, -p.y);
  profile.emplace_back(box.max.x, 0);
  diagram.DrawLine(profile, "fill=\"lightsteelblue\"");
  diagram.ForEachRun(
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
      diagram.DrawLine({{x - disc.lowRadius, low},
                        {x + disc.lowRadius, low},
                        {x + disc.highRadius, high},
                        {x - disc.highRadius, high}},
                       std::string("fill-opacity=\"0.7\" fill=\"") + colour + "\"");
    }
  }

  const auto &above = view.GetBox(), &below = diagram.GetBox();
  const double margin = 0.05 * box.GetSizeX(), left = std::min(above.min.x, below.min.x) - margin;
  svg << "<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"1000\" viewBox=\"" << left << ' '
      << above.min.y - margin << ' ' << std::max(above.max.x, below.max.x) + margin - left << ' '
      << above.GetSizeY() + below.GetSizeY() + 3 * margin << "\">\n"
      << view.GetText() << "<g transform=\"translate(0," << above.max.y + margin - below.min.y << ")\">\n"
      << diagram.GetText() << "</g>\n</svg>\n";
}

}  // namespace drawtoolpath
