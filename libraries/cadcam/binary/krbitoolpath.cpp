/*
 * Rebuilds a toolpath from its record: passes hold slices, slices hold sections, sections hold
 * fits and fits hold moves, with counts in front. Files before 32 have a bare list of moves
 * instead. Markers and reports follow the tree and belong to moves that must exist by then, so
 * ReadMarkers and ReadReports each walk once, forwards, through the finished moves. Fields of old
 * versions that the model has no place for are read and dropped, since the stream must stay in
 * step.
 */
#include "cadcam/binary/krbitoolpath.h"

#include "cadcam/binary/krtoolpathcodes.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using Move = krToolPath::Move;

// Keeps only the stream and the version. The place in the stream is the one thing that changes
// between calls, so each method must consume exactly the bytes of its record.
class ToolPathReader {
 public:
  ToolPathReader(misc::krBIBasicTypes& basic, uint32_t version) : basic_(basic), version_(version) {}

  krToolPath Read(measures::krUnitsFactory::Units units);

 private:
  template <class T>
  T Read() {
    return basic_.Read<T>();
  }
  template <class... T>
  void ReadInto(T&... values) {
    basic_.ReadAll(values...);
  }
  template <class T, size_t N>
  void ReadInto(std::array<T, N>& values) {
    for (T& value : values) basic_.Read(value);
  }
  template <class Vector>
  Vector ReadVector();

  Move ReadMove();
  Move ReadMoveBefore7(krMoveCode code);
  template <class Own>
  Move ReadFiveAxisMove();
  template <class Own>
  Move ReadFiveAxisMoveBefore7();
  void ReadCommonFields(krCNCMove& move);
  void ReadContact(kr5axMove& move);
  void RequireMark(int32_t expected);

  template <class Target>
  void AppendMoves(Target& target);
  misc::krAutoPointer<krTPSectionFit> ReadFit();
  misc::krAutoPointer<krTPSectionFit> ReadHelixFit();
  misc::krAutoPointer<krTPSection> ReadSection();
  void ReadSectionAttributes(krTPGenericAttributes& attributes);
  void SkipAttributeValue(uint64_t size);
  misc::krAutoPointer<krTPSlice> ReadSlice();
  misc::krAutoPointer<krTPPass> ReadPass();

  uint64_t ReadMarkerSize();
  void ReadMarkers(krToolPath& toolPath);

  template <class Part, class ReadFields>
  void ReadPart(std::optional<Part>& part, ReadFields readFields);
  krMoveReports ReadReport();
  void ReadReports(krToolPath& toolPath);

  misc::krBIBasicTypes& basic_;
  uint32_t version_;
};

template <class Vector>
Vector ToolPathReader::ReadVector() {
  // Read into variables first, so that x, y and z keep the order of the file whatever Vector is
  // built from.
  double x, y, z;
  ReadInto(x, y, z);
  return {x, y, z};
}

void ToolPathReader::ReadCommonFields(krCNCMove& move) {
  // Up to version 6 the position and orientation stand outside these fields, and the readers for
  // those versions fetch them themselves.
  if (version_ > 6) move.SetPosition(ReadVector<krCNCMove::Point>());
  move.SetMoveScalar(Read<double>());
  move.SetMoveBoolean(Read<bool>());
  // This number is dropped; without the read the flags would be taken from its bytes.
  if (version_ < 80) Read<int32_t>();
  move.SetMoveFlags(Read<uint32_t>());
  if (version_ > 6) move.SetToolOrientation(ReadVector<krCNCMove::Vector>());
  if (version_ > 174) move.SetMoveValue(Read<double>());
}

void ToolPathReader::ReadContact(kr5axMove& move) {
  if (!Read<bool>()) return;
  move.SetContactPoint(ReadVector<krCNCMove::Point>());
  move.SetContactNormal(ReadVector<krCNCMove::Vector>());
  if (version_ > 90) move.SetContactId(basic_.ReadSize());
}

template <class Own>
Move ToolPathReader::ReadFiveAxisMove() {
  auto move = misc::MakeAutoPointer<Own>();
  ReadCommonFields(*move);
  ReadContact(*move);
  if constexpr (std::is_same_v<Own, kr6axMove>) move->SetSideAngle(Read<double>());
  return move;
}

// The oldest files have a mark in front of each level of a move's classes.
void ToolPathReader::RequireMark(int32_t expected) {
  if (Read<int32_t>() != expected) throw krcadcamException(2335);
}

template <class Own>
Move ToolPathReader::ReadFiveAxisMoveBefore7() {
  auto move = misc::MakeAutoPointer<Own>();
  // Versions 5 and 6 have two marks here, 3 and 4 only the second.
  if (version_ >= 5) RequireMark(2);
  RequireMark(0);
  move->SetPosition(ReadVector<krCNCMove::Point>());
  ReadCommonFields(*move);
  move->SetToolOrientation(ReadVector<krCNCMove::Vector>());
  ReadContact(*move);
  if constexpr (std::is_same_v<Own, kr6axMove>) {
    // Before 5 the file has no side angle, and the move keeps the one it was made with.
    if (version_ >= 5) move->SetSideAngle(Read<double>());
  }
  return move;
}

Move ToolPathReader::ReadMoveBefore7(krMoveCode code) {
  constexpr krMoveCode kPositionOnly{0};
  // Code 0 is a move with a position and nothing else. Three-axis moves with a mark and common
  // fields start at 5; before that their code ends in 2637 like an unknown one.
  if (code == kPositionOnly || (code == krMoveCode::ThreeAxis && version_ >= 5)) {
    auto move = misc::MakeAutoPointer<kr3axMove>();
    if (code != kPositionOnly) RequireMark(0);
    move->SetPosition(ReadVector<krCNCMove::Point>());
    if (code != kPositionOnly) ReadCommonFields(*move);
    return move;
  }
  switch (code) {
    case krMoveCode::FiveAxis:
      return ReadFiveAxisMoveBefore7<kr5axMove>();
    case krMoveCode::SixAxis:
      return ReadFiveAxisMoveBefore7<kr6axMove>();
    case krMoveCode::MarkedFiveAxis:
      return ReadFiveAxisMoveBefore7<kr5axMarkedMove>();
    default:
      throw krcadcamException(2637);
  }
}

Move ToolPathReader::ReadMove() {
  const auto code = static_cast<krMoveCode>(Read<int32_t>());
  if (version_ < 7) return ReadMoveBefore7(code);
  switch (code) {
    case krMoveCode::ThreeAxis: {
      auto move = misc::MakeAutoPointer<kr3axMove>();
      ReadCommonFields(*move);
      return move;
    }
    case krMoveCode::FiveAxis:
      return ReadFiveAxisMove<kr5axMove>();
    case krMoveCode::SixAxis:
      return ReadFiveAxisMove<kr6axMove>();
    case krMoveCode::MarkedFiveAxis:
      return ReadFiveAxisMove<kr5axMarkedMove>();
  }
  throw krcadcamException(2637);
}

template <class Target>
void ToolPathReader::AppendMoves(Target& target) {
  for (auto count = Read<uint32_t>(); count > 0; --count) target.AddMove(ReadMove());
}

misc::krAutoPointer<krTPSectionFit> ToolPathReader::ReadHelixFit() {
  krTPPolyLineFit read;
  AppendMoves(read);
  const std::vector<Move> moves(read.begin(), read.end());
  // The start stands behind the other moves in the file, though the fit takes it first.
  const Move start = ReadMove();
  if (version_ < 536) {
    const auto axis = ReadVector<geoDef::Vector3>();
    const double bulge = Read<double>(), distanceTolerance = Read<double>();
    double angleTolerance = Read<double>();
    // The tolerance ends up in degrees: up to 376 the file has its cosine, in 377 radians, later
    // degrees. A cosine of 0.5 becomes 1.0472 here and 60 in the next step. The clamp keeps a
    // value just above 1 from giving NaN.
    if (version_ < 377) angleTolerance = std::acos(std::clamp(angleTolerance, -1.0, 1.0));
    if (version_ < 378) angleTolerance *= mathdef::kRadToDeg;
    return misc::MakeAutoPointer<krTPHelixFit>(start, axis, bulge, distanceTolerance, angleTolerance, moves);
  }
  const double radius = Read<double>(), rise = Read<double>(), sweep = Read<double>();
  const auto origin = ReadVector<geoDef::Vector3>(), i = ReadVector<geoDef::Vector3>(),
             j = ReadVector<geoDef::Vector3>(), k = ReadVector<geoDef::Vector3>();
  // The file has the rise before the sweep, but the helix takes the sweep first.
  const geoDef::Helix3d helix({radius, sweep, rise}, geoDef::krTijkCoordSystem3d<double>(origin, i, j, k));
  const double distanceTolerance = Read<double>(), angleTolerance = Read<double>();
  return misc::MakeAutoPointer<krTPHelixFit>(start, helix, distanceTolerance, angleTolerance, moves);
}

misc::krAutoPointer<krTPSectionFit> ToolPathReader::ReadFit() {
  switch (static_cast<krSectionFitCode>(Read<int32_t>())) {
    case krSectionFitCode::PolyLine: {
      auto fit = misc::MakeAutoPointer<krTPPolyLineFit>();
      AppendMoves(*fit);
      return fit;
    }
    case krSectionFitCode::Helix:
      return ReadHelixFit();
  }
  throw krcadcamException(2253);
}

misc::krAutoPointer<krTPSection> ToolPathReader::ReadSection() {
  misc::krAutoPointer<krTPLink> link;
  misc::krAutoPointer<krTPSection> section;
  switch (static_cast<krSectionCode>(Read<int32_t>())) {
    case krSectionCode::Contour:
      section = misc::MakeAutoPointer<krTPContour>();
      break;
    case krSectionCode::Link:
      // The second pointer keeps the object under its own type, which the link value below needs.
      section = link = misc::MakeAutoPointer<krTPLink>();
      break;
    default:
      throw krcadcamException(2253);
  }
  if (version_ < 359) {
    // These files list moves without fits, so one polyline is put in place before the moves are
    // added.
    section->GetChildren().push_back(misc::MakeAutoPointer<krTPPolyLineFit>());
    AppendMoves(*section);
  } else {
    for (auto count = Read<uint32_t>(); count > 0; --count) section->GetChildren().push_back(ReadFit());
  }
  if (link && version_ > 71) link->SetLinkValue(Read<uint32_t>());
  if (version_ >= 280) ReadSectionAttributes(*section);
  return section;
}

// The size is that of the value in memory; compact files store numbers in half of it.
void ToolPathReader::SkipAttributeValue(uint64_t size) {
  // In a compact file a value of 8 bytes takes 4 and one of 4 takes 2; other sizes stay as they
  // are.
  if (basic_.GetWidths().compact && (size == 4 || size == 8)) size /= 2;
  std::array<char, 256> dropped;
  // A value of 600 bytes goes as 256, 256 and 88.
  for (; size > dropped.size(); size -= dropped.size()) basic_.ReadBytes(dropped.data(), dropped.size());
  basic_.ReadBytes(dropped.data(), size);
}

// Numbers rise. Attributes that don't, that are unknown or that have another size are passed over.
void ToolPathReader::ReadSectionAttributes(krTPGenericAttributes& attributes) {
  int32_t last = 0;
  for (uint64_t count = basic_.ReadSize(); count > 0; --count) {
    const auto id = Read<int32_t>();
    const uint64_t size = basic_.ReadSize();
    krTPGenericAttributes::Value value = krTPGenericAttributes::GetDefault(id);
    const bool isKnown = id > last && id <= krTPGenericAttributes::kCount &&
                         size == std::visit([](auto typed) { return sizeof typed; }, value);
    // Rises for entries that are passed over too. Of the known numbers 3, 2 and 5 the 2 is dropped
    // and the 5 still taken. A number above kCount bars all that follow, since they would have to
    // be larger and yet within range.
    last = std::max(last, id);
    if (!isKnown) {
      SkipAttributeValue(size);
      continue;
    }
    std::visit([&](auto& typed) { basic_.Read(typed); }, value);
    attributes.SetAttribute(id, value);
  }
}

misc::krAutoPointer<krTPSlice> ToolPathReader::ReadSlice() {
  auto slice = misc::MakeAutoPointer<krTPSlice>();
  for (auto count = Read<uint32_t>(); count > 0; --count) slice->GetChildren().push_back(ReadSection());
  return slice;
}

misc::krAutoPointer<krTPPass> ToolPathReader::ReadPass() {
  auto pass = misc::MakeAutoPointer<krTPPass>();
  for (auto count = Read<uint32_t>(); count > 0; --count) pass->GetChildren().push_back(ReadSlice());
  return pass;
}

// Names the markers as the place of a failure.
uint64_t ToolPathReader::ReadMarkerSize() {
  try {
    return basic_.ReadSize();
  } catch (const misc::krException& exception) {
    throw krcadcamException(2249, &exception);
  } catch (...) {
    throw krcadcamException(2249);
  }
}

// An entry names its move by the move's value, which files hold from 175 on and so wherever there
// are markers. Entries must follow the order of the moves: the search never goes back, so one that
// fits only an earlier move runs to the end and raises.
void ToolPathReader::ReadMarkers(krToolPath& toolPath) {
  auto move = toolPath.begin();
  for (uint64_t entries = ReadMarkerSize(); entries > 0; --entries) {
    uint64_t markers = ReadMarkerSize();
    const auto key = Read<double>();
    while (!move.IsAtEnd() && !IsSameMoveKey((*move)->GetMoveValue(), key)) ++move;
    if (move.IsAtEnd()) throw misc::krException(0, L"Error in markers deserialization: marker not found!");
    for (; markers > 0; --markers) {
      // Braces evaluate their values from left to right, so the size is read before the type.
      const krMoveGenericMarker marker{ReadMarkerSize(), Read<uint32_t>()};
      // A marker of the unstored type has been read in full by now; it just isn't kept.
      if (marker.type != kUnstoredMarker) toolPath.AddGenericMarker(*move, marker);
    }
    ++move;
  }
}

// A flag in the file says whether the part is there. Without it no fields are read and the part
// stays empty.
template <class Part, class ReadFields>
void ToolPathReader::ReadPart(std::optional<Part>& part, ReadFields readFields) {
  if (Read<bool>()) readFields(part.emplace());
}

// The order of the calls is the order in the file. A part that came later is asked for only from
// its version on, or its flag would be taken from the bytes that follow.
krMoveReports ToolPathReader::ReadReport() {
  krMoveReports report;
  const auto readValue = [&](auto& part) { ReadInto(part.value); };
  const auto readFlags = [&](auto& part) { ReadInto(part.flags); };

  ReadPart(report.swarf, [&](krMoveSwarfReport& part) {
    ReadInto(part.values[0], part.values[1]);
    if (version_ >= 2070) ReadInto(part.values[2]);
  });
  ReadPart(report.geodesic, [&](krMoveGeodesicReport& part) {
    ReadInto(part.values[0]);
    if (version_ >= 2045) ReadInto(part.values[1]);
  });
  ReadPart(report.grinding, readValue);
  ReadPart(report.extrusion, [&](krMoveExtrusionReport& part) {
    // Before 2082 the file has only the flag for this part and no value.
    if (version_ >= 2082) ReadInto(part.value);
  });
  if (version_ >= 1032) ReadPart(report.engagement, readValue);
  if (version_ >= 1097) {
    ReadPart(report.drilling, [&](krMoveDrillingReport& part) {
      // Before 2035 a single number stands here in place of the flags; it is dropped and flags[3]
      // is set instead.
      if (version_ >= 2035) return ReadInto(part.flags);
      Read<double>();
      part.flags[3] = true;
    });
  }
  if (version_ >= 2020) {
    ReadPart(report.welding, [&](krMoveWeldingReport& part) {
      auto& flags = part.flags;
      ReadInto(part.value, flags[0], flags[1], flags[2], flags[3]);
      if (version_ >= 2025) ReadInto(flags[6], flags[7]);
      // Versions 2020 to 2026 have five more numbers here, which are dropped. In 2026 the order is
      // the value, flags 0 to 3, flags 6 and 7, then these five.
      for (int i = 0; version_ < 2027 && i < 5; ++i) Read<double>();
      if (version_ >= 2037) ReadInto(flags[4], flags[5]);
    });
  }
  if (version_ >= 2049)
    ReadPart(report.adaptiveRough, [&](auto& part) { part.SetDirection(Read<uint32_t>()); });
  if (version_ >= 2068) ReadPart(report.layerTime, [&](auto& part) { ReadInto(part.flag); });
  if (version_ >= 2206) ReadPart(report.cutterRadiusCompensation, readValue);
  if (version_ >= 2223) ReadPart(report.threadTapping, readFlags);
  if (version_ >= 2229) ReadPart(report.additiveFdm, [&](auto& part) { ReadInto(part.value, part.flag); });
  return report;
}

void ToolPathReader::ReadReports(krToolPath& toolPath) {
  if (!Read<bool>()) return;
  auto move = toolPath.begin();
  uint64_t next = 0;  // the index of the first move that may still get a report
  for (uint64_t count = basic_.ReadSize(); count > 0; --count) {
    const auto index = Read<uint32_t>();
    // With reports for moves 2 and 5 the first round steps over moves 0 and 1 and leaves next at
    // 3; the second steps over 3 and 4.
    for (; next < index && !move.IsAtEnd(); ++next) ++move;
    // Indices must rise: one that is given twice is below next the second time. An index past the
    // last move raises as well.
    if (index < next || move.IsAtEnd())
      throw misc::krException(0, L"Error in move reports deserialization: move not found!");
    toolPath.GetMoveReportsMapper().SetMoveReport(*move, ReadReport());
    ++move;
    ++next;
  }
}

krToolPath ToolPathReader::Read(measures::krUnitsFactory::Units units) {
  if (version_ >= 117) units = static_cast<measures::krUnitsFactory::Units>(Read<int32_t>());
  krToolPath toolPath(units);
  if (version_ < 32) {
    AppendMoves(toolPath);
    return toolPath;
  }
  for (auto count = Read<uint32_t>(); count > 0; --count) toolPath.GetChildren().push_back(ReadPass());
  if (version_ >= 283) ReadMarkers(toolPath);
  if (version_ >= 1000) ReadReports(toolPath);
  return toolPath;
}

}  // namespace

krToolPath ReadToolPath(misc::krBIBasicTypes& basic, uint32_t version,
                        measures::krUnitsFactory::Units units) {
  return ToolPathReader(basic, version).Read(units);
}

}  // namespace cadcam
