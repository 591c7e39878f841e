/*
 * Takes the cuts of a strategy to the finished toolpath. The strategy calls the steps itself, and
 * their order matters: CollCtrl marks points in the cuts, CreateRealTP copies them into moves,
 * Write stores the path where the caller wants it, and SetDetailedCollisionInfo reads it from
 * there. Each of the steps up to PostWrite completes its own share of the progress. The warnings
 * stand apart from this and show a message if their condition holds.
 */
#include "engine/cuts/tpcreator.h"

#include <algorithm>

#include "engine/cuts/collisioncontrol.h"
#include "engine/job/kr5axdetailedcollinfo.h"
#include "mathdef/lengthtext.h"
#include "misc/krupdatehandlermanager.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtpengineex.h"
#include "platform/os/messagebox.h"

namespace {

using Move = cadcam::krTPSectionFit::Move;

// The feed rate is that of the contour, and the point has a percentage of it: 200 at 50 % gives
// 100.
Move MakeMove(const CIntersectionPoint& point, double feedRate) {
  const cadcam::krCNCMove place(point.position, point.toolAxis, feedRate * point.feedRatePercent / 100,
                                point.markFlag, point.isColliding ? cadcam::krCNCMove::kColliding : 0,
                                point.contactIndex);
  // Points that don't fix the side of the tool become five-axis moves.
  if (!point.HasSideAngle())
    return misc::MakeAutoPointer<cadcam::kr5axMove>(place, cadcam::krCNCMove::Point(),
                                                    cadcam::krCNCMove::Vector(), 0, false);
  const auto move = misc::MakeAutoPointer<cadcam::kr6axMove>();
  // Assigns just the part that both kinds of move have in common; the side angle follows on its
  // own.
  static_cast<cadcam::krCNCMove&>(*move) = place;
  move->SetSideAngle(point.sideAngle);
  return move;
}

misc::krAutoPointer<cadcam::krTPSection> MakeSection(const CContour& contour, double feedRate) {
  // Without a lead value the feed rate stays as it is. With 0.5, a rate of 200 and a point at 80
  // %, the move gets 80.
  feedRate *= contour.leadValue.value_or(1);
  const auto fit = misc::MakeAutoPointer<cadcam::krTPPolyLineFit>();
  for (const CIntersectionPoint& point : contour.points) fit->AddMove(MakeMove(point, feedRate));

  misc::krAutoPointer<cadcam::krTPSection> section;
  // A link type makes the section a link, else it is a contour. Both are built from the contour of
  // the cuts and so take over its attributes.
  if (contour.linkType) {
    const auto link = misc::MakeAutoPointer<cadcam::krTPLink>(contour);
    link->SetLinkValue(*contour.linkType);
    section = link;
  } else {
    section = misc::MakeAutoPointer<cadcam::krTPContour>(contour);
  }
  section->GetChildren().push_back(fit);
  return section;
}

std::wstring GetText(double length, const kr5axParams& params) {
  return measures::GetLengthText(length, params.GetUnits()).Wide();
}

// By more than the tolerance, and so much that texts show it.
bool IsClearlyLonger(double length, double other, const kr5axParams& params) {
  const double digit = params.GetUnits() == measures::krUnitsFactory::Inch ? 1e-4 : 0.01;
  // In metric units with a tolerance of 0.001, 10.005 isn't clearly longer than 10, but 10.02 is.
  // With a tolerance of 0.05 it isn't either.
  return length > other + std::max(params.GetCutTolerance(), digit);
}

}  // namespace

TPCreator::TPCreator(const krTPCreatorArguments& arguments)
    : arguments_(arguments),
      params_(arguments.params),
      tool_(arguments.tool),
      progress_(arguments.updateHandlerManager->GetRootExecutant()) {}

// Moves no axis: it turns down jobs that ask for tilting or limits, and otherwise reports its
// share as done. Strategies call it early, before work is spent on a job that can't be finished.
void TPCreator::Tilt(const krToolAxisControlParams& toolAxisControl) {
  if (toolAxisControl.GetTiltStrategy() != kr5axParams::tiltStrategy::NoTilt)
    throw krTpengineEx(0, L"This calculation can't tilt the tool: choose no tilt strategy");
  if (toolAxisControl.GetLimitsFlg())
    throw krTpengineEx(0, L"This calculation can't keep the tool axis within limits: switch them off");
  progress_.GetZeroProgressUpdateHandler(krTpOperationsProgressData::Tilt, L"TPCreator::Tilt")
      ->SetFraction(1);
}

// Changes the cuts it is given, so the same ones have to go on to CreateRealTP, or the marks are
// lost.
void TPCreator::CollCtrl(TPCuts& cuts) {
  MarkCollisions(
      cuts, params_, tool_, arguments_.geoSet,
      progress_.GetZeroProgressUpdateHandler(krTpOperationsProgressData::CollCtrl, L"TPCreator::CollCtrl"));
}

// Passes and slices keep their order and number, and empty ones get an empty counterpart, so the
// path has the structure of the cuts.
cadcam::krToolPath TPCreator::CreateRealTP(const TPCuts& cuts) {
  const auto progress = progress_.GetZeroProgressUpdateHandler(krTpOperationsProgressData::CreateRealTP,
                                                               L"TPCreator::CreateRealTP");
  cadcam::krToolPath toolPath(params_.GetUnits());
  for (const pass& cutsPass : cuts.GetPassList()) {
    const auto realPass = misc::MakeAutoPointer<cadcam::krTPPass>();
    toolPath.GetChildren().push_back(realPass);
    for (const slice& cutsSlice : cutsPass.GetSliceList()) {
      const auto realSlice = misc::MakeAutoPointer<cadcam::krTPSlice>();
      realPass->GetChildren().push_back(realSlice);
      for (const auto& contour : cutsSlice.GetContList()) {
        // Asked once for each contour, so a long contour is finished before the calculation stops.
        progress->CheckAbort();
        realSlice->GetChildren().push_back(MakeSection(*contour, params_.GetFeedRate()));
      }
    }
  }
  progress->SetFraction(1);
  return toolPath;
}

// Takes the path by value, so that a strategy can pass on the result of CreateRealTP without a
// copy. What the target held before is replaced.
void TPCreator::Write(cadcam::krToolPath toolPath) {
  *arguments_.toolPath = std::move(toolPath);
  progress_.GetZeroProgressUpdateHandler(krTpOperationsProgressData::Write, L"TPCreator::Write")
      ->SetFraction(1);
}

// Has nothing to do but report, which brings the progress to the end of the last operation.
void TPCreator::PostWrite() {
  progress_.GetZeroProgressUpdateHandler(krTpOperationsProgressData::PostWrite, L"TPCreator::PostWrite")
      ->SetFraction(1);
}

// A layer that lies a little inside the part has no cuts, though almost a whole depth step may stand on it.
void TPCreator::WarnOfEmptyToolPath(const misc::krstring& more) {
  // `more` follows the full stop directly, so it has to be empty or start with a space, as the
  // texts of GetLayersText do.
  os::ShowWarning(
      L"The toolpath is empty: at the layers of this depth step nothing is left to cut, or the tool has no "
      L"room there." +
      more.Wide());
}

void TPCreator::WarnOfMissingLength(const RotConfSpace::krMissingLength& missing) const {
  if (missing.length <= params_.GetCutTolerance()) return;
  // Rounded up: who makes the tool as much longer isn't asked for more.
  const double half = params_.GetUnits() == measures::krUnitsFactory::Inch ? 5e-5 : 5e-3;
  // Where texts show hundredths, 2.001 would read 2.00 and leave the tool too short; as 2.006 it
  // reads 2.01.
  const std::wstring length = measures::GetLengthText(missing.length + half, params_.GetUnits()).Wide();
  os::ShowWarning(L"Some of the stock stays: the tool's shank or holder would run into the part there. " +
                  (missing.isOfFlutes ? L"The tool's flutes would have to be " + length +
                                            L" longer, and stick out as much more."
                                      : L"The tool would have to stick out by " + length + L" more."));
}

void TPCreator::WarnOfUnusedStock(double reach, double assumedReach) const {
  // Stock that ends within the assumed reach, or hardly beyond it, gives no warning.
  if (!IsClearlyLonger(reach, assumedReach, params_)) return;
  os::ShowWarning(L"The stock doesn't count, since its type isn't \"surfaces\": it reaches " +
                  GetText(reach, params_) +
                  L" from the axis, but the tool moves as if nothing stood beyond " +
                  GetText(assumedReach, params_) + L".");
}

void TPCreator::WarnOfRidges(double stepover) const {
  // Cuts that are just as far apart as the tool is wide still meet, so the stepover has to be
  // clearly larger.
  const double width = tool_.GetDiameter();
  if (!IsClearlyLonger(stepover, width, params_)) return;
  os::ShowWarning(L"Ridges stay between the cuts: the stepover is " + GetText(stepover, params_) +
                  L", but the tool is only " + GetText(width, params_) + L" wide.");
}

// The thickest layer decides, while the text names the depth step. With a step of 20, layers of up
// to 8 and flutes of 10 there is no warning.
void TPCreator::WarnOfShortFlutes(double depthStep, double thickestLayer) const {
  const double flutes = tool_.GetTool()->GetFluteLength();
  if (!IsClearlyLonger(thickestLayer, flutes, params_)) return;
  os::ShowWarning(L"The depth step is " + GetText(depthStep, params_) + L", but the tool only cuts on " +
                  GetText(flutes, params_) + L" of its length.");
}

void TPCreator::SetDetailedCollisionInfo() {
  // Without collisions the caller's information stays as it was, rather than being reset.
  if (!arguments_.toolPath->Collide()) return;
  constexpr int kStatus = cadcam::krCNCMove::kColliding;
  // The same flag that MakeMove gives to colliding moves. It is the one status there is, so the
  // list of distinct ones has a single entry.
  arguments_.detailedCollInfo.collisionInfo = kStatus;
  arguments_.detailedCollInfo.distinctCollInfos = {kStatus};
}

// Distances may come in any order: 30, 10 and 20 give 30 as the outermost and 10 as the innermost.
// The text starts with a space, since it is appended to a sentence.
misc::krstring GetLayersText(const std::vector<double>& distances, measures::krUnitsFactory::Units units) {
  if (distances.empty()) return L" No layer lies within the stock.";
  // Needs at least one distance, which the return above ensures.
  const auto [innermost, outermost] = std::ranges::minmax(distances);
  misc::krstring text =
      L" The outermost layer lies " + measures::GetLengthText(outermost, units) + L" from the axis";
  // A single layer is outermost and innermost at once, so it's named once.
  if (distances.size() > 1) text += L", the innermost " + measures::GetLengthText(innermost, units);
  return text + L".";
}
