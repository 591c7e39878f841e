#include "toolpathstrategies/rotary/createcutsforradius.h"

#include <algorithm>
#include <cmath>

#include "toolpathstrategies/rotary/createhelicalsections.h"
#include "toolpathstrategies/rotary/createoffsets.h"
#include "toolpathstrategies/rotary/unrolled/clipsegments.h"
#include "toolpathstrategies/rotary/unrolled/stitchloops.h"

namespace kr::Rotary {
namespace {

using Range = rotary::krRotaryConfig::Range;

size_t CountLoops(const Offsets& offsets) {
  size_t count = 0;
  for (const Loops& loops : offsets) count += loops.size();
  return count;
}

// Loops that go round the part are closed at both ends of some turns, and rings keep off there as from walls.
// On thin shafts these have to be farther away than one turn: as far as any ring lies from its wall.
void MoveEndsAway(double turn, Loops& loops) {
  constexpr double kSame = 1e-9;
  Box box;
  for (const SegmentVec& loop : loops) {
    for (const Segment& s : loop) box.Extend(s.end);
  }
  if (box.GetSizeX() <= turn) return;
  const double way = box.GetSizeY(), slack = kSame * turn;
  const auto move = [&](Point& p) {
    if (p.x <= box.min.x + slack) p.x -= way;
    if (p.x >= box.max.x - slack) p.x += way;
  };
  for (SegmentVec& loop : loops) {
    for (Segment& s : loop) {
      move(s.start);
      move(s.end);
    }
  }
}

// Everything but the first stages works in angle space.
class RadiusPipeline {
 public:
  RadiusPipeline(const StockAndPartSlices& slices, const rotary::krRotaryConfig& config,
                 rotary::Logger& logger, rotary::DebugHelper& debug, const std::string& prefix,
                 interact::krUpdateHandlerExecutant* progress)
      : slices_(slices),
        config_(config),
        logger_(logger),
        debug_(debug),
        prefix_(prefix),
        progress_(progress),
        radius_(slices.part.GetRadius()),
        loopRange_(GetLoopsYRange(slices.part.GetLoops())),
        toolReach_(mathdef::FastCos(config.coneAngle) * config.toolRadius),
        axialLimits_(FindAxialLimits()),
        hasWallsAlongAxis_(std::ranges::any_of(slices.part.GetLoops(), [&](const SegmentVec& loop) {
          const auto [low, high] = GetLoopsYRange({loop});
          return high - low > config.toolRadius;
        })) {}

  CreateCutsForRadiusResult Run(const SegmentVec& trimContours) {
    logger_.ResetStartTime();
    CreateRings();
    WrapIntoPeriod();
    if (progress_) progress_->SetFraction(0.5);
    if (config_.axialLimitEnabled && config_.allOffsets) AddPassesAtLimits();
    if (!config_.finishing) {
      TrimByContours(trimContours);
      if (config_.spiral && !offsets_.empty()) AddHelices();
    }
    TrimByStock();
    if (config_.axialLimitEnabled) TrimByAxialLimits();
    if (offsets_.empty() && helices_.empty()) return {};
    Repair();
    return Finish();
  }

 private:
  // Outlines lie a little nearer to walls than the mill gets. A limit at which it just touches a wall moves
  // beyond that one's outline: the whole wall is cut if it is reached from within the limits, else nothing of
  // it.
  Range FindAxialLimits() const {
    constexpr double kBeside = 2e-5;  // farther than any outline
    const auto find = [&](double limit, bool isEnd) {
      bool hasWallAbove = false, hasWallBelow = false;
      for (const SegmentVec& loop : slices_.part.GetLoops()) {
        for (const auto& [start, end] : loop) {
          const bool isThere = std::abs(start.y - limit) <= kBeside && std::abs(end.y - limit) <= kBeside;
          if (isThere && std::abs(end.x - start.x) * radius_ > config_.toolRadius / 10)
            (end.x < start.x ? hasWallAbove : hasWallBelow) = true;
        }
      }
      if (!hasWallAbove && !hasWallBelow) return limit;
      const bool movesUp = isEnd ? hasWallAbove : !hasWallBelow;
      return limit + (movesUp ? kBeside : -kBeside);
    };
    return {find(config_.axialLimitStart, false), find(config_.axialLimitEnd, true)};
  }

  // The axial range that the tool works in.
  Range GetWorkRange() const {
    return {std::min(config_.partAxialRange.first, config_.stockAxialRange.first - toolReach_),
            std::max(config_.partAxialRange.second, config_.stockAxialRange.second + toolReach_)};
  }

  // How far round the part the tool cuts to either side, measured at the layer. The material stands up to a
  // depth step higher, where the way is longer.
  double GetReach() const {
    const double height = std::clamp(config_.endRadius - slices_.layer.distance, 0.0, config_.depthStep);
    return config_.toolRadius * radius_ / (radius_ + height);
  }
  // A step-over up to the tool's radius leaves nothing between the rings, however much narrower the tool cuts
  // in the layer. Wider ones keep their distance, but nearer to the axis than the tool's radius a rod would
  // stay between two passes along it.
  double GetStepOver() const {
    const double stepOver = config_.stepOver, widest = 2 * config_.toolRadius + config_.cutTolerance;
    if (stepOver <= config_.toolRadius) return std::min(stepOver, GetReach());
    const bool mayLeaveRod = radius_ < config_.toolRadius && stepOver <= widest && hasWallsAlongAxis_;
    return mayLeaveRod ? std::min(stepOver, 2 * GetReach()) : stepOver;
  }

  // How far from a ring nothing may stay. Only stepovers wider than the tool leave something between rings.
  double GetRingReach() const {
    return GetStepOver() <= 2 * config_.toolRadius + config_.cutTolerance
               ? std::max(GetReach(), GetStepOver() / 2)
               : std::numeric_limits<double>::max();
  }

  // Between passes of a mill with round corners. What stands there may be no higher than between rings.
  double GetWidestGap() const {
    if (config_.flatRadius == config_.toolRadius) return std::numeric_limits<double>::max();
    return std::max(GetStepOver(), 2 * config_.flatRadius);
  }

  // How far beside a ring nothing is left that another one beyond it would clear. Where those are rounded,
  // they may lie farther off than the tool cuts.
  double GetClearedWidth() const {
    const double reach = std::min(GetReach(), toolReach_);
    const bool hasRings = config_.pattern == rotary::krRotaryConfig::kRings;
    return hasRings && GetStepOver() * (1 + config_.smoothCornersFactor) <= reach
               ? std::min(reach, GetWidestGap())
               : 0;
  }

  void CreateRings() {
    Loops loops = Geometry::ScaleX(slices_.part.GetUnwrappedLoops(), radius_);
    Show(slices_.part.GetLoops(), "beforeUnwrap");
    Show(slices_.part.GetUnwrappedLoops(), "beforeOffset");
    if (config_.pattern == rotary::krRotaryConfig::kRings) {
      MoveEndsAway(kTurn * radius_, loops);
      debug_.ShowLoops(loops, prefix_ + "closed loops");
      const auto [low, high] = GetWorkRange();
      const double slack = config_.smallGapLength;
      offsets_ = CreateOffsets(
          loops, {.stepOver = GetStepOver(),
                  .cutTolerance = config_.GetToleranceAt(radius_),
                  .smoothCornersFactor = config_.smoothCornersFactor,
                  .smoothFinalContourFactor = config_.smoothFinalContourFactor,
                  .reach = GetRingReach(),
                  .widestGap = GetWidestGap(),
                  .allRings = config_.allOffsets || (config_.allOffsetsAtStartRadius &&
                                                     slices_.layer.distance == config_.startRadius),
                  .wanted = Box({0, low - slack}, {kTurn * radius_, high + slack}),
                  .isNeeded = MakeStockTest(),
                  .progress = progress_});
      DropSlivers();
    } else {
      offsets_ = CreateLinePattern(loops, radius_, config_.stepOver,
                                   config_.pattern == rotary::krRotaryConfig::kLinesRoundAxis);
    }
    std::erase_if(offsets_, [](const Loops& ring) { return ring.empty(); });
    logger_.LogDuration("create_offsets", slices_.layer.distance,
                        "{\"input_size\":" + std::to_string(loops.size()) + "}");
    Geometry::ScaleX(offsets_, 1 / radius_);
    Show(offsets_, "afterOffset");
  }

  // Whether a ring passes through the stock of the layer, or round some of it. Where there is little stock,
  // most rings would only be made to be trimmed away. None where trimming keeps cuts outside it, too.
  std::function<bool(const Loops&)> MakeStockTest() const {
    const bool keepsOthers = config_.smallGapLength > 0 || (config_.spiral && !config_.finishing);
    if (!config_.useStock || slices_.stock->GetLoops().empty() || keepsOthers) return {};
    return [this, stock = BuildOutlineTree(slices_.stock->GetLoops())](const Loops& ring) {
      Offsets turn{Geometry::ScaleX(ring, 1 / radius_)};
      const Geometry::Tree area = BuildOutlineTree(turn[0]);
      Geometry::ClipOffsets(turn, GetPeriod(), false);
      const auto entersStock = [&](const SegmentVec& loop) {
        return !Geometry::ClipSegments(loop, stock, false).empty();
      };
      const auto liesInside = [&](const SegmentVec& loop) {
        return Geometry::IsPointInLoop(loop.front().start, area, Geometry::kNoWidth);
      };
      return (!turn.empty() && std::ranges::any_of(turn[0], entersStock)) ||
             std::ranges::any_of(slices_.stock->GetLoops(), liesInside);
    };
  }

  // Where an area is hardly wider than its rings need, facets leave slivers of one more ring in its middle.
  // The ring around them clears that, too, up to the tolerance. The first ring always stays: nothing else
  // cuts what it reaches.
  void DropSlivers() {
    if (GetClearedWidth() == 0) return;
    const auto isSliver = [this](const SegmentVec& loop) {
      Box box;
      for (const Segment& s : loop) box.Extend(s.end);
      const auto [thin, wide] = std::minmax({box.GetSizeX(), box.GetSizeY()});
      return thin <= config_.cutTolerance && wide < config_.stepOver;
    };
    for (size_t ring = 1; ring < offsets_.size(); ++ring) std::erase_if(offsets_[ring], isSliver);
  }

  // One turn, with room above and below the loops.
  SegmentVec GetPeriod() const {
    const auto [low, high] = loopRange_;
    return Geometry::CreateRectangleLoop({0, 2 * low - high}, {kTurn, 2 * high - low});
  }

  void WrapIntoPeriod() {
    Geometry::ClipOffsets(offsets_, GetPeriod(), false, kTurn);
    Show(offsets_, "after trimming for wrap");
    StitchOffsets(offsets_, radius_, 2 * config_.cutTolerance, true);
    Show(offsets_, "after stitching for wrap");
    CloseAndCheck(offsets_, "after toolpath wrap ");
  }

  // Where rings are cut off depends on the walls of the layer. Without these passes a deeper one could reach
  // farther out than those above, into material as high as all of them.
  void AddPassesAtLimits() {
    if (offsets_.empty()) return;
    const Geometry::Tree tree = BuildOutlineTree(slices_.part.GetLoops());
    Loops passes;
    for (const bool isEnd : {false, true}) {
      const double limit = isEnd ? axialLimits_.second : axialLimits_.first;
      const SegmentVec line = Geometry::CreateFullPeriodLine(limit, isEnd);
      for (SegmentVec& pass : Geometry::SplitIntoChains(Geometry::ClipSegments(line, tree, false), kTurn))
        passes.push_back(std::move(pass));
    }
    if (passes.empty()) return;
    if (offsets_.size() == 1) offsets_.emplace_back();
    offsets_[1].insert(offsets_[1].end(), passes.begin(), passes.end());
    CloseAndCheck(offsets_, "after adding passes at axial limits");
  }

  // The first ring finishes the walls, and stays.
  void TrimByContours(const SegmentVec& contours) {
    if (contours.empty() || offsets_.empty()) return;
    if (debug_.IsDebugOutputEnabled())
      debug_.ShowSegments(Geometry::ScaleX(contours, radius_), prefix_ + "trimContours");
    Offsets rest(offsets_.begin() + 1, offsets_.end());
    Geometry::TrimOffsetsByContour(rest, contours,
                                   {.gapLength = config_.toolRadius, .radius = radius_, .invertSide = true});
    offsets_.resize(1);
    offsets_.insert(offsets_.end(), rest.begin(), rest.end());
    CloseAndCheck(offsets_, "after toolpath trimming");
  }

  void AddHelices() {
    constexpr double kNoLimit = 1e300;
    const double overlap = config_.cutTolerance / 2;
    Range limits{-kNoLimit, kNoLimit};
    if (config_.useStock && !slices_.stock->GetLoops().empty()) {
      // A little beyond: the rings at the ends of the stock have nothing to cut, and are trimmed with the
      // rest.
      const auto [low, high] = GetLoopsYRange(slices_.stock->GetLoops());
      limits = {low - overlap, high + overlap};
    }
    if (config_.axialLimitEnabled) {
      // Helices end in a ring there. One that is cut off would leave a wedge, into which deeper layers
      // plunge.
      limits = {std::max(limits.first, axialLimits_.first), std::min(limits.second, axialLimits_.second)};
      if (limits.first >= limits.second) return;
    }
    HelicalSections sections =
        CreateHelicalSections(offsets_, slices_.part.GetUnwrappedLoops(),
                              {.work = GetWorkRange(),
                               .limits = limits,
                               .minimumLength = config_.helixCutsOffset,
                               .pitch = config_.stepOver,
                               .overlap = overlap,
                               .reach = GetClearedWidth(),
                               .wallTrim = {.gapLength = 2 * config_.toolRadius, .radius = radius_}});
    if (sections.helices.empty()) return;
    for (const Point& place : sections.rampPlaces) AddRampPlace(place);
    helices_.push_back(std::move(sections.helices));
    CloseAndCheck(offsets_, "after trimming helical sections");
  }

  // Decides how far cuts go on at the ends of the bar. Rings are only made within GetWorkRange: to go
  // further, both have to be wider.
  void TrimByStock() {
    Loops contours;
    if (config_.useStock) {
      contours = slices_.stock->GetLoops();
    } else {
      const double reach = toolReach_ - config_.cutTolerance;
      const double low = config_.stockAxialRange.first - reach, high = config_.stockAxialRange.second + reach;
      contours = {{{{kTurn, low}, {0, low}}, {{0, high}, {kTurn, high}}}};
    }
    if (contours.empty()) return;
    Show(contours, "stockContour");
    const size_t count = CountLoops(offsets_) * contours.size();
    Geometry::StockTrim trim{{.gapLength = config_.smallGapLength,
                              .radius = radius_,
                              .grazing = {.length = 2 * config_.toolRadius,
                                          .distance = config_.wallStockToLeave + 2 * config_.cutTolerance}},
                             config_.trimOnlyFull};
    Geometry::TrimByStockContours(helices_, contours, trim);
    if (config_.ensureFinishCut) {
      trim.finishRange.emplace((config_.partAxialRange.first + loopRange_.first) / 2,
                               (config_.partAxialRange.second + loopRange_.second) / 2);
    }
    Geometry::TrimByStockContours(offsets_, contours, trim);
    if (config_.trimOnlyFull) TrimToWorkRange();
    DropScraps(contours);
    CloseAndCheck(offsets_, "after stock contour trimming");
    logger_.LogDuration("stock_trimming", slices_.layer.distance,
                        "{\"input_size\":" + std::to_string(count) + "}");
  }

  // Rings that touch the stock stay whole, but not where they lead far beyond its ends: there the chuck is.
  void TrimToWorkRange() {
    const auto [low, high] = GetWorkRange();
    const double slack = 2 * config_.cutTolerance;  // for rings that run along the ends
    Geometry::TrimToAxialBand(offsets_, low - slack, high + slack, false);
  }

  // Where the last ring touches the end of the stock here and there only, the one before has cleared that
  // end.
  void DropScraps(const Loops& stock) {
    const bool hasAllRings = config_.pattern == rotary::krRotaryConfig::kRings &&
                             slices_.layer.kind == ConeNormalDistance::kLevel && !config_.axialLimitEnabled;
    if (!hasAllRings || config_.stepOver > config_.toolRadius) return;
    const Geometry::Tree tree = BuildOutlineTree(stock);
    // Up to here the ring before passes closer by what the tool meets, which counts for balls.
    const double reach = std::min(GetReach(), toolReach_) - config_.stepOver / 2;
    const auto isScrap = [&](const SegmentVec& cut) {
      return Geometry::GetLength(cut, radius_) < config_.stepOver &&
             std::ranges::all_of(
                 cut,
                 [&](const Segment& s) {
                   return Geometry::IsNearSegment(s.start, tree, reach, radius_) &&
                          Geometry::IsNearSegment(s.end, tree, reach, radius_);
                 });
    };
    for (size_t ring = 1; ring < offsets_.size(); ++ring) std::erase_if(offsets_[ring], isScrap);
    std::erase_if(offsets_, [](const Loops& ring) { return ring.empty(); });
  }

  void TrimByAxialLimits() {
    Geometry::TrimToAxialBand(offsets_, axialLimits_.first, axialLimits_.second, false);
    Geometry::CloseLoops(offsets_, radius_, config_.cutTolerance);
    for (const Loops& loops : offsets_) {
      for (const SegmentVec& loop : loops) AddRampPlacesAtLimits(loop);
    }
    CloseAndCheck(offsets_, "after axial machining limits trimming");
  }

  // Where a path was cut off, there is material behind its end.
  void AddRampPlacesAtLimits(const SegmentVec& loop) {
    const Point &start = loop.front().start, &end = loop.back().end;
    if (Geometry::WrappedDistanceSquared(start, end, 0, kTurn) <= Geometry::kSamePlace) return;
    for (const Point& p : {start, end}) {
      if (std::abs(p.y - axialLimits_.first) <= 1e-12 || std::abs(p.y - axialLimits_.second) <= 1e-12) {
        AddRampPlace(p);
      }
    }
  }

  void Repair() {
    for (Offsets* offsets : {&offsets_, &helices_}) {
      Geometry::RemoveShortPaths(*offsets, config_.smallPathLength, radius_);
      Show(*offsets, "after trimming small segments");
      StitchOffsets(*offsets, radius_, 2 * config_.cutTolerance, false);
      Show(*offsets, "after stitching");
      CloseAndCheck(*offsets, "after repairing");
      if (config_.conventional) Geometry::ReverseLoops(*offsets);
    }
    if (config_.finishing && config_.axialLimitEnabled) DropIdlePassesAtLimits();
    logger_.LogDuration("trim_post_process", slices_.layer.distance);
  }

  bool IsPassAtLimit(const SegmentVec& cut) const {
    const double limit = cut.front().start.y;
    return (limit == axialLimits_.first || limit == axialLimits_.second) &&
           std::ranges::all_of(cut, [&](const Segment& s) { return s.end.y == limit; });
  }

  // Finishing meets flats and bosses in many thin layers: ways up and down to scraps of a pass would take
  // longer than all cuts. Where the part ends at the limit, the last ring may leave nothing to a pass.
  void DropIdlePassesAtLimits() {
    const double shortest = std::min(2 * config_.toolRadius, 0.99 * kTurn * radius_);  // whole turns stay
    SegmentVec others;
    for (const Loops& ring : offsets_) {
      for (const SegmentVec& cut : ring) {
        if (!IsPassAtLimit(cut)) others.insert(others.end(), cut.begin(), cut.end());
      }
    }
    const Geometry::Tree tree = Geometry::BuildSegmentTree(std::move(others), true, 8);
    const auto isIdle = [&](const SegmentVec& cut) {
      return IsPassAtLimit(cut) &&
             (Geometry::GetLength(cut, radius_) < shortest || IsClearedBeyond(cut, tree));
    };
    for (Loops& ring : offsets_) std::erase_if(ring, isIdle);
    std::erase_if(offsets_, [](const Loops& ring) { return ring.empty(); });
  }

  // Whether other cuts clear as much beyond the limit as a pass there would, or all up to the end of the
  // stock.
  bool IsClearedBeyond(const SegmentVec& pass, const Geometry::Tree& others) const {
    const double limit = pass.front().start.y, flat = config_.flatRadius;
    // Beside its flat end a mill leaves no more than between two passes.
    const double reach = std::min({GetReach(), toolReach_, std::max(flat, GetStepOver() / 2)});
    auto [low, high] = config_.stockAxialRange;
    if (config_.useStock) {
      // On this layer it may be shorter. The mill touches it from farther off.
      const auto [first, last] = GetLoopsYRange(slices_.stock->GetLoops());
      low = std::max(low, first + flat);
      high = std::min(high, last - flat);
    }
    const double end =
        limit == axialLimits_.second ? std::min(limit + reach, high) : std::max(limit - reach, low);
    return std::ranges::all_of(pass, [&](const Segment& s) {
      const int steps = 1 + static_cast<int>(2 * std::abs(s.end.x - s.start.x) * radius_ / reach);
      for (int i = 0; i <= steps; ++i) {
        const double x = std::lerp(s.start.x, s.end.x, static_cast<double>(i) / steps);
        if (!Geometry::IsNearSegment({x, end}, others, reach, radius_)) return false;
      }
      return true;
    });
  }

  CreateCutsForRadiusResult Finish() {
    if (!helices_.empty()) result_.helicalLoops = std::move(helices_[0]);
    Show(result_.helicalLoops, "result.helical");
    const auto pockets = rotary::SortOffsets(
        offsets_, {.maxDistance = 1.05 * config_.stepOver, .radius = radius_, .mayReverse = config_.zigzag});
    result_.cuts = InsertLeadsAtRadius(pockets, slices_.part, config_, debug_, config_.finishing);
    if (debug_.IsDebugOutputEnabled()) ShowCuts();
    return std::move(result_);
  }

  void ShowCuts() {
    const auto number = [](const char* name, size_t i) {
      return "/" + std::string(name) + " [" + std::to_string(i) + "]";
    };
    for (size_t p = 0; p < result_.cuts.size(); ++p) {
      for (size_t r = 0; r < result_.cuts[p].size(); ++r) {
        for (size_t c = 0; c < result_.cuts[p][r].size(); ++c) {
          const std::string name =
              prefix_ + "afterLeads" + number("pocket", p) + number("region", r) + number("cut", c);
          const CutWithLeads cut = ScaleCutWithLeads(result_.cuts[p][r][c], radius_);
          for (const auto& [line, part] :
               {std::pair(&cut.leadIn, "/leadIn"), {&cut.cut, "/cut"}, {&cut.leadOut, "/leadOut"}})
            if (!line->points.empty())
              debug_.ShowSegments(Geometry::PolylineToSegments(line->points), name + part);
        }
      }
    }
  }

  void AddRampPlace(const Point& p) { result_.rampPlaces.emplace_back(p.x, p.y, slices_.layer.distance); }

  void CloseAndCheck(Offsets& offsets, const char* label) {
    Geometry::CloseLoops(offsets, radius_, config_.cutTolerance);
    ValidateToolpath(offsets, radius_, config_.cutTolerance);
    Show(offsets, label);
  }

  void Show(const Loops& loops, const std::string& label) {
    if (debug_.IsDebugOutputEnabled()) debug_.ShowLoops(Geometry::ScaleX(loops, radius_), prefix_ + label);
  }
  void Show(const Offsets& offsets, const std::string& label) {
    if (!debug_.IsDebugOutputEnabled()) return;
    for (size_t i = 0; i < offsets.size(); ++i) Show(offsets[i], label + "/offset " + std::to_string(i));
  }

  const StockAndPartSlices& slices_;
  const rotary::krRotaryConfig& config_;
  rotary::Logger& logger_;
  rotary::DebugHelper& debug_;
  const std::string& prefix_;
  interact::krUpdateHandlerExecutant* const progress_;
  const double radius_;
  const Range loopRange_;
  const double toolReach_;
  const Range axialLimits_;  // where they are enabled
  const bool hasWallsAlongAxis_;
  Offsets offsets_, helices_;
  CreateCutsForRadiusResult result_;
};

}  // namespace

CreateCutsForRadiusResult CreateCutsForRadius(const StockAndPartSlices& slices,
                                              const SegmentVec& trimContours,
                                              const rotary::krRotaryConfig& config, rotary::Logger& logger,
                                              rotary::DebugHelper& debug, const std::string& prefix,
                                              interact::krUpdateHandlerExecutant* progress) {
  // Pockets that are hardly larger than a point have no unwrapped loops.
  if ((config.useStock && !slices.stock) || slices.part.GetUnwrappedLoops().empty()) return {};
  return RadiusPipeline(slices, config, logger, debug, prefix, progress).Run(trimContours);
}

}  // namespace kr::Rotary
