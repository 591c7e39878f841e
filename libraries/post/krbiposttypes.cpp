/*
 * Reads machines, their dynamics, post-processor settings and posted toolpaths from a binary
 * stream laid out as in the version given to the constructor. Fields added later are read with the
 * version that brought them; for an older stream nothing is consumed and a fallback stands in. The
 * order of the reads is therefore the file format, and even a value without use has to be read.
 * Moves and arcs hold each other, so their readers are recursive. Repairs of old machines are
 * noted in lostData_.
 */
#include "post/krbiposttypes.h"

#include "mathdef/krtvector.h"

namespace post {

namespace {

using Kinds = krMachDef::NumbersOfAxes;
using Types = krMachDef::MachineDefinitionType;
using Point = krMachDef::Point;

constexpr int kMaxArcDepth = 100;  // of moves inside arcs

// The spindle would turn about the axis.
bool IsParallel(const Point& a, const Point& b) {
  return cadcam::IsParallel(a, b, 1e-24);
}

}  // namespace

krBIPostTypes::krBIPostTypes(misc::krBinInputStream& stream, uint32_t version,
                             const misc::krBinaryWidths& widths, LostData& lostData)
    : basic_(stream, widths), version_(version), lostData_(lostData) {
  // The version decides which fields are expected, so one outside the known range is refused
  // before the first read.
  if (version < 3 || version > misc::krBinaryVersion::Current) throw krcadcamException(2335);
}

Point krBIPostTypes::ReadPoint() {
  Point point;
  basic_.ReadAll(point.x, point.y, point.z);
  return point;
}

misc::krstring krBIPostTypes::ReadText() {
  misc::krstring text;
  basic_.Read(text);
  return text;
}

measures::krUnitsFactory::Units krBIPostTypes::ReadUnits(uint32_t since) {
  return static_cast<measures::krUnitsFactory::Units>(ReadSince<int32_t>(since, 1));
}

krBIPostTypes::MatrixPointer krBIPostTypes::ReadOptionalMatrix(uint32_t since) {
  // The version is tested first, since reading the text from an older stream would eat the next
  // field. Text other than the marker means that no values follow.
  if (!Has(since) || ReadText() != misc::krstring(L"VALIDE")) return {};
  const MatrixPointer matrix = misc::MakeAutoPointer<krMachDef::Matrix>();
  for (double& value : matrix->values) value = Read<double>();
  return matrix;
}

krPostDefinition krBIPostTypes::ReadPostDefinition() {
  krPostDefinition definition;
  definition.machine = ReadMachineDefinition();
  for (uint64_t count = basic_.ReadSize(); count > 0; --count) definition.axisNames.push_back(ReadText());
  definition.detectionKind =
      static_cast<krPostDefinition::DetectionKind>(ReadSince<int32_t>(144, 2));  // by hand
  return definition;
}

void krBIPostTypes::ReadKindFields(Kinds kind, krMachDefData& data) {
  const int count = static_cast<int>(kind) < 3 ? static_cast<int>(kind) : 3;
  if (kind == Kinds::Four) data.fourAxisPosition = Read<int32_t>();
  if (kind == Kinds::Five) data.fiveAxisType = Read<int32_t>();
  if (kind == Kinds::Six && !Has(244)) Read<int32_t>();
  data.spindleDir = ReadPoint();
  // Six axes have a fixed third one, with an angle in place of limits.
  const int limited = kind == Kinds::Six ? 2 : count;
  // The stream holds the axes by column: the directions, then the points, the minima and the
  // maxima. A single loop over the axes would mix them up.
  for (int i = 0; i < count; ++i) data.rotationAxes[i].direction = ReadPoint();
  for (int i = 0; i < count; ++i) data.rotationAxes[i].point = ReadPoint();
  for (int i = 0; i < limited; ++i) data.rotationAxes[i].min = Read<double>();
  for (int i = 0; i < limited; ++i) data.rotationAxes[i].max = Read<double>();
  if (kind == Kinds::Six) data.rotationAxes[2].min = data.rotationAxes[2].max = Read<double>();
  for (int i = 0; i < 3; ++i) {
    const bool isStored = kind == Kinds::SixContour || (kind == Kinds::Six && Has(226));
    // When the flag isn't stored, the && keeps Read from running and the axis counts as not on the
    // table.
    data.rotationAxes[i].isOnTable = isStored && Read<int32_t>() != 0;
  }
  if (kind == Kinds::SixContour) data.cuttingDirection = ReadPoint();
}

// Old machines may have a second rotation about the spindle, which no post-processor can use.
void krBIPostTypes::RepairFiveAxes(krMachDefData& data) {
  Point &first = data.rotationAxes[0].direction, &second = data.rotationAxes[1].direction;
  // A first rotation about the spindle is accepted as long as the second isn't parallel to it.
  if (!IsParallel(data.spindleDir, second)) return;
  // With spindle (0, 0, 1), first (1, 0, 0) and second (0, 0, 1) the two directions trade places
  // and 5 is noted.
  if (!IsParallel(data.spindleDir, first)) {
    std::swap(first, second);
    lostData_.push_back({L"BinLostData", 5});
    return;
  }
  mathdef::krTVector3<double> perpendicular, other;
  // Both run along the spindle, so a swap wouldn't help; the second gets a direction perpendicular
  // to it, and 6 is noted.
  mathdef::GetOrthonormalPair(perpendicular, other, mathdef::krTVector3<double>(second), false);
  second = Point(perpendicular);
  lostData_.push_back({L"BinLostData", 6});
}

Types krBIPostTypes::ReadDefinitionType(Kinds kind, const krMachDefData& data) {
  if (Has(449)) return ReadEnum<Types, int8_t>();
  if (kind == Kinds::SixContour) return Types::Contour;
  // Older streams don't store the type, so it is derived from the axes, which ReadKindFields must
  // have filled. Five axes with at least one fixed rotation are taken for turning.
  const bool hasTurret = data.rotationAxes[0].IsFixed() || data.rotationAxes[1].IsFixed();
  return kind == Kinds::Five && hasTurret ? Types::Turning : Types::Milling;
}

misc::krAutoPointer<krMachDef> krBIPostTypes::ReadMachineDefinition() {
  krMachDefData data;
  data.units = ReadUnits(25);
  const Kinds kind = static_cast<Kinds>(ReadSince<int32_t>(109, 2));
  // Refused before ReadKindFields, which uses the number as a loop bound.
  if (kind < Kinds::Three || kind > Kinds::SixContour) throw krPostException(5031);
  ReadKindFields(kind, data);
  // Compares with the spindle direction, so it has to run before that may be cleared below.
  if (kind == Kinds::Five && !Has(436)) RepairFiveAxes(data);
  if (Has(16)) {
    data.transAxisMinLimit = ReadPoint();
    data.transAxisMaxLimit = ReadPoint();
  }
  if (Has(205)) {
    data.translationX = ReadPoint();
    data.translationY = ReadPoint();
    data.translationZ = ReadPoint();
  }
  data.holderTransform = ReadOptionalMatrix(282);
  data.workpieceTransform = ReadOptionalMatrix(282);
  misc::krAutoPointer<Point> arrow;
  if (ReadSince(383, false)) arrow = misc::MakeAutoPointer<Point>(ReadPoint());
  data.machineDefinitionType = ReadDefinitionType(kind, data);
  if (!ReadSince(2138, true)) data.spindleDir = {};
  data.validations = false;
  const auto machine = krMachDefUtils::CreateMachDef(kind, data);
  machine->SetArrowDirection(arrow);
  if (Has(2218)) {
    const misc::krstring name = ReadText();
    // The first name is read into a variable because C++ doesn't fix the order in which arguments
    // are evaluated; two reads in the call could trade the names.
    machine->SetNames(name, ReadText());
  }
  const MatrixPointer holder = ReadOptionalMatrix(2227), workpiece = ReadOptionalMatrix(2227);
  if (holder) machine->SetHolderTransform(holder, false);
  if (workpiece) machine->SetWorkpieceTransform(workpiece, false);
  return machine;
}

krMachDynamics krBIPostTypes::ReadMachineDynamics() {
  if (!Has(262)) return krMachDynamics();
  krMachDynamics dynamics(ReadUnits(262));
  basic_.ReadAll(dynamics.feedRate, dynamics.rapidRate, dynamics.toolChangeTime);
  return dynamics;
}

krORXParam::MachineLimits krBIPostTypes::ReadMachineLimits() {
  using Limits = krORXParam::MachineLimits;
  // An enum value from 185 on; from 16 to 184 a flag that means all or none; before that none.
  if (Has(185)) return ReadEnum<Limits, int8_t>();
  return ReadSince(16, false) ? Limits::All : Limits::None;
}

krORXParam::PoleHandling krBIPostTypes::ReadPoleHandling() {
  using Handling = krORXParam::PoleHandling;
  if (Has(165)) return ReadEnum<Handling, int8_t>();
  if (Has(162)) {
    // Both flags are read before they are combined, since || on the reads would skip the second
    // when the first is set and shift the rest.
    const bool first = Read<bool>(), second = Read<bool>();
    return first || second ? Handling::LinearInterpolation : Handling::FreezeAngle;
  }
  return ReadSince(156, false) ? Handling::UseRotationAngle : Handling::FreezeAngle;
}

krORXParam krBIPostTypes::ReadORXParam() {
  using Units = measures::krUnitsFactory::Units;
  krORXParam settings(Has(25) ? ReadUnits(25) : Read<bool>() ? Units::Metric : Units::Inch);
  basic_.ReadAll(settings.autoAnglePair, settings.angleSelectOtherPair, settings.angleChangeLimit,
                 settings.interpolationStep, settings.interpolationDist, settings.interpolationDistEnable,
                 settings.retractDistForLargeAngleChange);
  settings.SetPoleAngleTolerance(ReadSince(16, 0.57));
  settings.machineLimits = ReadMachineLimits();
  settings.angleToleranceForMachineLimits = ReadSince(55, 0.0001);
  settings.startAngleType = ReadByteEnumSince<krORXParam::StartAngle>(55);
  settings.solutionForStartAngleType = ReadByteEnumSince<krORXParam::StartAngleSolution>(55);
  settings.preferredStartAngle = ReadSince(55, 0.0);
  settings.interpolationRapidRateDistEnable = ReadSince(100, false);
  settings.poleHandling = ReadPoleHandling();
  settings.toolpathAlignmentEnable = ReadSince(181, false);
  settings.interpolationType = ReadByteEnumSince<krORXParam::Interpolation>(220);
  settings.retractToolAtMaxEnable = ReadSince(220, false);
  settings.toolpathTolerance = ReadSince(342, settings.toolpathTolerance);
  settings.startRotationAngleEnable = ReadSince(342, false);
  settings.firstSolutionCloseTo0Enable = ReadSince(361, true);
  settings.interpolationStepEnable = ReadSince(389, true);
  settings.interpolationRapidRateStepEnable = ReadSince(389, false);
  // The fallbacks are the step and the distance read above, so these lines can't move up.
  settings.interpolationRapidRateStep = ReadSince(389, settings.interpolationStep);
  settings.interpolationRapidRateDist = ReadSince(389, settings.interpolationDist);
  settings.filterDuplicateMoves = ReadSince(390, true);
  // In a version 395 stream with the rapid flag set and the general one off, the rapid one ends up
  // off; &= never switches a flag on.
  if (!Has(398)) {
    // Rapid moves followed the others.
    settings.interpolationRapidRateDistEnable &= settings.interpolationDistEnable;
    settings.interpolationRapidRateStepEnable &= settings.interpolationStepEnable;
  }
  ReadLaterSettings(settings);
  return settings;
}

// Continues ReadORXParam in the order of the stream and needs its interpolationStep, the fallback
// of the rewind step.
void krBIPostTypes::ReadLaterSettings(krORXParam& settings) {
  settings.retractAndRewindEnable = ReadSince(461, true);
  settings.retractAndRewindAngleEnable = ReadSince(461, true);
  settings.retractAndRewindAngleStep = ReadSince(461, settings.interpolationStep);
  settings.solutionForStartTranslation = ReadByteEnumSince<krORXParam::StartTranslation>(786);
  settings.limitLinearAxisTravel = ReadSince(1021, true);
  if (Has(1024)) settings.customStartTranslation = ReadPoint();
  settings.valuesOfToolTipInFixedWorkpieceCS = ReadSince(1095, false);
  settings.additionalRetractEnable = ReadSince(2038, false);
  settings.additionalRetractToolAtMaxEnable = ReadSince(2038, true);
  settings.additionalRetractDistForLargeAngleChange = ReadSince(2038, 100.0);  // whatever the units
  if (Has(2038)) settings.additionalRetractDirection = ReadPoint();
  settings.allowSolutionChangeForMinRetractsAndRewinds = ReadSince(2126, false);
  settings.enableFilterArcsAndHelices = ReadSince(2162, false);
  settings.filterMaxSweepAngle = ReadSince(2162, krORXParam::NoLimit);
  settings.filterHelices = ReadSince(2162, true);
  settings.filterArcs = ReadSince(2162, true);
  settings.filterWithMaxSplitSweepAngle = ReadSince(2162, false);
  settings.filterUsingArcPlanes = ReadSince(2162, false);
  for (int32_t count = ReadSince<int32_t>(2162, 0); count > 0; --count) {
    settings.filterArcPlaneNormals.push_back(ReadPoint());
  }
}

void krBIPostTypes::ReadOutputFormats(kr5axControlDef& formats) {
  using Format = kr5axControlDef::Format;
  // Older streams hold a bare number per axis, the third one only since 992, with 0 where it is
  // absent; newer ones hold a counted list with index, format and limits.
  if (!Has(2183)) {
    constexpr uint32_t kSince[] = {50, 50, 992};
    for (int i = 0; i < 3; ++i)
      formats.axes[i].format = static_cast<Format>(ReadSince<int32_t>(kSince[i], 0));
    return;
  }
  for (int32_t count = Read<int32_t>(); count > 0; --count) {
    const int16_t index = static_cast<int16_t>(Read<int32_t>());
    kr5axControlDef::Axis axis{ReadEnum<Format, int32_t>()};
    // Read even if the index is then ignored, or the next entry would start at the wrong place.
    basic_.ReadAll(axis.min, axis.max);
    if (index >= 0 && index < 3) formats.axes[index] = axis;  // machines have no more rotations
  }
}

void krBIPostTypes::ReadExtended(krPostedMove& move) {
  krPostedMove::Extended& extended = move.GetExtended();
  if (ReadSince(92, false)) {
    extended.firstVector = ReadPoint();
    extended.secondVector = ReadPoint();
    extended.firstCount = basic_.ReadSize();
  }
  // The next two don't depend on the flag above: they are stored from 103 on even when it is off.
  if (!Has(103)) return;
  extended.secondCount = basic_.ReadSize();
  extended.extraFlag = Read<bool>();
}

misc::krAutoPointer<const krPostedArcMove> krBIPostTypes::ReadArc() {
  if (!ReadSince(373, false)) return {};
  // The file decides how deep arcs nest, and each level takes stack, so the depth is bounded.
  if (arcDepth_ == kMaxArcDepth) throw krcadcamException(2335);
  const auto arc = misc::MakeAutoPointer<krPostedArcMove>();
  basic_.ReadAll(arc->firstNumber, arc->secondNumber, arc->value);
  arc->firstVector = ReadPoint();
  arc->secondVector = ReadPoint();
  arc->thirdNumber = Read<int32_t>();
  arc->thirdVector = ReadPoint();
  // The second value stands before the first in the stream.
  arc->secondTrailingValue = ReadSince(957, 0.0);
  arc->firstTrailingValue = ReadSince(957, 0.0);
  ++arcDepth_;
  arc->moves = ReadPostedMoves();
  --arcDepth_;
  return arc;
}

krPostedMove krBIPostTypes::ReadPostedMove(krPostedMove::Kind kind) {
  krPostedMove move(kind);
  move.firstPosition = ReadPoint();
  move.secondPosition = ReadPoint();
  move.orientation = ReadPoint();
  // The number of the kind is the number of rotary values, so kind 2 reads two.
  for (size_t i = 0; i < static_cast<size_t>(kind); ++i) move.rotaryValues[i] = Read<double>();
  if (kind >= krPostedMove::Kind::FiveAxis) {
    move.kindValue = Read<int32_t>();
    if (move.kindValue < 0 || move.kindValue > 2) throw krcadcamException(2637);
  }
  move.firstValue = Read<double>();
  move.firstFlag = Read<bool>();
  move.SetShortMove(ReadSince(191, false));
  // A short move has its type only from 210 on, a full one from 83 on. In a version 200 stream a
  // short move thus keeps the type it was built with, and the short flag has to be known first.
  if (Has(210) || (!move.IsShort() && Has(83))) move.type = Read<int32_t>();
  if (move.type < 0 || move.type > 11) throw krcadcamException(2708);
  move.secondValue = ReadSince(41, 0.0);
  if (!move.IsShort()) ReadExtended(move);
  move.arc = ReadArc();
  move.secondFlag = ReadSince(432, false);
  move.SetReportFlag(ReadSince(2052, false));
  return move;
}

krBIPostTypes::Moves krBIPostTypes::ReadMoves(uint64_t count, krPostedMove::Kind kind) {
  Moves moves;
  // The list grows with the moves read; the count comes from the file and isn't used to reserve
  // memory.
  for (; count > 0; --count) moves.push_back(ReadPostedMove(kind));
  return moves;
}

namespace {

// Other numbers than those of the first kinds mean six axes.
krPostedMove::Kind ToKind(int32_t number) {
  // Whatever the number, the result bounds the loop over rotaryValues: 7 and -1 both give SixAxis.
  return number >= 0 && number < 3 ? static_cast<krPostedMove::Kind>(number) : krPostedMove::Kind::SixAxis;
}

}  // namespace

krBIPostTypes::Moves krBIPostTypes::ReadPostedMoves() {
  const uint64_t count = Has(2216) ? basic_.ReadSize() : 0;
  // An empty list has no kind behind its count, so nothing more may be read.
  return count == 0 ? Moves() : ReadMoves(count, ToKind(Read<int32_t>()));
}

krBIPostTypes::Moves krBIPostTypes::ReadPostedMoveList(krPostedMove::Kind kind) {
  const uint64_t count = basic_.ReadSize();
  // Streams before 119 don't name the kind and are accepted for five axes only; later ones must
  // name the kind the caller expects.
  if (!Has(119) && kind != krPostedMove::Kind::FiveAxis) throw krcadcamException(2335);
  if (Has(119) && Read<int32_t>() != static_cast<int32_t>(kind)) throw krcadcamException(2637);
  return ReadMoves(count, kind);
}

krBIPostTypes::Moves krBIPostTypes::ReadPostedToolpath(MatrixPointer& transform) {
  const uint64_t count = basic_.ReadSize();
  // Unlike in ReadPostedMoves, the kind is read even when the count is 0.
  Moves moves = ReadMoves(count, ToKind(ReadSince<int32_t>(119, 2)));
  // The caller's transform stays as it is when the stream holds none.
  if (const MatrixPointer found = ReadOptionalMatrix(181)) transform = found;
  return moves;
}

}  // namespace post
