#include <optional>

#include "mathdef/krangles.h"
#include "trials/judge.h"

namespace trials {
namespace {

using mathdef::kDegToRad;

struct Line {
  Point foot, way;

  double GetSquaredDistance(const Point& p) const {
    const Point from = p - foot;
    return (from - way * std::clamp(from.Dot(way) / way.SquaredLength(), 0.0, 1.0)).SquaredLength();
  }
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
      lines.push_back({foot, one.GetPlace(blade, place, 1, job.mill.radius) - foot});
    }
  }
  return lines;
}

// Whether the mill could touch the same place and lean less: along the cut, if it should be upright to that,
// to any side otherwise.
bool HasRoom(const Scene& scene, const Point& center, const Point& wanted, const std::optional<Point>& cut) {
  const Point along = cut ? *cut : cadcam::GetPerpendicular(wanted), side = wanted.Cross(along);
  const double widest = cut ? 30 : 28;
  for (double lead = -28; lead <= 28; lead += 7) {
    for (double tilt = -widest; tilt <= widest; tilt += widest / 4) {
      if (!cut && std::hypot(lead, tilt) > 29) continue;
      const double a = tilt * kDegToRad, b = lead * kDegToRad;
      const Point axis = (wanted * std::cos(a) + side * std::sin(a)) * std::cos(b) + along * std::sin(b);
      if (scene.IsFree(center, axis)) return true;
    }
  }
  return false;
}

}  // namespace

void MeasureLeaning(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict) {
  const double most = std::sin((scene.job.mill.IsBall() ? 30 : 50) * kDegToRad);
  const double beside = 2 * scene.job.mill.radius;
  const std::vector<Line> lines = GetBladeLines(scene.job);
  double straight = 0, leaning = 0, sinceLook = 1e9;
  bool hadRoom = false;
  for (size_t begin = 0, end = 0; begin < moves.size(); begin = end) {
    while (end < moves.size() && moves[end].isLink == moves[begin].isLink) ++end;
    if (moves[begin].isLink) continue;
    std::vector<Point> centers;
    for (size_t i = begin; i < end; ++i) centers.push_back(scene.GetCenter(moves[i]));
    size_t before = 0, after = 0;
    for (size_t i = 1; i < centers.size(); ++i) {
      if (moves[begin + i].isOnCleared) continue;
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

      const Point axis = moves[begin + i].axis;
      const Point upright = axis - along * axis.Dot(along);
      Point wanted = upright.Length() > 1e-6 ? upright.Normalized() : cadcam::GetPerpendicular(along);
      if (!lines.empty()) {
        const auto getDistance = [&](const Line& line) { return line.GetSquaredDistance(centers[i]); };
        const Line& nearest = *std::ranges::min_element(lines, {}, getDistance);
        // Between the blades nothing says how to lean.
        if (scene.job.IsRoughing() && getDistance(nearest) > std::pow(scene.job.bladeOffset + 1.2, 2))
          continue;
        wanted = nearest.way.Normalized();
      }
      const double step = getWay(i - 1), lean = axis.Cross(wanted).Length();
      straight += step;
      if (lean <= most) continue;
      if ((sinceLook += step) > 1) {
        hadRoom = HasRoom(scene, centers[i], wanted, lines.empty() ? std::optional(along) : std::nullopt);
        sinceLook = 0;
      }
      if (!hadRoom) continue;
      leaning += step;
      verdict.leanAt.Update(std::asin(std::min(1.0, lean)) / kDegToRad, begin + i);
    }
  }
  verdict.lean = straight > 0 ? leaning / straight : 0;
}

}  // namespace trials
