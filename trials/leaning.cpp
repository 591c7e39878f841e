#include <optional>
#include <tuple>

#include "mathdef/krangles.h"
#include "trials/judge.h"
#include "trials/stock.h"

namespace trials {
namespace {

using mathdef::kDegToRad;

struct Line {
  Point foot, way, out;  // away from the blade

  double GetSquaredDistance(const Point& p) const {
    const Point from = p - foot;
    return (from - way * std::clamp(from.Dot(way) / way.SquaredLength(), 0.0, 1.0)).SquaredLength();
  }
  double GetLengthAbove(const Point& p) const { return (foot + way - p).Dot(way) / way.Length(); }
};

// Where the mill's centre is while its side lies along the straight lines of a blade. None if the job wants
// the mill upright to its cuts.
std::vector<Line> GetBladeLines(const RandomJob& job) {
  std::vector<Line> lines;
  if (job.kind != Kind::FinishAlong && job.kind != Kind::RoughAlong && job.kind != Kind::Swarf) return lines;
  for (int blade = 0; blade < job.wheel.bladeCount; ++blade) {
    const Wheel one = job.GetBlade(blade);
    for (int place = 0; place < Wheel::kPlaces; place += 2) {
      const Point foot = one.GetPlace(blade, place, 0, job.mill.radius);
      lines.push_back({foot, one.GetPlace(blade, place, 1, job.mill.radius) - foot,
                       (foot - one.GetPlace(blade, place, 0)).Normalized()});
    }
  }
  return lines;
}

const Line& FindNearest(const std::vector<Line>& lines, const Point& p) {
  return *std::ranges::min_element(lines, {}, [&](const Line& line) { return line.GetSquaredDistance(p); });
}

// What roughing has left up to a move. Shank and holder have no room in it.
class StandingStock {
 public:
  StandingStock(const Scene& scene, const std::vector<Move>& moves)
      : scene_(scene), moves_(moves), stock_(MakeBlank(scene.job.wheel)) {}

  void GoOnTo(size_t move) {
    const std::vector<Move> way(&moves_[done_], &moves_[move] + 1);
    Follow(way, 0.6, scene_.job.mill.flute, [&](const Pose& pose, size_t i) {
      if (!way[i].isRapid) CutStock(scene_.tool, pose, stock_);
    });
    done_ = move;
    allowed_ = std::max(kGrazing, GetDepth(moves_[move]));
  }
  // No deeper in it than the mill is at that move.
  bool IsFree(const Point& center, const Point& axis) {
    return GetDepth({center - axis * scene_.job.mill.radius, axis}) <= allowed_;
  }

 private:
  static constexpr double kGrazing = 0.1;

  double GetDepth(const Pose& pose) {
    double depth = 0;
    for (const Body* body : {&scene_.tool.shank, &scene_.tool.holder}) {
      stock_.VisitNear(pose, *body, 0, [&](uint32_t k) {
        depth = std::max(depth, -body->GetDistance(pose, stock_.points[k]));
        return true;
      });
    }
    return depth;
  }

  const Scene& scene_;
  const std::vector<Move>& moves_;
  Cloud stock_;
  size_t done_ = 0;
  double allowed_ = kGrazing;
};

// Away from the hub, at a right angle to the layer: that turns about the wheel's axis. A mill that leans
// below it would have its side in what later layers cut.
Point GetWayUp(const Point& center, const Point& cut) {
  constexpr double kLeastAcross = 0.3;
  const Point fromHub = Wheel::GetWayFromHub(center).second;
  const Point up = Point(-center.y, center.x, 0).Normalized().Cross(cut);
  if (up.Length() < kLeastAcross) return fromHub;  // the cut runs round the wheel
  return up.Normalized() * (up.Dot(fromHub) < 0 ? -1 : 1);
}

// Whether the mill could touch the same place and lean less: along the cut, if it should be upright to that,
// to any side otherwise. A blade may want it to lead by more than the job allows, but no farther.
bool HasRoom(const Scene& scene, StandingStock* stock, const Point& center, const Point& wanted,
             const Point& cut, bool isUprightToCut) {
  const Point along = isUprightToCut ? cut : cadcam::GetPerpendicular(wanted), side = wanted.Cross(along);
  const double widest = isUprightToCut ? 30 : 28, wantedLead = wanted.Dot(cut);
  const double least = std::min(std::sin(scene.job.minLead * kDegToRad), wantedLead) - 1e-6;
  const double most = std::max(std::sin(scene.job.maxLead * kDegToRad), wantedLead) + 1e-6;
  const Point up = GetWayUp(center, cut);
  for (double lead = -28; lead <= 28; lead += 7) {
    for (double tilt = -widest; tilt <= widest; tilt += widest / 4) {
      if (!isUprightToCut && std::hypot(lead, tilt) > 29) continue;
      const double a = tilt * kDegToRad, b = lead * kDegToRad;
      const Point axis = (wanted * std::cos(a) + side * std::sin(a)) * std::cos(b) + along * std::sin(b);
      if (axis.Dot(cut) >= least && axis.Dot(cut) <= most && axis.Dot(up) >= -1e-6 &&
          scene.IsFree(center, axis) && (!stock || stock->IsFree(center, axis)))
        return true;
    }
  }
  return false;
}

// Places of a cut along which the mill leans, a millimetre or more from each other.
struct LeaningCut {
  struct Place {
    Point center, along, wanted;
    bool counts;  // whether leaning there does
  };
  std::vector<Place> places;
  double leaning = 0;
  bool isUprightToCut = false;  // then no place has a wanted direction
};

std::vector<LeaningCut::Place> FollowCut(const std::vector<Point>& centers, const std::vector<bool>& counts,
                                         const std::vector<Line>& lines) {
  std::vector<LeaningCut::Place> places;
  for (size_t i = 0; i < centers.size(); ++i) {
    if (places.empty() || cadcam::Distance(places.back().center, centers[i]) >= 1)
      places.push_back({centers[i],
                        {},
                        lines.empty() ? Point() : FindNearest(lines, centers[i]).way.Normalized(),
                        counts[i]});
  }
  for (size_t i = 0; i < places.size(); ++i) {
    const Point& next = places[std::min(i + 1, places.size() - 1)].center;
    const Point& before = places[i ? i - 1 : 0].center;
    // Detours for the shank come back the way they went.
    places[i].along =
        ((cadcam::Distance(before, next) > 1e-6 ? next : places[i].center) - before).Normalized();
  }
  return places;
}

// Between two poses that are free: the mill can't leap over a clamp.
bool CanTurn(const Scene& scene, const Point& fromCenter, const Point& from, const Point& toCenter,
             const Point& to) {
  constexpr double kStep = 3 * kDegToRad;
  const int steps = static_cast<int>(std::ceil(mathdef::GetAngle3d(from, to) / kStep));
  for (int i = 1; i < steps; ++i) {
    const double share = static_cast<double>(i) / steps;
    const Point axis = mathdef::TurnTowards(from, to, share);
    // Straight ways between the two places may cut corners of the blade.
    if (!scene.IsFree(fromCenter, axis) && !scene.IsFree(toCenter, axis)) return false;
  }
  return true;
}

// On so many millimetres the mill has to lean, whatever way it takes from direction to direction: past a
// clamp it may have to turn round to the other side, and below a shroud what is free may be a dead end. None
// where the lead limits and turns of 10 degrees in a millimetre leave no way at all.
std::optional<double> FindLeastLeaning(const Scene& scene, const LeaningCut& cut, double most) {
  // Some 3 degrees from each other. Below shrouds mills find narrow slits; and upright ones have to lean
  // there only.
  const size_t count = cut.isUprightToCut || scene.job.shroudFillet > 0 ? 24000 : 6000;
  constexpr double kNone = 1e9;
  constexpr double kTurn = 10.5 * kDegToRad;  // the net is coarse
  // By which mills may leave the limits of the lead where nothing else is free.
  constexpr double kSlack = 10 * kDegToRad;
  const double minLead = std::sin(std::max(-mathdef::kPi / 2, scene.job.minLead * kDegToRad - kSlack));
  const double maxLead = std::sin(std::min(mathdef::kPi / 2, scene.job.maxLead * kDegToRad + kSlack));
  const std::vector<Point> directions = SpreadDirections(static_cast<int>(count));
  std::vector<double> sums(count, 0), before;
  Point last = cut.places.front().center;
  for (const auto& [center, along, wanted, counts] : cut.places) {
    const double step = cadcam::Distance(last, center);
    const double nearest = std::cos(std::min(mathdef::kPi, kTurn * step)) - 1e-12;
    const double wantedLead = wanted.Dot(along);
    const double least = std::min(minLead, wantedLead) - 1e-6;
    const double highest = std::max(maxLead, wantedLead) + 1e-6;
    before.swap(sums);
    sums.assign(count, kNone);
    std::vector<size_t> reached;
    for (size_t j = 0; j < count; ++j) {
      if (before[j] < kNone) reached.push_back(j);
    }
    for (size_t i = 0; i < count; ++i) {
      const Point& axis = directions[i];
      if (axis.Dot(along) < least || axis.Dot(along) > highest) continue;
      if (counts && axis.Dot(wanted) < 0) continue;
      std::vector<std::tuple<double, double, size_t>> origins;  // a heap: mostly the best one will do
      for (const size_t j : reached) {
        const double cosine = directions[j].Dot(axis);
        if (cosine >= nearest) origins.emplace_back(before[j], -cosine, j);
      }
      if (origins.empty() || !scene.IsFree(center, axis)) continue;
      std::ranges::make_heap(origins, std::greater());
      while (!origins.empty() &&
             !CanTurn(scene, last, directions[std::get<2>(origins.front())], center, axis)) {
        std::ranges::pop_heap(origins, std::greater());
        origins.pop_back();
      }
      const double lean = cut.isUprightToCut ? std::abs(axis.Dot(along)) : axis.Cross(wanted).Length();
      if (!origins.empty()) sums[i] = std::get<0>(origins.front()) + (counts && lean > most ? step : 0);
    }
    last = center;
  }
  const double least = *std::ranges::min_element(sums);
  return least < kNone ? std::optional(least) : std::nullopt;
}

// The part of the leaning that the mill could do without, by the cuts that lean most.
double GetNeedlessShare(const Scene& scene, std::vector<LeaningCut> cuts, double most) {
  constexpr size_t kMostLooks = 4;
  std::ranges::sort(cuts, std::greater(), &LeaningCut::leaning);
  double leaning = 0, needless = 0;
  for (size_t i = 0; i < std::min(kMostLooks, cuts.size()); ++i) {
    leaning += cuts[i].leaning;
    const auto least = FindLeastLeaning(scene, cuts[i], most);
    needless += std::max(0.0, cuts[i].leaning - least.value_or(0));
  }
  return leaning > 0 ? needless / leaning : 1;
}

// How far the mill's side stays off the blade on average, once it is pushed out of it.
struct Gap {
  double mean = 1e9, push = 0;
  int heights = 0;  // at which the mill stands beside the blade

  // A mill that turns away from the blade has only its tip beside it.
  bool IsAsCloseAs(const Gap& other) const {
    constexpr double kSame = 0.05;
    return heights > 1 && 2 * heights > other.heights && mean <= other.mean + kSame;
  }
};

Gap GetGap(const Scene& scene, const Point& center, const Point& axis) {
  constexpr double kStep = 2, kSquare = 0.25;
  const Mill& mill = scene.job.mill;
  const double slope = std::tan(mill.taper * kDegToRad);
  Gap gap;
  double sum = 0;
  for (double height = 0; height < mill.flute - mill.radius; height += kStep) {
    const Point place = center + axis * height;
    const auto nearest = scene.toBlades.FindClosest(place);
    // Beside fillets, and above the blade, there is nothing to lie against.
    if (std::abs((place - nearest.closest).Dot(axis)) > kSquare * nearest.distance) continue;
    const double distance = scene.IsInBlade(place) ? -nearest.distance : nearest.distance;
    const double here = distance - mill.radius - height * slope;
    gap.push = std::max(gap.push, -here);
    sum += here;
    ++gap.heights;
  }
  if (gap.heights > 0) gap.mean = sum / gap.heights + gap.push;
  return gap;
}

// Beside a blade whose lines lie askew to the cut, a mill may lean as they do, stand upright to the cut, or
// anything between.
class Side {
 public:
  Side(const Line& line, const Point& cut)
      : out_(line.out), along_((cut - out_ * out_.Dot(cut)).Normalized()), up_(out_.Cross(along_)) {
    if (up_.Dot(line.way) < 0) up_ = -up_;
    const double lead = GetLead(line.way);
    least_ = std::min(0.0, lead);
    most_ = std::max(0.0, lead);
  }
  // In radians.
  double GetLean(const Point& axis) const {
    const double lead = GetLead(axis);
    return std::max(least_ - lead, lead - most_);
  }
  // Whether the mill would lie along the blade as closely while it leans clearly less to the same side.
  bool HasRoom(const Scene& scene, const Point& center, const Point& axis) const {
    constexpr double kMostLead = 28 * kDegToRad, kClearlyLess = 10 * kDegToRad, kMostTilt = 14;
    const bool isBehind = GetLead(axis) < least_;
    const double most = std::min(kMostLead, GetLean(axis) - kClearlyLess);
    const double first = least_ - (isBehind ? most : 0), last = most_ + (isBehind ? 0 : most);
    const Gap here = GetGap(scene, center, axis);
    for (double lead = first; lead <= last; lead += 7 * kDegToRad) {
      const Point upright = up_ * std::cos(lead) + along_ * std::sin(lead);
      for (double tilt = -kMostTilt; tilt <= kMostTilt; tilt += 0.25) {
        const Point other = upright * std::cos(tilt * kDegToRad) + out_ * std::sin(tilt * kDegToRad);
        const Gap gap = GetGap(scene, center, other);
        if (gap.IsAsCloseAs(here) && scene.IsFree(center + out_ * gap.push, other)) return true;
      }
    }
    return false;
  }

 private:
  double GetLead(const Point& way) const { return std::atan2(way.Dot(along_), way.Dot(up_)); }

  Point out_, along_, up_;
  double least_ = 0, most_ = 0;
};

// Detours go up along the axis, cut ahead where the shank is to pass, and come back the way they went. They
// lie beside no flank, and with other directions they would miss the shank's way. Returns the moves of a cut
// that belong to none.
std::vector<size_t> LeaveOutDetours(const std::vector<Move>& moves, size_t begin, size_t end) {
  constexpr double kSame = 1e-4;
  std::vector<size_t> kept;
  for (size_t i = begin; i < end; ++i) {
    kept.push_back(i);
    const Move& start = moves[i];
    if (i + 1 == end || (moves[i + 1].tip - start.tip).Dot(start.axis) < 1 ||
        (moves[i + 1].tip - start.tip).Normalized().Cross(start.axis).Length() > kSame)
      continue;
    size_t back = i + 1;
    while (back < end && cadcam::Distance(moves[back].tip, start.tip) > kSame) ++back;
    if (back < end) i = back;
  }
  return kept;
}

// Returns the cuts that lean. The stock may be missing.
std::vector<LeaningCut> FindLeaning(const Scene& scene, const std::vector<Move>& moves, StandingStock* stock,
                                    double most, Verdict& verdict) {
  verdict.leanAt = {};
  const double beside = 2 * scene.job.mill.radius;
  const std::vector<Line> lines = GetBladeLines(scene.job);
  double straight = 0, leaning = 0, sinceLook = 1e9;
  bool hadRoom = false;
  std::vector<LeaningCut> cuts;
  for (size_t begin = 0, end = 0; begin < moves.size(); begin = end) {
    while (end < moves.size() && moves[end].isLink == moves[begin].isLink) ++end;
    if (moves[begin].isLink) continue;
    std::vector<Point> centers;
    const std::vector<size_t> numbers = LeaveOutDetours(moves, begin, end);
    for (const size_t i : numbers) centers.push_back(scene.GetCenter(moves[i]));
    std::vector<bool> counts(centers.size());
    double leaningHere = 0;
    size_t before = 0, after = 0;
    for (size_t i = 1; i < centers.size(); ++i) {
      if (moves[numbers[i]].isOnCleared) continue;
      const auto getWay = [&](size_t j) { return cadcam::Distance(centers[j], centers[i]); };
      while (before + 1 < i && getWay(before + 1) > beside) ++before;
      after = std::max(after, i);
      while (after + 1 < centers.size() && getWay(after) < beside) ++after;
      const auto isUsable = [&](size_t j) { return getWay(j) > beside / 2 && getWay(j) < 2 * beside; };
      if (!isUsable(before) || !isUsable(after)) continue;  // at an end
      const Point in = (centers[i] - centers[before]).Normalized();
      const Point out = (centers[after] - centers[i]).Normalized();
      if (in.Dot(out) < std::cos(20 * kDegToRad)) continue;
      const Point along = (in + out).Normalized();

      const Point axis = moves[numbers[i]].axis;
      const Point upright = axis - along * axis.Dot(along);
      std::optional<Side> side;
      Point wanted = upright.Length() > 1e-6 ? upright.Normalized() : cadcam::GetPerpendicular(along);
      if (!lines.empty()) {
        const Line& nearest = FindNearest(lines, centers[i]);
        // Between the blades nothing says how to lean.
        if (scene.job.IsRoughing() &&
            nearest.GetSquaredDistance(centers[i]) > std::pow(scene.job.bladeOffset + 1.2, 2))
          continue;
        // Nor does a blade beside whose top there is nothing but the ball.
        if (nearest.GetLengthAbove(centers[i]) < scene.job.mill.radius) continue;
        wanted = nearest.way.Normalized();
        if (scene.job.kind == Kind::Swarf) side.emplace(nearest, along);
      }
      const double step = getWay(i - 1);
      const double lean = side ? std::sin(std::clamp(side->GetLean(axis), 0.0, mathdef::kPi / 2))
                               : axis.Cross(wanted).Length();
      straight += step;
      const bool leans = lean > most;
      if (leans && (sinceLook += step) > 1) {
        // Along a blade that is nearly flat there the mill may lie in several ways.
        const bool liesAlong = !lines.empty() && !side &&
                               GetGap(scene, centers[i], axis).IsAsCloseAs(GetGap(scene, centers[i], wanted));
        if (stock) stock->GoOnTo(numbers[i]);
        hadRoom = side ? side->HasRoom(scene, centers[i], axis)
                       : !liesAlong && HasRoom(scene, stock, centers[i], wanted, along, lines.empty());
        sinceLook = 0;
      }
      counts[i] = !leans || hadRoom;
      if (!leans || !hadRoom) continue;
      leaning += step;
      leaningHere += step;
      verdict.leanAt.Update(std::asin(std::min(1.0, lean)) / kDegToRad, numbers[i]);
    }
    if (leaningHere > 0 && scene.job.kind != Kind::Swarf)
      cuts.push_back({FollowCut(centers, counts, lines), leaningHere, lines.empty()});
  }
  verdict.lean = straight > 0 ? leaning / straight : 0;
  return cuts;
}

}  // namespace

void MeasureLeaning(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict) {
  constexpr double kMuch = 0.05;  // less isn't worth a closer look
  const double most = std::sin((scene.job.mill.IsBall() ? 30 : 50) * kDegToRad);
  std::vector<LeaningCut> cuts = FindLeaning(scene, moves, nullptr, most, verdict);
  if (verdict.lean > kMuch && scene.job.IsRoughing()) {
    StandingStock stock(scene, moves);
    cuts = FindLeaning(scene, moves, &stock, most, verdict);
  }
  if (verdict.lean > kMuch && !cuts.empty()) verdict.lean *= GetNeedlessShare(scene, std::move(cuts), most);
}

}  // namespace trials
