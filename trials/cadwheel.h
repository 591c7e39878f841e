// Wheels as CAD systems hand them in: coarse facets, faces one by one, fillets apart, triangles that repeat
// or have no area, and a hub in one mesh with its disc, its back and its bore. Closed ones have a shroud.
#pragma once

#include <algorithm>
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

  // The fillets at the shroud have this radius, 0 without a shroud. Blades with tip faces are in faces, too.
  CadWheel(uint64_t seed, double shroudFillet, bool hasTipFaces = false)
      : shroudFillet_(shroudFillet),
        hasTipFaces_(hasTipFaces),
        dice_(seed + 0x20000000),
        hasNamedFillets_(dice_.Is(0.5)),
        isInFaces_(dice_.Is(0.5) || hasTipFaces),
        hasRepeats_(dice_.Is(0.4)),
        isSolid_(dice_.Is(0.5)),
        step_(dice_.Pick(1, 8)) {}

  struct Blade {
    meshtools::krMeshes flanks, fillets;
  };
  Blade MakeBlade(const Wheel& wheel, int number) {
    const int foot = wheel.fillet > 0 ? Wheel::kArc + 1 : 0;
    const int end = static_cast<int>(MakeColumn(wheel, number, 0, shroudFillet_).size()) - 1;
    const int top = end - (shroudFillet_ > 0 ? Wheel::kArc : 0);
    Triangles flanks, fillets;
    Blade blade;
    const auto close = [&] {
      if (!flanks.empty()) blade.flanks.push_back(MakeMesh(std::exchange(flanks, {})));
      if (!fillets.empty()) blade.fillets.push_back(MakeMesh(std::exchange(fillets, {})));
    };
    for (size_t i = 1; i < kCorners.size(); ++i) {
      AddFace(wheel, number, {kCorners[i - 1], kCorners[i]}, {foot, top}, flanks);
      if (isInFaces_) close();
      for (const auto& rows : {std::array{0, foot}, {top, end}})
        AddFace(wheel, number, {kCorners[i - 1], kCorners[i]}, rows, hasNamedFillets_ ? fillets : flanks);
      if (isInFaces_) close();
    }
    close();
    if (hasTipFaces_) blade.flanks.push_back(MakeTipFace(wheel, number));
    return blade;
  }

  // From the hub to the tip. At a shroud the last kArc rows are those of the fillet.
  static std::vector<Point> MakeColumn(const Wheel& wheel, int blade, int place, double shroudFillet) {
    std::vector<Point> column = wheel.MakeColumn(blade, place);
    if (shroudFillet <= 0) return column;
    double low = 0.3, high = 1.5;
    while (high - low > 1e-10) {
      const double middle = (low + high) / 2;
      const Point center = wheel.GetPlace(blade, place, middle, shroudFillet);
      (GetWayFromShroud(center).first > shroudFillet ? low : high) = middle;
    }
    const Point end = wheel.GetPlace(blade, place, low),
                center = wheel.GetPlace(blade, place, low, shroudFillet);
    // The flank ends where the fillet begins.
    const size_t first = wheel.fillet > 0 ? Wheel::kArc + 1 : 0;
    const Point foot = column[first], way = column.back() - foot;
    const double share = (end - foot).Dot(way) / way.SquaredLength();
    std::vector<Point> flank(column.begin() + static_cast<std::ptrdiff_t>(first), column.end());
    for (size_t i = 0; i < flank.size(); ++i) {
      const double at = share * static_cast<double>(i);
      const size_t k = std::min(static_cast<size_t>(at), flank.size() - 2);
      column[first + i] = flank[k] + (flank[k + 1] - flank[k]) * (at - static_cast<double>(k));
    }
    column.back() = end;
    const Point down = GetWayFromShroud(center).second, aside = (center - end).Normalized();
    const double angle = std::acos(down.Dot(aside));
    for (int i = 1; i <= Wheel::kArc; ++i) {
      const double a = angle * i / Wheel::kArc;
      column.push_back(CutOffBeyondShroud(
          center - (down * std::sin(a) + aside * std::sin(angle - a)) * (shroudFillet / std::sin(angle)),
          end));
    }
    return column;
  }

  static meshtools::krMeshPointer MakeShroud() {
    constexpr double kThickness = 4;
    std::vector<Wheel::PlanePoint> outline, outside;
    for (double degrees = 0; degrees <= 90; degrees += 1.5) {
      const Wheel::PlanePoint along =
          (Wheel::GetTip(degrees + 0.01) - Wheel::GetTip(degrees - 0.01)).Normalized();
      outline.push_back(Wheel::GetTip(degrees));
      outside.push_back(outline.back() + Wheel::PlanePoint(along.y, -along.x) * kThickness);
    }
    outline.insert(outline.end(), outside.rbegin(), outside.rend());
    outline.push_back(outline.front());
    return Revolve(std::move(outline));
  }

  meshtools::krMeshPointer MakeHub() {
    std::vector<Wheel::PlanePoint> outline = Wheel().MakeProfile(Wheel::GetHub, 0, 90);
    if (isSolid_) {
      // Before blades that air passes along the axis a wider disc would be a collar, which keeps mills off.
      const double disc = dice_.Get(0, Wheel::isAxial ? 0 : 20), back = -dice_.Get(2, 15),
                   nose = dice_.Get(0, 40), bore = 10;
      const double rim = outline.front().x + disc, end = outline.back().y + nose;
      outline.insert(outline.begin(), {{bore, back}, {rim, back}, {rim, 0}});
      outline.insert(outline.end(), {{outline.back().x, end}, {bore, end}, {bore, back}});
    }
    return Revolve(std::move(outline));
  }

 private:
  using Triangles = std::vector<std::array<Point, 3>>;
  // Where the blades' four faces meet.
  static constexpr std::array kCorners{0, Wheel::kAlong, Wheel::kAlong + Wheel::kRound,
                                       2 * Wheel::kAlong + Wheel::kRound, Wheel::kPlaces};

  static meshtools::krMeshPointer Revolve(std::vector<Wheel::PlanePoint> outline) {
    return meshtools::RevolveProfileAroundAxis(cadcam::kr2dPolyLine<double>(std::move(outline)), {0, 0, 1},
                                               {0, 0, 0}, 0.01, measures::krUnitsFactory::Metric, true);
  }

  // How far a point lies below the shroud, and the direction away from it.
  static std::pair<double, Point> GetWayFromShroud(const Point& point) {
    const Wheel::PlanePoint p(std::hypot(point.x, point.y), point.z);
    double nearest = 45;
    for (double step = 22.5; step > 1e-9; step /= 2) {
      for (const double degrees : {nearest + step, nearest - step}) {
        if ((Wheel::GetTip(degrees) - p).SquaredLength() < (Wheel::GetTip(nearest) - p).SquaredLength())
          nearest = degrees;
      }
    }
    const Wheel::PlanePoint along =
        (Wheel::GetTip(nearest + 0.01) - Wheel::GetTip(nearest - 0.01)).Normalized();
    const Point down(-along.y * point.x / p.x, -along.y * point.y / p.x, along.x);
    return {(p - Wheel::GetTip(nearest)).Dot(Wheel::PlanePoint(-along.y, along.x)), down};
  }

  // Fillets end flush with the shroud, at the wheel's rim and at its eye. Blades may reach a little farther.
  static Point CutOffBeyondShroud(const Point& point, const Point& flankEnd) {
    const Wheel::PlanePoint flank(std::hypot(flankEnd.x, flankEnd.y), flankEnd.z);
    Wheel::PlanePoint p(std::hypot(point.x, point.y), point.z);
    for (const auto& [last, before] : {std::pair(0.0, 0.01), {90.0, 89.99}}) {
      const Wheel::PlanePoint rim = Wheel::GetTip(last), out = (rim - Wheel::GetTip(before)).Normalized();
      p -= out * std::max(0.0, (p - rim).Dot(out) - std::max(0.0, (flank - rim).Dot(out)));
    }
    const double scale = p.x / std::hypot(point.x, point.y);
    return {point.x * scale, point.y * scale, p.y};
  }

  // Of the blade's columns and rows, the first and the last ones and some between.
  void AddFace(const Wheel& wheel, int blade, std::array<int, 2> places, std::array<int, 2> rows,
               Triangles& triangles) {
    std::vector<Point> before;
    for (int place = places[0];; place = std::min(place + step_, places[1])) {
      const std::vector<Point> column = MakeColumn(wheel, blade, place % Wheel::kPlaces, shroudFillet_);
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

  // Between the upper ends of the four faces. It begins in the middle of the trailing edge and follows both
  // flanks.
  meshtools::krMeshPointer MakeTipFace(const Wheel& wheel, int blade) {
    std::vector<std::pair<int, Point>> ends;  // how many places from there they are
    for (size_t i = 1; i < kCorners.size(); ++i) {
      for (int place = kCorners[i - 1]; place < kCorners[i]; place += step_)
        ends.emplace_back((place + Wheel::kRound / 2) % Wheel::kPlaces,
                          MakeColumn(wheel, blade, place, shroudFillet_).back());
    }
    std::ranges::sort(ends, {}, &std::pair<int, Point>::first);
    Triangles triangles;
    for (size_t one = 0, other = ends.size() - 1; one + 1 < other;) {
      const bool isOne = ends[one + 1].first < Wheel::kPlaces - ends[other - 1].first;
      const Point& next = ends[isOne ? one + 1 : other - 1].second;
      triangles.push_back({ends[one].second, next, ends[other].second});
      isOne ? ++one : --other;
    }
    return MakeMesh(triangles);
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

  double shroudFillet_;
  bool hasTipFaces_;
  Dice dice_;
  bool hasNamedFillets_, isInFaces_, hasRepeats_, isSolid_;
  int step_;  // how coarse the facets are
};

}  // namespace trials
