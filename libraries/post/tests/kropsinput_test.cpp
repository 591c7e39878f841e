/*
 * Writes binary records byte by byte as various versions have them, and reads them with krOPSInput
 * and krBIPostTypes. Record collects the bytes; ReadAsFile takes the marker and the version from
 * the record itself, while ReadAs is told the version and starts at a single part, such as
 * settings, output formats or moves. The tests expect the values back, defaults for what a version
 * lacks, repairs of old machines and an error code for bad data.
 */
#include "post/kropsinput.h"

#include <gtest/gtest.h>

#include <functional>

#include "misc/tests/getexception.h"

namespace {

using post::krBIPostTypes;
using post::krORXParam;
using post::krPostedMove;
using Point = post::krMachDef::Point;
using MoveKinds = krPostedMove::Kind;

// Writes values as a version has them: sizes and characters take 4 bytes and 1.
class Record {
 public:
  // The C++ type of an argument decides how many bytes it takes: a bool or int8_t one, an int or
  // unsigned four, a double eight. Writing 1 for 1.0 would therefore shift what follows. The fold
  // keeps the order of the arguments.
  template <class... T>
  Record& operator()(T... values) {
    (Put(values), ...);
    return *this;
  }
  // Reads the record with a reader of that version, and checks that nothing is left.
  template <class Read>
  auto ReadAs(uint32_t version, Read&& read) {
    // The stream works on the bytes of this record, which has to outlive the reading.
    misc::krMemoryIOStream stream;
    stream.Attach(bytes_.data(), bytes_.size());
    krBIPostTypes::LostData lostData;
    krBIPostTypes reader(stream, version, {false, false, false}, lostData);
    auto result = read(reader);
    // Not reached if read throws, so bad records are judged by their code alone.
    EXPECT_EQ(stream.GetReadPosition(), stream.GetSize()) << version;
    return result;
  }
  krOPSInput ReadAsFile() {
    misc::krMemoryIOStream stream;
    stream.Attach(bytes_.data(), bytes_.size());
    return krOPSInput(stream);
  }

 private:
  // The length goes before the characters, and no zero follows them.
  void Put(const char* text) {
    Put(static_cast<uint32_t>(std::strlen(text)));
    bytes_ += text;
  }
  void Put(const Point& p) { (*this)(p.x, p.y, p.z); }
  template <class T>
    requires std::is_arithmetic_v<T>
  void Put(T value) {
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
  }

  std::string bytes_;
};

// The value a file has to begin with; with another one reading ends with 5302.
constexpr uint32_t kMarker = 0x2053504f;

// A machine of five axes before there were other kinds.
Record MakeOldMachine(const Point& first, const Point& second, double maximum) {
  Record record;
  record(kMarker, 100u, false, false);  // one-byte characters, four-byte sizes
  // The limits of the rotations stand with both minima first: the first axis goes from -1 to
  // maximum, the second from -2 to 2.
  record(2, 3, Point(0, 0, 1), first, second, Point(1, 2, 3), Point(), -1.0, -2.0, maximum, 2.0);
  record(Point(-1, -2, -3), Point(1, 2, 3), 5u, "X", "Y", "Z", "C", "A");
  return record;
}

TEST(krOPSInput, ReadsAndRepairsOldMachines) {
  // In the second row the rotations come in the wrong order and the one about Z has to become the
  // first. In the third they are opposite, and the second is replaced by one at right angles. Both
  // repairs are reported as lost data, with 5 and 6.
  const struct {
    Point first, second, repairedFirst;
    int lost;
  } cases[] = {
      {{0, 0, 1}, {1, 0, 0}, {0, 0, 1}, 0},
      {{1, 0, 0}, {0, 0, 1}, {0, 0, 1}, 5},
      {{0, 0, 1}, {0, 0, -1}, {0, 0, 1}, 6},
  };
  for (const auto& [first, second, repairedFirst, lost] : cases) {
    Record record = MakeOldMachine(first, second, 1);
    const krOPSInput input = record.ReadAsFile();
    const auto& machine = dynamic_cast<const post::kr5axMachDef&>(*input.definition.machine);
    EXPECT_EQ(machine.GetUnits(), measures::krUnitsFactory::Inch);
    EXPECT_EQ(machine.GetFiveAxisType(), 3);
    EXPECT_EQ(machine.GetRotationAxes()[0].direction, repairedFirst);
    EXPECT_NEAR(machine.GetRotationAxes()[1].direction.Dot({0, 0, 1}), 0, 1e-12);
    // The point stays with the first axis, even where the directions were exchanged.
    EXPECT_EQ(machine.GetRotationAxes()[0].point, Point(1, 2, 3));
    EXPECT_EQ(machine.GetTransAxisMaxLimit(), Point(1, 2, 3));
    EXPECT_EQ(input.lostData.empty() ? 0 : input.lostData[0].code, lost);
    EXPECT_EQ(input.definition.axisNames[4], misc::krstring(L"A"));
    // The record has no dynamics, so this is the default.
    EXPECT_EQ(input.definition.dynamics.feedRate, 5000);
  }
  // Here the maximum equals the minimum of -1. A first axis that cannot turn makes this a turning
  // machine.
  Record fixed = MakeOldMachine({0, 0, 1}, {1, 0, 0}, -1);
  EXPECT_EQ(fixed.ReadAsFile().definition.machine->GetMachineDefinitionType(),
            post::krMachDef::MachineDefinitionType::Turning);
}

Record MakeNewMachine(uint32_t version, int kind) {
  Record record;
  record(kMarker, version, false, false, 1, kind, Point(0, 0, 1));
  record(Point(-1, -1, -1), Point(1, 1, 1), Point(1, 0, 0), Point(0, 1, 0), Point(0, 0, 1));
  // After this word a matrix follows, after the lower-case one below none does. The holder thus
  // gets a transform and the workpiece has none.
  record("VALIDE");
  // The indices 0, 5, 10 and 15 are the diagonal, which makes the identity.
  for (int i = 0; i < 16; ++i) record(i % 5 == 0 ? 1.0 : 0.0);
  record("valide", true, Point(7, 8, 9), int8_t(0), false, "mill", "post", "", "");
  record(4u, "X", "Y", "Z", "A", 1, 2, 10.0, 20.0, 30.0);
  return record;
}

TEST(krOPSInput, ReadsTodaysMachines) {
  Record record = MakeNewMachine(2242, 0);
  const krOPSInput input = record.ReadAsFile();
  const post::krPostDefinition& definition = input.definition;
  EXPECT_EQ(definition.detectionKind, post::krPostDefinition::DetectionKind::SemiAutomatic);
  // Four names are written, but a machine of three axes keeps just three.
  EXPECT_EQ(definition.axisNames.size(), 3);
  EXPECT_EQ(definition.dynamics.toolChangeTime, 30);
  EXPECT_EQ(definition.machine->GetMachineName(), misc::krstring(L"mill"));
  EXPECT_EQ(*definition.machine->GetArrowDirectionPtr(), Point(7, 8, 9));
  EXPECT_FALSE(definition.machine->IsSpindleDefinedAsVector());
  EXPECT_TRUE(definition.machine->GetHolderTransform(true) &&
              !definition.machine->GetWorkpieceTransform(true));
}

TEST(krOPSInput, RefusesOtherFiles) {
  // Takes the record by value, so that temporary ones can be passed and their bytes live until the
  // reading is over.
  const auto getCode = [](Record record) { return misc::GetExceptionCode([&] { record.ReadAsFile(); }); };
  EXPECT_EQ(getCode(Record()(1u, 2242u)), 5302);
  // One version above today's 2242 is refused with the same code as version 2, which is too old.
  EXPECT_EQ(getCode(MakeNewMachine(2243, 0)), 2335);
  EXPECT_EQ(getCode(MakeNewMachine(2, 0)), 2335);
  EXPECT_EQ(getCode(MakeNewMachine(2242, 7)), 5031);
  // The record ends in the middle of the machine.
  EXPECT_EQ(getCode(Record()(kMarker, 2242u, false, false, 1)), 2018);
  // A missing file doesn't throw but leaves the machine empty, so callers have to check it.
  EXPECT_FALSE(krOPSInput(L"missing.ops").definition.machine);
}

TEST(krBIPostTypes, SettingsGrewOverTheVersions) {
  const auto read = [](krBIPostTypes& reader) { return reader.ReadORXParam(); };
  // The units were a bool in version 15 and became an int later, one byte against four, so their
  // type is left to the caller.
  const auto begin = [](auto units) {
    return Record()(units, true, false, 1.0, 2.0, 3.0, false, 4.0);  // up to the retract distance
  };
  const krORXParam oldest = begin(false).ReadAs(15, read);
  EXPECT_EQ(oldest.GetUnits(), measures::krUnitsFactory::Inch);
  // Neither 0.57 nor the 100 below is in the record: they are the defaults for what version 15 did
  // not yet store.
  EXPECT_EQ(oldest.GetPoleAngleTolerance(), 0.57);
  EXPECT_EQ(oldest.interpolationRapidRateDist, 3);
  EXPECT_EQ(oldest.additionalRetractDistForLargeAngleChange, 100);

  const auto until = [&](int units) {
    return begin(units)(0.5, true, 0.25, int8_t(1), int8_t(1), 6.0, true);  // up to the pole handling
  };
  using Handling = krORXParam::PoleHandling;
  // The pole handling is one bool in version 160, two in 163, and today a number, of which 4 is
  // read as ForceHeadAndTableRotation.
  EXPECT_EQ(until(1)(true).ReadAs(160, read).poleHandling, Handling::UseRotationAngle);
  const krORXParam older = until(1)(false, true).ReadAs(163, read);
  EXPECT_EQ(older.poleHandling, Handling::LinearInterpolation);
  EXPECT_EQ(older.machineLimits, krORXParam::MachineLimits::All);
  EXPECT_FALSE(older.interpolationRapidRateDistEnable);  // as that of the feed moves

  const krORXParam today =
      until(2)(int8_t(4), true, int8_t(2), true, 1e-5, true, false, true, true, 7.0, 8.0, false)(
          false, false, 9.0, int8_t(6), false, Point(0, 1, 0), true, true, false, 11.0, Point(0, 0, 1), true)(
          true, 12.0, false, false, true, true, 2, Point(1, 0, 0), Point(0, 1, 0))
          .ReadAs(2242, read);
  EXPECT_EQ(today.poleHandling, Handling::ForceHeadAndTableRotation);
  EXPECT_EQ(today.retractAndRewindAngleStep, 9);
  EXPECT_EQ(today.additionalRetractDirection, Point(0, 0, 1));
  // The normals follow their count, 2, and this is the second.
  EXPECT_EQ(today.filterArcPlaneNormals[1], Point(0, 1, 0));
}

TEST(krBIPostTypes, OutputFormatsOfAllVersions) {
  const auto read = [](krBIPostTypes& reader) {
    // The third axis starts with a format, to show whether reading resets it or leaves it alone.
    post::kr5axControlDef formats{{{}, {}, {post::kr5axControlDef::Format::CustomValues, 1, 2}}};
    reader.ReadOutputFormats(formats);
    return formats;
  };
  using Format = post::kr5axControlDef::Format;
  // Version 49 stored no formats: nothing is read, yet the format set before is cleared.
  EXPECT_EQ(Record().ReadAs(49, read).axes[2].format, Format::None);
  const auto old = Record()(1, 2).ReadAs(500, read);
  EXPECT_TRUE(old.axes[1].format == Format::BetweenMinus180And180 && old.axes[2].format == Format::None);
  // Two entries, made of an index, a format and two limits. No axis has the index 9, so that entry
  // is read and dropped. The third axis isn't mentioned and keeps its format, unlike in the older
  // versions.
  const auto today = Record()(2, 0, 4, -90.0, 270.0, 9, 1, 0.0, 0.0).ReadAs(2183, read);
  EXPECT_EQ(today.axes[0], (post::kr5axControlDef::Axis{Format::CustomValues, -90, 270}));
  EXPECT_EQ(today.axes[2].format, Format::CustomValues);
}

// What a move of three axes begins with.
Record& PutMove(Record& record, bool isShort) {
  return record(Point(1, 0, 0), Point(2, 0, 0), Point(0, 0, 1), 5.0, true, isShort, 3, 6.0);
}

TEST(krBIPostTypes, MovesHoldArcsThatHoldMoves) {
  Record record;
  record(1u, 0);  // one move of three axes
  PutMove(record, false)(true, Point(7, 0, 0), Point(), 8u, 9u, true);
  // The arc stands in the middle of the outer move: its inner move has to be complete before the
  // last two flags of the outer one follow.
  record(true, 1, 2, 3.0, Point(), Point(), 4, Point(), 5.0, 6.0, 1u, 0);  // an arc with one move
  PutMove(record, true)(false, false, false);
  record(true, true);
  const auto moves = record.ReadAs(2242, [](krBIPostTypes& reader) { return reader.ReadPostedMoves(); });
  // Ends the test here if the list is empty, as the lines below access its first move.
  ASSERT_EQ(moves.size(), 1);
  EXPECT_EQ(moves[0].GetExtended().firstVector, Point(7, 0, 0));
  EXPECT_EQ(moves[0].GetExtended().secondCount, 9);
  EXPECT_TRUE(moves[0].GetReportFlag());
  EXPECT_EQ(moves[0].arc->secondTrailingValue, 5);
  const krPostedMove& inner = moves[0].arc->moves.at(0);
  // The inner move was written as a short one, so it has no extended part to read, nor a report
  // flag to set.
  EXPECT_EQ(misc::GetExceptionCode([&] { inner.GetExtended(); }), 5048);
  // Works on a copy, because the inner move is const.
  EXPECT_EQ(misc::GetExceptionCode([&] { krPostedMove(inner).SetReportFlag(true); }), 5128);
}

TEST(krBIPostTypes, BadMovesEndTheReading) {
  // Returns a reader that holds its own copy of the kind, as the parameter is gone by the time it
  // runs.
  const auto list = [](MoveKinds kind) {
    return [=](krBIPostTypes& reader) { return reader.ReadPostedMoveList(kind); };
  };
  const auto getCode = [](Record record, uint32_t version, auto read) {
    return misc::GetExceptionCode([&] { record.ReadAs(version, read); });
  };
  EXPECT_EQ(getCode(Record()(0u, 5), 200, list(MoveKinds::SixAxis)), 2637);
  // Version 100 writes the count without a kind. It knows no moves of six axes, whereas an empty
  // list of five is fine.
  EXPECT_EQ(getCode(Record()(0u), 100, list(MoveKinds::SixAxis)), 2335);
  EXPECT_EQ(getCode(Record()(0u), 100, list(MoveKinds::FiveAxis)), 0);
  // The count promises far more moves than there are bytes, and this must end like a record that
  // is cut short.
  EXPECT_EQ(getCode(Record()(0xffffffffu, 0), 200, list(MoveKinds::ThreeAxis)), 2018);
  Record deep;
  deep(1u, 0);
  // An arc with one move is put into the move before, 200 levels deep. The innermost list lacks
  // its move, so reading to the end would give 2018; the 2335 shows that the depth is refused
  // before that.
  for (int i = 0; i < 200; ++i) {
    PutMove(deep, true)(true, 1, 2, 3.0, Point(), Point(), 4, Point(), 5.0, 6.0, 1u, 0);
  }
  EXPECT_EQ(getCode(std::move(deep), 2242, [](krBIPostTypes& reader) { return reader.ReadPostedMoves(); }),
            2335);
}

}  // namespace
