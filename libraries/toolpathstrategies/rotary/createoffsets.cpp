#include "toolpathstrategies/rotary/createoffsets.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "cadcam/intersect/krcontourinclusion.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/offset/kr2dcontouroffsetter.h"
#include "cadcam/planar/kr2dpolygonboolean.h"
#include "cadcam/planar/krcontourarcfitter.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/rotary/unrolled/clipsegments.h"

namespace kr::Rotary {
namespace {

using PolyLine = cadcam::kr2dPolyLine<double>;
using Contours = std::vector<cadcam::kr2dContour<double>>;

std::vector<PolyLine> ToClosedPolylines(const Loops& loops) {
  std::vector<PolyLine> polylines;
  for (const SegmentVec& loop : loops) {
    PolyLine& polyline = polylines.emplace_back();
    if (!loop.empty()) polyline.AddPoint(loop[0].start);
    for (const Segment& s : loop) polyline.AddPoint(s.end);
    polyline.Close();
  }
  return polylines;
}

// Outlines counter-clockwise, islands clockwise.
void OrientByNesting(std::vector<PolyLine>& polylines) {
  const auto depths = cadcam::kr2dContourUtils::CalculateInclusionNumbers(polylines, false);
  for (size_t i = 0; i < polylines.size(); ++i) {
    if ((polylines[i].SignedArea() < 0) == (depths[i] % 2 == 0)) polylines[i].Reverse();
  }
}

// Lines and arcs, on which offsetting is fast.
Contours FitContours(const std::vector<PolyLine>& polylines, double tolerance) {
  Contours contours(polylines.size());
  misc::krParallelForEach({.chunkSize = 1}, polylines, [&](const auto& polyline, size_t i) {
    if (polyline.GetPoints().size() < 3) return;
    contours[i] = std::move(*cadcam::krContourArcFitter::ConvertToContour(polyline, 1000, tolerance));
  });
  std::erase_if(contours, [](const auto& c) { return c.GetElements().empty() || c.GetLength() <= 1e-12; });
  return contours;
}

// In too far and out again: convex corners become round, and narrow places disappear.
Contours CreateRoundedRegion(const Contours& contours, double inside, double rounding) {
  const Contours region = cadcam::kr2dContourOffsetter::Offset(contours, -(inside + rounding));
  return rounding == 0 ? region : cadcam::kr2dContourOffsetter::Offset(region, rounding);
}

// Gives a rounded outline back all that lies farther from it than the rounding, or than the mill cuts: no
// other ring clears keyways hardly wider than the mill, or flats, on which it stands along a line. Their
// corners become as round as fits: in sharp ones the mill would meet all that rounder layers above have left.
Contours RestoreNarrowPlaces(const Contours& outline, Contours rounded, double rounding,
                             const OffsetSettings& settings) {
  using cadcam::kr2dContourOffsetter::Offset;
  using cadcam::kr2dPolygonBoolean::Operation;
  const auto combine = [&](const Contours& a, const Contours& b, Operation operation) {
    // Such places may be very thin.
    return cadcam::kr2dPolygonBoolean::Run(a, b, operation, settings.cutTolerance / 100);
  };
  Contours places = outline;
  double farthest = rounding;
  for (const double share : {0.8, 0.6, 0.4, 0.2, 0.0}) {
    const auto createRounder = [&] { return CreateRoundedRegion(outline, 0, share * rounding); };
    if (rounded.empty()) {
      // Boolean operations would lose slots as wide as the mill, whose outlines have no area.
      rounded = createRounder();
    } else {
      const Contours lost =
          combine(places, Offset(rounded, std::min(farthest, settings.reach)), Operation::Difference);
      if (lost.empty()) break;
      const Contours nearby = Offset(lost, 2 * rounding);
      rounded = combine(rounded, combine(nearby, createRounder(), Operation::Intersection), Operation::Union);
      // Right corners lose less than what counts from now on. If more could stay, short places would be
      // cleared to their ends on some layers only, and there the mill would meet what those above have left.
      places = combine(nearby, outline, Operation::Intersection);
    }
    farthest = share * rounding / 2;
  }
  return rounded;
}

// Whether neighbouring rings leave something between them here and there.
bool LeavesPlaces(const OffsetSettings& settings) {
  return (1 + settings.smoothCornersFactor) * settings.stepOver > settings.reach + settings.cutTolerance;
}

// Round how many tolerances a standing needle is so thin that it isn't worth a plunge.
constexpr double kNeedle = 30;

// Adds to a ring what neither it nor the ring outside of it clears: the corners and narrow places that a
// rounded one lacks, and what lies in the middle of places too narrow for another ring.
Contours AddUncleared(const Contours& contours, Contours region, const OffsetSettings& settings,
                      int32_t ring) {
  using cadcam::kr2dContourOffsetter::Offset;
  using cadcam::kr2dPolygonBoolean::Operation;
  const double inside = ring * settings.stepOver, rounding = settings.smoothCornersFactor * settings.stepOver;
  const double tolerance = settings.cutTolerance, reach = settings.reach + tolerance;
  const auto combine = [&](const Contours& a, const Contours& b, Operation operation) {
    return cadcam::kr2dPolygonBoolean::Run(a, b, operation, tolerance / 4);
  };
  const Contours beyondOuterRing = Offset(contours, -(inside - settings.stepOver + reach));
  const auto isNeedle = [&](const auto& contour) { return contour.GetLength() < kNeedle * tolerance; };
  const auto findMissed = [&] {
    Contours missed = combine(beyondOuterRing, Offset(region, reach), Operation::Difference);
    std::erase_if(missed, isNeedle);
    return missed;
  };
  if (beyondOuterRing.empty()) return region;
  Contours missed = findMissed();
  if (missed.empty()) return region;
  if (rounding > 0) {
    // A little inside, so that no sides of the two regions coincide.
    region = combine(region,
                     combine(Offset(missed, reach + rounding), Offset(contours, -(inside + tolerance)),
                             Operation::Intersection),
                     Operation::Union);
    if (settings.stepOver <= reach) return region;
    missed = findMissed();
    if (missed.empty()) return region;
  }
  return combine(region, missed, Operation::Union);
}

// The last rings of an area may lie nearly two step-overs apart. What is left in the corners of a ring isn't
// worth another pass, up to right angles.
Contours AddMiddles(const Contours& contours, Contours region, const OffsetSettings& settings, int32_t ring) {
  using cadcam::kr2dContourOffsetter::Offset;
  using cadcam::kr2dPolygonBoolean::Operation;
  const double before = (ring - 1) * settings.stepOver, tolerance = settings.cutTolerance;
  const Contours middles = Offset(contours, -(before + settings.widestGap / 2 + tolerance));
  if (middles.empty()) return region;
  Contours missed = cadcam::kr2dPolygonBoolean::Run(middles, Offset(region, 0.75 * settings.stepOver),
                                                    Operation::Difference, tolerance / 4);
  std::erase_if(missed, [&](const auto& contour) { return contour.GetLength() < settings.stepOver; });
  if (missed.empty()) return region;
  return cadcam::kr2dPolygonBoolean::Run(region, missed, Operation::Union, tolerance / 4);
}

Loops CreateOffsetRing(const Contours& contours, const OffsetSettings& settings, double tolerance,
                       int32_t ring) {
  if (settings.progress) settings.progress->CheckAbort();
  double smoothing = ring == 0 ? settings.smoothFinalContourFactor : settings.smoothCornersFactor;
  if (settings.smoothCornersFactor == 0) smoothing = 0;
  const double rounding = smoothing * settings.stepOver;
  Contours offset = CreateRoundedRegion(contours, ring * settings.stepOver, rounding);
  if (ring == 0 && rounding > 0)
    offset = RestoreNarrowPlaces(contours, std::move(offset), rounding, settings);
  const bool leavesPlaces = ring > 0 && LeavesPlaces(settings),
             leavesMiddles = ring > 0 && settings.widestGap < 2 * settings.stepOver;
  // What is so thin is lost below, and clears nothing.
  if (leavesPlaces || leavesMiddles) {
    std::erase_if(offset, [=](const auto& contour) {
      const auto box = contour.GetBoundingBox();
      return std::min(box.GetSizeX(), box.GetSizeY()) < tolerance / 2;
    });
  }
  if (leavesPlaces) offset = AddUncleared(contours, std::move(offset), settings, ring);
  if (leavesMiddles) offset = AddMiddles(contours, std::move(offset), settings, ring);
  auto polylines = cadcam::kr2dGeometryPolygonizer<double>::PolygonizeContours(offset, tolerance / 4);
  cadcam::kr2dPolyLineUtils::RemoveShortSegments(polylines, tolerance * 0.0005);
  if (leavesPlaces || leavesMiddles || smoothing != 0) OrientByNesting(polylines);
  Loops loops;
  for (const PolyLine& polyline : polylines) {
    SegmentVec loop = Geometry::PolylineToSegments(
        cadcam::kr2dPolyLineUtils::Simplify(polyline, tolerance / 4).GetPoints());
    std::erase_if(loop, [](const Segment& s) { return s.start == s.end; });
    if (!loop.empty()) loops.push_back(std::move(loop));
  }
  return loops;
}

// What rings are offset from: the outline and, once that has cost much time, a ring on the way, since few of
// its elements reach far into the area. Each far ring starts from one that lies at least half as far inside.
class RingOrigin {
 public:
  RingOrigin(Contours outline, double stepOver) : contours_(std::move(outline)), stepOver_(stepOver) {
    constexpr size_t kManyElements = 8000;  // offset for all rings together
    size_t count = 1;
    for (const auto& contour : contours_) count += contour.GetElements().size();
    last_ = static_cast<int32_t>(std::max<size_t>(1, kManyElements / count));
  }

  // Moves on until the ring can start from here.
  void GoTowards(int32_t ring) {
    while (ring > last_) {
      contours_ = cadcam::kr2dContourOffsetter::Offset(contours_, (ring_ - last_) * stepOver_);
      ring_ = std::exchange(last_, 2 * last_);
    }
  }

  // The last ring that starts from here.
  int32_t GetLast() const { return last_; }
  int32_t GetRing() const { return ring_; }
  const Contours& GetContours() const { return contours_; }

 private:
  Contours contours_;
  const double stepOver_;
  int32_t ring_ = 0, last_;
};

// Rings hold less and less of the area. Which of them can pass through the wanted box?
class RingRange {
 public:
  RingRange(const Contours& contours, const OffsetSettings& settings) : wanted_(settings.wanted) {
    if (!wanted_) return;
    double distance = 1e308;
    for (const auto& contour : contours) {
      for (const auto& element : contour.GetElements()) {
        distance = std::min(distance, GetDistance(element->GetBoundingBox()));
      }
    }
    // Rounded rings lie up to two smoothings farther inside.
    const double ring = distance / settings.stepOver - 2 * settings.smoothCornersFactor;
    first_ = static_cast<int32_t>(std::clamp(std::floor(ring), 1.0, 1e9));
  }

  // The first one after ring 0.
  int32_t GetFirst() const { return first_; }
  // Whether this ring and all behind it miss the box.
  bool IsPast(const Loops& ring) const {
    if (ring.empty() || !wanted_) return ring.empty();
    const Geometry::Tree tree = BuildOutlineTree(ring);
    const bool entersBox = Geometry::ForEachInBox(
        tree, *wanted_, [&](const Segment& s) { return kr2dBoundingBoxesOverlap(s.GetBox(), *wanted_); });
    return !entersBox && !Geometry::IsPointInLoop(wanted_->GetCenter(), tree, Geometry::kNoWidth);
  }

 private:
  double GetDistance(const Box& box) const {
    const auto gap = [](double low, double high, double otherLow, double otherHigh) {
      return std::max({0.0, otherLow - high, low - otherHigh});
    };
    return std::hypot(gap(box.min.x, box.max.x, wanted_->min.x, wanted_->max.x),
                      gap(box.min.y, box.max.y, wanted_->min.y, wanted_->max.y));
  }

  std::optional<Box> wanted_;
  int32_t first_ = 1;
};

}  // namespace

Offsets CreateOffsets(const Loops& loops, const OffsetSettings& settings) {
  if (!(settings.stepOver > 0)) {
    throw misc::krException(0, L"kr::Rotary::CreateOffsets: stepOver must be greater 0");
  }
  const double tolerance = settings.cutTolerance * 0.6;
  std::vector<PolyLine> polylines = ToClosedPolylines(loops);
  OrientByNesting(polylines);
  Contours contours = FitContours(polylines, tolerance * 4 / 11);
  Offsets rings{CreateOffsetRing(contours, settings, tolerance, 0)};
  if (!settings.allRings) return rings;
  if (rings[0].empty()) return {};

  // Blocks of rings side by side, up to the first one that isn't needed.
  const RingRange range(contours, settings);
  const auto blockSize = static_cast<int32_t>(krOpenMPParams::GetWorkerCount());
  RingOrigin origin(std::move(contours), settings.stepOver);
  bool wasNeeded = true;
  for (int32_t first = range.GetFirst();;) {
    origin.GoTowards(first);
    const int32_t count = std::min(blockSize, origin.GetLast() - first + 1);
    Offsets block(count);
    misc::krParallelFor({.chunkSize = 1}, 0, count, [&](int32_t i) {
      block[i] = CreateOffsetRing(origin.GetContours(), settings, tolerance, first + i - origin.GetRing());
    });
    first += count;
    for (Loops& ring : block) {
      if (range.IsPast(ring)) return rings;
      const bool isNeeded = !settings.isNeeded || settings.isNeeded(ring);
      if (!isNeeded && !wasNeeded) return rings;
      wasNeeded = isNeeded;
      rings.push_back(std::move(ring));
    }
  }
}

Offsets CreateLinePattern(const Loops& loops, double radius, double stepOver, bool alongX) {
  SegmentVec all;
  for (const SegmentVec& loop : loops) all.insert(all.end(), loop.begin(), loop.end());
  const Geometry::Tree tree = Geometry::BuildSegmentTree(std::move(all), false, 8);
  const auto [low, high] = GetLoopsYRange(loops);
  const double left = -kTurn * radius, right = 2 * kTurn * radius;
  const double from = alongX ? low : left, to = alongX ? high : right;
  Offsets lines;
  for (int64_t i = 0; from + static_cast<double>(i) * stepOver <= to; ++i) {
    const double at = from + static_cast<double>(i) * stepOver;
    const Segment line = alongX ? Segment{{left, at}, {right, at}} : Segment{{at, low}, {at, high}};
    Loops pieces = Geometry::SplitIntoChains(Geometry::ClipSegments({line}, tree, false));
    if (!pieces.empty()) lines.push_back(std::move(pieces));
  }
  return lines;
}

Geometry::Tree BuildOutlineTree(const Loops& loops) {
  SegmentVec all;
  for (const SegmentVec& loop : loops) {
    std::ranges::copy_if(loop, std::back_inserter(all), [](const Segment& s) { return s.start != s.end; });
  }
  return Geometry::BuildSegmentTree(std::move(all), true, 8);
}

std::pair<double, double> GetLoopsYRange(const Loops& loops) {
  std::pair range(std::numeric_limits<double>::max(), -std::numeric_limits<double>::max());
  for (const SegmentVec& loop : loops) {
    for (const Segment& s : loop) {
      range.first = std::min({range.first, s.start.y, s.end.y});
      range.second = std::max({range.second, s.start.y, s.end.y});
    }
  }
  return range;
}

}  // namespace kr::Rotary
