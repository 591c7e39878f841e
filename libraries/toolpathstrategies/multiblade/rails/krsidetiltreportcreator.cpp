#include "toolpathstrategies/multiblade/rails/krsidetiltreportcreator.h"

#include <algorithm>
#include <vector>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

// The tool leans by up to 60 degrees. Gaps narrower than a step may be missed.
constexpr double kStep = 2 * mathdef::kDegToRad, kAccuracy = 0.01 * mathdef::kDegToRad;
constexpr int kSteps = 30;  // to each side

// The last free tilt on the way from a free to a colliding one.
template <class IsFree>
double FindBoundary(double free, double colliding, const IsFree& isFree) {
  while (std::abs(free - colliding) > kAccuracy) {
    const double middle = (free + colliding) / 2;
    (isFree(middle) ? free : colliding) = middle;
  }
  return free;
}

// Whether the tool can go on from one interval of the neighbour to this one: they share more than a quarter
// of the shorter one.
bool HasOverlappingInterval(const std::pair<double, double>& interval, const krSideTiltReport& neighbour) {
  const auto [low, high] = interval;
  return std::any_of(neighbour.begin(), neighbour.end(), [&](const auto& other) {
    const double shared = std::min(high, other.second) - std::max(low, other.first);
    return shared > 0.25 * std::min(high - low, other.second - other.first);
  });
}

// Where some intervals can be reached from both sides, the others go.
bool FilterReport(krSideTiltReport& report, const krSideTiltReport& before, const krSideTiltReport& after) {
  krSideTiltReport kept;
  for (const auto& interval : report) {
    if (HasOverlappingInterval(interval, before) && HasOverlappingInterval(interval, after))
      kept.push_back(interval);
  }
  if (kept.empty() || kept.size() == report.size()) return false;
  report = kept;
  return true;
}

}  // namespace

void krSideTiltReportCreator::CreateReport(krToolPosition& position) const {
  if (position.GetSideTiltReport()) return;
  const auto report = misc::MakeAutoPointer<krSideTiltReport>();
  position.SetSideTiltReport(report);
  if (checks_.ball && checks_.ball->Check(position.GetSphereCenter())) return;

  krToolPosition tilted = position;
  const auto isFree = [&](double tilt) {
    tilted.SetSideTilt(tilt);
    positionCreator_->UpdateToolDir(tilted);
    return !checks_.tool->CheckPosition(CreateToolTipFrame(*staticPosCreator_, tilted));
  };
  bool wasFree = false;
  for (int i = -kSteps; i <= kSteps; ++i) {
    const double tilt = i * kStep;
    const bool isNowFree = isFree(tilt);
    if (isNowFree && !wasFree) {
      const double low = i == -kSteps ? tilt : FindBoundary(tilt, tilt - kStep, isFree);
      report->emplace_back(low, tilt);
    } else if (wasFree) {
      report->back().second = isNowFree ? tilt : FindBoundary(tilt - kStep, tilt, isFree);
    }
    wasFree = isNowFree;
  }
}

void krSideTiltReportCreator::CreateCutReports(krCut& cut) const {
  const std::vector<std::shared_ptr<krToolPosition>> positions(cut.begin(), cut.end());
  misc::krParallelForEach({}, positions, [&](const auto& position) { CreateReport(*position); });
  if (cut.size() < 2) return;
  std::vector<krSideTiltReport*> reports;
  for (const auto& position : cut) reports.push_back(position->GetSideTiltReport().Get());
  const size_t last = reports.size() - 1;
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (size_t i = 0; i <= last; ++i) {
      hasChanged |=
          FilterReport(*reports[i], *reports[i == 0 ? 1 : i - 1], *reports[i == last ? i - 1 : i + 1]);
    }
  }
}

}  // namespace RotConfSpace
