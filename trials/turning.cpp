#include "mathdef/krangles.h"
#include "trials/judge.h"
#include "trials/stock.h"

namespace trials {
namespace {

using mathdef::kDegToRad;

constexpr double kMostTurn = 10;  // degrees

// Places of the mill's way round one of a cut, a millimetre or less from each other, as far as the cut goes.
// Closed ones go on, but once round at most.
std::vector<Point> FollowCut(const std::vector<Point>& centers, size_t at) {
  constexpr double kReach = 12, kClosed = 0.02;
  const bool isClosed = cadcam::Distance(centers.front(), centers.back()) < kClosed;
  const auto follow = [&](bool isForwards) {
    std::vector<Point> places;
    double way = 0;
    for (size_t i = at, steps = 0; way < kReach && steps < centers.size(); ++steps) {
      const size_t last = isForwards ? centers.size() - 1 : 0;
      if (i == last && !isClosed) break;
      if (i == last) i = centers.size() - 1 - last;
      const Point& from = centers[i];
      places.push_back(centers[isForwards ? ++i : --i]);
      way += cadcam::Distance(from, places.back());
    }
    return places;
  };
  std::vector<Point> line = follow(false);
  std::ranges::reverse(line);
  line.push_back(centers[at]);
  std::ranges::copy(follow(true), std::back_inserter(line));

  double length = 0;
  for (size_t i = 1; i < line.size(); ++i) length += cadcam::Distance(line[i - 1], line[i]);
  // Short pieces of cuts have to turn from end to end.
  const double step = length / std::ceil(length);
  std::vector<Point> places{line.front()};
  double way = 0, next = step;
  for (size_t i = 1; i < line.size(); ++i) {
    const double here = cadcam::Distance(line[i - 1], line[i]);
    for (; next <= way + here && next < length - step / 2; next += step)
      places.push_back(line[i - 1] + (line[i] - line[i - 1]) * ((next - way) / here));
    way += here;
  }
  if (length > 0) places.push_back(line.back());
  return places;
}

// Whether the job's lead limits leave room for less, as far as a net of directions tells.
bool HasRoom(const Scene& scene, const std::vector<Point>& way, const Point& axis) {
  constexpr int kCount = 40000;
  constexpr double kSlack = 10;     // degrees by which the limits give way
  if (way.size() < 2) return true;  // a turn on the spot
  const double least = std::sin((scene.job.minLead - kSlack) * kDegToRad);
  const double most = std::sin((scene.job.maxLead + kSlack) * kDegToRad);
  // Tools keep a little away from everything, which takes some of the room that there is.
  const double step = std::min(1.0, cadcam::Distance(way[0], way[1]));
  const double nearest = std::cos(0.95 * kMostTurn * step * kDegToRad);
  std::vector<Point> directions = SpreadDirections(kCount);
  std::erase_if(directions, [&](const Point& d) { return d.Dot(axis) <= std::cos(70 * kDegToRad); });
  std::vector<Point> reached;
  for (size_t i = 0; i < way.size(); ++i) {
    const Point past = way[std::min(i + 1, way.size() - 1)] - way[i ? i - 1 : 0];
    const Point along = past.Length() > 1e-9 ? past.Normalized() : Point();  // no lead where it turns back
    const Point halfway = (way[i ? i - 1 : 0] + way[i]) / 2;
    std::vector<Point> next;
    for (const Point& direction : directions) {
      const double lead = direction.Dot(along);
      // Round edges there may be room at two places and none between them.
      const auto leadsHere = [&](const Point& other) {
        return other.Dot(direction) > nearest && scene.CanTurnTo(halfway, (other + direction).Normalized());
      };
      if (lead > least && lead < most && (i == 0 || std::ranges::any_of(reached, leadsHere)) &&
          scene.CanTurnTo(way[i], direction))
        next.push_back(direction);
    }
    reached = std::move(next);
  }
  return !reached.empty();
}

// Whether the mill goes from one move to another by a link, and all the way through places where nothing ever
// stood, as in front of the blades' edges. There it may swing round.
bool IsLinkInAir(const Scene& scene, const std::vector<Move>& moves, size_t from, size_t to, Cloud& blank) {
  constexpr double kStep = 0.5;
  const std::vector<Move> way(moves.begin() + from, moves.begin() + to + 1);
  if (std::ranges::none_of(way, &Move::isLink)) return false;
  bool isInAir = true;
  Follow(way, kStep, scene.job.mill.flute, [&](const Pose& pose, size_t) {
    blank.VisitNear(pose, scene.tool.cutter, 0, [&](uint32_t i) {
      isInAir = isInAir && scene.tool.cutter.GetDistance(pose, blank.points[i]) > 0;
      return true;
    });
  });
  return isInAir;
}

}  // namespace

void MeasureTurns(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict) {
  for (size_t i = 0; i < moves.size(); ++i)
    verdict.tilt.Update(GetTilt(moves[i].axis) - scene.job.farthestTilt, i);
  struct Turn {
    double angle;
    size_t move, cutBegin, cutEnd;
  };
  std::vector<Turn> sharp;
  Cloud blank = MakeBlank(scene.job);
  // In full material a tool that swings round does harm on its way to the next cut, too.
  const auto isOnCut = [&](const Move& move) {
    return !move.isLink ||
           (scene.job.IsRoughing() && !move.isRapid && !Wheel::IsAboveTips(scene.GetCenter(move)));
  };
  for (size_t begin = 0, end = 0; begin < moves.size(); begin = end) {
    while (end < moves.size() && isOnCut(moves[end]) == isOnCut(moves[begin])) ++end;
    if (!isOnCut(moves[begin])) continue;
    const auto getStep = [&](size_t i) {
      return cadcam::Distance(scene.GetCenter(moves[i - 1]), scene.GetCenter(moves[i]));
    };
    double way = 0;
    for (size_t i = begin + 1, from = begin; i < end; ++i) {
      way += getStep(i);
      while (way > 1) way -= getStep(++from);
      const double angle = std::acos(std::min(1.0, moves[from].axis.Dot(moves[i].axis))) / kDegToRad;
      if (angle <= kMostTurn)
        verdict.turn.Update(angle, i);
      else if (!IsLinkInAir(scene, moves, from, i, blank))
        sharp.push_back({angle, i, begin, end});
    }
  }
  std::ranges::sort(sharp, std::greater(), &Turn::angle);

  // Where one blade has no room for less, the others haven't, either.
  constexpr size_t kMostLooks = 3;
  constexpr double kSamePlace = 8;
  const auto getPlace = [](const Point& tip) { return PlanePoint(std::hypot(tip.x, tip.y), tip.z); };
  std::vector<PlanePoint> seen;
  for (const Turn& turn : sharp) {
    const Move& move = moves[turn.move];
    const PlanePoint place = getPlace(move.tip);
    const auto isNear = [&](const PlanePoint& other) { return (other - place).Length() < kSamePlace; };
    if (std::ranges::any_of(seen, isNear)) continue;
    if (seen.size() == kMostLooks) break;
    seen.push_back(place);
    std::vector<Point> centers;
    for (size_t i = turn.cutBegin; i < turn.cutEnd; ++i) centers.push_back(scene.GetCenter(moves[i]));
    if (!HasRoom(scene, FollowCut(centers, turn.move - turn.cutBegin), move.axis)) continue;
    verdict.turn.Update(turn.angle, turn.move);
    break;
  }
}

}  // namespace trials
