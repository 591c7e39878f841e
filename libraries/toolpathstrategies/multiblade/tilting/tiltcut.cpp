// One cut is tilted in passes, until nothing touches the part any more.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <iterator>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tilting/deadends.h"
#include "toolpathstrategies/multiblade/tilting/krcutpieces.h"
#include "toolpathstrategies/multiblade/tilting/krlessleaning.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"
#include "toolpathstrategies/multiblade/tilting/leaning.h"
#include "toolpathstrategies/multiblade/tilting/reducemaps.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/showpositions.h"
#include "toolpathstrategies/multiblade/tilting/tiltpath.h"
#include "toolpathstrategies/multiblade/tilting/turnevenly.h"

namespace RotConfSpace {
namespace {

using collMap::krSweepPolySet;

// How far samples lie apart, as a part of the wheel's size; and where all ways past an obstacle are to be
// seen from the start.
constexpr double kSampleStep = 0.1, kShortSampleStep = 0.02;
// Within the window, as a part of the wheel's size, directions are levelled out in any case. It grows by this
// factor as long as the tool would have to turn too fast.
constexpr double kWindow = 0.02, kWindowGrowth = 3;
// After so many passes over one piece, samples that still collide are given up.
constexpr int kMostPasses = 200;
// After so many, the path is only mended where something is in the way.
constexpr int kMostWholePasses = 12;
// Within a short way. Cuts that leave no way to turn slower are split: machines would nearly stand still.
constexpr double kFarthestTurn = 3 * kTurnOnTheSpot;
// So many short ways stay between two cuts that end where no turn leads on: less than any ball leaves.
constexpr double kDeadEndGap = 0.1;
std::atomic<int> cutCount = 0;  // numbers the drawings

bool HasSliver(const krPositionTiltInfo& info) {
  return info.mapComputed && !info.keepDirection && GetArea(info.rawMap) < kSliver;
}

// The work on one cut and its pieces.
class CutTilting {
 public:
  CutTilting(const krNewTilter& tilter, krSlice& slice, const krNewTilter::krRun& run)
      : tilter_(tilter),
        params_(tilter.GetParams()),
        slice_(slice),
        run_(run),
        checkFirst_(run.checkFirst || run.turnsFreeCut || params_.swarfTilt),
        wish_{.staysNearGiven = run.staysNearGiven, .tipWay = run.tipWay},
        maps_(tilter, {.isClockwise = slice.IsClockwise(),
                       .clearance = run.clearance,
                       .sampleStep = run.staysNearGiven ? kShortSampleStep : kSampleStep,
                       .isWide = run.tipWay != nullptr}),
        checker_(tilter),
        pieces_(maps_, checker_, slice) {
    if (!ChooseNextMethod()) throw misc::krException(0, L"rcsTilter: internal error");
    closedCutsAllowed_ = params_.closedCutsAllowed && (!checkFirst_ || HasOneSmoothLoop());
  }

  bool Run(krSlice::iterator& cursor) {
    const std::shared_ptr<krCut> cut = *cursor;
    cut->SetHeights();
    MarkKeptDirections(*cut);
    if (checkFirst_ && !run_.turnsFreeCut && checker_.CheckCutAndSwell(*cut)) return true;
    if (!run_.isWholeOrNothing || run_.turnsFreeCut) SetStartingData(*cut);
    cutNumber_ = ++cutCount;
    Show("CutsBeforeTilting", *cut);

    pieces_.push_back(cut);
    int passes = 0;
    for (auto piece = pieces_.begin(); piece != pieces_.end();) {
      tilter_.CheckAbort();
      if (run_.isWholeOrNothing && slice_.IsIncomplete()) break;
      if ((*piece)->size() >= 2 && !TiltPiece(piece, ++passes)) continue;
      if (turns_.isFound && !wish_.staysNearGiven && !wish_.tipWay)
        krLessLeaning(maps_, checker_, slice_, run_.keepMarks).Improve(**piece);
      ++piece;
      passes = 0;
      givenUp_ = 0;
      StartAnew();
    }
    pieces_.ReplaceCut(cursor);
    return false;
  }

 private:
  // A slice whose cuts are checked first may only be turned all round if its ends fit already.
  bool HasOneSmoothLoop() const {
    if (slice_.size() != 1 || slice_.front()->empty()) return false;
    const krCut& cut = *slice_.front();
    return std::abs(cut.front()->GetToolDir().Dot(cut.back()->GetToolDir()) - 1) <= 1e-12;
  }

  void MarkKeptDirections(krCut& cut) const {
    if (!run_.keepMarks) {
      for (const auto& position : cut) position->keepsDirection = false;
    }
    if (params_.keepCutEnds && !cut.empty()) {
      cut.front()->keepsDirection = cut.back()->keepsDirection = true;
    }
  }

  void SetStartingData(const krCut& cut) {
    for (const auto& position : cut) {
      if (run_.keepMarks && position->keepsDirection) continue;
      krPositionTiltInfo& info = infos_[position];
      if (params_.swarfTilt) info.leadSlack = tilter_.FindLeadSlack(info.GetLead(position->GetToolDir()));
      if (position->IsExtended()) {
        info.extended = true;
      } else if (checkFirst_ || params_.standsUpright) {
        info.hasCurrentDirection = true;
        info.current = AnglesFromDirection(tilter_.GetFrame(),
                                           checkFirst_ ? position->GetToolDir() : position->GetHubDir());
      } else {
        info.leadTiltGiven = true;
        info.prescribedLead = info.workingLead =
            std::clamp(position->GetLeadTilt(), params_.minLeadAngle, params_.maxLeadAngle);
      }
    }
  }

  // One pass. Returns whether the piece is done; otherwise it has changed, and comes again.
  bool TiltPiece(krCutPieces::iterator at, int passes) {
    krCut& piece = **at;
    const bool isClosed = closedCutsAllowed_ && piece.EndsAtStart();
    piece.SetHeights();
    maps_.ChooseSamples(piece);
    const bool hasNewMaps = maps_.MakeMaps(piece);
    ++passNumber_;
    ShowMaps("RawCollisionMaps", piece, &krPositionTiltInfo::rawMap);
    if (!maps_.MarkEmptyMaps(piece)) {
      ChangeMethodOrSplit(at);
      return false;
    }
    if (mayLeap_ && !isClosed && SplitAtDeadEnd(at)) return false;
    ReduceMaps(tilter_, piece, infos_);
    const bool isLate = passes > kMostWholePasses && method_ == kTiltWindowBand;
    // What is left of a piece needn't lean for the sake of places that it has lost.
    if (!std::exchange(isSplit_, false) && isLate) turns_.isFound = true;
    const bool turnsEvenly =
        turns_.isFound || isLate || ((wish_.staysNearGiven || wish_.tipWay) && method_ == kTiltWindowBand);
    if (!(turnsEvenly && TurnEvenly(maps_, wish_, piece, isClosed, turns_)) && !FindTiltPath(at, isClosed))
      return false;
    if (turns_.parting) {
      Part(at, turns_.parting->end, turns_.parting->start);
      return false;
    }
    const double sharpest =
        method_ == kTiltWindowBand ? GetSharpestTurn(tilter_.GetShortWay(), piece, isClosed) : 0;
    mayLeap_ = sharpest > (turns_.isFound && hasNewMaps ? 0.5 : 1) * kTurnOnTheSpot;
    if (sharpest > kTurnOnTheSpot && WidenLeadLimits(piece)) return false;
    ShowMaps("ReducedCollisionMaps", piece, &krPositionTiltInfo::reducedMap);
    if (!checker_.CheckNeighbours(piece, infos_, passes > kMostPasses)) return false;
    const bool isDone = checker_.CheckGapsBetweenSamples(piece, infos_);
    if (isDone && !isClosed && EndEarlier(piece)) return false;
    if (isDone && !wish_.tipWay) MarkSharpestTurn(piece, isClosed);
    // Where the tool still turns on the spot, the path had all that is free: wider windows don't help. Pieces
    // needn't turn towards each other any more.
    return !ChangeMethodOrSplit(at, isDone) && isDone;
  }

  // Gives the piece its directions. Returns false where it has to come again.
  bool FindTiltPath(krCutPieces::iterator at, bool isClosed) {
    krCut& piece = **at;
    bool hasDirections = true;
    if (method_ == kTiltSingleDirection) {
      hasDirections = TiltSingleDirection(tilter_, piece, infos_);
    } else if (method_ == kTiltCommonPolar) {
      hasDirections = TiltCommonPolar(piece, infos_);
    } else {
      TiltWindowBand(tilter_, piece, infos_, isClosed, window_);
    }
    if (!hasDirections) {
      if (!ChooseNextMethod()) piece.clear();
      return false;
    }
    if (method_ != kTiltSingleDirection) {
      const std::optional<double> slopeBound = FindSlopeBound(tilter_, piece, infos_, isClosed);
      if (!slopeBound) {
        ChangeMethodOrSplit(at);
        return false;
      }
      if (params_.IsDrawn() && params_.smoothing != krTiltSmoothing::None) {
        SmoothTiltPath(tilter_, piece, infos_, isClosed, *slopeBound, krTiltSmoothing::None);
        Show(GetPassFolder() + "InitialPathBeforeSmoothing", piece);
      }
      SmoothTiltPath(tilter_, piece, infos_, isClosed, *slopeBound, params_.smoothing);
      Show(GetPassFolder() + "SmoothedPath", piece);
      if (method_ != kTiltWindowBand) return true;
      if (HasSharpTurn(tilter_.GetShortWay(), piece, isClosed) ||
          LeansEarly(piece, infos_, params_.impellerSize))
        TurnEvenly(maps_, wish_, piece, isClosed, turns_);
    }
    return true;
  }

  // Within its limits the tool would have to turn on the spot. Mostly a few degrees more let it turn evenly.
  // All maps are made again. Returns false where that was done before, or where directions that are given ask
  // for the turn.
  bool WidenLeadLimits(krCut& piece) {
    const bool isGiven = run_.keepMarks && infos_.IsAnyMarked(piece, &krPositionTiltInfo::keepDirection);
    if ((turns_.isFound && isGiven) || !maps_.WidenLeadLimits(piece)) return false;
    turns_ = {};
    return true;
  }

  // Returns whether the piece has to come again: split, or with wider maps first.
  bool SplitAtDeadEnd(krCutPieces::iterator at) {
    krCut& piece = **at;
    std::vector<krMapAtHeight> samples;
    bool wasKept = false;
    for (const auto& position : piece) {
      const krPositionTiltInfo& info = infos_[position];
      // Directions that are given may lie outside all maps.
      if (info.hasMap)
        samples.push_back({position->GetHeight(), &info.rawMap, wasKept || info.keepDirection});
      wasKept = info.keepDirection;
    }
    const auto getBehind = [&](double height) {
      return std::find_if(std::next(piece.begin()), std::prev(piece.end()),
                          [&](const auto& position) { return position->GetHeight() >= height; });
    };
    const auto height =
        FindSplitOfDeadEnd(samples, kFarthestTurn / tilter_.GetShortWay(), [&](double between) {
          return maps_.MakeMap(*piece.GetPointByHeight(between), infos_[*getBehind(between)], run_.clearance,
                               kLeadSlack);
        });
    // Beside a gap what is free falls into slivers, and it's soon seen how far the tool gets there.
    if (!height || std::min(*height, piece.GetLength() - *height) < kShredWays * tilter_.GetShortWay())
      return false;
    if (maps_.GetLeadSlack() == 0) return WidenLeadLimits(piece);
    const auto place = getBehind(*height);
    if (infos_[*place].keepDirection) return false;
    // Both parts get there, however far the positions lie apart. Cuts side by side that come from both ends
    // are parted at the same position, so that others can go on between them.
    const double shortWay = tilter_.GetShortWay(), behind = (*place)->GetHeight();
    const double middle = params_.comesFromBothEnds && behind - *height < shortWay ? behind : *height;
    const double gap = params_.comesFromBothEnds ? 0 : kDeadEndGap * shortWay;
    if (!ChooseNextMethod()) Part(at, middle - gap / 2, middle + gap / 2);
    return true;
  }

  // Where a cut is torn hardly any direction is free, and a hair before it there are many. Rather than turn
  // on the spot to get there, the tool leaves an end's position to the gap: half a short way of a piece at
  // most, a few where its map is a sliver, or all of a shred between two gaps. Returns whether it does.
  bool EndEarlier(krCut& piece) {
    const double shortWay = tilter_.GetShortWay();
    if (!slice_.IsIncomplete() || maps_.GetLeadSlack() == 0 ||
        GetSharpestTurn(shortWay, piece) <= kTurnOnTheSpot)
      return false;
    if (!piece.isStartComplete && !piece.isEndComplete && piece.GetLength() < kShredWays * shortWay) {
      piece.clear();
      return true;
    }
    if (piece.size() < 3) return false;
    const auto giveUp = [&](krCut::iterator end, const krToolPosition& next) {
      const double step = std::abs(next.GetHeight() - (*end)->GetHeight());
      const double turn = mathdef::SafeAcos((*end)->GetToolDir().Dot(next.GetToolDir()), 1e-9);
      const krPositionTiltInfo& info = infos_[*end];
      const double most = (HasSliver(info) ? kShredWays : 0.5) * shortWay;
      if (info.keepDirection || givenUp_ + step > most || turn * shortWay <= kSharpTurn * step) return false;
      givenUp_ += step;
      infos_.Remove(*end);
      piece.erase(end);
      StartAnew();
      return true;
    };
    return (!piece.isStartComplete && giveUp(piece.begin(), **std::next(piece.begin()))) ||
           (!piece.isEndComplete && giveUp(std::prev(piece.end()), **std::prev(piece.end(), 2)));
  }

  // Turns from one position to the next are marked already. What squeezes from gap to gap is rather torn once
  // more than that it turns on the spot.
  void MarkSharpestTurn(krCut& piece, bool isClosed) {
    if (infos_.IsAnyMarked(piece, &krPositionTiltInfo::splitBefore)) return;
    const bool squeezes = !piece.isStartComplete && !piece.isEndComplete && maps_.GetLeadSlack() > 0 &&
                          std::ranges::any_of(piece, [&](const auto& at) { return HasSliver(infos_[at]); });
    const auto place = FindMiddleOfSharpestTurn(tilter_.GetShortWay(), piece, isClosed,
                                                squeezes ? kTurnOnTheSpot : kFarthestTurn);
    if (place && !infos_[place].keepDirection) infos_[place].splitBefore = true;
  }

  std::string GetPassFolder() const { return "Iteration_" + std::to_string(passNumber_) + "/"; }

  void Show(const std::string& name, const krCut& cut) const {
    if (!params_.IsDrawn()) return;
    ShowCutPositions({*params_.visualizer, krMultibladeDebugVisualizer::Tilting,
                      "Cut_" + std::to_string(cutNumber_) + "/" + name},
                     cut);
  }

  void ShowMaps(const std::string& name, const krCut& piece, krSweepPolySet krPositionTiltInfo::* map) {
    if (!params_.IsDrawn()) return;
    const krDebugGroup group{*params_.visualizer, krMultibladeDebugVisualizer::Tilting,
                             "Cut_" + std::to_string(cutNumber_) + "/" + GetPassFolder() + name};
    int number = 0;
    for (const auto& position : piece) {
      const krPositionTiltInfo& info = infos_[position];
      if (!info.hasMap) continue;
      const std::string mapName = "Map_" + std::to_string(++number);
      ShowMap(group / "2D" / mapName, info.*map);
      ShowMapOnSphere(group / "3D" / mapName, info.*map, tilter_.GetFrame(), position->GetSphereCenter());
    }
  }

  // False without another one.
  bool ChooseNextMethod() {
    for (const uint32_t method : {kTiltSingleDirection, kTiltCommonPolar, kTiltWindowBand}) {
      if (method >= method_ || !(params_.tiltMethods & method)) continue;
      method_ = method;
      return true;
    }
    return false;
  }

  // Where this method would have to split the piece, another one may do without; or the same one when the
  // tool may turn early. Returns false where there is nothing to split.
  bool ChangeMethodOrSplit(krCutPieces::iterator at, bool splitsAtOnce = false) {
    const bool isUnusable = infos_.IsAnyMarked(**at, &krPositionTiltInfo::noFreeDirection);
    if (!isUnusable && !infos_.IsAnyMarked(**at, &krPositionTiltInfo::splitBefore)) return false;
    const bool isOtherMethod = ChooseNextMethod();
    if (!isOtherMethod && (isUnusable || splitsAtOnce || window_ > (*at)->GetLength())) {
      StartAnew();
      pieces_.SplitAtUnusablePositions(at);
      isSplit_ = true;
      return true;
    }
    if (!isOtherMethod) window_ *= kWindowGrowth;
    for (const auto& position : **at) infos_[position].noFreeDirection = infos_[position].splitBefore = false;
    return true;
  }
  // Both pieces come again.
  void Part(krCutPieces::iterator at, double end, double start) {
    pieces_.Part(at, end, start);
    isSplit_ = true;
    StartAnew();
  }
  // With another piece.
  void StartAnew() {
    turns_ = {};
    window_ = GetNarrowestWindow();
  }
  double GetNarrowestWindow() const {
    return kWindow * params_.impellerSize + params_.sideTiltSmoothDistance;
  }

  const krNewTilter& tilter_;
  const krNewTilterParams& params_;
  krSlice& slice_;
  const krNewTilter::krRun& run_;
  bool checkFirst_, closedCutsAllowed_;
  uint32_t method_ = 2 * kTiltSingleDirection;  // goes on through the pieces
  double window_ = GetNarrowestWindow();
  const krEvenWish wish_;
  krEvenTurns turns_{};   // for pieces that would turn too fast from target to target
  double givenUp_ = 0;    // of the piece's ends
  bool mayLeap_ = false;  // the last path turned so fast that it may have left a dead end
  bool isSplit_ = false;  // since the piece got its directions
  krCutMaps maps_;
  krPositionTiltInfos& infos_ = maps_.GetInfos();
  krCutChecker checker_;
  krCutPieces pieces_;
  int cutNumber_ = 0, passNumber_ = 0;  // for drawings
};

}  // namespace

bool krNewTilter::TiltCut(krSlice& slice, krSlice::iterator& cut, const krRun& run) const {
  CheckAbort();  // most cuts are only checked
  return CutTilting(*this, slice, run).Run(cut);
}

}  // namespace RotConfSpace
