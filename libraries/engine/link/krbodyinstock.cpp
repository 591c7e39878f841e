#include "engine/link/krbodyinstock.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <ranges>

#include "engine/link/collectplaces.h"
#include "mathdef/krangles.h"

namespace {

using Point = CIntersectionPoint::Point;

// Of the tool's radius: how far the points that are looked at lie from each other, and how deep in the tool.
// Points may pass by the edge of what stands: much less is cut away than would be told of.
constexpr double kSpacing = 0.5, kDepth = 0.04, kToldDepth = 0.09;
constexpr size_t kCells = 128;  // along each side of the table of distances

// Of the tool's axis, at a height above the tip.
Point GetMove(const krSweptVolume::Place& from, const krSweptVolume::Place& to, double height) {
  return to.tip - from.tip + (to.axis - from.axis) * height;
}

// Points round the tool's axis, a little below its surface.
struct Ring {
  double height, radius;
  double spacing;
  std::vector<cadcam::krTPoint2d<double>> points{};  // ahead and to the side
  double slack = 0;                                  // by so much higher it is in the tool, too
};

// Only where the tool gets wider something may meet it that hasn't met its front.
Ring MakeRing(double height, double radius, double spacing, bool isWhole) {
  const int half = std::max(4, static_cast<int>(std::ceil(mathdef::kPi * radius / spacing)));
  Ring ring{height, radius, mathdef::kPi * radius / half};
  for (int i = 0; i < (isWhole ? 2 * half : half + 1); ++i) {
    const double angle = mathdef::kPi * i / half;
    ring.points.emplace_back(radius * std::sin(angle), radius * std::cos(angle));
  }
  return ring;
}

// Above the flutes, up to this length.
std::vector<Ring> MakeRings(const krToolOutline& tool, double length) {
  const double depth = kDepth * tool.GetToolRadius();
  const double spacing = kSpacing * tool.GetToolRadius(), flutes = tool.GetFluteLength();
  std::vector<Ring> rings;
  for (double height = flutes + depth; height < std::min(length, tool.GetLength()); height += depth / 2) {
    const double radius = std::min(tool.GetRadius(height), tool.GetRadius(height - 0.99 * depth)) - depth;
    const double last = rings.empty() ? tool.GetWidestRadius(flutes - depth) : rings.back().radius;
    if (!rings.empty() && height < rings.back().height + spacing && radius >= last &&
        radius < last + spacing / 2) {
      rings.back().slack = height - rings.back().height;
    } else if (radius > 0) {
      const double apart = std::max(spacing, radius / 8);  // holders are large, also those of fine mills
      for (double inner = radius - apart; inner > last; inner -= apart)
        rings.push_back(MakeRing(height, inner, apart, true));
      rings.push_back(MakeRing(height, radius, apart, radius > last));
    }
  }
  return rings;
}

}  // namespace

// Follows a whole job, or only its links.
class krBodyInStock::Search {
 public:
  Search(const krBodyInStock& owner, const TPCuts& cuts, Ways ways)
      : owner_(owner),
        rings_(MakeRings(owner.tool_, owner.options_.length)),
        toolRadius_(owner.tool_.GetToolRadius()) {
    if (owner.distances_.empty() || rings_.empty()) return;
    const krToolOutline& tool = owner.tool_;
    const auto addPlaces = [&](const CContour& contour, size_t number, std::vector<Stop>& stops) {
      const bool isLookedAt = ways == Ways::All || contour.linkType || contour.sectionKind;
      const auto& points = contour.points;
      for (auto from = points.begin(), to = from; from != points.end(); from = to) {
        to = std::find_if(from + 1, points.end(), [](const CIntersectionPoint& p) { return p.markFlag; });
        if (to - from < 2) continue;
        for (const Place& place :
             krSweptVolume::FindPlaces({from, to}, tool.GetToolRadius(), tool.GetFluteLength()))
          stops.push_back(
              {place, number, static_cast<size_t>(from - points.begin()) + place.time, isLookedAt});
      }
    };
    stops_ = CollectPlaces<Stop>(cuts, addPlaces);
    std::vector<Place> places;
    os::ReserveLarge(places, stops_.size());
    for (const Stop& stop : stops_) places.push_back({stop.tip, stop.axis, places.size()});
    cut_ = {tool, tool.GetFluteLength(), std::move(places)};
  }

  // Only what reaches so much deeper than the rings counts, in radii of the tool. Of rings that are wider
  // than the widest no hits are listed: they are followed only until anything is met.
  struct Question {
    double deeper, widest;
  };
  struct Answer {
    bool isAnythingMet;
    std::vector<Hit> hits;  // in their order
  };
  Answer FindHits(const Question& question, interact::krUpdateHandlerExecutant& progress) const {
    std::atomic<bool> isAnythingMet = false;
    constexpr size_t kStretch = 512;
    std::vector<std::vector<Hit>> hits(stops_.size() / kStretch + 1);
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(hits.size()), [&](int32_t number) {
      progress.CheckAbort();
      const size_t first = static_cast<size_t>(number) * kStretch;
      Look look{question, isAnythingMet, hits[static_cast<size_t>(number)]};
      for (const Ring& ring : rings_) look.nearby.emplace_back(ring.points.size());
      for (size_t i = first + 1; i <= first + kStretch && i < stops_.size(); ++i) {
        if (stops_[i].isLookedAt) LookAlong(i, look);
      }
    });
    std::vector<Hit> all;
    for (const auto& some : hits) all.insert(all.end(), some.begin(), some.end());
    return {isAnythingMet, std::move(all)};
  }

 private:
  struct Stop : Place {
    size_t contour, point;
    bool isLookedAt;
  };
  using Nearby = std::vector<const Place*>;  // that took the points of a ring at the last stop
  struct Look {
    Question question;
    std::atomic<bool>& isAnythingMet;
    std::vector<Hit>& hits;
    std::vector<Nearby> nearby{};
  };

  // From 0 to 1. What cuts leave is often long and thin, and would pass between points that stay where they
  // are. They move by the place, not by the time: with links and detours the same ones are looked at again.
  double Scatter(const Stop& stop, double factor) const {
    const double number = 100 * factor * stop.tip.Dot({1, std::numbers::e, std::numbers::pi}) / toolRadius_;
    return number - std::floor(number);
  }

  void LookAlong(size_t time, Look& look) const {
    const Stop& stop = stops_[time];
    const double share = Scatter(stop, std::numbers::phi);
    double clearHeight = 0, clearRadius = 0;  // of a ball on the axis that has nothing of the blank in it
    for (size_t i = 0; i < rings_.size(); ++i) {
      const Ring& ring = rings_[i];
      if (ring.radius > look.question.widest && look.isAnythingMet) continue;
      const double height = ring.height + ring.slack * share, above = height - clearHeight;
      if (above * above + ring.radius * ring.radius < clearRadius * clearRadius) continue;
      clearHeight = height;
      clearRadius = owner_.GetDistance(stop.tip + stop.axis * height);
      if (clearRadius <= ring.radius) LookRound(ring, height, time, look.nearby[i], look);
    }
  }

  bool IsStanding(const Point& p, size_t time, const Place*& nearby) const {
    const auto& wasCutBefore = owner_.options_.wasCutBefore;
    return owner_.blank_.IsInside(p) && !cut_.Contains(p, time + 1, nearby) &&
           !(wasCutBefore && wasCutBefore(p));
  }

  void LookRound(const Ring& ring, double height, size_t time, Nearby& nearby, Look& look) const {
    const Stop& stop = stops_[time];
    const Point center = stop.tip + stop.axis * height;
    const Point move = GetMove(stops_[time - 1], stop, height), across = stop.axis.Cross(move);
    const bool isAlongAxis = across.Length() < 1e-4 * toolRadius_;
    if (isAlongAxis && move.Dot(stop.axis) > 0) return;  // it goes where it was
    const Point straight = isAlongAxis ? cadcam::GetPerpendicular(stop.axis) : across.Normalized();
    const double turn = (Scatter(stop, std::numbers::sqrt2) - 0.5) * ring.spacing / ring.radius;
    const Point side = straight * std::cos(turn) + straight.Cross(stop.axis) * std::sin(turn);
    const Point ahead = side.Cross(stop.axis);
    const double deeper = look.question.deeper * toolRadius_;
    for (size_t i = 0; i < ring.points.size(); ++i) {
      const Point p = center + ahead * ring.points[i].x + side * ring.points[i].y;
      if (const double distance = owner_.GetDistance(p); distance > 0) {
        i += static_cast<size_t>(distance / ring.spacing);
      } else if (IsStanding(p, time, nearby[i])) {
        const Point deep = p + (center - p) * (deeper / ring.radius) + stop.axis * deeper;
        if (deeper > 0 && !IsStanding(deep, time, nearby[i])) continue;
        look.isAnythingMet = true;
        if (ring.radius <= look.question.widest) look.hits.push_back({p, height, stop.contour, stop.point});
      }
    }
  }

  const krBodyInStock& owner_;
  const std::vector<Ring> rings_;
  const double toolRadius_;
  std::vector<Stop> stops_;
  krSweptVolume cut_;
};

// What one detour has cut needs no other.
class krBodyInStock::Detours {
 public:
  Detours(const krToolOutline& tool, double fastestTurn, krLinkCollisionUtils& collisions)
      : tool_(tool), fastestTurn_(fastestTurn), collisions_(collisions) {}

  // The hits are those of this contour.
  void Add(std::span<const Hit> hits, CContour& contour) {
    const Points& points = contour.points;
    Points all;
    size_t copied = 0;
    for (auto hit = hits.begin(); hit != hits.end();) {
      if (IsCut(*hit)) {
        ++hit;
        continue;
      }
      std::vector<Stretch> parts;
      for (size_t last = 0; hit != hits.end(); ++hit) {
        if (IsCut(*hit)) continue;
        Stretch next = FindStretch(points, *hit);
        if (!parts.empty() && next.first > last) break;
        if (next.first < copied) next.first = copied - 1;  // it begins where the tool is
        last = std::max(last, next.last);
        parts.push_back(next);
      }
      std::ranges::stable_sort(parts, {}, &Stretch::first);
      const size_t first = parts.front().first;
      CContour detour;
      AddPoint(points[first], 0, detour);
      GoAndReturn(points, parts, tool_.GetFluteLength(), detour);
      AddPoint(points[first], 0, detour);
      if (collisions_.IsCollide(detour)) continue;
      for (; copied <= first; ++copied) all.push_back(points[copied]);
      all.insert(all.end(), detour.points.begin() + 1, detour.points.end());
      cut_.emplace_back(
          tool_, tool_.GetFluteLength(),
          krSweptVolume::FindPlaces(detour.points, tool_.GetToolRadius(), tool_.GetFluteLength()));
    }
    all.insert(all.end(), points.begin() + static_cast<std::ptrdiff_t>(copied), points.end());
    contour.points = std::move(all);
  }

 private:
  using Points = std::vector<CIntersectionPoint>;
  struct Stretch {
    size_t first, last;      // points
    double lowest, highest;  // where on the tool it meets something
  };

  bool IsCut(const Hit& hit) const {
    const Place* nearby = nullptr;
    return std::ranges::any_of(cut_ | std::views::reverse, [&](const krSweptVolume& cut) {
      return cut.Contains(hit.stock, SIZE_MAX, nearby);
    });
  }

  // With what may stand between the points that were looked at.
  Stretch FindStretch(const Points& points, const Hit& hit) const {
    const double radius = tool_.GetToolRadius();
    const auto getWayTo = [&](size_t i) {
      const auto getPlace = [&](size_t k) { return Place{points[k].position, Point(points[k].toolAxis), k}; };
      return GetMove(getPlace(i - 1), getPlace(i), hit.height).Length();
    };
    size_t first = hit.point - (hit.point > 0 && !points[hit.point].markFlag), last = hit.point;
    for (double way = 0; way < 2 * radius && first > 0 && !points[first].markFlag;) way += getWayTo(first--);
    for (double way = 0; way < 2 * radius && last + 1 < points.size() && !points[last + 1].markFlag;)
      way += getWayTo(++last);
    return {first, last, hit.height - kSpacing * radius, hit.height + radius};
  }

  // For these points and those between, none below the least. A tool that turns has a place on its axis that
  // hardly moves. With its tip lifted to there it would turn on the spot: it goes on up, and slowly down
  // again.
  std::vector<double> FindLifts(const Points& points, size_t first, size_t last, double least) const {
    constexpr double kRamp = 0.1;
    std::vector<double> lifts{least};
    for (size_t i = first + 1; i <= last; ++i) {
      const Point before(points[i - 1].toolAxis), axis(points[i].toolAxis);
      const Point level = points[i].position - points[i - 1].position +
                          (axis - before) * (lifts.back() + tool_.GetToolRadius());
      const double descent = std::min(lifts.back() - least, kRamp * level.Length());
      const Point move = level - axis * descent;
      const double shortest = Distance(before, axis) / fastestTurn_;
      const double up = move.Dot(axis), missing = shortest * shortest - move.SquaredLength();
      lifts.push_back(lifts.back() - descent + (missing > 0 ? std::sqrt(up * up + missing) - up : 0));
    }
    return lifts;
  }

  static void AddPoint(CIntersectionPoint point, double lift, CContour& detour) {
    point.position += Point(point.toolAxis) * lift;
    point.markFlag = false;
    point.feedRatePercent = std::min(point.feedRatePercent, 100.0f);  // also on ways that cut nothing
    if (lift > 0) point.contactIndex = CIntersectionPoint::kNoContact;
    detour.AddTail(point);
  }

  // Along parts that overlap, in the order in which they begin; of the tool, what lies above this height is
  // to get room. Where one level of flutes doesn't reach all of that, the detour has detours of its own.
  void GoAndReturn(const Points& points, std::span<const Stretch> parts, double height,
                   CContour& detour) const {
    const double flutes = tool_.GetFluteLength();
    const double step = std::max(flutes - tool_.GetCornerRadius(), flutes / 2);
    const double lowest = std::max(height, std::ranges::min(parts, {}, &Stretch::lowest).lowest);
    double top = std::min(lowest + step, std::ranges::max(parts, {}, &Stretch::highest).highest);
    const size_t first = parts.front().first, last = std::ranges::max(parts, {}, &Stretch::last).last;
    std::vector<double> lifts = FindLifts(points, first, last, top - flutes);
    // Where it goes up, the flutes still have to reach the lowest.
    const double room = step - std::min(std::ranges::max(lifts) - lifts.front(), 0.75 * step);
    if (top > lowest + room) {
      top = lowest + room;
      lifts = FindLifts(points, first, last, top - flutes);
    }
    std::vector<Stretch> higher;
    std::ranges::copy_if(parts, std::back_inserter(higher),
                         [&](const Stretch& part) { return part.highest > top; });
    auto next = higher.cbegin();
    for (size_t i = first; i <= last; ++i) {
      AddPoint(points[i], lifts[i - first], detour);
      if (next == higher.cend() || next->first > i) continue;
      const auto begin = next;
      for (size_t end = i; next != higher.cend() && next->first <= end; ++next)
        end = std::max(end, next->last);
      GoAndReturn(points, {begin, next}, top, detour);
      AddPoint(points[i], lifts[i - first], detour);
    }
    for (size_t i = last; i-- > first;) AddPoint(points[i], lifts[i - first], detour);
  }

  const krToolOutline& tool_;
  const double fastestTurn_;
  krLinkCollisionUtils& collisions_;
  std::vector<krSweptVolume> cut_;
};

krBodyInStock::krBodyInStock(krTurnedBlank blank, const krToolOutline& tool, Options options)
    : blank_(std::move(blank)), tool_(tool), options_(std::move(options)) {
  if (blank_.outline.GetPoints().size() < 4 || tool.GetFluteLength() <= 0) return;
  for (const auto& p : blank_.outline.GetPoints()) box_.Extend(p);
  cell_ = std::max(box_.GetSizeX(), box_.GetSizeY()) / (kCells - 1);
  for (size_t i = 0; i < kCells * kCells; ++i) {
    const cadcam::krTPoint2d<double> place(static_cast<double>(i / kCells), static_cast<double>(i % kCells));
    distances_.push_back(blank_.GetDistance(box_.min + place * cell_) - cell_ * std::sqrt(0.5));
  }
}

double krBodyInStock::GetDistance(const Point& p) const {
  const auto [radius, height] = blank_.space.ToProfile(p);
  const double x = std::clamp(radius, box_.min.x, box_.max.x), y = std::clamp(height, box_.min.y, box_.max.y);
  const auto getCell = [&](double way) { return static_cast<size_t>(way / cell_ + 0.5); };
  return std::max({distances_[getCell(x - box_.min.x) * kCells + getCell(y - box_.min.y)],
                   std::abs(radius - x), std::abs(height - y)});
}

krBodyInStock::Ways krBodyInStock::CutWayForShank(TPCuts& cuts, krLinkCollisionUtils& collisions,
                                                  interact::krUpdateHandlerExecutant& progress) const {
  const double widest = tool_.GetWidestRadius(tool_.GetFluteLength() - kDepth * tool_.GetToolRadius());
  const auto [isAnythingMet, hits] = Search(*this, cuts, Ways::All).FindHits({0, widest}, progress);
  if (!isAnythingMet) return Ways::Links;
  Detours detours(tool_, options_.fastestTurn, collisions);
  size_t number = 0;
  for (pass& cutsPass : cuts.GetPassList()) {
    for (slice& cutsSlice : cutsPass.GetSliceList()) {
      for (const auto& contour : cutsSlice.GetContList()) {
        const auto own = std::ranges::equal_range(hits, number++, {}, &Hit::contour);
        if (own.empty()) continue;
        progress.CheckAbort();
        detours.Add({own.begin(), own.end()}, *contour);
      }
    }
  }
  return Ways::All;
}

bool krBodyInStock::Occurs(const TPCuts& cuts, interact::krUpdateHandlerExecutant& progress,
                           Ways ways) const {
  return Search(*this, cuts, ways).FindHits({kToldDepth - kDepth, 0}, progress).isAnythingMet;
}
