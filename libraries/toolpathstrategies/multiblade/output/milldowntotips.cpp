#include "toolpathstrategies/multiblade/output/milldowntotips.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <utility>

#include "cadcam/measure/krarcchords.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

namespace {

using Point2d = krContour::Point;  // radius and height
using Contour = misc::krAutoPointer<CContour>;
using Space = cadcam::krTCylCoordSpace<double>;

// Where the tool goes round: its tip, and the direction from there to its holder.
struct Place {
  Point2d tip, axis;
};

// What is left of the bar, in a plane through the part's axis.
class Section {
 public:
  Section(const krTurnedBlank& blank, const krToolOutline& tool)
      : tool_(tool), widestRadius_(tool.GetWidestRadius(tool.GetFluteLength())) {
    constexpr double kMostCells = 2000;  // side by side
    for (const Point2d& p : blank.outline.GetPoints()) box_.Extend(p);
    cell_ = std::max(kCell * tool.GetToolRadius(), GetSize() / kMostCells);
    columns_ = 1 + static_cast<int>(box_.GetSizeX() / cell_);
    rows_ = 1 + static_cast<int>(box_.GetSizeY() / cell_);
    cells_.resize(static_cast<size_t>(columns_) * rows_);
    misc::krParallelFor({}, 0, columns_, [&](int i) {
      for (int j = 0; j < rows_; ++j) GetCell(i, j) = blank.IsInside(GetMiddle(i, j)) ? Stays : Gone;
    });
  }

  // Of what is left.
  void MarkWhatGoes(const std::function<bool(const Point2d&)>& goes) {
    misc::krParallelFor({}, 0, columns_, [&](int i) {
      for (int j = 0; j < rows_; ++j) {
        char& cell = GetCell(i, j);
        if (cell != Gone) cell = goes(GetMiddle(i, j)) ? Goes : Stays;
      }
    });
  }

  double GetSize() const { return box_.GetDiagonalLength(); }
  double GetCellSize() const { return cell_; }

  bool IsStanding(const Point2d& p) const {
    const Point2d way = (p - box_.min) / cell_;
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
  Point2d GetMiddle(int column, int row) const {
    return box_.min + Point2d((column + 0.5) * cell_, (row + 0.5) * cell_);
  }

  // Of what stands in the flutes, until it is enough.
  template <class Look>
  bool Visit(const Place& place, const Look& isEnough) {
    const Point2d side(place.axis.y, -place.axis.x), end = place.tip + place.axis * tool_.GetFluteLength();
    const auto getRange = [&](double a, double b, double low, int count) {
      return std::pair(std::max(0, static_cast<int>((std::min(a, b) - widestRadius_ - low) / cell_)),
                       std::min(count, 1 + static_cast<int>((std::max(a, b) + widestRadius_ - low) / cell_)));
    };
    const auto [left, right] = getRange(place.tip.x, end.x, box_.min.x, columns_);
    const auto [low, high] = getRange(place.tip.y, end.y, box_.min.y, rows_);
    for (int i = left; i < right; ++i) {
      for (int j = low; j < high; ++j) {
        if (GetCell(i, j) != Goes) continue;
        const Point2d way = GetMiddle(i, j) - place.tip;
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

// From an end of the tips straight out to the height of the blades' top, or to the bar's outside below it.
double GetWayOut(const krWheelFront& front, const Point2d& end, const Point2d& out) {
  if (out.x > kSteepestFront) return (front.outermost - end.x) / out.x;
  const double rise = out.y * front.up;
  return rise > 0 ? (front.bladeTop - end.y * front.up) / std::max(rise, kSteepestFront) : 0;
}

using Track = std::vector<Place>;

// Goes round the part from place to place of a track.
class Rounds {
 public:
  // Climbing, the tool has what still stands at its right: that is farther along the track.
  Rounds(Section& section, const Space& space, const krToolOutline& tool, const krRoundsOptions& options,
         bool turnsLeft, const std::function<bool(const CContour&)>& isFree)
      : space_(space),
        tool_(tool),
        options_(options),
        side_(options.isClimb == turnsLeft ? 1 : -1),
        isFree_(isFree),
        section_(section) {}

  // On the way from round to round the tool is never lower than the track. What isn't free it leaves out, and
  // comes down anew behind that.
  void Follow(const Track& track, std::vector<Contour>& rounds) {
    std::optional<size_t> last;
    std::optional<Round> round;  // on which the tool is down
    size_t tried = 0;
    bool isBlocked = false;  // there
    for (size_t i = 0; i < track.size(); ++i) {
      // Later tools count on all being gone round the last place.
      if (last && i + 1 < track.size() && GetDistance(track[*last], track[i]) < options_.stepover) continue;
      // Checks take long.
      if (isBlocked && GetDistance(track[tried], track[i]) < 0.4 * section_.GetCellSize()) continue;
      if (last) i = FindHollow(track, *last, tried, i);
      tried = i;
      const Place& place = track[i];
      if (place.tip.x <= 0 || !section_.IsMet(place)) {
        round.reset();
        continue;
      }
      if (round) {
        const size_t reached = GoOn(track, *last, i, *round);
        if (reached != *last) section_.Cut(track[reached]);
        last = reached;
        if (reached == i) continue;
        round.reset();
      }
      Round down = ComeDown(place);
      Turn(place, place, kTurn, down);
      isBlocked = !isFree_(*down.contour);
      if (isBlocked) {
        blockedRadius_ = std::max(blockedRadius_, place.tip.x);
        continue;
      }
      round = down;
      rounds.push_back(down.contour);
      section_.Cut(place);
      last = i;
    }
  }

  // The largest one at which the tool wasn't free since the last call, or 0.
  double TakeBlockedRadius() { return std::exchange(blockedRadius_, 0); }

 private:
  // Turns go on where the last one has ended.
  struct Round {
    Contour contour = misc::MakeAutoPointer<CContour>();
    double angle = 0;
  };

  // At the lower end of what is cut there or at its upper one.
  double GetDistance(const Place& a, const Place& b) const {
    const Point2d way = b.tip - a.tip;
    return std::max(way.Length(), (way + (b.axis - a.axis) * options_.depth).Length());
  }

  // Across the straight way between two places, towards the tool's holder.
  static Point2d GetUp(const Place& from, const Place& to) {
    const Point2d way = to.tip - from.tip, up = Point2d(-way.y, way.x) / std::max(way.Length(), 1e-12);
    return up.Dot(from.axis + to.axis) < 0 ? -up : up;
  }

  // At the foot of a wall the bar would stay between two rounds. Returns the second one where there is none.
  size_t FindHollow(const Track& track, size_t first, size_t after, size_t second) const {
    constexpr double kLeft = 0.25;  // of a layer
    const Point2d up = GetUp(track[first], track[second]);
    size_t hollow = second;
    double lowest = -kLeft * options_.depth;
    for (size_t i = after + 1; i < second; ++i) {
      const double height = (track[i].tip - track[first].tip).Dot(up);
      if (height >= lowest) continue;
      lowest = height;
      hollow = i;
    }
    return section_.IsMet(track[hollow]) ? hollow : second;
  }

  // To the next round, or to the last one before it that is free.
  size_t GoOn(const Track& track, size_t from, size_t to, Round& round) const {
    std::optional<Round> farthest;
    size_t reached = from, blocked = to + 1;
    for (size_t next = to; reached + 1 < blocked; next = (reached + blocked) / 2) {
      Round way{.angle = round.angle};
      AddPoint(track[from], way);
      LeadOver(track, from, next, kWayOn, way);
      Turn(track[next], track[next], kTurn, way);
      if (isFree_(*way.contour)) {
        farthest = way;
        reached = next;
      } else {
        blocked = next;
      }
    }
    if (reached != to && !section_.IsMet(track[reached])) return from;
    if (farthest) {
      const auto& points = farthest->contour->points;
      for (size_t i = 1; i < points.size(); ++i) round.contour->AddTail(CIntersectionPoint(points[i]));
      round.angle = farthest->angle;
    }
    return reached;
  }

  void LeadOver(const Track& track, size_t from, size_t to, double sweep, Round& round) const {
    const Point2d start = track[from].tip, up = GetUp(track[from], track[to]);
    size_t corner = from;
    double highest = options_.tolerance;
    for (size_t i = from + 1; i < to; ++i) {
      const double height = (track[i].tip - start).Dot(up);
      if (height <= highest) continue;
      highest = height;
      corner = i;
    }
    if (corner == from) {
      // Down from a wall the tool sinks in.
      const double fall = (start - track[to].tip).Dot(track[to].axis);
      Turn(track[from], track[to], std::max(sweep, GetSweepDown(track[to], fall)), round);
      return;
    }
    const double before = (track[corner].tip - start).Length(),
                 after = (track[to].tip - track[corner].tip).Length();
    LeadOver(track, from, corner, sweep * before / (before + after), round);
    LeadOver(track, corner, to, sweep * after / (before + after), round);
  }

  double GetSweepDown(const Place& place, double depth) const {
    constexpr double kSteepestWay = 0.1;  // what mills stand that don't cut in the middle
    return depth / (kSteepestWay * std::max(place.tip.x, tool_.GetToolRadius() / 4));
  }

  // Where the tool would drill into the bar, it sinks in on turns of their own: small circles take several.
  Round ComeDown(const Place& place) const {
    const Place above{place.tip + place.axis * options_.depth, place.axis};
    const bool isInStock = section_.IsStanding((place.tip + above.tip) / 2);
    Round round;
    AddPoint(isInStock ? above : place, round);
    if (isInStock) Turn(above, place, kTurn * std::ceil(GetSweepDown(place, options_.depth) / kTurn), round);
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

  void AddPoint(const Place& place, Round& round) const {
    const double angle = side_ * round.angle;
    round.contour->AddTail({space_.GetOrigin() + TurnAboutAxis(space_, place.tip, angle),
                            CIntersectionPoint::Vector(TurnAboutAxis(space_, place.axis, angle))});
  }

  static constexpr double kTurn = 2 * mathdef::kPi, kWayOn = mathdef::kPi / 4;
  const Space& space_;
  const krToolOutline& tool_;
  const krRoundsOptions& options_;
  const double side_;
  const std::function<bool(const CContour&)>& isFree_;
  Section& section_;
  double blockedRadius_ = 0;
};

// The tool stands upright on the tips' profile.
class AboveTips {
 public:
  AboveTips(Section& section, const krContour& tips, const krToolOutline& tool,
            const krRoundsOptions& options)
      : tips_(tips), tool_(tool), options_(options), section_(section) {
    section.MarkWhatGoes([&](const Point2d& p) {
      return !(options.front && options.front->IsInHub(p)) && GetHeightAboveTips(tips, p) > options.lowest;
    });
  }

  std::vector<Track> GetTracks() const {
    std::vector<Track> tracks;
    constexpr double kThinnest = 0.1;  // of a layer
    const double height = FindTop() - options_.lowest;
    if (height <= kThinnest * options_.depth) return tracks;
    // Ridges as high would stay between rounds.
    if (tool_.GetWidestRadius(height) < options_.stepover / 2) return tracks;
    for (double i = std::ceil(height / options_.depth) - 1; i >= 0; --i)
      tracks.push_back(GetTrack(options_.lowest + i * options_.depth));
    return tracks;
  }

 private:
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

  Track GetTrack(double height) const {
    Track track;
    const double begin = -options_.beyondTrailingEdge, end = tips_.GetLength() + options_.beyondLeadingEdge;
    const int steps = static_cast<int>(std::ceil((end - begin) / (section_.GetCellSize() / 2)));
    for (int i = 0; i <= steps; ++i)
      track.push_back(Stand(std::lerp(begin, end, static_cast<double>(i) / std::max(steps, 1)), height));
    return track;
  }

  // Upright, as far as the limits let it, and nowhere lower above the tips.
  Place Stand(double t, double height) const {
    const krContourElement element = tips_.FindT(t);
    const Point2d normal = element.GetUnitNormal();
    const double tilt = std::atan2(std::abs(normal.x), normal.y);
    const double limited = std::clamp(tilt, options_.leastTilt, options_.greatestTilt);
    Place place{element.GetPoint() + normal * height, normal};
    if (limited != tilt) place.axis = {std::copysign(std::sin(limited), normal.x), std::cos(limited)};
    const double corner = tool_.GetCornerRadius(), foot = tool_.GetToolRadius() - corner;
    const Point2d side(place.axis.y, -place.axis.x), middle = place.tip + place.axis * corner;
    double lowest = height;
    for (const double way : {-foot, foot})
      lowest = std::min(lowest, GetHeightAboveTips(tips_, middle + side * way) - corner);
    place.tip += normal * (height - lowest);
    return place;
  }

  const krContour& tips_;
  const krToolOutline& tool_;
  const krRoundsOptions& options_;
  const Section& section_;
};

// Layers across the wheel's front: down to the top of the blades, and within these to the hub.
class InFront {
 public:
  InFront(const krTurnedBlank& blank, const krToolOutline& tool, const krRoundsOptions& options)
      : front_(*options.front), tool_(tool), options_(options), upright_(MakeStance(0)) {
    if (upright_.tips.empty()) return;
    double top = -1e308, bottom = 1e308;
    for (const Point2d& p : blank.outline.GetPoints()) top = std::max(top, p.y * front_.up);
    for (size_t i = GetFirst(); i <= GetLast(); ++i) bottom = std::min(bottom, upright_.tips[i]);
    AddLevels(top, front_.bladeTop);
    AddLevels(std::min(top, front_.bladeTop), bottom);
  }

  size_t GetLevelCount() const { return levels_.size(); }

  // From the outside inwards. Each place belongs to the first layer that reaches it.
  std::vector<Track> GetTracks(size_t level) const { return GetTracks(level, upright_, GetLast()); }
  // Within a radius, with a tool that leans away from the axis.
  std::vector<Track> GetLeaningTracks(size_t level, double radius) {
    constexpr double kLean = mathdef::kPi / 6;
    if (!leaning_) leaning_ = MakeStance(kLean);
    return GetTracks(level, *leaning_, static_cast<size_t>(radius / front_.step));
  }

 private:
  struct Stance {
    Point2d axis;
    std::vector<double> tips{};  // how low they may be at each radius; empty where the limits forbid it
  };

  // Limits are measured from the wheel's axis upwards.
  Stance MakeStance(double lean) const {
    const double tilt =
        std::clamp(front_.up > 0 ? lean : mathdef::kPi - lean, options_.leastTilt, options_.greatestTilt);
    Stance stance{{std::sin(tilt), std::cos(tilt)}};
    if (front_.up * stance.axis.y > 0.1)
      stance.tips = FindLowestTips(front_, tool_, front_.up > 0 ? tilt : mathdef::kPi - tilt);
    return stance;
  }

  size_t GetFirst() const { return static_cast<size_t>(std::ceil(front_.innermost / front_.step)); }
  size_t GetLast() const { return static_cast<size_t>(front_.outermost / front_.step); }

  void AddLevels(double from, double to) {
    for (double i = std::ceil((from - to) / options_.depth) - 1; i >= 0; --i)
      levels_.push_back(to + i * options_.depth);
  }

  std::vector<Track> GetTracks(size_t level, const Stance& stance, size_t last) const {
    std::vector<Track> tracks(1);
    if (stance.tips.empty()) return tracks;
    const double above = level > 0 ? levels_[level - 1] : 1e308;
    for (size_t i = last + 1; i-- > GetFirst();) {
      const double tip = stance.tips[i], radius = static_cast<double>(i) * front_.step;
      if (tip < above)
        tracks.back().push_back({{radius, front_.up * std::max(levels_[level], tip)}, stance.axis});
      else if (!tracks.back().empty())
        tracks.emplace_back();
    }
    return tracks;
  }

  const krWheelFront& front_;
  const krToolOutline& tool_;
  const krRoundsOptions& options_;
  const Stance upright_;
  std::optional<Stance> leaning_;
  std::vector<double> levels_;
};

}  // namespace

misc::krAutoPointer<krContour> StraightenEnds(const krContour& tips, double toolRadius) {
  const double margin = std::min(toolRadius, 0.1 * tips.GetLength());
  const krContourElement first = tips.FindT(margin), last = tips.FindT(tips.GetLength() - margin);
  std::vector<Point2d> points{first.GetPoint() - first.GetTangent().Normalized() * margin, first.GetPoint()};
  for (const krContourElement& element : tips.GetElements()) {
    if (element.t > first.t && element.t < last.t) points.push_back(element.GetPoint());
  }
  points.push_back(last.GetPoint());
  points.push_back(last.GetPoint() + last.GetTangent().Normalized() * margin);
  return krContour::FromPoints(points);
}

double GetHeightAboveTips(const krContour& tips, const Point2d& place) {
  const krContourElement nearest = tips.FindNearest(place);
  return nearest.GetUnitNormal().Dot(place - nearest.GetPoint());
}

std::vector<Contour> MillDownToTips(const krTurnedBlank& blank, const krContour& tips,
                                    const krToolOutline& tool, const krRoundsOptions& options,
                                    const std::function<bool(const CContour& round)>& isFree) {
  Section section(blank, tool);
  std::vector<Contour> rounds;
  // So thin a tool would take days for a bar.
  if (section.GetCellSize() > 0.5 * tool.GetToolRadius()) return rounds;
  krRoundsOptions alongTips = options;
  if (options.front) {
    const krWheelFront& front = *options.front;
    // Nothing holds the bar there. Rounds begin where they leave no more than between them.
    const krContourElement first = tips.FindT(0), last = tips.FindT(tips.GetLength());
    const double beyondFirst = GetWayOut(front, first.GetPoint(), -first.GetTangent().Normalized());
    const double beyondLast = GetWayOut(front, last.GetPoint(), last.GetTangent().Normalized());
    alongTips.beyondTrailingEdge = std::max(options.beyondTrailingEdge, beyondFirst - options.stepover / 2);
    alongTips.beyondLeadingEdge = std::max(options.beyondLeadingEdge, beyondLast);
    section.MarkWhatGoes([&](const Point2d& p) { return front.IsAboveFloor(p); });
    Rounds across(section, blank.space, tool, options, front.up < 0, isFree);
    InFront inFront(blank, tool, options);
    for (size_t level = 0; level < inFront.GetLevelCount(); ++level) {
      for (const Track& track : inFront.GetTracks(level)) across.Follow(track, rounds);
      // Beside a tailstock there may be room for a holder that leans away from it.
      const double blocked = across.TakeBlockedRadius();
      if (blocked <= 0) continue;
      for (const Track& track : inFront.GetLeaningTracks(level, blocked)) across.Follow(track, rounds);
      across.TakeBlockedRadius();
    }
  }
  Rounds along(section, blank.space, tool, options, false, isFree);
  for (const Track& track : AboveTips(section, tips, tool, alongTips).GetTracks())
    along.Follow(track, rounds);
  return rounds;
}

}  // namespace RotConfSpace
