// A hub as real wheels have it: it goes on behind the blades and in front of them, and has rims, steps or
// bosses there that stand out by a millimetre or so. Or it ends below the blades' trailing edges.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "cadcam/mesh/krtrianglecollector.h"
#include "meshtools/krmeshes.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "trials/dice.h"

namespace trials {

// Models a hub's surface as heights over a plain profile. The constructor tabulates the length
// along that profile, chooses where the hub begins and ends on it, and adds details behind and in
// front of the blades. A place is then given by its way along the profile and its angle round the
// z axis. MakeMesh and IsInside both take the height there from GetHeight, so mesh and test agree
// on the outer surface. The table has to be filled first, since the ends and the details are
// derived from it.
class RealHub {
 public:
  using Wheel = RotConfSpace::test::Wheel;
  using Point = Wheel::Point;
  using PlanePoint = Wheel::PlanePoint;

  // Without a bore it is closed in front.
  RealHub(Dice dice, const Wheel& wheel, bool hasBore) {
    // Entry i is the length from 0 to i tenths of a degree, 901 entries up to 90 degrees, so
    // wheel.from and wheel.to must lie in that range.
    ways_.push_back(0);
    for (int i = 1; i <= 90 * kFineness; ++i)
      ways_.push_back(ways_.back() + (GetHub(i) - GetHub(i - 1)).Length());
    const auto getWay = [&](double degrees) { return ways_[std::lround(degrees * kFineness)]; };
    const double trailingEdge = getWay(wheel.from), leadingEdge = getWay(wheel.to);
    const double foot = 1 + wheel.thickness / 2 + wheel.fillet;
    // Both are drawn though a hub uses only one, so later draws don't depend on isShort.
    const double behind = dice.Get(2, 15), below = dice.Get(0.7, 3.5);
    // Blades with fillets stand on the hub all along.
    const bool isShort = dice.Is(0.5) && wheel.fillet == 0;
    if (isShort) told_ = ", ends below the trailing edges";
    begin_ = isShort ? getWay(wheel.from + below) : -behind;
    end_ = ways_.back() + dice.Get(5, 25);
    // On a short hub begin_ lies past the trailing edge, so the range is negative and nothing is
    // added.
    AddDetails(dice, begin_, trailingEdge - foot, begin_ - kBeyond, "behind");
    AddDetails(dice, leadingEdge + foot, end_, end_ + kBeyond, "in front");
    isSolid_ = dice.Is(0.5);
    back_ = GetProfile(begin_).y - dice.Get(4, 15);
    bore_ = hasBore ? dice.Get(5, 12) : 0;
  }

  // How far it reaches.
  double GetRadius() const { return GetProfile(begin_).x + kHighest; }
  double GetTop() const { return GetProfile(end_).y; }
  double GetFoot() const { return std::min(0.0, GetProfile(begin_).y); }

  // What stands behind the blades, and in front of them.
  const std::string& GetDetails() const { return told_; }

  // Whether a place lies in the hub, or lower than that above it.
  bool IsInside(const Point& p, double height) const {
    if (p.z > GetTop() + height) return false;
    const double above = Wheel::GetWayFromHub(p).first - height;
    // A single detail rises no higher than kHighest, so farther off the plain hub decides.
    if (std::abs(above) > kHighest) return above < 0;
    const PlanePoint place(std::hypot(p.x, p.y), p.z);
    double way = (begin_ + end_) / 2;
    // Looks for the nearest place of the profile with steps halved down to 0.01. Both candidates
    // are computed before either is tried, so a round moves by one step at most.
    for (double step = way - begin_; step > 0.01; step /= 2) {
      for (const double other : {way + step, way - step}) {
        if ((GetProfile(other) - place).SquaredLength() < (GetProfile(way) - place).SquaredLength())
          way = other;
      }
    }
    return above < GetHeight(way, std::atan2(p.y, p.x));
  }

  meshtools::krMeshPointer MakeMesh() const {
    constexpr int kRows = 120, kAround = 450;  // its chords lie within the finest cut tolerance
    std::vector<double> ways, angles;
    for (int i = 0; i <= kRows; ++i) ways.push_back(begin_ + (end_ - begin_) * i / kRows);
    for (int i = 0; i < kAround; ++i) angles.push_back(2 * std::numbers::pi * i / kAround);
    // Rows and columns at the foot and top of each slope keep edges that the even grid would cut
    // across. A step's far end lies beyond the hub and is dropped.
    for (const Detail& one : details_) {
      for (const double way : {one.first, one.first + one.slope, one.last - one.slope, one.last}) {
        if (way > begin_ && way < end_) ways.push_back(way);
      }
      for (const double aside : {0.0, one.slope, one.width - one.slope, one.width}) {
        if (one.width > 0) angles.push_back(one.from + aside / one.radius);
      }
    }
    std::ranges::sort(ways);
    std::ranges::sort(angles);

    std::vector<std::vector<Point>> rows;
    for (const double way : ways) {
      const PlanePoint p = GetProfile(way), along = GetProfile(way + 0.01) - GetProfile(way - 0.01);
      // A quarter turn of the direction along the profile: (-1, 1) gives (1, 1), away from the
      // axis and up.
      const PlanePoint up = PlanePoint(along.y, -along.x).Normalized();
      rows.emplace_back();
      for (const double angle : angles) rows.back().push_back(Turn(p + up * GetHeight(way, angle), angle));
    }
    const auto addRow = [&](const PlanePoint& p) {
      rows.emplace_back();
      for (const double angle : angles) rows.back().push_back(Turn(p, angle));
    };
    addRow({bore_, GetTop()});
    // Goes on along the bore, across the back and up to the first row again, which closes the
    // ring; otherwise the mesh stays an open shell.
    if (isSolid_) {
      addRow({bore_, back_});
      addRow({GetProfile(begin_).x, back_});
      rows.push_back(std::vector(rows.front()));
    }
    cadcam::krTriangleCollector<double> triangles(1e-9);
    for (size_t i = 1; i < rows.size(); ++i) {
      for (size_t j = 0; j < angles.size(); ++j) {
        const size_t next = (j + 1) % angles.size();
        triangles.AddTriangle(rows[i - 1][j], rows[i - 1][next], rows[i][next]);
        triangles.AddTriangle(rows[i - 1][j], rows[i][next], rows[i][j]);
      }
    }
    auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
    mesh->Assign(triangles);
    return mesh;
  }

 private:
  static constexpr int kFineness = 10;  // places in a degree
  static constexpr double kHighest = 1.4, kBeyond = 100;

  // Along the profile, from its trailing end on, and round the axis.
  struct Detail {
    double first, last, height, slope;
    double from = 0, width = 0, radius = 1;  // no width: all around; the angle, and the radius there
  };

  static PlanePoint GetHub(int i) { return Wheel::GetHub(static_cast<double>(i) / kFineness); }
  static Point Turn(const PlanePoint& p, double angle) {
    return {p.x * std::cos(angle), p.x * std::sin(angle), p.y};
  }

  // A rim, a step from there to the hub's end, or bosses.
  void AddDetails(Dice& dice, double first, double last, double beyond, const char* where) {
    const double length = dice.Get(1, 4), height = dice.Get(0.2, kHighest);
    const double place = dice.Get(first, last - length);
    // At most 0.4 of the length on each side, so a fifth or more stays flat: length 2 and height
    // 1.2 give slopes of 0.8 and a top of 0.4.
    const double slope = dice.Is(0.5) ? 0.02 : std::min(height, 0.4 * length);
    const int kind = dice.Pick(0, 3), count = dice.Pick(1, 6);
    const double width = dice.Get(3, 8), turn = dice.Get(0, 1);
    const bool isRaised = dice.Is(0.6);
    // Stands after the draws, so their number is the same with or without a detail.
    if (last - first < length || kind == 0) return;
    const char* const name = kind == 1 ? "rim" : kind == 3 ? "bosses" : isRaised ? "step up" : "step down";
    told_ += std::string(", ") + name + " of " + std::to_string(height).substr(0, 4) + ' ' + where;
    if (kind == 1) details_.push_back({place, place + length, height, slope});
    // One end lies kBeyond past the hub's, so the step keeps its full height up to there.
    if (kind == 2)
      details_.push_back(
          {std::min(place, beyond), std::max(place, beyond), isRaised ? height : -height, slope});
    for (int i = 0; i < count && kind == 3; ++i) {
      // One of count + 1 places stays empty: three bosses with turn 0.5 start at 45, 135 and 225
      // degrees.
      const double angle = 2 * std::numbers::pi * (i + turn) / (count + 1);
      details_.push_back({place, place + length, height, slope, angle, width, GetProfile(place).x});
    }
  }

  PlanePoint GetProfile(double way) const {
    // Beyond either end the profile goes on straight; here the negative way leads backwards.
    if (way <= 0) return GetHub(0) + (GetHub(1) - GetHub(0)).Normalized() * way;
    const int end = static_cast<int>(ways_.size()) - 1;
    if (way >= ways_.back())
      return GetHub(end) + (GetHub(end) - GetHub(end - 1)).Normalized() * (way - ways_.back());
    // The returns above keep the result off both ends of the table, so next[-1] and next[0] exist.
    // Halfway between entries 123 and 124 the angle is 12.35 degrees.
    const auto next = std::ranges::upper_bound(ways_, way);
    const double share = (way - next[-1]) / (next[0] - next[-1]);
    return Wheel::GetHub((static_cast<double>(next - ways_.begin()) - 1 + share) / kFineness);
  }

  double GetHeight(double way, double angle) const {
    double height = 0;
    for (const Detail& one : details_) {
      // The distance to the nearest edge, negative outside. With height 1 and slope 0.5, a place
      // 0.25 inside gets 0.5.
      double inside = std::min(way - one.first, one.last - way);
      if (one.width > 0) {
        const double aside =
            std::remainder(angle - one.from - one.width / one.radius / 2, 2 * std::numbers::pi);
        inside = std::min(inside, one.width / 2 - std::abs(aside) * one.radius);
      }
      height += one.height * std::clamp(inside / one.slope, 0.0, 1.0);
    }
    return height;
  }

  std::vector<double> ways_;  // to each place of the profile
  double begin_ = 0, end_ = 0, back_ = 0, bore_ = 0;
  bool isSolid_ = false;
  std::vector<Detail> details_;
  std::string told_;
};

}  // namespace trials
