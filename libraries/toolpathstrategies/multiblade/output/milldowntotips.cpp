#include "toolpathstrategies/multiblade/output/milldowntotips.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>

#include "cadcam/measure/krarcchords.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

namespace {

using Point = krContour::Point;  // radius and height
using Contour = misc::krAutoPointer<CContour>;
using Space = cadcam::krTCylCoordSpace<double>;

// Where the tool goes round: its tip, and the direction from there to its holder.
struct Place {
  Point tip, axis;
};

// What is left of the bar, in a plane through the part's axis.
class Section {
 public:
  Section(const krTurnedBlank& blank, const krToolOutline& tool)
      : tool_(tool), widestRadius_(tool.GetWidestRadius(tool.GetFluteLength())) {
    constexpr double kMostCells = 2000;  // side by side
    for (const Point& p : blank.outline.GetPoints()) box_.Extend(p);
    cell_ = std::max(kCell * tool.GetToolRadius(), GetSize() / kMostCells);
    columns_ = 1 + static_cast<int>(box_.GetSizeX() / cell_);
    rows_ = 1 + static_cast<int>(box_.GetSizeY() / cell_);
    cells_.resize(static_cast<size_t>(columns_) * rows_);
    misc::krParallelFor({}, 0, columns_, [&](int i) {
      for (int j = 0; j < rows_; ++j) GetCell(i, j) = blank.IsInside(GetMiddle(i, j)) ? Stays : Gone;
    });
  }

  // Of what is left, all that lies so high above the profile is to go.
  void MarkAbove(const krContour& profile, double lowest) {
    misc::krParallelFor({}, 0, columns_, [&](int i) {
      for (int j = 0; j < rows_; ++j) {
        char& cell = GetCell(i, j);
        if (cell != Gone) cell = GetHeightAboveTips(profile, GetMiddle(i, j)) > lowest ? Goes : Stays;
      }
    });
  }

  double GetSize() const { return box_.GetDiagonalLength(); }
  double GetCellSize() const { return cell_; }

  bool IsStanding(const Point& p) const {
    const Point way = (p - box_.min) / cell_;
    const int i = static_cast<int>(std::floor(way.x)), j = static_cast<int>(std::floor(way.y));
    return i >= 0 && i < columns_ && j >= 0 && j < rows_ && cells_[GetIndex(i, j)] == Goes;
  }
  // Whether the flutes would take anything.
  bool IsMet(const Place& place) {
    return Visit(place, [](char&) { return true; });
  }
  void Cut(const Place& place) {
    Visit(place, [](char& cell) {
      cell = Gone;
      return false;
    });
  }

 private:
  static constexpr double kCell = 0.125;  // of the tool's radius
  enum Cell : char { Gone, Stays, Goes };

  size_t GetIndex(int column, int row) const { return static_cast<size_t>(column) * rows_ + row; }
  char& GetCell(int column, int row) { return cells_[GetIndex(column, row)]; }
  Point GetMiddle(int column, int row) const {
    return box_.min + Point((column + 0.5) * cell_, (row + 0.5) * cell_);
  }

  // Of what stands in the flutes, until it is enough.
  template <class Look>
  bool Visit(const Place& place, const Look& isEnough) {
    const Point side(place.axis.y, -place.axis.x), end = place.tip + place.axis * tool_.GetFluteLength();
    const auto getRange = [&](double a, double b, double low, int count) {
      return std::pair(std::max(0, static_cast<int>((std::min(a, b) - widestRadius_ - low) / cell_)),
                       std::min(count, 1 + static_cast<int>((std::max(a, b) + widestRadius_ - low) / cell_)));
    };
    const auto [left, right] = getRange(place.tip.x, end.x, box_.min.x, columns_);
    const auto [low, high] = getRange(place.tip.y, end.y, box_.min.y, rows_);
    for (int i = left; i < right; ++i) {
      for (int j = low; j < high; ++j) {
        if (GetCell(i, j) != Goes) continue;
        const Point way = GetMiddle(i, j) - place.tip;
        const double height = way.Dot(place.axis);
        if (height <= tool_.GetFluteLength() && std::abs(way.Dot(side)) <= tool_.GetRadius(height) &&
            isEnough(GetCell(i, j)))
          return true;
      }
    }
    return false;
  }

  const krToolOutline& tool_;
  const double widestRadius_;
  double cell_ = 0;
  cadcam::kr2dBoundingBox<double> box_;
  int columns_ = 0, rows_ = 0;
  std::vector<char> cells_;
};

constexpr double kSteepest = 0.7;  // half a right angle

// Tools come to the wheel from there, if they come along its axis: 1 from above, -1 from below.
double GetFacing(const krContour& tips) {
  return tips.GetElements().back().x < tips.GetElements().front().x ? 1 : -1;
}

// From an end of the tips straight out to the height of the face, or to the bar's outside below it.
double GetWayOut(const krContour& face, const Point& end, const Point& out) {
  const krContourElement &first = face.GetElements().front(), &last = face.GetElements().back();
  if (out.x > kSteepest) return (std::max(first.x, last.x) - end.x) / out.x;
  const double up = first.GetUnitNormal().y, rise = out.y * up;
  return rise > 0 ? (first.y - end.y) * up / std::max(rise, kSteepest) : 0;
}

// Goes round the part on one layer after the other.
class Rounds {
 public:
  Rounds(Section& section, const Space& space, const krContour& tips, const krToolOutline& tool,
         const krRoundsOptions& options, const std::function<bool(const CContour&)>& isFree)
      : space_(space), tips_(tips), tool_(tool), options_(options), isFree_(isFree), section_(section) {
    section_.MarkAbove(tips, options.lowest);
  }

  std::vector<Contour> Make() {
    std::vector<Contour> rounds;
    // So thin a tool would take days for a bar.
    if (section_.GetCellSize() > 0.5 * tool_.GetToolRadius()) return rounds;
    const double height = FindTop() - options_.lowest;
    if (height <= options_.leftToChannels) return rounds;
    const double layers = std::ceil(height / options_.depth);
    for (double i = layers - 1; i >= 0; --i) AddLayer(options_.lowest + i * options_.depth, rounds);
    return rounds;
  }

 private:
  // Turns go on where the last one has ended.
  struct Round {
    Contour contour = misc::MakeAutoPointer<CContour>();
    double angle = 0;
  };

  // How high the bar stands above the tips, along the tool's axis.
  double FindTop() const {
    const double radius = tool_.GetToolRadius(), step = section_.GetCellSize();
    const double end = tips_.GetLength() + options_.beyondLeadingEdge + radius;
    double top = 0;
    for (double t = -options_.beyondTrailingEdge - radius; t <= end; t += radius / 2) {
      const krContourElement element = tips_.FindT(t);
      for (double height = section_.GetSize(); height > top; height -= step) {
        if (section_.IsStanding(element.GetPoint() + element.GetUnitNormal() * height)) top = height;
      }
    }
    return top;
  }

  void AddLayer(double height, std::vector<Contour>& rounds) {
    std::optional<Place> last;
    std::optional<Round> round;  // on which the tool is down
    const double begin = -options_.beyondTrailingEdge, end = tips_.GetLength() + options_.beyondLeadingEdge;
    const int steps = static_cast<int>(std::ceil((end - begin) / (section_.GetCellSize() / 2)));
    for (int i = 0; i <= steps; ++i) {
      const Place place = Stand(std::lerp(begin, end, static_cast<double>(i) / std::max(steps, 1)), height);
      // Later tools count on all being gone round the last place.
      if (last && i < steps && GetDistance(*last, place) < options_.stepover) continue;
      if (place.tip.x <= 0 || !section_.IsMet(place) || !IsFree(place)) {
        round.reset();
        continue;
      }
      if (round) {
        Turn(*last, place, kWayOn, *round);
      } else {
        round = ComeDown(place);
        rounds.push_back(round->contour);
      }
      Turn(place, place, kTurn, *round);
      section_.Cut(place);
      last = place;
    }
  }

  bool IsFree(const Place& place) const {
    Round round;
    AddPoint(place, round);
    Turn(place, place, kTurn, round);
    return isFree_(*round.contour);
  }

  // Upright, as far as the limits let it, and nowhere lower above the tips.
  Place Stand(double t, double height) const {
    const krContourElement element = tips_.FindT(t);
    const Point normal = element.GetUnitNormal();
    const double tilt = std::atan2(std::abs(normal.x), normal.y);
    const double limited = std::clamp(tilt, options_.leastTilt, options_.greatestTilt);
    Place place{element.GetPoint() + normal * height, normal};
    if (limited != tilt) place.axis = {std::copysign(std::sin(limited), normal.x), std::cos(limited)};
    const double corner = tool_.GetCornerRadius(), foot = tool_.GetToolRadius() - corner;
    const Point side(place.axis.y, -place.axis.x), middle = place.tip + place.axis * corner;
    double lowest = height;
    for (const double way : {-foot, foot})
      lowest = std::min(lowest, GetHeightAboveTips(tips_, middle + side * way) - corner);
    place.tip += normal * (height - lowest);
    return place;
  }

  // At the lower end of what is cut there or at its upper one.
  double GetDistance(const Place& a, const Place& b) const {
    const Point way = b.tip - a.tip;
    return std::max(way.Length(), (way + (b.axis - a.axis) * options_.depth).Length());
  }

  // Where the tool would drill into the bar, it sinks in on turns of their own: small circles take several.
  Round ComeDown(const Place& place) const {
    const Place above{place.tip + place.axis * options_.depth, place.axis};
    const bool isInStock = section_.IsStanding((place.tip + above.tip) / 2);
    Round round;
    AddPoint(isInStock ? above : place, round);
    if (isInStock) {
      constexpr double kSteepestWay = 0.1;  // what mills stand that don't cut in the middle
      const double way = kTurn * std::max(place.tip.x, tool_.GetToolRadius() / 4);
      Turn(above, place, kTurn * std::ceil(options_.depth / (kSteepestWay * way)), round);
    }
    return round;
  }

  void Turn(const Place& from, const Place& to, double sweep, Round& round) const {
    const double radius = std::max(from.tip.x, to.tip.x), start = round.angle;
    const uint64_t count = cadcam::GetArcChordCount(options_.tolerance, options_.maxTurn * mathdef::kRadToDeg,
                                                    radius, sweep * mathdef::kRadToDeg);
    for (uint64_t i = 1; i <= count; ++i) {
      const double share = static_cast<double>(i) / static_cast<double>(count);
      round.angle = start + sweep * share;
      AddPoint(
          {from.tip + (to.tip - from.tip) * share, (from.axis + (to.axis - from.axis) * share).Normalized()},
          round);
    }
  }

  // Climbing, the tool has what still stands at its right.
  void AddPoint(const Place& place, Round& round) const {
    const double angle = options_.isClimb ? -round.angle : round.angle;
    round.contour->AddTail({space_.GetOrigin() + TurnAboutAxis(space_, place.tip, angle),
                            CIntersectionPoint::Vector(TurnAboutAxis(space_, place.axis, angle))});
  }

  static constexpr double kTurn = 2 * mathdef::kPi, kWayOn = mathdef::kPi / 4;
  const Space& space_;
  const krContour& tips_;
  const krToolOutline& tool_;
  const krRoundsOptions& options_;
  const std::function<bool(const CContour&)>& isFree_;
  Section& section_;
};

}  // namespace

misc::krAutoPointer<krContour> StraightenEnds(const krContour& tips, double toolRadius) {
  const double margin = std::min(toolRadius, 0.1 * tips.GetLength());
  const krContourElement first = tips.FindT(margin), last = tips.FindT(tips.GetLength() - margin);
  std::vector<Point> points{first.GetPoint() - first.GetTangent().Normalized() * margin, first.GetPoint()};
  for (const krContourElement& element : tips.GetElements()) {
    if (element.t > first.t && element.t < last.t) points.push_back(element.GetPoint());
  }
  points.push_back(last.GetPoint());
  points.push_back(last.GetPoint() + last.GetTangent().Normalized() * margin);
  return krContour::FromPoints(points);
}

double GetHeightAboveTips(const krContour& tips, const Point& place) {
  const krContourElement nearest = tips.FindNearest(place);
  return nearest.GetUnitNormal().Dot(place - nearest.GetPoint());
}

std::vector<Contour> MillDownToTips(const krTurnedBlank& blank, const krContour& tips,
                                    const krToolOutline& tool, const krRoundsOptions& options,
                                    const std::function<bool(const CContour& round)>& isFree) {
  Section section(blank, tool);
  std::vector<Contour> rounds;
  krRoundsOptions alongTips = options;
  if (options.face) {
    // Nothing holds the bar there. Rounds begin where they leave no more than between them.
    const krContourElement first = tips.FindT(0), last = tips.FindT(tips.GetLength());
    const double beyondFirst = GetWayOut(*options.face, first.GetPoint(), -first.GetTangent().Normalized());
    const double beyondLast = GetWayOut(*options.face, last.GetPoint(), last.GetTangent().Normalized());
    alongTips.beyondTrailingEdge = std::max(options.beyondTrailingEdge, beyondFirst - options.stepover / 2);
    alongTips.beyondLeadingEdge = std::max(options.beyondLeadingEdge, beyondLast);
    krRoundsOptions across = options;
    across.beyondLeadingEdge = across.beyondTrailingEdge = across.leftToChannels = 0;
    across.lowest = options.lowestOnFace;
    rounds = Rounds(section, blank.space, *options.face, tool, across, isFree).Make();
    if (options.nose) {
      across.lowest = options.lowestOnNose;
      std::ranges::copy(Rounds(section, blank.space, *options.nose, tool, across, isFree).Make(),
                        std::back_inserter(rounds));
    }
  }
  std::ranges::copy(Rounds(section, blank.space, tips, tool, alongTips, isFree).Make(),
                    std::back_inserter(rounds));
  return rounds;
}

misc::krAutoPointer<krContour> GoOnOverEnd(const krContour& hub, const krContour& tips,
                                           const cadcam::kr2dPolyLine<double>& bladeSilhouette,
                                           const krTurnedBlank& body) {
  const double up = GetFacing(tips), step = 0.01 * hub.GetLength();
  std::vector<Point> points;
  for (const krContourElement& element : hub.GetElements()) points.push_back(element.GetPoint());
  if (up < 0) std::ranges::reverse(points);
  // The wall of a boss within the blades may end the hub's profile: rounds along it would lie across the
  // others.
  const auto isSteeper = [up](const Point& from, const Point& to, double degrees) {
    return std::atan2(up * (to.y - from.y), from.x - to.x) > degrees * mathdef::kDegToRad;
  };
  size_t foot = points.size() - 1;
  while (foot > 1 && isSteeper(points[foot - 1], points[foot], 45)) --foot;  // over its fillet
  const auto isBlade = [&](const Point& p) { return p.x <= points[foot].x; };
  if (isSteeper(points[foot], points.back(), 80) &&
      std::ranges::none_of(bladeSilhouette.GetPoints(), isBlade))
    points.resize(foot + 1);
  const auto& outline = body.outline.GetPoints();
  double before = up * points.back().y;
  for (double radius = points.back().x - step; radius > 0; radius -= step) {
    double top = -1e308;
    for (size_t i = 1; i < outline.size(); ++i) {
      const Point &a = outline[i - 1], &b = outline[i];
      if ((a.x > radius) == (b.x > radius)) continue;
      top = std::max(top, up * (a.y + (b.y - a.y) * (radius - a.x) / (b.x - a.x)));
    }
    const double steepest = 1.5 * step;  // chamfers are no bore
    if (before - top > steepest) break;
    before = top;
    const double ground = up * points.back().y;
    points.emplace_back(radius, up * (top - ground > steepest ? ground : top));
  }
  if (up < 0) std::ranges::reverse(points);
  return krContour::FromPoints(points);
}

misc::krAutoPointer<krContour> FindFace(const krContour& tips,
                                        const cadcam::kr2dPolyLine<double>& bladeSilhouette,
                                        const krContour& hub, const krTurnedBlank& blank, double toolRadius) {
  const double up = GetFacing(tips);
  if (std::ranges::none_of(tips.GetElements(), [&](const krContourElement& element) {
        return element.GetUnitNormal().y * up > kSteepest;
      }))
    return {};
  double top = -1e308, outside = 0;
  for (const Point& p : bladeSilhouette.GetPoints()) top = std::max(top, p.y * up);
  for (const Point& p : blank.outline.GetPoints()) outside = std::max(outside, p.x);
  const double end = (up > 0 ? hub.GetElements().back() : hub.GetElements().front()).x;
  // Profiles of hubs without a bore end a little beside the axis.
  constexpr double kNoBore = 0.03;  // of the profile's length
  const double innermost = end < kNoBore * hub.GetLength() ? toolRadius / 4 : end + toolRadius;
  if (innermost >= outside) return {};
  const Point a(outside, top * up), b(innermost, top * up);
  return krContour::FromPoints(up > 0 ? std::vector{a, b} : std::vector{b, a});
}

misc::krAutoPointer<krContour> FindNose(const krContour& hub,
                                        const cadcam::kr2dPolyLine<double>& bladeSilhouette,
                                        const krContour& face, double offEdges) {
  const Point first = face.GetElements().front().GetPoint(), last = face.GetElements().back().GetPoint();
  const bool isUp = last.x < first.x;
  const double innermost = std::min(first.x, last.x);
  double outermost = 1e308;
  for (const Point& p : bladeSilhouette.GetPoints()) outermost = std::min(outermost, p.x - offEdges);
  if (outermost <= innermost) return {};
  constexpr int kSteps = 1000;
  std::vector<Point> points;
  for (int i = 0; i <= kSteps; ++i) {
    const double share = static_cast<double>(i) / kSteps;
    const Point p = hub.FindT((isUp ? 1 - share : share) * hub.GetLength()).GetPoint();
    if (p.x > outermost) break;
    if (p.x >= innermost) points.push_back(p);
  }
  if (points.size() < 2) return {};
  if (isUp) std::ranges::reverse(points);
  return krContour::FromPoints(points);
}

}  // namespace RotConfSpace
