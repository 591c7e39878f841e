// What a calculation left beside the toolpath, in the order of the file.
#include "engine/job/kronthefly5axdata.h"
#include "shapedepot/jobfile/codemembers.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"

namespace {

// The overloads for a position and for a line let CodeSide and CodeTop serve both. No flag for a
// missing point is written, so the pointer must be set.
void CodeTilt(krBinOutput& file, const krTiltPosition& position) {
  file.Code(*position);
}
void CodeTilt(krBinInput& file, krTiltPosition& position) {
  // A new point is made before its coordinates are read, because the pointer of a fresh entry has
  // nothing to read into.
  position = misc::MakeAutoPointer<cadcam::krTPoint3d<double>>();
  file.Code(*position);
}
void CodeTilt(krBinOutput& file, const krTiltLine& line) {
  CodeTilt(file, line->first);
  CodeTilt(file, line->second);
}
void CodeTilt(krBinInput& file, krTiltLine& line) {
  line = misc::MakeAutoPointer<std::pair<krTiltPosition, krTiltPosition>>();
  CodeTilt(file, line->first);
  CodeTilt(file, line->second);
}

// An entry is written as the two parts of its key, then the tilt, which is one point for a
// position and two for a line.
void CodeSide(auto& file, auto& side) {
  file.List(side, [&](auto& tilt) {
    file.CodeAll(tilt.first.first, tilt.first.second);
    CodeTilt(file, tilt.second);
  });
}

// A function template can't be passed as an argument, so a generic lambda wraps it. On reading,
// CodeMember fills a copy and hands it to the setter; in nested uses the inner members are
// therefore set before the object that holds them.
#define KR_CODE_WITH(code, object, X)                                          \
  CodeMember(                                                                  \
      file, object.Get##X(), [&](const auto& value) { object.Set##X(value); }, \
      [](auto& to, auto& value) { code(to, value); })

void CodeOneSide(auto& file, auto& blade) {
  KR_CODE_WITH(CodeSide, blade, TiltInfo);
}

void CodeTop(auto& file, auto& top) {
  file.List(top, [&](auto& tilt) {
    file.Code(tilt.first);
    CodeTilt(file, tilt.second);
  });
}

void CodeBothSides(auto& file, auto& blades) {
  file.List(blades, [&](auto& blade) {
    KR_CODE_WITH(CodeSide, blade, TiltInfoLeft);
    KR_CODE_WITH(CodeSide, blade, TiltInfoRight);
    KR_CODE_WITH(CodeTop, blade, TiltInfoTop);
  });
}

void CodeRoughingPositions(auto& file, auto& positions) {
  KR_CODE_WITH(CodeOneSide, positions, LeftBladeTiltPositions);
  KR_CODE_WITH(CodeOneSide, positions, RightBladeTiltPositions);
  KR_CODE_WITH(CodeBothSides, positions, BladesBothSidePositions);
}

void CodeRoughingLines(auto& file, auto& lines) {
  KR_CODE_WITH(CodeOneSide, lines, LeftBladeTiltLines);
  KR_CODE_WITH(CodeOneSide, lines, RightBladeTiltLines);
  KR_CODE_WITH(CodeBothSides, lines, BladesBothSideLines);
  KR_CODE_MEMBER(lines, SnapToPercentage);
}

void CodeFinishingPositions(auto& file, auto& positions) {
  KR_CODE_WITH(CodeBothSides, positions, BladesBothSidePositions);
}

void CodeFinishingLines(auto& file, auto& lines) {
  KR_CODE_WITH(CodeBothSides, lines, BladesBothSideLines);
  KR_CODE_MEMBER(lines, SnapToPercentage);
}

void CodePairs(auto& file, auto& pairs) {
  file.List(pairs, [&](auto& pair) { file.CodeAll(pair.first, pair.second); });
}

void CodeRails(auto& file, auto& rails) {
  file.List(rails, [&](auto& rail) {
    KR_CODE_MEMBER(rail, V);
    KR_CODE_WITH(CodePairs, rail, Points);
  });
}

void CodeOffsets(auto& file, auto& rails) {
  file.List(rails, [&](auto& rail) {
    KR_CODE_MEMBER(rail, V);
    KR_CODE_WITH(CodePairs, rail, Offsets);
  });
}

// The choice travels as a 32-bit number. Writing gets a constant object, so the number is a local
// copy and is stored back on reading only.
void CodePostSolution(auto& file, auto& solution) {
  auto number = static_cast<int32_t>(solution);
  file.Code(number);
  if constexpr (kIsInput<decltype(file)>) solution = static_cast<std::decay_t<decltype(solution)>>(number);
}

void CodeStock(auto& file, auto& data) {
  // Files before version 381 have no mesh. Those from 381 to 384 have one that is read, to get
  // past it, but not set; from 385 on it is taken over.
  if (!file.IsFrom(381)) return;
  CodeMember(file, data.GetStockMesh(), [&](const auto& mesh) {
    if (file.IsFrom(385)) data.SetStockMesh(mesh);
  });
}

// The order of these lines is the layout of the file. Members that came with a later version stand
// behind a check for it, so a file of version 1000 has the rails and offsets but neither of the
// last two.
void CodeData(auto& file, auto& data) {
  KR_CODE_WITH(CodeRoughingPositions, data, RoughingTiltPositions);
  KR_CODE_WITH(CodeRoughingLines, data, RoughingTiltLines);
  KR_CODE_WITH(CodeFinishingPositions, data, FinishingTiltPositions);
  KR_CODE_WITH(CodeFinishingLines, data, FinishingTiltLines);
  CodeStock(file, data);
  if (file.IsFrom(954)) {
    KR_CODE_WITH(CodeRails, data, ImpellerOffsetRailVec);
    KR_CODE_WITH(CodeOffsets, data, ImpellerOffsetValuesVec);
  }
  if (file.IsFrom(1056)) KR_CODE_MEMBER(data, OpticTipOffset);
  if (file.IsFrom(2078)) KR_CODE_WITH(CodePostSolution, data, ChosenPostSolution);
}

}  // namespace

void krBinOutput::Code(const krOnTheFly5axData& data) {
  CodeData(*this, data);
}

void krBinInput::Code(krOnTheFly5axData& data) {
  // Starting afresh gives members that an older file lacks their initial values instead of those
  // of an earlier job. The units come from the parameters, which CodeJob reads before this data.
  data = krOnTheFly5axData(GetParams().GetUnits());
  CodeData(*this, data);
}
