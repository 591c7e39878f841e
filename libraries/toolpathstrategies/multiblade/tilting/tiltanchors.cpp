// The bends of a tilt path: as few as the maps allow.
#include <algorithm>
#include <list>
#include <tuple>

#include "mathdef/krangles.h"
#include "mathdef/krexactspline.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krmonotoneprofile.h"
#include "toolpathstrategies/multiblade/tilting/smoothincorridors.h"
#include "toolpathstrategies/multiblade/tilting/tiltpath.h"

namespace RotConfSpace {
namespace {

using collMap::krSweepPolySet;
using mathdef::kPi;

// Between two neighbouring anchors the angles change in proportion to height, so a few of them
// describe the whole path. They are kept in a list because AnchorThinning holds iterators to some
// of them while it erases others.
struct Anchor {
  double height;
  krAnglePair angles;
};
using Anchors = std::list<Anchor>;

// The shorter way round.
krAnglePair GetTurn(const krAnglePair& from, const krAnglePair& to) {
  // Only x wraps round: from 3.0 to -3.0 the plain difference is -6.0, which becomes a turn of
  // about 0.28.
  return {mathdef::NormalizeAngleSigned(to.x - from.x), to.y - from.y};
}

// Walks from sample to sample. From each bend the flattest way is taken that leads through as many maps as
// can be reached in a straight line, and left again early, so that the next one is seen from farther off.
class AnchorWalk {
 public:
  // Sample 0 is the start itself, at the centre of its map, so the walk goes on with sample 1. A
  // closed cut has its end narrowed to the one point of the last map that is nearest to the start.
  AnchorWalk(const std::vector<krTiltStop>& samples, double slopeBound, bool isClosed)
      : samples_(samples), slopeBound_(slopeBound), end_(*samples.back().map) {
    const krAnglePair start = GetCenterPoint(*samples.front().map);
    at_ = {{samples.front().height, start}, 1};
    if (isClosed) {
      end_ = Intersect(end_, MakePointRegion(FindNearestPoint(end_, start).point));
    }
  }

  Anchors Run() {
    // The place at the last sample passed, while at_ may lie a little beyond it. Both have the
    // same next sample.
    Place exact = at_;
    while (true) {
      const Reach reach = LookAhead();
      if (reach.last == 0) {
        // Nothing can be reached from here. A bend between the samples is given up for the last sample.
        if (at_.anchor.height != exact.anchor.height) {
          // Sets the walk back to the last sample passed and looks again from there. Heights are
          // equal afterwards, so a second failure goes on to the jump below.
          at_ = exact;
          continue;
        }
        // Even from a sample no slope leads on, so the path jumps to the nearest point of the next
        // map, whatever the slope bound says. Where that map is empty the angles stay as they are.
        // Either way next grows, so the walk comes to an end.
        anchors_.push_back(at_.anchor);
        const krSweepPolySet& map = GetMap(at_.next);
        const krAnglePair& angles = at_.anchor.angles;
        at_ = {{samples_[at_.next].height, map.IsEmpty() ? angles : FindNearestPoint(map, angles).point},
               at_.next + 1};
        exact = at_;
        if (at_.next < samples_.size()) continue;
        anchors_.push_back(at_.anchor);
        return std::move(anchors_);
      }
      anchors_.push_back(at_.anchor);
      // Any slope left in the set passes through all maps up to reach.last; the one nearest to
      // zero turns the tool least.
      const krAnglePair slope = FindNearestPoint(reach.slopes, {}, collMap::krXAxis::Line).point;
      if (reach.last + 1 == samples_.size()) {
        anchors_.push_back(Follow(slope, samples_.back().height));
        return std::move(anchors_);
      }
      // Goes a tenth of the way to the last sample reached, but at least to the first one, so that
      // each round passes a sample. With samples at heights 1, 2, 3 and so on, from height 0 and a
      // reach up to 25, the step is 2.5: samples 1 and 2 are passed, exact lies at 2 and at_ at
      // 2.5.
      const double step =
          std::max(samples_[reach.first].height,
                   at_.anchor.height + 0.1 * (samples_[reach.last].height - at_.anchor.height));
      size_t next = at_.next;
      while (next <= reach.last && samples_[next].height <= step) ++next;
      // Has to come before at_ is changed, as Follow starts from at_.
      exact = {Follow(slope, samples_[next - 1].height), next};
      at_ = {Follow(slope, step), next};
    }
  }

 private:
  struct Place {
    Anchor anchor;
    size_t next;  // the first sample behind it
  };
  struct Reach {
    krSweepPolySet slopes;
    size_t first = 0, last = 0;  // samples on the way; 0: none
  };

  // The last sample answers with end_ instead of its own map, which is what brings a closed path
  // back to its start.
  const krSweepPolySet& GetMap(size_t sample) const {
    return sample + 1 == samples_.size() ? end_ : *samples_[sample].map;
  }

  // Starts with a rectangle of slopes and cuts it down map by map: a slope stays if the straight
  // line from at_ meets the map at that sample's distance. The first map that leaves nothing ends
  // the search.
  Reach LookAhead() const {
    Reach reach;
    for (size_t i = at_.next; i < samples_.size(); ++i) {
      const double distance = samples_[i].height - at_.anchor.height;
      // A sample at the height of at_ can't be reached by any slope, and the division below needs
      // a distance above zero.
      if (distance <= 0) continue;
      // The limit is set once, at the nearest sample ahead. At a distance of 0.5 half a turn
      // allows a slope of about 6.28, so a slope bound of 2 decides, and the rectangle is made
      // with 2.02.
      if (reach.first == 0) {
        // All directions lie within half a turn of each other.
        const double steepest = 1.01 * std::min(slopeBound_, kPi / distance);
        reach.slopes = collMap::MakeRectangle(steepest, steepest);
      }
      krSweepPolySet slopes =
          IntersectWithScaledPeriodic(reach.slopes, at_.anchor.angles, distance, GetMap(i));
      // The new set is held apart until here, so reach keeps the slopes that still lead through
      // the maps before.
      if (slopes.IsEmpty()) break;
      reach.slopes = std::move(slopes);
      if (reach.first == 0) reach.first = i;
      reach.last = i;
    }
    return reach;
  }

  // The azimuth isn't normalized and may run past pi; GetTurn takes that out again when anchors
  // are compared.
  Anchor Follow(const krAnglePair& slope, double height) const {
    return {height, at_.anchor.angles + slope * (height - at_.anchor.height)};
  }

  const std::vector<krTiltStop>& samples_;
  double slopeBound_;
  krSweepPolySet end_;  // where the path may end
  Place at_;
  Anchors anchors_;
};

// Takes out bends that the path can do without.
class AnchorThinning {
 public:
  AnchorThinning(const std::vector<krTiltStop>& stops, bool isClosed, Anchors& anchors)
      : stops_(stops), length_(stops.back().height), isClosed_(isClosed), anchors_(anchors) {}

  // Tries the bend with the closest neighbours first, and among equal spans the one queued first,
  // so the result doesn't depend on chance. A bend that has to stay leaves the queue, and comes
  // back only when a neighbour is taken out. With more than two anchors, the ones before and after
  // are never the same.
  void Run() {
    uint64_t order = 0;
    for (auto anchor = anchors_.begin(); anchor != anchors_.end(); ++anchor) Queue(anchor, order);
    while (anchors_.size() > 2 && !queue_.empty()) {
      const auto shortest =
          std::min_element(queue_.begin(), queue_.end(), [](const Entry& a, const Entry& b) {
            return std::tie(a.span, a.order) < std::tie(b.span, b.order);
          });
      const Anchors::iterator anchor = shortest->anchor;
      queue_.erase(shortest);
      const auto before = GetPrevious(anchor), after = GetNext(anchor);
      if (!IsSegmentFree(*before, *after)) continue;
      anchors_.erase(anchor);
      for (const auto& neighbour : {before, after}) {
        // The neighbours now have other spans and other segments to test. Their old entries go
        // first, so that an anchor has at most one entry and none is left pointing to an erased
        // anchor.
        std::erase_if(queue_, [&](const Entry& entry) { return entry.anchor == neighbour; });
        Queue(neighbour, order);
      }
    }
  }

 private:
  struct Entry {
    double span;  // between its neighbours
    uint64_t order;
    Anchors::iterator anchor;
  };

  // Goes round from the first anchor to the last, as GetNext does the other way. For open cuts
  // this is never used, since their ends aren't queued.
  Anchors::iterator GetPrevious(Anchors::iterator anchor) const {
    return std::prev(anchor == anchors_.begin() ? anchors_.end() : anchor);
  }
  Anchors::iterator GetNext(Anchors::iterator anchor) const {
    return std::next(anchor) == anchors_.end() ? anchors_.begin() : std::next(anchor);
  }
  double GetSpan(const Anchor& from, const Anchor& to) const {
    // A negative difference means that the way leads over the end of the cut: from 8 to 2 with a
    // length of 10 the span is 4.
    const double span = to.height - from.height;
    return span < 0 ? span + length_ : span;
  }

  // The ends of an open cut stay.
  void Queue(Anchors::iterator anchor, uint64_t& order) {
    if (!isClosed_ && (anchor == anchors_.begin() || std::next(anchor) == anchors_.end())) return;
    queue_.push_back({GetSpan(*GetPrevious(anchor), *GetNext(anchor)), order++, anchor});
  }

  // Positions without a map keep their bends, too.
  bool IsSegmentFree(const Anchor& from, const Anchor& to) const {
    // The slope bound needs no test here: in each angle, one straight piece is no steeper than the
    // steeper of the two it replaces.
    const double span = GetSpan(from, to);
    const krAnglePair slope = span > 0 ? GetTurn(from.angles, to.angles) * (1 / span) : krAnglePair();
    return std::all_of(stops_.begin(), stops_.end(), [&](const krTiltStop& stop) {
      double offset = stop.height - from.height;
      // Stops behind the seam are counted one length on. From 8 to 2 with a length of 10, the stop
      // at 1 gets offset 3 and is tested, while the one at 5 gets 7 and lies outside the span of
      // 4.
      if (offset <= 0 && to.height < from.height) offset += length_;
      if (offset <= 0 || offset >= span) return true;
      krAnglePair angles = from.angles + slope * offset;
      angles.x = mathdef::NormalizeAngleSigned(angles.x);
      return stop.map && IsInside(*stop.map, angles, true);
    });
  }

  const std::vector<krTiltStop>& stops_;
  double length_;
  bool isClosed_;
  Anchors& anchors_;
  std::vector<Entry> queue_;
};

// The angles at all positions, straight from anchor to anchor and round the end of the cut. Azimuths go on
// beyond pi.
std::vector<krAnglePair> FollowAnchors(const std::vector<krTiltStop>& stops, Anchors anchors) {
  const double length = stops.back().height;
  const Anchor first = anchors.front(), last = anchors.back();
  // Thinning may have taken the ends of a closed cut. Anchors at 3 and 8 with a length of 10 get
  // copies at -2 and 13, so that all stops from 0 to 10 lie between two anchors.
  if (first.height != 0) anchors.push_front({last.height - length, last.angles});
  if (last.height != length) anchors.push_back({first.height + length, first.angles});
  for (auto from = anchors.begin(), to = std::next(from); to != anchors.end(); from = to++) {
    // Must run from front to back, as each azimuth builds on the one already changed: 3.0 and -3.0
    // become 3.0 and about 3.28. Without this the path would take the long way round.
    to->angles = from->angles + GetTurn(from->angles, to->angles);
  }
  std::vector<krAnglePair> path;
  auto from = anchors.begin(), to = std::next(from);
  for (const krTiltStop& stop : stops) {
    while (stop.height >= to->height && std::next(to) != anchors.end()) from = to++;
    const double span = to->height - from->height;
    // Two anchors at the same height give no span to divide by; the angles of the first then
    // count.
    const double share = span > 0 ? (stop.height - from->height) / span : 0;
    path.push_back(from->angles + (to->angles - from->angles) * share);
  }
  return path;
}

// A spline through the samples.
void SmoothBySpline(const std::vector<krTiltStop>& stops, std::vector<krAnglePair>& path) {
  mathdef::krExactSpline<double, krAnglePair> spline;
  for (size_t i = 0; i < stops.size(); ++i) {
    // Positions without a map put no knot into the spline, but get its value at their height
    // below.
    if (stops[i].map) spline.Insert(stops[i].height, path[i], true);
  }
  spline.Flush();
  for (size_t i = 0; i < stops.size(); ++i) path[i] = spline.Eval(stops[i].height);
}

}  // namespace

// Heights have to rise along the cut from 0, as the last one serves as the length of the whole
// round. At least one position needs a map, since AnchorWalk reads the first and last sample at
// once.
void SmoothTiltPath(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos, bool isClosed,
                    double slopeBound, krTiltSmoothing smoothing) {
  std::vector<krTiltStop> stops, samples;
  for (const auto& position : cut) {
    const krPositionTiltInfo& info = infos[position];
    stops.push_back({position->GetHeight(), info.hasMap ? &info.reducedMap : nullptr});
    if (info.hasMap) samples.push_back(stops.back());
  }
  // The walk sees only positions with maps, while thinning and following need all of them, so that
  // path has one entry for each position.
  Anchors anchors = AnchorWalk(samples, slopeBound, isClosed).Run();
  AnchorThinning(stops, isClosed, anchors).Run();
  std::vector<krAnglePair> path = FollowAnchors(stops, std::move(anchors));
  if (smoothing == krTiltSmoothing::Spline) SmoothBySpline(stops, path);
  if (smoothing == krTiltSmoothing::Monotone) {
    std::vector<krMonotoneProfile::krSample> knots;
    for (size_t i = 0; i < stops.size(); ++i) {
      if (stops[i].map) knots.push_back({stops[i].height, path[i]});
    }
    const krMonotoneProfile profile(knots, isClosed ? stops.back().height : 0);
    for (size_t i = 0; i < stops.size(); ++i) path[i] = profile.GetValue(stops[i].height);
  }
  if (smoothing == krTiltSmoothing::Corridors) {
    // The slope bound has done its work: all that is free counts again.
    auto stop = stops.begin();
    for (const auto& position : cut) {
      if (stop->map) stop->map = &infos[position].rawMap;
      ++stop;
    }
    SmoothInCorridors(stops, tilter.GetParams().sideTiltSmoothDistance, isClosed, path);
  }
  auto angles = path.begin();
  for (const auto& position : cut) {
    if (!infos[position].keepDirection) {
      position->SetToolDir(DirectionFromAngles(tilter.GetFrame(), *angles));
      krToolPositionCreator::UpdateToolDirReverse(*position);
    }
    // Moves on for kept directions too, or the angles after them would go to the wrong positions.
    ++angles;
  }
}

}  // namespace RotConfSpace
