// Wheels as CAD systems hand them in: coarse facets, faces one by one, fillets apart, triangles that repeat
// or have no area, and a hub in one mesh with its disc, its back and its bore.
#pragma once

#include <array>
#include <map>
#include <utility>
#include <vector>

#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "trials/dice.h"

namespace trials {

class CadWheel {
 public:
  using Wheel = RotConfSpace::test::Wheel;
  using Point = Wheel::Point;
  using Mesh = cadcam::krTMesh<double>;

  explicit CadWheel(uint64_t seed)
      : dice_(seed + 0x20000000),
        hasNamedFillets_(dice_.Is(0.5)),
        isInFaces_(dice_.Is(0.5)),
        hasRepeats_(dice_.Is(0.4)),
        isSolid_(dice_.Is(0.5)),
        step_(dice_.Pick(1, 8)) {}

  struct Blade {
    meshtools::krMeshes flanks, fillets;
  };
  Blade MakeBlade(const Wheel& wheel, int number) {
    constexpr std::array kCorners{0, Wheel::kAlong, Wheel::kAlong + Wheel::kRound,
                                  2 * Wheel::kAlong + Wheel::kRound, Wheel::kPlaces};
    const int foot = wheel.fillet > 0 ? Wheel::kArc + 1 : 0;
    const int top = static_cast<int>(wheel.MakeColumn(number, 0).size()) - 1;
    Triangles flanks, fillets;
    Blade blade;
    const auto close = [&] {
      if (!flanks.empty()) blade.flanks.push_back(MakeMesh(std::exchange(flanks, {})));
      if (!fillets.empty()) blade.fillets.push_back(MakeMesh(std::exchange(fillets, {})));
    };
    for (size_t i = 1; i < kCorners.size(); ++i) {
      AddFace(wheel, number, {kCorners[i - 1], kCorners[i]}, {foot, top}, flanks);
      if (isInFaces_) close();
      AddFace(wheel, number, {kCorners[i - 1], kCorners[i]}, {0, foot}, hasNamedFillets_ ? fillets : flanks);
      if (isInFaces_) close();
    }
    close();
    return blade;
  }

  meshtools::krMeshPointer MakeHub() {
    std::vector<Wheel::PlanePoint> outline = Wheel().MakeProfile(Wheel::GetHub, 0, 90);
    if (isSolid_) {
      const double disc = dice_.Get(0, 20), back = -dice_.Get(2, 15), nose = dice_.Get(0, 40), bore = 10;
      const double rim = outline.front().x + disc, end = outline.back().y + nose;
      outline.insert(outline.begin(), {{bore, back}, {rim, back}, {rim, 0}});
      outline.insert(outline.end(), {{outline.back().x, end}, {bore, end}, {bore, back}});
    }
    return meshtools::RevolveProfileAroundAxis(cadcam::kr2dPolyLine<double>(std::move(outline)), {0, 0, 1},
                                               {0, 0, 0}, 0.01, measures::krUnitsFactory::Metric, true);
  }

 private:
  using Triangles = std::vector<std::array<Point, 3>>;

  // Of the blade's columns and rows, the first and the last ones and some between.
  void AddFace(const Wheel& wheel, int blade, std::array<int, 2> places, std::array<int, 2> rows,
               Triangles& triangles) {
    std::vector<Point> before;
    for (int place = places[0];; place = std::min(place + step_, places[1])) {
      const std::vector<Point> column = wheel.MakeColumn(blade, place % Wheel::kPlaces);
      std::vector<Point> points;
      for (int row = rows[0]; row < rows[1]; row += step_) points.push_back(column[row]);
      points.push_back(column[rows[1]]);
      for (size_t i = 1; i < points.size() && !before.empty(); ++i) {
        triangles.push_back({before[i - 1], points[i - 1], points[i]});
        triangles.push_back({before[i - 1], points[i], before[i]});
      }
      before = points;
      if (place == places[1]) return;
    }
  }

  meshtools::krMeshPointer MakeMesh(const Triangles& triangles) {
    Mesh::Points points;
    Mesh::Triangles numbered;
    std::map<std::array<double, 3>, uint32_t> numbers;
    const auto add = [&](const Point& a, const Point& b, const Point& c) {
      std::array<uint32_t, 3> corners{};
      for (size_t i = 0; i < 3; ++i) {
        const Point& p = *std::array{&a, &b, &c}[i];
        const auto [found, isNew] =
            numbers.try_emplace({p.x, p.y, p.z}, static_cast<uint32_t>(points.size()));
        if (isNew) points.push_back(p);
        corners[i] = found->second;
      }
      numbered.emplace_back(corners[0], corners[1], corners[2], cadcam::GetFaceNormal(a, b, c));
    };
    for (const auto& [a, b, c] : triangles) {
      add(a, b, c);
      if (hasRepeats_ && dice_.Is(0.05)) add(a, b, c);
      if (hasRepeats_ && dice_.Is(0.05)) add(a, (a + b) / 2, b);
    }
    return misc::MakeAutoPointer<Mesh>(std::move(points), std::move(numbered),
                                       measures::krUnitsFactory::Metric);
  }

  Dice dice_;
  bool hasNamedFillets_, isInFaces_, hasRepeats_, isSolid_;
  int step_;  // how coarse the facets are
};

}  // namespace trials
