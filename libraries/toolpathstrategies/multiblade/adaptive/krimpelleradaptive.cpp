/*
 * Turns the two sides of a channel into cuts and links, worked out in t along the profile and in
 * angles around the part. Position pairs from the walk are gathered into an envelope for each
 * wall, and BuildWalls makes lists of points from these. CreatePaths then lays levels across the
 * channel: along the first wall, round an arc, across, round a second arc and back along the last
 * wall. Links between neighbouring cuts come last. The order must be walk, BuildWalls, then
 * CreatePaths or FindTurn, as the later steps read the points and options that BuildWalls stores.
 */
#include "toolpathstrategies/multiblade/adaptive/krimpelleradaptive.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/adaptive/createlink.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {
namespace {

using mathdef::kPi;

// Stands in for radii of zero, by which arcs would divide, and is where the search for smaller
// corners begins.
constexpr double kSmallest = 1e-12;

// Where the function is smallest between two places, if it falls to one place and rises behind it.
template <class Function>
double FindLowest(const Function& function, double low, double high) {
  constexpr double kGolden = 0.6180339887498949;
  constexpr int kSteps = 34;  // down to 1e-7 of the range; places may be so close that no width is left
  double a = high - kGolden * (high - low), b = low + kGolden * (high - low);
  double atA = function(a), atB = function(b);
  for (int i = 0; i < kSteps; ++i) {
    // The golden ratio lets one of the two inner places serve again: in a range from 0 to 1 they
    // are 0.382 and 0.618, and if the range shrinks to 0.618, the old 0.382 is its new upper
    // place. So each step calls the function just once.
    if (atA < atB) {
      high = b;
      b = a, atB = atA;
      a = high - kGolden * (high - low), atA = function(a);
    } else {
      low = a;
      a = b, atA = atB;
      b = low + kGolden * (high - low), atB = function(b);
    }
  }
  return (low + high) / 2;
}

}  // namespace

void krImpellerAdaptive::Range::Extend(double t) {
  lowest = std::min(lowest, t);
  highest = std::max(highest, t);
}

// Between the wall's ends.
double krImpellerAdaptive::Wall::GetAngle(double t) const {
  // Needs two points or more. The search leaves out the first and the last point, so there is a
  // piece on both sides of the result, and a t slightly outside continues the outermost piece.
  // Where the wall jumps at one t, the angle before the jump counts.
  const auto next = std::lower_bound(points.begin() + 1, points.end() - 1, t,
                                     [](const Point& point, double value) { return point.x < value; });
  const Point &a = *(next - 1), &b = *next;
  return b.x > a.x ? a.y + (b.y - a.y) * (t - a.x) / (b.x - a.x) : a.y;
}

void krImpellerAdaptive::ProcessPositionPair(krToolPosition& lower, krToolPosition& upper, bool isNewCut) {
  if (isNewCut) {
    for (const krSliceIterator* side : {lower_, upper_}) {
      const krSlice& slice = side->GetSlice();
      if (!slice.HasUntrimmedTRange()) continue;
      untrimmed_.Extend(slice.GetUntrimmedTStart());
      untrimmed_.Extend(slice.GetUntrimmedTEnd());
    }
  }
  double from = lower.GetAngleAroundPart();
  if (left_.previous) from = mathdef::WrapToNearest(left_.previous->y, from, 2 * kPi);
  Collect(lower, from, 1, left_);
  Collect(upper, from + krToolPositionCreator::GetWidth(lower, upper), -1, right_);
}

// Adds the piece from the previous position to this one. The sign mirrors the right wall, so that
// one kind of envelope serves for both sides; BuildWall turns it back.
void krImpellerAdaptive::Collect(const krToolPosition& position, double angle, double sign, Wall& wall) {
  const Point place(position.GetT(), angle);
  // Two positions at the same t have no slope and add no piece, but the later one still becomes
  // the start of the next piece.
  if (wall.previous && wall.previous->x != place.x) {
    // Segments run towards larger t, whichever way the walk went.
    const Point &a = wall.previous->x < place.x ? *wall.previous : place,
                &b = wall.previous->x < place.x ? place : *wall.previous;
    wall.envelope.InsertSegment({a.x, sign * a.y, b.x, sign * b.y, sign * (b.y - a.y) / (b.x - a.x), 0});
  }
  if (position.IsOnSurface()) wall.onSurface.Extend(place.x);
  wall.previous = place;
}

// The envelope itself stays as it is, so walls can be built again with other options. Its
// polylines are strung together, and a gap between two of them is thereby bridged by a straight
// piece.
void krImpellerAdaptive::BuildWall(double sign, Wall& wall) const {
  wall.points.clear();
  for (const auto& line : SegmentMapToPolylines(wall.envelope)) {
    for (const Point& point : line) wall.points.push_back({point.x, sign * point.y});
  }
  EndBeforeAxis(wall);
}

// Round the axis itself there is no room for the circles of links.
void krImpellerAdaptive::EndBeforeAxis(Wall& wall) const {
  if (wall.points.size() < 2) return;
  const auto [low, high] = GetReach();
  if (wall.points.front().x >= low && wall.points.back().x <= high) return;
  std::vector<Point> points;
  // If nothing of the wall lies within reach, it ends up without points, and CreatePaths then
  // returns no paths.
  const double from = std::max(low, wall.points.front().x), to = std::min(high, wall.points.back().x);
  if (from < to) {
    points.emplace_back(from, wall.GetAngle(from));
    std::ranges::copy_if(wall.points, std::back_inserter(points),
                         [&](const Point& point) { return point.x > from && point.x < to; });
    points.emplace_back(to, wall.GetAngle(to));
  }
  // The new points are collected apart and moved in last, because GetAngle still reads the old
  // ones for the new ends.
  wall.points = std::move(points);
}

// Keeps the diameter of a link's circle away from both ends: with ends at 0 and 100 and a link
// radius of 2, from 4 to 96 is left.
std::pair<double, double> krImpellerAdaptive::GetReach() const {
  const auto [low, high] = profile_->GetContour()->FindEndsAtAxis();
  return {low + 2 * options_.linkRadius, high - 2 * options_.linkRadius};
}

// An arc that touches the wall from inside the channel.
std::optional<krImpellerAdaptive::Corner> krImpellerAdaptive::FindCorner(const Wall& wall, double centerT,
                                                                         double radius) const {
  // Towards the right wall the centre's angle is as small as the wall makes it, towards the left one as
  // large.
  const double sign = &wall == &right_ ? 1 : -1;
  // Half the circle's width at t, as a length; divided by the profile's radius there it becomes an
  // angle. Rounding may put t just outside the circle, where the width is taken as 0.
  const auto getWidth = [&](double t) {
    const double h = t - centerT;
    return std::sqrt(std::max(0.0, radius * radius - h * h));
  };
  // Each place of the wall allows the centre to come as near as the wall's angle less the circle's
  // width there, and the smallest of these values holds for all. For a wall at angle 1, a profile
  // radius of 50 and an arc radius of 5, the centre lies at 1 - 5 / 50 = 0.9 and the contact at
  // centerT.
  std::optional<Corner> corner;
  const auto offer = [&](double center, double t) {
    if (!corner || center < corner->center) corner = {center, t};
  };
  struct Piece {  // of the wall, beside the arc
    double from, to;
    double angle, slope;  // at its start, and per t
    double lowest;        // no centre lies below
  };
  std::vector<Piece> pieces;
  const double low = centerT - radius, high = centerT + radius;
  auto next = std::lower_bound(wall.points.begin(), wall.points.end(), low,
                               [](const Point& point, double value) { return point.x < value; });
  // A piece needs a point before it, so a wall that begins inside the circle's range is entered at
  // its second point.
  if (next == wall.points.begin() && next != wall.points.end()) ++next;
  for (; next != wall.points.end() && std::prev(next)->x <= high; ++next) {
    const Point &a = *std::prev(next), &b = *next;
    const double from = std::max(a.x, low), to = std::min(b.x, high);
    const double slope = b.x > a.x ? sign * (b.y - a.y) / (b.x - a.x) : 0;
    const double angle = sign * a.y + slope * (from - a.x), endAngle = angle + slope * (to - from);
    const double r = profile_->FindT(from).x, endR = profile_->FindT(to).x;
    offer(angle - getWidth(from) / r, from);
    offer(endAngle - getWidth(to) / endR, to);
    // Between two places the radius bends less than this.
    const double leastR = 0.99 * std::min(r, endR);
    // The bound takes the smaller of the end angles, the circle's greatest width within the piece
    // and the least profile radius, all at once. It is cheap, and spares the search below for
    // pieces that can't win.
    if (to > from)
      pieces.push_back({from, to, angle, slope,
                        std::min(angle, endAngle) - getWidth(std::clamp(centerT, from, to)) / leastR});
  }
  // If there are pieces there is also a corner, since both ends of a piece are offered before it
  // is stored.
  for (const Piece& piece : pieces) {
    if (piece.lowest >= corner->center) continue;
    const auto center = [&](double t) {
      return piece.angle + piece.slope * (t - piece.from) - getWidth(t) / profile_->FindT(t).x;
    };
    const double t = FindLowest(center, piece.from, piece.to);
    offer(center(t), t);
  }
  if (corner) corner->center *= sign;
  return corner;
}

// Between the wall and the level: the first one leads to the level, the last one from there.
krImpPrimPtr krImpellerAdaptive::CreateSideArc(bool isFirst, double t, double radius) const {
  const Wall& wall = isFirst ? GetFirstWall() : GetLastWall();
  const bool isLeft = &wall == &left_;
  krImpPrimArc::Data arc;
  // The centre lies one radius behind the level, so the arc's foremost place is just at t. There
  // its angle is a quarter turn, or three quarters in reverse, as t grows with the sine.
  arc.a = options_.isReverse ? t + radius : t - radius;
  const auto corner = FindCorner(wall, arc.a, radius);
  if (!corner) return {};
  const double levelAngle = options_.isReverse ? 1.5 * kPi : 0.5 * kPi;
  // The arcsine gives the side with the larger angles, which is the right wall's. The left wall
  // needs its mirror image: a contact 3 beyond the centre with radius 5 is at 0.644 on the right
  // and at 2.498 on the left.
  double contactAngle = mathdef::SafeAsin((corner->contact - arc.a) / radius, 1e-10);
  if (isLeft) contactAngle = kPi - contactAngle;
  arc.profile = profile_;
  arc.b = corner->center;
  arc.radius = radius;
  arc.isPositive = options_.isReverse == options_.swapsSides;
  arc.startAngle = isFirst ? contactAngle : levelAngle;
  // The sweep is brought into one turn in the arc's own sense. In reverse, from 0 to 1.5 pi in the
  // negative sense is a quarter turn, not three.
  const double sweep = isFirst ? levelAngle - contactAngle : contactAngle - levelAngle;
  arc.length = radius * mathdef::PositiveModulo(arc.isPositive ? sweep : -sweep, 2 * kPi);
  return std::make_shared<krImpPrimArc>(arc);
}

// Behind a splitter's edge the wall steps aside. Arcs that reach back to the edge stay beside it, and large
// ones would leave what stands behind it.
double krImpellerAdaptive::FitCornerRadius(const Wall& wall, double t) const {
  constexpr double kSteep = 5;
  const double scale = (&wall == &right_ ? 1 : -1) * profile_->FindT(t).x;
  double radius = options_.cornerRadius;
  // An arc at level t reaches back to t less twice its radius, so half the way to the step keeps
  // it clear of it. With the step at 20, the level at 26 and a tool radius of 2, the radius is at
  // most 3. Steps that the level hasn't passed yet have a negative way and don't count.
  for (size_t i = 1; i < wall.points.size(); ++i) {
    const Point &edge = wall.points[options_.isReverse ? i : i - 1],
                &behind = wall.points[options_.isReverse ? i - 1 : i];
    const double aside = scale * (behind.y - edge.y);
    const double way = options_.isReverse ? behind.x - t : t - behind.x;
    // Next to the edge, cuts on the splitter's other side clear the room.
    if (aside > std::max(options_.toolRadius, kSteep * std::abs(behind.x - edge.x)) &&
        way > options_.toolRadius)
      radius = std::min(radius, way / 2);
  }
  return radius;
}

krImpellerAdaptive::Corners krImpellerAdaptive::CreateCorners(double t, double radius) const {
  return {CreateSideArc(true, t, radius), CreateSideArc(false, t, radius)};
}

// Compares the angles where the first arc arrives at the level and the last one leaves it. Both
// arcs must exist.
bool krImpellerAdaptive::AreCrossing(const Corners& corners) const {
  const double first = corners.first->GetEnd().b, last = corners.last->Evaluate(0).b;
  return options_.swapsSides ? first > last : last > first;
}

// Limits outside the wall are cut back to its ends, so a huge value means from the very end. The
// pieces are built towards larger t and turned round afterwards if the way leads back. Nothing is
// returned where no width is left.
krImpPrimPtr krImpellerAdaptive::FollowWall(const Wall& wall, double from, double to) const {
  const double low = std::max(std::min(from, to), wall.points.front().x);
  const double high = std::min(std::max(from, to), wall.points.back().x);
  if (!(low < high)) return {};
  std::vector<krImpPrimPtr> lines;
  Point previous(low, wall.GetAngle(low));
  const auto add = [&](const Point& point) {
    lines.push_back(krImpPrimLine::Create(*profile_, previous.x, previous.y, point.x, point.y));
    previous = point;
  };
  for (const Point& point : wall.points) {
    if (point.x > low && point.x < high) add(point);
  }
  add({high, wall.GetAngle(high)});
  const krImpPrimPtr path = krImpPrimSequence::Create(lines);
  return path && from > to ? path->Reverse() : path;
}

// Returns nothing if a wall has no place for a corner, or if no smaller radius keeps the arcs from
// crossing.
std::optional<krImpellerAdaptive::Level> krImpellerAdaptive::CreateLevel(const Level& previous, double t,
                                                                         double radius) const {
  Level level;
  level.radius = radius;
  Corners corners = CreateCorners(t, radius);
  if (corners.AreMissing()) return {};
  krImpPrimPtr bridge;
  if (AreCrossing(corners)) {  // a narrow channel has smaller corners
    Corners kept;
    double low = kSmallest, high = radius;
    // Halves the range towards the largest radius at which the arcs don't cross. High stays at a
    // radius that crosses; a radius without corners counts as too small. No bridge is needed then,
    // as the arcs all but meet on the level.
    while (high - low > 1e-9 * radius) {
      const double middle = (low + high) / 2;
      const Corners smaller = CreateCorners(t, middle);
      if (!smaller.AreMissing() && AreCrossing(smaller)) {
        high = middle;
        continue;
      }
      low = middle;
      if (smaller.AreMissing()) continue;
      kept = smaller;
      level.radius = middle;
    }
    if (kept.AreMissing()) return {};
    corners = kept;
  } else {
    bridge = krImpPrimLine::Create(*profile_, t, corners.first->GetEnd().b, t, corners.last->Evaluate(0).b);
  }
  level.firstContact = corners.first->Evaluate(0).a;
  level.lastContact = corners.last->GetEnd().a;
  // The cut begins where the previous level touched the first wall and ends where it touched the
  // last one, so the strips of wall between two levels are cut too. Parts that are missing are
  // passed over.
  level.path = krImpPrimSequence::Create(
      {FollowWall(GetFirstWall(), previous.firstContact, level.firstContact), corners.first, bridge,
       corners.last, FollowWall(GetLastWall(), level.lastContact, previous.lastContact)});
  return level;
}

// The short way, unless it leads through what isn't cleared yet.
krImpPrimPtr krImpellerAdaptive::Link(const krImpPrim& from, const krImpPrim& to, double radius,
                                      double clearedT, bool isToFirstWall) const {
  constexpr int kSamples = 200;
  if (std::abs(to.Evaluate(0).b - from.GetEnd().b) > kPi) return {};
  krLinkOptions link;
  link.radius = radius;
  link.isTowardsLargerAngles = isToFirstWall != options_.swapsSides;
  const krImpPrimPtr shortest = CreateLink(profile_, from, to, link);
  // The way is tested at 201 places, ends included; one place beyond the cleared range is enough
  // to ask for the other kind of link.
  bool isClear = true;
  for (int i = 0; i <= kSamples && isClear; ++i) {
    const double t = shortest->Evaluate(shortest->GetLength() * i / kSamples).a;
    isClear = options_.isReverse ? t >= clearedT : t <= clearedT;
  }
  if (isClear) return shortest;
  link.isShortest = false;
  return CreateLink(profile_, from, to, link);
}

// The options must be stored before the walls are built, because the walls' ends depend on the
// link radius. The test is written so that a step that is not a number is refused as well.
void krImpellerAdaptive::BuildWalls(const Options& options) {
  if (!(options.step > 0)) throw misc::krException(0, L"Adaptive impeller paths need a positive stepover");
  options_ = options;
  options_.cornerRadius = std::max(options.cornerRadius, kSmallest);
  options_.linkRadius = std::max(options.linkRadius, kSmallest);
  BuildWall(1, left_);
  BuildWall(-1, right_);
}

std::vector<krImpPrimPtr> krImpellerAdaptive::CreatePaths() const {
  if (left_.points.size() < 2 || right_.points.size() < 2) return {};

  double low = std::max(left_.points.front().x, right_.points.front().x);
  double high = std::min(left_.points.back().x, right_.points.back().x);
  // The levels cover what both walls share, widened to the untrimmed range and by the extensions,
  // but no further than the axis allows. Without an untrimmed range its initial values change
  // nothing here.
  low = std::min(untrimmed_.lowest, low) - options_.extendLow;
  high = std::max(untrimmed_.highest, high) + options_.extendHigh;
  low = std::max(low, GetReach().first);
  high = std::min(high, GetReach().second);
  const double start = options_.isReverse ? high : low, end = options_.isReverse ? low : high;
  // Rounding up keeps the spacing within the step: a range of 10 with a step of 3 gives four
  // levels, 2.5 apart. The first lies one spacing in, the last at the very end.
  const double count = std::ceil((high - low) / options_.step);

  // Lies before any t, so the first level follows both walls from their ends.
  const double before = options_.isReverse ? 1e308 : -1e308;
  Level previous{{}, before, before, options_.cornerRadius};
  double clearedT = before;
  struct Cut {
    krImpPrimPtr path;
    double linkRadius, clearedT;  // of the link that leads there
    bool isAtFirstWall;
  };
  std::vector<Cut> cuts;
  const auto append = [&](const krImpPrimPtr& path, double radius, bool isAtFirstWall = true) {
    if (path) cuts.push_back({path, radius, clearedT, isAtFirstWall});
  };
  for (double i = 1; i <= count; ++i) {
    const double t = start + i * (end - start) / count;
    const double radius = std::min(FitCornerRadius(left_, t), FitCornerRadius(right_, t));
    // Where no level fits, the previous one stays, and the next that does fit follows the walls
    // from there.
    if (const auto level = CreateLevel(previous, t, radius)) {
      // Links turn more tightly than the corners on either side: corner radii of 4 and 2 with a
      // link radius of 5 give 1.5. The append comes before clearedT moves on, so the link is held
      // to what earlier levels cleared.
      append(level->path, std::min({0.75 * previous.radius, 0.75 * level->radius, options_.linkRadius}));
      previous = *level;
    }
    clearedT = t;
  }
  if (cuts.empty()) return {};

  // What is left along both walls: out along the first one, and back along the last one.
  const auto getEnd = [&](const Wall& wall) {
    return options_.isReverse ? wall.onSurface.lowest : wall.onSurface.highest;
  };
  // A wall without positions on the surface still has its huge initial limits, and is left out by
  // the first test.
  const auto isBeyond = [&](double t, double contact) {
    return std::abs(t) < 1e300 && (options_.isReverse ? t < contact : t > contact);
  };
  if (const double t = getEnd(GetFirstWall()); isBeyond(t, previous.firstContact))
    append(FollowWall(GetFirstWall(), previous.firstContact, t), options_.linkRadius);
  // Round the channel's end, but not beyond the layer's: nothing tells there how the hub goes on.
  clearedT = options_.isReverse ? 0 : profile_->GetContour()->GetLength();
  if (const double t = getEnd(GetLastWall()); isBeyond(t, previous.lastContact))
    append(FollowWall(GetLastWall(), t, previous.lastContact), options_.linkRadius, false);

  // Three cuts make five paths: cuts at the even places, links at the odd ones. Each task writes
  // just its own cut and the link before it, so they can run side by side. A link that is missing
  // stays null.
  std::vector<krImpPrimPtr> paths(2 * cuts.size() - 1);
  misc::krParallelForEach({.chunkSize = 1}, cuts, [&](const auto& cut, size_t i) {
    const auto& [path, radius, cleared, isAtFirstWall] = cut;
    paths[2 * i] = path;
    if (i > 0) paths[2 * i - 1] = Link(*cuts[i - 1].path, *path, radius, cleared, isAtFirstWall);
  });
  return paths;
}

// Both channels must have their walls built. Of the options just the extensions are compared, so
// the caller has to use the same ones otherwise.
std::optional<double> krImpellerAdaptive::FindTurn(const krImpellerAdaptive& other, double tolerance) const {
  const auto isSame = [tolerance](double a, double b) { return std::abs(a - b) <= tolerance; };
  const auto isSameRange = [&](const Range& a, const Range& b) {
    return isSame(a.lowest, b.lowest) && isSame(a.highest, b.highest);
  };
  if (!isSameRange(untrimmed_, other.untrimmed_) || options_.extendLow != other.options_.extendLow ||
      options_.extendHigh != other.options_.extendHigh)
    return {};
  // Between points both walls run straight, so their difference is greatest at a point of one or
  // the other; that is why the points of both are looked at.
  std::vector<Point> turns;  // radius and angle
  for (const Wall krImpellerAdaptive::* side : {&krImpellerAdaptive::left_, &krImpellerAdaptive::right_}) {
    const Wall &wall = this->*side, &otherWall = other.*side;
    if (wall.points.size() < 2 || otherWall.points.size() < 2 ||
        !isSameRange(wall.onSurface, otherWall.onSurface) ||
        !isSame(wall.points.front().x, otherWall.points.front().x) ||
        !isSame(wall.points.back().x, otherWall.points.back().x))
      return {};
    for (const auto* points : {&wall.points, &otherWall.points}) {
      for (const Point& p : *points)
        turns.emplace_back(profile_->FindT(p.x).x, wall.GetAngle(p.x) - otherWall.GetAngle(p.x));
    }
  }
  const auto [least, most] = std::ranges::minmax(turns, {}, &Point::y);
  // The middle between the extremes leaves the least angle over. Differences of 0.500 and 0.502
  // give 0.501, and at a radius of 100 that leaves 0.1 to compare with the tolerance, which is a
  // length.
  const double turn = (least.y + most.y) / 2;
  const bool fits = std::ranges::all_of(turns, [&](const Point& p) { return isSame(p.x * p.y, p.x * turn); });
  return fits ? std::optional(turn) : std::nullopt;
}

}  // namespace RotConfSpace
