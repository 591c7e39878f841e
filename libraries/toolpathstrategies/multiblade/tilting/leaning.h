// How much of its way a tool leans far from what the job asks for.
#pragma once

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// So far from the lead or the direction that the job asks for, on this part of the wheel's size, tools lean
// noticeably.
inline constexpr double kFarLeaning = 30 * mathdef::kDegToRad, kLongLeaning = 0.05;

// On how much of a cut the tool is far from the lead that the job asks for.
double MeasureLeaning(const krCut& cut, krPositionTiltInfos& infos);
// Whether it is so on much of the way between two samples, though it needn't be at one of them. What asks for
// that at the other one may begin just before it.
bool LeansEarly(const krCut& cut, krPositionTiltInfos& infos, double wheelSize);

// On which share of its way a slice leans farther than that from what the job asks for. That the same slice
// tells untilted.
double GetLeaningShare(const krSlice& slice, const krSlice& untilted, double far);
// On which share of its way a slice leans far from the directions that were given, though clearly nearer ones
// are free.
double GetNeedlessShare(const krNewTilter& tilter, const krSlice& slice, const krSlice& given);

}  // namespace RotConfSpace
