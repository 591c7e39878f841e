#include "engine/link/krbodyinstock.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>
#include <numbers>

#include "engine/link/collectplaces.h"
#include "engine/link/krshankdetours.h"
#include "engine/link/removeemptyslices.h"
#include "mathdef/krangles.h"

namespace {

using Point = CIntersectionPoint::Point;

// Of the tool's radius: how far the points that are looked at lie from each other, and how deep in the tool.
// Points may pass by the edge of what stands: much less is cut away than would be told of.
constexpr double kSpacing = 0.5, kDepth = 0.04, kAvoidedDepth = 0.08, kToldDepth = 0.09;
constexpr size_t kCells = 128;  // along each side of the table of distances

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
  Search(const krBodyInStock& owner, const TPCuts& cuts, Ways ways)
      : owner_(owner),
        rings_(MakeRings(owner.tool_, owner.options_.length)),
        toolRadius_(owner.tool_.GetToolRadius()) {
    if (owner.distances_.empty() || rings_.empty()) return;
    stops_ = CollectPlaces<Stop>(cuts, [&](const CContour& contour, size_t number, std::vector<Stop>& stops) {
      stops = FindStops(contour, number, ways == Ways::All || contour.linkType || contour.sectionKind);
    });
    cut_ = MakeVolume(stops_);
  }

  // Only what reaches so much deeper than the rings counts, in radii of the tool. Rings whose hits aren't
  // listed, as those of wide ones never are, are followed only until anything is met.
  struct Question {
    double deeper;
    bool listsHits = false;

    bool IsListed(const Ring& ring) const { return listsHits && !ring.isWide; }
  };
  struct Answer {
    bool isAnythingMet;
    std::vector<krShankHit> hits;  // in their order
  };
  Answer FindHits(const Question& question, interact::krUpdateHandlerExecutant& progress) const {
    std::atomic<bool> isAnythingMet = false;
    std::vector<std::vector<krShankHit>> hits(stops_.size() / kStretch + 1);
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(hits.size()), [&](int32_t number) {
      progress.CheckAbort();
      const size_t first = static_cast<size_t>(number) * kStretch;
      Look look = MakeLook(question);
      for (size_t i = first + 1; i <= first + kStretch && i < stops_.size(); ++i) {
        look.isAnythingMet = isAnythingMet;
        look.time = i + 1;
        if (stops_[i].isLookedAt) LookAlong(stops_[i - 1], stops_[i], look);
        if (look.isAnythingMet) isAnythingMet = true;
      }
      hits[static_cast<size_t>(number)] = std::move(look.hits);
    });
    std::vector<krShankHit> all;
    for (const auto& some : hits) all.insert(all.end(), some.begin(), some.end());
    return {isAnythingMet, std::move(all)};
  }

  // Of the first stop on that contour or a later one.
  size_t GetTime(size_t contour) const {
    return static_cast<size_t>(std::ranges::lower_bound(stops_, contour, {}, &Stop::contour) -
                               stops_.begin());
  }

  // Before this time nothing is met that is to be avoided.
  size_t FindFirstHit(interact::krUpdateHandlerExecutant& progress) const {
    std::atomic<size_t> first = stops_.size();
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(stops_.size() / kStretch + 1),
                        [&](int32_t number) {
                          progress.CheckAbort();
                          const size_t begin = static_cast<size_t>(number) * kStretch,
                                       end = std::min(begin + kStretch, first.load());
                          const size_t hit = FindHit(begin, end);
                          size_t known = first;
                          while (hit < std::min(end, known) && !first.compare_exchange_weak(known, hit))
                            continue;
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
    Look look = MakeLook({0});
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
      for (size_t met = hit; first < end; cut_.LeaveOut(first++)) {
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
    const std::vector<Stop> stops = FindStops(way, 0, true);
    const krSweptVolume own = MakeVolume(stops);
    Look look = MakeLook(kAvoided);
    look.time = time;
    look.own = &own;
    for (size_t i = 1; i < stops.size() && !look.isAnythingMet; ++i) {
      look.ownTime = i + 1;
      LookAlong(stops[i - 1], stops[i], look);
    }
    return look.isAnythingMet;
  }

 private:
  static constexpr size_t kStretch = 512;  // stops that a thread takes at once
  static constexpr Question kAvoided{kAvoidedDepth - kDepth, false};

  struct Stop : Place {
    size_t contour, point;
    bool isLookedAt;
  };
  using Nearby = std::vector<const Place*>;  // that took the points of a ring at the last stop
  struct Look {
    Question question;
    size_t time = 0;                     // the job's stops before it have cut
    const krSweptVolume* own = nullptr;  // and those of a way that isn't part of the job
    size_t ownTime = 0;
    const Place* ownNearby = nullptr;
    bool isAnythingMet = false;
    std::vector<krShankHit> hits{};
    std::vector<Nearby> nearby{};
  };

  std::vector<Stop> FindStops(const CContour& contour, size_t number, bool isLookedAt) const {
    std::vector<Stop> stops;
    const auto& points = contour.points;
    for (auto from = points.begin(), to = from; from != points.end(); from = to) {
      to = std::find_if(from + 1, points.end(), [](const CIntersectionPoint& p) { return p.markFlag; });
      if (to - from < 2) continue;
      for (const Place& place :
           krSweptVolume::FindPlaces({from, to}, toolRadius_, owner_.tool_.GetFluteLength()))
        stops.push_back({place, number, static_cast<size_t>(from - points.begin()) + place.time, isLookedAt});
    }
    return stops;
  }

  krSweptVolume MakeVolume(const std::vector<Stop>& stops) const {
    std::vector<Place> places;
    os::ReserveLarge(places, stops.size());
    for (const Stop& stop : stops) places.push_back({stop.tip, stop.axis, places.size()});
    return {owner_.tool_, owner_.tool_.GetFluteLength(), std::move(places)};
  }

  Look MakeLook(const Question& question) const {
    Look look{question};
    for (const Ring& ring : rings_) look.nearby.emplace_back(ring.points.size());
    return look;
  }

  // The first of these stops at which something is met that is to be avoided, or their end.
  size_t FindHit(size_t begin, size_t end) const {
    Look look = MakeLook(kAvoided);
    for (size_t i = begin; i < end; ++i) {
      look.time = i + 1;
      if (i > 0 && stops_[i].contour == stops_[i - 1].contour)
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
    const Point side = cadcam::GetPerpendicular(stop.axis), ahead = side.Cross(stop.axis);
    look.time = time + 1;
    for (size_t i = 0; i < rings_.size(); ++i) {
      const Point center = stop.tip + stop.axis * rings_[i].height;
      if (rings_[i].radius < hole + look.question.deeper * toolRadius_ ||
          owner_.GetDistance(center) > rings_[i].radius)
        continue;
      for (size_t k = 0; k < rings_[i].points.size(); ++k) {
        const Point out = ahead * rings_[i].points[k].x + side * rings_[i].points[k].y;
        for (const Point& p : {center + out, center - out}) {
          if (IsHit(p, center, stop.axis, look.nearby[i][k], look)) return false;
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

  void LookAlong(const Stop& before, const Stop& stop, Look& look) const {
    const double share = Scatter(stop, std::numbers::phi);
    double clearHeight = 0, clearRadius = 0;  // of a ball on the axis that has nothing of the blank in it
    for (size_t i = 0; i < rings_.size(); ++i) {
      const Ring& ring = rings_[i];
      if (!look.question.IsListed(ring) && look.isAnythingMet) continue;
      const double height = ring.height + ring.slack * share, above = height - clearHeight;
      if (above * above + ring.radius * ring.radius < clearRadius * clearRadius) continue;
      clearHeight = height;
      clearRadius = owner_.GetDistance(stop.tip + stop.axis * height);
      if (clearRadius <= ring.radius) LookRound(ring, height, before, stop, look.nearby[i], look);
    }
  }

  bool IsStanding(const Point& p, const Place*& nearby, Look& look) const {
    const auto& wasCutBefore = owner_.options_.wasCutBefore;
    return owner_.blank_.IsInside(p) && !cut_.Contains(p, look.time, nearby) &&
           !(look.own && look.own->Contains(p, look.ownTime, look.ownNearby)) &&
           !(wasCutBefore && wasCutBefore(p));
  }

  // Of a point on the ring round that centre.
  bool IsHit(const Point& p, const Point& center, const Point& axis, const Place*& nearby, Look& look) const {
    const double deeper = look.question.deeper * toolRadius_;
    return IsStanding(p, nearby, look) &&
           (deeper <= 0 || IsStanding(p + ((center - p).Normalized() + axis) * deeper, nearby, look));
  }

  void LookRound(const Ring& ring, double height, const Stop& before, const Stop& stop, Nearby& nearby,
                 Look& look) const {
    const Point center = stop.tip + stop.axis * height;
    const Point move = before.GetMoveTo(stop, height), across = stop.axis.Cross(move);
    const bool isAlongAxis = across.Length() < 1e-4 * toolRadius_;
    if (isAlongAxis && move.Dot(stop.axis) > 0) return;  // it goes where it was
    const Point straight = isAlongAxis ? cadcam::GetPerpendicular(stop.axis) : across.Normalized();
    const double turn = (Scatter(stop, std::numbers::sqrt2) - 0.5) * ring.spacing / ring.radius;
    const Point side = straight * std::cos(turn) + straight.Cross(stop.axis) * std::sin(turn);
    const Point ahead = side.Cross(stop.axis);
    for (size_t i = 0; i < ring.points.size(); ++i) {
      const Point p = center + ahead * ring.points[i].x + side * ring.points[i].y;
      if (const double distance = owner_.GetDistance(p); distance > 0) {
        i += static_cast<size_t>(distance / ring.spacing);
      } else if (IsHit(p, center, stop.axis, nearby[i], look)) {
        look.isAnythingMet = true;
        if (look.question.IsListed(ring))
          look.hits.push_back({p, (p - center) / ring.radius, height, stop.contour, stop.point});
      }
    }
  }

  const krBodyInStock& owner_;
  const std::vector<Ring> rings_;
  const double toolRadius_;
  std::vector<Stop> stops_;
  krSweptVolume cut_;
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
  const auto [isAnythingMet, hits] = Search(*this, cuts, Ways::All).FindHits({0, true}, progress);
  if (!isAnythingMet) return Ways::Links;
  krShankDetours detours(tool_,
                         {.taper = GetTaper(tool_),
                          .spacing = kSpacing * tool_.GetToolRadius(),
                          .fastestTurn = options_.fastestTurn},
                         collisions);
  size_t number = 0;
  for (pass& cutsPass : cuts.GetPassList()) {
    for (slice& cutsSlice : cutsPass.GetSliceList()) {
      for (const auto& contour : cutsSlice.GetContList()) {
        const auto own = std::ranges::equal_range(hits, number++, {}, &krShankHit::contour);
        if (own.empty()) continue;
        progress.CheckAbort();
        detours.Add({own.begin(), own.end()}, *contour);
      }
    }
  }
  return Ways::All;
}

krBodyInStock::ClearCuts krBodyInStock::LeaveOutHits(TPCuts& cuts,
                                                     interact::krUpdateHandlerExecutant& progress) const {
  const auto search = std::make_shared<Search>(*this, cuts, Ways::All);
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
  return {isAnyLeftOut, [search, times](const CContour& way, size_t cutsDone) {
            return search->IsMet(way, times[std::min(cutsDone, times.size() - 1)]);
          }};
}

bool krBodyInStock::Occurs(const TPCuts& cuts, interact::krUpdateHandlerExecutant& progress,
                           Ways ways) const {
  return Search(*this, cuts, ways).FindHits({kToldDepth - kDepth}, progress).isAnythingMet;
}
