// Tilts the cuts side by side in torn channels. Most of them are torn where both neighbours are, and the tool
// leans between these as between whole ones.
#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

// A copy of a slice. Shreds between two gaps come and go from cut to cut, as they just squeeze in.
std::shared_ptr<krSlice> LeaveOutShreds(const krSlice& slice, double longest) {
  const auto copy = std::make_shared<krSlice>(slice);
  copy->remove_if([&](const auto& cut) {
    return !cut->isStartComplete && !cut->isEndComplete && cut->GetLength() < longest;
  });
  return copy;
}

// What only one of them has beside a gap is left out between them.
bool AreTornAlike(const krSlice& a, const krSlice& b, double tolerance) {
  const auto isNear = [&](const krToolPosition& end, const krToolPosition& other) {
    return std::abs(end.GetT() - other.GetT()) <= tolerance;
  };
  return std::ranges::equal(a, b, [&](const auto& cut, const auto& other) {
    return cut->isStartComplete == other->isStartComplete && cut->isEndComplete == other->isEndComplete &&
           (cut->isStartComplete || isNear(*cut->front(), *other->front())) &&
           (cut->isEndComplete || isNear(*cut->back(), *other->back()));
  });
}

// Whether tools lean alike along the way, but for a little of it. What leans for something in its way must
// not make others lean that are free of it.
bool LeanAlike(const krSlice& a, const krSlice& b) {
  constexpr double kFar = 15 * mathdef::kDegToRad, kLittle = 0.02;
  double leaning = 0, all = 0;
  for (auto cut = a.begin(), other = b.begin(); cut != a.end(); ++cut, ++other) {
    auto beside = (*other)->begin();
    double last = (*cut)->front()->GetT();
    for (const auto& position : **cut) {
      const double t = position->GetT(), step = std::abs(t - std::exchange(last, t));
      const auto getWay = [&](const auto& place) { return std::abs((*place)->GetT() - t); };
      while (std::next(beside) != (*other)->end() && getWay(std::next(beside)) <= getWay(beside)) ++beside;
      if (std::abs(position->GetLeadTilt() - (*beside)->GetLeadTilt()) > kFar) leaning += step;
      all += step;
    }
  }
  return leaning <= kLittle * all;
}

// Whether a way back was given the directions of the way there.
bool LeadsBack(const krSlice& there, const krSlice& back) {
  const auto isSame = [](const auto& position, const auto& other) {
    constexpr double kSame = 1e-6;
    return Distance(position->GetSphereCenter(), other->GetSphereCenter()) < kSame &&
           Distance(position->GetToolDir(), other->GetToolDir()) < kSame;
  };
  return std::equal(there.begin(), there.end(), back.rbegin(), back.rend(),
                    [&](const auto& cut, const auto& other) {
                      return std::equal(cut->begin(), cut->end(), other->rbegin(), other->rend(), isSame);
                    });
}

// Where the two parts of a torn neighbour meet, a slice made from it has that place in the first part alone.
// The second one is to begin there, too.
void JoinParts(const krSlice& neighbour, krSlice& slice) {
  if (neighbour.size() != slice.size()) return;
  auto part = neighbour.begin();
  const krCut* before = nullptr;
  for (const auto& cut : slice) {
    const double t = (*part)->front()->GetT();
    if (before && (*std::prev(part))->back()->GetT() == t) {
      const auto start = before->back()->Clone();
      start->SetToolDir(cut->front()->GetToolDir());
      krToolPositionCreator::UpdateToolDirReverse(*start);
      cut->push_front(start);
    }
    before = cut.get();
    ++part;
  }
}

// What a slice lacks of the whole one, in t.
struct Gap {
  double from, to;
};
std::vector<Gap> GetGaps(const krSlice& whole, const krSlice& slice) {
  std::vector<Gap> gaps;
  if (whole.empty()) return gaps;
  double last = whole.front()->front()->GetT();
  bool isTorn = slice.empty();
  for (const auto& cut : slice) {
    if (isTorn || !cut->isStartComplete) gaps.push_back({last, cut->front()->GetT()});
    last = cut->back()->GetT();
    isTorn = !cut->isEndComplete;
  }
  if (isTorn) gaps.push_back({last, whole.back()->back()->GetT()});
  std::erase_if(gaps, [](const Gap& gap) { return gap.from == gap.to; });  // both parts get there
  return gaps;
}

}  // namespace

class krNewTilterInterface::AcrossTilter {
 public:
  AcrossTilter(const krNewTilterInterface& tilter, const std::vector<TornChannel>& channels)
      : tilter_(tilter) {
    for (const TornChannel& cuts : channels) channels_.push_back({&cuts, cuts.slices.Clone()});
  }

  void Run() {
    TiltChannels(false);
    for (Channel& channel : channels_) RepeatWayThere(channel);
    TiltChannels(true);
  }

 private:
  using Freedom = std::vector<double>;
  struct Channel {
    const TornChannel* cuts;
    std::shared_ptr<const krDirRoughingArea> untilted;
    krDirRoughingArea tilted{};
    std::map<double, Freedom> freedom{};  // in the gaps of each
  };
  struct Task {
    Channel* channel;
    double place;
    std::shared_ptr<krSlice> slice;
    std::shared_ptr<krSlice> tilted{};  // for its neighbours
    Freedom freedom{};
    bool followsNeighbours = false;
  };

  template <class Function>
  static void ForEach(std::vector<Task>& tasks, const Function& work) {
    misc::krParallelForEach({.chunkSize = 1}, tasks, work);
  }

  void TiltChannels(bool areWaysBack) {
    for (auto tasks = FindTasks(areWaysBack); !tasks.empty(); tasks = FindTasks(areWaysBack)) {
      ForEach(tasks, [&](Task& task) { task.followsNeighbours = FollowNeighbours(task); });
      TiltOthers(tasks);
      for (const Task& task : tasks) {
        task.channel->tilted.emplace(task.place, task.tilted);
        task.channel->freedom.emplace(task.place, task.freedom);
      }
    }
  }

  // On its way back a tool leans as it did there, unless that leads it beyond its limits.
  void RepeatWayThere(Channel& channel) const {
    if (!channel.cuts->wayThere) return;
    const Channel& there = channels_[*channel.cuts->wayThere];
    const krNewTilterParams& params = tilter_.GetTilter().GetParams();
    const auto isWithinLimits = [&](const auto& position) {
      return position->GetLeadTilt() >= params.minLeadAngle && position->GetLeadTilt() <= params.maxLeadAngle;
    };
    for (const auto& [place, slice] : channel.cuts->slices) {
      const auto known = there.cuts->slices.find(place);
      if (known == there.cuts->slices.end() || !LeadsBack(*there.untilted->at(place), *slice)) continue;
      const auto back = known->second->Reverse();
      if (!std::ranges::all_of(*back,
                               [&](const auto& cut) { return std::ranges::all_of(*cut, isWithinLimits); }))
        continue;
      *slice = *back;
      channel.tilted.emplace(place, there.tilted.at(place)->Reverse());
      const Freedom& freedom = there.freedom.at(place);
      channel.freedom.emplace(place, Freedom(freedom.rbegin(), freedom.rend()));
    }
  }

  // The outermost ones, and then always the middle one of those between two that are tilted.
  std::vector<Task> FindTasks(bool areWaysBack) {
    std::vector<Task> tasks;
    for (Channel& channel : channels_) {
      if (channel.cuts->wayThere.has_value() != areWaysBack) continue;
      std::vector<double> open;
      const auto add = [&](double place) {
        tasks.push_back({&channel, place, channel.cuts->slices.at(place)});
      };
      for (const auto& [place, slice] : channel.cuts->slices) {
        if (!channel.tilted.contains(place)) {
          open.push_back(place);
        } else if (!open.empty()) {
          add(open[open.size() / 2]);
          open.clear();
        }
      }
      if (open.empty()) continue;  // as long as the last one isn't tilted
      add(open.front());
      if (open.size() > 1) add(open.back());
    }
    return tasks;
  }

  bool FollowNeighbours(Task& task) const {
    constexpr double kSame = 0.1, kSmallest = 0.01;
    const Channel& channel = *task.channel;
    const krDirRoughingArea neighbours = FindNeighbourSlices(channel.tilted, task.place);
    if (neighbours.size() < 2) return false;
    const auto& [placeBefore, before] = *neighbours.begin();
    const auto& [placeBehind, behind] = *neighbours.rbegin();
    if (!AreTornAlike(*before, *behind, tilter_.GetShortWay())) return false;
    if (!LeanAlike(*before, *behind)) return false;
    const auto slice = tilter_.sliceCreator_.CreateOneSidedSlice(neighbours, task.place);
    slice->SetIncomplete(before->IsIncomplete() || behind->IsIncomplete());
    JoinParts(*before, *slice);
    // What stands in the way beside it needn't do so here.
    task.freedom = MeasureFreedom(task, *slice);
    const Freedom &a = channel.freedom.at(placeBefore), &b = channel.freedom.at(placeBehind);
    if (task.freedom.size() != a.size() || a.size() != b.size()) return false;
    for (size_t i = 0; i < a.size(); ++i) {
      const double known = std::max(a[i], b[i]);
      if (task.freedom[i] > known * (1 + kSame) + kSmallest) return false;
      task.freedom[i] = known;
    }
    if (!tilter_.GetSectorCheck().AreFree({slice}) && !tilter_.Adapt(*slice)) return false;
    *task.slice = *slice;
    task.tilted = slice;
    return true;
  }

  // How far the tool could lean at some places of each gap. Maps leave the ball out.
  Freedom MeasureFreedom(const Task& task, const krSlice& slice) const {
    constexpr double kPlaces[] = {0.125, 0.5, 0.875};
    const auto whole = task.channel->untilted->at(task.place)->Clone();
    const krCutChecker checker(tilter_.GetTilter());
    Freedom freedom;
    for (const auto& [from, to] : GetGaps(*whole, slice)) {
      for (const double place : kPlaces) {
        double area = 0;
        for (const auto& cut : *whole) {
          const auto position = cut->AddInterpolatedPointByT(std::lerp(from, to, place));
          if (position != cut->end() && !checker.IsTipInPart(**position))
            area = collMap::GetArea(tilter_.GetCollisionRegion(**position));
        }
        freedom.push_back(area);
      }
    }
    return freedom;
  }

  void TiltOthers(std::vector<Task>& tasks) const {
    std::vector<std::vector<krChannelSlice>> groups;
    std::map<krRoughingArea::CutKind, size_t> numbers;
    for (const Task& task : tasks) {
      if (task.followsNeighbours) continue;
      const TornChannel& cuts = *task.channel->cuts;
      size_t number = groups.size();
      if (cuts.channel->kind) {
        const auto kind = cuts.channel->GetCutKind(cuts.isSecondArea, task.place);
        number = numbers.try_emplace(kind, number).first->second;
      }
      if (number == groups.size()) groups.emplace_back();
      groups[number].push_back({task.slice, cuts.channel->turn});
    }
    if (groups.empty()) return;
    tilter_.TiltGroups(groups);
    ForEach(tasks, [&](Task& task) {
      if (task.followsNeighbours) return;
      task.slice->SetHeights();
      task.slice->Filter();
      task.tilted = LeaveOutShreds(*task.slice, kShredWays * tilter_.GetShortWay());
      task.freedom = MeasureFreedom(task, *task.tilted);
    });
  }

  const krNewTilterInterface& tilter_;
  std::vector<Channel> channels_;
};

void krNewTilterInterface::Do(const std::vector<TornChannel>& channels) const {
  AcrossTilter(*this, channels).Run();
}

}  // namespace RotConfSpace
