#include "engine/link/krbodyinstock.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>
#include <mutex>
#include <numbers>
#include <span>

#include "engine/link/collectplaces.h"
#include "engine/link/krshankdetours.h"
#include "engine/link/removeemptyslices.h"
#include "mathdef/krangles.h"

namespace {

using Point = CIntersectionPoint::Point;

constexpr double kSpacing = krShrinkingStock::kSpacing, kDepth = krShrinkingStock::kDepth;
// Points may pass by the edge of what stands: much less is cut away than would be told of.
constexpr double kAvoidedDepth = 0.08, kToldDepth = 0.09;

// Points round the tool's axis, a little below its surface.
struct Ring {
  double height, radius;
  double spacing;
  std::vector<cadcam::krTPoint2d<double>> points{};  // ahead and to the side
  bool isWide = false;                               // flutes can't cut its way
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

// By so much flutes and shank both get wider for each unit of height.
double GetTaper(const krToolOutline& tool) {
  const double flutes = tool.GetFluteLength(), step = kDepth * tool.GetToolRadius();
  const auto getSlope = [&](double height) {
    return (tool.GetRadius(height + step) - tool.GetRadius(height)) / step;
  };
  return std::max(0.0, std::min(getSlope(flutes - 2 * step), getSlope(flutes + step)));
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
  const double widest = tool.GetWidestRadius(flutes - depth), taper = GetTaper(tool);
  for (Ring& ring : rings) ring.isWide = ring.radius > widest + taper * (ring.height - flutes);
  return rings;
}

// Of a slice that leaves more than was planned: ways that were to cut nothing may meet that.
misc::krAutoPointer<CContour> CopyPiece(const CContour& contour, size_t first, size_t end) {
  const auto piece = misc::MakeAutoPointer<CContour>(contour);
  piece->points.assign(contour.points.data() + first, contour.points.data() + end);
  for (CIntersectionPoint& point : piece->points)
    point.feedRatePercent = std::min(point.feedRatePercent, 100.0f);
  return piece;
}

}  // namespace

// Follows a whole job, or only its links.
class krBodyInStock::Search {
 public:
  Search(const krBodyInStock& owner, const std::vector<CContour*>& contours, krShrinkingStock& stock,
         Ways ways)
      : owner_(owner),
        rings_(MakeRings(owner.tool_, owner.options_.length)),
        toolRadius_(owner.tool_.GetToolRadius()),
        taper_(GetTaper(owner.tool_)),
        stock_(stock) {
    for (const CContour* contour : contours)
      isLookedAt_.push_back(ways == Ways::All || contour->linkType || contour->sectionKind);
  }

  // Goes on detours wherever the flutes can help. Returns whether anything is met without them.
  bool MakeDetours(const std::vector<CContour*>& contours, krLinkCollisionUtils& collisions,
                   interact::krUpdateHandlerExecutant& progress) {
    constexpr size_t kBatch = 1024;  // stops that are looked at together
    std::atomic<bool> isAnythingMet = false;
    std::vector<char> needsDetour(stops_.size());
    krShankDetours detours(
        owner_.tool_,
        {.taper = taper_, .spacing = kSpacing * toolRadius_, .fastestTurn = owner_.options_.fastestTurn},
        collisions, stock_);
    for (size_t first = 0, end = 0; first < contours.size(); first = end) {
      while (end < contours.size() && GetTime(end) < GetTime(first) + kBatch) ++end;
      krShrinkingStock::ForEachStretch(GetTime(first), GetTime(end), progress, [&](size_t from, size_t to) {
        Look look = MakeLook(0);
        look.asksForNarrow = true;
        for (size_t i = std::max<size_t>(from, 1); i < to; ++i) {
          look.isAnythingMet = isAnythingMet;
          look.isNarrowMet = false;
          LookAt(i, look);
          if (look.isAnythingMet) isAnythingMet = true;
          needsDetour[i] = look.isNarrowMet;
        }
      });
      for (size_t number = first; number < end; ++number) {
        const size_t begin = GetTime(number), last = GetTime(number + 1);
        if (!std::ranges::count(std::span(needsDetour).subspan(begin, last - begin), true)) continue;
        Look look = MakeLook(0);
        look.detours = &detours;
        detours.Begin(*contours[number]);
        for (size_t i = begin; i < last; ++i) {
          if (needsDetour[i]) LookAt(i, look);
        }
        detours.End();
      }
    }
    return isAnythingMet;
  }

  // The point that is met first. Only what reaches so much deeper than the rings counts, in radii of the
  // tool.
  std::optional<Point> FindFirstPoint(double deeper, interact::krUpdateHandlerExecutant& progress) const {
    std::atomic<size_t> first = stops_.size();
    std::optional<Point> met;
    std::mutex mutex;  // of what was met
    krShrinkingStock::ForEachStretch(0, stops_.size(), progress, [&](size_t from, size_t to) {
      Look look = MakeLook(deeper);
      for (size_t i = std::max<size_t>(from, 1); i < std::min(to, first.load()); ++i) {
        if (isLookedAt_[stops_[i].cut]) LookAt(i, look);
        if (!look.isAnythingMet) continue;
        const std::lock_guard lock(mutex);
        if (i < first) first = i, met = look.met;
      }
    });
    return met;
  }

  // Of the first stop on that contour or a later one.
  size_t GetTime(size_t contour) const { return stock_.GetFirstStop(contour); }

  // Before this time nothing is met that is to be avoided.
  size_t FindFirstHit(interact::krUpdateHandlerExecutant& progress) const {
    std::atomic<size_t> first = stops_.size();
    krShrinkingStock::ForEachStretch(0, stops_.size(), progress, [&](size_t begin, size_t end) {
      end = std::min(end, first.load());
      const size_t hit = FindHit(begin, end);
      size_t known = first;
      while (hit < std::min(end, known) && !first.compare_exchange_weak(known, hit)) continue;
    });
    return first;
  }

  struct Piece {
    size_t first, end;  // points
    size_t time;        // at which it begins
  };
  // Where along a contour nothing is met. The rest of it cuts nothing from now on.
  std::vector<Piece> KeepClearPieces(size_t number, const CContour& contour) {
    const size_t begin = GetTime(number), end = GetTime(number + 1), count = contour.points.size();
    const auto isPoint = [&](size_t time) {
      return stops_[time].tip == contour.points[stops_[time].point].position;
    };
    const auto isFar = [&](size_t from, size_t to, double way) {
      return std::any_of(&stops_[from], &stops_[to],
                         [&](const Stop& stop) { return Distance(stop.tip, stops_[to].tip) > way; });
    };
    size_t hit = FindHit(begin, end);
    if (hit == end) return {{0, count, begin}};
    std::vector<Piece> pieces;
    Look look = MakeLook(0);
    for (size_t first = begin; first < end; hit = FindHit(std::min(first + 1, end), end)) {
      // It ends where it is well clear, and isn't worth its links if it is short.
      size_t last = std::max(hit, first + 1) - 1;
      while (hit < end && last > first && !(isPoint(last) && isFar(last, hit, toolRadius_ / 2))) --last;
      const bool isKept = isFar(first, last, 2 * toolRadius_);
      if (isKept)
        pieces.push_back(
            {first == begin ? 0 : stops_[first].point, hit == end ? count : stops_[last].point + 1, first});
      if (isKept) first = last + 1;
      // One look may pass by something small: it goes on where several have found nothing.
      for (size_t met = hit; first < end; stock_.LeaveOut(first++)) {
        if (first <= hit) continue;
        look.isAnythingMet = !IsClearAllRound(first, 0, look);
        if (!look.isAnythingMet) LookAlong(stops_[first - 1], stops_[first], look);
        if (look.isAnythingMet)
          met = first;
        else if (isPoint(first) && isFar(met, first, toolRadius_))
          break;
      }
    }
    return pieces;
  }

  // Whether something that is to be avoided is met on a way at that time.
  bool IsMet(const CContour& way, size_t time) const {
    if (stops_.empty()) return false;
    const CContour* const alone[] = {&way};
    const krShrinkingStock own(owner_.blank_, owner_.tool_, alone);
    Look look = MakeLook(kAvoided);
    look.time = time;
    look.own = &own;
    for (look.ownTime = 2; look.ownTime <= own.GetStops().size() && !look.isAnythingMet; ++look.ownTime)
      LookAlong(own.GetStops()[look.ownTime - 2], own.GetStops()[look.ownTime - 1], look);
    return look.isAnythingMet;
  }

 private:
  static constexpr double kAvoided = kAvoidedDepth - kDepth;  // deeper than the rings

  using Stop = krShrinkingStock::Stop;
  // What took a point of a ring at the last stop.
  struct Takers {
    krShrinkingStock::Taker ofJob{}, ofWay{};
  };
  struct Look {
    double deeper;                          // only what reaches so much deeper than the rings, in radii
    size_t time = 0;                        // the job's stops before it have cut
    const krShrinkingStock* own = nullptr;  // of a way that isn't part of the job: its stops have cut, too
    size_t ownTime = 0;
    bool asksForNarrow = false;         // whether the flutes could cut anything of it
    krShankDetours* detours = nullptr;  // that are to be made for it
    bool isAnythingMet = false, isNarrowMet = false;
    Point met{};  // the last such point
    std::vector<std::vector<Takers>> takers{};
    std::vector<Takers> takersAllRound[2]{};

    bool IsDone(const Ring& ring) const {
      if (detours) return ring.isWide;
      return isAnythingMet && (ring.isWide || isNarrowMet || !asksForNarrow);
    }
  };

  Look MakeLook(double deeper) const {
    Look look{deeper};
    for (const Ring& ring : rings_) look.takers.emplace_back(ring.points.size());
    return look;
  }

  // The first of these stops at which something is met that is to be avoided, or their end.
  size_t FindHit(size_t begin, size_t end) const {
    Look look = MakeLook(kAvoided);
    for (size_t i = begin; i < end; ++i) {
      look.time = i + 1;
      if (i > 0 && stops_[i].cut == stops_[i - 1].cut)
        LookAlong(stops_[i - 1], stops_[i], look);
      else  // on their way down the flutes cut a hole
        look.isAnythingMet =
            !IsClearAllRound(i, owner_.tool_.GetWidestRadius(owner_.tool_.GetFluteLength()), look);
      if (look.isAnythingMet) return i;
    }
    return end;
  }

  // For a tool that begins here, in a hole of that radius.
  bool IsClearAllRound(size_t time, double hole, Look& look) const {
    const Stop& stop = stops_[time];
    const Point aside = cadcam::GetPerpendicular(stop.axis), ahead = aside.Cross(stop.axis);
    look.time = time + 1;
    for (size_t i = 0; i < rings_.size(); ++i) {
      const Point center = stop.tip + stop.axis * rings_[i].height;
      if (rings_[i].radius < hole + look.deeper * toolRadius_ ||
          stock_.GetDistance(center, look.time) > rings_[i].radius)
        continue;
      // What took a point of one ring mostly takes the one above.
      for (int side = 0; side < 2; ++side) {
        std::vector<Takers>& takers = look.takersAllRound[side];
        takers.resize(std::max(takers.size(), rings_[i].points.size()));
        for (size_t k = 0; k < rings_[i].points.size(); ++k) {
          const Point out = ahead * rings_[i].points[k].x + aside * rings_[i].points[k].y;
          if (IsHit(side > 0 ? center - out : center + out, center, stop.axis, takers[k], look)) return false;
        }
      }
    }
    return true;
  }

  // From 0 to 1. What cuts leave is often long and thin, and would pass between points that stay where they
  // are. They move by the place, not by the time: with links and detours the same ones are looked at again.
  double Scatter(const Stop& stop, double factor) const {
    const double number = 100 * factor * stop.tip.Dot({1, std::numbers::e, std::numbers::pi}) / toolRadius_;
    return number - std::floor(number);
  }

  // On its way to that stop of the job.
  void LookAt(size_t number, Look& look) const {
    look.time = number + 1;
    LookAlong(stops_[number - 1], stops_[number], look);
  }

  void LookAlong(const Stop& before, const Stop& stop, Look& look) const {
    const double share = Scatter(stop, std::numbers::phi);
    double clearHeight = 0, clearRadius = 0;  // of a ball on the axis that has nothing of the blank in it
    for (size_t i = 0; i < rings_.size(); ++i) {
      const Ring& ring = rings_[i];
      if (look.IsDone(ring)) continue;
      const double height = ring.height + ring.slack * share, above = height - clearHeight;
      if (above * above + ring.radius * ring.radius < clearRadius * clearRadius) continue;
      clearHeight = height;
      clearRadius = stock_.GetDistance(stop.tip + stop.axis * height, look.time);
      if (clearRadius <= ring.radius) LookRound(i, height, before, stop, look);
    }
  }

  bool IsStanding(const Point& p, Takers& takers, Look& look) const {
    return stock_.IsStanding(p, look.time, takers.ofJob) &&
           (!look.own || look.own->IsStanding(p, look.ownTime, takers.ofWay));
  }

  // Of a point on the ring round that centre.
  bool IsHit(const Point& p, const Point& center, const Point& axis, Takers& takers, Look& look) const {
    const double deeper = look.deeper * toolRadius_;
    return IsStanding(p, takers, look) &&
           (deeper <= 0 || IsStanding(p + ((center - p).Normalized() + axis) * deeper, takers, look));
  }

  void LookRound(size_t number, double height, const Stop& before, const Stop& stop, Look& look) const {
    const Ring& ring = rings_[number];
    const Point center = stop.tip + stop.axis * height;
    const Point move = before.GetMoveTo(stop, height), across = stop.axis.Cross(move);
    const bool isAlongAxis = across.Length() < 1e-4 * toolRadius_;
    if (isAlongAxis && move.Dot(stop.axis) > 0) return;  // it goes where it was
    const Point straight = isAlongAxis ? cadcam::GetPerpendicular(stop.axis) : across.Normalized();
    const double turn = (Scatter(stop, std::numbers::sqrt2) - 0.5) * ring.spacing / ring.radius;
    const Point side = straight * std::cos(turn) + straight.Cross(stop.axis) * std::sin(turn);
    const Point ahead = side.Cross(stop.axis);
    std::vector<Takers>& takers = look.takers[number];
    const std::vector<Takers>& takersBelow = look.takers[std::max<size_t>(number, 1) - 1];
    for (size_t i = 0; i < ring.points.size(); ++i) {
      const Point p = center + ahead * ring.points[i].x + side * ring.points[i].y;
      // Flutes are mostly longer than rings lie apart, and wider than their points.
      if (i < takersBelow.size() && stock_.IsTakenBy(takersBelow[i].ofJob, p, look.time)) {
        takers[i].ofJob = takersBelow[i].ofJob;
      } else if (i > 0 && stock_.IsTakenBy(takers[i - 1].ofJob, p, look.time)) {
        takers[i].ofJob = takers[i - 1].ofJob;
      } else if (const double distance = stock_.GetDistance(p, look.time); distance > 0) {
        i += static_cast<size_t>(distance / ring.spacing);
      } else if (IsHit(p, center, stop.axis, takers[i], look)) {
        look.isAnythingMet = true;
        look.met = p;
        look.isNarrowMet |= !ring.isWide;
        if (!look.detours) return;
        const bool isListed =
            look.detours->Add({p, (p - center) / ring.radius, height, stop.point, look.time});
        // Only tapered flutes go up along a side: for others one hit says all of its ring.
        if (isListed && taper_ <= 0) return;
      }
    }
  }

  const krBodyInStock& owner_;
  const std::vector<Ring> rings_;
  const double toolRadius_, taper_;
  krShrinkingStock& stock_;
  const std::vector<Stop>& stops_ = stock_.GetStops();
  std::vector<char> isLookedAt_;  // by cut
};

krBodyInStock::Ways krBodyInStock::CutWayForShank(TPCuts& cuts, krShrinkingStock& stock,
                                                  krLinkCollisionUtils& collisions,
                                                  interact::krUpdateHandlerExecutant& progress) const {
  const std::vector<CContour*> contours = GetContours(cuts);
  const bool isAnythingMet =
      Search(*this, contours, stock, Ways::All).MakeDetours(contours, collisions, progress);
  return isAnythingMet ? Ways::All : Ways::Links;
}

krBodyInStock::ClearCuts krBodyInStock::LeaveOutHits(TPCuts& cuts,
                                                     interact::krUpdateHandlerExecutant& progress) const {
  const std::vector<CContour*> contours = GetContours(cuts);
  const auto stock = std::make_shared<krShrinkingStock>(blank_, tool_, contours);
  const auto search = std::make_shared<Search>(*this, contours, *stock, Ways::All);
  const size_t firstHit = search->FindFirstHit(progress);
  std::vector<size_t> times;  // at which the cuts that stay begin
  bool isAnyLeftOut = false;
  size_t number = 0;
  for (pass& cutsPass : cuts.GetPassList()) {
    for (slice& cutsSlice : cutsPass.GetSliceList()) {
      ContourList kept;
      bool isTorn = false;
      for (const auto& contour : cutsSlice.GetContList()) {
        progress.CheckAbort();
        const size_t count = contour->points.size();
        std::vector<Search::Piece> pieces{{0, count, search->GetTime(number)}};
        if (search->GetTime(number + 1) > firstHit) pieces = search->KeepClearPieces(number, *contour);
        ++number;
        if (count == 0) continue;
        isTorn |= pieces.empty() || pieces.front().end - pieces.front().first < count;
        for (const Search::Piece& piece : pieces) {
          kept.push_back(isTorn ? CopyPiece(*contour, piece.first, piece.end) : contour);
          times.push_back(piece.time);
        }
      }
      cutsSlice.GetContList() = std::move(kept);
      isAnyLeftOut |= isTorn;
    }
  }
  RemoveEmptySlices(cuts);
  times.push_back(search->GetTime(number));
  return {isAnyLeftOut, [stock, search, times](const CContour& way, size_t cutsDone) {
            return search->IsMet(way, times[std::min(cutsDone, times.size() - 1)]);
          }};
}

bool krBodyInStock::Occurs(const TPCuts& cuts, krShrinkingStock& stock,
                           interact::krUpdateHandlerExecutant& progress, Ways ways,
                           std::optional<Point>* place) const {
  const auto met =
      Search(*this, GetContours(cuts), stock, ways).FindFirstPoint(kToldDepth - kDepth, progress);
  if (met && place) *place = met;
  return met.has_value();
}
