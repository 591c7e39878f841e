#include "engine/link/cutinsteps.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/link/collectplaces.h"
#include "engine/link/krdetouredcut.h"
#include "engine/link/lifts.h"
#include "mathdef/krangles.h"

namespace {

using Point = CIntersectionPoint::Point;
using Points = std::vector<CIntersectionPoint>;

// What the cuts take higher up on the flutes than they may.
class HighStock {
 public:
  HighStock(const krBlankMap& blank, const krToolOutline& tool, const krStepOptions& options,
            const std::vector<CContour*>& cuts, interact::krUpdateHandlerExecutant& progress)
      : tool_(tool), options_(options), stock_(blank, tool, cuts) {
    const auto& stops = stock_.GetStops();
    isHigh_.resize(stops.size());
    krShrinkingStock::ForEachStretch(0, stops.size(), progress, [&](size_t first, size_t end) {
      Takers takers;
      for (size_t i = first; i < end; ++i) isHigh_[i] = FindTop(i, cuts[stops[i].cut]->points, takers) > 0;
    });
  }

  krShrinkingStock& GetStock() { return stock_; }

  // For each point of a cut the top of what is taken on the way there, above the tip. 0 where that is no
  // higher than it may be.
  std::vector<double> FindTops(size_t cut, const Points& points) const {
    std::vector<double> tops(points.size());
    Takers takers;
    for (size_t i = stock_.GetFirstStop(cut), end = stock_.GetFirstStop(cut + 1); i < end; ++i) {
      const size_t point = stock_.GetStops()[i].point;
      if (isHigh_[i] && !points[point].markFlag)
        tops[point] = std::max(tops[point], FindTop(i, points, takers));
    }
    return tops;
  }

 private:
  static constexpr size_t kDirections = 5;
  // What took the last point in each direction mostly takes the one below it, too.
  using Takers = std::array<krShrinkingStock::Taker, kDirections>;

  // Ahead, and to each side. Flutes may be deep in what stands farther aside: it is thin.
  static std::array<std::pair<double, double>, kDirections> MakeDirections() {
    std::array<std::pair<double, double>, kDirections> directions;
    double degrees = -50;
    for (auto& [cosine, sine] : directions) {
      cosine = std::cos(degrees * mathdef::kDegToRad);
      sine = std::sin(degrees * mathdef::kDegToRad);
      degrees += 25;
    }
    return directions;
  }

  // Of a stop on the cut that has these points.
  double FindTop(size_t number, const Points& points, Takers& takers) const {
    const auto& stops = stock_.GetStops();
    if (number == 0 || stops[number - 1].cut != stops[number].cut) return 0;
    const krShrinkingStock::Stop &before = stops[number - 1], &stop = stops[number];
    const double spacing = krShrinkingStock::kSpacing * tool_.GetToolRadius();
    const double least = options_.depth + spacing / 2;
    // The cut was planned for that ball.
    const Point normal(points[stop.point].normal);
    const Point lowest = stop.tip + (stop.axis - normal) * tool_.GetToolRadius();
    for (double i = std::floor((tool_.GetFluteLength() - least) / spacing); i >= 0; --i) {
      const double height = least + i * spacing;
      const double reach = tool_.GetRadius(height) - krShrinkingStock::kDepth * tool_.GetToolRadius();
      const Point center = stop.tip + stop.axis * height;
      if (stock_.GetDistance(center, number) > reach) continue;
      const Point move = before.GetMoveTo(stop, height), level = move - stop.axis * move.Dot(stop.axis);
      if (level.Length() <= move.Length() / 2) continue;  // it drills, and takes little with its side
      const Point ahead = level.Normalized(), side = stop.axis.Cross(ahead);
      for (size_t k = 0; k < kDirections; ++k) {
        const auto& [cosine, sine] = directions_[k];
        const Point p = center + (ahead * cosine + side * sine) * reach;
        if ((p - lowest).Dot(normal) <= options_.layerHeight) continue;
        if (stock_.IsStanding(p, number, takers[k])) return height + spacing / 2;
      }
    }
    return 0;
  }

  const std::array<std::pair<double, double>, kDirections> directions_ = MakeDirections();
  const krToolOutline& tool_;
  const krStepOptions& options_;
  krShrinkingStock stock_;
  std::vector<char> isHigh_;  // before anything was taken out
};

// Of a cut, with the top of what is taken there.
struct Stretch {
  size_t first, last;
  double top = 0;
};

// Ways above a cut on which the tool takes what is too high for it.
class StepsAboveCut {
 public:
  StepsAboveCut(const Points& points, const std::vector<double>& tops, const krToolOutline& tool,
                const krStepOptions& options)
      : points_(points),
        tops_(tops),
        toolRadius_(tool.GetToolRadius()),
        options_(options),
        step_(kStep * options.depth) {}

  // Those parts of a stretch where more than that height is taken.
  std::vector<Stretch> FindHigher(const Stretch& stretch, double height) const {
    const double shortestGap = 4 * toolRadius_;  // going up and down again takes longer
    std::vector<Stretch> higher;
    double gap = 0;
    for (size_t i = stretch.first + 1; i <= stretch.last; ++i) {
      gap = points_[i].markFlag ? 1e308 : gap + Distance(points_[i - 1].position, points_[i].position);
      if (tops_[i] <= height) continue;
      if (higher.empty() || gap > shortestGap) higher.push_back({i - 1, i});
      higher.back().last = i;
      higher.back().top = std::max(higher.back().top, tops_[i]);
      gap = 0;
    }
    std::erase_if(higher, [&](const Stretch& part) { return MeasureLength(part) < toolRadius_ / 2; });
    return higher;
  }

  // From the stretch's first point back to it.
  Points Make(const Stretch& stretch) const {
    Points steps{LiftPoint(points_[stretch.first], {})};
    GoAndReturn(stretch, step_, steps);
    steps.push_back(steps.front());
    return steps;
  }

 private:
  static constexpr double kStep = 0.85;  // of the depth: below a ball something stays beside its way

  double MeasureLength(const Stretch& stretch) const {
    double length = 0;
    for (size_t i = stretch.first + 1; i <= stretch.last; ++i)
      length += Distance(points_[i - 1].position, points_[i].position);
    return length;
  }

  // On two levels, if the upper one is needed; the lower one is lifted by that much.
  void GoAndReturn(const Stretch& stretch, double lift, Points& steps) const {
    const double upperLift = stretch.top > lift + options_.depth ? lift + step_ : lift;
    const std::span way(&points_[stretch.first], &points_[stretch.last] + 1);
    const auto getLifts = [&](double least) {
      return FindLifts(way, least, toolRadius_, options_.fastestTurn);
    };
    const auto add = [&](size_t i, const std::vector<double>& lifts) {
      steps.push_back(LiftPoint(points_[i], Point(points_[i].toolAxis) * lifts[i - stretch.first]));
    };
    const std::vector<double> there = getLifts(upperLift), back = getLifts(lift);
    const std::vector<Stretch> higher = FindHigher(stretch, upperLift + options_.depth);
    auto next = higher.begin();
    for (size_t i = stretch.first; i <= stretch.last; ++i) {
      add(i, there);
      if (next == higher.end() || next->first != i) continue;
      GoAndReturn(*next++, upperLift + step_, steps);
      add(i, there);
    }
    for (size_t i = stretch.last + 1; i-- > stretch.first;) add(i, back);
  }

  const Points& points_;
  const std::vector<double>& tops_;
  const double toolRadius_;
  const krStepOptions& options_;
  const double step_;
};

}  // namespace

void CutInSteps(const krBlankMap& blank, const krToolOutline& tool, const krStepOptions& options,
                TPCuts& cuts, krLinkCollisionUtils& collisions,
                interact::krUpdateHandlerExecutant& progress) {
  const std::vector<CContour*> contours = GetContours(cuts);
  HighStock stock(blank, tool, options, contours, progress);
  for (size_t i = 0; i < contours.size(); ++i) {
    Points& points = contours[i]->points;
    progress.SetFraction(static_cast<double>(i) / static_cast<double>(contours.size()));
    const std::vector<double> tops = stock.FindTops(i, points);
    if (std::ranges::all_of(tops, [](double top) { return top <= 0; })) continue;
    const StepsAboveCut above(points, tops, tool, options);
    krDetouredCut cut(points, collisions, stock.GetStock());
    for (const Stretch& stretch : above.FindHigher({0, points.size() - 1}, 0)) {
      progress.CheckAbort();
      CContour steps;
      steps.points = above.Make(stretch);
      cut.Add(stretch.first, steps);
    }
    cut.Finish();
  }
}
