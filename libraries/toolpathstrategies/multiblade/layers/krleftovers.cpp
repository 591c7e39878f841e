/*
 * Turns what the steps of a job have left uncut into warnings, one box for each kind. WarnUser
 * goes through the fields of krLeftovers and either composes a text itself or calls one of the
 * helpers above it, which choose their words by the kind of job. The kinds don't exclude each
 * other, so several boxes may follow one another. An empty toolpath is the exception: it silences
 * the warnings about channels and about stock above the tips, which would say less or mislead.
 */
#include "toolpathstrategies/multiblade/layers/krleftovers.h"

#include "mathdef/lengthtext.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellerparamshelper.h"
#include "platform/os/messagebox.h"

namespace RotConfSpace {

namespace {

// Lengths are shown in the job's own units, so no text may name a unit itself.
std::wstring GetLength(const kr5axParams& params, double length) {
  return measures::GetLengthText(length, params.GetUnits()).Wide();
}

// Goes behind the last sentence of a warning. The place is optional, and callers pass it on
// without testing whether one is known.
std::wstring GetPlace(const kr5axParams& params, const krLeftovers::Place& place) {
  return measures::GetPlaceText(place, params.GetUnits()).Wide();
}

// Whether cuts of a blend end where the reference tool has cut, on hub and blade.
bool EndsAtReferenceTool(const kr5axParams& params) {
  using Range = krImpellerBlendFinishParams::RangeDeterminationMode;
  const krImpellerBlendFinishParams& blend = krImpellerParamsHelper::GetBlendFinishParams(params);
  const Range blade = blend.GetBladeRangeDeterminationMode(), hub = blend.GetHubRangeDeterminationMode();
  // A side that follows the other counts by what the other says. Blade as hub, with the hub at the
  // reference tool, is true for both sides; if each follows the other, neither ends there.
  const auto endsThere = [](Range side, Range other) {
    return side == Range::RdmReferenceTool ||
           (side == Range::RdmSameAsOtherSide && other == Range::RdmReferenceTool);
  };
  return krImpellerParamsHelper::IsBlendFinish(params) && endsThere(blade, hub) && endsThere(hub, blade);
}

void WarnOfEmptyToolPath(const kr5axParams& params, const krLeftovers& leftovers) {
  using LastLayer = krLeftovers::LastLayer;
  // The first part has to be a std::wstring: the choices in brackets are plain pointers, which
  // can't be added to each other. The last layer decides first, and the general reason is left for
  // jobs that stopped at none. The hint about the radius comes in addition to any of the three.
  os::ShowWarning(std::wstring(L"The toolpath is empty: ") +
                  (leftovers.lastLayer == LastLayer::BeforeIncomplete
                       ? L"the first layer is incomplete, and the job avoids such layers."
                   : leftovers.lastLayer == LastLayer::BeforeBlades
                       ? L"the first layer meets no blade, and the job avoids such layers."
                       : L"nothing is left to cut, or the tool has no room there.") +
                  (EndsAtReferenceTool(params)
                       ? L" Only what the reference tool leaves in the corners at the hub is cut: its radius "
                         L"(ReferenceToolRadius) has to be larger than that of the fillets."
                       : L"") +
                  GetPlace(params, leftovers.inChannels));
}

void WarnOfStockAboveTips(const kr5axParams& params, const krLeftovers& leftovers) {
  const double beyondLeadingEdge = leftovers.beyondLeadingEdge,
               beyondTrailingEdge = leftovers.beyondTrailingEdge;
  // Both edges get their text, but one whose length is 0 is never shown. With 2 at the leading
  // edge and 0 at the trailing edge, only the leading one is named. With 0 at both there is
  // nothing to extend, and the advice is about the blank.
  std::wstring text =
      L"Above the blades' tips or beyond their edges some of the stock stays, where the shanks of finishing "
      L"tools run into it.";
  const std::wstring leading =
      GetLength(params, beyondLeadingEdge) + L" at the leading edge (LeadTangentialExtensionLen)";
  const std::wstring trailing =
      GetLength(params, beyondTrailingEdge) + L" at the trailing edge (TrailTangentialExtensionLen)";
  if (beyondLeadingEdge > 0 && beyondTrailingEdge > 0)
    text += L" Cuts clear it that are extended by " + leading + L" and by " + trailing + L".";
  else if (beyondLeadingEdge > 0 || beyondTrailingEdge > 0)
    text += L" Cuts clear it that are extended by " + (beyondLeadingEdge > 0 ? leading : trailing) + L".";
  else
    text += L" Blanks that were turned to the tips' profile leave nothing there.";
  os::ShowWarning(text + GetPlace(params, leftovers.aboveTips));
}

// Cuts are made for the ball that has the tool's radius.
void WarnOfFlatTip(const kr5axParams& params, double rest, const krLeftovers::Place& place) {
  const wchar_t* where = krImpellerParamsHelper::IsHubFinish(params)     ? L"on some places of the hub"
                         : krImpellerParamsHelper::IsBlendFinish(params) ? L"in some corners at the hub"
                                                                         : L"on some places of the blades";
  os::ShowWarning(L"The tool's flat tip leaves " + GetLength(params, rest) + L" and more " + where +
                  L": it stands on its edge there, where a ball mill of the same diameter would cut." +
                  GetPlace(params, place));
}

}  // namespace

void krLeftovers::WarnUser(const kr5axParams& params) const {
  if (isAll) WarnOfEmptyToolPath(params, *this);
  // When all is missing, the warning before has told the reason and the place.
  if (isInChannels && !isAll) {
    // Only incomplete layers change the beginning; a job that stopped in front of the blades gets
    // the general one. The second half depends on whether cuts from the other end would reach
    // more, as only then zigzag is worth a try.
    std::wstring text =
        lastLayer == LastLayer::BeforeIncomplete
            ? L"The lower layers stay uncut: the job avoids incomplete ones, and in the first of them "
            : L"Some places of the channels stay uncut: ";
    text += isOtherEndOpen
                ? L"the tool has no room where cuts begin, or is too short. Zigzag may reach more."
                : L"the tool has no room, is too short, or finds no free direction within the job's limits.";
    os::ShowWarning(text + GetPlace(params, inChannels));
  }
  // 0 stands for nothing left, here and for the barrel's depth below.
  if (belowFlatTip > 0) WarnOfFlatTip(params, belowFlatTip, belowTip);
  if (besideBarrel.depth > 0) {
    // A fitting width above 0 means that the barrel is too thick, and tells which one would do. At
    // 0 the width isn't the reason, so the other ones are listed.
    os::ShowWarning(L"The barrel mill leaves " + GetLength(params, besideBarrel.depth) +
                    L" and more on some places of the blades: " +
                    (besideBarrel.fittingWidth > 0
                         ? L"it is too thick for the channels there, in which one of up to " +
                               GetLength(params, besideBarrel.fittingWidth) + L" has room."
                         : L"its tip has no room there above the hub, it is too short, or it finds no free "
                           L"direction within the job's limits.") +
                    GetPlace(params, besideBarrel.place));
  }
  // This warning and the next one share offWays, so if both appear they name the same place.
  if (hasEnclosedCuts) {
    os::ShowWarning(L"Some places stay uncut: the tool has room there, but finds no way in or out." +
                    GetPlace(params, offWays));
  }
  if (hasShortenedCuts) {
    os::ShowWarning(
        L"Some places stay uncut: the tool's shank or holder would run into stock that the cuts before have "
        L"left standing." +
        GetPlace(params, offWays));
  }
  if (isInWay) {
    os::ShowWarning(
        L"The tool's shank or holder runs into stock that the cuts before have left standing: the tool has "
        L"to be longer, or that stock has to be cut first." +
        GetPlace(params, inWay));
  }
  // Longer cuts clear nothing as long as there are none.
  if (isAboveTips && !isAll) WarnOfStockAboveTips(params, *this);
}

}  // namespace RotConfSpace
