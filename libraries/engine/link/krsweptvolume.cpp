/*
 * Tells whether the lower end of a tool was at a point before a given time. FindPlaces turns a way
 * into places that lie close together, and MakeTree sorts them into trees: MakeRuns makes leaves
 * of neighbours, and AddHalves parts these by position. Contains tries the last taker and its
 * neighbours, then the memory, then the trees. All of these only propose places or rule them out;
 * IsTakenAt alone decides. Places are only appended, so the numbers that takers, the memory and
 * callers hold stay good.
 */
#include "engine/link/krsweptvolume.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <iterator>
#include <limits>

#include "cadcam/measure/krminsquareddistance.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

using cadcam::krMinSquaredDistance::PointToSegment3d;

namespace {

constexpr size_t kHeights = 256;
constexpr double kOutside = std::numeric_limits<double>::infinity();

}  // namespace

std::vector<krSweptVolume::Place> krSweptVolume::FindPlaces(std::span<const CIntersectionPoint> way,
                                                            double toolRadius, double length) {
  std::vector<Place> places;
  const double step = toolRadius / 3, aside = kThinnest / 2 * toolRadius;
  for (auto point = way.begin(); point != way.end(); ++point) {
    const auto time = static_cast<size_t>(point - way.begin());
    const Place next{point->position, Point(point->toolAxis), time};
    const bool isFirst = places.empty();
    const Place last = isFirst ? next : places.back();
    // The way of the tip and that of the upper end against it, added up: a tool that turns on its
    // tip gets places, too.
    const double distance = Distance(last.tip, next.tip) + Distance(last.axis, next.axis) * length;
    // Corners are places, however close.
    const auto after = std::next(point);
    // A near point gets no place if the straight way from the last place to the following point
    // passes within a hundredth of the tool's radius. The last place stays the one to measure
    // from, so short moves add up until they get their own. The way's last point always gets one.
    if (!isFirst && distance < step / 2 && after != way.end() &&
        PointToSegment3d(next.tip, last.tip, after->position) < aside * aside)
      continue;
    const int steps = std::max(1, static_cast<int>(std::ceil(distance / step)));
    // With a radius of 6 the step is 2, and a distance of 5 gets 3 places: at a third, at two
    // thirds and at the end. The first point has a distance of 0 and gets one place, its own.
    for (int i = 1; i <= steps; ++i) {
      const double share = static_cast<double>(i) / steps;
      places.push_back({last.tip + (next.tip - last.tip) * share,
                        i == steps ? next.axis : mathdef::TurnTowards(last.axis, next.axis, share), time});
    }
  }
  return places;
}

std::vector<krSweptVolume::Place> krSweptVolume::FindPlacesAtFeed(std::span<const CIntersectionPoint> way,
                                                                  double toolRadius, double length) {
  std::vector<Place> all;
  // A marked point is reached in rapid motion, so it ends one run and begins the next. With six
  // points and marks on 0, 1 and 4, the runs are 0 alone, which cuts nothing, then 1 to 3 and 4 to
  // 5. Times within a run count from its start and are shifted back to the whole way.
  for (auto from = way.begin(), to = from; from != way.end(); from = to) {
    to = std::find_if(from + 1, way.end(), [](const CIntersectionPoint& p) { return p.markFlag; });
    if (to - from < 2) continue;
    for (Place& place : FindPlaces({from, to}, toolRadius, length)) {
      place.time += static_cast<size_t>(from - way.begin());
      all.push_back(place);
    }
  }
  return all;
}

krSweptVolume::krSweptVolume(const krToolOutline& tool, double length, std::vector<Place> places)
    : tool_(tool), length_(length), widest_(tool.GetWidestRadius(length)), places_(std::move(places)) {
  // Entry i holds the widest radius up to the upper end of part i, so rounding a height down to
  // its entry never gives too little. The one extra entry serves a height of exactly the full
  // length.
  for (size_t i = 0; i <= kHeights; ++i)
    widestUpTo_.push_back(
        tool.GetWidestRadius(length * std::min(1.0, static_cast<double>(i + 1) / kHeights)));
  if (!places_.empty()) trees_.push_back(MakeTree(0, places_.size()));
}

// Trees of like size become one, so that there are few and each place is sorted a few times only.
void krSweptVolume::Add(std::span<const Place> places) {
  if (places.empty()) return;
  size_t first = places_.size();
  places_.insert(places_.end(), places.begin(), places.end());
  // Takes in trees from the back while they hold at most twice the places gathered so far. After a
  // tree of 100, adding 60 makes one tree of 160; adding 10 more leaves it alone, as 160 is more
  // than 20. So each tree stays more than twice as large as the next. The places may move in
  // memory here, so no other thread may ask meanwhile.
  while (!trees_.empty() && trees_.back().end - trees_.back().first <= 2 * (places_.size() - first)) {
    first = trees_.back().first;
    trees_.pop_back();
  }
  trees_.push_back(MakeTree(first, places_.size()));
}

krSweptVolume::Tree krSweptVolume::MakeTree(size_t first, size_t end) {
  constexpr size_t kLarge = 4096, kMostCells = 1 << 24, kAtOnce = 1 << 14;
  // Fine tools have many places, each in cells of its own.
  if (end > kLarge && !memory_) memory_ = std::make_shared<Memory>(std::min(std::bit_ceil(end), kMostCells));
  std::vector<std::vector<Bundle>> parts((end - first + kAtOnce - 1) / kAtOnce);
  misc::krParallelForEach({}, parts, [&](std::vector<Bundle>& part, size_t i) {
    part = MakeRuns(first + i * kAtOnce, std::min(end, first + (i + 1) * kAtOnce));
  });
  std::vector<Bundle> runs = std::move(parts.front());
  for (size_t i = 1; i < parts.size(); ++i) runs.insert(runs.end(), parts[i].begin(), parts[i].end());
  // A binary tree with n leaves has 2n - 1 bundles. There must be at least one run, so callers
  // pass no empty range.
  Tree tree{first, end, std::vector<Bundle>(2 * runs.size() - 1)};
  AddHalves(tree.bundles, 0, 1, runs);
  return tree;
}

std::vector<krSweptVolume::Bundle> krSweptVolume::MakeRuns(size_t first, size_t end) const {
  constexpr size_t kLongestRun = 20;
  // A disc across the axis reaches this far along a coordinate: with an upright axis, the full
  // radius in x and y and nothing in z. The maximum keeps rounding from giving a negative root.
  const auto getReach = [&](double along) { return widest_ * std::sqrt(std::max(0.0, 1 - along * along)); };
  std::vector<Bundle> runs, run;
  for (size_t i = first; i < end; ++i) {
    const Place& place = places_[i];
    run.push_back({.tip = place.tip, .axis = place.axis, .time = place.time});
    const Point reach(getReach(place.axis.x), getReach(place.axis.y), getReach(place.axis.z));
    for (const Point& tip : {place.tip, place.tip + place.axis * length_}) {
      run.back().box.Extend(tip - reach);
      run.back().box.Extend(tip + reach);
    }
    if (i + 1 < end && run.size() < kLongestRun &&
        Distance(place.tip, places_[i + 1].tip) <= tool_.GetToolRadius())
      continue;
    runs.push_back(Enclose(run));
    runs.back().first = i + 1 - run.size();
    runs.back().end = i + 1;
    run.clear();
  }
  return runs;
}

// Takes the mean tip and axis, then bounds how far any tip and top lie from them by adding each
// part's own spread to its shift. The earliest time goes up the tree; LeaveOut doesn't change it,
// which at worst costs a needless visit. Axes that cancel out have no mean, so the first one
// serves.
krSweptVolume::Bundle krSweptVolume::Enclose(std::span<const Bundle> parts) const {
  Bundle all{.tip = {}, .axis = {}, .time = parts[0].time};
  for (const Bundle& part : parts) {
    all.box.Extend(part.box);
    all.tip += part.tip;
    all.axis += part.axis;
    all.time = std::min(all.time, part.time);
  }
  all.tip = all.tip / static_cast<double>(parts.size());
  all.axis = all.axis.SquaredLength() > 1e-6 ? all.axis.Normalized() : parts[0].axis;
  for (const Bundle& part : parts) {
    const Point shift = part.tip - all.tip;
    all.tipSpread = std::max(all.tipSpread, shift.Length() + part.tipSpread);
    all.topSpread =
        std::max(all.topSpread, (shift + (part.axis - all.axis) * length_).Length() + part.topSpread);
  }
  return all;
}

// Parted where either end of the tool lies farthest apart.
void krSweptVolume::AddHalves(std::vector<Bundle>& bundles, size_t number, size_t next,
                              std::span<Bundle> runs) const {
  if (runs.size() == 1) {
    bundles[number] = runs[0];
    return;
  }
  cadcam::kr3dBoundingBox<double> tips, tops;
  for (const Bundle& run : runs) {
    tips.Extend(run.tip);
    tops.Extend(run.tip + run.axis * length_);
  }
  const Point low = tips.GetSize(), high = tops.GetSize();
  const std::array sizes{low.x, low.y, low.z, high.x, high.y, high.z};
  // Sizes 0 to 2 belong to the tips and 3 to 5 to the tops, so the remainder by 3 gives the
  // coordinate.
  const auto widest = static_cast<int>(std::ranges::max_element(sizes) - sizes.begin());
  const double height = widest < 3 ? 0 : length_;
  const auto coordinate = std::array{&Point::x, &Point::y, &Point::z}[widest % 3];
  const size_t middle = runs.size() / 2;
  std::ranges::nth_element(
      runs, runs.begin() + static_cast<std::ptrdiff_t>(middle), {},
      [&](const Bundle& run) { return run.tip.*coordinate + run.axis.*coordinate * height; });
  bundles[number] = Enclose(runs);
  bundles[number].halves = next;
  // The first half needs 2 * middle - 2 bundles below its own, so those of the second begin at
  // next + 2 * middle. With 5 runs and next = 1, the halves are 1 and 2, and below them lie 3 to 4
  // and 5 to 8. The parts never overlap, so two threads may fill them at once.
  const auto addHalf = [&](int32_t half) {
    if (half == 0) AddHalves(bundles, next, next + 2, runs.first(middle));
    if (half == 1) AddHalves(bundles, next + 1, next + 2 * middle, runs.subspan(middle));
  };
  constexpr size_t kLarge = 4096;
  if (runs.size() > kLarge) {
    misc::krParallelFor({.chunkSize = 1, .sharesInnerLoops = true}, 0, 2, addHalf);
  } else {
    addHalf(0);
    addHalf(1);
  }
}

// Rules a bundle out by time, box, height and radius, with the costlier tests last. Each bound is
// widened by the spreads, so that no place that takes the point is lost; the finite result serves
// only to choose which half comes first.
inline double krSweptVolume::GetDistance(const Bundle& bundle, const Point& p, size_t time) const {
  if (bundle.time >= time || bundle.box.GetSquaredDistance(p) > 0) return kOutside;
  const Point way = p - bundle.tip;
  const double height = way.Dot(bundle.axis), aside = (way - bundle.axis * height).Length();
  const double perLength = length_ > 0 ? 1 / length_ : 0, rounding = 1e-6 * length_;
  // The heights at which the tool may have the point, at any of the places.
  const double lean = (bundle.tipSpread + bundle.topSpread) * perLength;
  const double reach = std::max(bundle.tipSpread, bundle.topSpread) + widest_ * lean + rounding;
  const double low = std::max(0.0, height - reach), high = std::min(length_, height + reach);
  if (!(low <= high)) return kOutside;
  const auto getRadius = [&](double at) {
    return widestUpTo_[static_cast<size_t>(static_cast<int>(at * perLength * kHeights))];
  };
  // Between tip and top the spread changes evenly with the height, so its largest value lies at
  // one end of the range.
  const double growth = (bundle.topSpread - bundle.tipSpread) * perLength;
  if (aside > getRadius(high) + bundle.tipSpread + std::max(growth * low, growth * high) + rounding)
    return kOutside;
  const double nearest = std::clamp(height, low, high);
  return aside - getRadius(nearest) + std::abs(height - nearest);
}

bool krSweptVolume::IsTakenBy(Taker taker, const Point& p, size_t time) const {
  return taker.place < places_.size() && IsTakenAt(places_[taker.place], p, time);
}

// A place with time 3 counts from time 4 on, and one that was left out never does. The cheap tests
// against length and widest radius come before the outline is asked; a negative radius from it
// means no hit.
bool krSweptVolume::IsTakenAt(const Place& place, const Point& p, size_t time) const {
  const Point way = p - place.tip;
  const double height = way.Dot(place.axis), square = (way - place.axis * height).SquaredLength();
  if (height > length_ || square > widest_ * widest_ || place.time >= time) return false;
  const double radius = tool_.GetRadius(height);
  return radius >= 0 && square <= radius * radius;
}

bool krSweptVolume::Contains(const Point& p, size_t time, Taker& nearby) const {
  // The tool has mostly gone on a little beside an earlier cut, one way or the other.
  if (nearby.place < places_.size()) {
    for (const int step : {0, 1, -1, 2, -2, 4, -4, 7, -7, 11, -11}) {
      const size_t place = nearby.place + static_cast<size_t>(step);  // far too large below 0
      if (place >= places_.size() || !IsTakenAt(places_[place], p, time)) continue;
      nearby.place = place;
      return true;
    }
  }
  std::atomic<uint32_t>* const known = memory_ ? &Recall(p) : nullptr;
  if (known) {
    // Relaxed order is enough: threads may overwrite each other's entry, but it is just a number
    // that is tested against point and time before it counts.
    const Taker taker{known->load(std::memory_order_relaxed)};
    if (IsTakenBy(taker, p, time)) {
      nearby = taker;
      return true;
    }
  }
  for (const Tree& tree : trees_) {
    const size_t place = FindPlace(tree, p, time);
    if (place == SIZE_MAX) continue;
    nearby.place = place;
    if (known) known->store(static_cast<uint32_t>(place), std::memory_order_relaxed);
    return true;
  }
  return false;
}

std::atomic<uint32_t>& krSweptVolume::Recall(const Point& p) const {
  // Cells are half a tool radius wide. With a radius of 6, 7 lies in cell 2 and -1 in cell -1;
  // floor keeps the cells on both sides of 0 apart.
  const auto getCell = [&](double coordinate) {
    return static_cast<uint64_t>(static_cast<int64_t>(std::floor(2 * coordinate / tool_.GetToolRadius())));
  };
  // Cells may share a memory: it only saves time.
  const uint64_t number = getCell(p.x) * 73856093 ^ getCell(p.y) * 19349663 ^ getCell(p.z) * 83492791;
  // The mask keeps low bits only, so the upper half is folded into them first.
  return (*memory_)[(number ^ number >> 32) & (memory_->size() - 1)];
}

size_t krSweptVolume::FindPlace(const Tree& tree, const Point& p, size_t time) const {
  const std::vector<Bundle>& bundles = tree.bundles;
  if (bundles[0].box.GetSquaredDistance(p) > 0) return SIZE_MAX;
  std::array<size_t, 64> open;  // the nearest last; one waits on each level at most
  size_t count = 0;
  open[count++] = 0;
  while (count > 0) {
    const Bundle& bundle = bundles[open[--count]];
    // Only leaves have places here; in other bundles first and end are both 0. The first hit ends
    // the search, so the taker need not be the earliest one.
    for (size_t i = bundle.first; i < bundle.end; ++i) {
      if (IsTakenAt(places_[i], p, time)) return i;
    }
    if (bundle.halves == 0) continue;
    const auto getHalf = [&](size_t half) { return std::pair(GetDistance(bundles[half], p, time), half); };
    const auto first = getHalf(bundle.halves), second = getHalf(bundle.halves + 1);
    // Pairs compare by distance first. The farther half goes on the stack before the nearer one,
    // which is then taken up next, and a half that was ruled out isn't put there at all.
    for (const auto& [distance, half] : {std::max(first, second), std::min(first, second)}) {
      if (distance != kOutside) open[count++] = half;
    }
  }
  return SIZE_MAX;
}
