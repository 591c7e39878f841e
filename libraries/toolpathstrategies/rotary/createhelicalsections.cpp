/*
 * Finds stretches of the axis that the boundary leaves free all the way round, and gives each one
 * a helix. The boundary's segments are projected onto the axis, and what they don't cover becomes
 * the candidate bands. Those that pass the length and inside tests first take their share out of
 * the caller's offsets, then become paths of level rings and sloped turns. Angle is x, from 0 to
 * kTurn, and the place along the axis is y. Helix ends inside the work are also reported as ramp
 * places.
 */
#include "toolpathstrategies/rotary/createhelicalsections.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "cadcam/intersect/krparameterintervals.h"
#include "toolpathstrategies/rotary/createoffsets.h"
#include "toolpathstrategies/rotary/unrolled/clipsegments.h"

namespace kr::Rotary {
namespace {

using Range = HelixSettings::Range;
using cadcam::krContourArcFitterInternal::IntersectIntervals;
using cadcam::krContourArcFitterInternal::SubtractInterval;

void RequireUsable(const HelixSettings& settings) {
  const auto isRange = [](const Range& range) { return range.first <= range.second; };
  // The conditions state what must hold, so a NaN fails its comparison and raises too.
  if (isRange(settings.work) && isRange(settings.limits) && settings.overlap >= 0 && settings.pitch > 0)
    return;
  throw misc::krException(0, L"kr::Rotary::CreateHelicalSections: invalid range or pitch");
}

SegmentVec Join(const Loops& loops) {
  SegmentVec all;
  for (const SegmentVec& loop : loops) all.insert(all.end(), loop.begin(), loop.end());
  return all;
}

SegmentVec CreateBand(const Range& range) {
  return Geometry::CreateRectangleLoop({0, range.first}, {kTurn, range.second});
}

// The ranges along the axis that no segment enters, split where level ones lie.
std::vector<Range> FindGaps(const SegmentVec& segments, const HelixSettings& settings) {
  if (settings.work.first == settings.work.second) return {};
  // A flat list of interval ends, two for each free range. With work 0 to 10, a segment from 2 to
  // 5 and a level one at 7, it becomes 0, 2, 5, 10, and the gaps are 0 to 2, 5 to 7 and 7 to 10.
  std::vector<double> free{settings.work.first, settings.work.second}, levels;
  for (const Segment& s : segments) {
    const auto [low, high] = std::minmax(s.start.y, s.end.y);
    low < high ? SubtractInterval(free, low, high) : levels.push_back(low);
  }
  IntersectIntervals(free, {settings.limits.first, settings.limits.second});
  std::vector<Range> gaps;
  for (size_t i = 0; i < free.size(); i += 2) {
    const double low = free[i], high = free[i + 1];
    std::vector<double> ends{low, high};
    // Levels on the ends of a gap are skipped. Two equal levels still give a range without length,
    // which FindBands drops.
    std::ranges::copy_if(levels, std::back_inserter(ends), [&](double y) { return low < y && y < high; });
    std::ranges::sort(ends);
    for (size_t k = 1; k < ends.size(); ++k) gaps.emplace_back(ends[k - 1], ends[k]);
  }
  return gaps;
}

std::vector<Range> FindBands(const Loops& boundary, const HelixSettings& settings) {
  const SegmentVec all = Join(boundary);
  const Geometry::Tree work = Geometry::BuildSegmentTree(CreateBand(settings.work), true, 8);
  const Geometry::Tree tree = Geometry::BuildSegmentTree(all, true, 8);
  std::vector<Range> bands = FindGaps(Geometry::ClipSegments(all, work, false), settings);
  std::erase_if(bands, [&](const Range& band) {
    // One point decides for the whole band: no segment enters it, so it can't be partly inside.
    const Point middle(kTurn / 2, (band.first + band.second) / 2);
    return band.second - band.first < std::max(settings.minimumLength, 1e-12) ||
           !Geometry::IsPointInLoop(middle, tree, Geometry::kNoWidth);
  });
  return bands;
}

// Keeps the parts of the offsets in the work outside the bands. Passes along a wall lie on the end of a band,
// and waver about it where the wall is made of facets: no wave may cut them up.
void RemoveBands(Offsets& offsets, const std::vector<Range>& bands, const HelixSettings& settings) {
  if (offsets.empty()) return;
  std::vector<double> rest;
  if (settings.work.first < settings.work.second) rest = {settings.work.first, settings.work.second};
  // A band from 3 to 6 with an overlap of 0.5 leaves 0 to 2.5 and 6.5 to 10 of a work range from 0
  // to 10.
  for (const auto& [low, high] : bands)
    SubtractInterval(rest, low - settings.overlap, high + settings.overlap);
  Loops rectangles;
  for (size_t i = 0; i < rest.size(); i += 2) rectangles.push_back(CreateBand({rest[i], rest[i + 1]}));
  const SegmentVec boundary = Join(rectangles);

  // The first offset is trimmed by wallTrim, the others are simply clipped, so it is taken out
  // here and put back in front at the end.
  Offsets walls{std::move(offsets.front())};
  offsets.erase(offsets.begin());
  Geometry::TrimOffsetsByContour(walls, boundary, settings.wallTrim);
  Geometry::ClipOffsets(offsets, boundary, false, kTurn);
  const auto removeNearBands = [&](Offsets& paths, double reach) {
    for (Loops& loops : paths) {
      std::erase_if(loops, [&](const SegmentVec& loop) {
        // Only a loop whose whole extent fits in the widened band goes; one that sticks out stays
        // as it is.
        const Range range = GetLoopsYRange({loop});
        return std::ranges::any_of(bands, [&](const Range& band) {
          return band.first - reach <= range.first && range.second <= band.second + reach;
        });
      });
    }
    std::erase_if(paths, [](const Loops& loops) { return loops.empty(); });
  };
  removeNearBands(walls, 2 * settings.overlap);
  removeNearBands(offsets, std::max(2 * settings.overlap, settings.reach));
  offsets.insert(offsets.begin(), walls.begin(), walls.end());
}

// Once round at a height, from an angle on.
void AddRing(SegmentVec& path, double from, double y) {
  if (from < kTurn) path.push_back({{from, y}, {kTurn, y}});
  if (from > 0) path.push_back({{0, y}, {from, y}});
}

// From one height to another, a turn a segment.
void AddTurns(SegmentVec& path, double from, double to, double pitch) {
  const double step = from < to ? pitch : -pitch;
  const double turns = (to - from) / step;
  // The last turn is left out, so that it can end exactly at the target. From 0 to 5 with pitch 2
  // there are 2.5 turns: two whole ones, then half a turn from 4 to 5. The small tolerance keeps
  // rounding from adding a sliver after a whole number of turns.
  const auto whole = static_cast<int64_t>(std::ceil(turns - 1e-9)) - 1;
  for (int64_t i = 0; i < whole; ++i) {
    path.push_back(
        {{0, from + static_cast<double>(i) * step}, {kTurn, from + static_cast<double>(i + 1) * step}});
  }
  const double rest = std::min(1.0, turns - static_cast<double>(whole));
  path.push_back({{0, from + static_cast<double>(whole) * step}, {kTurn * rest, to}});
}

bool IsInsideWork(double y, const HelixSettings& settings) {
  // Ends within the overlap of the work's edge count as outside and get neither ring nor ramp
  // place.
  return settings.work.first + settings.overlap < y && y < settings.work.second - settings.overlap;
}

// Helices come from outside the work where they can.
SegmentVec CreateHelix(const Range& band, const HelixSettings& settings) {
  const bool startsInside = IsInsideWork(band.first, settings),
             endsInside = IsInsideWork(band.second, settings);
  // With both ends inside or both outside, the helix runs up.
  const bool runsDown = startsInside && !endsInside;
  const double from = runsDown ? band.second : band.first, to = runsDown ? band.first : band.second;
  SegmentVec helix;
  if (startsInside && endsInside) AddRing(helix, 0, from);
  AddTurns(helix, from, to, settings.pitch);
  // The ring starts at the angle where the last turn stopped, so the path stays connected.
  if (startsInside || endsInside) AddRing(helix, helix.back().end.x, to);
  return helix;
}

}  // namespace

HelicalSections CreateHelicalSections(Offsets& offsets, const Loops& boundary,
                                      const HelixSettings& settings) {
  RequireUsable(settings);
  HelicalSections sections;
  const std::vector<Range> bands = FindBands(boundary, settings);
  // Without bands the offsets stay untouched.
  if (bands.empty()) return sections;
  RemoveBands(offsets, bands, settings);
  for (const Range& band : bands) {
    const SegmentVec& helix = sections.helices.emplace_back(CreateHelix(band, settings));
    // The cut may run either way.
    for (const Point& end : {helix.front().start, helix.back().end}) {
      if (IsInsideWork(end.y, settings)) sections.rampPlaces.push_back(end);
    }
  }
  return sections;
}

}  // namespace kr::Rotary
