#include "engine/link/cutinsteps.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/link/collectplaces.h"
#include "engine/link/lifts.h"
#include "mathdef/krangles.h"

namespace {

using Point = CIntersectionPoint::Point;
using Points = std::vector<CIntersectionPoint>;
using Place = krSweptVolume::Place;

// What the cuts take higher up on the flutes than they may.
class HighStock {
 public:
  HighStock(const krBlankMap& blank, const krToolOutline& tool, const krStepOptions& options,
            const TPCuts& cuts, interact::krUpdateHandlerExecutant& progress)
      : blank_(blank), tool_(tool), options_(options) {
    if (blank_.IsEmpty()) return;
    stops_ = CollectPlaces<Stop>(cuts, [&](const CContour& contour, size_t cut, std::vector<Stop>& stops) {
      for (const Place& place :
           krSweptVolume::FindPlacesAtFeed(contour.points, tool.GetToolRadius(), tool.GetFluteLength()))
        stops.push_back({place, cut, place.time, Point(contour.points[place.time].normal)});
    });
    std::vector<Place> places;
    os::ReserveLarge(places, stops_.size());
    for (const Stop& stop : stops_) places.push_back({stop.tip, stop.axis, places.size()});
    cut_ = {tool, tool.GetFluteLength(), std::move(places)};
    isHigh_.resize(stops_.size());
    constexpr size_t kStretch = 256;  // stops that a thread takes at once
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(stops_.size() / kStretch + 1),
                        [&](int32_t number) {
                          progress.CheckAbort();
                          const size_t first = static_cast<size_t>(number) * kStretch;
                          Takers takers;
                          for (size_t i = first; i < std::min(first + kStretch, stops_.size()); ++i)
                            isHigh_[i] = FindTop(i, takers) > 0;
                        });
  }

  // For each point of a cut the top of what is taken on the way there, above the tip. 0 where that is no
  // higher than it may be.
  std::vector<double> FindTops(size_t cut, const Points& points) const {
    std::vector<double> tops(points.size());
    Takers takers;
    const auto [first, end] = std::ranges::equal_range(stops_, cut, {}, &Stop::cut);
    for (auto stop = first; stop != end; ++stop) {
      const auto number = static_cast<size_t>(stop - stops_.begin());
      if (isHigh_[number] && !points[stop->point].markFlag)
        tops[stop->point] = std::max(tops[stop->point], FindTop(number, takers));
    }
    return tops;
  }

  // On a way that comes before the cuts that are still to be asked for.
  void TakeOut(const Points& way) {
    auto places = krSweptVolume::FindPlaces(way, tool_.GetToolRadius(), tool_.GetFluteLength());
    for (Place& place : places) place.time = 0;
    cut_.Add(places);
  }

 private:
  // A place on the way to a point of a cut.
  struct Stop : Place {
    size_t cut, point;
    Point normal;
  };
  using Takers = std::vector<krSweptVolume::Taker>;  // one for each point that is looked at

  // Ahead, and to each side. Flutes may be deep in what stands farther aside: it is thin.
  static std::array<std::pair<double, double>, 5> MakeDirections() {
    std::array<std::pair<double, double>, 5> directions;
    double degrees = -50;
    for (auto& [cosine, sine] : directions) {
      cosine = std::cos(degrees * mathdef::kDegToRad);
      sine = std::sin(degrees * mathdef::kDegToRad);
      degrees += 25;
    }
    return directions;
  }

  double FindTop(size_t number, Takers& takers) const {
    // Of the tool's radius: how far the heights that are looked at lie from each other, and how deep in the
    // tool.
    constexpr double kSpacing = 0.5, kDepth = 0.04;
    if (number == 0 || stops_[number - 1].cut != stops_[number].cut) return 0;
    const Stop &before = stops_[number - 1], &stop = stops_[number];
    const double spacing = kSpacing * tool_.GetToolRadius(), least = options_.depth + spacing / 2;
    // The cut was planned for that ball.
    const Point lowest = stop.tip + (stop.axis - stop.normal) * tool_.GetToolRadius();
    size_t next = 0;
    for (double i = std::floor((tool_.GetFluteLength() - least) / spacing); i >= 0; --i) {
      const double height = least + i * spacing;
      const double reach = tool_.GetRadius(height) - kDepth * tool_.GetToolRadius();
      const Point center = stop.tip + stop.axis * height;
      if (blank_.GetDistance(center) > reach) continue;
      const Point move = before.GetMoveTo(stop, height), level = move - stop.axis * move.Dot(stop.axis);
      if (level.Length() <= move.Length() / 2) continue;  // it drills, and takes little with its side
      const Point ahead = level.Normalized(), side = stop.axis.Cross(ahead);
      for (const auto& [cosine, sine] : directions_) {
        const Point p = center + (ahead * cosine + side * sine) * reach;
        if ((p - lowest).Dot(stop.normal) <= options_.layerHeight) continue;
        if (next == takers.size()) takers.emplace_back();
        if (IsStanding(p, number, takers[next++])) return height + spacing / 2;
      }
    }
    return 0;
  }

  bool IsStanding(const Point& p, size_t time, krSweptVolume::Taker& nearby) const {
    return blank_.GetDistance(p) <= 0 && !cut_.Contains(p, time, nearby) && blank_.IsInside(p) &&
           !(options_.wasCutBefore && options_.wasCutBefore(p));
  }

  const std::array<std::pair<double, double>, 5> directions_ = MakeDirections();
  const krBlankMap& blank_;
  const krToolOutline& tool_;
  const krStepOptions& options_;
  std::vector<Stop> stops_;
  std::vector<char> isHigh_;  // before anything was taken out
  krSweptVolume cut_;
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
  HighStock stock(blank, tool, options, cuts, progress);
  size_t number = 0;
  const auto addSteps = [&](Points& points) {
    const std::vector<double> tops = stock.FindTops(number++, points);
    if (std::ranges::all_of(tops, [](double top) { return top <= 0; })) return;
    const StepsAboveCut above(points, tops, tool, options);
    Points all;
    size_t copied = 0;
    for (const Stretch& stretch : above.FindHigher({0, points.size() - 1}, 0)) {
      progress.CheckAbort();
      CContour steps;
      steps.points = above.Make(stretch);
      if (collisions.IsCollide(steps)) continue;
      stock.TakeOut(steps.points);
      for (; copied <= stretch.first; ++copied) all.push_back(points[copied]);
      all.insert(all.end(), steps.points.begin() + 1, steps.points.end());
    }
    if (copied == 0) return;
    all.insert(all.end(), points.begin() + static_cast<std::ptrdiff_t>(copied), points.end());
    points = std::move(all);
  };
  ForEachContour(cuts, [&](CContour& contour) { addSteps(contour.points); });
}
